// The host's graphics device, as the application sees it.
#pragma once

#include <memory>

#include "zub/ui/immediate_drawer.h"

namespace zub::ui {

class GraphicsProvider {
 public:
  virtual ~GraphicsProvider() = default;

  // Null on failure.
  virtual std::unique_ptr<ImmediateDrawer> MakeImmediateDrawer() = 0;
};

}  // namespace zub::ui
