// Mouse look, the window's size, the life cycle, and the gates of displays and effects.

#include "scripted_game.h"
#include "zub/title/input_bridge.h"

namespace qx4::test {
namespace {

namespace mnk = zub::input::mnk;
using testing::ElementsAre;
using Engine = ScriptedGame;

TEST_F(Engine, MouseMotionIsFedOnce) {
  // Two adjacent floats of four bytes, so x + 4 is where the vertical part goes.
  const auto motion = New<zub::be_f32>(2);
  const uint32_t x = motion.guest_address();
  Set("mnk_native_mouse_sensitivity", "0.5");
  // The symbol comes twice to show that a second round starts from zero, then the body, which must
  // act alike.
  for (const RecompiledFunction function :
       {CL_GetMouseMovement.symbol, CL_GetMouseMovement.symbol, CL_GetMouseMovement.body}) {
    *motion = 0;
    mnk::AccumulateNativeMouseLookDelta(25, -6);
    // Without a place for the second part the call is left to the body, and the motion waits: the
    // next call still gets all of it, 25 * 0.5 = 12.5 and -6 * 0.5 = -3.
    EXPECT_EQ(Run(function, {7, x, 0}), kBodyResult);
    EXPECT_EQ(Run(function, {7, x, x + 4}), 7u);
    EXPECT_THAT(std::span(motion.get(), 2), ElementsAre(12.5f, -3.0f));
    // The motion is used up now, so the body answers again.
    EXPECT_EQ(Run(function, {7, x, x + 4}), kBodyResult);
  }
  EXPECT_THAT(log.Take(),
              ElementsAre("QX4 MP: native mouse-look hook is feeding CL_GetMouseMovement"));
}

TEST_F(Engine, KeyCatchersOfTheFirstClientAreMirrored) {
  // Each step builds on the last: 0x01, then 0x11, which client 1 does not touch.
  // Key_RemoveCatcher takes the bits to keep: -17 has all bits but 0x10, which leaves 0x01.
  const struct {
    GameFunction function;
    uint32_t client;
    int64_t argument;
    uint32_t mask;
  } steps[] = {{Key_SetCatcher, 0, 0x01, 0x01},
               {Key_AddCatcher, 0, 0x10, 0x11},
               {Key_SetCatcher, 1, 0, 0x11},
               {Key_RemoveCatcher, 0, -17, 0x01},
               {Key_SetCatcher, 0, 0, 0}};
  for (const auto& step : steps) {
    EXPECT_EQ(Run(step.function, {step.client, static_cast<uint64_t>(step.argument)}), kBodyResult);
    uint32_t mask;
    ASSERT_TRUE(mnk::GetKeyCatchers(&mask, nullptr));
    EXPECT_EQ(mask, step.mask);
  }
}

TEST_F(Engine, TheWindowHasTheChosenSize) {
  const auto window = New<game::WindowParameters>();
  // Sets a size, has the window filled in and puts the outcome into one line. "scaled -1" means
  // that Dvar_SetFromBool was not reached.
  const auto choose = [&](uint32_t width, uint32_t height) {
    Set("qx4_internal_resolution_width", std::to_string(width));
    Set("qx4_internal_resolution_height", std::to_string(height));
    EXPECT_EQ(Run(R_SetWndParms, {window.guest_address()}), window.guest_address());
    const PPCContext* const dvar = Reached(Dvar_SetFromBool);
    return fmt::format("{}x{} in {}x{}, scaled {}", window->scene_width.value(),
                       window->scene_height.value(), window->render_width.value(),
                       window->render_height.value(), dvar ? dvar->r4.s32 : -1);
  };
  // No dvar address has been stored at 0x84176418 yet, so there is nothing to set.
  EXPECT_EQ(choose(2560, 1440), "1024x600 in 1280x720, scaled -1");
  EXPECT_TRUE(window->is_widescreen && window->is_high_definition);
  EXPECT_EQ(window->refresh_rate, 60.0f);
  EXPECT_EQ(window->sample_count, 2u);
  *game::At<zub::be_u32>(base, 0x84176418) = New<game::Dvar>().guest_address();
  // Now the dvar is there. In these cases it gets 0 when the render size is 1280x720 and 1 when it
  // is larger.
  EXPECT_EQ(choose(1920, 1080), "1024x600 in 1920x1080, scaled 1");
  EXPECT_EQ(choose(3840, 1440), "1024x600 in 1280x720, scaled 0");
  EXPECT_EQ(choose(2560, 1600), "1024x600 in 2560x1600, scaled 1");
  EXPECT_THAT(log.Take(), ElementsAre("QX4 MP: overriding R_SetWndParms internal resolution to "
                                      "1280x720 guest for 2560x1440 output"));
  Set("qx4_internal_resolution_patch", "false");
  EXPECT_EQ(Run(R_SetWndParms, {window.guest_address()}), kBodyResult);
}

TEST_F(Engine, TheWindowFitsADisplayOfStandardDefinition) {
  // Here the render size follows the video mode, and the scene is 896x576 instead of the 1024x600
  // of the test above.
  Set("video_mode_width", "640");
  Set("video_mode_height", "480");
  const auto window = New<game::WindowParameters>();
  Run(R_SetWndParms, {window.guest_address()});
  EXPECT_EQ(window->scene_width, 896u);
  EXPECT_EQ(window->scene_height, 576u);
  EXPECT_EQ(window->render_width, 640u);
  EXPECT_EQ(window->render_height, 480u);
}

TEST_F(Engine, TheLifeCycleIsNotedAndDeadServicesAreSkipped) {
  Set("discord_presence_enabled", "false");
  for (const GameFunction& function :
       {CL_ShutdownCGame, CL_Disconnect, CL_DisconnectLocalClient, R_UnloadWorld}) {
    EXPECT_EQ(Run(function), kBodyResult);
    EXPECT_EQ(log.Count(fmt::format("Presence returned to menus ({})", function.name)), 1u);
  }
  // Empties the log, so that the check below sees only what comes after.
  log.Take();
  EXPECT_EQ(Run(Com_Quit_f), kBodyResult);
  // A skipped function leaves its first argument as the result, hence 7. No line in the log names
  // BB_Reconnect.
  for (const GameFunction& function : {BB_Reconnect, BB_Connect, Live_ThrowError}) {
    EXPECT_EQ(Run(function, {7}), 7u);
  }
  EXPECT_THAT(log.Take(),
              ElementsAre("[QX4/MP demo] Com_Quit_f called",
                          "QX4 MP: BB_Connect skipped; blackbox telemetry server is unavailable",
                          "[QX4/MP demo] Live_ThrowError skipped value=7 <null>"));
}

TEST_F(Engine, TheFirst32ZonesAreLogged) {
  const auto zones = New<game::ZoneInfo>(40);
  // The second zone alone is filled in; the first shows that a null name is logged as such and
  // does not end the list.
  zones.get()[1] = {Text("common"), 0x1A, 2};
  Run(DB_LoadXZone, {zones.guest_address(), 40});
  EXPECT_EQ(Reached(DB_LoadXZone)->r4.u32, 40u);
  const std::vector<std::string> lines = log.Take();
  // One line for the call and two for each of the first 32 zones make 65, while the body still
  // gets the count of 40.
  ASSERT_EQ(lines.size(), 1 + 2 * 32u);
  EXPECT_THAT(std::span(lines.data(), 5),
              ElementsAre("[QX4/MP demo] DB_LoadXZone infos=83000000 count=40",
                          "[QX4/MP demo] DB_LoadXZone zone value=0 <null>",
                          "[QX4/MP demo] DB_LoadXZone flags index=0 alloc=00000000 free=00000000",
                          "[QX4/MP demo] DB_LoadXZone zone value=1 common",
                          "[QX4/MP demo] DB_LoadXZone flags index=1 alloc=0000001A free=00000002"));
}

TEST_F(Engine, DebugDisplaysFollowTheirFlags) {
  // Bit 0 switches the HUD and bit 1 the bars, so the four rounds cover each combination.
  for (const int flags : {0, 1, 2, 3}) {
    const bool has_hud = flags & 1;
    Set("qx4_debug_hud", fmt::to_string(has_hud));
    Set("qx4_debug_hud_stat_bars", fmt::to_string(flags >= 2));
    for (const GameFunction& display :
         {CG_DrawFPS, CG_DrawUpperRightDebugInfo, CG_DrawFullScreenDebugOverlays, CG_DrawViewAngles,
          CG_DrawFrameNumber, CG_DrawScriptUsage, CG_DrawDrawCount, CG_DrawSceneSize,
          CG_DrawDisplaySize, CG_DrawSunVisibility, CG_DrawVerticalBlanks, CG_DrawFence,
          CG_DrawMapName, CL_DrawKeyCatchers, CL_DrawPlayerCount, UI_DrawMenuCursor}) {
      EXPECT_EQ(Run(display, {7}), has_hud ? kBodyResult : 7) << display.name;
    }
    for (const GameFunction& checked : {CG_DrawFPS, CG_DrawUpperRightDebugInfo}) {
      EXPECT_EQ(Run(checked.body, {7}), has_hud ? kBodyResult : 7) << checked.name;
    }
    // Bars need both flags, which is the case in the last round only.
    for (const GameFunction& bar : {CG_DrawFrameTimeBar, CG_DrawDrawCountBar, CG_DrawSunBar}) {
      EXPECT_EQ(Run(bar, {7}), flags == 3 ? kBodyResult : 7) << bar.name;
    }
    for (const GameFunction& always : {CG_DrawViewPosition, CG_Draw2D, CG_DrawActive}) {
      EXPECT_EQ(Run(always), kBodyResult) << always.name;
    }
    // This body is replaced whether the HUD is on or off; the override goes on to the full-screen
    // overlays only when it is on.
    Run(CG_DrawDebugOverlays);
    EXPECT_FALSE(Reached(CG_DrawDebugOverlays));
    EXPECT_EQ(Reached(CG_DrawFullScreenDebugOverlays) != nullptr, has_hud);
  }
  // Far more than six calls have been skipped, so the note is not repeated for each of them.
  EXPECT_EQ(log.Count(" reached enabled=false"), 6u);
  EXPECT_EQ(log.Take().size(), 6u);
}

TEST_F(Engine, DebugDisplaysSwitchTheirVariablesOn) {
  const auto fps = New<game::Dvar>();
  const auto labels = New<game::Dvar>();
  // A forced value is written in the record's type, so this one needs kInt to end up holding 3.
  fps->type = game::Dvar::kInt;
  *game::At<zub::be_u32>(base, 0x8264B540) = labels.guest_address();
  Run(CG_DrawViewPosition);
  EXPECT_EQ(labels->enabled, 0);
  Set("qx4_debug_hud", "true");
  Run(CG_DrawViewPosition);
  EXPECT_EQ(labels->enabled, 1);
  *game::At<zub::be_u32>(base, 0x82639ED8) = fps.guest_address();
  Run(CG_DrawFPS);
  EXPECT_EQ(fps->integer, 3u);
}

TEST_F(Engine, EffectsFollowTheirFlags) {
  // The R_Using functions are questions, and a forced answer is 0. The others are merely skipped,
  // which leaves the argument 7 in place. One flag may gate several functions, as those of glow
  // and blur do.
  const struct {
    GameFunction function;
    const char* flag;
    uint64_t skipped_result;
  } cases[] = {{R_ApplyCamouflage, "qx4_force_gp_rdvar_camo_off", 7},
               {R_UsingGlow, "qx4_force_glow_off", 0},
               {RB_PrepareGlow, "qx4_force_glow_off", 7},
               {RB_MakeGlowImage, "qx4_force_glow_off", 7},
               {RB_ExtractGlow, "qx4_force_glow_off", 7},
               {RB_ApplyGlow, "qx4_force_glow_off", 7},
               {R_UsingDepthOfField, "qx4_force_dof_off", 0},
               {R_UsingDistortion, "qx4_force_distortion_off", 0},
               {R_UsingBlur, "qx4_force_blur_off", 0},
               {R_UsingRadialBlur, "qx4_force_blur_off", 0}};
  for (const auto& [function, flag, skipped_result] : cases) {
    Set(flag, "true");
    EXPECT_EQ(Run(function, {7}), skipped_result) << function.name;
    // Turning the flag back off must bring the body back at once, so its value may not be kept
    // from the call before.
    Set(flag, "false");
    EXPECT_EQ(Run(function, {7}), kBodyResult) << function.name;
  }
}

}  // namespace
}  // namespace qx4::test
