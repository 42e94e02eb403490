// The main window: what it is wanted to be, what it is, and who listens to it.
//
// The platform's subclass makes the wishes true and reports what happens through the entry points
// whose names begin with On. Whomever the window calls (listeners, presenter, platform) may close
// it or even destroy it. So whoever goes on with the window after such a call asks a
// WindowDestructionReceiver first. Everything belongs to the UI thread, except ApplyPaintRequest,
// pointer_owner and the picture's place.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <bitset>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/window.h"
#include "zub/core/display_settings.h"
#include "zub/core/flags.h"
#include "zub/ui/menu_item.h"
#include "zub/ui/surface.h"
#include "zub/ui/ui_event.h"
#include "zub/ui/window_listener.h"
#include "zub/ui/window_presenter.h"

ZUB_DECLARE_BOOL(fullscreen);
ZUB_DECLARE_INT32(monitor);

namespace zub::ui {

class WindowedAppContext;

enum class CursorVisibility : uint32_t {
  kVisible,
  kAutoHide,  // hidden after a pause in its movement
  kHidden,
};

class Window {
 public:
  enum class Phase : uint32_t {
    kClosed,
    kOpening,
    kOpen,
    kClosing,
    kClosedWithDispatchesRunning,  // cannot open before they have ended
  };

  // Tells a caller that calls out of the window whether it may go on with it afterwards.
  class WindowDestructionReceiver {
   public:
    explicit WindowDestructionReceiver(const Window* window) : life_(window->life_) {}
    bool IsWindowDestroyed() const { return life_.expired(); }

   private:
    const std::weak_ptr<void> life_;
  };

  // The program's main window, of the size that the flags ask for, else of the default size in
  // logical pixels.
  static std::unique_ptr<Window> Make(WindowedAppContext* app_context, std::string_view title,
                                      uint32_t default_width, uint32_t default_height);

  virtual ~Window();
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  WindowedAppContext* app_context() const { return app_context_; }
  Phase phase() const { return phase_; }
  const std::string& title() const { return title_; }
  bool fullscreen() const { return fullscreen_; }
  bool has_focus() const { return has_focus_; }
  CursorVisibility cursor_visibility() const { return cursor_visibility_; }
  uint32_t mouse_capture_count() const { return mouse_capture_count_; }
  MenuItem* main_menu() const { return main_menu_.get(); }
  WindowPresenter* presenter() const { return presenter_; }
  // Logical pixels: as many physical ones at the base DPI.
  uint32_t desired_width() const { return desired_width_; }
  uint32_t desired_height() const { return desired_height_; }
  // Physical pixels; 0 unless the window is open.
  uint32_t actual_width() const { return phase_ == Phase::kOpen ? actual_width_ : 0; }
  uint32_t actual_height() const { return phase_ == Phase::kOpen ? actual_height_ : 0; }

  bool Open();
  void AttachListener(WindowListener* listener);
  void DetachListener(WindowListener* listener);
  // Listeners with higher z-orders are asked first, and of equal ones those that were attached
  // later.
  void AttachInputListener(WindowInputListener* listener, uint64_t z_order);
  void DetachInputListener(WindowInputListener* listener);
  void ChangeTitle(std::string_view title);
  void ChangeFullscreen(bool fullscreen);
  void ChangeIcon(const void* data, size_t size);
  void AttachMainMenu(std::unique_ptr<MenuItem> menu);
  void CommitMainMenuChanges();
  void EnableMainMenu(bool enabled);
  void RequestMouseCapture();
  void EndMouseCapture();
  void ChangeCursorVisibility(CursorVisibility visibility);
  void RequestFocus();
  void AttachPresenter(WindowPresenter* presenter);

  // The overlay that the pointer belongs to; null while it is the game's. A hidden pointer is
  // always the game's. A visible one belongs to the topmost overlay under it, and never changes
  // hands while a button is down.
  const WindowInputListener* pointer_owner() const { return pointer_owner_; }
  // Called when an overlay has come, gone or moved under the pointer.
  void FindPointerOwner();
  void MoveCursor(POINT client_position);

  // Called when the keys go to another dialog of an overlay than before.
  void ForgetHeldKeys() { keys_down_.reset(); }

  // Where in the client area the game's picture is. Whoever shows the picture notes its place,
  // unless it fills the window.
  void NotePicture(const std::optional<RECT>& place);
  std::optional<RECT> picture() const;

  // What the platform does for the window.
  virtual uint32_t BaseDpi() const { return platform::kBaseDpi; }
  virtual HWND NativeHandle() const { return nullptr; }
  virtual uint32_t CurrentDpi() const { return BaseDpi(); }
  // False while another program holds the pointer.
  virtual bool ConfineCursor(bool /*confine*/) { return true; }
  // The window hears of characters only while it accepts them. Otherwise an input method might take
  // the keys that play.
  virtual void AcceptText(bool /*accept*/) {}
  virtual void ApplyCloseRequest() = 0;
  virtual void ApplyPaintRequest() = 0;  // any thread

 protected:
  Window(WindowedAppContext* app_context, std::string_view title, uint32_t desired_width,
         uint32_t desired_height);

  virtual bool OpenImpl() = 0;
  virtual void ApplyFullscreen() {}
  virtual void ApplyTitle() {}
  virtual bool ApplyIcon(const void* /*data*/, size_t /*size*/, bool /*can_apply_now*/) {
    return true;
  }
  virtual void ApplyMainMenu(MenuItem* /*old_menu*/) {}
  virtual void RefreshMainMenuItems() {}
  virtual void ApplyMouseCapture() {}
  virtual void ApplyMouseRelease() {}
  virtual void ApplyCursorVisibility(CursorVisibility /*old_visibility*/) {}
  virtual void ApplyCursorPosition(POINT /*client_position*/) {}
  virtual void ApplyFocus() {}
  virtual std::unique_ptr<Surface> MakeSurface(uint32_t surface_kinds) = 0;

  // Called by a subclass's destructor, before its platform window goes.
  void BeginDestruction();

  void StoreDesiredSize(uint32_t width, uint32_t height) {
    desired_width_ = width;
    desired_height_ = height;
  }
  void DropFullscreenWish() { fullscreen_ = false; }
  bool IsOpenOrClosing() const { return phase_ == Phase::kOpen || phase_ == Phase::kClosing; }
  bool HasPresenterSurface() const { return presenter_surface_ != nullptr; }

  void OnBeforeClose();
  void FinishClose();
  void OnDpiChanged(UISetupEvent& event);
  void OnMonitorChanged(MonitorUpdateEvent& event);
  bool OnActualSizeUpdate(uint32_t width, uint32_t height);
  void OnFocusUpdate(bool focused);
  void OnPaintRequest(bool force);
  void OnFileDrop(FileDropEvent& event);
  void OnKeyDown(KeyEvent& event);
  void OnKeyUp(KeyEvent& event);
  void OnKeyChar(KeyEvent& event);
  void OnMouseDown(MouseEvent& event);
  void OnMouseMove(MouseEvent& event);
  void OnMouseUp(MouseEvent& event);
  void OnMouseWheel(MouseEvent& event);
  void OnMouseLeave(MouseEvent& event);
  void OnRawMouseMove(RawMouseEvent& event);
  void OnTouchEvent(TouchEvent& event);

 private:
  // A dispatch in progress, on the stack of the function that runs it.
  struct ListenerLoop {
    ListenerLoop* outer;
    size_t next;  // index of the next listener to call
  };

  using InputListeners = std::multimap<uint64_t, WindowInputListener*>;
  struct InputLoop {
    InputLoop* outer;
    InputListeners::iterator position;  // the listeners before it are still to be called
    uint64_t z_order;                   // of the listener being called
  };

  template <class Event>
  void DispatchToListeners(void (WindowListener::*operation)(Event&), Event& event);
  template <class Event, class Hears>
  void DispatchToInputListeners(void (WindowInputListener::*operation)(Event&), Event& event,
                                Hears hears);
  template <class Event>
  void DispatchToInputListeners(void (WindowInputListener::*operation)(Event&), Event& event);
  template <class Event>
  void DispatchToPointerOwner(void (WindowInputListener::*operation)(Event&), Event& event);
  void FindKeyReceiver();
  bool FollowPointer(const MouseEvent& event);
  void LiftButtons();
  void EndDispatch();
  void EraseInputListener(InputListeners::iterator entry);
  void ResetPresenterSurface(bool create);

  WindowedAppContext* const app_context_;
  Phase phase_ = Phase::kClosed;
  const std::shared_ptr<void> life_ = std::make_shared<char>();
  std::vector<WindowListener*> listeners_;
  InputListeners input_listeners_;
  ListenerLoop* listener_loops_ = nullptr;
  InputLoop* input_loops_ = nullptr;
  uint32_t desired_width_;
  uint32_t desired_height_;
  uint32_t actual_width_ = 0;
  uint32_t actual_height_ = 0;
  bool fullscreen_ = false;
  std::string title_;
  std::unique_ptr<MenuItem> main_menu_;
  uint32_t mouse_capture_count_ = 0;
  CursorVisibility cursor_visibility_ = CursorVisibility::kVisible;
  const WindowInputListener* key_receiver_ = nullptr;  // null while keys are for the match
  std::bitset<256> keys_down_;                         // that went down for `key_receiver_`
  uint8_t last_key_ = 0;          // whose characters are expected; 0 when it is up again
  std::optional<POINT> pointer_;  // while it is over the client area, as far as events tell
  std::bitset<8> buttons_down_;   // by MouseEvent::Button
  std::atomic<const WindowInputListener*> pointer_owner_ = nullptr;
  bool has_focus_ = false;
  WindowPresenter* presenter_ = nullptr;
  std::unique_ptr<Surface> presenter_surface_;  // while the window is open, with a presenter
  bool painting_ = false;

  mutable std::mutex picture_mutex_;
  std::optional<RECT> picture_;
};

}  // namespace zub::ui
