/*
 * Rewrites a guest's indices into ones the host can draw, one SSE vector at a time. For primitives
 * that the host lacks, SplitRuns cuts the indices at each reset with Find and sizes every run with
 * HostIndexCount; ConvertRuns then takes those ranges and writes the runs back to back, through
 * Expand for fans and quads. Separately from that, ReplaceReset and MaskAndSwap copy indices one
 * to one by way of Transform. No state is kept between calls, and the caller provides buffers that
 * are large enough.
 */
#include "index_conversion.h"

#include <immintrin.h>

#include <algorithm>
#include <array>
#include <cstring>

namespace zub::graphics::index_conversion {
namespace {

using xenos::PrimitiveType;

// Eight lanes for 16-bit indices, four for 32-bit ones.
template <class Index>
constexpr uint32_t kLanes = sizeof(__m128i) / sizeof(Index);

__m128i Load(const void* source) { return _mm_loadu_si128(static_cast<const __m128i*>(source)); }
void Store(void* destination, __m128i vector) {
  _mm_storeu_si128(static_cast<__m128i*>(destination), vector);
}

__m128i Splat(uint16_t value) { return _mm_set1_epi16(static_cast<int16_t>(value)); }
__m128i Splat(uint32_t value) { return _mm_set1_epi32(static_cast<int32_t>(value)); }

// Gives all ones in the lanes that are equal.
template <class Index>
__m128i Equal(__m128i a, __m128i b) {
  return sizeof(Index) == 2 ? _mm_cmpeq_epi16(a, b) : _mm_cmpeq_epi32(a, b);
}

// The shuffle that swaps every word.
__m128i SwapShuffle(xenos::Endian endian) {
  // Swapping a word whose bytes are their own positions yields the shuffle for the first word;
  // each further word adds 4 to every byte. A full reversal gives 0x00010203, then 0x04050607 and
  // so on. No byte exceeds 15, so the additions never carry.
  return _mm_add_epi32(Splat(xenos::SwapWord(0x03020100, endian)),
                       _mm_setr_epi32(0, 0x04040404, 0x08080808, 0x0C0C0C0C));
}

// Has `step` write the results of one vector of indices after the other. The last few go through a
// copy, so that nothing behind either buffer is touched.
template <class Result, class Index>
void Transform(Result* destination, std::span<const Index> indices, auto step) {
  // Eleven 16-bit indices make one whole vector of 8 and a rest of 3.
  const size_t whole = indices.size() - indices.size() % kLanes<Index>;
#pragma GCC unroll 4
  // Each vector is loaded before its results are stored, which lets a step with results of the
  // indices' own size work in place.
  for (size_t i = 0; i < whole; i += kLanes<Index>) step(destination + i, Load(&indices[i]));
  std::array<Index, kLanes<Index>> rest{};
  std::array<Result, kLanes<Index>> results;
  std::ranges::copy(indices.subspan(whole), rest.begin());
  // Runs even when nothing is left over; it then works on zeros and the copy below takes none of
  // the results.
  step(results.data(), Load(rest.data()));
  std::copy_n(results.begin(), indices.size() - whole, destination + whole);
}

// Which of a run's indices the host's index at a position is.
using Pattern = uint32_t (*)(uint32_t position);

// The fan's centre comes last in each triangle.
constexpr uint32_t FanPattern(uint32_t position) {
  // Positions 0 to 5 give 1, 2, 0, 2, 3, 0: two triangles around index 0.
  return position % 3 == 2 ? 0 : position / 3 + position % 3 + 1;
}

constexpr uint32_t QuadPattern(uint32_t position) {
  constexpr uint32_t kCorners[] = {0, 1, 2, 0, 2, 3};
  // Positions 6 to 11, the second quad, give 4, 5, 6, 4, 6, 7.
  return position / 6 * 4 + kCorners[position % 6];
}

// Both patterns repeat after three vectors. Each of these is a shuffle of one vector of the guest's
// indices, but for the centre of a fan.
struct Gather {
  // The lowest index that the vector needs apart from the centre, relative to the start of the
  // period; the load begins there.
  uint32_t first_index;
  std::array<int8_t, 16> shuffle;  // negative where the centre goes
};

// Computes the shuffles from the pattern at compile time. For a fan of 16-bit indices the first
// vector needs 1, 2, 0, 2, 3, 0, 3, 4, so it loads from index 1 and picks lanes 0, 1, centre, 1,
// 2, centre, 2, 3. The next two load from 4 and 7.
template <class Index>
constexpr std::array<Gather, 3> MakeGathers(Pattern pattern) {
  std::array<Gather, 3> gathers{};
  for (uint32_t vector = 0; vector < gathers.size(); ++vector) {
    Gather& gather = gathers[vector];
    const auto source = [&](uint32_t lane) { return pattern(vector * kLanes<Index> + lane); };
    // Index 0 is special only in a fan. In a quad list it is an ordinary corner and moves along
    // with the stride.
    const auto is_centre = [&](uint32_t lane) { return pattern == FanPattern && !source(lane); };
    gather.first_index = UINT32_MAX;
    for (uint32_t lane = 0; lane < kLanes<Index>; ++lane) {
      if (!is_centre(lane)) gather.first_index = std::min(gather.first_index, source(lane));
    }
    for (uint32_t byte = 0; byte < gather.shuffle.size(); ++byte) {
      const uint32_t lane = byte / sizeof(Index);
      gather.shuffle[byte] = static_cast<int8_t>(
          is_centre(lane)
              ? -1
              : (source(lane) - gather.first_index) * sizeof(Index) + byte % sizeof(Index));
    }
  }
  return gathers;
}

// Fills the whole destination from one run, which must not be empty. With 16-bit indices a period
// writes 24 host indices; a fan then moves on by 8 guest indices and a quad list by 16.
template <Pattern kPattern, class Index>
void Expand(std::span<Index> destination, std::span<const Index> run) {
  static constexpr std::array<Gather, 3> kGathers = MakeGathers<Index>(kPattern);
  constexpr uint32_t kPeriod = kGathers.size() * kLanes<Index>;
  constexpr uint32_t kStride = kPattern(kPeriod) - kPattern(0);
  // The last gather loads furthest: a 16-bit fan reaches 7 + 8 = 15 indices, although it moves on
  // by only 8.
  constexpr uint32_t kReach = kGathers.back().first_index + kLanes<Index>;

  const __m128i centre = Splat(run[0]);
  uint32_t position = 0;
  // The first condition keeps the loads within the run, the second keeps the stores within the
  // destination.
  for (size_t first = 0; first + kReach <= run.size() && position + kPeriod <= destination.size();
       first += kStride) {
#pragma GCC unroll 3
    for (const Gather& gather : kGathers) {
      const __m128i shuffle = Load(gather.shuffle.data());
      __m128i indices = _mm_shuffle_epi8(Load(&run[first + gather.first_index]), shuffle);
      // The shuffle leaves zero in bytes whose selector is negative, so the centre can be ORed
      // into just those.
      if (kPattern == FanPattern) indices |= centre & _mm_cmplt_epi8(shuffle, _mm_setzero_si128());
      Store(&destination[position], indices);
      position += kLanes<Index>;
    }
  }
  // Finishes what is shorter than a period, or too near the end of the run for a whole load.
  for (; position < destination.size(); ++position) destination[position] = run[kPattern(position)];
}

}  // namespace

// A fan of 5 needs 9 indices, a loop of 4 needs 5 with the closing one, and 10 indices of quads
// need 12, the last two being dropped. Counts too small for a primitive give 0.
uint32_t HostIndexCount(PrimitiveType type, uint32_t guest_count) {
  if (type == PrimitiveType::kTriangleFan) return guest_count >= 3 ? (guest_count - 2) * 3 : 0;
  if (type == PrimitiveType::kLineLoop) return guest_count >= 2 ? guest_count + 1 : 0;
  return guest_count / 4 * 6;
}

// The value must have no bits outside the mask, or nothing can match it.
template <class Index>
uint32_t Find(std::span<const Index> indices, Index value, Index mask) {
  const auto matches = [&, values = Splat(value), masks = Splat(mask)](size_t position) {
    return Equal<Index>(Load(&indices[position]) & masks, values);
  };
  size_t position = 0;
  for (; position + 2 * kLanes<Index> <= indices.size(); position += 2 * kLanes<Index>) {
    // Tells only that a match lies somewhere in these two vectors; the loop below finds its exact
    // position, and also searches the tail.
    if (_mm_movemask_epi8(matches(position) | matches(position + kLanes<Index>))) break;
  }
  while (position < indices.size() && (indices[position] & mask) != value) ++position;
  return static_cast<uint32_t>(position);
}

template <class Index>
void SplitRuns(std::span<const Index> indices, Index reset, Index mask, PrimitiveType type,
               std::vector<IndexRange>& ranges) {
  // For a fan, runs of 4, 2 and 3 indices between resets give ranges at 0 and 8, with 6 and 3 host
  // indices; the run of 2 draws nothing and is left out.
  for (uint32_t first = 0; first < indices.size();) {
    const uint32_t count = Find(indices.subspan(first), reset, mask);
    if (const uint32_t host_count = HostIndexCount(type, count)) {
      ranges.push_back({first, count, host_count});
    }
    // Steps over the reset too. After the last run this goes past the size, which ends the loop.
    first += count + 1;
  }
}

template <class Index>
void ConvertRuns(Index* destination, std::span<const Index> indices, PrimitiveType type,
                 std::span<const IndexRange> ranges) {
  // The destination needs room for the sum of all host counts. Expand may read the first index of
  // a run unchecked because SplitRuns keeps no empty ones.
  for (const IndexRange& range : ranges) {
    const std::span<const Index> run = indices.subspan(range.first, range.guest_count);
    if (type == PrimitiveType::kTriangleFan) {
      Expand<FanPattern>(std::span(destination, range.host_count), run);
    } else if (type == PrimitiveType::kQuadList) {
      Expand<QuadPattern>(std::span(destination, range.host_count), run);
    } else {
      std::memcpy(destination, run.data(), run.size_bytes());
      // A line loop is drawn as a strip that returns to its first index.
      destination[run.size()] = run[0];
    }
    destination += range.host_count;
  }
}

void ReplaceReset(uint16_t* destination, std::span<const uint16_t> indices, uint16_t reset) {
  Transform(destination, indices, [resets = Splat(reset)](uint16_t* results, __m128i vector) {
    // ORing the compare's all ones into a lane turns a reset into 0xFFFF and leaves other indices
    // as they are.
    Store(results, vector | Equal<uint16_t>(vector, resets));
  });
}

void ReplaceReset(uint32_t* destination, std::span<const uint16_t> indices, uint16_t reset) {
  Transform(destination, indices, [resets = Splat(reset)](uint32_t* results, __m128i vector) {
    // Serves as the upper half of each widened index: zero for an ordinary one, all ones for a
    // reset. So 0x0005 becomes 0x00000005 and a reset 0xFFFFFFFF, while an ordinary 0xFFFF becomes
    // 0x0000FFFF and no longer looks like a reset.
    const __m128i high = Equal<uint16_t>(vector, resets);
    Store(results, _mm_unpacklo_epi16(vector | high, high));
    Store(results + kLanes<uint32_t>, _mm_unpackhi_epi16(vector | high, high));
  });
}

void ReplaceReset(uint32_t* destination, std::span<const uint32_t> indices, uint32_t reset,
                  uint32_t mask, xenos::Endian swap) {
  const __m128i resets = Splat(reset);
  const __m128i masks = Splat(mask);
  const __m128i shuffle = SwapShuffle(swap);
  Transform(destination, indices, [=](uint32_t* results, __m128i vector) {
    // Mask and reset are both in the guest's byte order, so masking and comparing use the
    // unswapped vector.
    vector &= masks;
    Store(results, _mm_shuffle_epi8(vector, shuffle) | Equal<uint32_t>(vector, resets));
  });
}

void MaskAndSwap(uint32_t* destination, std::span<const uint32_t> indices, xenos::Endian swap) {
  Transform(destination, indices, [shuffle = SwapShuffle(swap)](uint32_t* results, __m128i vector) {
    // This mask is in the host's byte order, so the swap comes first: 0x563412AB, fully reversed,
    // is 0xAB123456 and leaves 0x00123456.
    Store(results, _mm_shuffle_epi8(vector, shuffle) & Splat(xenos::kVertexIndexMask));
  });
}

// The templates are defined in this source file, so other files can link only to the index types
// listed here.
template uint32_t Find(std::span<const uint16_t>, uint16_t, uint16_t);
template uint32_t Find(std::span<const uint32_t>, uint32_t, uint32_t);
template void SplitRuns(std::span<const uint16_t>, uint16_t, uint16_t, PrimitiveType,
                        std::vector<IndexRange>&);
template void SplitRuns(std::span<const uint32_t>, uint32_t, uint32_t, PrimitiveType,
                        std::vector<IndexRange>&);
template void ConvertRuns(uint16_t*, std::span<const uint16_t>, PrimitiveType,
                          std::span<const IndexRange>);
template void ConvertRuns(uint32_t*, std::span<const uint32_t>, PrimitiveType,
                          std::span<const IndexRange>);

}  // namespace zub::graphics::index_conversion
