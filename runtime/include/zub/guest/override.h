// Host functions in place of guest functions.
//
//   ZUB_GUEST_OVERRIDE(zub_CL_Disconnect) {
//     SaveStatistics();
//     CallGuest(__imp__zub_CL_Disconnect, ctx, base);
//   }
//
// Direct calls, indirect calls and the function table all reach the override. It is host code: the
// guest's registers r1, r13, r14 to r31 and f14 to f31 have to be on return what they were.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "platform/guest_code.h"
#include "zub/guest/function.h"

#define ZUB_GUEST_OVERRIDE(symbol)                                                      \
  extern "C" ::zub::guest::GuestFunction __imp__##symbol;                               \
  static void symbol##_override(PPCContext& ctx, uint8_t* base);                        \
  extern "C" void symbol(PPCContext& ctx, uint8_t* base) {                              \
    ::platform::HostScope host;                                                         \
    symbol##_override(ctx, base);                                                       \
  }                                                                                     \
  [[maybe_unused]] static const bool symbol##_is_listed =                               \
      ::zub::guest::OverriddenFunctions().try_emplace(__imp__##symbol, #symbol).second; \
  static void symbol##_override([[maybe_unused]] PPCContext& ctx, [[maybe_unused]] uint8_t* base)

namespace zub::guest {

// The bodies that have an override, and its symbol. A function table that leads to such a body
// passes the override by.
inline std::unordered_map<RecompiledFunction, const char*>& OverriddenFunctions() {
  static std::unordered_map<RecompiledFunction, const char*> functions;
  return functions;
}

// Runs a guest function on the caller's registers. False when the thread was ended in it: the
// caller returns as soon as it can.
inline bool CallGuest(RecompiledFunction function, PPCContext& ctx, uint8_t* base) {
  return platform::RunGuestCode([&] { function(ctx, base); });
}

}  // namespace zub::guest
