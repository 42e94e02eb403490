/*
 * Each drawer owns an ImGui context and keeps a list of borrowed dialogs in the order of their
 * registration. ImGui works on whichever context is current, so AcquireIo selects the drawer's own
 * before it returns the I/O state.
 */
#include "zub/ui/imgui_drawer.h"

#include <imgui.h>

#include <algorithm>
#include <utility>

namespace zub::ui {

ImGuiDrawer::ImGuiDrawer(Window* window, uint64_t z_order,
                         std::function<void(ImFontAtlas*)> font_hook)
    : window_(window), z_order_(z_order), context_(ImGui::CreateContext()) {
  ImGuiIO& io = AcquireIo();
  // Without a file name, ImGui neither loads nor saves its window settings.
  io.IniFilename = nullptr;
  if (font_hook) font_hook(io.Fonts);
}

ImGuiDrawer::~ImGuiDrawer() { ImGui::DestroyContext(context_); }

void ImGuiDrawer::RegisterDialog(ImGuiDialog* dialog) { dialogs_.push_back(dialog); }

void ImGuiDrawer::UnregisterDialog(ImGuiDialog* dialog) { std::erase(dialogs_, dialog); }

ImGuiIO& ImGuiDrawer::AcquireIo() {
  ImGui::SetCurrentContext(context_);
  return ImGui::GetIO();
}

}  // namespace zub::ui
