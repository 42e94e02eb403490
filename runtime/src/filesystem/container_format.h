// The layout of content packages: a header, which both formats share, and what follows it.
//
// Numbers are big-endian unless told otherwise. Most of them lie at odd places, so that offsets
// describe the records better than structures do.
#pragma once

#include <cstdint>
#include <cstring>

#include "zub/core/bits.h"
#include "zub/core/endian.h"

namespace zub::filesystem {

inline constexpr uint64_t kBlockSize = 0x1000;

constexpr uint64_t RoundUpToBlock(uint64_t size) { return RoundUp(size, kBlockSize); }

// Some fields are little-endian, and some 24 bits wide.
inline uint32_t LoadLittle16(const uint8_t* data) { return data[0] | data[1] << 8; }
inline uint32_t LoadLittle24(const uint8_t* data) { return LoadLittle16(data) | data[2] << 16; }
inline uint32_t LoadLittle32(const uint8_t* data) { return ByteSwap(LoadBig<uint32_t>(data)); }
inline uint32_t LoadBig24(const uint8_t* data) { return data[0] << 16 | data[1] << 8 | data[2]; }

namespace container_header {
inline constexpr char kMagics[3][5] = {"CON ", "LIVE", "PIRS"};
inline constexpr size_t kHeaderSize = 0x340;  // u32; the volume begins behind it, at a whole block
inline constexpr size_t kVolumeDescriptor = 0x379;
inline constexpr size_t kVolumeType = 0x3A9;   // u32
inline constexpr size_t kDisplayName = 0x411;  // UTF-16, zero-terminated
inline constexpr size_t kDisplayNameUnits = 128;
inline constexpr size_t kShortest = kDisplayName + 2 * kDisplayNameUnits;
inline constexpr size_t kSize = 0x971A;  // with all texts and thumbnails

inline constexpr uint32_t kStfsVolume = 0;
inline constexpr uint32_t kSvodVolume = 1;
}  // namespace container_header

// A volume of blocks. Hash tables lie between them: one before each 170 blocks, one more for each
// 170 of those tables, and one for all. Writable volumes have each table twice.
namespace stfs {
inline constexpr uint32_t kBlocksPerTable = 170;
inline constexpr int kTableLevels = 3;

// In the volume descriptor.
inline constexpr size_t kFlags = 2;  // u8
inline constexpr uint8_t kOneTableEach = 0x01;
inline constexpr uint8_t kSecondTopTable = 0x02;
inline constexpr size_t kFileTableBlocks = 3;     // little-endian u16
inline constexpr size_t kFileTableStart = 5;      // little-endian u24
inline constexpr size_t kAllocatedBlocks = 0x1C;  // u32

// A hash table's entry for a block or for a lower table.
inline constexpr size_t kHashEntrySize = 0x18;
inline constexpr size_t kHashStatus = 0x14;  // u8
inline constexpr uint8_t kSecondTable = 0x40;
inline constexpr size_t kNextBlock = 0x15;  // u24
inline constexpr uint32_t kNoBlock = 0xFFFFFF;

// A file table's entry.
inline constexpr size_t kFileEntrySize = 0x40;
inline constexpr size_t kNameSize = 0x28;
inline constexpr size_t kNameFlags = 0x28;  // u8: the name's length and two flags
inline constexpr uint8_t kNameLengthMask = 0x3F;
inline constexpr uint8_t kConsecutive = 0x40;
inline constexpr uint8_t kDirectory = 0x80;
inline constexpr size_t kFirstBlock = 0x2F;  // little-endian u24
inline constexpr size_t kParent = 0x32;      // u16: an entry's index
inline constexpr uint16_t kRootParent = 0xFFFF;
inline constexpr size_t kFileSize = 0x34;    // u32
inline constexpr size_t kWriteTime = 0x38;   // u16 date, u16 time
inline constexpr size_t kAccessTime = 0x3C;  // the same
}  // namespace stfs

// A disc volume, cut into numbered files in a folder beside the header. Each begins with a table of
// its own, then tables alternate with the blocks that they cover.
namespace svod {
inline constexpr uint32_t kBlocksPerTable = 204;
inline constexpr uint32_t kTablesPerFragment = 203;
inline constexpr uint32_t kBlocksPerFragment = kBlocksPerTable * kTablesPerFragment;
inline constexpr size_t kFirstStoredBlock = 0x1C;  // in the volume descriptor; little-endian u24

inline constexpr uint32_t kSectorSize = 0x800;
inline constexpr uint32_t kSectorsPerBlock = 2;
// The disc's descriptor. Its signature stands at both ends of the sector.
inline constexpr uint32_t kDescriptorSector = 32;
inline constexpr size_t kSignatureSize = 20;
inline constexpr size_t kSecondSignature = 0x7EC;
inline constexpr size_t kRootSector = 0x14;  // little-endian u32
inline constexpr size_t kRootSize = 0x18;    // little-endian u32

// A folder is a binary tree of entries. Links are in units of 4 bytes from the folder's start.
inline constexpr size_t kLeft = 0;         // little-endian u16
inline constexpr size_t kRight = 2;        // little-endian u16
inline constexpr size_t kSector = 4;       // little-endian u32
inline constexpr size_t kSize = 8;         // little-endian u32
inline constexpr size_t kAttributes = 12;  // u8
inline constexpr size_t kNameLength = 13;  // u8
inline constexpr size_t kName = 14;
inline constexpr uint16_t kNoEntry = 0xFFFF;
inline constexpr uint8_t kDirectory = 0x10;
}  // namespace svod

}  // namespace zub::filesystem
