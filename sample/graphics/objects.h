// The library's objects. They lie as the real library's do, because the title's own renderer reads
// them. All addresses of data in them are physical.
#pragma once

#include "graphics/registers.h"

namespace sample {

struct PixelPoint {
  be_s32 x, y;
};

struct PixelRect {
  be_s32 left, top, right, bottom;
};

struct VertexBuffer {
  be_u32 address;
  be_u32 size;
};

struct IndexBuffer {
  struct Kind {
    uint32_t unused : 29;
    uint32_t swap : 2;
    uint32_t is_wide : 1;
  };

  endian_store<Kind> kind;
  be_u32 unused[5];
  be_u32 address;
  be_u32 size;
};
static_assert(offsetof(IndexBuffer, address) == 24);

inline constexpr uint32_t kTileSide = 32;  // of a texture, in blocks

// The offset in bytes of the block at x, y. The pitch is in blocks too.
constexpr uint32_t TiledOffset(uint32_t x, uint32_t y, uint32_t pitch, uint32_t size_log2) {
  const uint32_t tile = (pitch / kTileSide * (y / kTileSide) + x / kTileSide) << (size_log2 + 7);
  const uint32_t within = ((x & 7) + ((y & 0xE) << 2)) << size_log2;
  const uint32_t mixed = tile + ((within & ~0xF) << 1) + ((y & 1) << 4) + (within & 0xF);
  return ((mixed & ~0x1FF) << 3) + ((mixed & 0x1C0) << 2) + (mixed & 0x3F) + ((y & 0x10) << 7) +
         (((x >> 3) + ((y >> 2) & 2)) % 4 << 6);
}

struct Texture {
  uint32_t width() const { return fetch.size.value().last_x + 1; }
  uint32_t height() const { return fetch.size.value().last_y + 1; }
  uint32_t pitch() const { return fetch.layout.value().pitch_in_32s * 32; }
  Format format() const { return fetch.base.value().format; }
  uint32_t address() const { return fetch.base.value().page * TextureFetch::kPageSize; }
  bool swaps_red_and_blue() const {
    return fetch.sampling.value().swizzle == TextureFetch::kSwizzleZyxw;
  }

  be_u32 unused[7];
  TextureFetch fetch;
};
static_assert(offsetof(Texture, fetch) == 0x1C);

struct TextureDescription {
  uint32_t width;
  uint32_t height;
  Format format;
  Addressing addressing = Addressing::kClamp;
  Filtering filtering = Filtering::kLinear;
  bool is_tiled = true;
  // Texels of 8888 are the words 0xAARRGGBB, or without the swap 0xAABBGGRR.
  bool swaps_red_and_blue = format == Format::k8888;
  uint32_t address = 0;
  uint32_t last_level = 0;
  uint32_t mip_address = 0;  // the small levels are packed into one tile
};

inline Texture MakeTexture(const TextureDescription& texture) {
  using Fetch = TextureFetch;
  const bool has_blocks = texture.format == Format::kDxt1 || texture.format == Format::kDxt5;
  const bool has_mips = texture.last_level != 0;
  const uint32_t pitch = AlignUp(texture.width, has_blocks ? 128 : 32);
  return {.fetch = {
              Fetch::Layout{Fetch::kType, texture.addressing, texture.addressing, pitch / 32,
                            texture.is_tiled},
              Fetch::Base{texture.format, has_blocks ? kSwapInHalves : kSwapInWords,
                          texture.address / Fetch::kPageSize},
              Fetch::Size{texture.width - 1, texture.height - 1},
              Fetch::Sampling{
                  .swizzle = texture.swaps_red_and_blue ? Fetch::kSwizzleZyxw : Fetch::kSwizzleXyzw,
                  .magnify = texture.filtering,
                  .minify = texture.filtering,
                  .between_levels = has_mips ? Filtering::kLinear : Filtering::kBaseLevel},
              Fetch::Levels{.last = texture.last_level},
              Fetch::Mips{.dimension = Fetch::kFlat,
                          .are_packed = has_mips,
                          .page = texture.mip_address / Fetch::kPageSize},
          }};
}

// A window onto the EDRAM, which has 2048 tiles of 80 x 16 samples.
struct Surface {
  struct Size {
    uint32_t unused : 3;
    uint32_t last_y : 15;
    uint32_t last_x : 14;
  };
  static constexpr uint32_t kTileCount = 2048;
  static constexpr uint32_t kTileWidth = 80;
  static constexpr uint32_t kTileHeight = 16;

  uint32_t width() const { return size.value().last_x + 1; }
  uint32_t height() const { return size.value().last_y + 1; }

  be_u32 unused[6];
  endian_store<SurfaceInfo> info;
  endian_store<TargetInfo> target;
  be_u32 unused_20;
  endian_store<Size> size;
};
static_assert(offsetof(Surface, target) == 0x1C);
static_assert(offsetof(Surface, size) == 0x24);

// The tiles of a surface with one sample or two, which lie above each other.
constexpr uint32_t TilesOf(uint32_t width, uint32_t height, uint32_t samples) {
  return AlignUp(width, Surface::kTileWidth) * AlignUp(height * samples, Surface::kTileHeight) /
         (Surface::kTileWidth * Surface::kTileHeight);
}

inline Surface MakeSurface(uint32_t width, uint32_t height, uint32_t samples, uint32_t first_tile) {
  return {.info = SurfaceInfo{AlignUp(width, Surface::kTileWidth), samples / 2},
          .target = TargetInfo{first_tile},
          .size = Surface::Size{.last_y = height - 1, .last_x = width - 1}};
}

// What a vertex consists of. The GPU does not need it: the vertex shaders' fetches say the same.
struct VertexDeclaration {
  enum Usage : uint8_t { kPosition = 0, kNormal = 3, kTextureCoordinate = 5, kColor = 10 };
  struct Type {
    Format format : 8;
    uint32_t is_signed : 24;
  };
  struct Element {
    be_u16 stream;
    be_u16 offset;
    endian_store<Type> type;
    uint8_t method;
    Usage usage;
    uint8_t usage_index;
    uint8_t unused;
  };

  be_u32 unused[6];
  be_u32 element_count;
  be_u32 unused_28[6];
  Element elements[4];
};
static_assert(offsetof(VertexDeclaration, element_count) == 24);
static_assert(offsetof(VertexDeclaration, elements) == 52);

// Tables are found by their offsets in the description, data by its offset from the shader's
// address.
struct ShaderDescription {
  struct Program {
    be_u32 offset;
    be_u32 size;
  };
  struct Variant {
    be_u32 program_offset;
    be_u32 unused;
  };
  // Constants that the shader brings itself. Those of pixel shaders count from 256.
  struct Literals {
    be_u32 unused[4];
    be_u32 table_size;
    be_u16 first_constant;
    be_u16 float_count;
    be_u32 offset;
  };
  // A second program, for draws without a pixel shader.
  static constexpr uint32_t kHasDepthVariant = 0x20;

  be_u32 flags;
  be_u32 unused[4];
  be_u32 literals_offset;  // 0 without any
  Variant variants[2];
  Program programs[2];
  Literals literals;
};
static_assert(offsetof(ShaderDescription, variants) == 24);

struct VertexShader {
  be_u32 unused[8];
  be_u32 address;
  be_u32 unused_36[209];
  ShaderDescription description;
};
static_assert(offsetof(VertexShader, address) == 32);
static_assert(offsetof(VertexShader, description) == 872);

struct PixelShader {
  be_u32 unused[6];
  be_u32 address;
  be_u32 unused_28[3];
  ShaderDescription description;
};
static_assert(offsetof(PixelShader, address) == 24);
static_assert(offsetof(PixelShader, description) == 40);

// The library's own two shaders, with which it clears. They lie in the image.
struct ClearShaders {
  struct Program {
    be_u32 word_count;
    be_u32 words[31];
  };
  static constexpr uint32_t kAddress = 0x82011000;

  Program programs[2];  // by stage
};

}  // namespace sample
