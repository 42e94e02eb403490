#include "zub/guest/override.h"

#include <gtest/gtest.h>

#include "guest_program.h"

namespace {

int calls;

}  // namespace

// Multiplies as the guest does, and negates.
ZUB_GUEST_OVERRIDE(zub_Multiply) {
  ++calls;
  EXPECT_FALSE(platform::thread_mark.in_guest);
  EXPECT_TRUE(zub::guest::CallGuest(__imp__zub_Multiply, ctx, base));
  ctx.r3.s64 = -ctx.r3.s64;
}

namespace zub {
namespace {

TEST(Override, TakesTheGuestFunctionsPlaceEverywhere) {
  constexpr uint32_t kMultiply = 0x820C0020;
  constexpr uint32_t kApply = 0x820C0030;
  constexpr uint32_t kTry = 0x820C04D0;
  test::GuestProgram program;
  test::GuestThread thread(program);
  EXPECT_EQ(static_cast<int64_t>(thread.Call(kMultiply, {6, 7})), -42);
  EXPECT_EQ(static_cast<int64_t>(thread.Call(kApply, {2, 6, 7})), -42);  // by its name
  EXPECT_EQ(thread.Call(kTry, {kMultiply, 7}), 0u);                      // through the table
  EXPECT_EQ(calls, 3);
}

}  // namespace
}  // namespace zub
