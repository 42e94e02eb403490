struct Point {
  float index : TEXCOORD0;
};

struct Factors {
  float edges[3] : SV_TessFactor;
  float inside : SV_InsideTessFactor;
};

Factors MakeFactors(InputPatch<Point, 3> corners) {
  Factors factors;
  factors.edges[0] = factors.edges[1] = factors.edges[2] = factors.inside = 3;
  return factors;
}

[domain("tri")]
[partitioning("integer")]
[outputtopology("triangle_cw")]
[outputcontrolpoints(3)]
[patchconstantfunc("MakeFactors")]
Point main(InputPatch<Point, 3> corners, uint index : SV_OutputControlPointID) {
  return corners[index];
}
