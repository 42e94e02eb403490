// The title's code inside the game's own functions: all that recompiled code calls of the title.
// generated/README.md says where each call belongs.
#pragma once

#include <cstdint>

#include "game_layout.h"
#include "instrumentation/workaround_flags.h"

namespace qx4 {

// A check stands before the first instruction of a function. It may change the arguments, or do the
// function's work:
//   if (qx4::EntryCheckAt(0x823748E0)(ctx, base) == qx4::Entry::kReturn) return;
enum class Entry { kGoOn, kReturn };
using EntryCheck = Entry(PPCContext& ctx, uint8_t* base);

// start_up_log.cpp
EntryCheck LogMain, LogComInit, LogZones, LogSysPrint, LogComError, LogSysError, LogSysQuit,
    SkipLiveError;
// drawing.cpp
EntryCheck GateDrawFps, GateUpperRightDebugInfo, ProbeDrawActive, GateGlowPass;
// dvar_checks.cpp
EntryCheck AnswerBoolRead, AnswerIntRead, ForceBoolByName, ForceIntByName, ForceIntRegistration,
    ForceValueOfRecord, ForceBoolOfRecord, ForceIntOfRecord, RefuseStringForRecord,
    RefuseStringByName, RefuseStringCommand;
// mouse_look.cpp
EntryCheck FeedMouseLook;

inline constexpr struct {
  uint32_t address;
  EntryCheck* check;
} kEntryChecks[] = {
    {0x82131420, GateDrawFps},              // CG_DrawFPS
    {0x82132048, GateUpperRightDebugInfo},  // CG_DrawUpperRightDebugInfo
    {0x82137FD8, ProbeDrawActive},          // CG_DrawActive
    {0x821971F8, FeedMouseLook},            // CL_GetMouseMovement
    {0x8220EB70, LogZones},                 // DB_LoadXZone
    {0x822DBCB8, LogSysPrint},              // Sys_Print
    {0x822DBEA0, LogComError},              // Com_ErrorVerbose
    {0x822DD738, LogComInit},               // Com_Init
    {0x82374380, ForceValueOfRecord},
    {0x823748E0, AnswerBoolRead},
    {0x82374948, AnswerIntRead},
    {0x82375BF8, ForceBoolByName},  // and registers the variable
    {0x82375C40, ForceIntRegistration},
    {0x82376018, ForceBoolOfRecord},
    {0x82376080, ForceIntOfRecord},
    {0x823766C0, RefuseStringForRecord},
    {0x823767A8, ForceBoolByName},
    {0x82376860, ForceIntByName},
    {0x82376E08, RefuseStringByName},
    {0x82376EB0, RefuseStringCommand},
    {0x823A2E78, SkipLiveError},  // Live_ThrowError
    {0x823A5CC0, LogSysError},    // Sys_VerboseError
    {0x823A6230, LogMain},        // main
    {0x823A6950, LogSysQuit},     // Sys_Quit
    {0x8252A3A8, GateGlowPass},
    {0x8252A3D0, GateGlowPass},
};

inline Entry NoEntryCheck(PPCContext&, uint8_t*) { return Entry::kGoOn; }

consteval EntryCheck* EntryCheckAt(uint32_t address) {
  for (const auto& row : kEntryChecks) {
    if (row.address == address) return row.check;
  }
  return NoEntryCheck;
}

// The steps of main and of Com_Init.
void LogCommandLine(uint8_t* base, uint32_t command_line);
void LogCallingComInit(uint8_t* base, uint32_t command_line);
void LogEnteringFrameLoop();
void LogMainLeaving(int32_t setjmp_result);
void LogComInitTryBlockReturned();
void LogComInitCaught(int32_t setjmp_result);
void LogComInitReturning();

// Called in CG_DrawActive, since the game itself does not always come to its overlays.
inline void DrawFullScreenDebugOverlays(PPCContext& ctx, uint8_t* base, uint32_t client) {
  if (!FLAGS(qx4_debug_hud)) return;
  ctx.r3.u64 = client;
  zub_CG_DrawFullScreenDebugOverlays(ctx, base);
}

// The game filters its glow in a viewport of the console's size, which a larger picture outgrows.
// The glow's functions set these around their calls of the filters, and put back what they found.
inline bool InQx4GlowFilterPass = false;
inline bool InQx4GlowFilterLoop = false;

inline bool FiltersFullScreen(bool glow_mark) {
  return glow_mark && FLAGS(qx4_glow_filter_force_fullscreen);
}

}  // namespace qx4
