/*
 * Runs the match: walking, throwing, the flight of the balls and their hits on targets. In a frame
 * the timers count down first, then the player walks and perhaps throws, and then the balls fly in
 * short steps, in which a hit raises the score and sends the target away. Beginning and ending a
 * match clear the one shared state, so the best score has to be saved before that. Drawing reads
 * the same state, and shows the targets behind the menu too.
 */
#include "game/match.h"

#include "engine/client.h"
#include "engine/common.h"
#include "engine/sound.h"
#include "engine/system.h"
#include "engine/zones.h"
#include "game/layout.h"

namespace sample {
namespace {

constexpr Vec3 kStart = {1.5f, 0, 11.5f};
constexpr float kEyeHeight = 1.65f;
constexpr float kPlayerRadius = 0.45f;
constexpr float kWalkSpeed = 5;
constexpr float kAgility = 12;  // the share of a change of speed that a second would bring
constexpr float kStepLength = 2;
constexpr float kSteepestPitch = 1.45f;

constexpr float kBallRadius = 0.11f;
constexpr float kThrowSpeed = 26;
constexpr float kThrowLift = 2.5f;  // so that a ball comes down on the crosshair some 10 m away
constexpr float kThrowSeconds = 0.3f;
constexpr float kGravity = 9.8f;
constexpr float kBounce = 0.5f;
constexpr float kBallSeconds = 4;
// At 26 m/s a step moves a ball by about 0.22 m, its own diameter, so it does not jump over a
// target between two tests.
constexpr float kLongestBallStep = 1 / 120.0f;

constexpr float kTargetAwaySeconds = 2.5f;
constexpr float kTargetChangeSeconds = 0.4f;
constexpr float kShockSeconds = 0.25f;

struct Ball {
  Vec3 position;
  Vec3 velocity;
  be_f32 seconds_left;
};

struct State {
  PlayerState self;
  be_f32 pitch;
  Vec3 velocity;
  be_f32 steps;
  be_f32 seconds_to_throw;
  be_f32 shock;
  Ball balls[16];
  be_u32 next_ball;
  be_f32 seconds_away[std::size(kTargets)];
};
constexpr Global<State, Owner::kMatch> state;

void CountDown(be_f32& seconds, float step = Com_TimeStep()) {
  // Stops at exactly 0, which the comparisons with 0 elsewhere rely on.
  seconds = std::max(seconds - step, 0.0f);
}

// Moves a sphere out of the walls, the pillars and the pedestal; the floor is left to the caller.
// The direction in which it had to give way, or none.
std::optional<Vec3> PushOut(Vec3& position, float radius) {
  const Vec3 before = position;
  const auto leave_cylinder = [&](float x, float z, float reach, float height) {
    const Vec3 away = {position.x - x, 0, position.z - z};
    const float distance = Length(away);
    if (position.y < height && distance > 0 && distance < reach + radius) {
      // Moves straight away from the axis until the surfaces touch: a player 0.58 from a pillar's
      // axis needs 0.42 + 0.45 = 0.87, and the factor 0.5 adds the missing 0.29. Exactly on the
      // axis there is no direction, hence the test for 0.
      position = position + away * ((reach + radius) / distance - 1);
    }
  };
  for (const Pillar& pillar : kPillars) {
    leave_cylinder(pillar.x, pillar.z, kPillarRadius, kPillarHeight);
  }
  leave_cylinder(0, 0, kPedestalRadius, kPedestalHeight);
  const float limit = kYardHalfWidth - radius;
  // What is more than 1 m beyond the limit has gone over the wall, and is not pulled back when it
  // falls below the top.
  if (position.y < kWallHeight &&
      std::max(std::abs(position.x), std::abs(position.z)) < limit + 1) {
    position.x = Clamp(position.x, -limit, limit);
    position.z = Clamp(position.z, -limit, limit);
  }
  if (Length(position - before) == 0) return std::nullopt;
  return Normalized(position - before);
}

void Walk(const UserCommand& command) {
  PlayerState& self = state->self;
  self.yaw = std::remainder(self.yaw + command.turn, 2 * kHalfTurn);
  state->pitch = Clamp(state->pitch + command.tilt, -kSteepestPitch, kSteepestPitch);

  const Vec3 ahead = Direction(self.yaw, 0);
  const Vec3 wish = ahead * command.forward + Cross(ahead, kUp) * command.right;
  // Wishes longer than 1 are shortened, so walking diagonally is no faster, while shorter ones
  // give a slower walk. The exponential makes the change of speed the same for one long frame as
  // for two of half the length.
  state->velocity = Mix(state->velocity, wish * (kWalkSpeed / std::max(Length(wish), 1.0f)),
                        1 - std::exp(-kAgility * Com_TimeStep()));
  const Vec3 before = self.position;
  self.position = self.position + state->velocity * Com_TimeStep();
  PushOut(self.position, kPlayerRadius);

  const int steps_before = state->steps;
  // Measured after PushOut, so pressing straight against a wall makes no steps. Passing a whole
  // number, once in 2 m, sounds a step, left and right in turn.
  state->steps += Length(self.position - before) / kStepLength;
  if (static_cast<int>(state->steps) != steps_before) {
    Snd_Play(Sound::kStep, 0.5f, steps_before % 2 ? 0.15f : -0.15f);
  }
}

void Throw() {
  const View view = Match_View();
  const Vec3 ahead = Direction(view.yaw, view.pitch);
  state->balls[state->next_ball] = {view.eye + ahead * 0.6f - kUp * 0.25f,
                                    ahead * kThrowSpeed + kUp * kThrowLift, kBallSeconds};
  // A slot comes round again after 16 throws, at least 4.8 s, when its ball of 4 s is gone.
  state->next_ball = (state->next_ball + 1) % std::size(state->balls);
  state->seconds_to_throw = kThrowSeconds;
}

Vec3 TargetPosition(size_t index) {
  return kTargets[index] + kUp * (0.12f * std::sin(1.5f * Com_Time() + index));
}

void Hit(size_t target) {
  PlayerState& self = state->self;
  self.score += 1;
  state->seconds_away[target] = kTargetAwaySeconds;
  state->shock = 1;
  const Vec3 right = Cross(Direction(self.yaw, 0), kUp);
  // The part of the direction that points right is the side: 1 for a target exactly to the right,
  // -1 to the left.
  Snd_Play(Sound::kHit, 0.9f, Dot(right, Normalized(kTargets[target] - self.position)));
  IN_Rumble(0.8f);
}

void Reflect(Ball& ball, Vec3 normal) {
  // Only motion into the surface is turned back: falling at 4 m/s gives 2 m/s upwards, and the
  // loss of a tenth leaves 1.8. A ball already leaving is just slowed.
  const float into = std::min(Dot(ball.velocity, normal), 0.0f);
  ball.velocity = (ball.velocity - normal * ((1 + kBounce) * into)) * 0.9f;
}

void Fly(Ball& ball, float seconds) {
  ball.velocity.y -= kGravity * seconds;
  ball.position = ball.position + ball.velocity * seconds;
  if (const std::optional<Vec3> normal = PushOut(ball.position, kBallRadius)) {
    Reflect(ball, *normal);
  }
  if (ball.position.y < kBallRadius) {
    ball.position.y = kBallRadius;
    Reflect(ball, kUp);
  }
  for (size_t i = 0; i < std::size(kTargets); ++i) {
    const Vec3 away = ball.position - TargetPosition(i);
    if (state->seconds_away[i] > 0 || Length(away) > kTargetRadius + kBallRadius) continue;
    Hit(i);
    Reflect(ball, Normalized(away));
  }
}

// A target that was hit spins away, and grows back in the end.
void DrawTarget(const Mesh* mesh, size_t index) {
  const float left = state->seconds_away[index];
  const float since_hit = kTargetAwaySeconds - left;
  // The first factor rises after the hit, the second falls before the return. With 2.3 s left the
  // size is 0.5, from 2.1 s to 0.4 s it is 0, and at 0 s it is 1 again.
  const float size = 1 - SmoothStep(0, kTargetChangeSeconds, since_hit) *
                             SmoothStep(0, kTargetChangeSeconds, left);
  if (size == 0) return;
  const bool is_leaving = since_hit < kTargetChangeSeconds;
  const float yaw = YawOf(kTargets[index] * -1) + (is_leaving ? 25 * since_hit : 0);
  R_AddModel(mesh, Placed(TargetPosition(index), yaw, size), {1, 1, 1, is_leaving ? 1 : 0.45f});
}

void DrawOtherPlayers() {
  constexpr Vec4 kColors[] = {{0.25f, 0.5f, 0.95f, 0},
                              {0.95f, 0.4f, 0.25f, 0},
                              {0.3f, 0.8f, 0.5f, 0},
                              {0.75f, 0.4f, 0.9f, 0}};
  Vec4* const tint = Local<Vec4>();
  const std::span<const PlayerState> others = Net_OtherPlayers();
  for (size_t i = 0; i < others.size(); ++i) {
    *tint = kColors[i % std::size(kColors)];
    R_ApplyCamouflage(tint);
    R_AddModel(DB_Find<Mesh>("figure"), Placed(others[i].position, others[i].yaw), *tint);
  }
}

}  // namespace

// Those who join start at the other side, and see the host past the banner's pole.
void Game_BeginMatch() {
  *state = {};
  Dvar_SetBoolByName("r_glow", true);  // a map brings its own look
  const bool has_joined = Net_State() == NetState::kJoined;
  state->self.position = {kStart.x, 0, has_joined ? -kStart.z : +kStart.z};
  state->self.yaw = has_joined ? kHalfTurn : 0;
  CopyText(state->self.name, Live_PlayerName());
  Com_Printf("the match begins");
}

void Game_EndMatch() {
  Com_Printf("the match ends with %u hits", state->self.score);
  if (state->self.score > Live_BestScore()) Live_SaveBestScore(state->self.score);
  *state = {};
}

void Match_Frame(const UserCommand& command) {
  CountDown(state->shock, Com_TimeStep() / kShockSeconds);
  CountDown(state->seconds_to_throw);
  for (be_f32& seconds : state->seconds_away) CountDown(seconds);
  Walk(command);
  if (command.throws && state->seconds_to_throw == 0) Throw();

  // A frame of 1/60 s makes 2 parts. With a time step of 0 there are none, and the division below
  // is not reached.
  const int parts = std::ceil(Com_TimeStep() / kLongestBallStep);
  for (Ball& ball : state->balls) {
    CountDown(ball.seconds_left);
    for (int i = 0; i < parts && ball.seconds_left > 0; ++i) Fly(ball, Com_TimeStep() / parts);
  }
}

void Match_Draw() {
  const Mesh* const target = DB_Find<Mesh>("target");
  for (size_t i = 0; i < std::size(kTargets); ++i) DrawTarget(target, i);
  if (!CL_IsInMatch()) return;
  for (const Ball& ball : state->balls) {
    if (ball.seconds_left == 0) continue;
    const float size = kBallRadius * SmoothStep(0, 0.3f, ball.seconds_left);
    R_AddModel(DB_Find<Mesh>("ball"), Placed(ball.position, 0, size), {1, 0.8f, 0.3f, 0.5f});
  }
  DrawOtherPlayers();
}

const PlayerState& Match_Self() { return state->self; }

View Match_View() {
  // The eye is lowest at each whole step, when the step sounds, and does not bob while the player
  // stands.
  const float bob =
      0.025f * Length(state->velocity) / kWalkSpeed * std::cos(2 * kHalfTurn * state->steps);
  return {state->self.position + kUp * (kEyeHeight - bob), state->self.yaw, state->pitch,
          state->shock};
}

}  // namespace sample
