// The index buffer of an adaptive draw holds no indices, but a factor for each edge.

#include "tessellation.hlsli"

FactorPoint main(uint index : SV_VertexID) {
  FactorPoint result;
  result.factor = min(max(asfloat(SwapIndex(index)) + 1, yv_tessellation_factor_range.x),
                      yv_tessellation_factor_range.y);
  return result;
}
