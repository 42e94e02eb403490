// What the overlay's windows have in common: nothing of them leaves the display, however small.
#pragma once

#include <imgui.h>

#include <string>

namespace qx4::d3d9 {

// ImGui::Begin, with the place and the size that the window has when it is first shown.
bool BeginWindow(const char* title, ImVec2 place, ImVec2 size, bool* is_open = nullptr);

// Gives the last item a tooltip, whose lines are wrapped.
void SetWrappedTooltip(const std::string& text);

}  // namespace qx4::d3d9
