// The video mode, as a record for the guest.
#pragma once

#include "zub/core/endian.h"

namespace zub::kernel::xboxkrnl {

struct GuestVideoMode {
  be_u32 width;
  be_u32 height;
  be_u32 is_interlaced;
  be_u32 is_widescreen;
  be_u32 is_high_definition;
  be_f32 refresh_rate;
  be_u32 video_standard;
  be_u32 word_1c;
  be_u32 word_20;
  be_u32 unused_24[3];
};
static_assert(sizeof(GuestVideoMode) == 48);

void FillVideoMode(GuestVideoMode* mode);

}  // namespace zub::kernel::xboxkrnl
