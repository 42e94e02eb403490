// How large the window and the guest's picture are wanted.
//
// The window and the guest's video mode are made from the same settings, so that one preset serves
// both.
#pragma once

#include <cstdint>
#include <string_view>

#include "zub/core/flags.h"

ZUB_DECLARE_INT32(window_width);
ZUB_DECLARE_INT32(window_height);
ZUB_DECLARE_INT32(video_mode_width);
ZUB_DECLARE_INT32(video_mode_height);
ZUB_DECLARE_STRING(resolution);
ZUB_DECLARE_DOUBLE(video_mode_refresh_rate);
ZUB_DECLARE_BOOL(vsync);

// With this flag both ends of a swap, the kernel and the GPU, log what they do.
ZUB_DECLARE_BOOL(qx4_gpu_probe_logging);

namespace zub::ui {

// A video mode of another size was asked for by itself, and follows neither window nor preset.
inline constexpr int32_t kDefaultVideoModeWidth = 1280;
inline constexpr int32_t kDefaultVideoModeHeight = 720;

// What the guest takes its display to be. No host display has a part in it.
struct VideoMode {
  uint32_t width;  // up to 4095
  uint32_t height;
  bool is_high_definition;
  float refresh_rate;  // 24 to 240
};

// As the settings had it at the start: a change would reach the picture, but not the guest.
VideoMode CurrentVideoMode();

// Of a window or a display. A side that nobody has set is 0 at first.
struct WantedSize {
  int32_t width;
  int32_t height;
};

// A side that nobody has set follows the other at 16:9, as the game's picture does.
WantedSize WithBothSides(WantedSize size, WantedSize default_size);

// "1080p", "4k" or "1280x720". The outputs are written on success only.
bool ParseResolutionPreset(std::string_view text, int32_t* width, int32_t* height);

}  // namespace zub::ui
