/*
 * Draws the guest's frame as one rectangle into a swap chain buffer, either through a scaling
 * effect or as a plain copy. For each frame BindImage comes first, as it sets the root signature
 * that the constants in Draw depend on. The references_ slots remember recent images together with
 * their views, so a repeated image needs no new view. Each slot also holds the submission that
 * last painted it, and the paint timeline tells when the GPU is done with it.
 */
#include "guest_output_painter.h"

#include <algorithm>
#include <iterator>

#include "d3d12_swap_chain.h"
#include "shaders/paint_bilinear_dither_ps.h"
#include "shaders/paint_bilinear_ps.h"
#include "shaders/paint_copy_ps.h"
#include "shaders/paint_vs.h"
#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_presenter.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::ui::d3d12 {
namespace {

// These are positions in the parameters array of CreateRootSignature, and the two have to be kept
// in the same order.
enum RootParameter : UINT { kFrame, kVertexConstants, kPixelConstants };

// The frame's rectangle in clip space.
struct VertexConstants {
  float offset[2];
  float size[2];
};

struct PixelConstants {
  int32_t output_offset[2];
  float output_size_inverse[2];
};

// Root constants are counted in 32-bit values; the checks below keep both structures in step with
// what the root signature declares.
constexpr UINT kConstantCount = 4;
static_assert(sizeof(VertexConstants) == 4 * kConstantCount);
static_assert(sizeof(PixelConstants) == 4 * kConstantCount);

// The shader of each effect, and then the one for a frame that keeps its size.
constexpr std::span<const uint32_t> kPixelShaders[] = {paint_bilinear_ps, paint_bilinear_dither_ps,
                                                       paint_copy_ps};
// The first number after the effects, and so the index of the copy shader above and of its
// pipeline.
constexpr uint32_t kCopy = kGuestOutputPaintEffectCount;

}  // namespace

bool GuestOutputPainter::Initialize() {
  if (!CreateRootSignature()) {
    ZUB_ERROR(Core,
              "D3D12Presenter: Failed to create the guest output bilinear filtering presentation "
              "root signature");
    return false;
  }
  for (uint32_t effect = 0; effect < pipelines_.size(); ++effect) {
    const D3D12_GRAPHICS_PIPELINE_STATE_DESC desc =
        D3D12SwapChain::PipelineDesc(root_signature_.Get(), paint_vs, kPixelShaders[effect]);
    pipelines_[effect] = util::MakeGraphicsPipelineState(provider_.GetDevice(), desc);
    if (!pipelines_[effect]) {
      ZUB_ERROR(Core,
                "D3D12Presenter: Failed to create the guest output painting pipeline for effect {} "
                "writing to a swap chain buffer",
                effect);
      return false;
    }
  }
  // Slot i of references_ owns descriptor i of this heap, so both have the same size.
  view_heap_ =
      util::CreateDescriptorHeap(provider_.GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                 references_.size(), D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
  if (!view_heap_) {
    ZUB_ERROR(Core,
              "D3D12Presenter: Failed to create a shader-visible CBV/SRV/UAV descriptor heap with "
              "{} descriptors",
              references_.size());
    return false;
  }
  return true;
}

bool GuestOutputPainter::CreateRootSignature() {
  const D3D12_DESCRIPTOR_RANGE frame{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  // Both sets of constants use register 0 and don't collide, because each is visible to one shader
  // stage only.
  const D3D12_ROOT_PARAMETER parameters[] = {
      util::TableParameter(&frame, D3D12_SHADER_VISIBILITY_PIXEL),
      util::ConstantsParameter(0, kConstantCount, D3D12_SHADER_VISIBILITY_VERTEX),
      util::ConstantsParameter(0, kConstantCount, D3D12_SHADER_VISIBILITY_PIXEL),
  };
  const D3D12_STATIC_SAMPLER_DESC bilinear =
      util::LinearClampSampler(D3D12_SHADER_VISIBILITY_PIXEL);
  root_signature_ =
      util::CreateRootSignature(provider_, {std::size(parameters), parameters, 1, &bilinear});
  return static_cast<bool>(root_signature_);
}

// Finds the slot of the image or gives it the one painted longest ago: of slots last painted in
// submissions 7 and 9, the one with 7 is taken. Ties go to the first slot.
uint32_t GuestOutputPainter::Reference(ID3D12Resource* image) {
  auto reference = std::ranges::find_if(
      references_, [&](const PaintReference& each) { return each.image.Get() == image; });
  const bool is_new = reference == references_.end();
  if (is_new) reference = std::ranges::min_element(references_, {}, &PaintReference::last_paint);
  const uint32_t index = reference - references_.begin();
  if (is_new) {
    // An earlier paint may still be using this slot's view and image, so it is waited for before
    // both are replaced. A known image skips this, as its view doesn't change.
    paint_timeline_.WaitForSubmission(reference->last_paint);
    reference->image = image;
    util::WriteTexture2DSrv(
        provider_.GetDevice(),
        provider_.OffsetViewDescriptor(view_heap_->GetCPUDescriptorHandleForHeapStart(), index),
        image, D3D12Presenter::kGuestOutputFormat);
  }
  // Records the open submission, so the paint has to be executed before the timeline advances.
  reference->last_paint = paint_timeline_.GetCurrentSubmission();
  return index;
}

void GuestOutputPainter::BindImage(ID3D12GraphicsCommandList& list, ID3D12Resource* image) {
  const uint32_t index = Reference(image);
  ID3D12DescriptorHeap* const heap = view_heap_.Get();
  // The heap has to be set before a table that points into it.
  list.SetDescriptorHeaps(1, &heap);
  list.SetGraphicsRootSignature(root_signature_.Get());
  list.SetGraphicsRootDescriptorTable(
      kFrame, provider_.OffsetViewDescriptor(heap->GetGPUDescriptorHandleForHeapStart(), index));
}

// Expects BindImage to have been called on the same list, and the render target to be set by the
// caller.
void GuestOutputPainter::Draw(ID3D12GraphicsCommandList& list,
                              const GuestOutputPaintFlow::Pass& pass, PixelSize frame,
                              PixelSize render_target) const {
  // At equal sizes plain bilinear filtering would change nothing, so the frame is copied.
  // Dithering is kept even then, since it does alter pixels.
  const bool is_copy = pass.effect == GuestOutputPaintEffect::kBilinear && pass.size == frame;
  const float width = render_target.width;
  const float height = render_target.height;
  const D3D12_VIEWPORT viewport{0, 0, width, height, 0, 1};
  // Covers the whole target, so a pass that reaches past its edges is clipped.
  const D3D12_RECT scissor{0, 0, static_cast<LONG>(width), static_cast<LONG>(height)};
  // Turns pixels into clip space, which runs from -1 to 1 with y pointing up, hence the negative
  // height. On a 1280x720 target, a 960x720 pass at x 160, y 0 gets offset (-0.75, 1) and size
  // (1.5, -2), so it spans -0.75 to 0.75 across.
  const VertexConstants vertex{{2.0f * pass.x / width - 1, 1 - 2.0f * pass.y / height},
                               {2.0f * pass.size.width / width, -2.0f * pass.size.height / height}};
  const PixelConstants pixel{{pass.x, pass.y}, {1.0f / pass.size.width, 1.0f / pass.size.height}};

  list.RSSetViewports(1, &viewport);
  list.RSSetScissorRects(1, &scissor);
  list.SetPipelineState(pipelines_[is_copy ? kCopy : static_cast<uint32_t>(pass.effect)].Get());
  list.SetGraphicsRoot32BitConstants(kVertexConstants, kConstantCount, &vertex, 0);
  list.SetGraphicsRoot32BitConstants(kPixelConstants, kConstantCount, &pixel, 0);
  list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
  // Four vertices make a strip of two triangles. No vertex buffer is bound, so the corners can
  // come only from the vertex index and the constants.
  list.DrawInstanced(4, 1, 0, 0);
}

// Lets go of images the GPU is done with, except the current one, whose view is likely to be
// needed again. An image still being painted stays until a later call.
void GuestOutputPainter::ReleaseUnusedImages(ID3D12Resource* current_image) {
  const uint64_t completed = paint_timeline_.GetCompletedSubmission();
  for (PaintReference& reference : references_) {
    // A cleared slot leaves its old descriptor in the heap, which does no harm: Reference writes a
    // new one before the slot is used for another image.
    if (reference.image.Get() != current_image && reference.last_paint <= completed) reference = {};
  }
}

}  // namespace zub::ui::d3d12
