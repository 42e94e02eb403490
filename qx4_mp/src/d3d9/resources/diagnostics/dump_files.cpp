/*
 * Writes the files of the dumps. A picture is first laid out completely in memory, header and
 * pixels, and then goes through the same function as raw bytes do. A failed write is logged and
 * otherwise ignored, so a dump cannot stop its caller.
 */
#include "d3d9/resources/diagnostics/dump_files.h"

#include <cstring>
#include <filesystem>
#include <vector>

#include "zub/core/host_files.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// Packed because the file has no gaps: with normal alignment, `file_size` would move from offset 2
// to 4. The pixels start at 54, which is 14 bytes of file header and 40 of info header.
struct [[gnu::packed]] BmpHeader {
  char magic[2] = {'B', 'M'};
  uint32_t file_size;
  uint32_t reserved = 0;
  uint32_t pixels_offset = 54;
  uint32_t info_size = 40;
  uint32_t width;
  uint32_t height;  // positive: the bottom row comes first
  uint16_t planes = 1;
  uint16_t bits_per_pixel = 32;
  uint32_t compression = 0;
  uint32_t pixels_size;
  uint32_t unused[4] = {};
};
static_assert(sizeof(BmpHeader) == 54);

}  // namespace

void WriteDumpFile(const std::string& name, std::span<const uint8_t> bytes) {
  const std::filesystem::path path = std::filesystem::path(".") / name;
  // A folder that can't be made shows up as a failed write below.
  std::error_code ignored;
  std::filesystem::create_directories(path.parent_path(), ignored);
  if (!zub::filesystem::ReplaceFile(path,
                                    {reinterpret_cast<const char*>(bytes.data()), bytes.size()})) {
    ZUB_WARN(Gpu, "qx4_d3d9: could not write {}", name);
  }
}

void WriteBmp(const std::string& name, const RgbaImage& image) {
  if (image.texels.empty()) return;
  const auto pixels_size = static_cast<uint32_t>(image.texels.size() * sizeof(Rgba));
  const BmpHeader header{.file_size = uint32_t{sizeof(BmpHeader)} + pixels_size,
                         .width = image.width,
                         .height = image.height,
                         .pixels_size = pixels_size};
  std::vector<uint8_t> file(header.file_size);
  std::memcpy(file.data(), &header, sizeof(header));
  auto* pixel = reinterpret_cast<Rgba*>(file.data() + sizeof(header));
  // Runs from the last row to the first, as the positive height demands: a height of 3 gives rows
  // 2, 1, 0. With four bytes to a pixel, the rows need no padding.
  for (uint32_t y = image.height; y--;) {
    for (uint32_t x = 0; x < image.width; ++x) {
      const auto [red, green, blue, alpha] = image.at(x, y);
      *pixel++ = {blue, green, red, alpha};
    }
  }
  WriteDumpFile(name, file);
}

}  // namespace qx4::d3d9
