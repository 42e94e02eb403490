/*
 * Draws the developers' figures as lines and bars, aligned at the right edge of the screen. They
 * share one y: a caller sets it, and each line or bar draws there and moves it down by one line.
 * The frame rate and the view position start at the top, and the overlays follow below them when
 * the developer variable is not 0.
 */
#include "game/debug_hud.h"

#include "engine/client.h"
#include "engine/common.h"
#include "engine/drawing.h"
#include "engine/dvars.h"
#include "engine/menus.h"
#include "game/match.h"

namespace sample {
namespace {

constexpr float kRight = kScreenWidth - 8;
constexpr float kLineHeight = 11;
constexpr float kBarWidth = 80;
// The frame rate starts at 11 and takes up to two lines, the view position one, so they end at 44,
// where this begins.
constexpr float kFirstOverlayLine = 4 * kLineHeight;

struct State {
  be_f32 y;  // of the next line
};
constexpr Global<State, Owner::kDebugHud> state;

template <class... Values>
void DrawLine(const char* format, Values... values) {
  constexpr uint32_t kSize = 64;
  char* const text = LocalArray<char>(kSize);
  _snprintf(text, kSize - 1, format, values...);
  // The dark copy goes first, slightly down and to the right, so that the white text lies over it
  // as its shadow.
  R_DrawText(text, kRight + 0.5f, state->y + 0.6f, kLineHeight, 0xFF000000, Align::kRight);
  R_DrawText(text, kRight, state->y, kLineHeight, kWhite, Align::kRight);
  state->y += kLineHeight;
}

void DrawBar(float share) {
  R_DrawBox({kRight - kBarWidth, state->y + 3, kBarWidth, 5}, 0x80000000);
  // A share above 1 fills the bar and no more, so a slow frame does not draw past the edge.
  R_DrawBox({kRight - kBarWidth, state->y + 3, kBarWidth * std::min(share, 1.0f), 5}, kAccentColor);
  state->y += kLineHeight;
}

// Serves metres as centimetres and shares as percent: 1.65 gives 165, and 0.5 gives 50.
int Hundredths(float value) { return std::lround(100 * value); }
int Degrees(float angle) { return std::lround(angle * 180 / kHalfTurn); }

}  // namespace

void DebugHud_Init() {
  *cg_drawFPS = Dvar_RegisterInt("cg_drawFPS", 0, 0, 2);
  *cg_drawFPSLabels = Dvar_RegisterBool("cg_drawFPSLabels", true);
  Dvar_RegisterBool("cg_drawViewpos", false);
}

void CG_DrawUpperRightDebugInfo_body(uint32_t client) {
  // CG_DrawFPS returns its y unchanged when it is off, and the view position then moves up into
  // the first line.
  state->y = CG_DrawFPS(client, nullptr, kLineHeight);
  CG_DrawViewPosition();
}

// Returns the y below what it has drawn.
float CG_DrawFPS_body(uint32_t, const void*, float y) {
  state->y = y;
  const int32_t detail = (*cg_drawFPS)->integer;
  const bool has_labels = (*cg_drawFPSLabels)->enabled;
  // The lower limit avoids a division by zero. A frame of 1/60 s shows as 60 fps and 17 ms.
  const float seconds = std::max(Com_FrameSeconds(), 0.001f);
  if (detail >= 1) DrawLine(has_labels ? "%d fps" : "%d", std::lround(1 / seconds));
  if (detail >= 2) DrawLine(has_labels ? "%d ms" : "%d", std::lround(1000 * seconds));
  return state->y;
}

void CG_DrawViewPosition_body() {
  if (!Dvar_GetBool("cg_drawViewpos")) return;
  const Vec3 eye = Match_View().eye;
  DrawLine("at %d %d %d cm", Hundredths(eye.x), Hundredths(eye.y), Hundredths(eye.z));
}

void CG_DrawDebugOverlays_body(uint32_t client) { CG_DrawFullScreenDebugOverlays(client); }

void CG_DrawFullScreenDebugOverlays_body(uint32_t) {
  if (Dvar_GetInt("developer") == 0) return;
  state->y = kFirstOverlayLine;
  // The order here is the order on the screen. A function that draws nothing leaves y alone, and
  // so no gap.
  for (const Function<void()>& draw :
       {CG_DrawViewAngles, CG_DrawFrameNumber, CG_DrawScriptUsage, CG_DrawDrawCount,
        CG_DrawSceneSize, CG_DrawDisplaySize, CG_DrawSunVisibility, CG_DrawVerticalBlanks,
        CG_DrawFence, CG_DrawMapName, CL_DrawKeyCatchers, CL_DrawPlayerCount, UI_DrawMenuCursor,
        CG_DrawFrameTimeBar, CG_DrawDrawCountBar, CG_DrawSunBar}) {
    draw();
  }
}

void CG_DrawViewAngles_body() {
  DrawLine("yaw %d, pitch %d", Degrees(Match_View().yaw), Degrees(Match_View().pitch));
}

// Empty in the real game too.
void CG_DrawScriptUsage_body() {}

void CG_DrawFrameNumber_body() { DrawLine("frame %u", Com_FrameNumber()); }
void CG_DrawDrawCount_body() { DrawLine("%u draws", R_DrawsOfLastFrame()); }

void CG_DrawSceneSize_body() {
  DrawLine("scene %ux%u", R_Window().scene_width, R_Window().scene_height);
}

void CG_DrawDisplaySize_body() {
  const Surface& display = R_DisplayTarget().surface;
  DrawLine("display %ux%u%s", display.width(), display.height(),
           (*r_displayScaled)->enabled ? ", scaled" : "");
}

void CG_DrawSunVisibility_body() { DrawLine("sun %d%%", Hundredths(R_SunVisibility())); }
void CG_DrawVerticalBlanks_body() { DrawLine("%u blanks", R_Device()->ring.vertical_blanks()); }
void CG_DrawFence_body() { DrawLine("fence %u", R_Device()->ring.last_fence()); }
void CG_DrawMapName_body() { DrawLine("%s", CL_MapName()); }
void CL_DrawKeyCatchers_body() { DrawLine("catchers %x", CL_KeyCatchers()); }
void CL_DrawPlayerCount_body() { DrawLine("%u others", Net_OtherPlayers().size()); }

void UI_DrawMenuCursor_body() {
  const Menu* const menu = Menu_GetFocused(UI_Context());
  if (menu) DrawLine("%s, item %d", menu->title, menu->cursors->indices[kLocalClient]);
}

// Full at 50 ms, so a frame of 1/60 s fills a third.
void CG_DrawFrameTimeBar_body() { DrawBar(Com_FrameSeconds() / 0.05f); }
void CG_DrawDrawCountBar_body() { DrawBar(R_DrawsOfLastFrame() / 200.0f); }
void CG_DrawSunBar_body() { DrawBar(R_SunVisibility()); }

}  // namespace sample
