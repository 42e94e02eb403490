/*
 * Holds a window's state and passes on its events; OpenImpl, MakeSurface and the Apply methods do
 * the platform's part. Changes of title, menu or fullscreen are stored first and applied only to
 * an open or closing window. Window listeners hear events in the order of attachment, input
 * listeners from the highest z-order down until one handles the event. A callback may attach or
 * detach listeners, close the window or destroy it. Running dispatches are therefore linked in
 * lists where detaching can correct them, and a WindowDestructionReceiver is asked before members
 * are used again.
 */
#include "zub/ui/window.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "host_app_context.h"
#include "host_window.h"

using zub::cvar::Lifecycle;

ZUB_FLAG_BOOL(fullscreen, false, "UI/Window", "Toggle fullscreen mode");
ZUB_FLAG_INT32(monitor, 0, "UI/Window",
               "Monitor index to display on (0 = default, 1 = primary, 2 = second monitor, etc.)")
    .range(0, 16)
    .lifecycle(Lifecycle::kRequiresRestart);

namespace zub::ui {
namespace {

// Each side of the window follows the first of these that was set: its own flag, the guest's video
// mode, the preset for both. 0 when none was.
int32_t ChooseSize(int32_t window_size, std::string_view window_flag, int32_t video_size,
                   std::string_view video_flag, int32_t preset_size, int32_t default_size) {
  if (window_size > 0) return window_size;
  // A window flag that is set but not positive gives the default size, ahead of video mode and
  // preset. Only those two are capped: 10000 becomes 8192 below, but passes unchanged above.
  if (cvar::IsFlagNonDefault(window_flag)) return default_size;
  if (cvar::IsFlagNonDefault(video_flag) && video_size > 0) return std::min(video_size, 8192);
  return std::min(preset_size, 8192);
}

}  // namespace

std::unique_ptr<Window> Window::Make(WindowedAppContext* app_context, std::string_view title,
                                     uint32_t default_width, uint32_t default_height) {
  const WantedSize default_size{static_cast<int32_t>(default_width),
                                static_cast<int32_t>(default_height)};
  WantedSize preset{};
  ParseResolutionPreset(cvar::GetFlagString("resolution"), &preset.width, &preset.height);
  // Each side is chosen by itself: with window_width at 1600, no video mode and an empty preset,
  // WithBothSides receives 1600 and 0.
  const auto [width, height] =
      WithBothSides({ChooseSize(FLAGS(window_width), "window_width", FLAGS(video_mode_width),
                                "video_mode_width", preset.width, default_size.width),
                     ChooseSize(FLAGS(window_height), "window_height", FLAGS(video_mode_height),
                                "video_mode_height", preset.height, default_size.height)},
                    default_size);
  return std::make_unique<HostWindow>(static_cast<HostAppContext*>(app_context), title, width,
                                      height);
}

Window::Window(WindowedAppContext* app_context, std::string_view title, uint32_t desired_width,
               uint32_t desired_height)
    : app_context_(app_context),
      desired_width_(desired_width),
      desired_height_(desired_height),
      title_(title) {}

void Window::BeginDestruction() {
  // The phase goes first, so that whatever the presenter does in answer meets a closed window.
  phase_ = Phase::kClosed;
  ResetPresenterSurface(false);
}

Window::~Window() {
  BeginDestruction();
  AttachPresenter(nullptr);
}

bool Window::Open() {
  if (phase_ != Phase::kClosed) return true;
  actual_width_ = actual_height_ = 0;
  has_focus_ = false;
  keys_down_.reset();
  pointer_.reset();
  buttons_down_.reset();
  phase_ = Phase::kOpening;
  const WindowDestructionReceiver receiver(this);
  const bool opened = OpenImpl();
  if (receiver.IsWindowDestroyed()) return opened;
  if (!opened) {
    phase_ = Phase::kClosed;
    return false;
  }
  // The window may have begun to close during OpenImpl. The phase is then no longer kOpening, and
  // setting kOpen would revive it.
  if (phase_ != Phase::kOpening) return true;
  phase_ = Phase::kOpen;

  // Sends one opening event and tells whether to go on, since a listener may close or destroy the
  // window and must then hear no more of them.
  const auto tell = [&](void (WindowListener::*operation)(UISetupEvent&)) {
    UISetupEvent event(this, true);
    DispatchToListeners(operation, event);
    return !receiver.IsWindowDestroyed() && phase_ == Phase::kOpen;
  };
  if (!tell(&WindowListener::OnWindowOpened)) return true;
  if (!tell(&WindowListener::OnDpiChanged)) return true;
  if (!tell(&WindowListener::OnResized)) return true;
  if (has_focus_ && !tell(&WindowListener::OnFocusGained)) return true;
  ResetPresenterSurface(true);
  return true;
}

void Window::OnBeforeClose() {
  const Phase old_phase = phase_;
  if (old_phase != Phase::kOpen && old_phase != Phase::kOpening) return;
  // Set before anybody is told, so that a nested call returns at the check above.
  phase_ = Phase::kClosing;
  if (old_phase == Phase::kOpening) return;  // nobody was told that it opens
  const WindowDestructionReceiver receiver(this);
  // Focus goes while listeners can still be told, so held buttons are lifted before OnClosing.
  OnFocusUpdate(false);
  if (receiver.IsWindowDestroyed()) return;
  UIEvent event(this);
  DispatchToListeners(&WindowListener::OnClosing, event);
  if (!receiver.IsWindowDestroyed()) ResetPresenterSurface(false);
}

void Window::FinishClose() {
  if (phase_ != Phase::kClosing) return;
  // A close can come from inside a listener. The phase then stays here until the outermost
  // dispatch unwinds and its EndDispatch finds both lists empty.
  phase_ = Phase::kClosedWithDispatchesRunning;
  EndDispatch();
}

void Window::EndDispatch() {
  if (phase_ == Phase::kClosedWithDispatchesRunning && !listener_loops_ && !input_loops_) {
    phase_ = Phase::kClosed;
  }
}

// The loop lives on the stack and links to the one it interrupts. Its index moves on before the
// call, and the size is read anew each turn, so a listener attached meanwhile is called too. After
// destruction it returns without touching listener_loops_, which is gone.
template <class Event>
void Window::DispatchToListeners(void (WindowListener::*operation)(Event&), Event& event) {
  if (!IsOpenOrClosing()) return;
  const WindowDestructionReceiver receiver(this);
  ListenerLoop loop{listener_loops_, 0};
  listener_loops_ = &loop;
  while (loop.next < listeners_.size()) {
    (listeners_[loop.next++]->*operation)(event);
    if (receiver.IsWindowDestroyed()) return;
    if (!IsOpenOrClosing()) break;
  }
  listener_loops_ = loop.outer;
  EndDispatch();
}

// Walks down from the end of the z-ordered listeners. position stays on the listener being called,
// so that attaching and erasing can adjust it before the next step down. z_order starts at the
// largest value, as nothing has been passed yet. A listener that hears rejects is skipped without
// ending the walk.
template <class Event, class Hears>
void Window::DispatchToInputListeners(void (WindowInputListener::*operation)(Event&), Event& event,
                                      Hears hears) {
  if (!IsOpenOrClosing()) return;
  const WindowDestructionReceiver receiver(this);
  InputLoop loop{input_loops_, input_listeners_.end(), std::numeric_limits<uint64_t>::max()};
  input_loops_ = &loop;
  while (loop.position != input_listeners_.begin()) {
    --loop.position;
    loop.z_order = loop.position->first;
    if (!hears(*loop.position)) continue;
    (loop.position->second->*operation)(event);
    if (receiver.IsWindowDestroyed()) return;
    if (event.handled || !IsOpenOrClosing()) break;
  }
  input_loops_ = loop.outer;
  EndDispatch();
}

template <class Event>
void Window::DispatchToInputListeners(void (WindowInputListener::*operation)(Event&),
                                      Event& event) {
  DispatchToInputListeners(operation, event, [](const auto&) { return true; });
}

// With an owner, only that listener hears the event; without one, those at kGameZOrder do. The
// owner is copied first, so a change of owner during the dispatch does not divert the event.
template <class Event>
void Window::DispatchToPointerOwner(void (WindowInputListener::*operation)(Event&), Event& event) {
  DispatchToInputListeners(operation, event,
                           [owner = pointer_owner()](const InputListeners::value_type& entry) {
                             return owner ? entry.second == owner : entry.first == kGameZOrder;
                           });
}

void Window::AttachListener(WindowListener* listener) {
  if (std::find(listeners_.begin(), listeners_.end(), listener) == listeners_.end()) {
    listeners_.push_back(listener);
  }
}

void Window::DetachListener(WindowListener* listener) {
  const auto entry = std::find(listeners_.begin(), listeners_.end(), listener);
  if (entry == listeners_.end()) return;
  const auto index = static_cast<size_t>(entry - listeners_.begin());
  listeners_.erase(entry);
  // With A, B and C attached and B running, next is 2. Removing A moves C to index 1, so next
  // drops to 1. Removing C leaves next at 2, and the loop ends.
  for (ListenerLoop* loop = listener_loops_; loop; loop = loop->outer) {
    if (loop->next > index) --loop->next;
  }
}

void Window::AttachInputListener(WindowInputListener* listener, uint64_t z_order) {
  const auto entry =
      std::find_if(input_listeners_.begin(), input_listeners_.end(),
                   [&](const auto& attached) { return attached.second == listener; });
  if (entry != input_listeners_.end()) {
    if (entry->first == z_order) return;
    EraseInputListener(entry);
  }
  const auto added = input_listeners_.emplace(z_order, listener);
  // A dispatch that has already come down to this z-order does not call the new listener.
  for (InputLoop* loop = input_loops_; loop; loop = loop->outer) {
    // Take listeners at 1, 5 and 9. If the one at 5 moves itself to 7, erasing it has put position
    // on 9. Setting position to 7 makes the next step land on 1, so the moved listener is not
    // called twice.
    if (z_order >= loop->z_order && std::next(added) == loop->position) loop->position = added;
  }
}

void Window::DetachInputListener(WindowInputListener* listener) {
  const auto entry =
      std::find_if(input_listeners_.begin(), input_listeners_.end(),
                   [&](const auto& attached) { return attached.second == listener; });
  if (entry != input_listeners_.end()) EraseInputListener(entry);
}

void Window::EraseInputListener(InputListeners::iterator entry) {
  for (InputLoop* loop = input_loops_; loop; loop = loop->outer) {
    // Moves up from the erased entry, so the next step down reaches the listener below it instead
    // of using a dead iterator.
    if (loop->position == entry) ++loop->position;
  }
  // A detached listener must not stay the owner. It gets no OnMouseLeave from here.
  if (entry->second == pointer_owner()) pointer_owner_ = nullptr;
  input_listeners_.erase(entry);
}

void Window::ChangeTitle(std::string_view title) {
  if (title == title_) return;
  title_ = title;
  if (IsOpenOrClosing()) ApplyTitle();
}

void Window::ChangeFullscreen(bool fullscreen) {
  if (fullscreen == fullscreen_) return;
  fullscreen_ = fullscreen;
  if (IsOpenOrClosing()) ApplyFullscreen();
}

void Window::ChangeIcon(const void* data, size_t size) {
  if (!data || !size) {
    data = nullptr;
    size = 0;
  }
  ApplyIcon(data, size, IsOpenOrClosing());
}

void Window::AttachMainMenu(std::unique_ptr<MenuItem> menu) {
  if (menu == main_menu_) return;
  // The old menu lives to the end of this method, so ApplyMainMenu can still use it.
  const std::unique_ptr<MenuItem> old_menu = std::exchange(main_menu_, std::move(menu));
  if (IsOpenOrClosing()) ApplyMainMenu(old_menu.get());
}

void Window::CommitMainMenuChanges() {
  if (main_menu_ && IsOpenOrClosing()) RefreshMainMenuItems();
}

void Window::EnableMainMenu(bool enabled) {
  if (!main_menu_) return;
  main_menu_->ChangeEnabled(enabled);
  CommitMainMenuChanges();
}

void Window::RequestMouseCapture() {
  ++mouse_capture_count_;
  if (IsOpenOrClosing()) ApplyMouseCapture();
}

void Window::EndMouseCapture() {
  // Captures are counted: after two requests the first end leaves 1 and keeps the mouse, the
  // second releases it. A surplus end is ignored, so the count stays at 0.
  if (!mouse_capture_count_) return;
  if (!--mouse_capture_count_ && IsOpenOrClosing()) ApplyMouseRelease();
}

void Window::ChangeCursorVisibility(CursorVisibility visibility) {
  if (visibility == cursor_visibility_) return;
  const CursorVisibility old_visibility = std::exchange(cursor_visibility_, visibility);
  if (IsOpenOrClosing()) ApplyCursorVisibility(old_visibility);
  // A hidden cursor has no owner, so hiding it sends the owner OnMouseLeave and hands the pointer
  // to the listeners at kGameZOrder.
  FindPointerOwner();
}

void Window::RequestFocus() {
  if (IsOpenOrClosing() && !has_focus_) ApplyFocus();
}

void Window::AttachPresenter(WindowPresenter* presenter) {
  if (presenter == presenter_) return;
  const WindowDestructionReceiver receiver(this);
  // The window forgets the presenter first, because the presenter answers by telling the window
  // that it leaves.
  if (WindowPresenter* old_presenter = std::exchange(presenter_, nullptr)) {
    old_presenter->AttachWindowSurfaceFromUIThread(nullptr, nullptr);
    if (receiver.IsWindowDestroyed()) return;
    presenter_surface_.reset();
  }
  if (!presenter) return;
  presenter_ = presenter;
  const uint32_t kinds = presenter->SupportedSurfaceKinds();
  // Until the window is open the presenter gets no surface; Open supplies one at its end. The
  // local holds the result until the window is known to exist still.
  std::unique_ptr<Surface> surface = phase_ == Phase::kOpen ? MakeSurface(kinds) : nullptr;
  if (receiver.IsWindowDestroyed()) return;
  presenter_surface_ = std::move(surface);
  presenter->AttachWindowSurfaceFromUIThread(this, presenter_surface_.get());
}

void Window::NotePicture(const std::optional<RECT>& place) {
  const std::lock_guard lock(picture_mutex_);
  picture_ = place;
}

std::optional<RECT> Window::picture() const {
  const std::lock_guard lock(picture_mutex_);
  return picture_;
}

void Window::ResetPresenterSurface(bool create) {
  if (!presenter_) return;
  const WindowDestructionReceiver receiver(this);
  if (presenter_surface_) {
    presenter_->AttachWindowSurfaceFromUIThread(this, nullptr);
    if (receiver.IsWindowDestroyed()) return;
    presenter_surface_.reset();
  }
  // The presenter may have been detached or the window closed during the call above, so both are
  // looked at again.
  if (!create || !presenter_ || phase_ != Phase::kOpen) return;
  std::unique_ptr<Surface> surface = MakeSurface(presenter_->SupportedSurfaceKinds());
  if (receiver.IsWindowDestroyed() || !surface) return;
  presenter_surface_ = std::move(surface);
  presenter_->AttachWindowSurfaceFromUIThread(this, presenter_surface_.get());
}

bool Window::OnActualSizeUpdate(uint32_t width, uint32_t height) {
  // True means that the size is new. It is stored before anybody hears of it, and the presenter
  // adapts before the listeners run.
  if (width == actual_width_ && height == actual_height_) return false;
  actual_width_ = width;
  actual_height_ = height;
  if (presenter_surface_) {
    const WindowDestructionReceiver receiver(this);
    presenter_->HandleSurfaceResizeFromUIThread();
    if (receiver.IsWindowDestroyed()) return true;
  }
  UISetupEvent event(this);
  DispatchToListeners(&WindowListener::OnResized, event);
  return true;
}

void Window::OnFocusUpdate(bool focused) {
  if (focused == has_focus_) return;
  has_focus_ = focused;
  const WindowDestructionReceiver receiver(this);
  ForgetHeldKeys();
  if (!focused) LiftButtons();
  if (receiver.IsWindowDestroyed()) return;
  UISetupEvent event(this);
  DispatchToListeners(focused ? &WindowListener::OnFocusGained : &WindowListener::OnFocusLost,
                      event);
}

void Window::OnMonitorChanged(MonitorUpdateEvent& event) {
  if (presenter_surface_) {
    presenter_->HandleMonitorChangeFromUIThread(event.monitor_may_be_gone);
  }
}

void Window::OnPaintRequest(bool force) {
  // A request that arrives during a paint is dropped, not nested. painting_ is cleared below only
  // if the window has survived.
  if (painting_ || !presenter_surface_) return;
  const WindowDestructionReceiver receiver(this);
  painting_ = true;
  presenter_->PaintOnUIThread(force);
  if (!receiver.IsWindowDestroyed()) painting_ = false;
}

void Window::OnDpiChanged(UISetupEvent& event) {
  DispatchToListeners(&WindowListener::OnDpiChanged, event);
}

void Window::OnFileDrop(FileDropEvent& event) {
  DispatchToListeners(&WindowListener::OnFileDropped, event);
}

void Window::OnTouchEvent(TouchEvent& event) {
  DispatchToInputListeners(&WindowInputListener::OnTouchEvent, event);
}

// The keys
//
// A key is pressed for one receiver: the match, a menu, a dialog, another window. The next receiver
// hears nothing of it until it has gone up, neither its repeats nor its characters.

void Window::FindKeyReceiver() {
  const WindowInputListener* receiver = nullptr;
  // The entries run from low to high, so the topmost listener that takes keys wins. The pointer
  // found is only compared here.
  for (const auto& [z_order, listener] : input_listeners_) {
    if (listener->TakesKeys()) receiver = listener;
  }
  if (std::exchange(key_receiver_, receiver) != receiver) ForgetHeldKeys();
}

void Window::OnKeyDown(KeyEvent& event) {
  // Runs before the bit is set, or a change of receiver would forget the key that is just going
  // down.
  FindKeyReceiver();
  last_key_ = static_cast<uint8_t>(event.key_code);
  // A repeat does not set the bit. If the bit is clear, the press was meant for another receiver,
  // and the repeat stops here.
  if (!event.previously_down) keys_down_.set(last_key_);
  if (keys_down_[last_key_]) DispatchToInputListeners(&WindowInputListener::OnKeyDown, event);
}

void Window::OnKeyUp(KeyEvent& event) {
  const auto key = static_cast<uint8_t>(event.key_code);
  keys_down_.reset(key);
  // Zero stands for no key and lets OnKeyChar pass characters that come without one.
  if (key == last_key_) last_key_ = 0;
  // Releases go out without a look at the bit, so a listener that heard the press can let go after
  // the receiver has changed.
  DispatchToInputListeners(&WindowInputListener::OnKeyUp, event);
}

// Characters of a key that went down for another receiver are dropped. An input method's characters
// come without a key.
void Window::OnKeyChar(KeyEvent& event) {
  FindKeyReceiver();
  if (last_key_ && !keys_down_[last_key_]) return;
  DispatchToInputListeners(&WindowInputListener::OnKeyChar, event);
}

// The pointer

void Window::FindPointerOwner() {
  const bool is_hidden = cursor_visibility_ == CursorVisibility::kHidden;
  // A held button keeps the owner through a drag, even outside its area. Hiding the cursor
  // overrules that.
  if (buttons_down_.any() && !is_hidden) return;
  const WindowInputListener* owner = nullptr;
  for (const auto& [z_order, listener] : input_listeners_) {
    if (pointer_ && !is_hidden && listener->LiesAt(*pointer_)) owner = listener;
  }
  if (owner == pointer_owner()) return;

  const WindowDestructionReceiver receiver(this);
  MouseEvent leave(this);
  // The leave must go out while pointer_owner_ still names the old owner. The new one then learns
  // the position through a move.
  DispatchToPointerOwner(&WindowInputListener::OnMouseLeave, leave);
  if (receiver.IsWindowDestroyed()) return;
  pointer_owner_ = owner;
  if (!pointer_) return;
  MouseEvent arrival(this);
  arrival.x = pointer_->x;
  arrival.y = pointer_->y;
  DispatchToPointerOwner(&WindowInputListener::OnMouseMove, arrival);
}

// False when a listener has destroyed the window meanwhile.
bool Window::FollowPointer(const MouseEvent& event) {
  const WindowDestructionReceiver receiver(this);
  pointer_ = {event.x, event.y};
  FindPointerOwner();
  return !receiver.IsWindowDestroyed();
}

// Tells everybody that the mouse buttons are up, since they may go up over another window. The
// pointer counts as outside meanwhile, so that nothing under it is clicked.
void Window::LiftButtons() {
  // Cleared at once, since FindPointerOwner keeps the owner of a visible cursor as long as a
  // button is down.
  const std::bitset buttons = std::exchange(buttons_down_, {});
  if (buttons.none()) return;
  const WindowDestructionReceiver receiver(this);
  const std::optional<POINT> pointer = std::exchange(pointer_, std::nullopt);
  FindPointerOwner();
  for (size_t button = 0; button < buttons.size(); ++button) {
    if (receiver.IsWindowDestroyed()) return;
    if (!buttons[button]) continue;
    MouseEvent release(this);
    release.button = static_cast<MouseEvent::Button>(button);
    DispatchToInputListeners(&WindowInputListener::OnMouseUp, release);
  }
  if (receiver.IsWindowDestroyed()) return;
  pointer_ = pointer;
  FindPointerOwner();
}

void Window::MoveCursor(POINT client_position) {
  pointer_ = client_position;
  if (IsOpenOrClosing()) ApplyCursorPosition(client_position);
}

void Window::OnMouseDown(MouseEvent& event) {
  if (!FollowPointer(event)) return;
  // Set only after the search for the owner, which a held button would stop, sending the click to
  // the former owner.
  buttons_down_.set(static_cast<size_t>(event.button));
  DispatchToPointerOwner(&WindowInputListener::OnMouseDown, event);
}

void Window::OnMouseMove(MouseEvent& event) {
  if (FollowPointer(event)) DispatchToPointerOwner(&WindowInputListener::OnMouseMove, event);
}

void Window::OnMouseUp(MouseEvent& event) {
  const WindowDestructionReceiver receiver(this);
  // The button counts as down until its release has been dispatched. A drag out of a menu thus
  // ends with the release, and only then does the menu get OnMouseLeave.
  DispatchToInputListeners(&WindowInputListener::OnMouseUp, event);
  if (receiver.IsWindowDestroyed()) return;
  buttons_down_.reset(static_cast<size_t>(event.button));
  FollowPointer(event);
}

void Window::OnMouseWheel(MouseEvent& event) {
  if (FollowPointer(event)) DispatchToPointerOwner(&WindowInputListener::OnMouseWheel, event);
}

void Window::OnMouseLeave(MouseEvent& event) {
  pointer_.reset();
  // FindPointerOwner sends the leave to the owner itself, or keeps the owner while a button is
  // held.
  if (pointer_owner()) return FindPointerOwner();
  DispatchToPointerOwner(&WindowInputListener::OnMouseLeave, event);
}

void Window::OnRawMouseMove(RawMouseEvent& event) {
  DispatchToPointerOwner(&WindowInputListener::OnRawMouseMove, event);
}

}  // namespace zub::ui
