// The presenter on Direct3D 12: the images of the guest's frames, and the commands of one paint.
//
// Everything goes to the provider's one queue, so a paint always finds its frame written. Fences
// are needed only to know when the CPU may reuse or release something.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <utility>

#include "zub/ui/d3d12/d3d12_provider.h"
#include "zub/ui/d3d12/d3d12_submission_tracker.h"
#include "zub/ui/presenter.h"

namespace zub::ui::d3d12 {

class D3D12SwapChain;
class GuestOutputPainter;

// What a drawer gets for one paint: its command list is open, with the render target bound.
class D3D12UIDrawContext final : public UIDrawContext {
 public:
  D3D12UIDrawContext(Presenter& presenter, PixelSize render_target,
                     ID3D12GraphicsCommandList& command_list,
                     const D3D12SubmissionTracker& ui_timeline)
      : UIDrawContext(presenter, render_target.width, render_target.height),
        command_list_(command_list),
        current_submission_(ui_timeline.GetCurrentSubmission()),
        completed_submission_(ui_timeline.GetCompletedSubmission()) {}

  ID3D12GraphicsCommandList& command_list() const { return command_list_; }
  // Submissions are counted among the paints that ran drawers.
  uint64_t current_submission() const { return current_submission_; }
  uint64_t completed_submission() const { return completed_submission_; }

 private:
  ID3D12GraphicsCommandList& command_list_;
  const uint64_t current_submission_;
  const uint64_t completed_submission_;
};

class D3D12Presenter final : public Presenter {
 public:
  static constexpr DXGI_FORMAT kGuestOutputFormat = DXGI_FORMAT_R10G10B10A2_UNORM;
  // The state in which a refresher gets the image, and leaves it.
  static constexpr D3D12_RESOURCE_STATES kGuestOutputState =
      D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;

  class D3D12GuestOutputRefreshContext final : public GuestOutputRefreshContext {
   public:
    D3D12GuestOutputRefreshContext(bool& is_8bpc, ComPtr<ID3D12Resource> resource)
        : GuestOutputRefreshContext(is_8bpc), resource_(std::move(resource)) {}

    // The image to write, of the front buffer's size. It allows an unordered-access view.
    ID3D12Resource* resource() const { return resource_.Get(); }

   private:
    const ComPtr<ID3D12Resource> resource_;
  };

  D3D12Presenter(HostGpuLossCallback on_gpu_loss, const D3D12Provider& provider);
  ~D3D12Presenter() override;

  bool InitializeSurfaceIndependent();

  uint32_t SupportedSurfaceKinds() const override;
  bool CaptureGuestOutput(CapturedImage& image) override;

  // Waits for one of D3D12UIDrawContext's submissions.
  bool WaitForUISubmissionFromUIThread(uint64_t submission) {
    return ui_timeline_.WaitForSubmission(submission);
  }

 private:
  static constexpr uint32_t kPaintsInFlight = 3;

  struct GuestOutputImage {
    ComPtr<ID3D12Resource> resource;
    uint64_t last_refresh = 0;  // on the refresher's timeline
  };

  struct GuestOutput {
    ComPtr<ID3D12Resource> image;  // null: there is none
    GuestOutputInfo info;
  };

  ConnectResult ConnectOrReconnectPaintingToSurfaceFromUIThread(Surface& surface, PixelSize size,
                                                                bool was_connected,
                                                                bool& host_paced) override;
  void DetachPaintingFromSurfaceFromUIThread() override;
  bool RefreshGuestOutputImpl(uint32_t slot, PixelSize frontbuffer_size, const Refresher& refresher,
                              bool& is_8bpc) override;
  PaintResult PaintAndPresent(bool paint_ui_drawers) override;

  bool CreateCommandList();
  void WaitForPaints();
  GuestOutput TakeGuestOutput();
  bool BeginCommandList();
  void PaintGuestOutput();
  void PaintUIDrawers();
  void ExecuteCommandList(bool has_ui);
  HRESULT Present();

  const D3D12Provider& provider_;

  // These belong to the refreshing thread, but for the image that a consumer takes.
  std::array<GuestOutputImage, GuestOutputMailbox::kSlotCount> guest_output_images_;
  D3D12SubmissionTracker refresher_timeline_;

  D3D12SubmissionTracker ui_timeline_;

  // The painting thread's.
  D3D12SubmissionTracker paint_timeline_;
  D3D12SubmissionTracker present_timeline_;
  std::array<ComPtr<ID3D12CommandAllocator>, kPaintsInFlight> command_allocators_;
  ComPtr<ID3D12GraphicsCommandList> command_list_;
  const std::unique_ptr<GuestOutputPainter> painter_;
  const std::unique_ptr<D3D12SwapChain> swap_chain_;
  uint64_t present_index_ = 0;
  // The publish count of the frame that the window shows with nothing over it, or 0.
  uint64_t shown_publish_count_ = 0;
};

}  // namespace zub::ui::d3d12
