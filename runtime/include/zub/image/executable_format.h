// The layout of the console's executable files.
//
// A header with optional fields and a record of security information, then the image's data, which
// may be compressed and encrypted. Everything is big-endian; the image that comes out begins with
// little-endian PE headers.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zub/core/endian.h"

namespace zub::runtime::executable {

inline constexpr uint32_t kMagic = 0x58455832;

enum ModuleFlag : uint32_t {
  kTitle = 0x01,
  kLibrary = 0x08,
  kPatch = 0x10,
  kDeltaPatch = 0x40,
};

// The lowest byte of a key tells what the value is: 0 or 1 the field itself, 0xFF the offset of a
// record that begins with its size, else the offset of a record of that many words.
enum FieldKey : uint32_t {
  kResources = 0x000002FF,
  kFileFormat = 0x000003FF,
  kPatchDescription = 0x000005FF,
  kEntryPoint = 0x00010100,
  kBaseAddress = 0x00010201,
  kImports = 0x000103FF,
  kTls = 0x00020104,
  kDefaultStackSize = 0x00020200,
  kSystemFlags = 0x00030000,  // one bit for each privilege
  kExecutionInformation = 0x00040006,
};

struct Field {
  be_u32 key;
  be_u32 value;

  bool is_itself() const { return (key & 0xFF) <= 1; }
};

struct Header {
  be_u32 magic;
  be_u32 module_flags;
  be_u32 header_size;  // the data follows
  be_u32 unused_0c;
  be_u32 security_offset;
  be_u32 field_count;
  // Field fields[field_count];
};
static_assert(sizeof(Header) == 24);

struct PageDescriptor {
  be_u32 page_count_and_kind;  // the kind in the lowest four bits
  uint8_t digest[20];

  uint32_t page_count() const { return page_count_and_kind >> 4; }
};
static_assert(sizeof(PageDescriptor) == 24);

struct SecurityInformation {
  be_u32 size;
  be_u32 image_size;
  uint8_t signature[0x100];
  be_u32 unused_108;
  be_u32 image_flags;
  be_u32 load_address;
  uint8_t section_digest[20];
  be_u32 import_table_count;
  uint8_t import_table_digest[20];
  uint8_t media_id[16];
  uint8_t image_key[16];  // the data's key, itself encrypted
  be_u32 export_table;
  uint8_t header_digest[20];
  be_u32 region;
  be_u32 allowed_media;
  be_u32 page_descriptor_count;
  // PageDescriptor page_descriptors[page_descriptor_count];
};
static_assert(offsetof(SecurityInformation, load_address) == 0x110);
static_assert(offsetof(SecurityInformation, image_key) == 0x150);
static_assert(sizeof(SecurityInformation) == 0x184);

struct TlsDescription {
  static constexpr uint32_t kLargestBlock = 0x1000000;  // of data and slots

  be_u32 slot_count;
  be_u32 raw_data_address;
  be_u32 data_size;
  be_u32 raw_data_size;
};
static_assert(sizeof(TlsDescription) == 16);

struct ExecutionInformation {
  be_u32 media_id;
  be_u32 version;
  be_u32 base_version;
  be_u32 title_id;
  uint8_t platform;
  uint8_t executable_type;
  uint8_t disc_number;
  uint8_t disc_count;
  be_u32 save_game_id;
};
static_assert(sizeof(ExecutionInformation) == 24);

struct Resource {
  char name[8];  // zero-padded
  be_u32 address;
  be_u32 size;
};
static_assert(sizeof(Resource) == 16);

enum Encryption : uint16_t { kPlain = 0, kEncrypted = 1 };

enum Compression : uint16_t {
  kUncompressed = 0,
  kZerosLeftOut = 1,  // followed by a ZerosLeftOutBlock for each run
  kLzx = 2,           // followed by an LzxDescription
  kLzxDeltas = 3,     // the same, in a patch
};

struct FileFormat {
  be_u32 size;  // of this record with what follows it
  be_u16 encryption;
  be_u16 compression;
};
static_assert(sizeof(FileFormat) == 8);

struct ZerosLeftOutBlock {
  be_u32 data_size;
  be_u32 zero_size;  // that follow the data in the image
};

// Describes the next block of the data. Each begins with the description of the one after it; the
// last names a size of 0.
struct BlockDescription {
  be_u32 size;  // with the description in it
  uint8_t digest[20];
};
static_assert(sizeof(BlockDescription) == 24);

struct LzxDescription {
  be_u32 window_size;
  BlockDescription first_block;
};

// Import tables name two places in the image for a function: the slot that holds its address, and
// the thunk through which code calls it. A variable has a slot alone.
enum ImportKind : uint8_t { kImportSlot = 0, kImportThunk = 1 };

struct ImportTables {
  be_u32 size;
  be_u32 names_size;
  be_u32 library_count;
  // char names[names_size];  // each padded to 4 bytes
  // ImportLibrary libraries[library_count];
};

struct ImportLibrary {
  be_u32 size;
  uint8_t next_digest[20];
  be_u32 id;
  be_u32 version;
  be_u32 minimum_version;
  be_u16 name_index;  // its lowest byte counts
  be_u16 import_count;
  // be_u32 imports[import_count];  // guest addresses of {kind, 0, ordinal}
};
static_assert(sizeof(ImportLibrary) == 40);

// How a patch makes the new header and image from the old ones.
struct PatchDescription {
  be_u32 size;  // with the header's deltas, which follow
  be_u32 target_version;
  be_u32 source_version;
  uint8_t source_digest[20];  // of the old file's signature
  uint8_t source_key[16];
  be_u32 target_header_size;
  be_u32 header_source_offset;  // what moves first
  be_u32 header_source_size;
  be_u32 header_target_offset;
  be_u32 image_source_offset;
  be_u32 image_source_size;
  be_u32 image_target_offset;
};
static_assert(sizeof(PatchDescription) == 76);

// Makes a piece of the target. The old piece is the LZX window that the new one begins with.
struct Delta {
  static constexpr uint16_t kZeros = 0;  // as compressed sizes
  static constexpr uint16_t kCopy = 1;

  be_u32 source;
  be_u32 target;
  be_u16 size;
  be_u16 compressed_size;
  // uint8_t data[compressed_size];
};
static_assert(sizeof(Delta) == 12);

}  // namespace zub::runtime::executable
