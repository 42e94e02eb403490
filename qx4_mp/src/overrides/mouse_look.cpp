// The mouse in a match: its motion turns the view, for as long as the game's key catchers say that
// no menu is open.

#include "instrumentation/instrumentation.h"
#include "override_support.h"
#include "overrides/menus/hover_log.h"
#include "overrides/menus/hover_state.h"
#include "zub/core/log.h"
#include "zub/title/input_bridge.h"

namespace qx4 {

namespace mnk = zub::input::mnk;
using zub::guest::CallGuest;

ZUB_GUEST_OVERRIDE(zub_CL_GetMouseMovement) {
  if (FeedMouseLook(ctx, base) == Entry::kGoOn) {
    CallGuest(__imp__zub_CL_GetMouseMovement, ctx, base);
    return;
  }
  // The menus are closed. The next one starts afresh.
  ForgetHoverState();
  ForgetHoverMessages();
  if (static Once once; once.Take()) {
    ZUB_INFO(Core, "QX4 MP: native mouse-look hook is feeding CL_GetMouseMovement");
  }
}

QX4_HOOK(AddKeyCatcherHook_8219B660, zub_8219B660) {
  const int32_t client = ctx.r3.s32;
  const uint32_t added = ctx.r4.u32;
  if (CallGuest(body, ctx, base)) mnk::AddKeyCatchers(client, added);
}

QX4_HOOK(RemoveKeyCatcherHook_8219B680, zub_8219B680) {
  const int32_t client = ctx.r3.s32;
  const uint32_t kept = ctx.r4.u32;
  if (CallGuest(body, ctx, base)) mnk::RemoveKeyCatchers(client, ~kept);
}

QX4_HOOK(SetKeyCatcherHook_8219B6B8, zub_8219B6B8) {
  const int32_t client = ctx.r3.s32;
  const uint32_t mask = ctx.r4.u32;
  if (CallGuest(body, ctx, base)) mnk::SetKeyCatchers(client, mask);
}

}  // namespace qx4
