// Tells what is behind its descriptors.
Texture2D<float4> colors : register(t0);
Texture2D<uint4> integers : register(t1);
Buffer<uint> words : register(t2);
SamplerState point_clamp : register(s0);

cbuffer Constants : register(b0) {
  uint word;
};
cbuffer Table : register(b1) {
  float4 first_row;
};

RWBuffer<float4> results : register(u0);

[numthreads(1, 1, 1)]
void main() {
  results[0] = colors.SampleLevel(point_clamp, float2(0.5, 0.5), 0);
  results[1] = float4(integers.Load(int3(0, 0, 0)));
  results[2] = float4(words[word], words[word + 1], 0, 0);
  results[3] = first_row;
}
