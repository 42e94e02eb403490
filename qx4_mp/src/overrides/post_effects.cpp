// The functions of effects that a workaround flag switches off. Their variables are the filter's.

#include "instrumentation/workaround_flags.h"
#include "override_support.h"

#define SKIP(name, symbol, flag)                              \
  QX4_HOOK(name, symbol) {                                    \
    if (!FLAGS(flag)) zub::guest::CallGuest(body, ctx, base); \
  }
#define ANSWER_ZERO(name, symbol, flag)       \
  QX4_HOOK(name, symbol) {                    \
    if (FLAGS(flag)) {                        \
      ctx.r3.u64 = 0;                         \
    } else {                                  \
      zub::guest::CallGuest(body, ctx, base); \
    }                                         \
  }

SKIP(CamoDvarSkipHook_82514D38, zub_82514D38, qx4_force_gp_rdvar_camo_off)
SKIP(GlowPassSkipHook_8252A3A0, zub_8252A3A0, qx4_force_glow_off)
SKIP(GlowPassSkipHook_82539D28, zub_82539D28, qx4_force_glow_off)
ANSWER_ZERO(GlowPassSkipHook_8252A200, zub_8252A200, qx4_force_glow_off)
ANSWER_ZERO(DofPassSkipHook_8252A268, zub_8252A268, qx4_force_dof_off)
ANSWER_ZERO(DistortionPassSkipHook_8252A2D8, zub_8252A2D8, qx4_force_distortion_off)
ANSWER_ZERO(BlurPassSkipHook_8252A350, zub_8252A350, qx4_force_blur_off)
ANSWER_ZERO(BlurPassSkipHook_8252A380, zub_8252A380, qx4_force_blur_off)
