// What the shaders that copy a region of the EDRAM into a guest texture have in common: where a
// pixel comes from and where it goes. Pixels are counted from the region's corner.
//
// BYTES_LOG2 is the size of a pixel of the texture. With SCALED, the destination is the scaled form
// of guest memory from the texture's base on.
#ifndef RESOLVE_COPY_HLSLI
#define RESOLVE_COPY_HLSLI

#include "edram.hlsli"
#include "guest_memory.hlsli"

// As draw_util::ResolveCopyShaderConstants.
cbuffer push_consts_yv : register(b0) {
  uint yv_resolve_edram_info;
  uint yv_resolve_coordinate_info;
  uint yv_resolve_dest_info;
  uint yv_resolve_dest_coordinate_info;
#ifndef SCALED
  uint yv_resolve_dest_base;
#endif
};

#if BYTES_LOG2 < 2
RWBuffer<uint2> yv_resolve_dest : register(u0);
static const uint kDestElementLog2 = 3;
#else
RWBuffer<uint4> yv_resolve_dest : register(u0);
static const uint kDestElementLog2 = 4;
#endif

Region CopiedRegion() { return UnpackRegion(yv_resolve_edram_info, yv_resolve_coordinate_info); }

uint DestEndian() { return Field(yv_resolve_dest_info, 0, 3); }
uint DestFormat() { return Field(yv_resolve_dest_info, 7, 6); }
int ExponentBias() { return int(yv_resolve_dest_info << 10) >> 26; }
bool ExchangesRedAndBlue() { return Field(yv_resolve_dest_info, 24, 1) != 0; }

// 0 to 3 select a sample. 4 is samples 0 and 1, 5 is 2 and 3, and the rest all four.
uint SampleSelection() { return Field(yv_resolve_dest_coordinate_info, 28, 3); }

uint SelectedSampleCount() {
  const uint selection = SampleSelection();
  return selection < 4 ? 1 : selection < 6 ? 2 : 4;
}

// The guest numbers samples downwards first.
uint2 SamplePosition(uint sample_index) { return uint2(sample_index >> 1, sample_index & 1); }

uint2 FirstSelectedSample() {
  const uint selection = SampleSelection();
  return SamplePosition(selection < 4 ? selection : selection == 5 ? 2 : 0);
}

// The first word of a pixel's first selected sample. Four pixels from a multiple of four on lie at
// equal distances.
uint SourceWord(Region region, uint2 pixel) {
  pixel.y = max(pixel.y, region.first_drawn.y);
  const uint2 first_sample = FirstSelectedSample() & region.samples_log2;
  return EdramWord(region.surface, ((region.origin + pixel) << region.samples_log2) + first_sample);
}

uint GuestOffset(uint2 texel) {
  const uint pitch = Field(yv_resolve_dest_coordinate_info, 0, 10) * 32;
  [branch]
  if (Field(yv_resolve_dest_info, 3, 1) == 0) return TiledOffset2D(texel, pitch, BYTES_LOG2);
  const uint height = Field(yv_resolve_dest_coordinate_info, 10, 10) * 32;
  return TiledOffset3D(uint3(texel, Field(yv_resolve_dest_info, 4, 3)), pitch, height, BYTES_LOG2);
}

// The element of the destination that begins with the pixel.
uint DestElement(Region region, uint2 pixel) {
  const uint2 scale = region.surface.scale;
  const uint2 origin = uint2(Field(yv_resolve_dest_coordinate_info, 20, 4),
                             Field(yv_resolve_dest_coordinate_info, 24, 4)) * 8;
  const uint2 texel = origin * scale + pixel;
#ifdef SCALED
  const uint unit_size = BYTES_LOG2 == 0 ? 8 : 16;
  const uint2 unit_texels = uint2(unit_size >> BYTES_LOG2, 1);
  const uint2 host_unit = texel / unit_texels;
  const uint2 guest_unit = host_unit / scale;
  const uint offset = ScaledOffset(GuestOffset(guest_unit * unit_texels),
                                   host_unit - guest_unit * scale, scale, unit_size) +
                      ((texel.x % unit_texels.x) << BYTES_LOG2);
#else
  const uint offset = yv_resolve_dest_base + GuestOffset(texel);
#endif
  return offset >> kDestElementLog2;
}

// Stores the pixels that make one element, in the guest's byte order.
#if BYTES_LOG2 == 0
void Store(Region region, uint2 pixel, uint2 words) {
  yv_resolve_dest[DestElement(region, pixel)] = words;
}
#elif BYTES_LOG2 == 1
void Store(Region region, uint2 pixel, uint2 words) {
  yv_resolve_dest[DestElement(region, pixel)] = EndianSwap16(words.xyxy, DestEndian()).xy;
}
#else
void Store(Region region, uint2 pixel, uint4 words) {
  const uint endian = DestEndian();
  yv_resolve_dest[DestElement(region, pixel)] = BYTES_LOG2 == 2   ? EndianSwap32(words, endian)
                                                : BYTES_LOG2 == 3 ? EndianSwap64(words, endian)
                                                                  : EndianSwap128(words, endian);
}
#endif

#endif
