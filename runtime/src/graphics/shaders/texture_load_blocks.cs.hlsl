// Loads textures whose blocks of 4 x 4 texels are decoded. CONVERT names one of the functions here
// that give a row of a block: in as many words as its texels need.
#include "texture_load.hlsli"

// A value for each texel of a row, left to right.

uint4 Split(uint bits, uint width) {
  return (uint4(bits, bits, bits, bits) >> (uint4(0, 1, 2, 3) * width)) & ((1u << width) - 1);
}

uint Join8(uint4 values) {
  return values.x | (values.y << 8) | (values.z << 16) | (values.w << 24);
}

uint2 Join16(uint4 values) { return values.xz | (values.yw << 16); }

// Index 0 and 1 are the two ends; those from 2 on go from the first to the second in `steps`.
uint4 Interpolate(uint first, uint second, uint4 indices, uint steps) {
  const uint4 way = indices < 2 ? indices * steps : indices - 1;
  return (first * (steps - way) + second * way) / steps;
}

uint4 FourBitValues(uint2 block, uint row) {
  return Split((row < 2 ? block.x : block.y) >> (16 * (row & 1)), 4);
}

// Two ends of a byte, and 3 bits for each texel. Ends in rising order leave room for 0 and 255.
uint4 InterpolatedValues(uint2 block, uint row) {
  const uint first = block.x & 0xFF;
  const uint second = (block.x >> 8) & 0xFF;
  const uint two_rows = row < 2 ? (block.x >> 16) | (block.y << 16) : block.y >> 8;
  const uint4 indices = Split(two_rows >> (12 * (row & 1)), 3);
  if (first > second) return Interpolate(first, second, indices, 7);
  return indices < 6 ? Interpolate(first, second, indices, 5) : (indices - 6) * 0xFF;
}

uint3 Rgb8Of565(uint color) {
  const uint3 fields = uint3(color >> 11, (color >> 5) & 0x3F, color & 0x1F);
  return (fields << uint3(3, 2, 3)) | (fields >> uint3(2, 4, 2));
}

// Two ends of 5:6:5 bits, and 2 bits for each texel. Without alpha.
uint4 Colors(uint2 block, uint row, uint steps) {
  const uint3 first = Rgb8Of565(block.x & 0xFFFF);
  const uint3 second = Rgb8Of565(block.x >> 16);
  const uint4 indices = Split(block.y >> (8 * row), 2);
  return Interpolate(first.r, second.r, indices, steps) |
         (Interpolate(first.g, second.g, indices, steps) << 8) |
         (Interpolate(first.b, second.b, indices, steps) << 16);
}

// The rows

// Ends in rising order have one colour between them, and the last index is transparent.
uint4 Dxt1Row(uint2 block, uint row) {
  if ((block.x & 0xFFFF) > (block.x >> 16)) return Colors(block, row, 3) | 0xFF000000;
  return Split(block.y >> (8 * row), 2) == 3 ? 0 : Colors(block, row, 2) | 0xFF000000;
}

uint4 Dxt3Row(uint4 block, uint row) {
  return Colors(block.zw, row, 3) | ((FourBitValues(block.xy, row) * 0x11) << 24);
}

uint4 Dxt5Row(uint4 block, uint row) {
  return Colors(block.zw, row, 3) | (InterpolatedValues(block.xy, row) << 24);
}

uint2 DxnRow(uint4 block, uint row) {
  return Join16(InterpolatedValues(block.xy, row) | (InterpolatedValues(block.zw, row) << 8));
}

uint Dxt3ARow(uint2 block, uint row) { return Join8(FourBitValues(block, row) * 0x11); }

uint Dxt5ARow(uint2 block, uint row) { return Join8(InterpolatedValues(block, row)); }

// Red is the highest bit, alpha the lowest; the host has blue, green, red and alpha from below.
uint2 Dxt3AAs1111Row(uint2 block, uint row) {
  const uint4 bits = FourBitValues(block, row);
  const uint4 ones = ((bits & 2) >> 1) | ((bits & 4) << 2) | ((bits & 8) << 5) | ((bits & 1) << 12);
  return Join16(ones * 0xF);
}

// Two ends of two bytes, green before red.
uint2 Ctx1Row(uint2 block, uint row) {
  const uint4 ends = Split(block.x, 8);
  const uint4 indices = Split(block.y >> (8 * row), 2);
  return Join16(Interpolate(ends.y, ends.w, indices, 3) |
                (Interpolate(ends.x, ends.z, indices, 3) << 8));
}

void WriteRow(uint element, uint4 left, uint4 right, uint row) {
#if GUEST_SIZE_LOG2 == 4 && HOST_SIZE == 16
  yv_texture_load_dest[element] = CONVERT(left, row);
  yv_texture_load_dest[element + 1] = CONVERT(right, row);
#elif GUEST_SIZE_LOG2 == 4
  yv_texture_load_dest[element] = uint4(CONVERT(left, row), CONVERT(right, row));
#elif HOST_SIZE == 16
  yv_texture_load_dest[element] = CONVERT(left.xy, row);
  yv_texture_load_dest[element + 1] = CONVERT(left.zw, row);
  yv_texture_load_dest[element + 2] = CONVERT(right.xy, row);
  yv_texture_load_dest[element + 3] = CONVERT(right.zw, row);
#elif HOST_SIZE == 8
  yv_texture_load_dest[element] = uint4(CONVERT(left.xy, row), CONVERT(left.zw, row));
  yv_texture_load_dest[element + 1] = uint4(CONVERT(right.xy, row), CONVERT(right.zw, row));
#else
  yv_texture_load_dest[element] = uint4(CONVERT(left.xy, row), CONVERT(left.zw, row),
                                        CONVERT(right.xy, row), CONVERT(right.zw, row));
#endif
}

[numthreads(8, 16, 1)]
void main(uint3 thread : SV_DispatchThreadID) {
  if (!HasWork(thread)) return;
  const uint4 left = ReadUnit(thread, 0);
  const uint4 right = ReadUnit(thread, 1);
  const uint height = yv_texture_load_height_texels;
  for (uint row = 0; row < min(4, height - 4 * thread.y); ++row) {
    WriteRow(HostElement(thread, 4 * thread.y + row, height), left, right, row);
  }
}
