struct Point {
  float3 position : POSITION;
};

// Four corners of a square in the picture's lower right.
Point main(uint vertex : SV_VertexID) {
  Point output;
  output.position = float3(0.3 + 0.6 * (vertex & 1), -0.95 + 0.7 * (vertex >> 1), 0.3);
  return output;
}
