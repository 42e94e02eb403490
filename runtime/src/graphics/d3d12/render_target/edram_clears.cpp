#include "render_target/edram_clears.h"

#include "shaders/resolve_clear_32bpp_cs.h"
#include "shaders/resolve_clear_32bpp_scaled_cs.h"
#include "shaders/resolve_clear_64bpp_cs.h"
#include "shaders/resolve_clear_64bpp_scaled_cs.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"

namespace zub::graphics::d3d12 {
namespace {

enum Parameter : uint32_t { kConstants, kEdram };

struct Constants {
  std::array<uint32_t, 2> value;
  draw_util::ResolveEdramInfo edram;
  draw_util::ResolveCoordinateInfo coordinates;
};
constexpr uint32_t kConstantCount = sizeof(Constants) / sizeof(uint32_t);

constexpr ScalableShader kShaders[] = {{resolve_clear_32bpp_cs, resolve_clear_32bpp_scaled_cs},
                                       {resolve_clear_64bpp_cs, resolve_clear_64bpp_scaled_cs}};

}  // namespace

bool EdramClears::Initialize() {
  root_signature_ = context_.MakeRootSignature(
      {RootParameter::Constants(0, kConstantCount), RootParameter::Uav(0)});
  if (!root_signature_) {
    ZUB_ERROR(
        Gpu,
        "D3D12RenderTargetCache: Failed to create the resolve EDRAM buffer clear root signature");
    return false;
  }
  for (uint32_t i = 0; i < pipelines_.size(); ++i) {
    const uint32_t bits = 32 << i;
    pipelines_[i] =
        context_.MakeComputePipeline(context_.ForScale(kShaders[i]), root_signature_.Get(),
                                     fmt::format("Resolve Clear {}bpp", bits));
    if (!pipelines_[i]) {
      ZUB_ERROR(
          Gpu,
          "D3D12RenderTargetCache: Failed to create the {}bpp resolve EDRAM buffer clear pipeline",
          bits);
      return false;
    }
  }
  return true;
}

bool EdramClears::Clear(const draw_util::ResolveInfo& info) {
  const ShaderView view = edram_.TypedUav(4);
  views_.Clear();
  views_.Add(view);
  if (!views_.MakeVisible()) return false;

  edram_.SetState(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  context_.list().SetComputeRootSignature(root_signature_.Get());
  context_.list().SetComputeRootDescriptorTable(kEdram, views_[view]);
  if (info.clears_depth()) Fill(info, info.depth_edram, {info.depth_clear, info.depth_clear});
  if (info.clears_color()) Fill(info, info.color_edram, {info.color_clear, info.color_clear_low});
  edram_.MarkModified(EdramBuffer::Writes::kCompute);
  return true;
}

void EdramClears::Fill(const draw_util::ResolveInfo& info, draw_util::ResolveEdramInfo surface,
                       std::array<uint32_t, 2> value) const {
  const Constants constants{value, surface, info.coordinates};
  context_.list().SetComputeRoot32BitConstants(kConstants, kConstantCount, &constants, 0);
  context_.command_processor.BindInternalPipeline(pipelines_[surface.is_64bpp].Get());

  // A group has 8 x 8 threads, and a thread fills eight samples of a row.
  const auto [scale_x, scale_y] = context_.settings.scale;
  const uint32_t threads_x = info.coordinates.width_div_8 * scale_x
                             << SampleColumnsLog2(surface.msaa_samples);
  context_.Dispatch(DivideRoundingUp(threads_x, 8),
                    info.height_div_8 * scale_y << SampleRowsLog2(surface.msaa_samples));
}

}  // namespace zub::graphics::d3d12
