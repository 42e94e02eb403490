Texture2D<float4> surface : register(t0);
SamplerState smooth : register(s0);

float4 main(float2 place : TEXCOORD0) : SV_Target { return surface.SampleLevel(smooth, place, 0); }
