// Guest code in ordinary C++.
//
// What a recompiler would spell out register by register is done here once: a call puts its
// arguments where the console's convention has them and goes through the function's symbol, so the
// title's overrides and the console's exports cannot tell it from recompiled code.
//
// It is guest code all the same, and may be stopped or ended at any instruction. So its state lies
// in guest memory (`Global`, `Local`), it reaches the console through its imports alone, and it has
// no host allocations, no host locks and no destructors. Pointers are host pointers into guest
// memory; records hold them as `Ptr`.
#pragma once

#include <algorithm>
#include <cstring>
#include <iterator>
#include <tuple>
#include <type_traits>

#include "guest/types.h"
#include "qx4_mp_init.h"
#include "zub/guest/floating_point.h"
#include "zub/guest/jump.h"
#include "zub/guest/memory.h"

namespace sample {

// What the innermost guest function of this thread was entered with.
struct Processor {
  PPCContext* registers;
  uint8_t* memory;
};
inline thread_local constinit Processor cpu{};

template <class T>
T* At(uint32_t address) {
  return address ? reinterpret_cast<T*>(zub::HostAddress(cpu.memory, address)) : nullptr;
}

inline uint32_t AddressOf(const void* pointer) {
  if (!pointer) return 0;
  const uint64_t offset = static_cast<const uint8_t*>(pointer) - cpu.memory;
  return offset >= zub::kTopViewBase ? offset - zub::kTopViewShift : offset;
}

template <class T>
class Ptr {
 public:
  Ptr() = default;
  Ptr(T* pointer) : address_(AddressOf(pointer)) {}

  T* get() const { return At<T>(address_); }
  operator T*() const { return get(); }
  T* operator->() const { return get(); }

 private:
  be_u32 address_;
};

// Variables of the image. They are zero at the start.
template <class T, uint32_t address>
struct Variable {
  static_assert(std::is_trivial_v<T>);
  T& operator*() const { return *At<T>(address); }
  T* operator->() const { return At<T>(address); }
};

// Each of these has a block of the image's data for its state.
enum class Owner : uint32_t {
  kCommon,
  kVariables,
  kZones,
  kClient,
  kInput,
  kMenus,
  kRenderer,
  kScene,
  kEffects,
  kDrawing,
  kImageCache,
  kScreenshot,
  kSound,
  kSystem,
  kNetwork,
  kMatch,
  kArena,
  kGameMenus,
  kDebugHud,
  kTour,
};
inline constexpr uint32_t kStateBlocks = 0x82800000;
inline constexpr uint32_t kStateBlockSize = 0x40000;

template <class T, Owner owner>
requires(sizeof(T) <= kStateBlockSize) using Global =
    Variable<T, kStateBlocks + static_cast<uint32_t>(owner) * kStateBlockSize>;

// Zeroed room on the guest's stack. Like alloca's, it is given back when the function returns that
// was entered through its symbol: take it before a loop, not in it.
template <class T>
T* LocalArray(uint32_t count) {
  PPCRegister& stack = cpu.registers->r1;
  stack.u32 -= AlignUp(count * sizeof(T), 16);
  return static_cast<T*>(std::memset(At<void>(stack.u32), 0, count * sizeof(T)));
}

template <class T>
T* Local(const T& value = {}) {
  return &(*LocalArray<T>(1) = value);
}

// The calling convention. An argument's position gives its register, r3 to r10, or its place in the
// caller's frame. A float takes the next of f1 to f13 and uses up its position all the same.
namespace convention {

inline constexpr uint32_t kRegisterCount = std::size(kArgumentRegisters);
inline constexpr uint32_t kStackArguments = 0x50;

class Arguments {
 public:
  template <class T>
  T Take() {
    const uint32_t position = position_++;
    if constexpr (std::is_floating_point_v<T>) {
      return static_cast<T>(cpu.registers->f[++floats_].f64);
    } else if (position < kRegisterCount) {
      return FromRegister<T>((cpu.registers->*kArgumentRegisters[position]).u64);
    } else {
      return FromRegister<T>(Slot(position));
    }
  }

  void Put(double value) {
    cpu.registers->f[++floats_].f64 = value;
    ++position_;
  }
  void Put(uint64_t value) {
    if (position_ < kRegisterCount) {
      (cpu.registers->*kArgumentRegisters[position_]).u64 = value;
    } else {
      Slot(position_) = value;
    }
    ++position_;
  }

  template <class T>
  static T FromRegister(uint64_t value) {
    if constexpr (std::is_pointer_v<T>) {
      return At<std::remove_pointer_t<T>>(value);
    } else if constexpr (std::is_same_v<T, bool>) {
      return static_cast<uint8_t>(value) != 0;
    } else {
      return static_cast<T>(value);
    }
  }

 private:
  static be_u64& Slot(uint32_t position) {
    return At<be_u64>(cpu.registers->r1.u32 + kStackArguments)[position - kRegisterCount];
  }

  uint32_t position_ = 0;
  uint32_t floats_ = 0;
};

// Texts that stand in the source lie in the host's memory: the callee gets a copy on the stack.
inline uint64_t ToRegister(const char* text) {
  const bool is_guests =
      reinterpret_cast<uintptr_t>(text) - reinterpret_cast<uintptr_t>(cpu.memory) <= UINT32_MAX;
  if (!text || is_guests) return AddressOf(text);
  return AddressOf(std::strcpy(LocalArray<char>(std::strlen(text) + 1), text));
}

template <class T>
auto ToRegister(T value) {
  if constexpr (std::is_floating_point_v<T>) {
    return static_cast<double>(value);
  } else if constexpr (std::is_pointer_v<T> || std::is_null_pointer_v<T>) {
    return uint64_t{AddressOf(value)};
  } else if constexpr (requires { value.value(); }) {
    return ToRegister(value.value());
  } else {
    return static_cast<uint64_t>(value);
  }
}

template <class Result, class... Values>
Result Call(RecompiledFunction function, Values... values) {
  PPCContext& ctx = *cpu.registers;
  const uint32_t stack = ctx.r1.u32;
  const std::tuple registers{ToRegister(values)...};
  *LocalArray<be_u32>(kStackArguments / 4 + 2 * sizeof...(values)) = stack;
  Arguments arguments;
  std::apply([&](auto... value) { (arguments.Put(value), ...); }, registers);
  function(ctx, cpu.memory);
  ctx.r1.u32 = stack;
  zub::guest::EnsureScalarFpMode(ctx);
  if constexpr (std::is_floating_point_v<Result>) {
    return static_cast<Result>(ctx.f[1].f64);
  } else if constexpr (!std::is_void_v<Result>) {
    return Arguments::FromRegister<Result>(ctx.r3.u64);
  }
}

// Overrides call functions on copies of the registers, so the caller's are not always the callee's.
template <class Result, class... Parameters>
void Enter(Result (*body)(Parameters...), PPCContext& ctx, uint8_t* base) {
  const Processor caller = cpu;
  cpu = {&ctx, base};
  const uint32_t stack = ctx.r1.u32;
  zub::guest::EnsureScalarFpMode(ctx);
  [[maybe_unused]] Arguments arguments;
  const std::tuple<Parameters...> values{arguments.Take<Parameters>()...};
  if constexpr (std::is_void_v<Result>) {
    std::apply(body, values);
  } else if constexpr (std::is_floating_point_v<Result>) {
    ctx.f[1].f64 = std::apply(body, values);
  } else {
    ctx.r3.u64 = ToRegister(std::apply(body, values));
  }
  ctx.r1.u32 = stack;
  cpu = caller;
}

}  // namespace convention

// A function of the program or of the console: guest/functions.inc and guest/imports.inc make them.
template <class Signature>
struct Function;

template <class Result, class... Parameters>
struct Function<Result(Parameters...)> {
  Result operator()(Parameters... values) const {
    return convention::Call<Result>(symbol, values...);
  }
  uint32_t address;
  RecompiledFunction symbol;
};

template <class Result, class... Parameters>
struct Function<Result(Parameters..., ...)> {
  template <class... More>
  Result operator()(Parameters... values, More... more) const {
    return convention::Call<Result>(symbol, values..., more...);
  }
  uint32_t address;
  RecompiledFunction symbol;
};

// The function at a guest address, for an indirect call.
template <class Signature>
Function<Signature> FunctionAt(uint32_t address) {
  cpu.registers->ctr.u64 = address;
  return {address, zub::guest::IndirectTarget(kImage, *cpu.registers, cpu.memory)};
}

struct JumpBuffer {
  uint8_t unused[16];  // the runtime knows it by its address
};

// The guest's setjmp around `attempt`: 0, or the value of the long jump that has ended it.
template <class Attempt>
int32_t Try(JumpBuffer& buffer, Attempt attempt) {
  const Processor self = cpu;
  self.registers->r3.u64 = AddressOf(&buffer);
  zub::guest::GuestJumpSite site(*self.registers);
  site.Return(*self.registers, _setjmp(site.host_buffer()));
  cpu = self;
  if (const int32_t value = self.registers->r3.s32) return value;
  attempt();
  return 0;
}

[[noreturn]] inline void LongJump(JumpBuffer& buffer, int32_t value) {
  convention::Call<void>(__imp__zub_longjmp, &buffer, value);
  __builtin_unreachable();
}

}  // namespace sample
