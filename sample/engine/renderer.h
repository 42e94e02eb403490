// The renderer. A frame is: the shadow map; the scene's depth, then its colours, at a fixed size
// with two samples; small blurred copies of it; all of that scaled into the display's size, with
// the flat things on top. Each is drawn in the EDRAM and resolved into a texture.
#pragma once

#include "engine/assets.h"
#include "graphics/device.h"

namespace sample {

// The size of the game's picture. The title may fill this in the game's place.
struct WindowParameters {
  bool is_widescreen;
  bool is_high_definition;
  be_f32 refresh_rate;
  be_u32 scene_width, scene_height;
  be_u32 display_width, display_height;
  be_u32 sample_count;
};
static_assert(sizeof(WindowParameters) == 0x1C);

// A place to draw in, and the texture that the picture goes to.
struct Target {
  Surface surface;
  Texture texture;
};

struct View {
  Vec3 eye;
  be_f32 yaw;
  be_f32 pitch;
  be_f32 shock;  // 1 at a hit, then fading
};

// The direction to the sun.
inline Vec3 SunDirection() { return Normalized({-0.48f, 0.62f, 0.48f}); }

void R_Init();
void R_Shutdown();
Device* R_Device();
const WindowParameters& R_Window();
const Target& R_DisplayTarget();
// Makes a texture with memory of its own.
Texture R_MakeTexture(TextureDescription description);
// Either surface may be null.
void R_SetSurfaces(const Surface* color, const Surface* depth);
uint32_t R_DrawsOfLastFrame();

void R_InitScene();
// Adds what never moves. Called before R_StartCommandBufferWorker.
void R_AddToWorld(const Mesh* mesh);
// Adds a model to the next scene. The tint's w is how much the model shines by itself.
void R_AddModel(const Mesh* mesh, const Transform& transform, Vec4 tint = {1, 1, 1, 0});
// How much of the sun the last frame showed, from 0 to 1.
float R_SunVisibility();

void R_InitEffects();
// Draws the scene's texture through the effects onto the display's surface, which stays bound.
void RB_ApplyEffects(const View* view);
const Texture* R_SceneTexture();

}  // namespace sample
