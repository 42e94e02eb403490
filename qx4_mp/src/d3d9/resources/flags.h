// The resource tracker's switches.
#pragma once

#include "zub/core/flags.h"

// The type given here must agree with the definition in flags.cpp, which also holds the default. A
// new switch needs a line in both.
ZUB_DECLARE_BOOL(qx4_d3d9_prefer_largest);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_lod);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_mipfill);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_track_sampler_n);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_track_addr);
ZUB_DECLARE_BOOL(qx4_d3d9_retry_partial);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_partial_src);
// A count of dumps, not a switch. The three after it only choose which textures qualify or bring
// them to a decode, and ask for no dump on their own.
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_texdump);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_texdump_maxdim);
ZUB_DECLARE_BOOL(qx4_d3d9_dbg_texdump_force);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_texdump_fmt1);
ZUB_DECLARE_BOOL(qx4_d3d9_packed_mip_offset);
ZUB_DECLARE_BOOL(qx4_d3d9_texture_mirror);
ZUB_DECLARE_BOOL(qx4_d3d9_dbg_redecode_all);
ZUB_DECLARE_BOOL(qx4_d3d9_writes_always_invalidate);
ZUB_DECLARE_BOOL(qx4_d3d9_commit_textures);
ZUB_DECLARE_BOOL(qx4_d3d9_evict_textures);
ZUB_DECLARE_BOOL(qx4_d3d9_dbg_decode_log);
ZUB_DECLARE_BOOL(qx4_d3d9_fast_detile);
ZUB_DECLARE_BOOL(qx4_d3d9_resolve_size_check);
// This and the next two are counts as well: 1 asks for a single report.
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_framediff);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_classify);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_mipdump);
ZUB_DECLARE_UINT32(qx4_d3d9_dbg_mipsrc);
ZUB_DECLARE_BOOL(qx4_d3d9_bc_mips);
ZUB_DECLARE_BOOL(qx4_d3d9_guest_mips);
ZUB_DECLARE_BOOL(qx4_d3d9_mips);
ZUB_DECLARE_BOOL(qx4_d3d9_resolve_writeback);
ZUB_DECLARE_UINT32(qx4_d3d9_writeback_max);
ZUB_DECLARE_BOOL(qx4_d3d9_dbg_writeback_all);
