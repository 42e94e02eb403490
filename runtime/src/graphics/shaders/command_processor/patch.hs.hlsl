// A patch with CORNERS corners and POINTS control points, divided alike everywhere: in whole steps
// when DISCRETE.

#include "tessellation.hlsli"

Factors MakeFactors() {
  const float factor = yv_tessellation_factor_range.y;
  Factors factors;
  for (int i = 0; i < CORNERS; ++i) factors.edges[i] = factor;
#if CORNERS == 3
  factors.inside = factor;
#else
  factors.inside[0] = factors.inside[1] = factor;
#endif
  return factors;
}

[domain(DOMAIN)]
#ifdef DISCRETE
[partitioning("integer")]
#else
[partitioning("fractional_even")]
#endif
[outputtopology("triangle_cw")]
[outputcontrolpoints(POINTS)]
[patchconstantfunc("MakeFactors")]
IndexPoint main(InputPatch<IndexPoint, POINTS> points, uint index : SV_OutputControlPointID) {
  return points[index];
}
