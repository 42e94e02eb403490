// The frames of the sample's tour that both renderers have to show.
#pragma once

#include <filesystem>
#include <fstream>
#include <string>

#include "thumbnail.h"

namespace zub {

struct TourFrame {
  // The tour's first frame is drawn too, so that this one finds the banner's vertices and the
  // board's texels in the caches, and rewritten. The title's renderer may see texels two frames
  // late.
  std::string Commands() const {
    return fmt::format("+tour +wait +set com_stopFrame {} +wait +wait +screenshot +quit", number);
  }

  Thumbnail ThumbnailOf(const ui::CapturedImage& image) const {
    const uint32_t scale = image.width / 1280;
    const auto first = image.pixels.begin() + scale * (top * image.stride + left * 4);
    return Shrink({scale * width, scale * height, image.stride, {first, image.pixels.end()}});
  }

  const char* reference;
  int number;
  uint32_t left = 0, top = 0, width = 1280, height = 720;  // what the reference shows of it
};

inline constexpr TourFrame kMenu = {"menu", 22};
inline constexpr TourFrame kArena = {"arena", 122};
// After the match: the banner, and the board with its four hits, near enough to read it.
inline constexpr TourFrame kRewritten = {"rewritten", 325, 680, 160, 400, 288};

// What the sample has read of its own last frame. Empty if it has saved nothing.
inline ui::CapturedImage ReadScreenshot(const std::filesystem::path& user_folder) {
  ui::CapturedImage image;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(user_folder)) {
    if (entry.path().filename() != "screenshot.ppm") continue;
    std::ifstream file(entry.path(), std::ios::binary);
    std::string word;
    (file >> word >> image.width >> image.height >> word).ignore();
    image.stride = image.width * 4;
    for (char pixel[4] = {0, 0, 0, '\xFF'}; file.read(pixel, 3);) {
      image.pixels.insert(image.pixels.end(), pixel, pixel + 4);
    }
  }
  return image;
}

}  // namespace zub
