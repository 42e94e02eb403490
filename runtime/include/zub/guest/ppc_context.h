// The guest processor's registers, as recompiled code and the runtime share them.
//
// Recompiled code addresses every field by its offset. Register values are in host byte order; the
// general registers hold 64 bits, of which consumers of 32-bit values take the low half.
#pragma once

#include <emmintrin.h>

#include <cstddef>
#include <cstdint>

#include "zub/memory/function_table.h"

union PPCRegister {
  uint64_t u64;
  int64_t s64;
  uint32_t u32;
  int32_t s32;
  uint16_t u16;
  int16_t s16;
  uint8_t u8;
  int8_t s8;
  double f64;
};

// The guest's 128 bits with their bytes reversed: guest word element k is u32[3 - k].
union alignas(16) PPCVector {
  uint8_t u8[16];
  int8_t s8[16];
  uint16_t u16[8];
  int16_t s16[8];
  uint32_t u32[4];
  int32_t s32[4];
  float f32[4];
  __m128i m128i;
  __m128 m128;
};

// Four bytes, each 0 or 1, so that a branch tests one.
struct PPCConditionField {
  uint8_t lt;
  uint8_t gt;
  uint8_t eq;
  uint8_t so;
};

struct alignas(64) PPCContext {
  PPCRegister r3;
  PPCRegister r0;
  PPCRegister r1;  // guest stack pointer; its upper half is always 0
  PPCRegister r2;
  PPCRegister r4, r5, r6, r7, r8, r9, r10, r11, r12;
  PPCRegister r13;  // guest address of the thread's processor control region
  PPCRegister r14, r15, r16, r17, r18, r19, r20, r21, r22, r23, r24, r25, r26, r27, r28, r29, r30,
      r31;
  uint64_t lr;
  PPCRegister ctr;

  struct {
    uint8_t so;
    uint8_t ov;
    uint8_t ca;
  } xer;
  uint8_t unused0[5];

  uint64_t reservation;  // as the bytes stand in guest memory
  uint32_t msr;
  PPCConditionField cr[8];

  // What the host's control register holds while recompiled code runs on this context.
  uint32_t mxcsr;
  uint8_t reserved;
  uint8_t unused1[3];

  uint32_t indirect_target;  // of the last indirect branch that missed the function table

  PPCRegister f[32];
  PPCVector v[128];
};

static_assert(offsetof(PPCContext, r1) == 0x010);
static_assert(offsetof(PPCContext, r4) == 0x020);
static_assert(offsetof(PPCContext, r13) == 0x068);
static_assert(offsetof(PPCContext, r31) == 0x0F8);
static_assert(offsetof(PPCContext, lr) == 0x100);
static_assert(offsetof(PPCContext, ctr) == 0x108);
static_assert(offsetof(PPCContext, xer) == 0x110);
static_assert(offsetof(PPCContext, reservation) == 0x118);
static_assert(offsetof(PPCContext, msr) == 0x120);
static_assert(offsetof(PPCContext, cr) == 0x124);
static_assert(offsetof(PPCContext, mxcsr) == 0x144);
static_assert(offsetof(PPCContext, reserved) == 0x148);
static_assert(offsetof(PPCContext, indirect_target) == 0x14C);
static_assert(offsetof(PPCContext, f) == 0x150);
static_assert(offsetof(PPCContext, v) == 0x250);
static_assert(sizeof(PPCContext) == 0xA80);

// The first eight arguments of a call; further ones lie on the stack.
inline constexpr PPCRegister PPCContext::*kArgumentRegisters[] = {
    &PPCContext::r3, &PPCContext::r4, &PPCContext::r5, &PPCContext::r6,
    &PPCContext::r7, &PPCContext::r8, &PPCContext::r9, &PPCContext::r10,
};
