// Whole files, by their paths on the console.
#pragma once

#include <cstdint>

namespace sample {

// The file's first bytes. False if it has fewer.
bool FS_Read(const char* path, void* buffer, uint32_t size);
// The bytes become the whole file.
bool FS_Write(const char* path, const void* bytes, uint32_t size);

}  // namespace sample
