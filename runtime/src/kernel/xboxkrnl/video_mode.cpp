#include "zub/kernel/video_mode.h"

#include <algorithm>

#include "zub/core/display_settings.h"

namespace zub::kernel::xboxkrnl {

// The GPU's registers ask for the mode all the time, so the registry has no part in it unless a
// preset is set.
void FillVideoMode(GuestVideoMode* mode) {
  int32_t width = FLAGS(video_mode_width);
  int32_t height = FLAGS(video_mode_height);
  const bool follows_width = width == ui::kDefaultVideoModeWidth;
  const bool follows_height = height == ui::kDefaultVideoModeHeight;
  if ((follows_width || follows_height) && !FLAGS(resolution).empty()) {
    int32_t preset_width = width;
    int32_t preset_height = height;
    ui::ParseResolutionPreset(cvar::GetFlagString("resolution"), &preset_width, &preset_height);
    if (follows_width) width = preset_width;
    if (follows_height) height = preset_height;
  }
  if (follows_width && FLAGS(window_width) > 0) width = FLAGS(window_width);
  if (follows_height && FLAGS(window_height) > 0) height = FLAGS(window_height);

  const int32_t shown_width = std::clamp(width, 640, 4095);
  const int32_t shown_height = std::clamp(height, 480, 4095);
  *mode = {};
  mode->width = shown_width;
  mode->height = shown_height;
  mode->is_widescreen = 3 * shown_width >= 4 * shown_height;
  mode->is_high_definition = width >= 1280 || height >= 720;
  mode->refresh_rate = static_cast<float>(std::clamp(FLAGS(video_mode_refresh_rate), 24.0, 240.0));
  mode->video_standard = 1;
  mode->word_1c = 0x4A;
  mode->word_20 = 1;
}

}  // namespace zub::kernel::xboxkrnl
