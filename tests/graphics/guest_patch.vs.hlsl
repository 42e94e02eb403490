struct Point {
  float index : TEXCOORD0;
};

Point main(uint vertex : SV_VertexID) {
  Point output;
  output.index = vertex;
  return output;
}
