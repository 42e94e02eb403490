// Copies words into the EDRAM buffer, around its end.
cbuffer Constants : register(b0) {
  uint first;
  uint size;
};
Buffer<uint> words : register(t0);
RWBuffer<uint> edram : register(u0);

[numthreads(64, 1, 1)]
void main(uint3 thread : SV_DispatchThreadID) { edram[(first + thread.x) % size] = words[thread.x]; }
