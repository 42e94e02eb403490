// The lighting that guest_shaders.cpp has as microcode, with the same bindings.
cbuffer Constants : register(b1) {
  float4 unpack;  // 2, -1, the specular power
  float4 eye;
  float4 ambient;
  float4 light_places[2];  // w: the reciprocal of its reach, squared
  float4 light_colors[2];
};
Texture2DArray<float4> colors : register(t1);
Texture2DArray<float4> normals : register(t3);
SamplerState color_sampler : register(s0);
SamplerState normal_sampler : register(s1);

float4 main(float4 place : TEXCOORD0) : SV_Target {
  const float4 color = colors.Sample(color_sampler, float3(place.xy, 0));
  const float3 normal =
      normalize(normals.Sample(normal_sampler, float3(place.xy, 0)).xyz * unpack.x + unpack.y);
  const float3 to_eye = normalize(eye.xyz - place.xyz);
  float3 lit = color.rgb * ambient.rgb;
  [unroll] for (int i = 0; i < 2; ++i) {
    const float3 path = light_places[i].xyz - place.xyz;
    const float3 to_light = normalize(path);
    const float strength = saturate(1 - dot(path, path) * light_places[i].w);
    const float diffuse = saturate(dot(normal, to_light));
    const float specular = pow(saturate(dot(normal, normalize(to_light + to_eye))), unpack.z);
    lit += (color.rgb * diffuse + specular) * strength * light_colors[i].rgb;
  }
  return float4(lit, color.a);
}
