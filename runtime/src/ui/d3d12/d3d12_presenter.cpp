#include "zub/ui/d3d12/d3d12_presenter.h"

#include "d3d12_swap_chain.h"
#include "guest_output_capture.h"
#include "guest_output_painter.h"
#include "platform/guest_code.h"
#include "zub/core/display_settings.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_util.h"
#include "zub/ui/d3d12/present_hitches.h"
#include "zub/ui/surface.h"

ZUB_FLAG_BOOL(d3d12_present_wait_for_vblank, false, "UI/D3D12",
              "Wait for host vblank during D3D12 presentation for smoother 60 FPS pacing");
ZUB_FLAG_BOOL(qx4_native_present_fast_paint, true, "UI/D3D12",
              "QX4 native present: force the final guest-output paint to a single bilinear pass.");
ZUB_FLAG_BOOL(qx4_native_present_skip_duplicate_frames, true, "UI/D3D12",
              "QX4 native present: skip non-UI D3D12 presents when the guest output has not "
              "changed since the last successful paint.");

namespace zub::ui::d3d12 {
namespace {

constexpr float kBlack[4] = {0, 0, 0, 1};

}  // namespace

D3D12Presenter::D3D12Presenter(HostGpuLossCallback on_gpu_loss, const D3D12Provider& provider)
    : Presenter(std::move(on_gpu_loss)),
      provider_(provider),
      painter_(std::make_unique<GuestOutputPainter>(provider, paint_timeline_)),
      swap_chain_(std::make_unique<D3D12SwapChain>(provider)) {}

D3D12Presenter::~D3D12Presenter() { WaitForPaints(); }

bool D3D12Presenter::InitializeSurfaceIndependent() {
  for (D3D12SubmissionTracker* timeline :
       {&paint_timeline_, &present_timeline_, &refresher_timeline_, &ui_timeline_}) {
    if (!timeline->Initialize(provider_.GetDevice(), provider_.GetDirectQueue())) return false;
  }
  if (!painter_->Initialize() || !CreateCommandList() || !swap_chain_->Initialize()) return false;
  InitializeBaseSurfaceIndependent();
  return true;
}

bool D3D12Presenter::CreateCommandList() {
  ID3D12Device* const device = provider_.GetDevice();
  for (ComPtr<ID3D12CommandAllocator>& allocator : command_allocators_) {
    if (FAILED(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                              IID_PPV_ARGS(allocator.ReleaseAndGetAddressOf())))) {
      ZUB_ERROR(Core,
                "D3D12Presenter: Failed to create a command allocator for drawing to a swap chain");
      return false;
    }
  }
  if (FAILED(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT,
                                       command_allocators_[0].Get(), nullptr,
                                       IID_PPV_ARGS(command_list_.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Core,
              "D3D12Presenter: Failed to create the command list for drawing to a swap chain");
    return false;
  }
  command_list_->Close();
  return true;
}

// The surface

uint32_t D3D12Presenter::SupportedSurfaceKinds() const { return Surface::kWindowHandleBit; }

Presenter::ConnectResult D3D12Presenter::ConnectOrReconnectPaintingToSurfaceFromUIThread(
    Surface& surface, PixelSize size, bool was_connected, bool& host_paced) {
  host_paced = false;
  if (was_connected && swap_chain_->size() == D3D12SwapChain::SizeFor(size)) {
    return ConnectResult::kConnected;
  }
  shown_publish_count_ = 0;
  if (swap_chain_->is_connected()) {
    WaitForPaints();
    if (swap_chain_->Resize(size)) return ConnectResult::kConnectedRepaint;
  }
  if (surface.kind() != Surface::Kind::kWindowHandle) {
    ZUB_ERROR(
        Core,
        "D3D12Presenter: Tried to create a swap chain for an unsupported Yarvik surface type");
    return ConnectResult::kUnusable;
  }
  return swap_chain_->Connect(static_cast<WindowHandleSurface&>(surface).window_handle(), size)
             ? ConnectResult::kConnectedRepaint
             : ConnectResult::kRetryLater;
}

void D3D12Presenter::DetachPaintingFromSurfaceFromUIThread() {
  WaitForPaints();
  swap_chain_->Disconnect();
}

void D3D12Presenter::WaitForPaints() {
  present_timeline_.WaitForEndedSubmissions();
  paint_timeline_.WaitForEndedSubmissions();
}

// The guest's frames

bool D3D12Presenter::RefreshGuestOutputImpl(uint32_t slot, PixelSize frontbuffer_size,
                                            const Refresher& refresher, bool& is_8bpc) {
  GuestOutputImage& image = guest_output_images_[slot];
  if (image.resource && util::SizeOf(*image.resource) != frontbuffer_size) {
    if (!refresher_timeline_.WaitForSubmission(image.last_refresh)) return false;
    image.resource.Reset();
  }
  if (!image.resource) {
    image.resource = util::CreateGpuResource(
        provider_,
        util::Texture2DDesc(kGuestOutputFormat, frontbuffer_size.width, frontbuffer_size.height,
                            D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS),
        kGuestOutputState);
  }
  if (!image.resource) {
    ZUB_ERROR(Core, "D3D12Presenter: Failed to create the guest output {}x{} texture",
              frontbuffer_size.width, frontbuffer_size.height);
    return false;
  }

  D3D12GuestOutputRefreshContext context(is_8bpc, image.resource);
  const bool refreshed = refresher(context);
  image.last_refresh = refresher_timeline_.GetCurrentSubmission();
  refresher_timeline_.AdvanceSubmission();
  return refreshed;
}

D3D12Presenter::GuestOutput D3D12Presenter::TakeGuestOutput() {
  const GuestOutputMailbox::Consumed consumed = ConsumeGuestOutput();
  if (!consumed.info.has_output()) return {};
  return {guest_output_images_[consumed.slot].resource, consumed.info};
}

bool D3D12Presenter::CaptureGuestOutput(CapturedImage& image) {
  const GuestOutput output = TakeGuestOutput();
  return output.image && ReadGuestOutput(provider_, output.image.Get(), image);
}

// One paint

Presenter::PaintResult D3D12Presenter::PaintAndPresent(bool paint_ui_drawers) {
  ++present_index_;
  const uint64_t newest = publish_count();
  if (!paint_ui_drawers && newest && newest == shown_publish_count_ &&
      FLAGS(qx4_native_present_skip_duplicate_frames)) {
    return PaintResult::kNotPresented;
  }
  const PresentStageTimer timer("D3D12Presenter.PaintAndPresent", present_index_);
  if (!BeginCommandList()) return PaintResult::kNotPresented;

  ID3D12Resource* const buffer = swap_chain_->back_buffer();
  const D3D12_CPU_DESCRIPTOR_HANDLE view = swap_chain_->back_buffer_view();
  util::Transition(*command_list_, buffer, D3D12_RESOURCE_STATE_PRESENT,
                   D3D12_RESOURCE_STATE_RENDER_TARGET);
  command_list_->OMSetRenderTargets(1, &view, FALSE, nullptr);
  PaintGuestOutput();
  if (paint_ui_drawers) PaintUIDrawers();
  util::Transition(*command_list_, buffer, D3D12_RESOURCE_STATE_RENDER_TARGET,
                   D3D12_RESOURCE_STATE_PRESENT);
  ExecuteCommandList(paint_ui_drawers);

  const HRESULT result = Present();
  if (result == DXGI_ERROR_DEVICE_REMOVED) return PaintResult::kDeviceRemoved;
  if (result == DXGI_ERROR_DEVICE_RESET) return PaintResult::kDeviceReset;
  if (FAILED(result)) return PaintResult::kNotPresented;
  shown_publish_count_ = paint_ui_drawers ? 0 : newest;
  return PaintResult::kPresented;
}

// False for a thread that is ended while it waits for an allocator.
bool D3D12Presenter::BeginCommandList() {
  const PresentStageTimer timer("D3D12Presenter.BeginCommandList", present_index_);
  const uint64_t submission = paint_timeline_.GetCurrentSubmission();
  if (submission >= kPaintsInFlight &&
      !paint_timeline_.WaitForSubmission(submission - kPaintsInFlight) && platform::IsEnding()) {
    return false;
  }
  ID3D12CommandAllocator* const allocator = command_allocators_[submission % kPaintsInFlight].Get();
  allocator->Reset();
  command_list_->Reset(allocator, nullptr);
  return true;
}

void D3D12Presenter::PaintGuestOutput() {
  const GuestOutput output = [this] {
    const PresentStageTimer timer("D3D12Presenter.ConsumeGuestOutput", present_index_);
    return TakeGuestOutput();
  }();
  GuestOutputPaintSettings settings = paint_settings();
  if (FLAGS(qx4_native_present_fast_paint)) {
    settings.effect = GuestOutputPaintEffect::kBilinear;
    settings.dither = false;
  }
  const GuestOutputPaintFlow flow =
      GetGuestOutputPaintFlow(output.info, swap_chain_->size(), settings);

  if (flow.pass) {
    const PresentStageTimer timer("D3D12Presenter.GuestOutputSetup", present_index_);
    painter_->BindImage(*command_list_, output.image.Get());
  }
  const PresentStageTimer timer("D3D12Presenter.GuestOutputPaint", present_index_);
  if (flow.pass) {
    painter_->Draw(*command_list_, *flow.pass, util::SizeOf(*output.image), swap_chain_->size());
  }
  if (flow.clear_rectangle_count) {
    command_list_->ClearRenderTargetView(swap_chain_->back_buffer_view(), kBlack,
                                         flow.clear_rectangle_count, flow.clear_rectangles.data());
  }
  painter_->ReleaseUnusedImages(output.image.Get());
}

void D3D12Presenter::PaintUIDrawers() {
  const PresentStageTimer timer("D3D12Presenter.UIDraw", present_index_);
  D3D12UIDrawContext context(*this, swap_chain_->size(), *command_list_, ui_timeline_);
  PaintUIDrawersFromUIThread(context);
}

void D3D12Presenter::ExecuteCommandList(bool has_ui) {
  const PresentStageTimer timer("D3D12Presenter.ExecuteCommandLists", present_index_);
  command_list_->Close();
  ID3D12CommandList* const list = command_list_.Get();
  provider_.GetDirectQueue()->ExecuteCommandLists(1, &list);
  if (has_ui) ui_timeline_.AdvanceSubmission();
  paint_timeline_.AdvanceSubmission();
}

HRESULT D3D12Presenter::Present() {
  const PresentStageTimer timer("D3D12Presenter.Present", present_index_);
  const HRESULT result = swap_chain_->Present(FLAGS(vsync) && FLAGS(d3d12_present_wait_for_vblank));
  present_timeline_.AdvanceSubmission();
  return result;
}

}  // namespace zub::ui::d3d12
