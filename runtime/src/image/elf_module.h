// A plain 32-bit big-endian ELF executable.
#pragma once

#include <string>

#include "executable_file.h"
#include "placed_image.h"

namespace zub::runtime {

class ElfModule final : public PlacedImage {
 public:
  using PlacedImage::PlacedImage;

  static bool IsElf(Bytes file);

  // Answers with what is wrong, or with an empty text.
  std::string Load(Bytes file);

  bool IsExecutable() const override { return entry_point_ != 0; }
  bool IsLibrary() const override { return false; }
  uint32_t recorded_size() const override { return 0; }
  bool FindResource(std::string_view, uint32_t*, uint32_t*) const override { return false; }
  uint32_t FindExport(uint16_t) const override { return 0; }
  uint32_t FindExport(std::string_view) const override { return 0; }
  std::span<const uint8_t> header() const override { return {}; }

 private:
  void ReadSections(Bytes file);
};

}  // namespace zub::runtime
