// Takes one of the host's texels for each of the guest's out of scaled memory, and packs them as
// the guest would have them. A thread stands for one texel.

#include "../guest_memory.hlsli"

cbuffer YvResolveDownscaleConstants : register(b0) {
  uint2 scale;
  uint texel_size_log2;
  uint group_count;
  uint takes_center;
};
Buffer<uint> source : register(t0);
RWBuffer<uint> dest : register(u0);

// The byte at which the chosen host texel of a guest texel begins.
uint SourceOffset(uint texel) {
  const uint unit_size = texel_size_log2 == 0 ? 8 : 16;
  const uint offset = texel << texel_size_log2;
  const uint2 chosen = takes_center != 0 ? scale / 2 : uint2(0, 0);
  // The host's texels of a row go on from one of its units to the next.
  const uint in_row = (offset % unit_size) * scale.x + (chosen.x << texel_size_log2);
  return ScaledOffset(offset - offset % unit_size, uint2(in_row / unit_size, chosen.y), scale,
                      unit_size) + in_row % unit_size;
}

[numthreads(32, 32, 1)]
void main(uint3 group : SV_GroupID, uint index : SV_GroupIndex) {
  if (group.x >= group_count) return;
  const uint texel = group.x * 1024 + index;

  if (texel_size_log2 >= 2) {
    const uint words = 1u << (texel_size_log2 - 2);
    const uint first = SourceOffset(texel) / 4;
    for (uint i = 0; i < words; ++i) dest[texel * words + i] = source[first + i];
    return;
  }

  // The first of the texels that share a word gathers them all.
  const uint texels_in_word = 4u >> texel_size_log2;
  if (texel % texels_in_word != 0) return;
  const uint bits = 8u << texel_size_log2;
  uint word = 0;
  for (uint j = 0; j < texels_in_word; ++j) {
    const uint offset = SourceOffset(texel + j);
    word |= ((source[offset / 4] >> (offset % 4 * 8)) & ((1u << bits) - 1)) << (j * bits);
  }
  dest[texel / texels_in_word] = word;
}
