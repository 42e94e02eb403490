// Declares all functions of the program, as every file of recompiled functions needs them.
#pragma once

#include "qx4_mp_init.h"
#include "zub/guest/recompiled.h"

namespace zub::guest {

// Addresses are put together from two halves, which leaves them sign-extended in the register.
constexpr int64_t Immediate(uint32_t address) { return static_cast<int32_t>(address); }

}  // namespace zub::guest

extern "C" {
#define FUNCTION(address, name) zub::guest::GuestFunction name;
#include "contract/functions.inc"
#undef FUNCTION
#define IMPORT(name, ...) zub::guest::GuestFunction __imp__##name;
#include "guest/imports.inc"
#undef IMPORT
zub::guest::GuestFunction zub_main;
}
