// The ends of a match and of the game, and its report to a server that is no more.

#include <string_view>

#include "override_support.h"
#include "zub/core/log.h"
#include "zub/net/web_client.h"

namespace qx4 {
namespace {

using zub::guest::CallGuest;

// Four overrides call this and no repeat is filtered out here: if several of them run for one
// match, the client is told each time.
void NoteMpDiscordMenus(std::string_view reason) {
  ZUB_INFO(Core, "QX4 MP: Discord Rich Presence returned to menus ({})", reason);
  zub::system::XLiveWebClient::Get().NoteMapShutdown();
}

// Both hooks share this one Once, so the warning comes a single time, whichever of them is called
// first.
void LogBlackBoxSkipOnce() {
  static Once once;
  if (once.Take()) {
    ZUB_WARN(Core, "QX4 MP: BB_Connect skipped; blackbox telemetry server is unavailable");
  }
}

}  // namespace

// Here and in the next three overrides the note goes before the body, because the thread may be
// ended inside the guest call.
ZUB_GUEST_OVERRIDE(zub_CL_ShutdownCGame) {
  NoteMpDiscordMenus("CL_ShutdownCGame");
  CallGuest(__imp__zub_CL_ShutdownCGame, ctx, base);
}

ZUB_GUEST_OVERRIDE(zub_CL_Disconnect) {
  NoteMpDiscordMenus("CL_Disconnect");
  CallGuest(__imp__zub_CL_Disconnect, ctx, base);
}

ZUB_GUEST_OVERRIDE(zub_CL_DisconnectLocalClient) {
  NoteMpDiscordMenus("CL_DisconnectLocalClient");
  CallGuest(__imp__zub_CL_DisconnectLocalClient, ctx, base);
}

ZUB_GUEST_OVERRIDE(zub_R_UnloadWorld) {
  NoteMpDiscordMenus("R_UnloadWorld");
  CallGuest(__imp__zub_R_UnloadWorld, ctx, base);
}

// Only adds a log line; the game quits through its own body as before.
ZUB_GUEST_OVERRIDE(zub_Com_Quit_f_YAXXZ) {
  ZUB_WARN(Core, "[QX4/MP demo] Com_Quit_f called");
  CallGuest(__imp__zub_Com_Quit_f_YAXXZ, ctx, base);
}

// Neither hook calls its body, so nothing is sent from there and r3 keeps the value that the
// caller passed.
QX4_HOOK(BlackBoxSkipHook_823591B0, zub_823591B0) { LogBlackBoxSkipOnce(); }
QX4_HOOK(BlackBoxSkipHook_8235A220, zub_8235A220) { LogBlackBoxSkipOnce(); }

}  // namespace qx4
