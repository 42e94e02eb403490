// What a texture's bytes in guest memory look like: whether they have arrived, and whether they can
// be an image at all.
#pragma once

#include <cstdint>
#include <span>

namespace qx4::d3d9 {

uint32_t CountNonZero(std::span<const uint8_t> bytes);
// Counts in physical memory as it is at the moment, up to its end. 0 for address 0.
uint32_t CountLiveNonZero(uint32_t address, uint32_t length);
uint32_t CountEmptyPages(std::span<const uint8_t> bytes);

struct SourceClass {
  bool is_repeating() const { return period != 0; }                          // like a placeholder
  bool is_high_entropy() const { return !period && distinct_values > 249; }  // like garbage

  uint32_t period = 0;
  uint32_t distinct_values = 0;
};

// Judges by a sample of the first pages. Less than a page is neither repeating nor garbage.
SourceClass ClassifySource(std::span<const uint8_t> bytes);

// The hash of every `step`th byte.
uint64_t SampleHash(std::span<const uint8_t> bytes, size_t step);

}  // namespace qx4::d3d9
