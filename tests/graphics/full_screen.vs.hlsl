// A triangle over the whole target.
struct Output {
  float2 place : TEXCOORD0;
  float4 position : SV_Position;
};

Output main(uint vertex : SV_VertexID) {
  Output output;
  output.place = float2(vertex & 1, vertex >> 1) * 2;
  output.position = float4(output.place * float2(2, -2) + float2(-1, 1), 0.5, 1);
  return output;
}
