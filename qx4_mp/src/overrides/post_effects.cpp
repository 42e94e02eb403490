// The functions of effects that a workaround flag switches off. The effects' variables are forced
// in dvar_filter.cpp.

#include "instrumentation/workaround_flags.h"
#include "override_support.h"

namespace qx4 {
namespace {

// Replaces a function that has a result: it is 0 where the function does not run.
void RunOrAnswerZero(bool runs, RecompiledFunction body, PPCContext& ctx, uint8_t* base) {
  if (!runs) ctx.r3.u64 = 0;
  RunIf(runs, body, ctx, base);
}

}  // namespace

QX4_HOOK(CamoDvarSkipHook_82514D38, zub_82514D38) {
  RunIf(!FLAGS(qx4_force_gp_rdvar_camo_off), body, ctx, base);
}

QX4_HOOK(GlowPassSkipHook_8252A3A0, zub_8252A3A0) {
  RunIf(!FLAGS(qx4_force_glow_off), body, ctx, base);
}

QX4_HOOK(GlowPassSkipHook_82539D28, zub_82539D28) {
  RunIf(!FLAGS(qx4_force_glow_off), body, ctx, base);
}

QX4_HOOK(GlowPassSkipHook_8252A200, zub_8252A200) {
  RunOrAnswerZero(!FLAGS(qx4_force_glow_off), body, ctx, base);
}

QX4_HOOK(DofPassSkipHook_8252A268, zub_8252A268) {
  RunOrAnswerZero(!FLAGS(qx4_force_dof_off), body, ctx, base);
}

QX4_HOOK(DistortionPassSkipHook_8252A2D8, zub_8252A2D8) {
  RunOrAnswerZero(!FLAGS(qx4_force_distortion_off), body, ctx, base);
}

QX4_HOOK(BlurPassSkipHook_8252A350, zub_8252A350) {
  RunOrAnswerZero(!FLAGS(qx4_force_blur_off), body, ctx, base);
}

QX4_HOOK(BlurPassSkipHook_8252A380, zub_8252A380) {
  RunOrAnswerZero(!FLAGS(qx4_force_blur_off), body, ctx, base);
}

}  // namespace qx4
