/*
 * Registers the flags for window size, guest video mode and display, and works out the video mode
 * from them. CurrentVideoMode chooses once, on the first call, so the flags must have their values
 * by then. For each side, a video mode flag that differs from its default comes first, then the
 * window flag, then the resolution preset. A side still open follows from the other at 16:9, and
 * with neither given the default size is used.
 */
#include "zub/core/display_settings.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <string>

using zub::cvar::Lifecycle;

ZUB_FLAG_INT32(window_width, 0, "UI/Window",
               "Startup window width in logical pixels (0 = use app default)")
    .range(0, 8192)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_INT32(window_height, 0, "UI/Window",
               "Startup window height in logical pixels (0 = use app default)")
    .range(0, 8192)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_INT32(video_mode_width, zub::ui::kDefaultVideoModeWidth, "GPU",
               "Guest video mode width in pixels")
    .range(640, 4095)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_INT32(video_mode_height, zub::ui::kDefaultVideoModeHeight, "GPU",
               "Guest video mode height in pixels")
    .range(480, 4095)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_STRING(resolution, "", "GPU",
                "Common resolution preset for both guest video mode and startup window (for "
                "example: 720p, 1080p, 1440p, 4k, 1280x720)")
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_DOUBLE(video_mode_refresh_rate, 60.0, "GPU", "Guest video mode refresh rate in Hz")
    .range(24, 240)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(vsync, true, "GPU", "Enable vertical sync");

ZUB_FLAG_BOOL(qx4_gpu_probe_logging, false, "GPU/D3D12",
              "QX4 diagnostic: log high-frequency GPU probe details");

namespace zub::ui {
namespace {

// Runs for its effect alone, at start-up. Initialisers in one source file run from top to bottom,
// so this must stay below the flag whose entry it edits. Empty text passes because it is the
// default.
[[maybe_unused]] const bool resolution_is_checked = [] {
  cvar::UpdateFlag("resolution", [](cvar::FlagEntry& flag) {
    flag.validator = [](std::string_view text) {
      WantedSize size;
      return text.empty() || ParseResolutionPreset(text, &size.width, &size.height);
    };
  });
  return true;
}();

bool ParsePositive(std::string_view text, int32_t* value) {
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data(), end, *value);
  // The whole text must be one number above 0. The value may be written even on failure, as with
  // "12a", so the caller parses into variables of its own.
  return error == std::errc() && stop == end && *value > 0;
}

VideoMode ChooseVideoMode() {
  WantedSize size{FLAGS(video_mode_width), FLAGS(video_mode_height)};
  const bool follows_width = size.width == kDefaultVideoModeWidth;
  const bool follows_height = size.height == kDefaultVideoModeHeight;
  WantedSize preset{};
  // Fails for empty text and then leaves preset at 0, which stands for a side not given.
  ParseResolutionPreset(cvar::GetFlagString("resolution"), &preset.width, &preset.height);
  if (follows_width) size.width = FLAGS(window_width) > 0 ? FLAGS(window_width) : preset.width;
  if (follows_height) size.height = FLAGS(window_height) > 0 ? FLAGS(window_height) : preset.height;
  auto [width, height] = WithBothSides(size, {kDefaultVideoModeWidth, kDefaultVideoModeHeight});
  if (follows_width && follows_height) {
    // A window may be smaller than any display of the guest's. Its picture keeps the shape.
    const double growth = std::max({1.0, 640.0 / width, 480.0 / height});
    // A window of 400x200 grows by 2.4, so that its height reaches 480, and becomes 960x480.
    width = static_cast<int32_t>(std::lround(width * growth));
    height = static_cast<int32_t>(std::lround(height * growth));
  }

  // Unlike a clamp, this leaves no "not a number", with which no blank would ever come.
  const double refresh_rate = std::fmin(std::fmax(FLAGS(video_mode_refresh_rate), 24.0), 240.0);
  // Window flags go up to 8192, so the limits of the video mode flags are applied here again.
  return {.width = static_cast<uint32_t>(std::clamp(width, 640, 4095)),
          .height = static_cast<uint32_t>(std::clamp(height, 480, 4095)),
          .is_high_definition = width >= 1280 || height >= 720,
          .refresh_rate = static_cast<float>(refresh_rate)};
}

}  // namespace

WantedSize WithBothSides(WantedSize size, WantedSize default_size) {
  if (!size.width && !size.height) return default_size;
  // A height of 1080 gives a width of 1920. The least is 1, because 0 means not given, and below a
  // width of 1 would round down to it.
  if (!size.width) size.width = std::max(size.height * 16 / 9, 1);
  if (!size.height) size.height = std::max(size.width * 9 / 16, 1);
  return size;
}

bool ParseResolutionPreset(std::string_view text, int32_t* width, int32_t* height) {
  struct Preset {
    std::string_view name;
    int32_t width;
    int32_t height;
  };
  static constexpr Preset kPresets[] = {
      {"480p", 640, 480},    {"540p", 960, 540},    {"720p", 1280, 720},
      {"900p", 1600, 900},   {"1080p", 1920, 1080}, {"1440p", 2560, 1440},
      {"1800p", 3200, 1800}, {"2160p", 3840, 2160}, {"4k", 3840, 2160},
  };

  std::string name;
  // Case, spaces, hyphens and underscores do not count: "1280 X 720" becomes "1280x720". The type
  // is unsigned because isspace and tolower do not take negative characters.
  for (const unsigned char c : text) {
    if (!std::isspace(c) && c != '-' && c != '_') name += static_cast<char>(std::tolower(c));
  }

  const size_t x = name.find('x');
  if (x != std::string::npos && x > 0 && x + 1 < name.size()) {
    int32_t parsed_width, parsed_height;
    const std::string_view sizes = name;
    // The outputs are written only once both sides are good. "1280x720x60" fails, because its
    // second part is not a plain number.
    if (!ParsePositive(sizes.substr(0, x), &parsed_width) ||
        !ParsePositive(sizes.substr(x + 1), &parsed_height)) {
      return false;
    }
    *width = parsed_width;
    *height = parsed_height;
    return true;
  }
  for (const Preset& preset : kPresets) {
    if (name != preset.name) continue;
    *width = preset.width;
    *height = preset.height;
    return true;
  }
  return false;
}

VideoMode CurrentVideoMode() {
  static const VideoMode mode = ChooseVideoMode();
  return mode;
}

}  // namespace zub::ui
