/*
 * Estimates how many rows a draw reaches down to, and finds the pixels that a draw of one
 * rectangle fills. Both can be answered by running the vertex shader on the CPU: for the draw's
 * vertices in turn the interpreter exports into a sink, and a visitor turns what the sink kept
 * into pixels. The registers must already describe the draw. Doubt is resolved in opposite
 * directions: the height falls back to a larger value, the rectangle to an empty one.
 */
#include "zub/graphics/draw_extent_estimator.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>
#include <span>

#include "clamp.h"
#include "zub/core/bits.h"
#include "zub/core/flags.h"
#include "zub/graphics/draw_util.h"
#include "zub/graphics/pipeline/shader/shader.h"

ZUB_FLAG_BOOL(execute_unclipped_draw_vs_on_cpu, false, "GPU",
              "Execute unclipped draw vertex shader on CPU");
ZUB_FLAG_BOOL(execute_unclipped_draw_vs_on_cpu_with_scissor, false, "GPU",
              "Execute unclipped draw VS on CPU with scissor");

namespace zub::graphics {
namespace {

constexpr uint32_t kUnknownHeight = xenos::kMaxCoordinate;
constexpr uint32_t kLeastSide = 16;

// Keeps those exports of a vertex that decide where it lies.
class PositionExportSink final : public ShaderInterpreter::ExportSink {
 public:
  // A shader may write a register in parts, so components gather over several calls and a later
  // write replaces an earlier one. What is not written stays empty, which the readers below tell
  // apart from zero.
  void Export(uint32_t export_register, const ShaderInterpreter::Vector& value,
              uint32_t component_mask) override {
    const auto keep = [&](std::optional<float>& kept, uint32_t component) {
      if (component_mask >> component & 1) kept = value[component];
    };
    if (export_register == kUcodeExportPosition) {
      for (uint32_t i = 0; i < position_.size(); ++i) keep(position_[i], i);
    } else if (export_register == kUcodeExportPointSizeEdgeFlagKill) {
      keep(point_size_, 0);
      keep(kill_, 2);
    }
  }

  bool is_killed() const { return kill_.value_or(0) != 0; }
  const std::array<std::optional<float>, 4>& position() const { return position_; }

  // The vertex's Y before the viewport's transform. Nothing for a vertex that is not drawn.
  std::optional<float> NormalizedY(const RegisterFile& regs) const {
    const auto& [x, y, z, w] = position_;
    if (is_killed()) return std::nullopt;
    if (regs.Get<reg::ViewportTransformControl>().xy_divided_by_w) return y;
    if (!y || !w) return std::nullopt;
    return *y / *w;
  }

  // Half the point's size in pixels. The registers count eighths of a pixel: a height of 16 is 2
  // pixels, so the radius is 1. A size exported by the shader replaces the register's and is held
  // within the limits.
  float PointRadius(const RegisterFile& regs) const {
    constexpr float kPixelsPerUnit = 0.125f;
    if (!point_size_) return regs.Get<reg::PointSize>().height * kPixelsPerUnit / 2;
    const auto limits = regs.Get<reg::PointMinMax>();
    const float largest = limits.max_size * kPixelsPerUnit;
    // NaN would pass through the comparisons below unchanged.
    if (std::isnan(*point_size_)) return largest / 2;
    return std::min(std::max(*point_size_, limits.min_size * kPixelsPerUnit), largest) / 2;
  }

 private:
  std::array<std::optional<float>, 4> position_;
  std::optional<float> point_size_;
  std::optional<float> kill_;
};

// The vertices of the draw in the registers, by way of its indices when it has any.
class VertexIndices {
 public:
  VertexIndices(const RegisterFile& regs, const uint8_t* indices)
      : regs_(regs), buffer_(regs.GetIndexBuffer()), indices_(indices) {}

  // The vertex at a position of the draw. Nothing for a reset.
  std::optional<uint32_t> operator[](uint32_t position) const {
    const uint32_t index = indices_ ? Read(position) : position;
    // The reset value is compared before the offset and the limits are applied, as they could turn
    // it into an ordinary vertex.
    if (indices_ && regs_.Get<reg::SetupModeControl>().primitive_reset_enable &&
        index == Limit(reg::VGT_MULTI_PRIM_IB_RESET_INDX)) {
      return std::nullopt;
    }
    const uint32_t vertex = (index + Limit(reg::VGT_INDX_OFFSET)) & xenos::kVertexIndexMask;
    // std::clamp must not be given crossed limits; this takes them, and the upper one wins.
    return std::min(std::max(vertex, Limit(reg::VGT_MIN_VTX_INDX)), Limit(reg::VGT_MAX_VTX_INDX));
  }

 private:
  uint32_t Limit(reg::Index index) const { return regs_.Get<reg::VertexIndex>(index).index; }

  uint32_t Read(uint32_t position) const {
    const uint32_t size = xenos::IndexSize(buffer_.format);
    // The product is taken in 64 bits so that it cannot wrap. An index that starts past the
    // buffer's end reads as 0.
    if (uint64_t{position} * size >= buffer_.length) return 0;
    uint32_t index = 0;
    std::memcpy(&index, indices_ + position * size, size);
    return xenos::SwapWord(index, buffer_.index_endian()) & xenos::kVertexIndexMask;
  }

  const RegisterFile& regs_;
  const IndexBufferInfo buffer_;
  const uint8_t* const indices_;  // null: none
};

// Whether the draw is one rectangle that is filled whichever way it faces.
bool IsOneRectangle(const RegisterFile& regs) {
  const auto draw = regs.Get<reg::DrawInitiator>();
  if (draw.source_select != xenos::SourceSelect::kAutoIndex) return false;
  if (draw.primitive_type == xenos::PrimitiveType::kRectangleList) return draw.index_count == 3;
  const auto mode = regs.Get<reg::SetupModeControl>();
  return draw.primitive_type == xenos::PrimitiveType::kTriangleStrip && draw.index_count == 4 &&
         !mode.cull_front && !mode.cull_back && mode.polygon_mode == xenos::PolygonMode::kFilled;
}

using Corner = std::array<float, 2>;

// Whether the way from one corner to the other turns from axis to axis in between.
bool IsUpright(const Corner& one, const Corner& between, const Corner& other) {
  // Between (0, 0) and (8, 8) the turn may be at (0, 8) or (8, 0). The comparison is exact: (1, 8)
  // fails.
  return (between[0] == one[0] && between[1] == other[1]) ||
         (between[0] == other[0] && between[1] == one[1]);
}

// Whether the sides of a rectangle lie along the axes, by three of its corners or by the four of a
// strip. One that reaches far outside would be clipped, which costs precision.
bool HasUprightSides(std::span<const Corner> corners) {
  constexpr float kFarthest = xenos::kMaxCoordinate;
  for (const auto& [x, y] : corners) {
    // Written as a negation so that NaN fails too.
    if (!(std::abs(x) <= kFarthest && std::abs(y) <= kFarthest)) return false;
  }
  // A strip's two triangles share the side from corner 1 to corner 2, so corners 0 and 3 must be
  // the two different turns between them. If these were equal, both triangles would cover the same
  // half.
  if (corners.size() == 4) {
    return IsUpright(corners[1], corners[0], corners[2]) &&
           IsUpright(corners[1], corners[3], corners[2]) && corners[0] != corners[3];
  }
  return IsUpright(corners[0], corners[1], corners[2]) ||
         IsUpright(corners[1], corners[2], corners[0]) ||
         IsUpright(corners[2], corners[0], corners[1]);
}

// The row below the last one that has a sample above `y`.
uint32_t RowsAbove(float y, const RegisterFile& regs) {
  constexpr int32_t kPixel = 256;
  int32_t fixed = FloatToFixed16p8(y) + draw_util::GetVertexWindowOffset(regs).y * kPixel;
  if (!regs.Get<reg::VertexControl>().pixel_center_at_half) fixed += kPixel / 2;
  fixed = std::max(fixed, 0);
  // With several samples a row may be reached before its centre, so its top edge is taken instead:
  // a Y of 10.25 gives 11 rows, where one sample gives 10.
  if (regs.Get<reg::SurfaceInfo>().msaa_samples != xenos::MsaaSamples::k1X) fixed += kPixel / 2;
  // A sample exactly at `y` is not above it: with one sample at the half, 10.5 becomes 2688 and
  // gives 10 rows, and 10.75 becomes 2752 and gives 11.
  return (fixed + kPixel / 2 - 1) / kPixel;
}

}  // namespace

uint32_t DrawExtentEstimator::EstimateDrawHeight(bool try_vertex_shader,
                                                 const Shader& vertex_shader) {
  const RegisterFile& regs = register_file_;
  const draw_util::ScissorBounds scissor = draw_util::GetScissorBounds(regs);
  const uint32_t scissor_height = std::max(scissor.bottom, 0);

  if (!regs.Get<reg::ClipControl>().clip_disable) {
    const draw_util::GuestViewport viewport = draw_util::GetGuestViewport(regs);
    const float to_centre = regs.Get<reg::VertexControl>().to_pixel_center();
    // With clipping on, nothing is drawn below the viewport. Its scale may be negative, hence the
    // absolute value: an offset of 360 and a scale of -360 end at row 720.
    const float bottom = draw_util::GetVertexWindowOffset(regs).y + to_centre + viewport.offset[1] +
                         std::abs(viewport.scale[1]);
    return static_cast<uint32_t>(Clamp(bottom, 0, scissor_height));
  }

  // Running the shader is slow: by default only where the scissor does not help either.
  const bool is_unbounded =
      std::min<uint32_t>(scissor.right, scissor.bottom) >= xenos::kMaxCoordinate;
  if (!try_vertex_shader || !FLAGS(execute_unclipped_draw_vs_on_cpu) ||
      !(is_unbounded || FLAGS(execute_unclipped_draw_vs_on_cpu_with_scissor))) {
    return scissor_height;
  }
  // Also replaces an unknown height by the scissor's wherever that is smaller.
  return std::min(EstimateVertexMaxY(vertex_shader), scissor_height);
}

uint32_t DrawExtentEstimator::EstimateVertexMaxY(const Shader& vertex_shader) {
  const RegisterFile& regs = register_file_;
  if (regs.Get<reg::DrawInitiator>().index_count == 0) return 0;
  const bool is_point = draw_util::IsPrimitivePoint(regs);
  const draw_util::GuestViewport viewport = draw_util::GetGuestViewport(regs);
  float max_y = std::numeric_limits<float>::lowest();
  const bool is_known = ForEachVertex(vertex_shader, [&](const PositionExportSink& exports) {
    const std::optional<float> normalized = exports.NormalizedY(regs);
    if (!normalized) return;
    float y = *normalized * viewport.scale[1] + viewport.offset[1];
    if (is_point) y += exports.PointRadius(regs);
    // False for NaN, which thus leaves the maximum as it was.
    if (y > max_y) max_y = y;
  });
  // After a failed run the maximum covers just some of the vertices, so it is not used.
  return is_known ? RowsAbove(max_y, regs) : kUnknownHeight;
}

PixelRect DrawExtentEstimator::FindCoveredRect(const Shader& vertex_shader) {
  const RegisterFile& regs = register_file_;
  const auto clip = regs.Get<reg::ClipControl>();
  if (!IsOneRectangle(regs) || clip.enabled_user_planes()) return {};

  const draw_util::HostViewport viewport = draw_util::ComputeHostViewport(
      regs, {.x_limit = xenos::kMaxCoordinate, .y_limit = xenos::kMaxCoordinate});
  const std::array starts = {viewport.left, viewport.top};
  const std::array sizes = {viewport.width, viewport.height};
  // IsOneRectangle admits three or four vertices, so the visitor cannot write past these.
  std::array<Corner, 4> corners{};
  std::array<float, 4> depths;
  size_t count = 0;
  const bool is_known = ForEachVertex(vertex_shader, [&](const PositionExportSink& exports) {
    const auto& [x, y, z, w] = exports.position();
    // With W at 1 it does not matter who divides by it.
    if (!x || !y || !z || w != 1.0f || !std::isfinite(*z) || exports.is_killed()) return;
    const auto normalize = [&](float position, size_t axis) {
      return position * viewport.ndc_scale[axis] + viewport.ndc_offset[axis];
    };
    const auto to_pixels = [&](float position, size_t axis) {
      return starts[axis] + (normalize(position, axis) + 1) * (sizes[axis] * 0.5f);
    };
    depths[count] = normalize(*z, 2);
    corners[count++] = {to_pixels(*x, 0), to_pixels(*y, 1)};
  });
  const std::span drawn(corners.data(), regs.Get<reg::DrawInitiator>().index_count);
  // A vertex that the visitor passed over leaves the count short, and the draw is given up.
  if (!is_known || count != drawn.size() || !HasUprightSides(drawn)) return {};
  // The corner that a rectangle leaves out may lie as far beyond the others as they are apart.
  const auto [nearest, farthest] = std::ranges::minmax(std::span(depths).first(count));
  // Depths of 0.25 and 0.5 may stretch to 0 and 0.75, which passes; 0.2 and 0.7 may stretch to
  // -0.3, which could be clipped.
  const bool is_within_depth = 2 * nearest - farthest >= 0 && 2 * farthest - nearest <= 1;
  if (!clip.clip_disable && !is_within_depth) return {};

  const draw_util::ScissorRect scissor = draw_util::ComputeScissor(regs, true);
  const auto span_of = [&](size_t axis, uint32_t scissor_start, uint32_t scissor_size) {
    // Samples keep a larger distance from their pixel's edges; the host's arithmetic errs by less.
    constexpr float kTolerance = 1.0f / 64;
    const auto [low, high] =
        std::ranges::minmax(drawn, {}, [axis](const Corner& corner) { return corner[axis]; });
    const uint32_t start = std::max(scissor_start, starts[axis]);
    // Kept from falling below the start, so that an empty overlap gives a size of 0 and not a
    // wrapped one.
    const uint32_t end =
        std::max(start, std::min(scissor_start + scissor_size, starts[axis] + sizes[axis]));
    // Rounds inwards to count whole pixels, but forgives a tiny shortfall: a low edge at 10.01
    // still starts at 10, one at 10.5 starts at 11.
    const auto first = static_cast<uint32_t>(Clamp(std::ceil(low[axis] - kTolerance), start, end));
    const auto last = static_cast<uint32_t>(Clamp(std::floor(high[axis] + kTolerance), first, end));
    return std::pair(first, last - first);
  };
  const auto [x, width] = span_of(0, scissor.left, scissor.width);
  const auto [y, height] = span_of(1, scissor.top, scissor.height);
  // A thin rectangle is left out: the host may take another of its edges for the diagonal.
  if (std::min(width, height) < kLeastSide) return {};
  return {x, y, width, height};
}

// Returns false when the draw cannot be followed or the interpreter fails. By then some vertices
// may have been visited, so a caller has to drop what it gathered. Resets are not visited.
bool DrawExtentEstimator::ForEachVertex(const Shader& vertex_shader, auto visit) {
  const RegisterFile& regs = register_file_;
  const auto draw = regs.Get<reg::DrawInitiator>();
  if ((draw.source_select != xenos::SourceSelect::kDMA &&
       draw.source_select != xenos::SourceSelect::kAutoIndex) ||
      vertex_shader.uses_texture_fetch_results() || draw_util::IsTessellated(regs)) {
    return false;
  }
  const uint8_t* indices = nullptr;
  if (draw.source_select == xenos::SourceSelect::kDMA) {
    const IndexBufferInfo buffer = regs.GetIndexBuffer();
    const auto size = static_cast<uint32_t>(
        std::min<uint64_t>(buffer.length, buffer.count * xenos::IndexSize(buffer.format)));
    if (!xenos::IsInPhysicalMemory(buffer.guest_base, size)) return false;
    indices = memory_reader_.Read(buffer.guest_base, size);
  }
  const VertexIndices vertices(regs, indices);

  interpreter_.SetShader(vertex_shader.type(), vertex_shader.ucode_data());
  bool is_whole = true;
  for (uint32_t i = 0; i < draw.index_count && is_whole; ++i) {
    const std::optional<uint32_t> vertex = vertices[i];
    if (!vertex) continue;
    // A new sink and cleared registers keep one vertex's values out of the next.
    PositionExportSink exports;
    interpreter_.SetExportSink(&exports);
    interpreter_.registers() = {};
    // The shader finds its vertex index in the first component of register 0, as a float.
    interpreter_.registers()[0][0] = static_cast<float>(*vertex);
    is_whole = interpreter_.Execute();
    if (is_whole) visit(exports);
  }
  // The last sink is gone with its loop pass, so the interpreter must not keep pointing to it.
  interpreter_.SetExportSink(nullptr);
  return is_whole;
}

}  // namespace zub::graphics
