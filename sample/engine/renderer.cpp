/*
 * Owns the graphics device and the surface and texture that finished pictures pass through.
 * Start-up takes the picture's sizes from the video mode, then builds the display target and the
 * scene from them. A frame begins by waiting for the GPU's last fence and ends by resolving the
 * bound surface into the display's texture and swapping that to the screen.
 */
#include "engine/renderer.h"

#include "engine/drawing.h"
#include "engine/dvars.h"
#include "engine/zones.h"

namespace sample {

struct VideoMode {
  be_u32 width, height;
  be_u32 is_interlaced, is_widescreen, is_high_definition;
  be_f32 refresh_rate;
  be_u32 unused[6];
};

namespace {

struct State {
  Device device;
  WindowParameters window;
  Target display;
  be_u32 draws_of_last_frame;
};
constexpr Global<State, Owner::kRenderer> state;

// A picture that the EDRAM cannot hold is drawn smaller; the display scales it.
Target MakeDisplay(uint32_t width, uint32_t height) {
  // Both sides shrink by an eighth and round up to multiples of 8 until the tiles suffice: one
  // step takes 1280 by 720 to 1120 by 632.
  while (TilesOf(width, height, 1) > Surface::kTileCount) {
    width = AlignUp(width * 7 / 8, 8);
    height = AlignUp(height * 7 / 8, 8);
  }
  return {MakeSurface(width, height, 1, 0), R_MakeTexture({width, height, Format::k8888})};
}

}  // namespace

void R_SetWndParms_body(WindowParameters* window) {
  VideoMode* const mode = Local<VideoMode>();
  VdQueryVideoMode(mode);
  const bool is_high = mode->is_high_definition;
  *window = {.is_widescreen = mode->is_widescreen != 0,
             .is_high_definition = is_high,
             .refresh_rate = mode->refresh_rate,
             .scene_width = is_high ? 1024 : 896,
             .scene_height = is_high ? 600 : 576,
             .display_width = std::min<uint32_t>(mode->width, 1280),
             .display_height = std::min<uint32_t>(mode->height, 720),
             .sample_count = 2};
  Dvar_SetFromBool(*r_displayScaled,
                   window->display_width != mode->width || window->display_height != mode->height);
}

void R_Init() {
  *r_displayScaled = Dvar_RegisterBool("r_displayScaled", false);
  *r_cmdbuf_worker = Dvar_RegisterBool("r_cmdbuf_worker", true);
  // This sets r_displayScaled, which must be registered by now, and the display and the scene take
  // their sizes from what it fills in.
  R_SetWndParms(&state->window);
  D3DDevice_Create(&state->device);
  state->display = MakeDisplay(state->window.display_width, state->window.display_height);
  R_InitScene();
  R_InitEffects();
  R_InitDrawing();
}

void R_Shutdown() { D3DDevice_Release(&state->device); }

Device* R_Device() { return &state->device; }
const WindowParameters& R_Window() { return state->window; }
const Target& R_DisplayTarget() { return state->display; }
uint32_t R_DrawsOfLastFrame() { return state->draws_of_last_frame; }

Texture R_MakeTexture(TextureDescription description) {
  // Sides round up to whole tiles of 32 texels, at four bytes a texel: 1280 by 720 takes 1280 *
  // 736 * 4 = 3,768,320 bytes.
  const uint32_t size = AlignUp(description.width, 32) * AlignUp(description.height, 32) * 4;
  description.address = PhysicalAddressOf(AllocatePhysical(size));
  return MakeTexture(description);
}

void R_SetSurfaces(const Surface* color, const Surface* depth) {
  D3DDevice_SetRenderTarget(R_Device(), 0, color);
  D3DDevice_SetDepthStencilSurface(R_Device(), depth);
}

// From here on the GPU has read what the last frame named, and the game may write over it.
void R_BeginFrame_body() { state->device.ring.WaitForFence(state->device.ring.last_fence()); }

void R_EndFrame_body() {
  D3DDevice_Resolve(R_Device(), 0, nullptr, &state->display.texture, nullptr, 0, 0, nullptr, 0, 0);
  state->draws_of_last_frame = state->device.draw_count;
  D3DDevice_Swap(R_Device(), &state->display.texture);
}

void R_UnloadWorld_body() {
  // Commands already queued may still read from the zone, so it is freed only after the GPU has
  // run them.
  state->device.ring.WaitUntilIdle();
  DB_FreeZone(kMapZone);
}

}  // namespace sample
