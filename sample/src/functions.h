// Declares all functions of the sample, as every file of recompiled functions needs them.
#pragma once

#include "qx4_mp_init.h"
#include "zub/guest/recompiled.h"

extern "C" {
#define FUNCTION(address, name) zub::guest::GuestFunction name;
#include "functions.inc"
#undef FUNCTION
}
