// The settings of the texture cache.
#pragma once

#include "zub/core/flags.h"

// Declares integer and boolean settings by name and type alone, with no default or range.
ZUB_DECLARE_INT32(texture_cache_memory_limit_render_to_texture);
ZUB_DECLARE_INT32(texture_cache_memory_limit_soft);
ZUB_DECLARE_INT32(texture_cache_memory_limit_hard);
ZUB_DECLARE_INT32(texture_cache_memory_limit_soft_lifetime);
// ResolveCoordinateInfo keeps each axis's scale in three bits, so it can hold 7 at most.
ZUB_DECLARE_INT32(draw_resolution_scale_x);
ZUB_DECLARE_INT32(draw_resolution_scale_y);
ZUB_DECLARE_INT32(resolution_scale);
ZUB_DECLARE_BOOL(pre_mask_resolve_l2_block);
ZUB_DECLARE_BOOL(gpu_3d_to_2d_texture);
ZUB_DECLARE_INT32(anisotropic_override);
