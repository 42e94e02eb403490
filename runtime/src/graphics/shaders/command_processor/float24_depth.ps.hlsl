// Brings the depth of a draw without a pixel shader to the precision of the guest's floats, which
// have 4 bits of exponent and 20 of mantissa: to the nearest with ROUND, else downwards. The host
// keeps the guest's 0 to 2 as 0 to 1.
//
// It runs for each sample, as a guest's pixel shader then does: both have to find the same depth.

static const uint kSmallestNormal = 0x38800000;  // 2^-14
static const uint kSmallest = 0x2E800000;        // 2^-34

#ifdef ROUND
uint Encode(uint bits) {
  if (bits < kSmallestNormal) {
    bits = ((bits & 0x7FFFFF) | 0x800000) >> min(113 - (bits >> 23), 24);
  } else {
    bits -= 112 << 23;
  }
  return (bits + 3 + ((bits >> 3) & 1)) >> 3;
}

float Decode(uint float24) {
  if (float24 < (1 << 20)) return float(float24) * asfloat(kSmallest);
  return asfloat((float24 << 3) + (112 << 23));
}

float main(sample float4 position : SV_Position) : SV_Depth {
  return Decode(Encode(asuint(saturate(2 * position.z)) & 0x7FFFFFFF)) / 2;
}
#else
float main(sample float4 position : SV_Position) : SV_DepthLessEqual {
  const uint bits = asuint(saturate(2 * position.z)) & 0x7FFFFFFF;
  if (bits < kSmallest) return 0;
  const uint dropped = uint(max(116 - int(bits >> 23), 3));
  return asfloat(bits >> dropped << dropped) / 2;
}
#endif
