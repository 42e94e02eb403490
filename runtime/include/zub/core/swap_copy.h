// Copies of whole arrays between guest and host byte order. Counts are elements; a copy in place is
// allowed, a partial overlap is not. The aligned forms need both addresses on multiples of 16.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstddef>

namespace zub {

void SwapCopy16Aligned(void* destination, const void* source, size_t count);
void SwapCopy16Unaligned(void* destination, const void* source, size_t count);
void SwapCopy32Aligned(void* destination, const void* source, size_t count);
void SwapCopy32Unaligned(void* destination, const void* source, size_t count);
void SwapCopy64Aligned(void* destination, const void* source, size_t count);
void SwapCopy64Unaligned(void* destination, const void* source, size_t count);

// Exchanges the two halves of each 32-bit word and keeps the bytes inside them.
void SwapCopy16In32Aligned(void* destination, const void* source, size_t count);
void SwapCopy16In32Unaligned(void* destination, const void* source, size_t count);

void Copy16ByteBlocks(void* destination, const void* source, size_t count);

}  // namespace zub
