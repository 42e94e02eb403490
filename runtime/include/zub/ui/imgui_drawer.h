// The main window's Dear ImGui context and the dialogs in it.
//
// It listens to the window and draws for the presenter only while it has a dialog, so it costs
// nothing otherwise. All of it belongs to the UI thread, except wants_input.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "zub/ui/ui_drawer.h"

struct ImDrawCmd;
struct ImDrawData;
struct ImDrawList;
struct ImFontAtlas;
struct ImGuiContext;
struct ImGuiIO;

namespace zub::ui {

class ImGuiDialog;
class ImGuiInput;
class ImmediateDrawer;
class ImmediateTexture;
class Window;

class ImGuiDrawer final : private UIDrawer {
 public:
  // The z-order counts among the window's input listeners and among the presenter's drawers.
  ImGuiDrawer(Window* window, uint64_t z_order, const std::function<void(ImFontAtlas*)>& font_hook);
  // Dialogs with an owner have to be deleted before the drawer. It deletes those that are left,
  // which own themselves.
  ~ImGuiDrawer();
  ImGuiDrawer(const ImGuiDrawer&) = delete;
  ImGuiDrawer& operator=(const ImGuiDrawer&) = delete;

  void AttachPresenter(Presenter* presenter);
  void AttachImmediateDrawer(ImmediateDrawer* immediate_drawer);

  void RegisterDialog(ImGuiDialog* dialog);
  void UnregisterDialog(ImGuiDialog* dialog);

  // The hook is called when the first dialog that needs the pointer is there, and when the last one
  // has gone.
  void SetPointerHook(std::function<void(bool is_needed)> hook) { pointer_hook_ = std::move(hook); }

  // Makes the drawer's context the current one.
  ImGuiIO& AcquireIo();

  // Whether a dialog has the pointer, or the keys. Any thread.
  bool wants_input() const;

 private:
  void PaintUI(UIDrawContext& context) override;

  bool is_active() const { return !dialogs_.empty() || next_dialog_; }
  void CreateFontTexture();
  void BeginFrame();
  void KeepDialogsInSight();
  void DrawDialogs();
  void SubmitDrawData(const ImDrawData& data, UIDrawContext& context);
  void SubmitBatch(const ImDrawList& list, std::span<const ImDrawCmd> commands);
  void AskForPointer();
  void ForgetHeldKeys();
  void DetachWhenEmpty();

  Window* const window_;
  const uint64_t z_order_;
  ImGuiContext* const context_;
  const std::unique_ptr<ImGuiInput> input_;
  Presenter* presenter_ = nullptr;
  ImmediateDrawer* immediate_drawer_ = nullptr;
  std::unique_ptr<ImmediateTexture> font_texture_;  // null without an immediate drawer
  std::vector<ImGuiDialog*> dialogs_;
  std::optional<size_t> next_dialog_;  // while the dialogs are drawn
  uint64_t last_frame_ticks_;
  std::atomic<bool> has_keys_{false};
  std::function<void(bool)> pointer_hook_;
  bool pointer_is_needed_ = false;
};

}  // namespace zub::ui
