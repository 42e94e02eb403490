/*
 * Decides whether debug markers go into GPU command streams: the flag turns them on, and without
 * it a successful connection to RenderDoc does.
 */
#include "zub/core/log.h"
#include "zub/graphics/flags.h"
#include "zub/ui/renderdoc_api.h"

ZUB_FLAG_BOOL(gpu_debug_markers, false, "GPU",
              "Insert debug markers into GPU command streams for tools like PIX and RenderDoc. "
              "Automatically enabled when RenderDoc is detected.")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::graphics {

bool IsGpuDebugMarkersEnabled() {
  // Runs on the first call, whose answer every later call gets.
  static const bool enabled = [] {
    if (FLAGS(gpu_debug_markers)) {
      ZUB_INFO(Core, "GPU debug markers enabled via CVar");
      return true;
    }
    if (!ui::RenderDocAPI::CreateIfConnected()) return false;
    ZUB_INFO(Core, "GPU debug markers auto-enabled (RenderDoc detected)");
    return true;
  }();
  return enabled;
}

}  // namespace zub::graphics
