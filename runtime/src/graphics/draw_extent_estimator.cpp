#include "zub/graphics/draw_extent_estimator.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <optional>

#include "clamp.h"
#include "zub/core/bits.h"
#include "zub/core/flags.h"
#include "zub/graphics/draw_util.h"
#include "zub/graphics/pipeline/shader/shader.h"
#include "zub/graphics/trace_writer.h"
#include "zub/memory/memory.h"

ZUB_FLAG_BOOL(execute_unclipped_draw_vs_on_cpu, false, "GPU",
              "Execute unclipped draw vertex shader on CPU");
ZUB_FLAG_BOOL(execute_unclipped_draw_vs_on_cpu_with_scissor, false, "GPU",
              "Execute unclipped draw VS on CPU with scissor");

namespace zub::graphics {
namespace {

constexpr uint32_t kUnknownHeight = xenos::kMaxCoordinate;

// What one vertex exports of that which decides its lowest row.
class PositionYExportSink final : public ShaderInterpreter::ExportSink {
 public:
  void Export(uint32_t export_register, const ShaderInterpreter::Vector& value,
              uint32_t component_mask) override {
    const auto keep = [&](std::optional<float>& kept, uint32_t component) {
      if (component_mask >> component & 1) kept = value[component];
    };
    if (export_register == kUcodeExportPosition) {
      keep(y_, 1);
      keep(w_, 3);
    } else if (export_register == kUcodeExportPointSizeEdgeFlagKill) {
      keep(point_size_, 0);
      keep(kill_, 2);
    }
  }

  // Before the viewport. Nothing for a vertex that is not drawn.
  std::optional<float> NormalizedY(const RegisterFile& regs) const {
    if (kill_.value_or(0) != 0) return std::nullopt;
    if (regs.Get<reg::ViewportTransformControl>().xy_divided_by_w) return y_;
    if (!y_ || !w_) return std::nullopt;
    return *y_ / *w_;
  }

  float PointRadius(const RegisterFile& regs) const {
    constexpr float kPixelsPerUnit = 0.125f;
    if (!point_size_) return regs.Get<reg::PointSize>().height * kPixelsPerUnit / 2;
    const auto limits = regs.Get<reg::PointMinMax>();
    const float largest = limits.max_size * kPixelsPerUnit;
    if (std::isnan(*point_size_)) return largest / 2;
    return std::min(std::max(*point_size_, limits.min_size * kPixelsPerUnit), largest) / 2;
  }

 private:
  std::optional<float> y_;
  std::optional<float> w_;
  std::optional<float> point_size_;
  std::optional<float> kill_;
};

// The vertices of the draw in the registers.
class VertexIndices {
 public:
  VertexIndices(const RegisterFile& regs, const memory::Memory& memory)
      : regs_(regs),
        draw_(regs.Get<reg::DrawInitiator>()),
        dma_(regs.Get<reg::DmaSize>()),
        index_size_(xenos::IndexSize(draw_.index_format)),
        address_(regs[reg::VGT_DMA_BASE] & xenos::kPhysicalAddressMask & ~(index_size_ - 1)),
        buffer_(memory.HostAddressOfPhysical(address_)) {}

  uint32_t address() const { return address_; }
  uint32_t buffer_size() const {
    return has_buffer() ? std::min<uint32_t>(dma_.index_count, draw_.index_count) * index_size_ : 0;
  }

  // Nothing for a reset.
  std::optional<uint32_t> operator[](uint32_t position) const {
    const uint32_t index = has_buffer() ? Read(position) : position;
    if (has_buffer() && regs_.Get<reg::SetupModeControl>().primitive_reset_enable &&
        index == Limit(reg::VGT_MULTI_PRIM_IB_RESET_INDX)) {
      return std::nullopt;
    }
    const uint32_t vertex = (index + Limit(reg::VGT_INDX_OFFSET)) & xenos::kVertexIndexMask;
    return std::min(std::max(vertex, Limit(reg::VGT_MIN_VTX_INDX)), Limit(reg::VGT_MAX_VTX_INDX));
  }

 private:
  bool has_buffer() const { return draw_.source_select == xenos::SourceSelect::kDMA; }
  uint32_t Limit(reg::Index index) const { return regs_.Get<reg::VertexIndex>(index).index; }

  uint32_t Read(uint32_t position) const {
    if (position >= dma_.index_count) return 0;
    uint32_t index = 0;
    std::memcpy(&index, buffer_ + position * index_size_, index_size_);
    const xenos::Endian endian = draw_.index_format == xenos::IndexFormat::kInt16
                                     ? xenos::EndianOf16BitIndices(dma_.endian)
                                     : dma_.endian;
    return xenos::SwapWord(index, endian) & xenos::kVertexIndexMask;
  }

  const RegisterFile& regs_;
  const reg::DrawInitiator draw_;
  const reg::DmaSize dma_;
  const uint32_t index_size_;
  const uint32_t address_;
  const uint8_t* const buffer_;
};

// The row below the last one that has a sample above `y`.
uint32_t RowsAbove(float y, const RegisterFile& regs) {
  constexpr int32_t kPixel = 256;
  int32_t fixed = FloatToFixed16p8(y) + draw_util::GetVertexWindowOffset(regs).y * kPixel;
  if (!regs.Get<reg::VertexControl>().pixel_center_at_half) fixed += kPixel / 2;
  fixed = std::max(fixed, 0);
  if (regs.Get<reg::SurfaceInfo>().msaa_samples != xenos::MsaaSamples::k1X) fixed += kPixel / 2;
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
  const uint32_t height = EstimateVertexMaxY(vertex_shader);
  interpreter_.SetExportSink(nullptr);
  return std::min(height, scissor_height);
}

uint32_t DrawExtentEstimator::EstimateVertexMaxY(const Shader& vertex_shader) {
  const RegisterFile& regs = register_file_;
  const auto draw = regs.Get<reg::DrawInitiator>();
  if (draw.index_count == 0) return 0;
  const VertexIndices vertices(regs, memory_);
  if ((draw.source_select != xenos::SourceSelect::kDMA &&
       draw.source_select != xenos::SourceSelect::kAutoIndex) ||
      vertex_shader.uses_texture_fetch_results() || draw_util::IsTessellated(regs) ||
      !xenos::IsInPhysicalMemory(vertices.address(), vertices.buffer_size())) {
    return kUnknownHeight;
  }
  if (trace_writer_ && vertices.buffer_size()) {
    trace_writer_->WriteMemoryRead(vertices.address(), vertices.buffer_size());
  }

  const draw_util::GuestViewport viewport = draw_util::GetGuestViewport(regs);
  interpreter_.SetShader(vertex_shader.type(), vertex_shader.ucode_data());
  float max_y = std::numeric_limits<float>::lowest();
  for (uint32_t i = 0; i < draw.index_count; ++i) {
    const std::optional<uint32_t> vertex = vertices[i];
    if (!vertex) continue;
    PositionYExportSink exports;
    interpreter_.SetExportSink(&exports);
    interpreter_.registers()[0][0] = static_cast<float>(*vertex);
    if (!interpreter_.Execute()) return kUnknownHeight;

    const std::optional<float> normalized = exports.NormalizedY(regs);
    if (!normalized) continue;
    float y = *normalized * viewport.scale[1] + viewport.offset[1];
    if (draw.primitive_type == xenos::PrimitiveType::kPointList) y += exports.PointRadius(regs);
    if (y > max_y) max_y = y;
  }
  return RowsAbove(max_y, regs);
}

}  // namespace zub::graphics
