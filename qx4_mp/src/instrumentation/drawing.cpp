// Checks inside the debug displays and the glow.

#include "instrumentation/drawing.h"

#include "instrumentation/instrumentation.h"
#include "zub/core/log.h"

namespace qx4 {

// Decides at a function's entry whether its body runs. The two debug displays return at once
// unless qx4_debug_hud is set, and the glow pass returns while qx4_force_glow_off is set. Each
// probe passes its own static Once, so one display's log line does not use up another's.
void LogQx4DebugHudProbeOnce(Once& once, const char* name) {
  const platform::HostScope host;
  if (once.Take()) {
    ZUB_INFO(Core, "QX4 debug HUD probe: {} reached enabled={}", name, FLAGS(qx4_debug_hud));
  }
}

Entry GateDrawFps(PPCContext&, uint8_t*) {
  static Once once;
  LogQx4DebugHudProbeOnce(once, "CG_DrawFPS");
  return FLAGS(qx4_debug_hud) ? Entry::kGoOn : Entry::kReturn;
}

Entry GateUpperRightDebugInfo(PPCContext&, uint8_t*) {
  static Once once;
  LogQx4DebugHudProbeOnce(once, "CG_DrawUpperRightDebugInfo");
  return FLAGS(qx4_debug_hud) ? Entry::kGoOn : Entry::kReturn;
}

Entry ProbeDrawActive(PPCContext&, uint8_t*) {
  static Once once;
  LogQx4DebugHudProbeOnce(once, "CG_DrawActive");
  return Entry::kGoOn;
}

Entry GateGlowPass(PPCContext&, uint8_t*) {
  return FLAGS(qx4_force_glow_off) ? Entry::kReturn : Entry::kGoOn;
}

}  // namespace qx4
