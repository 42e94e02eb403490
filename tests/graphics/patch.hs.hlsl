struct Point {
  float3 position : POSITION;
};

struct Factors {
  float edges[4] : SV_TessFactor;
  float inside[2] : SV_InsideTessFactor;
};

Factors MakeFactors(InputPatch<Point, 4> corners) {
  Factors factors;
  factors.edges[0] = factors.edges[1] = factors.edges[2] = factors.edges[3] = 8;
  factors.inside[0] = factors.inside[1] = 8;
  return factors;
}

[domain("quad")]
[partitioning("integer")]
[outputtopology("triangle_cw")]
[outputcontrolpoints(4)]
[patchconstantfunc("MakeFactors")]
Point main(InputPatch<Point, 4> corners, uint index : SV_OutputControlPointID) {
  return corners[index];
}
