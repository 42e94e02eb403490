// Averages the samples, and frames the picture.
Texture2DMS<float4> samples : register(t0);
RWTexture2D<float4> picture : register(u0);

cbuffer Constants : register(b0) {
  uint2 size;
};

[numthreads(8, 8, 1)]
void main(uint2 place : SV_DispatchThreadID) {
  if (any(place >= size)) return;
  float4 sum = 0;
  for (int i = 0; i < 4; ++i) sum += samples.Load(place, i);
  const uint2 from_edge = min(place, size - 1 - place);
  const float shade = min(from_edge.x, from_edge.y) < 4 ? 0.25 : 1;
  picture[place] = float4(sum.rgb / 4 * shade, 1);
}
