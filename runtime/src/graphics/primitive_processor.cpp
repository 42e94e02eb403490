/*
 * Turns the guest's draw registers into a ProcessingResult that the host can draw.
 * InitializeCommon comes first: it settles the host features and lays out a built-in index buffer,
 * whose offsets later serve as handles. Process then picks the host primitive before it looks at
 * indices, because the index steps compare guest and host types to see whether to convert. Draws
 * without indices go to ProcessAutoIndexed, those with an index buffer to ProcessIndexed, whose
 * conversions are cached until EndFrame or a change of their memory.
 */
#include "zub/graphics/primitive_processor.h"

#include <numeric>

#include "converted_index_cache.h"
#include "index_conversion.h"
#include "zub/core/log.h"
#include "zub/graphics/draw_util.h"

// InitializeCommon reads this flag and the two below. They can take a feature away, but not add
// one that the host lacks.
ZUB_FLAG_BOOL(force_convert_line_loops_to_strips, false, "GPU",
              "Force convert line loops to strips")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(force_convert_quad_lists_to_triangle_lists, false, "GPU",
              "Force convert quad lists to triangle lists")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(force_convert_triangle_fans_to_lists, false, "GPU",
              "Force convert triangle fans to lists")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::graphics {
namespace {

using index_conversion::HostIndexCount;
using xenos::IndexFormat;
using xenos::PrimitiveType;

// Vertices then run from 0 to 65534, which fit in 16 bits and leave 0xFFFF free for the host's
// reset.
constexpr uint32_t kMaxDrawIndices = UINT16_MAX;

// Strips of four vertices, with a reset between two.
uint32_t StripIndexCount(uint32_t strip_count) { return strip_count ? 5 * strip_count - 1 : 0; }

// Two strips give 0 1 2 3, reset, 4 5 6 7: at i = 5 the one reset before it is subtracted, leaving
// 4. The indices are 32-bit because 65535 strips use 262140 vertices.
void WriteStrips(void* destination, uint32_t strip_count) {
  auto* const indices = static_cast<uint32_t*>(destination);
  for (uint32_t i = 0; i < StripIndexCount(strip_count); ++i) {
    indices[i] = i % 5 == 4 ? UINT32_MAX : i - i / 5;
  }
}

// The conversion of the longest draw without indices.
void WriteAutoIndexed(void* destination, PrimitiveType type) {
  // The numbers 0 to 65534 act as guest indices, so draws with and without an index buffer share
  // one conversion.
  std::vector<uint16_t> vertices(kMaxDrawIndices);
  std::iota(vertices.begin(), vertices.end(), 0);
  const PrimitiveProcessor::IndexRange all{0, kMaxDrawIndices,
                                           HostIndexCount(type, kMaxDrawIndices)};
  index_conversion::ConvertRuns<uint16_t>(static_cast<uint16_t*>(destination), vertices, type,
                                          {&all, 1});
}

}  // namespace

PrimitiveProcessor::PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                                       const GuestMemoryReader& memory_reader,
                                       SharedMemory& shared_memory)
    : register_file_(register_file),
      memory_reader_(memory_reader),
      shared_memory_(shared_memory),
      cache_(std::make_unique<ConvertedIndexCache>(memory)) {}

PrimitiveProcessor::~PrimitiveProcessor() = default;

bool PrimitiveProcessor::InitializeCommon(const HostFeatures& features) {
  features_ = features;
  features_.triangle_fans &= !FLAGS(force_convert_triangle_fans_to_lists);
  features_.line_loops &= !FLAGS(force_convert_line_loops_to_strips);
  features_.quad_lists &= !FLAGS(force_convert_quad_lists_to_triangle_lists);

  size_t size = 0;
  // Returns the block's offset and moves size past it. The first block lies at 0, so a block that
  // is not needed gets kNoHandle instead.
  const auto place = [&size](bool needed, size_t block_size) {
    return needed ? std::exchange(size, size + block_size) : kNoHandle;
  };
  const auto size_of = [](PrimitiveType type) {
    return HostIndexCount(type, kMaxDrawIndices) * sizeof(uint16_t);
  };
  // Points take one strip per vertex, rectangles one per three: 65535 strips or 21845.
  const uint32_t strip_count = features_.point_sprites ? kMaxDrawIndices / 3 : kMaxDrawIndices;
  // The 32-bit strips go first, at offset 0. A converted fan takes 393198 bytes, not a multiple of
  // 4, so strips placed after it would be misaligned.
  builtin_strips_offset_ = place(!features_.point_sprites || !features_.rectangle_lists,
                                 StripIndexCount(strip_count) * sizeof(uint32_t));
  builtin_fan_offset_ = place(!features_.triangle_fans, size_of(PrimitiveType::kTriangleFan));
  builtin_quads_offset_ = place(!features_.quad_lists, size_of(PrimitiveType::kQuadList));
  if (size == 0) return true;

  return InitializeBuiltinIndexBuffer(size, [&](void* mapping) {
    auto* const bytes = static_cast<uint8_t*>(mapping);
    if (builtin_strips_offset_ != kNoHandle) {
      WriteStrips(bytes + builtin_strips_offset_, strip_count);
    }
    if (builtin_fan_offset_ != kNoHandle) {
      WriteAutoIndexed(bytes + builtin_fan_offset_, PrimitiveType::kTriangleFan);
    }
    if (builtin_quads_offset_ != kNoHandle) {
      WriteAutoIndexed(bytes + builtin_quads_offset_, PrimitiveType::kQuadList);
    }
  });
}

// Cached entries hold handles of frame index buffers, so they go with the frame.
void PrimitiveProcessor::EndFrame() { cache_->Clear(); }

// Without this, a draw could reuse a copy of indices that the guest has since overwritten.
void PrimitiveProcessor::OnCacheMemoryInvalidated(uint32_t physical_start, uint32_t length,
                                                  bool exact) {
  cache_->Invalidate(physical_start, length, exact);
}

// Works on a local result and copies it at the end, so a failed draw leaves out_result untouched.
bool PrimitiveProcessor::Process(ProcessingResult& out_result) {
  const auto draw = register_file_.Get<reg::DrawInitiator>();
  ProcessingResult result;
  result.guest_primitive_type = result.host_primitive_type = draw.primitive_type;
  result.guest_draw_vertex_count = result.host_draw_vertex_count = draw.index_count;
  result.tessellation_mode = register_file_.Get<reg::TessellationControl>().mode;

  const bool tessellated = draw_util::IsTessellated(register_file_);
  if (!(tessellated ? ChooseTessellatedPrimitive(result) : ChooseHostPrimitive(result))) {
    return false;
  }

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
  // Puts in the substitute if the host lacks the primitive. It returns true either way, so a case
  // can return it directly.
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

// Leaves host_primitive_type as the guest's, so no conversion of the type follows; the shader kind
// carries the choice. A combination that sets no kind, such as an adaptive triangle list, ends in
// the error.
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

// Integer division drops an incomplete rectangle: 8 vertices make 2 strips, 9 indices with the
// reset, while 8 points make 39. Callers set index_buffer_source themselves, as it depends on
// whether the guest has indices.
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
  if (result.IsAdaptive()) {
    ZUB_ERROR(
        Gpu,
        "Primitive processor: Adaptive tessellation requires 32-bit floating-point edge "
        "tessellation factors in the index buffer, but no index buffer is provided by the guest.");
    return false;
  }
  const PrimitiveType type = result.guest_primitive_type;
  // With the same type the vertices are drawn in their own order, without an index buffer.
  // Tessellated draws end here too.
  if (result.host_primitive_type == type) return true;
  if (IsExpandedToStrips(result.host_vertex_shader_kind)) {
    ExpandToStrips(result);
    result.index_buffer_source = IndexBufferSource::kBuiltin;
    return true;
  }

  // The built-in conversions are made for the longest draw, so this count limits them to the
  // guest's vertices: 5 fan vertices give 3 triangles, 9 indices.
  result.host_draw_vertex_count = HostIndexCount(type, result.guest_draw_vertex_count);
  if (type != PrimitiveType::kLineLoop) {
    result.index_buffer_source = IndexBufferSource::kBuiltin;
    result.host_index_buffer_handle =
        type == PrimitiveType::kTriangleFan ? builtin_fan_offset_ : builtin_quads_offset_;
  } else if (result.host_draw_vertex_count) {
    // Guest vertices 0 to 3 give closing index 4, one past the last, for the vertex that closes
    // the loop. A loop with a host count of 0 gets none.
    result.line_loop_closing_index = result.guest_draw_vertex_count;
  }
  return true;
}

}  // namespace zub::graphics
