/*
 * Measures raw texture bytes for the reports: how much is zero, whether a pattern repeats, how
 * varied the values are and a quick hash. The pattern test, the variety count and the hash look
 * only at samples, so their results are hints and not proof.
 */
#include "d3d9/resources/diagnostics/source_bytes.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "d3d9/resources/memory_mirror.h"

namespace qx4::d3d9 {
namespace {

constexpr size_t kClassifiedSize = 16384;
constexpr uint32_t kRepeatingPercentage = 92;

// `period` must be smaller than the size, or the division is by zero; `ClassifySource` ensures
// this with its minimum of a page. For 16384 bytes and a period of 64 there are 2332 comparisons,
// of which 2146 must match.
bool Repeats(std::span<const uint8_t> bytes, size_t period) {
  uint32_t comparisons = 0;
  uint32_t matches = 0;
  for (size_t i = 0; i + period < bytes.size(); i += 7, ++comparisons) {
    matches += bytes[i] == bytes[i + period];
  }
  return matches * 100 / comparisons >= kRepeatingPercentage;
}

}  // namespace

uint32_t CountNonZero(std::span<const uint8_t> bytes) {
  return bytes.size() - std::ranges::count(bytes, 0);
}

uint32_t CountLiveNonZero(uint32_t address, uint32_t length) {
  if (!address) return 0;
  // Cuts the range off at the end of physical memory.
  length = std::min(length, kPhysicalMemorySize - (address & kPhysicalAddressMask));
  return CountNonZero({GuestPhysicalToHost(address, length), length});
}

uint32_t CountEmptyPages(std::span<const uint8_t> bytes) {
  static constexpr std::array<uint8_t, kPageSize> kEmptyPage{};
  uint32_t count = 0;
  for (size_t i = 0; i < bytes.size(); i += kPageSize) {
    const size_t size = std::min(kEmptyPage.size(), bytes.size() - i);
    count += std::memcmp(&bytes[i], kEmptyPage.data(), size) == 0;
  }
  return count;
}

SourceClass ClassifySource(std::span<const uint8_t> bytes) {
  if (bytes.size() < kPageSize) return {};
  bytes = bytes.first(std::min(bytes.size(), kClassifiedSize));
  SourceClass result;
  // Tries short periods first and stops at the first match, so a pattern of 128 bytes is not
  // reported as 256.
  for (uint32_t period = 64; period <= 1024 && !result.period; period *= 2) {
    if (Repeats(bytes, period)) result.period = period;
  }
  std::array<bool, 256> seen{};
  for (size_t i = 0; i < bytes.size(); i += 3) seen[bytes[i]] = true;
  result.distinct_values = std::ranges::count(seen, true);
  return result;
}

// Results can be compared only between calls with the same step. Empty input returns the start
// value.
uint64_t SampleHash(std::span<const uint8_t> bytes, size_t step) {
  uint64_t hash = 0x14650FB0739D0383;
  for (size_t i = 0; i < bytes.size(); i += step) hash = (hash ^ bytes[i]) * 0x100000001B3;
  return hash;
}

}  // namespace qx4::d3d9
