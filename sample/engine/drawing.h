// Flat things on the bound target. Whatever its size, it measures 640 x 480. Colours are
// 0xAARRGGBB.
//
// R_DrawText and R_DrawFade are in guest/functions.inc. A text's size is its line's height; a fade
// shows the part of the texture that lies where it does.
#pragma once

#include "graphics/device.h"

namespace sample {

inline constexpr float kScreenWidth = 640;
inline constexpr float kScreenHeight = 480;

inline constexpr uint32_t kWhite = 0xFFFFFFFF;
inline constexpr uint32_t kAccentColor = 0xFFFFC247;

constexpr uint32_t WithAlpha(uint32_t color, float alpha) {
  return (color & 0xFFFFFF) | static_cast<uint32_t>(alpha * 255 + 0.5f) << 24;
}

enum class Align : uint32_t { kLeft, kCenter, kRight };

struct Area {
  float x, y, width, height;
};

void R_InitDrawing();
const Texture* R_WhiteTexture();
// The width that looks as long on the display as this height.
float R_WidthOf(float height);

void R_DrawBox(const Area& area, uint32_t color);
// A round spot that is added to the picture.
void R_DrawLight(float x, float y, float radius, uint32_t color);

// For callers that bring their own pixel shader. The texture measures 1 x 1.
void R_SetFlatState(const PixelShader* shader, const Texture* texture, Blending blending);
void R_DrawQuad(const Area& area, const Area& of_texture, uint32_t color);

}  // namespace sample
