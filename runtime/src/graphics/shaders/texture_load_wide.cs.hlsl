// Loads textures whose words become two. CONVERT names one of the functions here.
#include "texture_load.hlsli"

// Pairs of texels that share two components become RGBA8 texels, with blue in alpha too.

uint2 Pair(uint red, uint2 greens, uint blue) { return red | (greens << 8) | (blue * 0x01010000); }

uint2 FromCrYCbY(uint word) {
  return Pair(Field(word, 24, 8), uint2(Field(word, 0, 8), Field(word, 16, 8)), Field(word, 8, 8));
}

uint2 FromYCrYCb(uint word) {
  return Pair(Field(word, 16, 8), uint2(Field(word, 8, 8), Field(word, 24, 8)), Field(word, 0, 8));
}

// Three fields of 10 or 11 bits become 16 bits each, by repeating their top bits below them.

uint3 Fields(uint word, uint3 widths) {
  return uint3(Field(word, 0, widths.x), Field(word, widths.x, widths.y),
               Field(word, widths.x + widths.y, widths.z));
}

uint3 Widen(uint3 values, uint3 widths, uint to_width) {
  return (values << (to_width - widths)) | (values >> (2 * widths - to_width));
}

uint2 Rgba16(uint3 rgb, uint alpha) { return uint2(rgb.r | (rgb.g << 16), rgb.b | (alpha << 16)); }

uint2 FromUnsigned(uint word, uint3 widths) {
  return Rgba16(Widen(Fields(word, widths), widths, 16), 0xFFFF);
}

// The most negative value means -1, like the next one.
uint2 FromSigned(uint word, uint3 widths) {
  const uint3 fields = Fields(word, widths);
  const uint3 sign_bits = uint3(1, 1, 1) << (widths - 1);
  const bool3 is_negative = fields >= sign_bits;
  const uint3 magnitudes = min(is_negative ? 2 * sign_bits - fields : fields, sign_bits - 1);
  const uint3 wide = Widen(magnitudes, widths - 1, 15);
  return Rgba16((is_negative ? 0 - wide : wide) & 0xFFFF, 0x7FFF);
}

uint2 From111110(uint word) { return FromUnsigned(word, uint3(10, 11, 11)); }
uint2 From101111(uint word) { return FromUnsigned(word, uint3(11, 11, 10)); }
uint2 FromSigned111110(uint word) { return FromSigned(word, uint3(10, 11, 11)); }
uint2 FromSigned101111(uint word) { return FromSigned(word, uint3(11, 11, 10)); }

[numthreads(8, 16, 1)]
void main(uint3 thread : SV_DispatchThreadID) {
  if (!HasWork(thread)) return;
  const uint element = HostElement(thread, thread.y, yv_texture_load_size_blocks.y);
  [unroll] for (uint i = 0; i < 2; ++i) {
    const uint4 words = ReadUnit(thread, i);
    yv_texture_load_dest[element + 2 * i] = uint4(CONVERT(words.x), CONVERT(words.y));
    yv_texture_load_dest[element + 2 * i + 1] = uint4(CONVERT(words.z), CONVERT(words.w));
  }
}
