// What the stages in front of a guest's domain shader share.
#ifndef TESSELLATION_HLSLI
#define TESSELLATION_HLSLI

#include "../guest_memory.hlsli"

// The beginning of SystemConstants.
cbuffer yv_system_cbuffer : register(b0) {
  uint yv_flags;
  float2 yv_tessellation_factor_range;
  uint yv_line_loop_closing_index;
  uint yv_vertex_index_endian;
  uint yv_vertex_index_offset;
  uint2 yv_vertex_index_min_max;
};

struct IndexPoint {
  float index : YVVERTEXID;
};

struct FactorPoint {
  float factor : YVTESSFACTOR;
};

uint SwapIndex(uint index) { return EndianSwap32(index.xxxx, yv_vertex_index_endian).x; }

IndexPoint MakeIndexPoint(uint index) {
  IndexPoint result;
  result.index = float(clamp((index + yv_vertex_index_offset) & 0xFFFFFF, yv_vertex_index_min_max.x,
                             yv_vertex_index_min_max.y));
  return result;
}

#if CORNERS == 3
#define DOMAIN "tri"
struct Factors {
  float edges[3] : SV_TessFactor;
  float inside : SV_InsideTessFactor;
};
#elif CORNERS == 4
#define DOMAIN "quad"
struct Factors {
  float edges[4] : SV_TessFactor;
  float inside[2] : SV_InsideTessFactor;
};
#endif

#endif
