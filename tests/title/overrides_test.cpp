// What the title's overrides are made with.

#include <gtest/gtest.h>

#include "guest_program.h"
#include "override_support.h"

extern "C" zub::guest::GuestFunction zub_Add;

// Asks another guest function, then lets the replaced one work on untouched registers.
ZUB_GUEST_OVERRIDE(zub_Apply) {
  uint32_t sum = 0;
  if (!qx4::CallAside(zub_Add, ctx, base, {40, 2}, &sum)) return;
  EXPECT_EQ(sum, 42u);
  zub::guest::CallGuest(__imp__zub_Apply, ctx, base);
}

namespace {

TEST(TitleOverrides, AskOtherGuestFunctionsAside) {
  constexpr uint32_t kApply = 0x820C0030;
  constexpr uint32_t kMultiplication = 2;
  zub::test::GuestProgram program;
  zub::test::GuestThread thread(program);
  EXPECT_EQ(thread.Call(kApply, {kMultiplication, 6, 7}), 42u);
}

}  // namespace
