// The guest's frame, scaled to the rectangle that it is painted into.

cbuffer Constants : register(b0) {
  int2 output_offset;
  float2 output_size_inverse;
};

Texture2D<float4> frame : register(t0);
SamplerState bilinear : register(s0);

uint2 OutputPixel(float4 position) { return uint2(int2(position.xy) - output_offset); }

float3 SampleFrame(uint2 pixel) {
  return frame.SampleLevel(bilinear, (float2(pixel) + 0.5) * output_size_inverse, 0).rgb;
}
