cbuffer Constants : register(b0) {
  float4 place;  // left, top, width, height
};

struct Output {
  float2 place : TEXCOORD0;
  float4 position : SV_Position;
};

Output main(uint vertex : SV_VertexID) {
  Output output;
  output.place = float2(vertex & 1, vertex >> 1);
  output.position = float4(place.xy + output.place * place.zw, 0, 1);
  return output;
}
