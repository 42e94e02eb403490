/*
 * Remembers after each frame which areas the ImGui windows take up, so that Includes can tell
 * between frames whether a place belongs to them.
 */
#include "zub/ui/imgui_cover.h"

#include <imgui_internal.h>

#include <algorithm>

namespace zub::ui {

void ImGuiCover::NoteFrame() {
  const ImGuiContext& context = *ImGui::GetCurrentContext();
  // A click beside a popup closes it, or nothing when it is modal.
  is_everywhere_ = !context.OpenPopupStack.empty();
  areas_.clear();
  for (const ImGuiWindow* window : context.Windows) {
    if (!window->Active || window->Hidden || window->Flags & ImGuiWindowFlags_NoMouseInputs) {
      continue;
    }
    ImRect area = window->OuterRectClipped;
    constexpr int kFixedSize = ImGuiWindowFlags_NoResize | ImGuiWindowFlags_AlwaysAutoResize;
    // A border that can be dragged also reacts a little outside the window.
    if (!(window->Flags & kFixedSize)) area.Expand(context.WindowsBorderHoverPadding);
    areas_.push_back(area.ToVec4());
  }
}

bool ImGuiCover::Includes(ImVec2 place) const {
  return is_everywhere_ || std::ranges::any_of(areas_, [&](const ImVec4& area) {
           // The right and bottom edges are outside: an area from 10 to 20 includes 10 but not 20.
           return place.x >= area.x && place.x < area.z && place.y >= area.y && place.y < area.w;
         });
}

}  // namespace zub::ui
