/*
 * Calls the game's dvar functions while debug and force flags are switched, and checks who
 * answers. Run hands over register values and returns the result; kBodyResult means that the
 * original body has run, and Reached shows the registers with which it was entered. So a test can
 * tell a replaced result from a changed argument. Many functions are called both by symbol and by
 * body, because the override has to hold for either way in; reading cg_drawFPS with the HUD off is
 * an exception.
 */
#include <cmath>

#include "scripted_game.h"

namespace qx4::test {
namespace {

class Dvars : public ScriptedGame {
 protected:
  // It holds 9.
  game::Ptr<game::Dvar> Record(const char* name, game::Dvar::Type type) {
    const auto dvar = New<game::Dvar>();
    dvar->name = Text(name);
    dvar->type = type;
    dvar->integer = 9;
    return dvar;
  }
};

TEST_F(Dvars, EachFlagForcesItsOwnNamesOff) {
  const std::map<std::string, std::vector<const char*>> names = {
      {"gp_rdvar_camo", {"gp_rdvar_camo_enabled"}},
      {"screen_filter_quads", {"r_screenFilterQuads"}},
      {"resample_scene", {"r_resampleScene"}},
      {"glow",
       {"r_glow", "r_glow_allowed", "r_glow_allowed_script_forced", "r_glowUseTweaks",
        "r_glowTweakEnable"}},
      {"film", {"r_filmEnable", "r_filmUseTweaks", "r_filmTweakEnable", "r_filmAltShader"}},
      {"color_curve", {"r_colorCurveEnable", "r_colorCurveUseTweaks", "r_colorCurveTweakEnable"}},
      {"color_lut", {"r_colorLutEnable", "r_colorLutNearest"}},
      {"dof", {"r_dof_enable", "r_dof_tweak"}},
      {"distortion", {"r_distortion", "r_hit_distortion_params"}},
      {"blur", {"r_blur"}},
      {"developer_dvar", {"developer", "developer_with_a_name_longer_than_all_others"}}};
  // One group is on in each round. All the flags are written again, which also turns off the one
  // from the round before.
  for (const auto& [forced, ignored] : names) {
    for (const auto& [group, ignored] : names) {
      Set(("qx4_force_" + group + "_off").c_str(), fmt::to_string(group == forced));
    }
    for (const auto& [group, list] : names) {
      for (const char* const name : list) {
        for (const auto read : {Dvar_GetInt.symbol, Dvar_GetInt.body, Dvar_GetBool.body}) {
          EXPECT_EQ(Run(read, {Text(name)}), group == forced ? 0 : kBodyResult) << name;
        }
      }
    }
    // Names must match in full and in case. Only "developer_" works as a prefix, and "developers"
    // lacks the underscore.
    for (const char* const name :
         {"", "R_GLOW", "r_glo", "r_glow_allowed_script_forced2", "developers"}) {
      EXPECT_EQ(Run(Dvar_GetBool, {Text(name)}), kBodyResult) << name;
    }
    EXPECT_EQ(Run(Dvar_GetBool, {0}), kBodyResult);
  }
  // Logged once, at the first read. The map is sorted, so blur is the group forced in that round,
  // and the flags named here still read false.
  EXPECT_THAT(log.Take(), testing::ElementsAre("QX4 MP: dvar filter active debug_hud=false "
                                               "force_developer_off=false force_glow_off=false"));
}

TEST_F(Dvars, TheDebugHudsAreForcedOnOrOff) {
  const uint32_t fps = Text("cg_drawFPS");
  EXPECT_EQ(Run(Dvar_GetInt, {fps}), 0u);
  EXPECT_EQ(Run(Dvar_GetInt.body, {fps}), kBodyResult);
  Set("qx4_debug_hud", "true");
  EXPECT_EQ(Run(Dvar_GetInt, {fps}), 3u);
  EXPECT_EQ(Run(Dvar_GetInt.body, {fps}), 3u);
  EXPECT_EQ(Run(Dvar_GetBool, {fps}), 1u);
  for (const char* const name :
       {"developer", "developer_x", "cg_drawFPSLabels", "cg_drawViewpos"}) {
    EXPECT_EQ(Run(Dvar_GetInt, {Text(name)}), 1u) << name;
  }

  uint32_t address = 0xDFFFFFFC;  // across the start of the shifted view
  // The literal's closing zero is copied too. Each byte is looked up by its own address, since the
  // first four lie below 0xE0000000 and the rest do not.
  for (const char c : "cg_drawFPS") *game::At<char>(base, address++) = c;
  EXPECT_EQ(Run(Dvar_GetInt, {0xDFFFFFFC}), 3u);
}

TEST_F(Dvars, RegistrationWidensTheRangeAndMendsTheRecord) {
  Set("qx4_debug_hud", "true");
  Set("qx4_force_blur_off", "true");
  // Each call asks for the value 2 in the range 1 to 2. Forcing 3 raises the maximum to 3, forcing
  // 0 lowers the minimum to 0, and the record that comes back is set to the forced value.
  const struct {
    const char* name;
    std::array<int32_t, 3> registered;
    uint32_t stored;
  } cases[] = {{"cg_drawFPS", {3, 1, 3}, 3}, {"r_blur", {0, 0, 2}, 0}, {"other", {2, 1, 2}, 9}};
  for (const auto& [name, registered, stored] : cases) {
    const auto dvar = Record(name, game::Dvar::kInt);
    Answer(Dvar_RegisterInt, dvar.guest_address());
    for (const auto function : {Dvar_RegisterInt.body, Dvar_RegisterInt.symbol}) {
      EXPECT_EQ(Run(function, {dvar->name, 2, 1, 2}), dvar.guest_address());
      const PPCContext& ctx = *Reached(Dvar_RegisterInt);
      EXPECT_EQ((std::array{ctx.r4.s32, ctx.r5.s32, ctx.r6.s32}), registered) << name;
    }
    EXPECT_EQ(dvar->integer, stored) << name;

    Run(Dvar_RegisterFloat, {dvar->name}, {2, 1, 2});
    const PPCRegister* const f = Reached(Dvar_RegisterFloat)->f;
    EXPECT_THAT(registered, testing::ElementsAre(f[1].f64, f[2].f64, f[3].f64)) << name;
    // The low byte of 0x100 is zero, yet "other" must arrive as 1: the whole word counts.
    Run(Dvar_RegisterBool, {dvar->name, 0x100});
    EXPECT_EQ(Reached(Dvar_RegisterBool)->r4.u64, registered[0] != 0) << name;
  }
  // NaN limits compare with nothing, so the minimum must stay NaN instead of becoming 0.
  Run(Dvar_RegisterFloat, {Text("r_blur")}, {2, NAN, NAN});
  EXPECT_TRUE(std::isnan(Reached(Dvar_RegisterFloat)->f[2].f64));
}

TEST_F(Dvars, EverySetterGetsTheForcedValue) {
  Set("qx4_debug_hud", "true");
  // The forced value goes into r4, or into f1 for the float setters. The other register keeps what
  // the caller passed, 0 or 8.
  const struct {
    GameFunction function;
    bool is_by_name;
    uint64_t r4;
    double f1;
  } cases[] = {{Dvar_SetValue, false, 3, 8},     {Dvar_SetBool, false, 1, 8},
               {Dvar_SetInt, false, 3, 8},       {Dvar_SetFloat, false, 0, 3},
               {Dvar_SetBoolByName, true, 1, 8}, {Dvar_SetIntByName, true, 3, 8},
               {Dvar_SetFloatByName, true, 0, 3}};
  for (const auto& [function, is_by_name, r4, f1] : cases) {
    SCOPED_TRACE(function.name);
    const auto dvar = Record("cg_drawFPS", game::Dvar::kInt);
    const uint32_t target = is_by_name ? dvar->name.value() : dvar.guest_address();
    Run(function.body, {target, 0}, {8});
    EXPECT_EQ(Reached(function)->r4.u64, r4);
    Run(function, {target, 0}, {8});
    EXPECT_EQ(Reached(function)->r4.u64, r4);
    EXPECT_EQ(Reached(function)->f[1].f64, f1);
    EXPECT_EQ(dvar->integer, is_by_name ? 9u : 3u);
    Run(function, {0, 0}, {8});
    EXPECT_EQ(Reached(function)->r4.u64, 0u);
    EXPECT_EQ(Reached(function)->f[1].f64, 8);
  }
}

TEST_F(Dvars, ForcedValuesHaveTheRecordsType) {
  Set("qx4_debug_hud", "true");
  // A bool changes just the first byte of the big-endian word and leaves the 9 in the last;
  // 0x40400000 is 3.0 as a float. A string record is left alone, so r5 keeps its 77 there and is
  // cleared otherwise.
  for (const auto& [type, word] : {std::pair{game::Dvar::kBool, 0x01000009u},
                                   {game::Dvar::kFloat, 0x40400000},
                                   {game::Dvar::kEnum, 3},
                                   {game::Dvar::kString, 9}}) {
    const auto dvar = Record("cg_drawFPS", type);
    Run(Dvar_SetValue, {dvar.guest_address(), 77, 77});
    EXPECT_EQ(dvar->integer, word) << int{type};
    EXPECT_EQ(Reached(Dvar_SetValue)->r5.u64, type == game::Dvar::kString ? 77u : 0u);
  }
}

TEST_F(Dvars, StringsDoNotChangeForcedVariables) {
  const auto developer = Record("developer", game::Dvar::kInt);
  const auto position = Record("cg_drawViewpos", game::Dvar::kInt);
  // A skipped call hands back the record it was given, 0 when called by name, or for the command
  // its argument.
  EXPECT_EQ(Run(Dvar_SetFromString, {developer.guest_address()}), developer.guest_address());
  EXPECT_EQ(developer->integer, 9u);
  EXPECT_EQ(Run(Dvar_SetFromStringByName, {developer->name}), 0u);
  EXPECT_EQ(Run(Dvar_SetCommand, {developer->name}), developer->name);
  EXPECT_EQ(Run(Dvar_SetFromString, {position.guest_address()}), kBodyResult);
  // With the flag on, the command goes through, while the record stays guarded and is set to 1 on
  // the attempt.
  Set("qx4_debug_hud", "true");
  EXPECT_EQ(Run(Dvar_SetCommand, {developer->name}), kBodyResult);
  EXPECT_EQ(Run(Dvar_SetFromString, {developer.guest_address()}), developer.guest_address());
  EXPECT_EQ(developer->integer, 1u);
}

}  // namespace
}  // namespace qx4::test
