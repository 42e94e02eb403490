cbuffer Constants : register(b0) {
  float4 rectangle;  // left, top, right, bottom
  float4 color;
};

struct Output {
  float4 color : COLOR;
  float4 position : SV_Position;
};

Output main(uint vertex : SV_VertexID) {
  Output output;
  output.color = color;
  output.position =
      float4(vertex & 1 ? rectangle.z : rectangle.x, vertex & 2 ? rectangle.w : rectangle.y, 0, 1);
  return output;
}
