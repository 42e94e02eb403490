// How the overlays look.
#pragma once

#include <imgui.h>

namespace zub::ui {

void AddOverlayFonts(ImFontAtlas& atlas);
void SetOverlayStyle(ImGuiStyle& style);

}  // namespace zub::ui
