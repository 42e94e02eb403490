// Copies the guest's frame as it is, where formats or swizzles forbid a plain copy.

cbuffer YvNativePresentConstants : register(b0) {
  uint2 yv_native_present_size;
};
Texture2D<float4> yv_native_present_source : register(t0);
RWTexture2D<float4> yv_native_present_dest : register(u0);

[numthreads(16, 8, 1)]
void main(uint2 pixel : SV_DispatchThreadID) {
  if (any(pixel >= yv_native_present_size)) return;
  yv_native_present_dest[pixel] = yv_native_present_source[pixel];
}
