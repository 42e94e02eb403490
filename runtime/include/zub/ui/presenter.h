// What puts the guest's frames, and the overlays above them, into a window.
//
// This is the policy; a subclass speaks the graphics API. Frames come from the refreshing thread,
// the GPU's, through a mailbox. With nothing to draw over them that thread paints them itself, and
// otherwise it has the UI thread do it: the paint route says which.
//
// The refreshing thread holds the route's mutex for its whole paint. The UI thread takes the route
// away from it before it changes window, surface or connection, so a paint never sees them change.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/dxgi.h"
#include "platform/ranked_mutex.h"
#include "zub/ui/graphics_provider.h"
#include "zub/ui/guest_output_mailbox.h"
#include "zub/ui/paint_flow.h"
#include "zub/ui/ui_drawer.h"
#include "zub/ui/window_presenter.h"

namespace zub::ui {

class PaintRequests;

struct CapturedImage {
  uint32_t width = 0;
  uint32_t height = 0;
  uint64_t stride = 0;          // bytes of a row
  std::vector<uint8_t> pixels;  // from the top; red, green, blue, alpha
};

class Presenter : public WindowPresenter {
 public:
  // A subclass adds the image that is to be written.
  class GuestOutputRefreshContext {
   public:
    explicit GuestOutputRefreshContext(bool& is_8bpc) : is_8bpc_(is_8bpc) {}
    virtual ~GuestOutputRefreshContext() = default;

    // Whether the image that is written has no more than 8 bits of each colour. Until this is
    // called, it counts as one with more.
    void SetIs8bpc(bool is_8bpc) { is_8bpc_ = is_8bpc; }

   private:
    bool& is_8bpc_;
  };

  // Writes the image, and has submitted all work on it when it returns, whatever it answers.
  // False: the image holds no frame.
  using Refresher = std::function<bool(GuestOutputRefreshContext&)>;

  ~Presenter() override;

  // Called on the refreshing thread. True when there is a new frame; a size of 0 takes the last one
  // away.
  bool RefreshGuestOutput(uint32_t frontbuffer_width, uint32_t frontbuffer_height,
                          uint32_t display_width, uint32_t display_height,
                          const Refresher& refresher);

  // Any thread.
  virtual bool CaptureGuestOutput(CapturedImage& image) = 0;
  uint64_t publish_count() const { return mailbox_.publish_count(); }

  void AttachWindowSurfaceFromUIThread(Window* window, Surface* surface) override;
  void HandleMonitorChangeFromUIThread(bool monitor_may_be_gone) override;
  void HandleSurfaceResizeFromUIThread() override;
  void PaintOnUIThread(bool force) override;

  // Attaching a drawer again moves it to that z-order.
  void AttachUIDrawerFromUIThread(UIDrawer* drawer, uint64_t z_order);
  void DetachUIDrawerFromUIThread(UIDrawer* drawer);
  // Has drawers painted once more, at the monitor's next vertical blank.
  void RequestUIPaintFromUIThread();

 protected:
  enum class ConnectResult : uint32_t {
    kConnected,
    kConnectedRepaint,  // and what the surface showed is gone
    kRetryLater,
    kUnusable,  // this surface can never be connected
  };

  enum class PaintResult : uint32_t {
    kPresented,
    kPresentedOutdated,  // the connection no longer fits the surface
    kNotPresented,
    kNotPresentedReconnect,
    kDeviceRemoved,
    kDeviceReset,
  };

  explicit Presenter(HostGpuLossCallback on_gpu_loss);

  // The last step of a subclass's initialisation.
  void InitializeBaseSurfaceIndependent();

  // `host_paced`: the host has presents wait for the display, which the guest must not.
  virtual ConnectResult ConnectOrReconnectPaintingToSurfaceFromUIThread(Surface& surface,
                                                                        PixelSize size,
                                                                        bool was_connected,
                                                                        bool& host_paced) = 0;
  virtual void DetachPaintingFromSurfaceFromUIThread() = 0;
  // Gives the slot an image of that size and runs the refresher on it.
  virtual bool RefreshGuestOutputImpl(uint32_t slot, PixelSize frontbuffer_size,
                                      const Refresher& refresher, bool& is_8bpc) = 0;
  virtual PaintResult PaintAndPresent(bool paint_ui_drawers) = 0;

  // Called by PaintAndPresent, the first also for captures.
  GuestOutputMailbox::Consumed ConsumeGuestOutput() { return mailbox_.Consume(); }
  const GuestOutputPaintSettings& paint_settings() const { return paint_settings_; }
  // Answers where the frame goes in the next paint, and tells the window where the picture is.
  GuestOutputPaintFlow GetGuestOutputPaintFlow(const GuestOutputInfo& info, PixelSize render_target,
                                               const GuestOutputPaintSettings& settings);
  void PaintUIDrawersFromUIThread(UIDrawContext& context) { ui_drawers_.Paint(context); }

 private:
  enum class PaintRoute : uint32_t { kNone, kUIThread, kRefreshingThread };

  enum class SurfaceConnectionState : uint32_t {
    kDisconnected,
    kUnusable,  // until another surface is attached
    kConnected,
    kConnectedStale,  // the connection is made anew before the UI thread paints
  };

  PaintResult PaintFromRefreshingThread();
  PaintResult PaintFromUIThread();
  PaintResult PaintAndNoteResult(bool paint_ui_drawers);
  bool ReportGpuLoss(PaintResult result, bool on_ui_thread);

  void DetachSurfaceFromUIThread();
  void UpdateSurfaceMonitorFromUIThread(bool force);
  bool UpdateSurfaceConnectionFromUIThread();
  void DisconnectFromUIThread();
  void ReconnectAndRepaintFromUIThread();

  void SetPaintRoute(PaintRoute route);
  void UpdatePaintRoute();
  void TakePaintRouteFromRefreshingThread();

  void OnUIDrawersChangedFromUIThread();

  const HostGpuLossCallback on_gpu_loss_;
  Window* window_ = nullptr;
  Surface* surface_ = nullptr;
  HMONITOR surface_monitor_ = nullptr;

  platform::RankedMutex<std::mutex> route_mutex_{71, "the paint route's"};
  PaintRoute route_ = PaintRoute::kNone;  // written by the UI thread alone

  // The connection to the surface belongs to the thread that has the route.
  std::atomic<SurfaceConnectionState> connection_state_{SurfaceConnectionState::kDisconnected};
  bool presented_since_connection_ = false;
  bool host_paced_ = false;
  PixelSize surface_size_;

  GuestOutputPaintSettings paint_settings_;
  GuestOutputMailbox mailbox_;
  bool guest_output_active_ = false;  // the refreshing thread's

  UIDrawerList ui_drawers_;
  bool in_ui_paint_ = false;
  std::unique_ptr<PaintRequests> paint_requests_;
};

}  // namespace zub::ui
