// Settings of the Direct3D 12 back end.
#pragma once

#include "zub/core/display_settings.h"
#include "zub/core/flags.h"

// Declares the settings that the Direct3D 12 code shares, by type and name: switches for the most
// part, a few numbers and one string. No default or range is given here, so code that reads a
// number has to cope with whatever its type can hold.
ZUB_DECLARE_BOOL(d3d12_bindless);
ZUB_DECLARE_BOOL(d3d12_readback_memexport);
ZUB_DECLARE_BOOL(d3d12_readback_resolve);
ZUB_DECLARE_BOOL(d3d12_submit_on_primary_buffer_end);
ZUB_DECLARE_UINT32(d3d12_primary_buffer_submit_interval);

ZUB_DECLARE_BOOL(qx4_bypass_black_scene_composite);
ZUB_DECLARE_BOOL(qx4_disable_scene_composite_depth);
ZUB_DECLARE_BOOL(qx4_disable_scene_composite_alpha_test);
ZUB_DECLARE_BOOL(qx4_gpu_hitch_profiling);
ZUB_DECLARE_BOOL(qx4_gpu_hitch_log_individual);
ZUB_DECLARE_UINT32(qx4_gpu_hitch_threshold_us);
ZUB_DECLARE_UINT32(qx4_gpu_hitch_summary_frames);

ZUB_DECLARE_BOOL(qx4_native_present_direct_copy);
// The one setting held as text, so the compiler cannot catch a misspelt value.
ZUB_DECLARE_STRING(qx4_native_present_mode);
ZUB_DECLARE_BOOL(qx4_native_present_bypass_gamma);
ZUB_DECLARE_BOOL(qx4_native_present_gamma_descriptors);
ZUB_DECLARE_BOOL(qx4_native_present_log);

ZUB_DECLARE_BOOL(qx4_native_shader_cache);
ZUB_DECLARE_BOOL(qx4_native_shader_cache_vs_only);
ZUB_DECLARE_BOOL(qx4_native_shader_cache_color);
ZUB_DECLARE_BOOL(qx4_native_shader_cache_log);

ZUB_DECLARE_UINT32(qx4_dbg_fetch_seq);
ZUB_DECLARE_BOOL(qx4_suppress_reference_resolve);
ZUB_DECLARE_BOOL(qx4_skip_reference_raster);

ZUB_DECLARE_BOOL(d3d12_dxbc_disasm);
ZUB_DECLARE_BOOL(d3d12_dxbc_disasm_dxilconv);
// Signed, unlike the other numbers here, so a value below zero can be told apart from a large
// count.
ZUB_DECLARE_INT32(d3d12_pipeline_creation_threads);
ZUB_DECLARE_BOOL(d3d12_tessellation_wireframe);
