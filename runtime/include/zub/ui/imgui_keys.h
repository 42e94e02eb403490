// Virtual keys and Dear ImGui's.
#pragma once

#include <imgui.h>

#include <cstdint>

namespace zub::ui {

// These two answer ImGuiKey_None and 0 for keys that the other side does not have.
ImGuiKey TranslateVirtualKey(uint16_t code);
uint16_t VirtualKeyOf(ImGuiKey key);

// ImGuiMod_None for a key that is no modifier.
ImGuiKey ModifierOf(uint16_t code);

}  // namespace zub::ui
