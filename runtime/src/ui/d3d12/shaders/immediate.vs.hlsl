cbuffer Constants : register(b0) {
  float2 coordinate_space_size_inverse;
};

struct Output {
  float2 place : TEXCOORD0;
  float4 color : TEXCOORD1;
  float4 position : SV_Position;
};

Output main(float2 position : POSITION, float2 place : TEXCOORD0, float4 color : COLOR) {
  Output output;
  output.place = place;
  output.color = color;
  output.position =
      float4(position * coordinate_space_size_inverse * float2(2, -2) + float2(-1, 1), 0, 1);
  return output;
}
