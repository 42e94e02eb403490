// Two of the sample's functions are replaced here, as a title replaces the game's.

#include <gtest/gtest.h>

#include "guest_program.h"
#include "override_support.h"

extern "C" zub::guest::GuestFunction zub_Add;

namespace {

int multiplications = 0;

}  // namespace

// Watches the guest's function and lets it work.
ZUB_GUEST_OVERRIDE(zub_Multiply) {
  ++multiplications;
  zub::guest::CallGuest(__imp__zub_Multiply, ctx, base);
}

// Asks another guest function aside, then lets its own work on untouched registers.
ZUB_GUEST_OVERRIDE(zub_Apply) {
  uint32_t sum = 0;
  if (!qx4::CallAside(zub_Add, ctx, base, {40, 2}, &sum)) return;
  EXPECT_EQ(sum, 42u);
  zub::guest::CallGuest(__imp__zub_Apply, ctx, base);
}

namespace {

constexpr uint32_t kMultiply = 0x820C0020;
constexpr uint32_t kApply = 0x820C0030;
constexpr uint32_t kMultiplication = 2;

TEST(TitleOverrides, AreReachedOnEveryWay) {
  zub::test::GuestProgram program;
  ASSERT_TRUE(program.loaded());
  zub::test::GuestThread thread(program);
  // Through the function table, as indirect calls go.
  EXPECT_EQ(thread.Call(kMultiply, {6, 7}), 42u);
  EXPECT_EQ(multiplications, 1);
  // From the body of a function that is replaced itself.
  EXPECT_EQ(thread.Call(kApply, {kMultiplication, 6, 7}), 42u);
  EXPECT_EQ(multiplications, 2);
}

TEST(TitleOverrides, SayThingsOnce) {
  qx4::Once once;
  EXPECT_TRUE(once.Take());
  EXPECT_FALSE(once.Take());
  qx4::OncePerKey keys(2);
  EXPECT_TRUE(keys.Take(1));
  EXPECT_FALSE(keys.Take(1));
  EXPECT_TRUE(keys.Take(2));
  EXPECT_FALSE(keys.Take(3));
  keys.Reset();
  EXPECT_TRUE(keys.Take(1));
}

}  // namespace
