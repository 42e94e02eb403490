// The picture of a frame: the arena from the player's eyes or from behind the menu, and what stands
// on top of it.

#include "engine/client.h"
#include "engine/common.h"
#include "engine/drawing.h"
#include "engine/system.h"
#include "game/arena.h"
#include "game/match.h"
#include "instrumentation/instrumentation.h"

namespace sample {
namespace {

constexpr uint32_t kShadowColor = 0x70000000;

// The view behind the menu moves around the banner, and keeps that to the right of the menu.
View MenuView() {
  const float yaw = 0.25f - 0.06f * Com_Time();
  return {Direction(yaw, 0) * -7.6f + kUp * 2.1f, yaw + 0.42f, 0.13f, 0};
}

void DrawCrosshair(float shock) {
  constexpr float kLength = 4;
  constexpr float kThickness = 1.2f;
  const float reach = 3.5f + 4 * shock + kLength / 2;
  const auto draw_bar = [&](float x, float y, float width, float height) {
    for (const float rim : {0.9f, 0.0f}) {
      R_DrawBox({kScreenWidth / 2 + R_WidthOf(x - (width + rim) / 2),
                 kScreenHeight / 2 + y - (height + rim) / 2, R_WidthOf(width + rim), height + rim},
                rim         ? kShadowColor
                : shock > 0 ? kAccentColor
                            : kWhite);
    }
  };
  for (const float offset : {-reach, reach}) {
    draw_bar(offset, 0, kLength, kThickness);
    draw_bar(0, offset, kThickness, kLength);
  }
}

void DrawScore() {
  constexpr uint32_t kSize = 32;
  char* const text = LocalArray<char>(kSize);
  const uint32_t score = Match_Self().score;
  R_DrawFade(R_WhiteTexture(), 0, 412, 120, 462, 0xA00C1218, 0x000C1218);
  _snprintf(text, kSize - 1, "%u", score);
  R_DrawText(text, 18, 414, 32, kAccentColor, Align::kLeft);
  _snprintf(text, kSize - 1, "Best %u", std::max(score, Live_BestScore()));
  R_DrawText(text, 19, 445, 12, kWhite, Align::kLeft);
}

}  // namespace

void CG_DrawActive_body(uint32_t client) {
  const bool is_in_match = CL_IsInMatch();
  Arena_Draw(is_in_match ? Match_Self().score.value() : Live_BestScore());
  Match_Draw();
  R_RenderScene(Local(is_in_match ? Match_View() : MenuView()));
  CG_Draw2D(client);
  qx4::DrawFullScreenDebugOverlays(*cpu.registers, cpu.memory, client);
}

void CG_Draw2D_body(uint32_t client) {
  if (CL_IsInMatch() && !CL_KeyCatchers()) {
    DrawCrosshair(Match_View().shock);
    DrawScore();
  }
  CG_DrawUpperRightDebugInfo(client);
  CG_DrawDebugOverlays(client);
}

}  // namespace sample
