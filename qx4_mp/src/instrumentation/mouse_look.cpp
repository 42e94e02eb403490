#include "instrumentation/instrumentation.h"
#include "platform/guest_code.h"
#include "zub/title/input_bridge.h"

namespace qx4 {

// Gives the game the mouse's motion. It stays pending while the game offers no place for it.
Entry FeedMouseLook(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  const auto out_x = game::At<zub::be_f32>(base, ctx.r4.u32);
  const auto out_y = game::At<zub::be_f32>(base, ctx.r5.u32);
  float x, y;
  if (!out_x || !out_y || !zub::input::mnk::ConsumeNativeMouseLookDelta(&x, &y)) {
    return Entry::kGoOn;
  }
  *out_x = x;
  *out_y = y;
  return Entry::kReturn;
}

}  // namespace qx4
