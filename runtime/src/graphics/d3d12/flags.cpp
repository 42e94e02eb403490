/*
 * Defines the D3D12 backend's settings with their defaults, groups, help texts and limits. Other
 * code reads them by name through FLAGS, and may write them too, as LogFetchSequence does when it
 * counts one down. A range or a list of allowed values states what a setting may hold, and a
 * lifecycle marks those that need a restart. Several work in pairs, so a change of one default can
 * alter what another does.
 */
#include "zub/graphics/d3d12/flags.h"

using zub::cvar::Lifecycle;

// Decides whether shaders get tables of descriptors or buffers of indices. Root signatures,
// shaders and heaps must agree on that, hence the restart.
ZUB_FLAG_BOOL(d3d12_bindless, true, "GPU/D3D12", "Use bindless resources where available")
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(d3d12_readback_memexport, false, "GPU/D3D12",
              "Read data written by memory export in shaders on the CPU");
ZUB_FLAG_BOOL(d3d12_readback_resolve, false, "GPU/D3D12",
              "Read render-to-texture results on the CPU");
ZUB_FLAG_BOOL(d3d12_submit_on_primary_buffer_end, true, "GPU/D3D12",
              "Submit command list when PM4 primary buffer ends");
// The range starts at 1, so an interval of 0 cannot be asked for; turning submission at the end of
// buffers off is the other flag's job. With 1 there is a submission for each primary buffer, with
// 4 for every fourth.
ZUB_FLAG_UINT32(d3d12_primary_buffer_submit_interval, 1, "GPU/D3D12",
                "Submit command list after this many PM4 primary buffers when "
                "d3d12_submit_on_primary_buffer_end is enabled")
    .range(1, 16);

// The title's workarounds and diagnostics.
ZUB_FLAG_BOOL(qx4_bypass_black_scene_composite, false, "GPU/D3D12",
              "QX4 diagnostic: for the final composite shader, sample the valid scene buffer "
              "instead of the black postprocess buffer");
// Looked up at each draw in DisableSceneCompositeDepth, so it can be switched while the title
// runs.
ZUB_FLAG_BOOL(
    qx4_disable_scene_composite_depth, false, "GPU/D3D12",
    "QX4 diagnostic: disable depth/stencil while drawing the scene composite EDRAM target");
// Acts through GetColorControl, on the copy of the register that the shaders' constants are made
// from.
ZUB_FLAG_BOOL(qx4_disable_scene_composite_alpha_test, false, "GPU/D3D12",
              "QX4 diagnostic: disable alpha test/alpha-to-mask while drawing the scene composite "
              "EDRAM target");
ZUB_FLAG_BOOL(qx4_gpu_hitch_profiling, false, "GPU/D3D12",
              "QX4 diagnostic: log D3D12 renderer stages that exceed the hitch threshold");
ZUB_FLAG_BOOL(qx4_gpu_hitch_log_individual, false, "GPU/D3D12",
              "QX4 diagnostic: log every renderer hitch immediately instead of summary-only");
// 4000 is 4 ms, about a quarter of a frame at 60 Hz. The range runs from 0.1 ms to 1 s.
ZUB_FLAG_UINT32(qx4_gpu_hitch_threshold_us, 4000, "GPU/D3D12",
                "QX4 D3D12 renderer hitch logging threshold in microseconds")
    .range(100, 1000000);
// 600 frames are ten seconds at 60 Hz. The range has to include 0, which means no summary.
ZUB_FLAG_UINT32(qx4_gpu_hitch_summary_frames, 600, "GPU/D3D12",
                "QX4 D3D12 renderer hitch summary interval in frames, or 0 to disable")
    .range(0, 60000);

// How the title's frames reach the presenter.
ZUB_FLAG_BOOL(qx4_native_present_direct_copy, false, "GPU/D3D12",
              "QX4 legacy override: force direct-copy native present attempts");
// Code that compares this string has to know the same four words, so a new mode must be added here
// as well as where it is handled. The default must be one of them.
ZUB_FLAG_STRING(qx4_native_present_mode, "auto", "GPU/D3D12",
                "QX4 experimental native present path: off, auto, direct_copy, shader_copy")
    .allowed({"off", "auto", "direct_copy", "shader_copy"});
// On by default, which trades the exact gamma ramp for speed.
ZUB_FLAG_BOOL(qx4_native_present_bypass_gamma, true, "GPU/D3D12",
              "QX4 diagnostic: allow raw native present copies that bypass the console gamma ramp. "
              "This is faster but can cause lighting flicker.");
ZUB_FLAG_BOOL(qx4_native_present_gamma_descriptors, true, "GPU/D3D12",
              "QX4 native present: use the lightweight native descriptor heap for the "
              "gamma-preserving swap path.");
ZUB_FLAG_BOOL(qx4_native_present_log, false, "GPU/D3D12",
              "Log QX4 native present decisions and fallbacks");

// The title's precompiled shaders.
ZUB_FLAG_BOOL(qx4_native_shader_cache, false, "GPU/D3D12",
              "QX4 experimental: use Brinsel DXIL shader cache for eligible guest draws");
// On by default, while the cache itself is off by default.
ZUB_FLAG_BOOL(qx4_native_shader_cache_vs_only, true, "GPU/D3D12",
              "QX4 experimental: allow native Brinsel shaders for VS-only depth/no-color draws");
ZUB_FLAG_BOOL(qx4_native_shader_cache_color, false, "GPU/D3D12",
              "QX4 experimental (WIP, currently renders black - keep OFF): also use native Brinsel "
              "shaders for color (VS+PS) draws so they share the same native vertex shader as the "
              "depth pre-pass. Configures eligible color draws synchronously (bypassing async "
              "placeholder compilation) so the native path is selected. The native VS+PS path is "
              "not yet functional; enable only for debugging.");
ZUB_FLAG_BOOL(qx4_native_shader_cache_log, false, "GPU/D3D12",
              "Log QX4 native shader cache hits and fallbacks");

// Beside the title's own renderer.
ZUB_FLAG_UINT32(
    qx4_dbg_fetch_seq, 0, "GPU",
    "Diagnostic: log this many draws' texture fetch constants from BOTH sides -- CPFETCH here, "
    "read from the PM4 register file at the moment this command processor executes the draw (the "
    "one instant it is authoritative), and D9FETCH in the native renderer at its own draw. "
    "Aligning the two s0 streams offline is the only valid form of the shadow-copy-vs-ring "
    "comparison: an instantaneous register-file read from the other thread only measures ring lag");
// One of two ways to make SuppressesResolve answer true. The other needs no such flag:
// qx4_skip_reference_raster, if the title writes its resolves back.
ZUB_FLAG_BOOL(
    qx4_suppress_reference_resolve, false, "GPU",
    "Diagnostic: while qx4_d3d9 owns the output, do not let this backend resolve EDRAM back into "
    "guest memory. Resolves are the only guest-memory WRITES it performs, they are host-side "
    "(invisible to the guest write-watch), and they run regardless of qx4_skip_reference_raster -- "
    "so this is the only way to rule them out as the source of corrupted texture memory");
// Has a second effect besides skipping draws: with a title that writes its resolves back, this
// backend's resolves are dropped too, as they would copy targets that nothing was drawn into.
ZUB_FLAG_BOOL(qx4_skip_reference_raster, true, "GPU",
              "Skip the reference backend's raster when the native renderer owns output (off = let "
              "it render, so render-to-texture content still reaches guest memory)");

// The pipeline cache.
ZUB_FLAG_BOOL(d3d12_dxbc_disasm, false, "GPU/D3D12", "Dump DXBC disassembly");
// Unlike the plain DXBC dump above, this one is marked as needing a restart.
ZUB_FLAG_BOOL(d3d12_dxbc_disasm_dxilconv, false, "GPU/D3D12", "Dump DXIL conversion disassembly")
    .lifecycle(Lifecycle::kRequiresRestart);
// Signed because -1 stands for a count chosen automatically; 0 is within the range and is not the
// same as auto.
ZUB_FLAG_INT32(d3d12_pipeline_creation_threads, -1, "GPU/D3D12",
               "Number of pipeline creation threads (-1 for auto)")
    .range(-1, 32)
    .lifecycle(Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(d3d12_tessellation_wireframe, false, "GPU/D3D12", "Render tessellation as wireframe");
