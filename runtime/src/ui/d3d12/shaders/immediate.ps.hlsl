Texture2D<float4> image : register(t0);
SamplerState image_sampler : register(s0);

float4 main(float2 place : TEXCOORD0, float4 color : TEXCOORD1) : SV_Target {
  return image.SampleLevel(image_sampler, place, 0) * color;
}
