/*
 * Defines the switches that the header declares, each with a default, a group and a help text.
 * Three start switched on: those for the developer dvars, for gp_rdvar_camo_enabled and for the
 * glow filter. The others start off, so the game's own look stays until a user asks for a change.
 * Nothing acts here: a switch counts only where an override or the dvar filter reads it.
 */
#include "instrumentation/workaround_flags.h"

ZUB_FLAG_BOOL(qx4_debug_hud, false, "QX4",
              "Show QX4 built-in debug HUD, text, and performance overlays");
// Needs qx4_debug_hud as well. On its own it shows nothing, since the hooks of the bars test both
// flags.
ZUB_FLAG_BOOL(qx4_debug_hud_stat_bars, false, "QX4",
              "Show QX4 stat monitor warning bars and icons when debug HUD is enabled");
ZUB_FLAG_BOOL(qx4_force_developer_dvar_off, true, "QX4",
              "Force QX4 developer dvars to 0 unless qx4_debug_hud is enabled");
ZUB_FLAG_BOOL(qx4_force_gp_rdvar_camo_off, true, "QX4",
              "Force QX4 gp_rdvar_camo_enabled to 0 to suppress MP top-left flicker");
ZUB_FLAG_BOOL(qx4_force_screen_filter_quads_off, false, "QX4",
              "Force QX4 r_screenFilterQuads to 0 to avoid 1080p screen-filter strip artifacts");
ZUB_FLAG_BOOL(qx4_force_resample_scene_off, false, "QX4",
              "Force QX4 r_resampleScene to 0 for true internal-resolution rendering");
ZUB_FLAG_BOOL(qx4_force_glow_off, false, "QX4",
              "Force QX4 glow and bloom vision-set dvars/effects to 0");
ZUB_FLAG_BOOL(qx4_force_film_off, false, "QX4", "Force QX4 film vision-set dvars to 0");
ZUB_FLAG_BOOL(qx4_force_color_curve_off, false, "QX4",
              "Force QX4 color curve vision-set dvars to 0");
ZUB_FLAG_BOOL(qx4_force_color_lut_off, false, "QX4", "Force QX4 color LUT vision-set dvars to 0");
ZUB_FLAG_BOOL(qx4_force_dof_off, false, "QX4", "Force QX4 depth-of-field dvars/effects to 0");
ZUB_FLAG_BOOL(qx4_force_distortion_off, false, "QX4", "Force QX4 distortion dvars/effects to 0");
ZUB_FLAG_BOOL(qx4_force_blur_off, false, "QX4", "Force QX4 blur and radial blur effects to 0");
ZUB_FLAG_BOOL(qx4_glow_filter_force_fullscreen, true, "QX4",
              "Force QX4 glow filter/composite passes through fullscreen filtering to avoid 1080p "
              "viewport artifacts");
