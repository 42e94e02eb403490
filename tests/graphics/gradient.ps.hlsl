cbuffer Constants : register(b0) {
  float blue;
};

float4 main(float2 place : TEXCOORD0) : SV_Target { return float4(place, blue, 1); }
