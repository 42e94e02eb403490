// What all texture loads share: a thread reads two units of one row of guest blocks, in the host's
// byte order, and writes what they become in rows without tiles.
//
// GUEST_SIZE_LOG2 is the size of a guest block, HOST_SIZE that of what it becomes in one row. With
// SCALED the source is scaled memory, and the sizes are the host's.
#include "bit_fields.hlsli"
#include "guest_memory.hlsli"

cbuffer push_consts_yv : register(b0) {
  uint yv_texture_load_is_tiled_3d_endian_scale;
  uint yv_texture_load_guest_offset;
  uint yv_texture_load_guest_pitch_aligned;  // blocks when tiled, else bytes
  uint yv_texture_load_guest_z_stride_block_rows_aligned;
  uint3 yv_texture_load_size_blocks;
  uint yv_texture_load_host_offset;
  uint yv_texture_load_host_pitch;
  uint yv_texture_load_height_texels;
};

#if GUEST_SIZE_LOG2 == 0
#define UNIT_SIZE 8
Buffer<uint2> yv_texture_load_source : register(t0);
#else
#define UNIT_SIZE 16
Buffer<uint4> yv_texture_load_source : register(t0);
#endif
RWBuffer<uint4> yv_texture_load_dest : register(u0);

static const uint kUnitBlocks = UNIT_SIZE >> GUEST_SIZE_LOG2;

uint Setting(uint first_bit, uint width) {
  return Field(yv_texture_load_is_tiled_3d_endian_scale, first_bit, width);
}
bool IsTiled() { return Setting(0, 1) != 0; }
bool Is3D() { return Setting(1, 1) != 0; }
uint Endian() { return Setting(2, 2); }
uint2 Scale() { return uint2(Setting(4, 3), Setting(7, 3)); }

uint GuestOffset(uint3 block) {
  const uint pitch = yv_texture_load_guest_pitch_aligned;
  const uint rows = yv_texture_load_guest_z_stride_block_rows_aligned;
  if (!IsTiled()) return (block.z * rows + block.y) * pitch + (block.x << GUEST_SIZE_LOG2);
  if (Is3D()) return TiledOffset3D(block, pitch, rows, GUEST_SIZE_LOG2);
  return TiledOffset2D(block.xy, pitch, GUEST_SIZE_LOG2);
}

// `index`: 0 or 1. A unit of 8 bytes is in the first two words.
uint4 ReadUnit(uint3 thread, uint index) {
  const uint2 unit = uint2(2 * thread.x + index, thread.y);
#ifdef SCALED
  const uint2 guest_unit = unit / Scale();
  const uint offset =
      ScaledOffset(GuestOffset(uint3(guest_unit.x * kUnitBlocks, guest_unit.y, thread.z)),
                   unit - guest_unit * Scale(), Scale(), UNIT_SIZE);
#else
  const uint offset = GuestOffset(uint3(unit.x * kUnitBlocks, unit.y, thread.z));
#endif
  const uint element = (yv_texture_load_guest_offset + offset) / UNIT_SIZE;
#if GUEST_SIZE_LOG2 == 0
  return yv_texture_load_source[element].xyxy;
#elif GUEST_SIZE_LOG2 == 1
  return EndianSwap16(yv_texture_load_source[element], Endian());
#else
  return EndianSwap32(yv_texture_load_source[element], Endian());
#endif
}

bool HasWork(uint3 thread) {
  return thread.x * 2 * kUnitBlocks < yv_texture_load_size_blocks.x &&
         thread.y < yv_texture_load_size_blocks.y;
}

// The first of the thread's elements in a row of a slice that has `rows`.
uint HostElement(uint3 thread, uint row, uint rows) {
  return (yv_texture_load_host_offset + (thread.z * rows + row) * yv_texture_load_host_pitch +
          thread.x * 2 * kUnitBlocks * HOST_SIZE) / 16;
}
