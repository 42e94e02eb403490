/*
 * Stands in for the player's controls: Game_ScriptedControls hands back one frame of input per
 * call, from a table of timed steps or, for a stroll, a constant walk and turn. The two Begin
 * functions set the flags that it reads. A stroll wins if both are set, and with neither there are
 * no scripted controls.
 */
#include "game/tour.h"

#include "engine/common.h"
#include "game/layout.h"
#include "game/match.h"

namespace sample {
namespace {

constexpr int32_t kFramesPerSecond = 30;
constexpr int kNowhere = -1;

// A step of the script. Its buttons are pressed in its last frame.
struct Step {
  uint32_t frames;
  uint32_t buttons = 0;
  float forward = 0;
  int aim = kNowhere;  // a target
};

constexpr Step kSteps[] = {
    {20, kButtonDown},
    {6, kButtonDown},
    {6, kButtonUp},
    {6, kButtonUp},
    {12, kButtonA},  // Play
    {45, 0, 1, 1},
    {15, kButtonTrigger, 0, 1},
    {20, 0, 0, 1},
    {25, kButtonTrigger, 0, 2},
    {15, 0, 0, 2},
    {30, 0, 0.6f, 0},
    {20, kButtonTrigger, 0, 0},
    {20, 0, 0, 0},
    {25, kButtonTrigger, 0, 4},
    {25, kButtonStart, 0, 4},
    {12, kButtonDown},
    {8, kButtonA},  // Leave, which saves
    {20},
};

struct State {
  bool is_running;
  bool is_strolling;
  be_u32 step;
  be_u32 frame;
};
constexpr Global<State, Owner::kTour> state;

void Aim(Vec3 target, Controls& controls) {
  constexpr float kEagerness = 4;
  const View view = Match_View();
  const Vec3 direction = target - view.eye;
  // Takes the shorter way round: a difference of 350 degrees becomes -10. With a factor of 4, the
  // clamp gives the full turn from a difference of 0.25 on.
  const float turn = std::remainder(YawOf(direction) - view.yaw, 2 * kHalfTurn);
  controls.turn = Clamp(kEagerness * turn, -1, 1);
  controls.tilt = Clamp(kEagerness * (PitchOf(direction) - view.pitch), -1, 1);
}

}  // namespace

void Tour_Begin() {
  state->is_running = true;
  Dvar_SetIntByName("com_fixedRate", kFramesPerSecond);
}

void Tour_BeginStroll() { state->is_strolling = true; }

std::optional<Controls> Game_ScriptedControls() {
  if (state->is_strolling) return Controls{.forward = 0.5f, .turn = 0.3f};
  if (!state->is_running) return std::nullopt;
  if (state->step == std::size(kSteps)) Com_Quit_f();
  const Step& step = kSteps[state->step];
  Controls controls = {.forward = step.forward};
  if (step.aim != kNowhere) Aim(kTargets[step.aim], controls);
  state->frame += 1;
  // The count is raised first, so a step of 20 frames presses its buttons in its 20th call, and
  // the next step starts from 0.
  if (state->frame == step.frames) {
    controls.buttons = step.buttons;
    state->frame = 0;
    state->step += 1;
  }
  return controls;
}

}  // namespace sample
