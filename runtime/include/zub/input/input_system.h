// The console's controllers.
#pragma once

#include <memory>

#include "zub/system/input_system.h"

namespace zub::input {

// In tool mode no controller is ever connected.
std::unique_ptr<system::IInputSystem> MakeInputSystem(bool tool_mode);

}  // namespace zub::input
