// A message that the user has to see before the program goes on, or ends.
#pragma once

#include <string>

#include "platform/window.h"

namespace zub::ui {

using MessageBoxKind = platform::MessageBoxKind;

inline void ShowSimpleMessageBox(MessageBoxKind kind, const std::string& text) {
  platform::ShowMessageBox(kind, "Quorvyn", text);
}

}  // namespace zub::ui
