// Settings of the picture that the GPU draws.

#include "zub/graphics/flags.h"

// This flag and dump_shaders are the two here without the restart lifecycle.
ZUB_FLAG_BOOL(gpu_allow_invalid_fetch_constants, false, "GPU", "Allow invalid fetch constants");
ZUB_FLAG_BOOL(native_2x_msaa, true, "GPU", "Enable native 2x MSAA")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(depth_float24_round, false, "GPU", "Round float24 depth values")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(depth_float24_convert_in_pixel_shader, false, "GPU",
              "Convert float24 depth in pixel shader")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(depth_transfer_not_equal_test, true, "GPU", "Use not-equal test for depth transfer")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
// The format takes 8 bytes for a pixel, twice as many as 8-bit sRGB with four channels, so the
// accuracy is paid for in memory and bandwidth.
ZUB_FLAG_BOOL(gamma_render_target_as_unorm16, true, "GPU",
              "Use R16G16B16A16_UNORM for gamma render targets (more accurate than sRGB)")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_STRING(dump_shaders, "", "GPU", "Path to dump shaders to");
// An exact compare can flip between neighbouring pixels or frames when an interpolated alpha
// differs from the reference only in its last bits.
ZUB_FLAG_BOOL(
    use_fuzzy_alpha_epsilon, false, "GPU",
    "Use approximate compare for alpha test values to prevent flickering on NVIDIA graphics cards")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
