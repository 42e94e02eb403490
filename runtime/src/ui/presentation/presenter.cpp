/*
 * Brings the guest's frames to a window's surface and settles which thread paints them.
 * RefreshGuestOutput publishes a frame in the mailbox and then, depending on route_, paints it on
 * the spot or asks the UI thread to. The connection to the surface is made and ended on the UI
 * thread, which first takes the route from the refreshing thread and afterwards lets
 * UpdatePaintRoute decide anew. A paint that finds the connection outdated marks it stale, and the
 * next paint on the UI thread renews it. InitializeBaseSurfaceIndependent has to run before a
 * surface is attached, since it makes the paint requests.
 */
#include "zub/ui/presenter.h"

#include <utility>

#include "paint_requests.h"
#include "zub/core/flags.h"
#include "zub/ui/surface.h"
#include "zub/ui/window.h"

ZUB_FLAG_BOOL(host_present_from_non_ui_thread, true, "UI/Presenter",
              "Allow presentation from non-UI thread");

namespace zub::ui {

Presenter::Presenter(HostGpuLossCallback on_gpu_loss) : on_gpu_loss_(std::move(on_gpu_loss)) {}

Presenter::~Presenter() {
  // This joins the thread that waits for blanks, so it cannot call the window any more when the
  // window is let go below.
  paint_requests_.reset();
  // The presenter forgets the window first, because the window answers by telling the presenter to
  // leave it.
  if (Window* window = std::exchange(window_, nullptr)) window->AttachPresenter(nullptr);
}

void Presenter::InitializeBaseSurfaceIndependent() {
  paint_settings_ = GuestOutputPaintSettings::FromFlags();
  paint_requests_ = std::make_unique<PaintRequests>();
}

// The guest's frames

bool Presenter::RefreshGuestOutput(uint32_t frontbuffer_width, uint32_t frontbuffer_height,
                                   uint32_t display_width, uint32_t display_height,
                                   const Refresher& refresher) {
  GuestOutputInfo info{frontbuffer_width, frontbuffer_height, display_width, display_height};
  // A frame without output is news only if the last one had some: it is published once, to clear
  // the picture, and repeats of it end here. If the refresh fails, the slot stays unpublished.
  const bool has_news =
      info.has_output()
          ? RefreshGuestOutputImpl(mailbox_.refresh_slot(), {frontbuffer_width, frontbuffer_height},
                                   refresher, info.is_8bpc)
          : guest_output_active_;
  if (!has_news) return false;

  guest_output_active_ = info.has_output();
  mailbox_.Publish(info);
  // The route's mutex is free again by the time the loss is reported.
  ReportGpuLoss(PaintFromRefreshingThread(), false);
  return guest_output_active_;
}

// Painting

Presenter::PaintResult Presenter::PaintFromRefreshingThread() {
  // Held through the whole paint, so that SetPaintRoute on the UI thread cannot return while this
  // thread is still painting.
  const std::lock_guard lock(route_mutex_);
  if (route_ == PaintRoute::kUIThread) paint_requests_->AskNow();
  if (route_ != PaintRoute::kRefreshingThread ||
      connection_state_ != SurfaceConnectionState::kConnected) {
    return PaintResult::kNotPresented;
  }
  const PaintResult result = PaintAndNoteResult(false);
  // Only the UI thread may renew the connection, so it is asked for a paint.
  if (connection_state_ == SurfaceConnectionState::kConnectedStale) paint_requests_->AskNow();
  return result;
}

void Presenter::PaintOnUIThread(bool force) {
  if (!surface_ || !surface_monitor_) return;
  // Take comes first because || would otherwise skip it, and the mark left behind would cause a
  // paint too many.
  const bool is_wanted = paint_requests_->Take() || force || !ui_drawers_.empty();
  // Tells OnUIDrawersChangedFromUIThread to leave the route alone until this paint is over.
  in_ui_paint_ = true;
  const PaintResult result = is_wanted ? PaintFromUIThread() : PaintResult::kNotPresented;
  in_ui_paint_ = false;
  const bool is_stale = connection_state_ == SurfaceConnectionState::kConnectedStale;
  UpdatePaintRoute();
  if (!ReportGpuLoss(result, true) && is_stale) paint_requests_->AskNow();
}

Presenter::PaintResult Presenter::PaintFromUIThread() {
  TakePaintRouteFromRefreshingThread();
  if (connection_state_ == SurfaceConnectionState::kConnectedStale) {
    UpdateSurfaceConnectionFromUIThread();
  }
  if (connection_state_ != SurfaceConnectionState::kConnected) return PaintResult::kNotPresented;
  // A stale connection had left the route at kNone. From here on, a frame that arrives during this
  // paint asks for another.
  SetPaintRoute(PaintRoute::kUIThread);
  return PaintAndNoteResult(!ui_drawers_.empty());
}

// Runs on whichever thread has the route, which is why it only marks the connection and does not
// renew it.
Presenter::PaintResult Presenter::PaintAndNoteResult(bool paint_ui_drawers) {
  const PaintResult result = PaintAndPresent(paint_ui_drawers);
  if (result == PaintResult::kPresented) presented_since_connection_ = true;
  // A connection that is outdated from its first present on would be made anew for ever.
  if (result == PaintResult::kNotPresentedReconnect ||
      (result == PaintResult::kPresentedOutdated && presented_since_connection_)) {
    connection_state_ = SurfaceConnectionState::kConnectedStale;
  }
  return result;
}

GuestOutputPaintFlow Presenter::GetGuestOutputPaintFlow(const GuestOutputInfo& info,
                                                        PixelSize render_target,
                                                        const GuestOutputPaintSettings& settings) {
  // Computed in the surface's pixels for the window, and below once more in those of the render
  // target, which may have another size.
  const auto shown = ComputeGuestOutputPaintFlow(info, surface_size_, surface_size_, settings).pass;
  std::optional<RECT> place;
  if (shown) {
    place = {shown->x, shown->y, shown->x + static_cast<LONG>(shown->size.width),
             shown->y + static_cast<LONG>(shown->size.height)};
  }
  window_->NotePicture(place);
  return ComputeGuestOutputPaintFlow(info, surface_size_, render_target, settings);
}

bool Presenter::ReportGpuLoss(PaintResult result, bool on_ui_thread) {
  if (result != PaintResult::kDeviceRemoved && result != PaintResult::kDeviceReset) return false;
  if (on_gpu_loss_) on_gpu_loss_(result == PaintResult::kDeviceReset, on_ui_thread);
  return true;
}

// The window and its surface

void Presenter::AttachWindowSurfaceFromUIThread(Window* window, Surface* surface) {
  if (window == window_ && (!window || surface == surface_)) return;
  if (surface_) DetachSurfaceFromUIThread();
  if (window != window_) {
    // window_ is cleared before the old window hears of it, so that its call back into this method
    // finds nothing to do.
    if (Window* old_window = std::exchange(window_, nullptr)) old_window->AttachPresenter(nullptr);
    window_ = window;
  }
  if (!surface) return;
  surface_ = surface;
  UpdateSurfaceMonitorFromUIThread(true);
  ReconnectAndRepaintFromUIThread();
}

void Presenter::DetachSurfaceFromUIThread() {
  // The route goes first: this waits for a paint on the refreshing thread to end, and only then
  // may the connection be taken apart.
  SetPaintRoute(PaintRoute::kNone);
  DisconnectFromUIThread();
  surface_ = nullptr;
  UpdateSurfaceMonitorFromUIThread(true);
}

void Presenter::HandleMonitorChangeFromUIThread(bool monitor_may_be_gone) {
  if (surface_) UpdateSurfaceMonitorFromUIThread(monitor_may_be_gone);
}

void Presenter::UpdateSurfaceMonitorFromUIThread(bool force) {
  const HWND handle = surface_ ? window_->NativeHandle() : nullptr;
  // Null for a window that is on no monitor. PaintOnUIThread then does nothing.
  const HMONITOR monitor = handle ? MonitorFromWindow(handle, MONITOR_DEFAULTTONULL) : nullptr;
  // Forcing matters when the handle is the same but the window is not, as when both are without a
  // monitor.
  if (monitor == surface_monitor_ && !force) return;
  surface_monitor_ = monitor;
  paint_requests_->SetWindow(surface_ ? window_ : nullptr, monitor);
}

void Presenter::HandleSurfaceResizeFromUIThread() {
  if (!surface_) return;
  TakePaintRouteFromRefreshingThread();
  ReconnectAndRepaintFromUIThread();
}

void Presenter::ReconnectAndRepaintFromUIThread() {
  const bool needs_repaint = UpdateSurfaceConnectionFromUIThread();
  UpdatePaintRoute();
  if (needs_repaint) paint_requests_->AskNow();
}

// Answers whether the surface has to be painted anew.
bool Presenter::UpdateSurfaceConnectionFromUIThread() {
  const SurfaceConnectionState old_state = connection_state_;
  // Ends only with DisconnectFromUIThread, when the surface is detached.
  if (old_state == SurfaceConnectionState::kUnusable) return false;
  PixelSize size;
  // A surface without an area is disconnected. When it has a size again, the old state is
  // kDisconnected, and that alone asks for a repaint.
  if (!surface_->GetSize(&size.width, &size.height) || !size.width || !size.height) {
    DisconnectFromUIThread();
    return false;
  }

  bool host_paced = false;
  const ConnectResult result = ConnectOrReconnectPaintingToSurfaceFromUIThread(
      *surface_, size, old_state == SurfaceConnectionState::kConnected, host_paced);
  if (result == ConnectResult::kRetryLater || result == ConnectResult::kUnusable) {
    // A retry is not scheduled here: it comes with the next resize or the next surface.
    connection_state_ = result == ConnectResult::kUnusable ? SurfaceConnectionState::kUnusable
                                                           : SurfaceConnectionState::kDisconnected;
    return false;
  }
  connection_state_ = SurfaceConnectionState::kConnected;
  presented_since_connection_ = false;
  host_paced_ = host_paced;
  surface_size_ = size;
  return result == ConnectResult::kConnectedRepaint ||
         old_state == SurfaceConnectionState::kDisconnected;
}

void Presenter::DisconnectFromUIThread() {
  const SurfaceConnectionState old_state =
      connection_state_.exchange(SurfaceConnectionState::kDisconnected);
  if (old_state == SurfaceConnectionState::kConnected ||
      old_state == SurfaceConnectionState::kConnectedStale) {
    DetachPaintingFromSurfaceFromUIThread();
  }
  host_paced_ = false;
  surface_size_ = {};
}

// The route

void Presenter::SetPaintRoute(PaintRoute route) {
  // The route is changed only on the UI thread, so that thread can compare it without the mutex.
  if (route == route_) return;
  const std::lock_guard lock(route_mutex_);
  route_ = route;
}

void Presenter::UpdatePaintRoute() {
  if (connection_state_ != SurfaceConnectionState::kConnected) {
    return SetPaintRoute(PaintRoute::kNone);
  }
  // UI drawers are painted only on the UI thread, so a single one keeps the route there.
  const bool refresher_may_paint =
      FLAGS(host_present_from_non_ui_thread) && !host_paced_ && ui_drawers_.empty();
  SetPaintRoute(refresher_may_paint ? PaintRoute::kRefreshingThread : PaintRoute::kUIThread);
}

void Presenter::TakePaintRouteFromRefreshingThread() {
  if (route_ == PaintRoute::kRefreshingThread) SetPaintRoute(PaintRoute::kUIThread);
}

// The drawers

void Presenter::AttachUIDrawerFromUIThread(UIDrawer* drawer, uint64_t z_order) {
  if (ui_drawers_.Attach(drawer, z_order)) OnUIDrawersChangedFromUIThread();
}

void Presenter::DetachUIDrawerFromUIThread(UIDrawer* drawer) {
  if (ui_drawers_.Detach(drawer)) OnUIDrawersChangedFromUIThread();
}

void Presenter::OnUIDrawersChangedFromUIThread() {
  // A paint on the UI thread that is still running updates the route itself when it ends.
  if (!in_ui_paint_) UpdatePaintRoute();
  paint_requests_->AskNow();
}

void Presenter::RequestUIPaintFromUIThread() {
  // Where the host's presents wait for the display, nobody has to wait for a blank.
  host_paced_ ? paint_requests_->AskNow() : paint_requests_->AskForNextBlank();
}

}  // namespace zub::ui
