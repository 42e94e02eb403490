// Surfaces and resolves as the guest describes them, and the registers that say so.
#pragma once

#include <bit>
#include <cstring>
#include <optional>
#include <ostream>

#include "zub/graphics/pipeline/render_target/tile_rects.h"
#include "zub/graphics/register_file.h"
#include "zub/memory/memory.h"

namespace zub::graphics {

// Turns descriptions of surfaces and resolves into register values, written straight to a register
// file without packets. SetDraw describes a draw with several targets, and SetResolve a copy with
// its optional clears; both build on SetSurface and SetDrawHeight. Pitch and sample count share
// one register for all targets, so the surface set last decides them, and the order of calls
// matters.
constexpr SampleFormat Color(xenos::ColorTargetFormat format) {
  return {false, static_cast<uint32_t>(format)};
}
inline constexpr SampleFormat kD24S8{true, 0};
inline constexpr SampleFormat kD24FS8{true, 1};

struct GuestSurface {
  SampleFormat format = Color(xenos::ColorTargetFormat::k_8_8_8_8);
  xenos::MsaaSamples msaa = xenos::MsaaSamples::k1X;
  uint32_t base_tile = 0;
  uint32_t pitch = 160;  // pixels
};

inline std::ostream& operator<<(std::ostream& out, const GuestSurface& surface) {
  return out << surface.format.name() << ' ' << SampleCount(surface.msaa) << "x at "
             << surface.base_tile;
}

struct GuestResolve {
  GuestSurface source;
  PixelRect rect;
  xenos::CopySampleSelect samples = xenos::CopySampleSelect::k0;
  reg::CopyDestInfo dest{.format = xenos::TextureFormat::k_8_8_8_8};
  uint32_t dest_base = 0x100000;
  uint32_t dest_pitch = 256;
  uint32_t dest_height = 64;
  bool fills_half_pixel = false;
  // An absent value leaves the clear disabled, which differs from clearing to 0.
  std::optional<uint64_t> color_clear;
  std::optional<uint32_t> depth_clear;
  GuestSurface depth{kD24S8};  // what is cleared after a copy of colour
};

// Sets the surface as the depth target, or as the colour target `index`.
inline void SetSurface(RegisterFile& regs, const GuestSurface& surface, uint32_t index = 0) {
  regs.Set(reg::RB_SURFACE_INFO,
           reg::ToWord(reg::SurfaceInfo{.pitch = surface.pitch, .msaa_samples = surface.msaa}));
  // The tile lies in the low bits and the format from bit 16 on: kD24FS8 at tile 64 gives 0x10040.
  const uint32_t info = surface.base_tile | surface.format.format << 16;
  // `index` has no effect on a depth surface.
  regs.Set(surface.format.is_depth ? reg::RB_DEPTH_INFO : reg::kColorInfoRegisters[index], info);
}

// Without clipping, the scissor tells how far a draw reaches.
inline void SetDrawHeight(RegisterFile& regs, uint32_t height) {
  regs.Set(reg::PA_CL_CLIP_CNTL, reg::ToWord(reg::ClipControl{.clip_disable = 1}));
  // The right edge is as far as possible, so only the height limits: 64 gives 0x401FFF. The screen
  // scissor is opened fully so that it does not cut off more.
  regs.Set(reg::PA_SC_WINDOW_SCISSOR_BR, 8191 | height << 16);
  regs.Set(reg::PA_SC_SCREEN_SCISSOR_BR, 8191 | 8191 << 16);
}

// Colour targets get their indices in order. Returns the depth control and the colour mask.
inline std::pair<reg::DepthControl, uint32_t> SetDraw(RegisterFile& regs,
                                                      std::initializer_list<GuestSurface> surfaces,
                                                      uint32_t height) {
  reg::DepthControl depth{};
  uint32_t color_mask = 0;
  for (uint32_t index = 0; const GuestSurface& surface : surfaces) {
    SetSurface(regs, surface, index);
    if (surface.format.is_depth) {
      depth.depth_test_enable = 1;
    } else {
      // Only colour surfaces advance the index, so depth may stand anywhere in the list. Depth and
      // two colours give targets 0 and 1 and the mask 0xFF.
      color_mask |= 0xF << 4 * index++;
    }
  }
  SetDrawHeight(regs, height);
  return {depth, color_mask};
}

// `vertices` is a physical address with room for the rectangle.
inline void SetResolve(RegisterFile& regs, const memory::Memory& memory, uint32_t vertices,
                       const GuestResolve& resolve) {
  // The source comes second because its pitch and samples must remain in the shared register. If
  // the source is itself a depth surface, it replaces `depth` entirely.
  SetSurface(regs, resolve.depth);
  SetSurface(regs, resolve.source);
  SetDrawHeight(regs, 8191);

  // With pixel centres at whole numbers the corners move by half a pixel: 0 to 160 becomes -0.5 to
  // 159.5. The vertex control register below gets 0 in that case, and 1 otherwise.
  const float shift = resolve.fills_half_pixel ? 0.5f : 0.0f;
  const float left = resolve.rect.x - shift, right = resolve.rect.right() - shift;
  const float top = resolve.rect.y - shift, bottom = resolve.rect.bottom() - shift;
  const float corners[] = {left, top, right, top, right, bottom};
  std::memcpy(memory.HostAddressOfPhysical(vertices), corners, sizeof corners);
  regs.Set(reg::PA_SU_VTX_CNTL, !resolve.fills_half_pixel);
  // The low two bits mark a vertex fetch, so the address must be a multiple of 4. The second word
  // holds 6 floats from bit 2 on, which is 24, and leaves the byte order at 0: the floats are read
  // as the host wrote them.
  regs.Set(reg::SHADER_CONSTANT_FETCH_00_0, vertices | 3);
  regs.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 1, std::size(corners) << 2);

  regs.Set(reg::RB_COPY_CONTROL,
           reg::ToWord(reg::CopyControl{.source_is_depth = resolve.source.format.is_depth,
                                        .sample_select = resolve.samples,
                                        .color_clear_enable = resolve.color_clear.has_value(),
                                        .depth_clear_enable = resolve.depth_clear.has_value()}));
  regs.Set(reg::RB_COPY_DEST_INFO, reg::ToWord(resolve.dest));
  regs.Set(reg::RB_COPY_DEST_BASE, resolve.dest_base);
  regs.Set(reg::RB_COPY_DEST_PITCH, resolve.dest_pitch | resolve.dest_height << 16);
  regs.Set(reg::RB_DEPTH_CLEAR, resolve.depth_clear.value_or(0));
  // The low 32 bits go here and the high 32 bits to RB_COLOR_CLEAR_LO: 0x1111111122222222 puts
  // 0x22222222 in the first and 0x11111111 in the second.
  regs.Set(reg::RB_COLOR_CLEAR, static_cast<uint32_t>(resolve.color_clear.value_or(0)));
  regs.Set(reg::RB_COLOR_CLEAR_LO, resolve.color_clear.value_or(0) >> 32);
}

}  // namespace zub::graphics
