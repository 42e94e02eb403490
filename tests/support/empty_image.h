// A guest library with nothing in it, for tests to fill.
#pragma once

#include "zub/image/guest_image.h"

namespace zub::test {

// Answers each question of the image interface with a constant: a library that starts at
// 0x90000000 and spans 0x1000 bytes, so it ends before 0x90001000. Lookups fail with false, null
// or 0. FindResource leaves its two output arguments untouched, so test its result before reading
// them.
struct EmptyImage : runtime::GuestImage {
  bool IsExecutable() const override { return false; }
  bool IsLibrary() const override { return true; }
  uint32_t entry_point() const override { return 0; }
  uint32_t base_address() const override { return 0x90000000; }
  uint32_t image_size() const override { return 0x1000; }
  uint32_t recorded_size() const override { return 0; }
  std::span<const runtime::PeSection> pe_sections() const override { return {}; }
  const runtime::PeSection* FindPeSection(std::string_view) const override { return nullptr; }
  bool FindResource(std::string_view, uint32_t*, uint32_t*) const override { return false; }
  uint32_t FindExport(uint16_t) const override { return 0; }
  uint32_t FindExport(std::string_view) const override { return 0; }
  std::span<const uint8_t> header() const override { return {}; }
};

}  // namespace zub::test
