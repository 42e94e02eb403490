// Whole files, by their paths on the console.
#pragma once

#include <cstdint>

namespace sample {

// Reads the file's first bytes. False if it has fewer.
bool FS_Read(const char* path, void* buffer, uint32_t size);
// Writes the bytes as the whole file.
bool FS_Write(const char* path, const void* bytes, uint32_t size);

}  // namespace sample
