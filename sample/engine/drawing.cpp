/*
 * Draws boxes, light spots, fades and text as textured quads, in units of a 640 x 480 screen.
 * R_InitDrawing must run first, as it makes the shared quad and looks up the shaders, textures and
 * font that the other functions take from the state. A drawing function first sets the device's
 * state with R_SetFlatState, then has Place load the vertex shader's constants, and then draws.
 * Boxes and lights reuse one unit quad and differ only in these constants, while fades and text
 * build their own vertices.
 */
#include "engine/drawing.h"

#include <string_view>

#include "engine/renderer.h"
#include "engine/zones.h"

namespace sample {
namespace {

// The declaration in R_InitDrawing takes its offsets from here, and the draw calls use the size as
// their stride.
struct Vertex {
  be_f32 x, y;
  be_f32 u, v;
  be_u32 color;
};

struct Quad {
  Vertex corners[4];  // in the order of a strip
};

constexpr Area kUnit = {0, 0, 1, 1};

struct State {
  VertexDeclaration declaration;
  VertexBuffer unit_quad;
  Ptr<const VertexShader> vertex_shader;
  Ptr<const PixelShader> pixel_shader;
  Ptr<const Texture> white;
  Ptr<const Texture> spot;
  Ptr<const Font> font;
};
constexpr Global<State, Owner::kDrawing> state;

Quad MakeQuad(const Area& at, const Area& from, uint32_t left_color, uint32_t right_color) {
  const auto corner = [&](float x, float y) {
    return Vertex{at.x + x * at.width, at.y + y * at.height, from.x + x * from.width,
                  from.y + y * from.height, x ? right_color : left_color};
  };
  // Top left, bottom left, top right, bottom right: as a strip this gives the triangles 0 1 2 and
  // 2 1 3.
  return {{corner(0, 0), corner(0, 1), corner(1, 0), corner(1, 1)}};
}

// The constants of shaders/flat.vs: where the unit squares of positions and of the texture go.
void Place(const Area& area, const Area& of_texture, uint32_t color) {
  // The edges of pixels lie half a pixel before their centres.
  const Surface* const target = R_Device()->color_surface;
  // The target is 2 wide in clip space, so a pixel measures 2 / width and half a pixel 1 / width.
  const float left = -1 - 1.0f / target->width();
  const float top = 1 + 1.0f / target->height();
  constexpr float kAcross = 2 / kScreenWidth;
  // Negative, because y grows downwards here and upwards in clip space. Apart from the half pixel,
  // y = 120 becomes 1 - 120 * 2 / 480 = 0.5.
  constexpr float kDown = -2 / kScreenHeight;
  const auto channel = [color](int shift) { return (color >> shift & 0xFF) / 255.0f; };
  const Vec4 constants[] = {
      {area.width * kAcross, area.height * kDown, left + area.x * kAcross, top + area.y * kDown},
      {of_texture.width, of_texture.height, of_texture.x, of_texture.y},
      {channel(16), channel(8), channel(0), channel(24)}};
  D3DDevice_SetConstants(R_Device(), Stage::kVertex, 0, constants);
}

const Font::Glyph& GlyphOf(char letter) {
  const bool is_known = letter >= Font::kFirst && letter <= Font::kLast;
  // Letters outside the font's range are shown as a question mark, so the index stays inside the
  // table.
  return state->font->glyphs[(is_known ? letter : '?') - Font::kFirst];
}

}  // namespace

void R_InitDrawing() {
  using Type = VertexDeclaration::Type;
  using enum VertexDeclaration::Usage;
  state->declaration = {
      .element_count = 3,
      .elements = {{0, offsetof(Vertex, x), Type{Format::kFloat2}, 0, kPosition},
                   {0, offsetof(Vertex, u), Type{Format::kFloat2}, 0, kTextureCoordinate},
                   {0, offsetof(Vertex, color), Type{Format::k8888}, 0, kColor}}};
  // The device reads vertices by physical address, hence this kind of memory. The quad is kept for
  // the whole run.
  auto* const quad = static_cast<Quad*>(AllocatePhysical(sizeof(Quad)));
  *quad = MakeQuad(kUnit, kUnit, kWhite, kWhite);
  state->unit_quad = {PhysicalAddressOf(quad), sizeof(Quad)};
  state->vertex_shader = DB_Find<VertexShader>("flat");
  state->pixel_shader = DB_Find<PixelShader>("flat");
  state->white = DB_Find<Texture>("white");
  state->spot = DB_Find<Texture>("spot");
  state->font = DB_Find<Font>("sans");
}

const Texture* R_WhiteTexture() { return state->white; }

// Undoes the stretching of 640 x 480 to the display's shape. On a display of 1280 x 720, a height
// of 30 gives 30 * 640 / 480 * 720 / 1280 = 22.5, and both measure 45 pixels.
float R_WidthOf(float height) {
  return height * kScreenWidth / kScreenHeight * R_Window().display_height /
         R_Window().display_width;
}

void R_SetFlatState(const PixelShader* shader, const Texture* texture, Blending blending) {
  Device* const device = R_Device();
  D3DDevice_SetVertexDeclaration(device, &state->declaration);
  D3DDevice_SetVertexShader(device, state->vertex_shader);
  D3DDevice_SetPixelShader(device, shader);
  D3DDevice_SetTexture(device, 0, texture);
  D3DDevice_SetBlending(device, blending);
  D3DDevice_SetDepthUse(device, DepthUse::kNone);
  D3DDevice_SetCulling(device, false);
}

// Relies on the shaders, texture and blending that R_SetFlatState has set before; only the place
// and colour are set here.
void R_DrawQuad(const Area& area, const Area& of_texture, uint32_t color) {
  Place(area, of_texture, color);
  D3DDevice_SetStreamSource(R_Device(), 0, state->unit_quad, sizeof(Vertex));
  D3DDevice_DrawVertices(R_Device(), Primitive::kTriangleStrip, 0, 4);
}

void R_DrawBox(const Area& area, uint32_t color) {
  R_SetFlatState(state->pixel_shader, state->white, Blending::kAlpha);
  R_DrawQuad(area, kUnit, color);
}

void R_DrawLight(float x, float y, float radius, uint32_t color) {
  R_SetFlatState(state->pixel_shader, state->spot, Blending::kAdditive);
  // The radius is a height, so the width is corrected to keep the spot round, with x and y at its
  // centre.
  R_DrawQuad({x - R_WidthOf(radius), y - radius, 2 * R_WidthOf(radius), 2 * radius}, kUnit, color);
}

void R_DrawFade_body(const Texture* texture, float left, float top, float right, float bottom,
                     uint32_t left_color, uint32_t right_color) {
  // The same fractions serve as position and as texture coordinates, which keeps the picture in
  // its place: a left edge of 160 gives 0.25 in both. The colours sit in the vertices, so that
  // they blend from left to right.
  const Area part = {left / kScreenWidth, top / kScreenHeight, (right - left) / kScreenWidth,
                     (bottom - top) / kScreenHeight};
  R_SetFlatState(state->pixel_shader, texture, Blending::kAlpha);
  Place({0, 0, kScreenWidth, kScreenHeight}, kUnit, kWhite);
  D3DDevice_DrawVerticesUP(R_Device(), Primitive::kTriangleStrip, 4,
                           Local(MakeQuad(part, part, left_color, right_color)), sizeof(Vertex));
}

// The quads are laid out in the font's own texels.
void R_DrawText_body(const char* text, float x, float y, float size, uint32_t color, Align align) {
  constexpr uint16_t kCorners[] = {0, 1, 2, 2, 1, 3};
  const std::string_view letters = text;
  if (letters.empty()) return;
  Quad* const quads = LocalArray<Quad>(letters.size());
  be_u16* const indices = LocalArray<be_u16>(letters.size() * std::size(kCorners));
  float pen = 0;
  for (uint32_t i = 0; i < letters.size(); ++i) {
    const Font::Glyph& glyph = GlyphOf(letters[i]);
    quads[i] = MakeQuad({pen + glyph.left, glyph.top, glyph.width, glyph.height},
                        {glyph.x, glyph.y, glyph.width, glyph.height}, kWhite, kWhite);
    // A letter has four vertices and two triangles; the second letter's indices are 4, 5, 6, 6, 5,
    // 7.
    std::ranges::transform(kCorners, indices + i * std::size(kCorners),
                           [i](uint16_t corner) { return 4 * i + corner; });
    pen += glyph.advance;
  }

  const Texture& texture = state->font->texture;
  // Screen units for one texel: a size of 24 with a line height of 48 gives 0.5.
  const float down = size / state->font->line_height;
  const float across = R_WidthOf(down);
  R_SetFlatState(state->pixel_shader, &texture, Blending::kAlpha);
  // The alignment counts as 0, 1 or 2, so the text moves left by nothing, half its width or all of
  // it. The pen has stopped at the full width in texels.
  Place({x - pen * across * static_cast<int>(align) / 2, y, across, down},
        {0, 0, 1.0f / texture.width(), 1.0f / texture.height()}, color);
  D3DDevice_DrawIndexedVerticesUP(R_Device(), Primitive::kTriangles, 0, 4 * letters.size(),
                                  letters.size() * std::size(kCorners), indices, kNarrowIndices,
                                  quads, sizeof(Vertex));
}

}  // namespace sample
