// The game's variables that the workaround flags hold at a value:
//
//   variable                     with qx4_debug_hud   else, with qx4_force_developer_dvar_off
//   developer, developer_...     1                    0
//   the debug displays'          what shows them      0, but only for the overrides
//   an effect's                  0 while its own flag is set
//
// The overrides stand around the functions that read and set variables, the checks inside them.
// Names and records are guest addresses; 0 is never forced.
#pragma once

#include <cstdint>
#include <optional>

#include "zub/guest/ppc_context.h"

namespace qx4 {

enum class DvarFilter { kOverride, kCheck };

// The value at which a flag holds the variable, if one does.
std::optional<uint32_t> FilterQx4Dvar(uint8_t* base, uint32_t name,
                                      DvarFilter filter = DvarFilter::kOverride);

bool Qx4ForceDeveloperDvarOffActive();

// Changes the arguments of an integer's registration, which has its value in r4 and its limits in
// r5 and r6.
void ForceIntAndWidenRange(PPCContext& ctx, int32_t value);

uint32_t NameOfDvar(uint8_t* base, uint32_t record);
// A string's value is an address, which no forced number may replace.
bool IsStringDvar(uint8_t* base, uint32_t record);
// Stores the value in the form that the record's type needs.
void StoreDvarValue(uint8_t* base, uint32_t record, uint32_t value);

}  // namespace qx4
