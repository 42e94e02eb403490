// Where in the window the guest's frame goes, and what is black around it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "platform/types.h"
#include "zub/ui/guest_output_mailbox.h"

namespace zub::ui {

struct PixelSize {
  uint32_t width = 0;
  uint32_t height = 0;

  friend bool operator==(const PixelSize&, const PixelSize&) = default;
};

enum class GuestOutputPaintEffect : uint32_t { kBilinear, kBilinearDither };
inline constexpr uint32_t kGuestOutputPaintEffectCount = 2;

struct GuestOutputPaintSettings {
  // Reads those of the painting flags that take effect only after a restart.
  static GuestOutputPaintSettings FromFlags();

  bool allow_overscan_cutoff = false;
  GuestOutputPaintEffect effect = GuestOutputPaintEffect::kBilinear;
  bool dither = false;
};

struct GuestOutputPaintFlow {
  // Where the frame goes in the render target, whose edges may cut it off.
  struct Pass {
    GuestOutputPaintEffect effect;
    int32_t x;
    int32_t y;
    PixelSize size;
  };

  std::optional<Pass> pass;  // none: nothing of the frame is to be seen
  // The parts of the render target that the pass leaves out, to be painted black.
  uint32_t clear_rectangle_count = 0;
  std::array<RECT, 4> clear_rectangles{};
};

// The frame is fitted to the surface; a render target of another size is stretched over that.
GuestOutputPaintFlow ComputeGuestOutputPaintFlow(const GuestOutputInfo& info, PixelSize surface,
                                                 PixelSize render_target,
                                                 const GuestOutputPaintSettings& settings);

}  // namespace zub::ui
