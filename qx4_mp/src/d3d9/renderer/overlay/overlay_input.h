// The window's side of the overlay: which of its windows are open, and the input that is theirs.
//
// Events arrive on the UI thread, ahead of the game, but ImGui lives on the thread that presents.
// So they wait in a queue. Whether ImGui wanted the keys in its last frame decides whether the game
// gets them too; it always hears of keys that go up, or they would stick.
#pragma once

#include <imgui.h>

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "zub/ui/imgui_cover.h"
#include "zub/ui/window.h"

namespace qx4::d3d9 {

class OverlayInput final : private zub::ui::WindowInputListener, private zub::ui::WindowListener {
 public:
  // Made and destroyed on the UI thread.
  explicit OverlayInput(zub::ui::Window& window);
  ~OverlayInput() override;

  bool shows_renderer_window() const { return shows_renderer_window_; }
  bool shows_picker() const { return shows_picker_; }
  bool shows_log() const { return shows_log_; }
  bool shows_anything() const { return shows_renderer_window_ || shows_picker_ || shows_log_; }

  // The presenting thread calls what follows.
  void ClosePicker();
  void CloseLog() { Close(shows_log_); }
  void FeedImGui(ImGuiIO& io);
  void NoteFrame(const ImGuiIO& io);
  // A click beside the overlay's windows, which is meant for the picker.
  std::optional<ImVec2> TakeSceneClick();
  const char* pasted_text() const { return pasted_text_.c_str(); }
  void CopyText(std::string text) const;

 private:
  using Event = std::function<void(ImGuiIO&)>;

  void OnKeyDown(zub::ui::KeyEvent& event) override;
  void OnKeyUp(zub::ui::KeyEvent& event) override { QueueKey(event, false); }
  void OnKeyChar(zub::ui::KeyEvent& event) override;
  bool TakesKeys() const override { return takes_keys(); }
  void OnMouseDown(zub::ui::MouseEvent& event) override;
  void OnMouseUp(zub::ui::MouseEvent& event) override { QueueButton(event, false); }
  void OnMouseMove(zub::ui::MouseEvent& event) override;
  void OnMouseWheel(zub::ui::MouseEvent& event) override;
  void OnMouseLeave(zub::ui::MouseEvent& event) override;
  // While the picker is open, the pointer is the overlay's everywhere in the scene.
  bool LiesAt(POINT place) const override;
  void OnResized(zub::ui::UISetupEvent&) override { NoteSize(); }

  void Toggle(std::atomic<bool>& is_shown);
  void Close(std::atomic<bool>& is_shown);
  void NoteSize();
  bool IsWindowAt(ImVec2 place) const;
  bool takes_keys() const { return shows_anything() && imgui_wants_keys_; }
  void Queue(Event event);
  void QueueKey(const zub::ui::KeyEvent& event, bool down);
  void QueueButton(const zub::ui::MouseEvent& event, bool down);

  zub::ui::Window& window_;
  std::atomic<bool> shows_renderer_window_ = false;
  std::atomic<bool> shows_picker_ = false;
  std::atomic<bool> shows_log_ = false;
  std::atomic<bool> imgui_wants_keys_ = false;

  mutable std::mutex mutex_;
  zub::ui::ImGuiCover cover_;
  std::vector<Event> events_;
  ImVec2 size_;

  // These belong to the presenting thread.
  std::optional<ImVec2> scene_click_;
  std::string pasted_text_;
};

}  // namespace qx4::d3d9
