// Lines that follow the game's start, its zones and its fatal paths.

#include <algorithm>

#include "instrumentation/instrumentation.h"
#include "platform/guest_code.h"
#include "zub/core/log.h"
#include "zub/memory/memory.h"
#include "zub/net/web_client.h"

namespace qx4 {
namespace {

// Writes a log line when the game reaches a step of its start, loads zones, prints, fails or
// quits. The entry checks read their arguments from the guest's registers and leave them as they
// are, and all but SkipLiveError let the function go on. The other functions mark steps inside
// main and Com_Init. Each of them opens a HostScope before it logs, and the helper for guest
// strings relies on its caller's.
constexpr uint32_t kMaxLoggedZones = 32;

// Address 0 is logged as <null> and not read. The value is any number worth having beside the
// text, such as a line's index or an error's argument; callers with none pass 0.
void QX4DemoLogGuestCString(const char* label, uint8_t* base, uint32_t text, uint32_t value) {
  ZUB_INFO(Core, "{} value={} {}", label, value,
           text ? game::At<char>(base, text).get() : "<null>");
}

}  // namespace

Entry LogMain(PPCContext&, uint8_t*) {
  const platform::HostScope host;
  ZUB_INFO(Core, "[QX4/MP demo] main entered");
  return Entry::kGoOn;
}

void LogCommandLine(uint8_t* base, uint32_t command_line) {
  const platform::HostScope host;
  QX4DemoLogGuestCString("[QX4/MP demo] command line", base, command_line, 0);
}

void LogCallingComInit(uint8_t* base, uint32_t command_line) {
  const platform::HostScope host;
  QX4DemoLogGuestCString("[QX4/MP demo] calling Com_Init", base, command_line, 0);
}

void LogEnteringFrameLoop() {
  const platform::HostScope host;
  ZUB_INFO(Core, "[QX4/MP demo] Com_Init returned; entering frame loop");
}

void LogMainLeaving(int32_t setjmp_result) {
  const platform::HostScope host;
  ZUB_WARN(Core, "[QX4/MP demo] main leaving via setjmp result {}", setjmp_result);
}

// Runs before the first instruction of the function, so r3 still holds the command line.
Entry LogComInit(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  QX4DemoLogGuestCString("[QX4/MP demo] Com_Init cmdline", base, ctx.r3.u32, 0);
  return Entry::kGoOn;
}

void LogComInitTryBlockReturned() {
  const platform::HostScope host;
  ZUB_INFO(Core, "[QX4/MP demo] Com_Init try block returned");
}

void LogComInitCaught(int32_t setjmp_result) {
  const platform::HostScope host;
  ZUB_WARN(Core, "[QX4/MP demo] Com_Init caught setjmp result {}", setjmp_result);
}

void LogComInitReturning() {
  const platform::HostScope host;
  ZUB_INFO(Core, "[QX4/MP demo] Com_Init returning");
}

// The web service and rich presence learn the map from its zone.
Entry LogZones(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  ZUB_INFO(Core, "[QX4/MP demo] DB_LoadXZone infos={:08X} count={}", ctx.r3.u32, ctx.r4.u32);
  const game::ZoneInfo* const zones = game::At<game::ZoneInfo>(base, ctx.r3.u32).get();
  // An array at address 0 gives a null pointer, and the game's function then runs with no zone
  // logged.
  if (!zones) return Entry::kGoOn;
  // The count comes from the guest, so the cap bounds the loop: with a count of 40, zones 0 to 31
  // are logged and the last 8 are neither logged nor noted as maps.
  for (uint32_t i = 0; i < std::min(ctx.r4.u32, kMaxLoggedZones); ++i) {
    const game::ZoneInfo& zone = zones[i];
    QX4DemoLogGuestCString("[QX4/MP demo] DB_LoadXZone zone", base, zone.name, i);
    // A zone's name may be 0. It is still logged, as <null>, but is not passed on as a map.
    if (zone.name) {
      zub::system::XLiveWebClient::Get().NoteLoadedMap(game::At<char>(base, zone.name).get());
    }
    ZUB_INFO(Core, "[QX4/MP demo] DB_LoadXZone flags index={} alloc={:08X} free={:08X}", i,
             zone.alloc_flags.value(), zone.free_flags.value());
  }
  return Entry::kGoOn;
}

Entry LogSysPrint(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  QX4DemoLogGuestCString("[QX4/MP demo] Sys_Print", base, ctx.r3.u32, 0);
  return Entry::kGoOn;
}

Entry LogComError(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  QX4DemoLogGuestCString("[QX4/MP demo] Com_ErrorVerbose file", base, ctx.r3.u32, ctx.r4.u32);
  // The format is in r6 and the number logged beside it in r5, while the file and its number are
  // in r3 and r4.
  QX4DemoLogGuestCString("[QX4/MP demo] Com_ErrorVerbose fmt", base, ctx.r6.u32, ctx.r5.u32);
  return Entry::kGoOn;
}

Entry LogSysError(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  QX4DemoLogGuestCString("[QX4/MP demo] Sys_VerboseError file", base, ctx.r3.u32, ctx.r4.u32);
  QX4DemoLogGuestCString("[QX4/MP demo] Sys_VerboseError fmt", base, ctx.r6.u32, ctx.r5.u32);
  // The format's first argument may be a number, or not be there at all.
  const bool is_address =
      zub::memory::Memory::Active()->AccessOfRange(ctx.r7.u32, 1) != zub::memory::PageAccess::kNone;
  // Where the page has no access, 0 goes in its place, so that the line reads <null> and the
  // number is not followed as an address.
  QX4DemoLogGuestCString("[QX4/MP demo] Sys_VerboseError extra", base, is_address ? ctx.r7.u32 : 0,
                         0);
  return Entry::kGoOn;
}

Entry LogSysQuit(PPCContext&, uint8_t*) {
  const platform::HostScope host;
  ZUB_WARN(Core, "[QX4/MP demo] Sys_Quit called");
  return Entry::kGoOn;
}

// Returns in place of the game's function, so its body never runs. r3 is not written, so the
// caller finds its own first argument there.
Entry SkipLiveError(PPCContext& ctx, uint8_t* base) {
  const platform::HostScope host;
  QX4DemoLogGuestCString("[QX4/MP demo] Live_ThrowError skipped", base, ctx.r4.u32, ctx.r3.u32);
  return Entry::kReturn;
}

}  // namespace qx4
