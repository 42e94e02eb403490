/*
 * Defines the resource tracker's switches, each with its default and the text that explains it;
 * code that includes flags.h reads them through FLAGS. The debug switches all start at 0 or false,
 * so nothing is dumped, painted or tracked unless asked for. Several work only in combination,
 * such as the dump filters, the freeze with its exception for writes, and the writeback budget
 * with its override.
 */
#include "d3d9/resources/flags.h"

ZUB_FLAG_BOOL(
    qx4_d3d9_prefer_largest, true, "GPU",
    "Substitute the highest-resolution texture a surface has shown when the engine swaps a sampler "
    "to a smaller (often unstreamed) LOD. Turn OFF to bind exactly what the guest asked for");
// 0 paints nothing. One value picks one branch, so comparing the branches takes a change of value.
ZUB_FLAG_UINT32(
    qx4_d3d9_dbg_lod, 0, "GPU",
    "Debug: paint one prefer-largest LOD branch white (1=substitute, 2=equal, 3=adopt)");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_mipfill, 0, "GPU",
                "Debug mip chain: 1=flat colour per level (tests plumbing), 2=synthetic gradient "
                "as the level-0 source (tests filter+encoder without our BC decoder)");
// Shifted by one so that 0 can mean off: 3 follows sampler 2. It overwrites dbg_track_addr, so an
// address entered by hand is lost once a matching texture is bound.
ZUB_FLAG_UINT32(
    qx4_d3d9_dbg_track_sampler_n, 0, "GPU",
    "Debug: with dbg_blend_ps set, RE-POINT dbg_track_addr at whatever texture that material "
    "currently binds to this sampler (1 = sampler 0, 2 = sampler 1, ...). Tracking a fixed ADDRESS "
    "is unreliable here: the streaming pool reassigns addresses, so by the time an address from a "
    "dump is entered it often belongs to something else -- which shows up as POLL/WRITE lines with "
    "no BIND or DECODE at all");
// IsTracked compares physical addresses only, so any alias of the memory may be entered. Address 0
// itself cannot be tracked, as 0 is off.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_track_addr, 0, "GPU",
                "Debug: log every write/resolve/decode touching this guest address, and paint "
                "whatever samples it solid white so it can be identified on screen");
// The emptypages figure in a TRACK DECODE line shows whether a texture's source had such pages.
ZUB_FLAG_BOOL(
    qx4_d3d9_retry_partial, false, "GPU",
    "Re-decode a texture whose guest source had EMPTY pages, instead of keeping that decode "
    "forever. The mirror snapshots on first touch, so a texture first seen mid-stream is captured "
    "half-written and held that way for the session -- which is a permanent speckle on whichever "
    "surfaces bind it. Uses the same exponential backoff as the decoded-to-nothing case, so a pool "
    "that never arrives does not re-decode every frame");
ZUB_FLAG_UINT32(
    qx4_d3d9_dbg_partial_src, 0, "GPU",
    "Debug: report up to N textures decoded from an INCOMPLETE guest source (one or more all-zero "
    "4 KB pages inside the declared range), plus a hash of the decoded result. A texture that "
    "decodes to garbage only while its surface speckles is not a decode bug -- it is being decoded "
    "from data that is not all there yet, and this says so directly");
// A budget that the filters below narrow down. With 4 here, a maxdim of 64 and a fmt1 of 19, it
// covers four decodes of format 18 no larger than 64x64; a 128x32 texture is passed over for its
// width.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_texdump, 0, "GPU",
                "Debug: dump the next N texture decodes (fetch constant + image)");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_texdump_maxdim, 0, "GPU",
                "Debug: with dbg_texdump, only dump textures whose width AND height are <= this (0 "
                "= any size). Aims the dump at the engine's small swapped-in LODs");
ZUB_FLAG_BOOL(qx4_d3d9_dbg_texdump_force, false, "GPU",
              "Debug: force textures matching the dump filter to re-decode, so a texture that is "
              "cached and never rewritten can still be dumped");
// The shift by one keeps 0 free for any format, so format 0 is asked for with 1.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_texdump_fmt1, 0, "GPU",
                "Debug: with dbg_texdump, only dump textures whose Xenos format is (this value - "
                "1); 0 = any format");
// The packedmip line of the statistics prints this switch beside its counters and tells whether an
// offset was ever applied.
ZUB_FLAG_BOOL(qx4_d3d9_packed_mip_offset, false, "GPU",
              "Apply the Xenos packed-mip sub-tile offset when decoding level 0 of a texture whose "
              "mip tail is packed (textures <= 16 texels)");
// The tracked address is polled and swept in live memory whatever this says, so with the mirror on
// those counts may differ from what a decode saw.
ZUB_FLAG_BOOL(qx4_d3d9_texture_mirror, true, "GPU",
              "Decode textures from the CPU mirror snapshot (off = read live guest memory, as the "
              "reference backend does)");
ZUB_FLAG_BOOL(
    qx4_d3d9_dbg_redecode_all, false, "GPU",
    "Debug: one-shot -- dirty EVERY cached texture so it re-decodes from its guest memory as it is "
    "right now, then clears itself. Answers the one question a tracked texture cannot when the "
    "guest never writes to it: is the source correct and our cached decode merely stale, or is the "
    "source itself wrong? If the speckle clears, we missed the write that filled it");
// Works together with commit_textures below. With both on, a texture freezes after its clean
// frames, yet a write from the guest still gets it decoded again.
ZUB_FLAG_BOOL(
    qx4_d3d9_writes_always_invalidate, true, "GPU",
    "Honour a guest write even to a committed texture -- the reference model. Off restores the old "
    "freeze, which cannot distinguish protecting a good decode from preserving a bad one");
// The commit line of the statistics is worth reading with this off: it then tells whether a
// texture that would have been frozen saw a write.
ZUB_FLAG_BOOL(qx4_d3d9_commit_textures, true, "GPU",
              "Freeze a texture's decode after it has been drawn cleanly for 32 frames");
// Off, the cache has no limit by age, and tex_cache in the MEM line shows what that costs.
ZUB_FLAG_BOOL(
    qx4_d3d9_evict_textures, true, "GPU",
    "Release cached textures that have not been bound for ~600 frames. Off keeps every decode for "
    "the session: re-decoding is a gamble because guest texture memory changes through a path the "
    "write-watch cannot see, so an evicted GOOD decode may come back as the pool's later garbage");
ZUB_FLAG_BOOL(qx4_d3d9_dbg_decode_log, false, "GPU",
              "Log decode geometry (address alignment, pitch, tiling, swizzle) for every texture "
              ">= 256x256, once per base address");
// When an image looks scrambled, turning this off shows whether the table path is to blame.
ZUB_FLAG_BOOL(qx4_d3d9_fast_detile, true, "GPU",
              "Use the table-driven tiled-texture address path (off = per-block reference)");
// For example, a 1280x720 target is not served to a 256x256 bind that has come to use the same
// address.
ZUB_FLAG_BOOL(qx4_d3d9_resolve_size_check, true, "GPU",
              "Require a resolve-map hit to match the bind's dimensions before serving the render "
              "target. Off = legacy address-only matching, which serves stale targets forever for "
              "addresses the streaming pool has since recycled");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_framediff, 0, "GPU",
                "Debug: dump the next N resolves as a PAIR -- our rendered target and the "
                "guest-RAM contents at the same address -- for backend comparison");
// SourceClass makes the call: any repeat period counts as placeholder-like, and 250 or more
// distinct byte values without a period as garbage-like. A texture is therefore never both.
ZUB_FLAG_UINT32(
    qx4_d3d9_dbg_classify, 0, "GPU",
    "Debug: log the next N textures whose SOURCE bytes classify as placeholder-like (short repeat "
    "period) or garbage-like (saturated byte histogram), with the evidence for the call");
ZUB_FLAG_UINT32(qx4_d3d9_dbg_mipdump, 0, "GPU",
                "Debug: dump decoded mip levels for the next N BC textures built");
// These numbers are not those of mip_source in the CACHED line, where 0 is no chain and 3 the
// guest's own.
ZUB_FLAG_UINT32(qx4_d3d9_dbg_mipsrc, 0, "GPU",
                "Debug: paint textures white by mip source (1=cpu-built, 2=driver, 3=none)");
ZUB_FLAG_BOOL(qx4_d3d9_bc_mips, true, "GPU",
              "Build mip chains for block-compressed textures on the CPU (diagnostic: set false to "
              "leave BC textures unmipped while keeping driver auto-mips)");
ZUB_FLAG_BOOL(
    qx4_d3d9_guest_mips, false, "GPU",
    "Decode the guest's mip chain from mip_address for textures whose mip filter actually samples "
    "it (not kBaseMap). OFF: measured, this build never fills the mip pool -- the dumps are noise "
    "while level 0 is clean, and the fetch constants ask for those levels with no LOD bias at all");
// The driver's part also depends on FormatSupport::SupportsAutoMips; a format that fails there
// stays at a single level.
ZUB_FLAG_BOOL(qx4_d3d9_mips, true, "GPU",
              "Give textures a mip chain, filtered down from level 0 by the driver. Off leaves "
              "every minified surface aliasing (the coloured speckle).");
ZUB_FLAG_BOOL(qx4_d3d9_resolve_writeback, true, "GPU",
              "Write resolve results back into guest memory so CPU-side texture bakes read real "
              "pixels. The fix for baked-texture speckle (imposters, decals)");
// With 8, the ninth resolve to the same destination is no longer written back, which spares a
// target that is redrawn every frame the cost.
ZUB_FLAG_UINT32(qx4_d3d9_writeback_max, 8, "GPU",
                "Writebacks per resolve destination before it is assumed to be a per-frame render "
                "loop target and skipped");
// Makes writeback_max irrelevant while it is on.
ZUB_FLAG_BOOL(qx4_d3d9_dbg_writeback_all, false, "GPU",
              "Debug: ignore the per-destination budget and write back EVERY resolve. Costs a GPU "
              "sync per resolve; correctness reference, not a mode to play");
