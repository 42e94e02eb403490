// What the set-up says to mistakes in the table that comes with the recompiled code.

#include <gtest/gtest.h>

#include <filesystem>

#include "captured_log.h"
#include "qx4_mp_init.h"
#include "zub/app/runtime.h"
#include "zub/guest/override.h"

// Calls straight through, so results stay as they were, but zub_Multiply and __imp__zub_Multiply
// are now two functions, and a table that names the second passes the override by.
ZUB_GUEST_OVERRIDE(zub_Multiply) { zub::guest::CallGuest(__imp__zub_Multiply, ctx, base); }

namespace zub {
namespace {

X_STATUS SetUpWith(GuestFunctionMapping mapping) {
  std::filesystem::create_directory("game");
  // The empty second entry marks the table's end, as only a pointer is handed on.
  const GuestFunctionMapping mappings[] = {mapping, {}};
  PPCImageInfo info = image_info;
  info.func_mappings = mappings;
  RuntimeConfig config;
  config.tool_mode = true;
  return Runtime("game", "user", {}, {}).Setup(info, std::move(config));
}

TEST(FunctionMappings, TellOfAnOverrideThatTheyPassBy) {
  test::CapturedLog log;
  EXPECT_EQ(SetUpWith({kImage.code_base, __imp__zub_Multiply}), X_STATUS_SUCCESS);
  EXPECT_EQ(log.Count("820C0000 has to name zub_Multiply"), 1u);
}

TEST(FunctionMappings, BelongToTheCodeAlone) {
  // Rounded up to a multiple of 4: an end of 0x1002 would give 0x1004, one of 0x1000 stays.
  const uint32_t first_thunk = (kImage.code_base + kImage.code_size + 3) & ~3u;
  EXPECT_EQ(SetUpWith({first_thunk - 4, zub_Multiply}), X_STATUS_SUCCESS);
  EXPECT_EQ(SetUpWith({first_thunk, zub_Multiply}), X_STATUS_UNSUCCESSFUL);
}

}  // namespace
}  // namespace zub
