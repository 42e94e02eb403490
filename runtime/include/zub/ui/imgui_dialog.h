// A dialog over the game. It is in its drawer as long as it lives.
#pragma once

#include "zub/ui/imgui_drawer.h"

namespace zub::ui {

class ImGuiDialog {
 public:
  explicit ImGuiDialog(ImGuiDrawer* drawer) : drawer_(drawer) { drawer_->RegisterDialog(this); }
  virtual ~ImGuiDialog() { drawer_->UnregisterDialog(this); }
  ImGuiDialog(const ImGuiDialog&) = delete;
  ImGuiDialog& operator=(const ImGuiDialog&) = delete;

 private:
  ImGuiDrawer* const drawer_;
};

}  // namespace zub::ui
