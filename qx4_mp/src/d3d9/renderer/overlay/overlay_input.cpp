/*
 * Carries window events from the UI thread to the thread that runs ImGui. Handlers turn each event
 * into a closure in events_, and FeedImGui replays them in order. The mutex guards the queue, the
 * size and the cover; the flags are atomic because both threads use them. Toggle opens and closes
 * windows from the keyboard, while Close serves the presenting thread and sends the window calls
 * back to the UI thread.
 */
#include "overlay/overlay_input.h"

#include <cfloat>
#include <utility>

#include "platform/virtual_keys.h"
#include "zub/app/runtime.h"
#include "zub/system/input_system.h"
#include "zub/ui/app_context.h"
#include "zub/ui/imgui_keys.h"

namespace qx4::d3d9 {
namespace {

using zub::ui::KeyEvent;
using zub::ui::MouseEvent;

constexpr float kWheelNotch = 120;

// Has the game's input driver release the cursor, which it holds while the mouse turns the view.
void TakeCursorFromGame(bool taken) {
  const zub::Runtime* const runtime = zub::Runtime::instance();
  if (runtime && runtime->input_system()) runtime->input_system()->SetOverlayOpen(taken);
}

}  // namespace

OverlayInput::OverlayInput(zub::ui::Window& window) : window_(window) {
  NoteSize();
  window_.AttachListener(this);
  window_.AttachInputListener(this, zub::ui::kOverlayZOrder);
}

// Detaching comes first, so that no event arrives during the rest. A picker that is still open
// would otherwise leave the cursor taken from the game.
OverlayInput::~OverlayInput() {
  window_.DetachInputListener(this);
  window_.DetachListener(this);
  if (shows_picker_) TakeCursorFromGame(false);
}

// The UI thread

void OverlayInput::NoteSize() {
  const std::lock_guard lock(mutex_);
  size_ = ImVec2(window_.actual_width(), window_.actual_height());
}

void OverlayInput::Queue(Event event) {
  // FeedImGui does not run while everything is hidden, so events kept then would pile up.
  if (!shows_anything()) return;
  const std::lock_guard lock(mutex_);
  events_.push_back(std::move(event));
}

void OverlayInput::Toggle(std::atomic<bool>& is_shown) {
  // Has to be read before the flag flips. Opening the log while the renderer window is shown gives
  // false, so the input state is not reset in mid-use.
  const bool begins_to_listen = !shows_anything();
  is_shown = !is_shown;
  window_.ForgetHeldKeys();
  window_.AcceptText(shows_anything());
  if (&is_shown == &shows_picker_) TakeCursorFromGame(is_shown);
  if (!begins_to_listen) return;
  // Keys that were down when the last window closed have gone up unseen.
  Queue([](ImGuiIO& io) {
    io.ClearEventsQueue();
    io.ClearInputKeys();
    io.ClearInputMouse();
  });
  window_.FindPointerOwner();
}

void OverlayInput::OnKeyDown(KeyEvent& event) {
  const std::pair<uint16_t, std::atomic<bool>&> toggles[] = {
      {VK_F2, shows_log_}, {VK_F3, shows_picker_}, {VK_F4, shows_renderer_window_}};
  for (const auto& [key, is_shown] : toggles) {
    if (event.key_code != key) continue;
    Toggle(is_shown);
    event.handled = true;
    return;
  }

  // Only the UI thread may read the clipboard, so it does that for every key that could paste.
  if (takes_keys() && (event.control || event.key_code == VK_INSERT)) {
    // Queued ahead of the key itself, so the text is in place when ImGui acts on the paste.
    Queue([this, text = platform::GetClipboardText()](ImGuiIO&) { pasted_text_ = text; });
  }
  QueueKey(event, true);
  event.handled = takes_keys();
}

// ImGui tracks a modifier apart from the physical key, so a control key sends two events.
void OverlayInput::QueueKey(const KeyEvent& event, bool down) {
  Queue([code = event.key_code, down](ImGuiIO& io) {
    if (const ImGuiKey modifier = zub::ui::ModifierOf(code)) io.AddKeyEvent(modifier, down);
    io.AddKeyEvent(zub::ui::TranslateVirtualKey(code), down);
  });
}

void OverlayInput::OnKeyChar(KeyEvent& event) {
  // A character beyond 16 bits comes as two units, which ImGui joins itself.
  Queue([unit = event.key_code](ImGuiIO& io) { io.AddInputCharacterUTF16(unit); });
  event.handled = takes_keys();
}

bool OverlayInput::LiesAt(POINT place) const {
  return shows_picker_ || (shows_anything() && IsWindowAt(ImVec2(place.x, place.y)));
}

bool OverlayInput::IsWindowAt(ImVec2 place) const {
  const std::lock_guard lock(mutex_);
  return cover_.Includes(place);
}

void OverlayInput::OnMouseMove(MouseEvent& event) {
  Queue([x = event.x, y = event.y](ImGuiIO& io) { io.AddMousePosEvent(x, y); });
}

// The position is queued before the button, so that ImGui sees the press in the right place. The
// scene click also goes through the queue, because scene_click_ belongs to the presenting thread.
void OverlayInput::OnMouseDown(MouseEvent& event) {
  OnMouseMove(event);
  QueueButton(event, true);
  const ImVec2 place(event.x, event.y);
  if (event.button == MouseEvent::Button::kLeft && !IsWindowAt(place)) {
    Queue([this, place](ImGuiIO&) { scene_click_ = place; });
  }
}

// ImGui has the same buttons in the same order.
void OverlayInput::QueueButton(const MouseEvent& event, bool down) {
  if (event.button == MouseEvent::Button::kNone) return;
  // Counts from the left button, which becomes 0.
  const int button = static_cast<int>(event.button) - static_cast<int>(MouseEvent::Button::kLeft);
  Queue([button, down](ImGuiIO& io) { io.AddMouseButtonEvent(button, down); });
}

void OverlayInput::OnMouseWheel(MouseEvent& event) {
  // A scroll_y of 240 is 2 notches, and -60 is half a notch the other way.
  Queue(
      [notches = event.scroll_y / kWheelNotch](ImGuiIO& io) { io.AddMouseWheelEvent(0, notches); });
}

void OverlayInput::OnMouseLeave(MouseEvent&) {
  // ImGui takes this position to mean that there is no mouse.
  Queue([](ImGuiIO& io) { io.AddMousePosEvent(-FLT_MAX, -FLT_MAX); });
}

// The presenting thread

void OverlayInput::Close(std::atomic<bool>& is_shown) {
  is_shown = false;
  window_.app_context()->RunOnUIThread(
      [&window = window_, accept = shows_anything()] { window.AcceptText(accept); });
}

void OverlayInput::ClosePicker() {
  Close(shows_picker_);
  window_.app_context()->RunOnUIThread([] { TakeCursorFromGame(false); });
}

// The events run under the lock, so none of them may call Queue or IsWindowAt, which would lock
// the same mutex again.
void OverlayInput::FeedImGui(ImGuiIO& io) {
  const std::lock_guard lock(mutex_);
  io.DisplaySize = size_;
  for (const Event& event : events_) event(io);
  events_.clear();
}

void OverlayInput::NoteFrame(const ImGuiIO& io) {
  imgui_wants_keys_ = io.WantCaptureKeyboard;
  const std::lock_guard lock(mutex_);
  cover_.NoteFrame();
}

std::optional<ImVec2> OverlayInput::TakeSceneClick() {
  return std::exchange(scene_click_, std::nullopt);
}

// The task owns its text, since it may run after the caller's string is gone.
void OverlayInput::CopyText(std::string text) const {
  window_.app_context()->RunOnUIThread(
      [text = std::move(text)] { platform::SetClipboardText(text); });
}

}  // namespace qx4::d3d9
