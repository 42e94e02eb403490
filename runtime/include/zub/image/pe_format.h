// The little-endian headers that an image begins with, as far as the runtime reads them.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zub::runtime::pe {

inline constexpr uint16_t kDosMagic = 0x5A4D;
inline constexpr uint32_t kPeMagic = 0x00004550;

struct DosHeader {
  uint16_t magic;
  uint8_t unused_02[0x3A];
  uint32_t pe_offset;
};
static_assert(offsetof(DosHeader, pe_offset) == 0x3C);

struct FileHeader {
  uint32_t magic;
  uint16_t machine;
  uint16_t section_count;
  uint32_t time_stamp;
  uint32_t symbol_table;
  uint32_t symbol_count;
  uint16_t optional_header_size;  // the sections follow that header
  uint16_t characteristics;
};
static_assert(sizeof(FileHeader) == 24);

// In the optional header. Addresses are relative to the image's base.
inline constexpr size_t kEntryPoint = 16;
inline constexpr size_t kDirectoryCount = 92;
inline constexpr size_t kExportDirectory = 96;

struct SectionHeader {
  char name[8];  // zero-padded
  uint32_t virtual_size;
  uint32_t virtual_address;
  uint32_t raw_size;
  uint32_t raw_offset;
  uint8_t unused_18[12];
  uint32_t characteristics;
};
static_assert(sizeof(SectionHeader) == 40);

struct ExportDirectory {
  uint8_t unused_00[16];
  uint32_t first_ordinal;
  uint32_t function_count;
  uint32_t name_count;
  uint32_t functions;
  uint32_t names;
  uint32_t name_indices;  // which function each name belongs to
};
static_assert(sizeof(ExportDirectory) == 40);

}  // namespace zub::runtime::pe
