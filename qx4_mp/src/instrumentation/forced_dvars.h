// The game's variables that the workaround flags hold at a value. Names and records are guest
// addresses; 0 is never forced.
#pragma once

#include <cstdint>
#include <optional>

#include "zub/guest/ppc_context.h"

namespace qx4 {

// The value that the overrides force.
std::optional<uint32_t> FilterQx4Dvar(uint8_t* base, uint32_t name);

// The checks inside the game's functions are narrower: they never force the variables of the
// single displays off.
uint32_t Qx4DebugHudDvarValue(uint8_t* base, uint32_t name);  // 0: not forced on
bool IsQx4ForcedOffDvarName(uint8_t* base, uint32_t name);

bool Qx4ForceDeveloperDvarOffActive();

// For the registration of an integer, which has its value in r4 and its limits in r5 and r6.
void ForceIntAndWidenRange(PPCContext& ctx, int32_t value);

uint32_t NameOfDvar(uint8_t* base, uint32_t record);
// A string's value is an address, which no forced number may replace.
bool IsStringDvar(uint8_t* base, uint32_t record);
// In the form of the record's type.
void StoreDvarValue(uint8_t* base, uint32_t record, uint32_t value);

}  // namespace qx4
