// Writes executable images for the console: the sample's, and what tests load.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "zub/image/executable_format.h"

namespace image_writer {

using Bytes = std::vector<uint8_t>;
using Key = std::array<uint8_t, 16>;

struct Section {
  std::string name;
  uint32_t address;
  uint32_t size;
  uint32_t flags;
};

// The writer puts the import's record into its slot, and into the thunk of a function.
struct Import {
  std::string library;
  uint16_t ordinal;
  uint32_t slot;
  uint32_t thunk = 0;  // 0 for a variable
};

struct Export {
  uint16_t ordinal;
  std::string name;
  uint32_t address;
};

struct Resource {
  std::string name;
  uint32_t address;
  uint32_t size;
};

struct Tls {
  uint32_t slot_count;
  uint32_t raw_data_address;
  uint32_t data_size;
  uint32_t raw_data_size;
};

struct Image {
  uint32_t base = 0x82000000;
  Bytes bytes;  // from the base on; the writer fills the first page with the PE headers
  uint32_t entry_point = 0;
  bool is_library = false;
  uint32_t title_id = 0;
  uint32_t version = 1;
  uint32_t stack_size = 0;
  uint32_t system_flags = 0;
  std::vector<Section> sections;
  std::vector<Import> imports;  // those of a library together
  std::vector<Export> exports;  // their tables take the second page
  std::vector<Resource> resources;
  std::optional<Tls> tls;
};

struct Packing {
  zub::runtime::executable::Compression compression = zub::runtime::executable::kUncompressed;
  std::optional<Key> key = std::nullopt;  // encrypts the file
};

Bytes WriteImage(const Image& image, const Packing& packing = {});

// What makes the second image from the first one.
Bytes WritePatch(const Image& from, const Image& to, const std::optional<Key>& key = {});

// Without imports, exports and resources, which these files have no place for.
Bytes WriteElf(const Image& image);

// Each frame stands for 32 KiB of the data, the last one for the rest. `history` is what matches
// can reach before it.
std::vector<Bytes> CompressLzx(std::span<const uint8_t> data, uint32_t window_size,
                               std::span<const uint8_t> history = {});

}  // namespace image_writer
