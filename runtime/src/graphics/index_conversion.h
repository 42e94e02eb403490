// The loops over a guest's indices. They take indices, the reset index and its mask as they lie in
// memory, and undo the guest's byte order only where they say so.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "zub/graphics/primitive_processor.h"

namespace zub::graphics::index_conversion {

using IndexRange = PrimitiveProcessor::IndexRange;

// How many indices the host needs for a fan, a line loop or a quad list, which it draws as a list
// or a strip.
uint32_t HostIndexCount(xenos::PrimitiveType type, uint32_t guest_count);

// The position of the first index that is `value` under the mask; the size when none is.
template <class Index>
uint32_t Find(std::span<const Index> indices, Index value, Index mask);

// Appends the runs between resets that draw anything.
template <class Index>
void SplitRuns(std::span<const Index> indices, Index reset, Index mask, xenos::PrimitiveType type,
               std::vector<IndexRange>& ranges);

// Writes the host's indices for one run after the other.
template <class Index>
void ConvertRuns(Index* destination, std::span<const Index> indices, xenos::PrimitiveType type,
                 std::span<const IndexRange> ranges);

// Copies in which the reset index is all ones, as the host wants it.
void ReplaceReset(uint16_t* destination, std::span<const uint16_t> indices, uint16_t reset);
void ReplaceReset(uint32_t* destination, std::span<const uint16_t> indices, uint16_t reset);
// This one also masks and then swaps the other indices.
void ReplaceReset(uint32_t* destination, std::span<const uint32_t> indices, uint32_t reset,
                  uint32_t mask, xenos::Endian swap);

// Swaps, then keeps the 24 bits that count. It may work in place.
void MaskAndSwap(uint32_t* destination, std::span<const uint32_t> indices, xenos::Endian swap);

}  // namespace zub::graphics::index_conversion
