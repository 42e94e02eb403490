// The pass that draws one of the guest's frames into a swap chain's buffer.
//
// It keeps every image alive, with its view, until the last paint that read it is complete: the
// refreshing thread may have replaced the image by then.
#pragma once

#include <array>
#include <cstdint>

#include "zub/ui/d3d12/d3d12_provider.h"
#include "zub/ui/d3d12/d3d12_submission_tracker.h"
#include "zub/ui/paint_flow.h"

namespace zub::ui::d3d12 {

class GuestOutputPainter {
 public:
  GuestOutputPainter(const D3D12Provider& provider, D3D12SubmissionTracker& paint_timeline)
      : provider_(provider), paint_timeline_(paint_timeline) {}

  bool Initialize();

  // Called one after the other, within the timeline's current submission.
  void BindImage(ID3D12GraphicsCommandList& list, ID3D12Resource* image);
  void Draw(ID3D12GraphicsCommandList& list, const GuestOutputPaintFlow::Pass& pass,
            PixelSize frame, PixelSize render_target) const;

  void ReleaseUnusedImages(ID3D12Resource* current_image);

 private:
  // An image that a paint may still read. Its view is the descriptor with its index.
  struct PaintReference {
    ComPtr<ID3D12Resource> image;
    uint64_t last_paint = 0;  // 0 without an image
  };

  bool CreateRootSignature();
  uint32_t Reference(ID3D12Resource* image);

  const D3D12Provider& provider_;
  D3D12SubmissionTracker& paint_timeline_;
  ComPtr<ID3D12RootSignature> root_signature_;
  std::array<ComPtr<ID3D12PipelineState>, kGuestOutputPaintEffectCount + 1> pipelines_;
  ComPtr<ID3D12DescriptorHeap> view_heap_;
  std::array<PaintReference, GuestOutputMailbox::kSlotCount> references_;
};

}  // namespace zub::ui::d3d12
