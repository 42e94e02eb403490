// Switches for what the game draws and computes. The overrides read them at every call.
#pragma once

#include "zub/core/flags.h"

ZUB_DECLARE_BOOL(qx4_debug_hud);
ZUB_DECLARE_BOOL(qx4_debug_hud_stat_bars);
ZUB_DECLARE_BOOL(qx4_force_developer_dvar_off);
ZUB_DECLARE_BOOL(qx4_force_gp_rdvar_camo_off);
ZUB_DECLARE_BOOL(qx4_force_screen_filter_quads_off);
ZUB_DECLARE_BOOL(qx4_force_resample_scene_off);
ZUB_DECLARE_BOOL(qx4_force_glow_off);
ZUB_DECLARE_BOOL(qx4_force_film_off);
ZUB_DECLARE_BOOL(qx4_force_color_curve_off);
ZUB_DECLARE_BOOL(qx4_force_color_lut_off);
ZUB_DECLARE_BOOL(qx4_force_dof_off);
ZUB_DECLARE_BOOL(qx4_force_distortion_off);
ZUB_DECLARE_BOOL(qx4_force_blur_off);
ZUB_DECLARE_BOOL(qx4_glow_filter_force_fullscreen);
