// Fills a region of the EDRAM buffer with one value; a thread writes eight samples of a row.
//
// Variants: BYTES_LOG2 2 or 3; SCALED.
#include "edram.hlsli"

cbuffer push_consts_yv : register(b0) {
  uint2 yv_resolve_clear_value;
  uint yv_resolve_edram_info;
  uint yv_resolve_coordinate_info;
};

RWBuffer<uint4> yv_resolve_edram : register(u0);

[numthreads(8, 8, 1)]
void main(uint3 thread : SV_DispatchThreadID) {
  const Region region = UnpackRegion(yv_resolve_edram_info, yv_resolve_coordinate_info);
  const uint2 position = uint2(thread.x * 8, thread.y);
  if (position.x >= (region.width << region.samples_log2.x)) return;

  const uint first = EdramWord(region.surface, (region.origin << region.samples_log2) + position) >> 2;
  const uint4 words = BYTES_LOG2 == 2 ? yv_resolve_clear_value.xxxx : yv_resolve_clear_value.xyxy;
  [unroll]
  for (uint i = 0; i < (8 << BYTES_LOG2) / 16; ++i) yv_resolve_edram[first + i] = words;
}
