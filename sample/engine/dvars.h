// The engine's named variables. Their functions are in guest/functions.inc: the title filters them.
#pragma once

#include "guest/functions.h"

namespace sample {

struct Dvar {
  enum Type : uint8_t { kBool = 0, kFloat = 1, kInt = 5, kString = 7 };

  Ptr<const char> name;
  uint8_t unused[6];
  Type type;
  union {
    bool enabled;
    be_f32 number;
    be_s32 integer;
    Ptr<const char> string;
  };
  be_f64 min;
  be_f64 max;
  char name_buffer[32];
  char string_buffer[32];
};
static_assert(offsetof(Dvar, type) == 10);
static_assert(offsetof(Dvar, integer) == 12);

// Where the title looks for the records of four of them.
inline constexpr Variable<Ptr<Dvar>, 0x82639ED8> cg_drawFPS;
inline constexpr Variable<Ptr<Dvar>, 0x8264B540> cg_drawFPSLabels;
inline constexpr Variable<Ptr<Dvar>, 0x84176418> r_displayScaled;
inline constexpr Variable<Ptr<Dvar>, 0x841765B0> r_cmdbuf_worker;

Dvar* Dvar_RegisterString(const char* name, const char* value);
Dvar* Dvar_Find(const char* name);

}  // namespace sample
