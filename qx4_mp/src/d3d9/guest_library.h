// The records of the guest's Direct3D library, as far as the renderer reads them.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

#include "d3d9/texture_fetch.h"
#include "zub/core/endian.h"
#include "zub/graphics/registers.h"

namespace qx4::d3d9 {

namespace reg = zub::graphics::reg;
using zub::be_f32;
using zub::be_s32;
using zub::be_u16;
using zub::be_u32;
using zub::be_u64;
using zub::endian_store;

enum Stage : uint32_t { kVertexStage, kPixelStage };
inline constexpr Stage kStages[] = {kVertexStage, kPixelStage};
template <class T>
using PerStage = std::array<T, 2>;

inline constexpr uint32_t kConstantCount = 256;  // float constants of a stage
inline constexpr uint32_t kSamplerCount = 16;
inline constexpr uint32_t kStreamCount = 4;

using Vector = std::array<float, 4>;
using GuestVector = std::array<be_f32, 4>;

inline Vector ToHost(const GuestVector& vector) {
  return {vector[0], vector[1], vector[2], vector[3]};
}

struct GuestRect {
  be_s32 left, top, right, bottom;
};

struct GuestPoint {
  be_s32 x, y;
};

struct GuestVertexFetch {
  xenos::VertexFetchConstant value() const {
    return std::bit_cast<xenos::VertexFetchConstant>(std::array<uint32_t, 2>{words[0], words[1]});
  }

  be_u32 words[2];
};

// In a dirty mask of constants, the highest bit stands for the first four.
inline constexpr uint32_t kConstantsPerDirtyBit = 4;

// visit(first constant of the group), in rising order.
template <class Visit>
void ForEachDirtyGroup(uint64_t mask, Visit visit) {
  while (mask) {
    visit(std::countl_zero(mask) * kConstantsPerDirtyBit);
    mask ^= std::bit_floor(mask);
  }
}

// The library's device: what it will tell the GPU at the next draw.
struct GuestDevice {
  // Marks what has changed since the last draw. The first two masks are for the stages' constants.
  // A draw sends what is marked, and clears the marks.
  std::array<be_u64, 5> dirty_masks;
  uint8_t unused_0028[0x458];
  std::array<TextureFetchWords, kSamplerCount> texture_fetch;
  uint8_t unused_0600[0x160];
  std::array<GuestVertexFetch, kStreamCount> vertex_fetch;  // the last is that of stream 0
  PerStage<std::array<GuestVector, kConstantCount>> constants;
  uint8_t unused_2780[0x158];
  endian_store<reg::VertexIndex> reset_index;
  uint8_t unused_28DC[3];
  uint8_t color_masks;  // four bits for each of the targets 0 and 1
  uint8_t unused_28E0[0x24];
  be_f32 alpha_reference;
  be_f32 x_scale, x_offset, y_scale, y_offset, z_scale, z_offset;
  uint8_t unused_2920[0x14];
  endian_store<reg::DepthControl> depth_control;
  endian_store<reg::BlendControl> blend_control;
  endian_store<reg::ColorControl> color_control;
  be_u32 unused_2940;
  endian_store<reg::ClipControl> clip_control;
  endian_store<reg::SetupModeControl> cull_control;
  endian_store<reg::ViewportTransformControl> viewport_control;
  uint8_t unused_2950[0x608];
  be_u32 vertex_declaration;
  uint8_t unused_2F5C[0x230];
  be_u32 index_buffer;
  uint8_t unused_3190[0x58];
  std::array<uint8_t, kStreamCount> stream_stride_words;
  uint8_t unused_31EC[0xA0];
  be_u32 pixel_shader;
  be_u32 vertex_shader;
};
static_assert(offsetof(GuestDevice, texture_fetch) == 0x480);
static_assert(offsetof(GuestDevice, vertex_fetch) == 0x760);
static_assert(offsetof(GuestDevice, constants) == 0x780);
static_assert(offsetof(GuestDevice, reset_index) == 0x28D8);
static_assert(offsetof(GuestDevice, color_masks) == 0x28DF);
static_assert(offsetof(GuestDevice, alpha_reference) == 0x2904);
static_assert(offsetof(GuestDevice, depth_control) == 0x2934);
static_assert(offsetof(GuestDevice, viewport_control) == 0x294C);
static_assert(offsetof(GuestDevice, vertex_declaration) == 0x2F58);
static_assert(offsetof(GuestDevice, index_buffer) == 0x318C);
static_assert(offsetof(GuestDevice, stream_stride_words) == 0x31E8);
static_assert(offsetof(GuestDevice, pixel_shader) == 0x328C);

struct GuestIndexBuffer {
  struct Kind {
    uint32_t unused : 29;
    xenos::Endian endian : 2;
    uint32_t is_wide : 1;
  };

  endian_store<Kind> kind;
  be_u32 unused_04[5];
  be_u32 address;
  be_u32 size;
};
static_assert(offsetof(GuestIndexBuffer, address) == 24);

struct GuestTexture {
  be_u32 unused[7];
  TextureFetchWords fetch;
};
static_assert(offsetof(GuestTexture, fetch) == 0x1C);

// A colour or depth target.
struct GuestSurface {
  struct Size {
    uint32_t unused : 3;
    uint32_t height_minus_1 : 15;
    uint32_t width_minus_1 : 14;
  };

  uint32_t width() const { return size.value().width_minus_1 + 1; }
  uint32_t height() const { return size.value().height_minus_1 + 1; }
  bool has_valid_size() const {
    return width() >= 2 && width() <= 8192 && height() >= 2 && height() <= 8192;
  }

  be_u32 unused_00[7];
  endian_store<reg::ColorInfo> info;
  be_u32 unused_20;
  endian_store<Size> size;
};
static_assert(offsetof(GuestSurface, info) == 0x1C);
static_assert(offsetof(GuestSurface, size) == 0x24);

// The declaration's elements follow it in memory.
struct GuestVertexDeclaration {
  struct Type {
    xenos::TextureFormat format : 6;
    uint32_t unused_6 : 2;
    uint32_t is_signed : 1;
    uint32_t is_integer : 1;
    uint32_t unused_10 : 22;
  };
  struct Element {
    be_u16 stream;
    be_u16 offset;
    endian_store<Type> type;
    uint8_t method;
    uint8_t usage;
    uint8_t usage_index;
    uint8_t unused;
  };

  be_u32 unused_00[6];
  be_u32 element_count;
  be_u32 unused_1C[5];
  be_u32 identity;  // tells declarations apart that had the same address
};
static_assert(offsetof(GuestVertexDeclaration, element_count) == 24);
static_assert(sizeof(GuestVertexDeclaration) == 52);
static_assert(sizeof(GuestVertexDeclaration::Element) == 12);

}  // namespace qx4::d3d9
