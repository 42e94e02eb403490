// Puts a rectangle of a depth target aside in the EDRAM buffer, with all the host's precision: a
// transfer into that target cannot read it while it draws. A thread stores eight samples of a row.
//
// Tiles are counted from the target's first, and their halves stay in order.
//
// Variants: MSAA 0, 1 or 2.
#include "edram.hlsli"

cbuffer push_consts_yv : register(b0) {
  uint yv_host_depth_store_rectangle;
  uint yv_host_depth_store_render_target;
};

#if MSAA == 0
Texture2D<float> yv_host_depth_store_source : register(t0);
#else
Texture2DMS<float> yv_host_depth_store_source : register(t0);
#endif

RWBuffer<uint4> yv_edram : register(u0);

uint LoadSample(uint x, uint y) {
#if MSAA == 0
  return asuint(yv_host_depth_store_source.Load(int3(x, y, 0)));
#elif MSAA == 1
  const bool is_precompiled = Field(yv_host_depth_store_render_target, 16, 1) != 0;
  const uint sample_index = is_precompiled ? 1 - (y & 1) : 3 * (y & 1);
  return asuint(yv_host_depth_store_source.Load(int2(x, y >> 1), sample_index));
#else
  return asuint(yv_host_depth_store_source.Load(int2(x >> 1, y >> 1), (x & 1) | ((y & 1) << 1)));
#endif
}

[numthreads(8, 8, 1)]
void main(uint3 thread : SV_DispatchThreadID) {
  const uint target = yv_host_depth_store_render_target;
  Surface surface = (Surface)0;
  surface.pitch_tiles = Field(target, 0, 10);
  surface.scale = uint2(Field(target, 10, 3), Field(target, 13, 3));

  // The rectangle is given in eights of the guest's pixels.
  const uint rectangle = yv_host_depth_store_rectangle;
  const uint2 unit = (8 * surface.scale) << SamplesPerPixelLog2(MSAA);
  if (thread.x * 8 >= (Field(rectangle, 20, 10) + 1) * unit.x) return;
  const uint2 position =
      uint2(Field(rectangle, 0, 10), Field(rectangle, 10, 10)) * unit + uint2(thread.x * 8, thread.y);

  const uint first = EdramWord(surface, position) >> 2;
  [unroll]
  for (uint i = 0; i < 2; ++i) {
    const uint x = position.x + i * 4;
    yv_edram[first + i] = uint4(LoadSample(x, position.y), LoadSample(x + 1, position.y),
                                LoadSample(x + 2, position.y), LoadSample(x + 3, position.y));
  }
}
