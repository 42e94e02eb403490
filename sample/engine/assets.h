// What zone files hold. A zone is read into physical memory as it is; the addresses in it count
// from its start until then.
#pragma once

#include "graphics/objects.h"
#include "guest/math.h"

namespace sample {

using AssetName = char[24];

enum class AssetType : uint32_t { kTexture, kVertexShader, kPixelShader, kMesh, kFont, kClip };

struct ZoneHeader {
  struct Entry {
    AssetName name;
    endian_store<AssetType> type;
    be_u32 offset;
  };

  be_u32 size;
  be_u32 asset_count;
  Entry assets[48];
};

struct MeshVertex {
  // Ten signed bits for each coordinate, x lowest.
  static uint32_t PackNormal(Vec3 normal) {
    const auto pack = [](float value) { return std::lround(value * 511) & 0x3FF; };
    return pack(normal.x) | pack(normal.y) << 10 | pack(normal.z) << 20;
  }

  Vec3 position;
  be_u32 normal;
  be_f32 u, v;
  be_u32 color;  // 0xAARRGGBB; the alpha is the share of the sky's light that gets there
};

// Triangles, with 16-bit indices.
struct Mesh {
  VertexBuffer vertices;
  IndexBuffer indices;
  Texture texture;
};

struct Font {
  // In texels. The corner is measured from the pen, at the top of the line.
  struct Glyph {
    be_f32 x, y, width, height;
    be_f32 left, top;
    be_f32 advance;
  };
  static constexpr char kFirst = ' ';
  static constexpr char kLast = '~';

  Texture texture;
  be_f32 line_height;
  Glyph glyphs[kLast - kFirst + 1];
};

// Compressed sound of one channel at 24,000 Hz.
struct Clip {
  be_u32 address;  // a virtual one, unlike the GPU's
  be_u32 packet_count;
  be_u32 frame_count;
};

template <class Asset>
extern const AssetType kTypeOf;
template <>
inline constexpr AssetType kTypeOf<Texture> = AssetType::kTexture;
template <>
inline constexpr AssetType kTypeOf<VertexShader> = AssetType::kVertexShader;
template <>
inline constexpr AssetType kTypeOf<PixelShader> = AssetType::kPixelShader;
template <>
inline constexpr AssetType kTypeOf<Mesh> = AssetType::kMesh;
template <>
inline constexpr AssetType kTypeOf<Font> = AssetType::kFont;
template <>
inline constexpr AssetType kTypeOf<Clip> = AssetType::kClip;

}  // namespace sample
