// The main window's Dear ImGui context and the dialogs in it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <vector>

struct ImFontAtlas;
struct ImGuiContext;
struct ImGuiIO;

namespace zub::ui {

class ImGuiDialog;
class ImmediateDrawer;
class Presenter;
class Window;

class ImGuiDrawer {
 public:
  ImGuiDrawer(Window* window, uint64_t z_order, std::function<void(ImFontAtlas*)> font_hook);
  ~ImGuiDrawer();
  ImGuiDrawer(const ImGuiDrawer&) = delete;
  ImGuiDrawer& operator=(const ImGuiDrawer&) = delete;

  void AttachPresenter(Presenter* presenter) { presenter_ = presenter; }
  void AttachImmediateDrawer(ImmediateDrawer* drawer) { immediate_drawer_ = drawer; }

  void RegisterDialog(ImGuiDialog* dialog);
  void UnregisterDialog(ImGuiDialog* dialog);

  // Makes the drawer's context the current one.
  ImGuiIO& AcquireIo();

  // Whether the mouse belonged to a dialog in the last frame. Any thread.
  bool wants_mouse() const { return wants_mouse_; }

 private:
  Window* const window_;
  const uint64_t z_order_;
  ImGuiContext* const context_;
  Presenter* presenter_ = nullptr;
  ImmediateDrawer* immediate_drawer_ = nullptr;
  std::vector<ImGuiDialog*> dialogs_;
  std::atomic<bool> wants_mouse_{false};
};

}  // namespace zub::ui
