// A rectangle, as a strip of four vertices.

cbuffer Constants : register(b0) {
  float2 rectangle_offset;
  float2 rectangle_size;
};

float4 main(uint vertex : SV_VertexID) : SV_Position {
  return float4(rectangle_offset + float2(vertex & 1, (vertex >> 1) & 1) * rectangle_size, 0, 1);
}
