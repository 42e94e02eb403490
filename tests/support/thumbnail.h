// A frame, small enough to be kept as a reference.
#pragma once

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "zub/ui/presenter.h"

namespace zub {

// Shrinks a captured image to a grid of mean colours and compares it with a reference kept on
// disk. Shrink makes the thumbnail, and ExpectReference has ReadReference load the expected one
// and IsNear compare the two, value by value. A thumbnail is a flat list, three channels to a
// cell, row after row, so several can be joined end to end and still be written and compared.
inline constexpr uint32_t kColumns = 40;
inline constexpr uint32_t kRows = 24;
inline constexpr size_t kThumbnailSize = kColumns * kRows * 3;

// The means of red, green and blue, cell by cell.
using Thumbnail = std::vector<int>;

// Sums the pixels of each cell, then divides. In a 1280 by 720 image, pixel (100, 100) belongs to
// column 100 * 40 / 1280 = 3 and row 100 * 24 / 720 = 3, so its sums start at (3 * 40 + 3) * 3 =
// 369.
inline Thumbnail Shrink(const ui::CapturedImage& image) {
  Thumbnail sums(kThumbnailSize);
  for (uint32_t y = 0; y < image.height; ++y) {
    for (uint32_t x = 0; x < image.width; ++x) {
      int* const cell =
          &sums[(y * kRows / image.height * kColumns + x * kColumns / image.width) * 3];
      const uint8_t* const pixel = &image.pixels[y * image.stride + x * 4];
      for (int channel = 0; channel < 3; ++channel) cell[channel] += pixel[channel];
    }
  }
  // One divisor serves all cells: 960 pixels each at 1280 by 720. Means are exact when the width
  // is a multiple of 40 and the height of 24. An image needs at least 960 pixels, or the divisor
  // is 0.
  for (int& sum : sums) sum /= image.width * image.height / (kColumns * kRows);
  return sums;
}

inline std::string ReferencePath(std::string_view name) {
  return fmt::format("{}/{}.ppm", REFERENCES, name);
}

// Writes a plain PPM file, which picture viewers show. Several thumbnails are one below the other.
inline void WriteReference(std::string_view name, const Thumbnail& thumbnail) {
  std::ofstream file(ReferencePath(name));
  file << fmt::format("P3 {} {} 255\n", kColumns, thumbnail.size() / (kColumns * 3));
  // The thumbnail must consist of whole rows of 120 values, or the iterator would step over the
  // end.
  for (auto row = thumbnail.begin(); row != thumbnail.end(); row += kColumns * 3) {
    file << fmt::format("{}\n", fmt::join(row, row + kColumns * 3, " "));
  }
}

inline Thumbnail ReadReference(std::string_view name) {
  std::ifstream file(ReferencePath(name));
  std::string header;
  // The header must fill exactly the first line, as WriteReference has it. A missing file gives an
  // empty thumbnail, which IsNear reports as a difference in size.
  std::getline(file, header);
  return {std::istream_iterator<int>(file), {}};
}

inline testing::AssertionResult IsNear(const Thumbnail& drawn, const Thumbnail& expected,
                                       int tolerance) {
  if (drawn.size() != expected.size()) return testing::AssertionFailure() << "The sizes differ";
  for (size_t i = 0; i < drawn.size(); ++i) {
    if (std::abs(drawn[i] - expected[i]) <= tolerance) continue;
    // Turns the index back into column and row: 369 is cell 123, thus 3, 3. Rows from 24 on lie in
    // the next thumbnail of a stack.
    return testing::AssertionFailure() << drawn[i] << " in place of " << expected[i] << " at "
                                       << i / 3 % kColumns << ", " << i / 3 / kColumns;
  }
  return testing::AssertionSuccess();
}

// For whoever sees a picture fail.
inline std::string AboutReference(std::string_view name) {
  return fmt::format(
      "The reference is {}. If the picture is meant to have changed, tests/README.md says what to "
      "do.",
      ReferencePath(name));
}

inline void ExpectReference(std::string_view name, const Thumbnail& drawn, int tolerance) {
  EXPECT_TRUE(IsNear(drawn, ReadReference(name), tolerance)) << AboutReference(name);
}

}  // namespace zub
