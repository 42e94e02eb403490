// Copies colour by way of numbers: decodes the samples, averages and scales them, and encodes the
// result in the texture's format.
//
// Variants: BYTES_LOG2 0 to 4; SCALED; ONLY_8888, where source and texture have that format: software
// drivers compute all cases of a switch.
#include "resolve_copy.hlsli"

Buffer<uint> yv_resolve_edram : register(t0);

// As xenos::TextureFormat.
static const uint k_1_5_5_5 = 3;
static const uint k_5_6_5 = 4;
static const uint k_6_5_5 = 5;
static const uint k_8_8_8_8 = 6;
static const uint k_2_10_10_10 = 7;
static const uint k_8_8 = 10;
static const uint k_8_8_8_8_A = 14;
static const uint k_4_4_4_4 = 15;
static const uint k_10_11_11 = 16;
static const uint k_11_11_10 = 17;
static const uint k_16 = 24;
static const uint k_16_16 = 25;
static const uint k_16_16_16_16 = 26;
static const uint k_16_16_FLOAT = 31;
static const uint k_16_16_16_16_FLOAT = 32;
static const uint k_8_8_8_8_AS_16_16_16_16 = 50;
static const uint k_2_10_10_10_AS_16_16_16_16 = 54;
static const uint k_10_11_11_AS_16_16_16_16 = 55;
static const uint k_11_11_10_AS_16_16_16_16 = 56;

#ifdef ONLY_8888
uint TextureFormat() { return k_8_8_8_8; }
#else
uint TextureFormat() { return DestFormat(); }
#endif

static const uint kPixelsPerThread = BYTES_LOG2 == 0 ? 8 : BYTES_LOG2 == 4 ? 2 : 4;

float3 Decode7e3(uint3 fields) {
  const float3 denormal = float3(fields) * (1.0 / 512.0);
  const float3 normal = asfloat((fields << 16) + (124 << 23));
  return fields < 0x80 ? denormal : normal;
}

// The high word of a 32-bit sample is 0.
float4 Decode(uint2 words, uint format) {
  const uint4 tens = (words.x >> uint4(0, 10, 20, 30)) & 0x3FF;
  const uint4 halves = (words.xxyy >> uint4(0, 16, 0, 16)) & 0xFFFF;
  switch (format) {
    case kTarget_8_8_8_8:
    case kTarget_8_8_8_8_GAMMA:
      return float4((words.x >> uint4(0, 8, 16, 24)) & 0xFF) * (1.0 / 255.0);
    case kTarget_2_10_10_10:
    case kTarget_2_10_10_10_AS_10_10_10_10:
      return float4(tens) * float4((1.0 / 1023.0).xxx, 1.0 / 3.0);
    case kTarget_2_10_10_10_FLOAT:
    case kTarget_2_10_10_10_FLOAT_AS_16_16_16_16:
      return float4(Decode7e3(tens.rgb), float(tens.a) * (1.0 / 3.0));
    case kTarget_16_16:
    case kTarget_16_16_16_16:
      return max(float4(int4(halves << 16) >> 16) * (32.0 / 32767.0), -1.0);
    case kTarget_16_16_FLOAT:
    case kTarget_16_16_16_16_FLOAT:
      return f16tof32(halves);
    default:
      return float4(asfloat(words), 0, 0);
  }
}

float4 LoadSample(Region region, uint word) {
  uint2 words = uint2(yv_resolve_edram[word], 0);
  [branch]
  if (region.surface.words_per_sample_log2 != 0) words.y = yv_resolve_edram[word + 1];
  return Decode(words, region.format);
}

// The thread's pixels, from `pixel` on. They share one loop over the samples: on a software driver
// a loop costs as much as the loads in it.
void ResolvePixels(Region region, uint2 pixel, out float4 colors[kPixelsPerThread]) {
  const uint words_log2 = region.surface.words_per_sample_log2;
  uint first_words[kPixelsPerThread];
  precise float4 sums[kPixelsPerThread];
  uint first_of_four;
  [unroll]
  for (uint i = 0; i < kPixelsPerThread; ++i) {
    const uint x = max(pixel.x + i, region.first_drawn.x);
    if (i % 4 == 0) first_of_four = SourceWord(region, uint2(x & ~3u, pixel.y));
    first_words[i] = first_of_four + ((x & 3) << (region.samples_log2.x + words_log2));
    sums[i] = LoadSample(region, first_words[i]);
  }

  const uint count = SelectedSampleCount();
  [loop]
  for (uint sample_index = 1; sample_index < count; ++sample_index) {
    const uint2 position = SamplePosition(sample_index);
    const uint offset = (position.x << words_log2) + position.y * WordsPerRow(region.surface);
    [unroll]
    for (uint j = 0; j < kPixelsPerThread; ++j) {
      sums[j] += LoadSample(region, first_words[j] + offset);
    }
  }

  const float factor = asfloat((127 + ExponentBias() - int(firstbitlow(count))) << 23);
  [unroll]
  for (uint k = 0; k < kPixelsPerThread; ++k) {
    precise float4 color = sums[k] * factor;
    colors[k] = ExchangesRedAndBlue() ? color.bgra : color;
  }
}

// Fields of so many bits from the lowest on; NaN gives 0.
uint PackUnorm(float4 color, uint4 bits) {
  const float4 saturated = color > 0 ? min(color, 1) : 0;
  precise float4 rounded = saturated * float4((1u << bits) - 1) + 0.5;
  const uint4 fields = uint4(rounded);
  return fields.r | ((fields.g | ((fields.b | (fields.a << bits.b)) << bits.g)) << bits.r);
}

uint PackUnorm16(float2 pair) { return PackUnorm(float4(pair, 0, 0), uint4(16, 16, 0, 0)); }
uint PackHalves(float2 pair) { return f32tof16(pair.x) | (f32tof16(pair.y) << 16); }

// The bits of each channel; none for formats of floats.
uint4 UnormBits(uint format) {
  switch (format) {
    case k_1_5_5_5:
      return uint4(5, 5, 5, 1);
    case k_5_6_5:
      return uint4(5, 6, 5, 0);
    case k_6_5_5:
      return uint4(5, 5, 6, 0);
    case k_8_8:
      return uint4(8, 8, 0, 0);
    case k_4_4_4_4:
      return uint4(4, 4, 4, 4);
    case k_16:
      return uint4(16, 0, 0, 0);
    case k_8_8_8_8:
    case k_8_8_8_8_A:
    case k_8_8_8_8_AS_16_16_16_16:
      return uint4(8, 8, 8, 8);
    case k_2_10_10_10:
    case k_2_10_10_10_AS_16_16_16_16:
      return uint4(10, 10, 10, 2);
    case k_10_11_11:
    case k_10_11_11_AS_16_16_16_16:
      return uint4(11, 11, 10, 0);
    case k_11_11_10:
    case k_11_11_10_AS_16_16_16_16:
      return uint4(10, 11, 11, 0);
    case k_16_16:
      return uint4(16, 16, 0, 0);
    default:
      return 0;
  }
}

// A pixel of up to 32 bits.
uint Encode(float4 color) {
  if (BYTES_LOG2 == 0) return PackUnorm(color, uint4(8, 0, 0, 0));
  const uint4 bits = UnormBits(TextureFormat());
  if (bits.r != 0) return PackUnorm(color, bits);
  if (BYTES_LOG2 == 1) return f32tof16(color.r);
  return TextureFormat() == k_16_16_FLOAT ? PackHalves(color.rg) : asuint(color.r);
}

uint2 Encode64(float4 color) {
  switch (TextureFormat()) {
    case k_16_16_16_16:
      return uint2(PackUnorm16(color.rg), PackUnorm16(color.ba));
    case k_16_16_16_16_FLOAT:
      return uint2(PackHalves(color.rg), PackHalves(color.ba));
    default:
      return asuint(color.rg);
  }
}

[numthreads(8, 8, 1)]
void main(uint3 thread : SV_DispatchThreadID, uint3 group : SV_GroupID) {
  Region region = CopiedRegion();
#ifdef ONLY_8888
  region.format = kTarget_8_8_8_8;
  region.surface.words_per_sample_log2 = 0;
#else
  // `group.z` is always 0. When constants alone decide about most of a shader, Mesa's software
  // driver 22.3 compiles it anew for every dispatch, and never frees it.
  region.format += group.z;
#endif
  const uint2 pixel = uint2(thread.x * kPixelsPerThread, thread.y);
  if (pixel.x >= region.width) return;

  float4 colors[kPixelsPerThread];
  ResolvePixels(region, pixel, colors);

#if BYTES_LOG2 <= 1
  uint2 words = 0;
  [unroll]
  for (uint j = 0; j < kPixelsPerThread; ++j) {
    const uint bit = j * (8 << BYTES_LOG2);
    words[bit / 32] |= Encode(colors[j]) << (bit % 32);
  }
  Store(region, pixel, words);
#elif BYTES_LOG2 == 2
  Store(region, pixel,
        uint4(Encode(colors[0]), Encode(colors[1]), Encode(colors[2]), Encode(colors[3])));
#elif BYTES_LOG2 == 3
  Store(region, pixel, uint4(Encode64(colors[0]), Encode64(colors[1])));
  Store(region, pixel + uint2(2, 0), uint4(Encode64(colors[2]), Encode64(colors[3])));
#else
  Store(region, pixel, asuint(colors[0]));
  Store(region, pixel + uint2(1, 0), asuint(colors[1]));
#endif
}
