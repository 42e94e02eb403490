/*
 * Packs a run of characters of a TrueType font into one coverage map, and records where each
 * stands and how it is placed in a line. The coverage becomes the alpha of a white picture, so
 * that filtering brings no dark colour into the edges.
 */
#include "writer/font.h"

#include <stdexcept>

#define STB_TRUETYPE_IMPLEMENTATION
#include <stb_truetype.h>

namespace sample::writer {

Picture RenderFont(const Bytes& true_type, Font& font) {
  constexpr int kSide = 512;
  constexpr float kLineHeight = 58;
  // Room for the blur of the smaller levels, of which each glyph takes a share.
  constexpr int kPadding = 6;
  // Taken from the padding on both sides, which leaves 6 - 2 * 2 = 2 texels between neighbours.
  constexpr int kRim = 2;
  constexpr int kCount = Font::kLast - Font::kFirst + 1;

  Bytes coverage(kSide * kSide);
  stbtt_packedchar packed[kCount];
  stbtt_pack_context packer;
  stbtt_PackBegin(&packer, coverage.data(), kSide, kSide, 0, kPadding, nullptr);
  const bool fits =
      stbtt_PackFontRange(&packer, true_type.data(), 0, kLineHeight, Font::kFirst, kCount, packed);
  stbtt_PackEnd(&packer);
  if (!fits) throw std::runtime_error("the font does not fit its texture");

  float ascent, descent, gap;
  stbtt_GetScaledFontVMetrics(true_type.data(), 0, kLineHeight, &ascent, &descent, &gap);
  font.line_height = kLineHeight;
  for (int i = 0; i < kCount; ++i) {
    const stbtt_packedchar& glyph = packed[i];
    // yoff counts from the baseline and is negative above it: with an ascent of 45 and a yoff of
    // -30, top is 45 - 30 - 2 = 13.
    font.glyphs[i] = {.x = glyph.x0 - kRim,
                      .y = glyph.y0 - kRim,
                      .width = glyph.x1 - glyph.x0 + 2 * kRim,
                      .height = glyph.y1 - glyph.y0 + 2 * kRim,
                      .left = glyph.xoff - kRim,
                      .top = ascent + glyph.yoff - kRim,
                      .advance = glyph.xadvance};
  }
  Picture picture = {kSide, kSide};
  for (const uint8_t alpha : coverage) picture.texels.push_back({1, 1, 1, alpha / 255.0f});
  return picture;
}

}  // namespace sample::writer
