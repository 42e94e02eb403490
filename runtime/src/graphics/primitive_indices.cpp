// Draws with an index buffer: whether the host can read the guest's, and the copies when it cannot.

#include <algorithm>
#include <utility>

#include "converted_index_cache.h"
#include "index_conversion.h"
#include "zub/core/log.h"
#include "zub/graphics/primitive_processor.h"
#include "zub/graphics/shared_memory.h"

// 0 and 1 act alike: a draw with at least one index goes through the cache.
ZUB_FLAG_INT32(primitive_processor_cache_min_indices, 0, "GPU",
               "Minimum indices for primitive processor cache")
    .range(0, 1000000);

namespace zub::graphics {
namespace {

using index_conversion::HostIndexCount;
using xenos::Endian;
using xenos::IndexFormat;
using xenos::PrimitiveType;

bool CanBeReset(PrimitiveType type) {
  return type == PrimitiveType::kLineStrip || type == PrimitiveType::kTriangleFan ||
         type == PrimitiveType::kTriangleStrip || type == PrimitiveType::kLineLoop;
}

}  // namespace

// A key with a view of the guest's bytes in their own order. Conversions compare raw values, so
// the mask and the reset index are swapped once instead of swapping the indices for the search.
struct PrimitiveProcessor::GuestIndices {
  template <class Index>
  std::span<const Index> As() const {
    return {static_cast<const Index*>(data), key.count};
  }
  // The bits of an index that count, as they lie in memory.
  uint32_t mask() const {
    return key.format == IndexFormat::kInt32 ? xenos::SwapWord(xenos::kVertexIndexMask, key.endian)
                                             : UINT16_MAX;
  }

  ConvertedIndexKey key;
  const void* data;
};

// Fills result as if the host could read the guest's buffer directly; the steps after that
// overwrite just what they change. Returns false if the buffer is unusable, a copy cannot be
// allocated or the upload fails.
bool PrimitiveProcessor::ProcessIndexed(ProcessingResult& result) {
  const std::optional<ConvertedIndexKey> buffer = DescribeGuestIndices(result);
  if (!buffer) return false;
  result.guest_index_base = buffer->base;
  result.guest_draw_vertex_count = result.host_draw_vertex_count = buffer->count;
  result.index_buffer_source = IndexBufferSource::kGuestMemory;
  result.host_index_format = buffer->format;
  result.host_index_endian = buffer->endian;
  result.host_primitive_reset_enabled = buffer->reset_index.has_value();

  if (IsExpandedToStrips(result.host_vertex_shader_kind)) {
    ExpandToStrips(result);
    // The strips still take their vertices from the guest's indices, so the range is uploaded
    // below as well.
    result.index_buffer_source = IndexBufferSource::kBuiltinWithGuestIndices;
  } else if (!ConvertIfNeeded(*buffer, result)) {
    return false;
  }

  // A converted copy does not need the guest's buffer at draw time; the other sources do.
  if (result.index_buffer_source == IndexBufferSource::kConverted ||
      shared_memory_.EnsureRangeUploaded(buffer->base, buffer->size())) {
    return true;
  }
  ZUB_ERROR(Gpu,
            "PrimitiveProcessor: Failed to request index buffer 0x{:08X}, 0x{:X} bytes needed, in "
            "the shared memory",
            buffer->base, buffer->size());
  return false;
}

std::optional<ConvertedIndexKey> PrimitiveProcessor::DescribeGuestIndices(
    const ProcessingResult& result) const {
  const IndexBufferInfo buffer = register_file_.GetIndexBuffer();
  const bool is_16_bit = buffer.format == IndexFormat::kInt16;
  // The count is cut to what the buffer holds: 300 vertices with 200 indices draw 200. The bounds
  // check below uses that smaller size.
  ConvertedIndexKey key{.base = buffer.guest_base,
                        .count = std::min<uint32_t>(result.guest_draw_vertex_count,
                                                    register_file_.Get<reg::DmaSize>().index_count),
                        .format = buffer.format,
                        .endian = buffer.index_endian()};

  if (key.count != result.guest_draw_vertex_count) {
    ZUB_WARN(Gpu,
             "Primitive processor: {} vertices attempted to be drawn with an index buffer only "
             "containing {}. Should be fetching zero indices instead of overflowing ones, but this "
             "is a rare situation, so not handled yet. Report the game to Yarvik developers!",
             result.guest_draw_vertex_count, key.count);
  }
  if (key.endian != buffer.endianness) {
    ZUB_WARN(
        Gpu,
        "Primitive processor: 32-bit endian swap mode {} is used for 16-bit indices. This "
        "shouldn't normally be happening, but report the game to Yarvik developers for "
        "investigation of the intended behavior (ignore or actually swap across adjacent indices)! "
        "Currently disabling the swap for 16-and-32 and replacing 8-in-32 with 8-in-16.",
        buffer.endianness);
  }
  if (is_16_bit && result.IsAdaptive()) {
    ZUB_ERROR(Gpu,
              "Primitive processor: Adaptive tessellation requires 32-bit floating-point edge "
              "tessellation factors in the index buffer, but 16-bit index buffer is provided by "
              "the guest.");
    return std::nullopt;
  }
  if (!xenos::IsInPhysicalMemory(key.base, key.size())) {
    ZUB_ERROR(Gpu,
              "Primitive processor: Index buffer at 0x{:08X}, 0x{:X} bytes required, is out of the "
              "physical memory bounds",
              key.base, key.size());
    return std::nullopt;
  }

  if (register_file_.Get<reg::SetupModeControl>().primitive_reset_enable &&
      CanBeReset(result.guest_primitive_type)) {
    // The register value is swapped to the order of the indices in memory: with 8-in-16, 0x1234
    // becomes 0x3412.
    const uint32_t reset = xenos::SwapWord(
        register_file_.Get<reg::VertexIndex>(reg::VGT_MULTI_PRIM_IB_RESET_INDX).index, key.endian);
    // A 16-bit index cannot equal a larger value, so such a draw has no reset at all.
    if (!is_16_bit || reset <= UINT16_MAX) key.reset_index = reset;
  }
  return key;
}

// The first case that fits does the whole job. ConvertPrimitives also handles resets and masking,
// so it must come before the others. The key is taken by value because the type or flag added here
// becomes part of the cache key.
bool PrimitiveProcessor::ConvertIfNeeded(ConvertedIndexKey key, ProcessingResult& result) {
  const bool is_32_bit = key.format == IndexFormat::kInt32;
  if (result.host_primitive_type != result.guest_primitive_type) {
    key.converted_type = result.guest_primitive_type;
    return ConvertCached(is_32_bit ? &PrimitiveProcessor::ConvertPrimitives<uint32_t>
                                   : &PrimitiveProcessor::ConvertPrimitives<uint16_t>,
                         key, result);
  }
  if (key.reset_index) {
    if (is_32_bit) return ConvertCached(&PrimitiveProcessor::ReplaceReset32, key, result);
    // 0xFFFF is the host's own 16-bit reset index and reads the same in either byte order, so the
    // guest's buffer can stay.
    return key.reset_index == UINT16_MAX ||
           ConvertCached(&PrimitiveProcessor::ReplaceReset16, key, result);
  }
  // A vertex shader can fetch its index again from the shared memory; a domain shader cannot.
  if (is_32_bit && result.IsTessellated() && !features_.full_32_bit_indices) {
    key.mask_and_swap = true;
    return ConvertCached(&PrimitiveProcessor::MaskAndSwap32, key, result);
  }
  return true;
}

// Runs a conversion unless its result is cached. What a conversion changes for the draw lies in
// HostIndices, so storing that struct is enough to repeat it.
bool PrimitiveProcessor::ConvertCached(Conversion conversion, const ConvertedIndexKey& key,
                                       HostIndices& host) {
  const GuestIndices guest{key, memory_reader_.Read(key.base, key.size())};
  const int32_t fewest = FLAGS(primitive_processor_cache_min_indices);
  // With the flag at 500, 499 indices are converted anew at each draw and 500 are cached. An empty
  // draw bypasses the cache at any setting.
  if (fewest < 0 || key.count < std::max<uint32_t>(fewest, 1)) {
    return (this->*conversion)(guest, host);
  }
  if (const std::optional<HostIndices> cached = cache_->Lookup(key)) {
    host = *cached;
    return true;
  }
  if (!(this->*conversion)(guest, host)) return false;
  // Results that keep the guest's buffer are stored too, which saves scanning it again.
  cache_->Store(key, host);
  return true;
}

// host_draw_vertex_count must be final by now, as it sizes the buffer. If the returned pointer is
// null, the caller must fail, because host already claims to be converted.
template <class Index>
Index* PrimitiveProcessor::AllocateConverted(HostIndices& host,
                                             std::optional<uint32_t> match_address) {
  host.host_index_format = sizeof(Index) == 4 ? IndexFormat::kInt32 : IndexFormat::kInt16;
  const FrameIndexBuffer buffer =
      AllocateFrameIndexBuffer(host.host_index_format, host.host_draw_vertex_count, match_address);
  host.index_buffer_source = IndexBufferSource::kConverted;
  host.host_index_buffer_handle = buffer.handle;
  return static_cast<Index*>(buffer.data);
}

bool PrimitiveProcessor::ReplaceReset16(const GuestIndices& guest, HostIndices& host) {
  const std::span<const uint16_t> indices = guest.As<uint16_t>();
  const auto occurs = [indices](uint16_t value) {
    return index_conversion::Find<uint16_t>(indices, value, UINT16_MAX) != indices.size();
  };
  const auto reset = static_cast<uint16_t>(*guest.key.reset_index);
  // The host's reset index is a vertex like any other to this guest.
  const bool uses_host_reset = occurs(UINT16_MAX);
  // Nothing to replace, so the guest's buffer stays. Host reset is turned off if 0xFFFF occurs, or
  // that vertex would cut the strip.
  if (!occurs(reset)) {
    host.host_primitive_reset_enabled = !uses_host_reset;
    return true;
  }
  const auto replace = [&](auto* converted) {
    if (converted) index_conversion::ReplaceReset(converted, indices, reset);
    return converted != nullptr;
  };
  // Reset 0x1234 with indices 1, 0xFFFF, 0x1234 needs 32 bits, so that 0xFFFF remains a vertex.
  // Without 0xFFFF among them, 16 bits are enough.
  return uses_host_reset ? replace(AllocateConverted<uint32_t>(host, guest.key.base))
                         : replace(AllocateConverted<uint16_t>(host, guest.key.base));
}

bool PrimitiveProcessor::ReplaceReset32(const GuestIndices& guest, HostIndices& host) {
  const std::span<const uint32_t> indices = guest.As<uint32_t>();
  const uint32_t reset = *guest.key.reset_index;
  // Bits outside the mask are ignored, so an index that differs from reset just there counts as a
  // reset.
  if (index_conversion::Find(indices, reset, guest.mask()) == indices.size()) return true;
  auto* const converted = AllocateConverted<uint32_t>(host, guest.key.base);
  if (!converted) return false;
  // Without full 32-bit support the copy is swapped here, and host_index_endian is cleared so that
  // it is not swapped twice. Otherwise the copy keeps the guest's order.
  const Endian swap = features_.full_32_bit_indices
                          ? Endian::kNone
                          : std::exchange(host.host_index_endian, Endian::kNone);
  index_conversion::ReplaceReset(converted, indices, reset, guest.mask(), swap);
  return true;
}

bool PrimitiveProcessor::MaskAndSwap32(const GuestIndices& guest, HostIndices& host) {
  auto* const converted = AllocateConverted<uint32_t>(host, guest.key.base);
  if (!converted) return false;
  index_conversion::MaskAndSwap(converted, guest.As<uint32_t>(), guest.key.endian);
  // The copy is already swapped, so a second swap would spoil it.
  host.host_index_endian = Endian::kNone;
  return true;
}

// Cuts the indices into runs at the resets, adds up what the runs become, then writes them into
// one buffer. A fan of 4, a reset and a fan of 3 give 6 and 3 indices, 9 in all.
template <class Index>
bool PrimitiveProcessor::ConvertPrimitives(const GuestIndices& guest, HostIndices& host) {
  const std::span<const Index> indices = guest.As<Index>();
  const PrimitiveType type = guest.key.converted_type;
  ranges_.clear();
  if (guest.key.reset_index) {
    index_conversion::SplitRuns<Index>(indices, *guest.key.reset_index, guest.mask(), type,
                                       ranges_);
  } else if (const uint32_t host_count = HostIndexCount(type, guest.key.count)) {
    // A draw too short for one primitive adds no range and ends with a host count of 0.
    ranges_.push_back({0, guest.key.count, host_count});
  }
  host.host_primitive_reset_enabled = false;
  host.host_draw_vertex_count = 0;
  for (const IndexRange& range : ranges_) host.host_draw_vertex_count += range.host_count;

  Index* const converted = AllocateConverted<Index>(host, std::nullopt);
  if (!converted) return false;
  index_conversion::ConvertRuns<Index>(converted, indices, type, ranges_);
  if constexpr (sizeof(Index) == 4) {
    // Done in place and last, because SplitRuns needs the guest's byte order to find the resets.
    if (!features_.full_32_bit_indices) {
      index_conversion::MaskAndSwap(converted, {converted, host.host_draw_vertex_count},
                                    std::exchange(host.host_index_endian, Endian::kNone));
    }
  }
  return true;
}

}  // namespace zub::graphics
