// A patch with CORNERS corners, whose edges have factors of their own. The guest counts the edges
// from another corner than the host.

#include "tessellation.hlsli"

Factors MakeFactors(InputPatch<FactorPoint, CORNERS> edges) {
  Factors factors;
#if CORNERS == 3
  for (int i = 0; i < 3; ++i) factors.edges[i] = edges[(i + 1) % 3].factor;
  factors.inside = min(min(edges[0].factor, edges[1].factor), edges[2].factor);
#else
  for (int i = 0; i < 4; ++i) factors.edges[i] = edges[(i + 3) % 4].factor;
  factors.inside[0] = min(edges[0].factor, edges[2].factor);
  factors.inside[1] = min(edges[1].factor, edges[3].factor);
#endif
  return factors;
}

[domain(DOMAIN)]
[partitioning("fractional_even")]
[outputtopology("triangle_cw")]
[outputcontrolpoints(1)]
[patchconstantfunc("MakeFactors")]
IndexPoint main(InputPatch<FactorPoint, CORNERS> edges, uint patch : SV_PrimitiveID) {
  return MakeIndexPoint(patch);
}
