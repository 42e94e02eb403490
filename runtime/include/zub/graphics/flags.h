// The settings that several parts of the GPU read.
#pragma once

#include "zub/core/flags.h"

ZUB_DECLARE_BOOL(gpu_allow_invalid_fetch_constants);
ZUB_DECLARE_BOOL(native_2x_msaa);
ZUB_DECLARE_BOOL(depth_float24_round);
ZUB_DECLARE_BOOL(depth_float24_convert_in_pixel_shader);
ZUB_DECLARE_BOOL(depth_transfer_not_equal_test);
ZUB_DECLARE_BOOL(gamma_render_target_as_unorm16);
ZUB_DECLARE_STRING(dump_shaders);
ZUB_DECLARE_BOOL(use_fuzzy_alpha_epsilon);

ZUB_DECLARE_BOOL(clear_memory_page_state);
ZUB_DECLARE_BOOL(occlusion_query_enable);
ZUB_DECLARE_BOOL(readback_resolve_half_pixel_offset);
ZUB_DECLARE_BOOL(readback_memexport_fast);
ZUB_DECLARE_INT32(query_occlusion_fake_sample_count);
ZUB_DECLARE_BOOL(async_shader_compilation);

ZUB_DECLARE_BOOL(half_pixel_offset);
ZUB_DECLARE_BOOL(resolve_resolution_scale_fill_half_pixel_offset);

namespace zub::graphics {

// Whether the back end labels its commands for a graphics debugger. Decided by the first call.
bool IsGpuDebugMarkersEnabled();

}  // namespace zub::graphics
