// Depth that differs from sample to sample, with bits that the guest's format has no room for.
float main(float4 position : SV_Position, uint sample_index : SV_SampleIndex) : SV_Depth {
  const uint place = (uint(position.y) * 1000 + uint(position.x)) * 4 + sample_index;
  return asfloat(0x3E000001 + ((place * 2654435761u) >> 12) * 8);
}
