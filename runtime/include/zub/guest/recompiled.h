// Everything that recompiled functions are written with.
//
// A recompiled function is one guest function: its instructions, one after the other, on the
// registers of the context and on guest memory. The headers below offer what C++ has no operator
// for. They are parsed for every file of tens of thousands of functions: nothing heavy belongs
// here.
#pragma once

#include "zub/guest/floating_point.h"
#include "zub/guest/function.h"
#include "zub/guest/host_services.h"
#include "zub/guest/integer.h"
#include "zub/guest/jump.h"
#include "zub/guest/memory.h"
#include "zub/guest/reservation.h"
#include "zub/guest/vector.h"
