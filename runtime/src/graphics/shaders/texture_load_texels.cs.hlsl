// Loads textures whose blocks keep their size. CONVERT names one of the functions here.
#include "texture_load.hlsli"

uint4 Unchanged(uint4 words) { return words; }

// Of 16-bit texels: the host has red and blue the other way round.

uint4 From1555(uint4 words) { return ExchangeFields(words, 0x001F001F, 10); }
uint4 From565(uint4 words) { return ExchangeFields(words, 0x001F001F, 11); }
uint4 From4444(uint4 words) { return ExchangeFields(words, 0x000F000F, 8); }
// The six bits of blue go where the host has six, and the view brings them back.
uint4 From655(uint4 words) { return ((words & 0x001F001F) << 11) | ((words >> 5) & 0x07FF07FF); }

// Of pairs of texels: the two colour differences change places.

uint4 FromCrYCbY(uint4 words) { return ExchangeFields(words, 0xFF00, 16); }
uint4 FromYCrYCb(uint4 words) { return ExchangeFields(words, 0x00FF, 16); }

// Of depths, above their stencil.

// Dividing by 2^24 is exact, where 2^24 - 1 is not; the upper half moves up a step to end at 1.
uint4 FromUnormDepth(uint4 words) {
  const uint4 depth = words >> 8;
  return asuint(float4(depth + (depth >> 23)) * (1.0 / 16777216.0));
}

// 20 bits of mantissa under 4 of exponent, with a bias of 15.
uint4 FromFloatDepth(uint4 words) {
  const uint4 depth = words >> 8;
  const uint4 normal = (depth << 3) + (112u << 23);
  const uint4 denormal = asuint(float4(depth) * asfloat((127u - 34) << 23));
  return depth < (1u << 20) ? denormal : normal;
}

[numthreads(8, 16, 1)]
void main(uint3 thread : SV_DispatchThreadID) {
  if (!HasWork(thread)) return;
  const uint element = HostElement(thread, thread.y, yv_texture_load_size_blocks.y);
#if UNIT_SIZE == 8
  yv_texture_load_dest[element] = uint4(ReadUnit(thread, 0).xy, ReadUnit(thread, 1).xy);
#else
  yv_texture_load_dest[element] = CONVERT(ReadUnit(thread, 0));
  yv_texture_load_dest[element + 1] = CONVERT(ReadUnit(thread, 1));
#endif
}
