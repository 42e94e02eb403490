// Pictures of what was decoded and resolved, in the folder "texdump". Each flag is a budget.
#pragma once

#include "d3d9/resources/diagnostics/decode_reports.h"
#include "d3d9/resources/flags.h"
#include "d3d9/resources/textures/level_filling.h"

namespace qx4::d3d9 {

inline bool IsDumpWanted() { return FLAGS(qx4_d3d9_dbg_texdump) || FLAGS(qx4_d3d9_dbg_mipdump); }

// Called once a frame. Ends budgets that no texture uses up: they would force decodes for ever.
void ExpireDumpBudgets(TrackerState& state);

// Has a texture decoded again when a dump of it is wanted. One that is served from the cache is
// never dumped.
void ForceDecodeForDump(const TrackerState& state, const TextureFetchDesc& fetch,
                        TextureCacheEntry& entry);

// Dumps the base level. Returns the observer that dumps the other levels, when they are wanted.
LevelObserver DumpDecode(TrackerState& state, MemoryMirror& mirror, const DecodeReports& reports,
                         const Decode& decode);

// Dumps a resolved picture, and what guest memory holds at its destination.
void DumpResolveComparison(IDirect3DDevice9Ex& device, TrackerState& state,
                           IDirect3DTexture9& texture, const TextureFetchDesc& destination);

}  // namespace qx4::d3d9
