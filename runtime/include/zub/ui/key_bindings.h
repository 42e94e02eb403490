// Hot keys of the host, each with a flag that says which key it is, and the names of keys.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "zub/ui/ui_event.h"

namespace zub::ui {

// Makes the binding's flag, without an action yet. Called before the configuration is read, so that
// the user's key is known when RegisterBind adds the action.
void DeclareBind(std::string_view name, std::string_view default_key, std::string_view description);

void RegisterBind(std::string_view name, std::string_view default_key, std::string_view description,
                  std::function<void()> action);
void UnregisterBind(std::string_view name);

// Runs the action of the first binding on the event's key. False when there is none.
bool HandleBindKey(KeyEvent& event);

// Virtual-key codes by name: "F10", "Backtick", "Numpad0". 0 and "" for what has none.
uint16_t KeyCodeFromName(std::string_view name);
std::string KeyNameFromCode(uint16_t code);

}  // namespace zub::ui
