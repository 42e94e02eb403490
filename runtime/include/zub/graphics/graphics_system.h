// The console's GPU.
#pragma once

#include <memory>

#include "zub/system/graphics_system.h"

namespace zub::graphics {

std::unique_ptr<system::IGraphicsSystem> MakeGraphicsSystem();

}  // namespace zub::graphics
