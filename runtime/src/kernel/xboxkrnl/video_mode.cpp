/*
 * Fills the guest's video mode record from the current display mode; the record is cleared first,
 * so fields that are not set here read as zero.
 */
#include "zub/kernel/video_mode.h"

#include "zub/core/display_settings.h"

namespace zub::kernel::xboxkrnl {

void FillVideoMode(GuestVideoMode* mode) {
  const ui::VideoMode current = ui::CurrentVideoMode();
  *mode = {};
  mode->width = current.width;
  mode->height = current.height;
  mode->is_widescreen = 3 * current.width >= 4 * current.height;
  mode->is_high_definition = current.is_high_definition;
  mode->refresh_rate = current.refresh_rate;
  mode->video_standard = 1;
  mode->word_1c = 0x4A;
  mode->word_20 = 1;
}

}  // namespace zub::kernel::xboxkrnl
