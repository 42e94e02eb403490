// Settings of the picture that the GPU draws.

#include "zub/core/flags.h"

using zub::cvar::Lifecycle;

ZUB_FLAG_BOOL(gamma_render_target_as_unorm16, true, "GPU",
              "Use R16G16B16A16_UNORM for gamma render targets (more accurate than sRGB)");

// The picture is drawn with this many times the guest's pixels.
ZUB_FLAG_INT32(draw_resolution_scale_x, 1, "GPU", "Draw resolution scale X (1 = no scaling)")
    .range(1, 8)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_INT32(draw_resolution_scale_y, 1, "GPU", "Draw resolution scale Y (1 = no scaling)")
    .range(1, 8)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_INT32(resolution_scale, 1, "GPU",
               "Draw resolution scale for both X and Y axes (same as setting "
               "draw_resolution_scale_x and draw_resolution_scale_y)")
    .range(1, 8)
    .lifecycle(Lifecycle::kRequiresRestart);
