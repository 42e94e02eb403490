// How texels lie in guest memory: tiled, in the guest's byte order, and scaled.
//
// Texture loads read by these rules what resolves have written by them.
#ifndef GUEST_MEMORY_HLSLI
#define GUEST_MEMORY_HLSLI

// Byte offsets of a block of 2^size_log2 bytes; `pitch` and `height` are in blocks. As
// texture_layout::TiledOffset2D and TiledOffset3D.

uint TiledOffset2D(uint2 block, uint pitch, uint size_log2) {
  const uint tile = ((pitch + 31) >> 5) * (block.y >> 5) + (block.x >> 5);
  const uint micro = ((block.x & 7) + ((block.y & 0xE) << 2)) << size_log2;
  const uint t =
      (tile << (size_log2 + 7)) + ((micro & ~0xFu) << 1) + ((block.y & 1) << 4) + (micro & 0xF);
  const uint bank = ((block.x >> 3) + ((block.y >> 2) & 2)) & 3;
  return ((t & ~0x1FFu) << 3) + ((t & 0x1C0) << 2) + (t & 0x3F) + ((block.y & 0x10) << 7) +
         (bank << 6);
}

uint TiledOffset3D(uint3 block, uint pitch, uint height, uint size_log2) {
  const uint tile_row = (block.y >> 4) + 2 * ((height + 31) >> 5) * (block.z >> 2);
  const uint tile = ((pitch + 31) >> 5) * tile_row + (block.x >> 5);
  const uint micro = ((block.x & 7) + ((block.y & 6) << 2)) << size_log2;
  const uint t = (((tile << (size_log2 + 6)) & 0x0FFFFFFF) << 2) + ((micro & ~0xFu) << 1) +
                 ((block.z & 3) << (size_log2 + 6)) + ((block.y & 1) << 4) + (micro & 0xF);
  const uint is_odd = ((block.y >> 3) + (block.z >> 2)) & 1;
  const uint bank = (((block.x >> 2) & 6) + (is_odd << 2)) & 6;
  return ((((t >> 3) & 0x38) | (is_odd << 6) | bank) << 5) + ((t & ~0x1FFu) << 3) + (t & 0x3F);
}

// A unit is what follows each other in one row of a tiled texture: 16 bytes, or 8 of one-byte
// blocks. In scaled memory each of the guest's is followed by those that the host has beside it,
// column by column.
uint ScaledOffset(uint guest_offset, uint2 sub_position, uint2 scale, uint unit_size) {
  return guest_offset * scale.x * scale.y + (sub_position.x * scale.y + sub_position.y) * unit_size;
}

// As xenos::Endian. Each exchange undoes itself, so the same functions serve both directions.
static const uint kEndian8In16 = 1;
static const uint kEndian8In32 = 2;
static const uint kEndian16In32 = 3;
static const uint kEndian8In64 = 4;
static const uint kEndian8In128 = 5;

uint4 SwapBytesOfHalves(uint4 words) {
  return ((words & 0x00FF00FF) << 8) | ((words >> 8) & 0x00FF00FF);
}

// Of 16-bit values, which the modes for whole words leave alone.
uint4 EndianSwap16(uint4 words, uint endian) {
  if (endian == kEndian8In16) words = SwapBytesOfHalves(words);
  return words;
}

uint4 EndianSwap32(uint4 words, uint endian) {
  if (endian == kEndian8In16 || endian == kEndian8In32) words = SwapBytesOfHalves(words);
  if (endian == kEndian8In32 || endian == kEndian16In32) words = (words << 16) | (words >> 16);
  return words;
}

uint4 EndianSwap64(uint4 words, uint endian) {
  const bool is_wide = endian == kEndian8In64;
  return EndianSwap32(is_wide ? words.yxwz : words, is_wide ? kEndian8In32 : endian);
}

uint4 EndianSwap128(uint4 words, uint endian) {
  const bool is_wide = endian == kEndian8In128;
  return EndianSwap64(is_wide ? words.zwxy : words, is_wide ? kEndian8In64 : endian);
}

#endif
