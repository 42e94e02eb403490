#include "zub/graphics/primitive_processor.h"

#include <algorithm>
#include <numeric>

#include "converted_index_cache.h"
#include "index_conversion.h"
#include "zub/core/log.h"
#include "zub/graphics/draw_util.h"
#include "zub/graphics/shared_memory.h"
#include "zub/graphics/trace_writer.h"
#include "zub/memory/memory.h"

ZUB_FLAG_BOOL(force_convert_line_loops_to_strips, false, "GPU",
              "Force convert line loops to strips");
ZUB_FLAG_BOOL(force_convert_quad_lists_to_triangle_lists, false, "GPU",
              "Force convert quad lists to triangle lists");
ZUB_FLAG_BOOL(force_convert_triangle_fans_to_lists, false, "GPU",
              "Force convert triangle fans to lists");
ZUB_FLAG_INT32(primitive_processor_cache_min_indices, 0, "GPU",
               "Minimum indices for primitive processor cache")
    .range(0, 1000000);

namespace zub::graphics {
namespace {

using index_conversion::HostIndexCount;
using xenos::Endian;
using xenos::IndexFormat;
using xenos::PrimitiveType;

constexpr uint32_t kMaxDrawIndices = UINT16_MAX;

bool IsExpandedToStrips(HostVertexShaderKind kind) {
  return kind == HostVertexShaderKind::kPointListAsStrips ||
         kind == HostVertexShaderKind::kRectangleListAsStrips;
}

// Its index buffer holds the factors of the patches' edges.
bool IsAdaptive(const PrimitiveProcessor::ProcessingResult& result) {
  return result.IsTessellated() && result.tessellation_mode == xenos::TessellationMode::kAdaptive;
}

bool CanBeReset(PrimitiveType type) {
  return type == PrimitiveType::kLineStrip || type == PrimitiveType::kTriangleFan ||
         type == PrimitiveType::kTriangleStrip || type == PrimitiveType::kLineLoop;
}

// Strips of four vertices, with a reset between two.
uint32_t StripIndexCount(uint32_t strip_count) { return strip_count ? 5 * strip_count - 1 : 0; }

void WriteStrips(void* destination, uint32_t strip_count) {
  auto* const indices = static_cast<uint32_t*>(destination);
  for (uint32_t i = 0; i < StripIndexCount(strip_count); ++i) {
    indices[i] = i % 5 == 4 ? UINT32_MAX : i - i / 5;
  }
}

// The conversion of the longest draw without indices.
void WriteAutoIndexed(void* destination, PrimitiveType type) {
  std::vector<uint16_t> vertices(kMaxDrawIndices);
  std::iota(vertices.begin(), vertices.end(), 0);
  const PrimitiveProcessor::IndexRange all{0, kMaxDrawIndices,
                                           HostIndexCount(type, kMaxDrawIndices)};
  index_conversion::ConvertRuns<uint16_t>(static_cast<uint16_t*>(destination), vertices, type,
                                          {&all, 1});
}

}  // namespace

struct PrimitiveProcessor::GuestIndices {
  template <class Index>
  std::span<const Index> As() const {
    return {static_cast<const Index*>(data), key.count};
  }
  bool is_32_bit() const { return key.format == IndexFormat::kInt32; }
  // The bits of an index that count, as they lie in memory.
  uint32_t mask() const {
    return is_32_bit() ? xenos::SwapWord(xenos::kVertexIndexMask, key.endian) : UINT16_MAX;
  }

  ConvertedIndexKey key;
  const void* data;
};

PrimitiveProcessor::PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                                       TraceWriter& trace_writer, SharedMemory& shared_memory)
    : register_file_(register_file),
      memory_(memory),
      trace_writer_(trace_writer),
      shared_memory_(shared_memory),
      cache_(std::make_unique<ConvertedIndexCache>(memory)) {}

PrimitiveProcessor::~PrimitiveProcessor() = default;

bool PrimitiveProcessor::InitializeCommon(const HostFeatures& features) {
  features_ = features;
  features_.triangle_fans &= !FLAGS(force_convert_triangle_fans_to_lists);
  features_.line_loops &= !FLAGS(force_convert_line_loops_to_strips);
  features_.quad_lists &= !FLAGS(force_convert_quad_lists_to_triangle_lists);

  size_t size = 0;
  const auto place = [&size](bool needed, size_t block_size) {
    return needed ? std::exchange(size, size + block_size) : kNoHandle;
  };
  const auto size_of = [](PrimitiveType type) {
    return HostIndexCount(type, kMaxDrawIndices) * sizeof(uint16_t);
  };
  const uint32_t strip_count = features_.point_sprites ? kMaxDrawIndices / 3 : kMaxDrawIndices;
  builtin_strips_offset_ = place(!features_.point_sprites || !features_.rectangle_lists,
                                 StripIndexCount(strip_count) * sizeof(uint32_t));
  builtin_fan_offset_ = place(!features_.triangle_fans, size_of(PrimitiveType::kTriangleFan));
  builtin_quads_offset_ = place(!features_.quad_lists, size_of(PrimitiveType::kQuadList));
  if (size == 0) return true;

  return InitializeBuiltinIndexBuffer(size, [&](void* mapping) {
    auto* const bytes = static_cast<uint8_t*>(mapping);
    if (builtin_strips_offset_ != kNoHandle)
      WriteStrips(bytes + builtin_strips_offset_, strip_count);
    if (builtin_fan_offset_ != kNoHandle) {
      WriteAutoIndexed(bytes + builtin_fan_offset_, PrimitiveType::kTriangleFan);
    }
    if (builtin_quads_offset_ != kNoHandle) {
      WriteAutoIndexed(bytes + builtin_quads_offset_, PrimitiveType::kQuadList);
    }
  });
}

void PrimitiveProcessor::EndFrame() { cache_->Clear(); }

void PrimitiveProcessor::OnCacheMemoryInvalidated(uint32_t physical_start, uint32_t length,
                                                  bool exact) {
  cache_->Invalidate(physical_start, length, exact);
}

bool PrimitiveProcessor::Process(ProcessingResult& out_result) {
  const auto draw = register_file_.Get<reg::DrawInitiator>();
  ProcessingResult result;
  result.guest_primitive_type = result.host_primitive_type = draw.primitive_type;
  result.guest_draw_vertex_count = result.host_draw_vertex_count = draw.index_count;
  result.tessellation_mode = register_file_.Get<reg::TessellationControl>().mode;

  const bool tessellated = draw_util::IsTessellated(register_file_);
  if (!(tessellated ? ChooseTessellatedPrimitive(result) : ChooseHostPrimitive(result)))
    return false;

  switch (draw.source_select) {
    case xenos::SourceSelect::kAutoIndex:
      if (!ProcessAutoIndexed(result)) return false;
      break;
    case xenos::SourceSelect::kDMA:
      if (!ProcessIndexed(result)) return false;
      break;
    default:
      ZUB_ERROR(Gpu,
                "Primitive processor: Unsupported vertex index source {}. Report the game to "
                "Yarvik developers!",
                draw.source_select);
      return false;
  }
  out_result = result;
  return true;
}

bool PrimitiveProcessor::ChooseHostPrimitive(ProcessingResult& result) const {
  using enum PrimitiveType;
  const auto unless = [&result](bool supported, PrimitiveType substitute,
                                HostVertexShaderKind kind = HostVertexShaderKind::kVertex) {
    if (!supported) {
      result.host_primitive_type = substitute;
      result.host_vertex_shader_kind = kind;
    }
    return true;
  };
  switch (result.guest_primitive_type) {
    case kLineList:
    case kLineStrip:
    case kTriangleList:
    case kTriangleStrip:
      return true;
    case kTriangleFan:
      return unless(features_.triangle_fans, kTriangleList);
    case kLineLoop:
      return unless(features_.line_loops, kLineStrip);
    case kQuadList:
      return unless(features_.quad_lists, kTriangleList);
    case kPointList:
      return unless(features_.point_sprites, kTriangleStrip,
                    HostVertexShaderKind::kPointListAsStrips);
    case kRectangleList:
      return unless(features_.rectangle_lists, kTriangleStrip,
                    HostVertexShaderKind::kRectangleListAsStrips);
    default:
      ZUB_ERROR(Gpu,
                "Primitive processor: Unsupported primitive type {}. Report the game to Yarvik "
                "developers!",
                result.guest_primitive_type);
      return false;
  }
}

bool PrimitiveProcessor::ChooseTessellatedPrimitive(ProcessingResult& result) const {
  using enum HostVertexShaderKind;
  const PrimitiveType type = result.guest_primitive_type;
  HostVertexShaderKind& kind = result.host_vertex_shader_kind;
  if (type == PrimitiveType::kTrianglePatch) kind = kTriangleDomainPerPatch;
  if (type == PrimitiveType::kQuadPatch) kind = kQuadDomainPerPatch;
  // Adaptive tessellation needs the index buffer for its factors.
  if (result.tessellation_mode < xenos::TessellationMode::kAdaptive) {
    if (type == PrimitiveType::kTriangleList) kind = kTriangleDomainPerControlPoint;
    if (type == PrimitiveType::kQuadList) kind = kQuadDomainPerControlPoint;
  }
  if (result.IsTessellated()) return true;
  ZUB_ERROR(Gpu,
            "Primitive processor: Unsupported tessellation mode {} for primitive type {}. Report "
            "the game to Yarvik developers!",
            result.tessellation_mode, type);
  return false;
}

void PrimitiveProcessor::ExpandToStrips(ProcessingResult& result) const {
  const uint32_t vertices_per_strip =
      result.guest_primitive_type == PrimitiveType::kPointList ? 1 : 3;
  result.host_draw_vertex_count =
      StripIndexCount(result.guest_draw_vertex_count / vertices_per_strip);
  result.host_index_format = IndexFormat::kInt32;
  result.host_primitive_reset_enabled = true;
  result.host_index_buffer_handle = builtin_strips_offset_;
}

bool PrimitiveProcessor::ProcessAutoIndexed(ProcessingResult& result) const {
  if (IsAdaptive(result)) {
    ZUB_ERROR(
        Gpu,
        "Primitive processor: Adaptive tessellation requires 32-bit floating-point edge "
        "tessellation factors in the index buffer, but no index buffer is provided by the guest.");
    return false;
  }
  const PrimitiveType type = result.guest_primitive_type;
  if (result.host_primitive_type == type) return true;
  if (IsExpandedToStrips(result.host_vertex_shader_kind)) {
    ExpandToStrips(result);
    result.index_buffer_source = IndexBufferSource::kBuiltin;
    return true;
  }

  result.host_draw_vertex_count = HostIndexCount(type, result.guest_draw_vertex_count);
  if (type != PrimitiveType::kLineLoop) {
    result.index_buffer_source = IndexBufferSource::kBuiltin;
    result.host_index_buffer_handle =
        type == PrimitiveType::kTriangleFan ? builtin_fan_offset_ : builtin_quads_offset_;
  } else if (result.host_draw_vertex_count) {
    result.line_loop_closing_index = result.guest_draw_vertex_count;
  }
  return true;
}

bool PrimitiveProcessor::ProcessIndexed(ProcessingResult& result) {
  const std::optional<GuestIndices> guest = DecodeGuestIndices(result);
  if (!guest) return false;
  const ConvertedIndexKey& buffer = guest->key;
  result.guest_index_base = buffer.base;
  result.guest_draw_vertex_count = result.host_draw_vertex_count = buffer.count;
  result.index_buffer_source = IndexBufferSource::kGuestMemory;
  result.host_index_format = buffer.format;
  result.host_index_endian = buffer.endian;
  result.host_primitive_reset_enabled = buffer.reset_index.has_value();

  if (IsExpandedToStrips(result.host_vertex_shader_kind)) {
    ExpandToStrips(result);
    result.index_buffer_source = IndexBufferSource::kBuiltinWithGuestIndices;
  } else if (!ConvertIfNeeded(*guest, result)) {
    return false;
  }

  if (result.index_buffer_source == IndexBufferSource::kConverted ||
      shared_memory_.EnsureRangeUploaded(buffer.base, buffer.size())) {
    return true;
  }
  ZUB_ERROR(Gpu,
            "PrimitiveProcessor: Failed to request index buffer 0x{:08X}, 0x{:X} bytes needed, in "
            "the shared memory",
            buffer.base, buffer.size());
  return false;
}

std::optional<PrimitiveProcessor::GuestIndices> PrimitiveProcessor::DecodeGuestIndices(
    const ProcessingResult& result) const {
  const auto draw = register_file_.Get<reg::DrawInitiator>();
  const auto dma = register_file_.Get<reg::DmaSize>();
  const bool is_16_bit = draw.index_format == IndexFormat::kInt16;
  ConvertedIndexKey key{
      .base = register_file_[reg::VGT_DMA_BASE] & ~(xenos::IndexSize(draw.index_format) - 1),
      .count = std::min<uint32_t>(result.guest_draw_vertex_count, dma.index_count),
      .format = draw.index_format,
      .endian = is_16_bit ? xenos::EndianOf16BitIndices(dma.endian) : dma.endian};

  if (key.count != result.guest_draw_vertex_count) {
    ZUB_WARN(Gpu,
             "Primitive processor: {} vertices attempted to be drawn with an index buffer only "
             "containing {}. Should be fetching zero indices instead of overflowing ones, but this "
             "is a rare situation, so not handled yet. Report the game to Yarvik developers!",
             result.guest_draw_vertex_count, key.count);
  }
  if (key.endian != dma.endian) {
    ZUB_WARN(
        Gpu,
        "Primitive processor: 32-bit endian swap mode {} is used for 16-bit indices. This "
        "shouldn't normally be happening, but report the game to Yarvik developers for "
        "investigation of the intended behavior (ignore or actually swap across adjacent indices)! "
        "Currently disabling the swap for 16-and-32 and replacing 8-in-32 with 8-in-16.",
        dma.endian);
  }
  if (is_16_bit && IsAdaptive(result)) {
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
    const uint32_t reset = xenos::SwapWord(
        register_file_.Get<reg::VertexIndex>(reg::VGT_MULTI_PRIM_IB_RESET_INDX).index, key.endian);
    if (!is_16_bit || reset <= UINT16_MAX) key.reset_index = reset;
  }
  return GuestIndices{key, memory_.HostAddressOfPhysical(key.base)};
}

bool PrimitiveProcessor::ConvertIfNeeded(GuestIndices guest, ProcessingResult& result) {
  if (result.host_primitive_type != result.guest_primitive_type) {
    guest.key.converted_type = result.guest_primitive_type;
    return ConvertCached(guest.is_32_bit() ? &PrimitiveProcessor::ConvertPrimitives<uint32_t>
                                           : &PrimitiveProcessor::ConvertPrimitives<uint16_t>,
                         guest, result);
  }
  if (guest.key.reset_index) {
    if (guest.is_32_bit()) return ConvertCached(&PrimitiveProcessor::ReplaceReset32, guest, result);
    return guest.key.reset_index == UINT16_MAX ||
           ConvertCached(&PrimitiveProcessor::ReplaceReset16, guest, result);
  }
  // A vertex shader can fetch its index again from the shared memory; a domain shader cannot.
  if (guest.is_32_bit() && result.IsTessellated() && !features_.full_32_bit_indices) {
    guest.key.mask_and_swap = true;
    return ConvertCached(&PrimitiveProcessor::MaskAndSwap32, guest, result);
  }
  return true;
}

bool PrimitiveProcessor::ConvertCached(Conversion conversion, const GuestIndices& guest,
                                       HostIndices& host) {
  trace_writer_.WriteMemoryRead(guest.key.base, guest.key.size());
  const int32_t fewest = FLAGS(primitive_processor_cache_min_indices);
  if (fewest < 0 || guest.key.count < std::max<uint32_t>(fewest, 1)) {
    return (this->*conversion)(guest, host);
  }
  if (const std::optional<HostIndices> cached = cache_->Lookup(guest.key)) {
    host = *cached;
    return true;
  }
  if (!(this->*conversion)(guest, host)) return false;
  cache_->Store(host);
  return true;
}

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
  if (!occurs(reset)) {
    host.host_primitive_reset_enabled = !uses_host_reset;
    return true;
  }
  const auto replace = [&](auto* converted) {
    if (converted) index_conversion::ReplaceReset(converted, indices, reset);
    return converted != nullptr;
  };
  return uses_host_reset ? replace(AllocateConverted<uint32_t>(host, guest.key.base))
                         : replace(AllocateConverted<uint16_t>(host, guest.key.base));
}

bool PrimitiveProcessor::ReplaceReset32(const GuestIndices& guest, HostIndices& host) {
  const std::span<const uint32_t> indices = guest.As<uint32_t>();
  const uint32_t reset = *guest.key.reset_index;
  if (index_conversion::Find(indices, reset, guest.mask()) == indices.size()) return true;
  auto* const converted = AllocateConverted<uint32_t>(host, guest.key.base);
  if (!converted) return false;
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
  host.host_index_endian = Endian::kNone;
  return true;
}

template <class Index>
bool PrimitiveProcessor::ConvertPrimitives(const GuestIndices& guest, HostIndices& host) {
  const std::span<const Index> indices = guest.As<Index>();
  const PrimitiveType type = guest.key.converted_type;
  ranges_.clear();
  if (guest.key.reset_index) {
    index_conversion::SplitRuns<Index>(indices, *guest.key.reset_index, guest.mask(), type,
                                       ranges_);
  } else if (const uint32_t host_count = HostIndexCount(type, guest.key.count)) {
    ranges_.push_back({0, guest.key.count, host_count});
  }
  host.host_primitive_reset_enabled = false;
  host.host_draw_vertex_count = 0;
  for (const IndexRange& range : ranges_) host.host_draw_vertex_count += range.host_count;

  Index* const converted = AllocateConverted<Index>(host, std::nullopt);
  if (!converted) return false;
  index_conversion::ConvertRuns<Index>(converted, indices, type, ranges_);
  if constexpr (sizeof(Index) == 4) {
    if (!features_.full_32_bit_indices) {
      index_conversion::MaskAndSwap(converted, {converted, host.host_draw_vertex_count},
                                    std::exchange(host.host_index_endian, Endian::kNone));
    }
  }
  return true;
}

}  // namespace zub::graphics
