/*
 * Lists the compute shaders with the sizes from which load plans and dispatches are worked out.
 * The loader builds its pipelines from this table and keeps pointers into it, which stay valid
 * because the table is constant and static.
 */
#include "load_shaders.h"

#include "shaders/texture_load_shaders.h"

namespace zub::graphics::d3d12 {
namespace {

using enum LoadShaderIndex;

// The numbers are the log2 of a guest block's bytes and the bytes it fills in one host row.
// kDxt1ToRgba8 has 3 and 16: 8 bytes in, four RGBA8 texels per row out. Entries without scaled
// code leave that span empty, and get no scaled pipeline.
constexpr LoadShaderInfo kLoadShaders[] = {
    {k8, 0, 1, load_8_cs, load_8_scaled_cs},
    {k16, 1, 2, load_16_cs, load_16_scaled_cs},
    {k32, 2, 4, load_32_cs, load_32_scaled_cs},
    {k64, 3, 8, load_64_cs, load_64_scaled_cs},
    {k128, 4, 16, load_128_cs, load_128_scaled_cs},
    {k1555, 1, 2, load_1555_cs, load_1555_scaled_cs},
    {k565, 1, 2, load_565_cs, load_565_scaled_cs},
    {k655, 1, 2, load_655_cs, load_655_scaled_cs},
    {k4444, 1, 2, load_4444_cs, load_4444_scaled_cs},
    {kCrYCbY, 2, 4, load_crycby_cs},
    {kCrYCbYToRgba8, 2, 8, load_crycby_rgba8_cs},
    {kYCrYCb, 2, 4, load_ycrycb_cs},
    {kYCrYCbToRgba8, 2, 8, load_ycrycb_rgba8_cs},
    {k111110, 2, 8, load_111110_cs, load_111110_scaled_cs},
    {k111110Signed, 2, 8, load_111110_signed_cs, load_111110_signed_scaled_cs},
    {k101111, 2, 8, load_101111_cs, load_101111_scaled_cs},
    {k101111Signed, 2, 8, load_101111_signed_cs, load_101111_signed_scaled_cs},
    {kDxt1ToRgba8, 3, 16, load_dxt1_cs},
    {kDxt3ToRgba8, 4, 16, load_dxt3_cs},
    {kDxt5ToRgba8, 4, 16, load_dxt5_cs},
    {kDxnToRg8, 4, 8, load_dxn_cs},
    {kDxt3A, 3, 4, load_dxt3a_cs},
    {kDxt3AAs1111, 3, 8, load_dxt3a_1111_cs},
    {kDxt5AToR8, 3, 4, load_dxt5a_cs},
    {kCtx1, 3, 8, load_ctx1_cs},
    {kDepthUnorm, 2, 4, load_depth_unorm_cs, load_depth_unorm_scaled_cs},
    {kDepthFloat, 2, 4, load_depth_float_cs, load_depth_float_scaled_cs},
};

}  // namespace

std::span<const LoadShaderInfo> AllLoadShaders() { return kLoadShaders; }

}  // namespace zub::graphics::d3d12
