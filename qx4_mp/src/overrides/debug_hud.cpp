// The displays of the game's developers, hidden unless qx4_debug_hud asks for them.

#include "game_layout.h"
#include "instrumentation/drawing.h"
#include "instrumentation/forced_dvars.h"
#include "instrumentation/workaround_flags.h"
#include "override_support.h"

namespace qx4 {
namespace {

using zub::guest::CallGuest;

// The displays read two variables straight from their records, past the filter, so the records get
// the values.
void ForceQx4DebugHudDvarRecords(uint8_t* base) {
  // Each word is the guest address of a pointer to a record, not of the record itself. The loop
  // therefore reads the word first and then stores into the record that it names.
  constexpr struct {
    uint32_t word;
    uint32_t value;
  } kRecords[] = {{game::kDrawFpsDvar, 3}, {game::kDrawFpsLabelsDvar, 1}};
  for (const auto& [word, value] : kRecords) {
    // A word of 0 names no record yet, so that variable is passed over and tried again on the next
    // call.
    if (const uint32_t record = *game::At<zub::be_u32>(base, word)) {
      StoreDvarValue(base, record, value);
    }
  }
}

// With the flag off the display is skipped whole, and the registers stay as the caller left them.
// With it on, the records are written before each call, because the display reads them while it
// runs.
void DrawIfEnabled(RecompiledFunction display, PPCContext& ctx, uint8_t* base) {
  if (!FLAGS(qx4_debug_hud)) return;
  ForceQx4DebugHudDvarRecords(base);
  CallGuest(display, ctx, base);
}

bool ShowsStatBars() { return FLAGS(qx4_debug_hud) && FLAGS(qx4_debug_hud_stat_bars); }

}  // namespace

QX4_HOOK(zub_CG_DrawFPS, zub_CG_DrawFPS_YAMHPBUScreenPlacement_M_Z) {
  DrawIfEnabled(body, ctx, base);
}

// Unlike the gates further down, this one runs its body in both cases. The flag decides only
// whether the records are forced first.
QX4_HOOK(DebugHudGateHook_82131068, zub_82131068) {
  if (FLAGS(qx4_debug_hud)) ForceQx4DebugHudDvarRecords(base);
  CallGuest(body, ctx, base);
}

// Draws the full-screen overlays in place of its own body, which is not called. The name without
// __imp__ leads to the override below, so the flag is tested and the records are written a second
// time there, with the same values.
ZUB_GUEST_OVERRIDE(zub_CG_DrawDebugOverlays) {
  static Once once;
  // The probe comes before the flag is tested, so a first call is noted even while the HUD is
  // hidden.
  LogQx4DebugHudProbeOnce(once, "CG_DrawDebugOverlays");
  DrawIfEnabled(zub_CG_DrawFullScreenDebugOverlays, ctx, base);
}

ZUB_GUEST_OVERRIDE(zub_CG_DrawFullScreenDebugOverlays) {
  static Once once;
  LogQx4DebugHudProbeOnce(once, "CG_DrawFullScreenDebugOverlays");
  // The __imp__ name is the guest's own body. The plain name would lead back into this override
  // and recurse without end.
  DrawIfEnabled(__imp__zub_CG_DrawFullScreenDebugOverlays, ctx, base);
}

ZUB_GUEST_OVERRIDE(zub_CG_DrawUpperRightDebugInfo) {
  DrawIfEnabled(__imp__zub_CG_DrawUpperRightDebugInfo, ctx, base);
}

// Draws with the flag on or off, since this is not a debug display. The override is here only for
// the probe.
ZUB_GUEST_OVERRIDE(zub_CG_Draw2D) {
  static Once once;
  LogQx4DebugHudProbeOnce(once, "CG_Draw2D");
  CallGuest(__imp__zub_CG_Draw2D, ctx, base);
}

// These gates run or skip their bodies by the flag alone and leave the dvar records untouched.
// After a skip, r3 still holds what the caller put there.
QX4_HOOK(DebugHudGateHook_82130E38, zub_82130E38) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82131EF0, zub_82131EF0) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82132118, zub_82132118) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82132120, zub_82132120) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82132D08, zub_82132D08) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82133560, zub_82133560) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82135078, zub_82135078) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82137550, zub_82137550) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82137580, zub_82137580) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82138498, zub_82138498) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82192DC8, zub_82192DC8) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_82192F60, zub_82192F60) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
QX4_HOOK(DebugHudGateHook_8234F278, zub_8234F278) { RunIf(FLAGS(qx4_debug_hud), body, ctx, base); }
// The stat bars have a stricter gate: both flags have to be on.
QX4_HOOK(DebugHudStatBarsGateHook_82130580, zub_82130580) {
  RunIf(ShowsStatBars(), body, ctx, base);
}
QX4_HOOK(DebugHudStatBarsGateHook_82132358, zub_82132358) {
  RunIf(ShowsStatBars(), body, ctx, base);
}
QX4_HOOK(DebugHudStatBarsGateHook_822EB290, zub_822EB290) {
  RunIf(ShowsStatBars(), body, ctx, base);
}

}  // namespace qx4
