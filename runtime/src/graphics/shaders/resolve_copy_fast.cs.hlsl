// Copies one sample of each pixel as it is: depth, and colour whose texture has the same format.
//
// Variants: BYTES_LOG2 2 or 3; MSAA_4X, where every other sample of a row is left out; SCALED.
#include "resolve_copy.hlsli"

#if BYTES_LOG2 == 3 && defined(MSAA_4X)
Buffer<uint2> yv_resolve_edram : register(t0);
#else
Buffer<uint4> yv_resolve_edram : register(t0);
#endif

// Takes one word of each of four pixels.
uint4 FillUndrawnColumns(Region region, uint x, uint4 pixels) {
  const uint first_drawn = x == 0 ? region.first_drawn.x : 0;
  if (first_drawn > 2) pixels.z = pixels.w;
  if (first_drawn > 1) pixels.y = pixels.z;
  if (first_drawn > 0) pixels.x = pixels.y;
  return pixels;
}

#if BYTES_LOG2 == 2

static const uint kPixelsPerThread = 8;

uint4 ExchangeRedAndBlue(uint4 pixels, uint format) {
  switch (format) {
    case kTarget_8_8_8_8:
    case kTarget_8_8_8_8_GAMMA:
      return ExchangeFields(pixels, 0xFF, 16);
    case kTarget_2_10_10_10:
    case kTarget_2_10_10_10_FLOAT:
    case kTarget_2_10_10_10_AS_10_10_10_10:
    case kTarget_2_10_10_10_FLOAT_AS_16_16_16_16:
      return ExchangeFields(pixels, 0x3FF, 20);
    default:
      return pixels;
  }
}

void CopyFourPixels(Region region, uint2 pixel) {
  const uint word = SourceWord(region, pixel);
  uint4 pixels = yv_resolve_edram[word >> 2];
#ifdef MSAA_4X
  const uint4 next = yv_resolve_edram[(word >> 2) + 1];
  pixels = (word & 1) != 0 ? uint4(pixels.yw, next.yw) : uint4(pixels.xz, next.xz);
#endif
  pixels = FillUndrawnColumns(region, pixel.x, pixels);
  if (ExchangesRedAndBlue()) pixels = ExchangeRedAndBlue(pixels, region.format);
  Store(region, pixel, pixels);
}

#else

static const uint kPixelsPerThread = 4;

void CopyFourPixels(Region region, uint2 pixel) {
  const uint word = SourceWord(region, pixel);
#ifdef MSAA_4X
  const uint element = word >> 1;
  const uint4 left = uint4(yv_resolve_edram[element], yv_resolve_edram[element + 2]);
  const uint4 right = uint4(yv_resolve_edram[element + 4], yv_resolve_edram[element + 6]);
#else
  const uint4 left = yv_resolve_edram[word >> 2];
  const uint4 right = yv_resolve_edram[(word >> 2) + 1];
#endif
  uint4 low = FillUndrawnColumns(region, pixel.x, uint4(left.xz, right.xz));
  uint4 high = FillUndrawnColumns(region, pixel.x, uint4(left.yw, right.yw));
  if (ExchangesRedAndBlue() &&
      (region.format == kTarget_16_16_16_16 || region.format == kTarget_16_16_16_16_FLOAT)) {
    const uint4 difference = (low ^ high) & 0xFFFF;
    low ^= difference;
    high ^= difference;
  }
  Store(region, pixel, uint4(low.x, high.x, low.y, high.y));
  Store(region, pixel + uint2(2, 0), uint4(low.z, high.z, low.w, high.w));
}

#endif

[numthreads(8, 8, 1)]
void main(uint3 thread : SV_DispatchThreadID) {
  const Region region = CopiedRegion();
  const uint2 pixel = uint2(thread.x * kPixelsPerThread, thread.y);
  if (pixel.x >= region.width) return;
  [unroll]
  for (uint i = 0; i < kPixelsPerThread; i += 4) CopyFourPixels(region, pixel + uint2(i, 0));
}
