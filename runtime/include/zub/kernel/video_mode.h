// The video mode, as a record for the guest, and what the guest has on display.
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

// The address that the guest named in its last swap; 0 before the first. Any thread.
uint32_t SwappedFrontBuffer();

}  // namespace zub::kernel::xboxkrnl
