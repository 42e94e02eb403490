Texture2D<float4> surface : register(t0);
SamplerState smooth : register(s0);

float4 main(float3 normal : NORMAL, float2 place : TEXCOORD0) : SV_Target {
  const float3 to_light = normalize(float3(-0.5, 0.7, -0.6));
  const float light = 0.15 + 0.85 * saturate(dot(normalize(normal), to_light));
  return float4(surface.Sample(smooth, place).rgb * light, 1);
}
