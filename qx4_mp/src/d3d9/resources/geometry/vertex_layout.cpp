/*
 * Chooses host formats for guest vertex elements and converts the vertices. MapVertexFormat picks
 * either a Direct3D type that needs no more than swapped words, or floats that the CPU decodes.
 * Convert follows that choice for each element, or swaps a whole stream at once when its layout is
 * direct. SourceSize gives the bytes that must be readable before Convert runs, and Hash sums up
 * what determines the converted bytes.
 */
#include "d3d9/resources/geometry/vertex_layout.h"

#include <algorithm>
#include <cstring>

#include "d3d9/resources/slot_table.h"
#include "zub/core/swap_copy.h"

namespace qx4::d3d9 {
namespace {

using enum xenos::TextureFormat;

// The size must be a multiple of 4, because Convert swaps these elements as whole words.
constexpr HostVertexFormat Kept(D3DDECLTYPE type, uint8_t size) {
  return {type, size, size, false};
}

// Relies on the float types being consecutive: a count of 3 gives D3DDECLTYPE_FLOAT3 and 12 bytes.
constexpr HostVertexFormat Floats(uint8_t count, uint8_t source_size) {
  return {static_cast<D3DDECLTYPE>(D3DDECLTYPE_FLOAT1 + count - 1), source_size,
          static_cast<uint8_t>(count * sizeof(float)), true};
}

// The bits of each component, of the formats that are decoded.
constexpr std::array<uint32_t, 4> ComponentWidths(xenos::TextureFormat format) {
  // Widths run from the lowest bits up, the reverse of the names: k_10_11_11 has 11, 11 and 10
  // bits. A width of zero ends the list.
  switch (format) {
    case k_8_8_8_8:
      return {8, 8, 8, 8};
    case k_2_10_10_10:
      return {10, 10, 10, 2};
    case k_10_11_11:
      return {11, 11, 10};
    case k_11_11_10:
      return {10, 11, 11};
    case k_16_16:
      return {16, 16};
    case k_16_16_16_16:
      return {16, 16, 16, 16};
    case k_32:
      return {32};
    case k_32_32:
      return {32, 32};
    case k_32_32_32_32:
      return {32, 32, 32, 32};
    default:
      return {};
  }
}

// `top` has the component in its highest bits. Components of a whole word are never normalized.
float DecodeComponent(uint32_t top, uint32_t width, GuestVertexFormat format) {
  // The width must be from 1 to 32, since a shift by 32 is undefined. DecodeVertexElement stops
  // before a width of zero.
  const uint32_t shift = 32 - width;
  const float value = format.is_signed ? static_cast<float>(static_cast<int32_t>(top) >> shift)
                                       : static_cast<float>(top >> shift);
  if (!format.normalized || width == 32) return value;
  // With 8 bits the divisor is 255 unsigned and 127 signed. A signed -128 would give about -1.008,
  // so it is raised to -1.
  return std::max(value / static_cast<float>((1u << (width - format.is_signed)) - 1), -1.0f);
}

}  // namespace

std::optional<HostVertexFormat> MapVertexFormat(GuestVertexFormat guest) {
  const auto [format, is_signed, normalized] = guest;
  switch (format) {
    case k_8_8_8_8:
      // Direct3D 9 has no signed byte types, so these become four floats.
      if (is_signed) return Floats(4, 4);
      return Kept(normalized ? D3DDECLTYPE_UBYTE4N : D3DDECLTYPE_UBYTE4, 4);
    case k_2_10_10_10:
      return Floats(4, 4);
    case k_10_11_11:
    case k_11_11_10:
      return Floats(3, 4);
    case k_16_16:
      if (is_signed) return Kept(normalized ? D3DDECLTYPE_SHORT2N : D3DDECLTYPE_SHORT2, 4);
      // Unsigned 16-bit types exist only in normalized form, so plain integers become floats.
      return normalized ? Kept(D3DDECLTYPE_USHORT2N, 4) : Floats(2, 4);
    case k_16_16_16_16:
      if (is_signed) return Kept(normalized ? D3DDECLTYPE_SHORT4N : D3DDECLTYPE_SHORT4, 8);
      return normalized ? Kept(D3DDECLTYPE_USHORT4N, 8) : Floats(4, 8);
    case k_16_16_FLOAT:
      return Kept(D3DDECLTYPE_FLOAT16_2, 4);
    case k_16_16_16_16_FLOAT:
      return Kept(D3DDECLTYPE_FLOAT16_4, 8);
    case k_32:
      return Floats(1, 4);
    case k_32_32:
      return Floats(2, 8);
    case k_32_32_32_32:
      return Floats(4, 16);
    case k_32_FLOAT:
      return Kept(D3DDECLTYPE_FLOAT1, 4);
    case k_32_32_FLOAT:
      return Kept(D3DDECLTYPE_FLOAT2, 8);
    case k_32_32_32_FLOAT:
      return Kept(D3DDECLTYPE_FLOAT3, 12);
    case k_32_32_32_32_FLOAT:
      return Kept(D3DDECLTYPE_FLOAT4, 16);
    default:
      return std::nullopt;
  }
}

std::array<float, 4> DecodeVertexElement(const VertexElementConversion& element,
                                         const uint8_t* bytes) {
  const std::array<uint32_t, 4> widths = ComponentWidths(element.guest.format);
  // Components that the format lacks keep these defaults, so a decoded k_16_16 yields (x, y, 0,
  // 1).
  std::array<float, 4> values = {0, 0, 0, 1};
  uint32_t bit = 0;
  for (size_t i = 0; i < widths.size() && widths[i]; bit += widths[i++]) {
    // Loads the word that holds the component and shifts away what lies above it. For the second
    // part of k_10_11_11, bit is 11 and the shift is 32 - 11 - 11 = 10. No component spans two
    // words.
    const auto word = zub::LoadBig<uint32_t>(bytes + bit / 32 * 4);
    values[i] = DecodeComponent(word << (32 - bit % 32 - widths[i]), widths[i], element.guest);
  }
  return values;
}

// Semantics are left out: layouts that differ only in them convert to the same bytes.
uint64_t VertexLayout::Hash() const {
  uint64_t hash = stream_count;
  for (uint32_t i = 0; i < kStreamCount; ++i) {
    hash = HashCombine(hash, source_stride[i], host_stride[i], direct[i]);
  }
  for (const VertexElementConversion& element : elements) {
    hash = HashCombine(hash, element.stream, element.source_offset, element.host_offset,
                       static_cast<uint32_t>(element.guest.format), element.guest.is_signed,
                       element.guest.normalized);
  }
  return hash;
}

// The count must be at least 1. With a stride of 12, an element of 4 bytes at offset 12 and 10
// vertices, the result is 9 * 12 + 16 = 124.
uint64_t VertexLayout::SourceSize(uint32_t stream, uint32_t stride, uint32_t count) const {
  uint64_t last_size = stride;
  for (const VertexElementConversion& element : elements) {
    if (element.stream != stream) continue;
    last_size = std::max(last_size, uint64_t{element.source_offset} + element.host.source_size);
  }
  return uint64_t{count - 1} * stride + last_size;
}

void VertexLayout::Convert(uint32_t stream, uint32_t stride, uint32_t count, const uint8_t* source,
                           uint8_t* vertices) const {
  // `direct` was settled with the layout's own source stride. The caller's stride may be another,
  // so it is compared again.
  if (direct[stream] && stride == host_stride[stream]) {
    return zub::SwapCopy32Unaligned(vertices, source, size_t{count} * stride / 4);
  }
  for (uint32_t i = 0; i < count; ++i, source += stride, vertices += host_stride[stream]) {
    for (const VertexElementConversion& element : elements) {
      if (element.stream != stream) continue;
      const uint8_t* const from = source + element.source_offset;
      uint8_t* const to = vertices + element.host_offset;
      if (element.host.convert) {
        // Four floats are always decoded, but only host_size bytes are copied: 12 for a format of
        // three components, so the next element is not overwritten.
        std::memcpy(to, DecodeVertexElement(element, from).data(), element.host.host_size);
      } else {
        zub::SwapCopy32Unaligned(to, from, element.host.source_size / 4);
      }
    }
  }
}

}  // namespace qx4::d3d9
