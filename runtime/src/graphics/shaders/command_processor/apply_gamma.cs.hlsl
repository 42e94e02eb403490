// Puts the guest's frame through its gamma ramp: the table, or with PWL the curve of straight
// pieces. With LUMA the alpha is what FXAA looks for edges in.

cbuffer push_consts_yv : register(b0) {
  uint2 yv_apply_gamma_size;
};
Texture2D<float4> yv_apply_gamma_source : register(t1);
RWTexture2D<float4> yv_apply_gamma_dest : register(u0);

#ifdef PWL
Buffer<uint4> yv_apply_gamma_ramp : register(t0);

float ApplyRamp(float value, uint channel) {
  const uint input = uint(saturate(value) * 1023 + 0.5);
  const uint2 base_and_delta = yv_apply_gamma_ramp[(input >> 3) * 3 + channel].xy;
  return min((base_and_delta.x + base_and_delta.y * (input & 7) / 8.0) / (1023 * 64), 1);
}
#else
Buffer<float4> yv_apply_gamma_ramp : register(t0);

float ApplyRamp(float value, uint channel) {
  const float3 entry = yv_apply_gamma_ramp[uint(saturate(value) * 255 + 0.5)].bgr;
  return entry[channel];
}
#endif

[numthreads(16, 8, 1)]
void main(uint2 pixel : SV_DispatchThreadID) {
  if (any(pixel >= yv_apply_gamma_size)) return;
  const float3 source = yv_apply_gamma_source[pixel].rgb;
  const float3 color =
      float3(ApplyRamp(source.r, 0), ApplyRamp(source.g, 1), ApplyRamp(source.b, 2));
#ifdef LUMA
  yv_apply_gamma_dest[pixel] = float4(color, dot(color, float3(0.299, 0.587, 0.114)));
#else
  yv_apply_gamma_dest[pixel] = float4(color, 1);
#endif
}
