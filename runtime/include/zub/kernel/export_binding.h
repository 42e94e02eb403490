// How guest code calls an export of the console's libraries.
//
// Every export has a handler of its own, a function named "__imp__" and the export's name, which
// recompiled code calls directly. An export is implemented by an ordinary function with typed
// parameters, and one line gives it its handler:
//
//   X_STATUS NtQueryEvent_entry(uint32_t handle, MappedPtr<EVENT_INFORMATION> information) {...}
//   ZUB_EXPORT(NtQueryEvent);
//
// The lists in runtime/src/kernel/exports name every export; one that is a STUB becomes EXPORT.
//
// Parameters, in the guest's order:
//   integers and enumerations  the low half of the register; 64-bit ones the whole register
//   MappedPtr<T>               a guest pointer, null for address 0
//   PPCContext&                the caller's registers; takes no place in the order
//   ArgumentReader             the arguments that follow, as the last parameter of a variadic
//   export
// Results go to r3: unsigned ones zero-extended, signed ones sign-extended, of 64-bit ones the low
// half. Without a result r3 keeps the guest's value.
#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <tuple>
#include <type_traits>
#include <utility>

#include "platform/guest_code.h"
#include "zub/core/endian.h"
#include "zub/guest/ppc_context.h"
#include "zub/kernel/mapped_ptr.h"

namespace zub::kernel {

// Reads a call's arguments one after the other: r3 to r10, then 8-byte slots on the guest stack.
class ArgumentReader {
 public:
  ArgumentReader(PPCContext& context, uint8_t* base) : context_(context), base_(base) {}

  template <class T>
  T Next() {
    if constexpr (std::is_same_v<T, PPCContext&>) {
      return context_;
    } else if constexpr (std::is_same_v<T, ArgumentReader>) {
      return *this;
    } else {
      return Convert(NextWord(), std::type_identity<T>());
    }
  }

  uint8_t* base() const { return base_; }

 private:
  uint64_t NextWord() {
    const uint32_t index = index_++;
    constexpr uint32_t kInRegisters = std::size(kArgumentRegisters);
    if (index < kInRegisters) return (context_.*kArgumentRegisters[index]).u64;
    const uint32_t slot = context_.r1.u32 + 0x50 + 8 * (index - kInRegisters);
    return LoadBig<uint64_t>(MappedPtr<uint8_t>::At(base_, slot).get());
  }

  template <class T>
  T Convert(uint64_t word, std::type_identity<T>) {
    static_assert(std::is_integral_v<T> || std::is_enum_v<T>, "no guest argument has this type");
    if constexpr (std::is_same_v<T, bool>) {
      return static_cast<uint32_t>(word) != 0;
    } else {
      return static_cast<T>(word);
    }
  }
  template <class T>
  MappedPtr<T> Convert(uint64_t word, std::type_identity<MappedPtr<T>>) {
    return MappedPtr<T>::At(base_, static_cast<uint32_t>(word));
  }

  PPCContext& context_;
  uint8_t* const base_;
  uint32_t index_ = 0;
};

template <auto kImplementation, class Result, class... Parameters>
void CallImplementation(PPCContext& context, uint8_t* base, Result (*)(Parameters...)) {
  ArgumentReader reader(context, base);
  // Braces keep the order of evaluation.
  std::tuple<Parameters...> arguments{reader.template Next<Parameters>()...};
  if constexpr (std::is_void_v<Result>) {
    std::apply(kImplementation, arguments);
  } else {
    const Result result = std::apply(kImplementation, arguments);
    if constexpr (std::is_signed_v<Result> && sizeof(Result) <= 4) {
      context.r3.s64 = result;
    } else {
      context.r3.u64 = static_cast<uint32_t>(result);
    }
  }
}

template <auto kImplementation>
void ExportTrampoline(PPCContext& context, uint8_t* base) {
  platform::HostScope host;
  CallImplementation<kImplementation>(context, base, kImplementation);
}

// The whole answer of many exports.
template <uint32_t kResult>
void ConstantResultShim(PPCContext& context, uint8_t*) {
  context.r3.u64 = kResult;
}
inline void SuccessResultShim(PPCContext& context, uint8_t* base) {
  ConstantResultShim<0>(context, base);
}
inline void OneResultShim(PPCContext& context, uint8_t* base) {
  ConstantResultShim<1>(context, base);
}
inline void NoResultShim(PPCContext&, uint8_t*) {}

}  // namespace zub::kernel

// Gives an export the handler that calls name##_entry. It may stand in any namespace.
#define ZUB_EXPORT(name)                                              \
  extern "C" void __imp__##name(PPCContext& context, uint8_t* base) { \
    ::zub::kernel::ExportTrampoline<&name##_entry>(context, base);    \
  }                                                                   \
  static_assert(true)
