/*
 * Starts the engine, runs its frames and ends it. Sys_Main_body calls Com_Init once and then
 * Com_Frame in an endless loop, which only a long jump or the end of the thread can leave. A frame
 * advances the time, lets the game take a step, draws, and then runs waiting commands from the
 * command line, whose effects show in a later frame. Errors jump too: during the start to
 * Com_Init_body, which passes them on, and otherwise to Sys_Main_body, which reports them.
 */
#include "engine/common.h"

#include <string_view>
#include <utility>

#include "engine/client.h"
#include "engine/dvars.h"
#include "engine/game.h"
#include "engine/menus.h"
#include "engine/network.h"
#include "engine/renderer.h"
#include "engine/screenshot.h"
#include "engine/sound.h"
#include "engine/system.h"
#include "engine/zones.h"
#include "host/setup.h"
#include "instrumentation/instrumentation.h"
#include "sample/data.h"
#include "zub/guest/host_services.h"

namespace sample {
namespace {

// After a longer pause the game goes on where it was.
constexpr float kLongestStep = 0.1f;

struct State {
  JumpBuffer main_jump;
  JumpBuffer init_jump;
  bool is_initializing;
  bool is_quitting;
  bool wants_screenshot;
  char error[256];
  char command_line[1024];
  // Points into command_line, at the first word that has not been run yet.
  Ptr<char> waiting_commands;

  be_u64 ticks_per_second;
  be_u64 start_ticks;
  be_u64 frame_ticks;
  be_u32 frame_number;
  be_f32 time;
  be_f32 time_step;
  be_f32 frame_seconds;
  Ptr<Dvar> fixed_rate;
  Ptr<Dvar> stop_frame;
};
constexpr Global<State, Owner::kCommon> state;

// Cuts the next word off the line.
const char* TakeWord(char*& line) {
  line += std::strspn(line, " ");
  const char* const word = line;
  line += std::strcspn(line, " ");
  // The space becomes the word's terminator, so the line is changed for good. At the end of the
  // line nothing moves, and a further call returns an empty word.
  if (*line) *line++ = 0;
  return word;
}

// The engine's commands and the game's own, in their order, up to the next "+wait" and while no
// question is open.
void RunCommands() {
  char* line = state->waiting_commands;
  while (*line && !Live_IsAsking()) {
    const std::string_view word = TakeWord(line);
    if (word == "+wait") break;
    if (word == "+set") {
      // The name is taken in a statement of its own, because the order in which a call's arguments
      // are evaluated is not fixed.
      const char* const name = TakeWord(line);
      Dvar_SetCommand(name, TakeWord(line));
    } else if (word == "+quit") {
      state->is_quitting = true;
    } else if (word == "+screenshot") {
      state->wants_screenshot = true;
    } else if (word.starts_with('+') && !Game_Command(word.data() + 1)) {
      Com_Printf("there is no command %s", word.data());
    }
  }
  // With "+set a 1 +wait +quit", the first call sets the variable and the next one, after a drawn
  // frame, goes on at "+quit".
  state->waiting_commands = line;
}

void Initialize(const char* command_line) {
  state->ticks_per_second = KeQueryPerformanceFrequency();
  state->start_ticks = zub::guest::ReadTimeBase();
  Dvar_RegisterInt("developer", 0, 0, 2);
  // Frames a second of the game's time, whatever they really take; 0 for real time.
  state->fixed_rate = Dvar_RegisterInt("com_fixedRate", 0, 0, 1000);
  // For pictures that repeat: the game hurries to this frame unseen, and its time stands still
  // there.
  state->stop_frame = Dvar_RegisterInt("com_stopFrame", 0, 0, INT32_MAX);

  BB_Connect();
  Live_Init();
  Com_Printf("the best score is %u", Live_BestScore());
  DB_LoadZone("common_mp", kCommonZone);
  R_Init();
  Snd_Init();
  Net_Init();
  CL_Init();
  Game_Init();
  R_StartCommandBufferWorker();
  // RunCommands writes into its text, so it gets a copy.
  CopyText(state->command_line, command_line);
  state->waiting_commands = state->command_line;
  // A command can set only variables that are registered by now, so this follows the start of the
  // other parts.
  RunCommands();
  // Taken last, so that the first frame does not count the time spent loading.
  state->frame_ticks = zub::guest::ReadTimeBase();
}

void AdvanceTime() {
  const uint64_t now = zub::guest::ReadTimeBase();
  const float seconds = static_cast<float>(now - state->frame_ticks) / state->ticks_per_second;
  state->frame_ticks = now;
  state->frame_seconds = Mix(state->frame_seconds, seconds, 0.1f);

  const uint32_t stop_frame = state->stop_frame->integer;
  // At the stop frame the counter is no longer raised, so this holds in later frames too, until
  // the variable is changed. Zero never stops the time.
  if (stop_frame && state->frame_number == stop_frame) {
    state->time_step = 0;
    return;
  }
  const int32_t rate = state->fixed_rate->integer;
  // A rate of 50 gives steps of 0.02 s, however long the frame took. In real time a pause of 3 s
  // moves the game by 0.1 s.
  state->time_step = rate ? 1.0f / rate : std::min(seconds, kLongestStep);
  state->time += state->time_step;
  state->frame_number += 1;
  if (state->frame_number == stop_frame) Com_Printf("time stops at frame %u", stop_frame);
}

// Waits where there is no display to wait for. The kernel's function is looked up by its name, as
// in games that want to run without it too.
void SleepForAFrame() {
  constexpr int64_t kInterval = -160'000;  // in 100 ns, from now on
  be_u32* const module = Local<be_u32>();
  be_u32* const address = Local<be_u32>();
  XexGetModuleHandle("xboxkrnl.exe", module);
  XexGetProcedureAddress(*module, "KeDelayExecutionThread", address);
  if (!*address) return;
  FunctionAt<void(uint32_t, bool, be_u64*)> (*address)(1, false, Local<be_u64>(kInterval));
}

}  // namespace

uint32_t Com_Milliseconds() {
  // Multiplying first keeps the fractions of a second: at 50,000,000 ticks a second, 25,000,000
  // ticks give 500. The result wraps after about 49.7 days.
  return (zub::guest::ReadTimeBase() - state->start_ticks) * 1000 / state->ticks_per_second;
}
uint32_t Com_FrameNumber() { return state->frame_number; }
float Com_Time() { return state->time; }
float Com_TimeStep() { return state->time_step; }
float Com_FrameSeconds() { return state->frame_seconds; }

int32_t Sys_Main_body() {
  const char* const command_line = Sys_GetCommandLine();
  qx4::LogCommandLine(cpu.memory, AddressOf(command_line));
  const int32_t error = Try(state->main_jump, [&] {
    qx4::LogCallingComInit(cpu.memory, AddressOf(command_line));
    Com_Init(command_line);
    qx4::LogEnteringFrameLoop();
    for (;;) Com_Frame();
  });
  qx4::LogMainLeaving(error);
  ReportFailure(state->error);
  return 0;
}

const char* Sys_GetCommandLine_body() { return *At<Ptr<const char>>(kCommandLineImport); }

void Com_Init_body(const char* command_line) {
  state->is_initializing = true;
  const int32_t error = Try(state->init_jump, [&] {
    Initialize(command_line);
    qx4::LogComInitTryBlockReturned();
  });
  state->is_initializing = false;
  if (error) {
    qx4::LogComInitCaught(error);
    // Does not come back: it jumps to the Try in Sys_Main_body.
    Sys_VerboseError(__FILE_NAME__, __LINE__, error, "the start failed: %s", state->error);
  }
  qx4::LogComInitReturning();
}

void Com_Frame_body() {
  AdvanceTime();
  Live_Frame();
  if (state->time_step > 0) Game_Frame(CL_ReadCommand());
  // With com_stopFrame at 300, frames 1 to 299 end here, undrawn and without running commands. At
  // 0 no frame ends here.
  if (static_cast<int32_t>(state->frame_number) < state->stop_frame->integer) return;

  R_BeginFrame();
  CG_DrawActive(kLocalClient);
  Menu_PaintAll(UI_Context(), CL_IsInMatch());
  if (std::exchange(state->wants_screenshot, false)) R_SaveScreenshot();
  R_EndFrame();
  if (!R_Device()->ring.has_gpu()) SleepForAFrame();
  // Checked before RunCommands, so after "+quit" one more frame is drawn.
  if (state->is_quitting) Com_Quit_f();
  RunCommands();
}

void Com_Quit_f_body() {
  CL_Disconnect(kLocalClient);
  Snd_Shutdown();
  R_Shutdown();
  Live_Shutdown();
  Com_Printf("%u frames were played", state->frame_number);
  Sys_Quit();
}

void Sys_Quit_body() {
  Sys_Print("finished");
  ExTerminateThread(0);
}

void Sys_Print_body(const char* text) { DbgPrint("sample: %s\n", text); }

void Com_ErrorVerbose_body(const char* file, uint32_t line, uint32_t code, const char* format,
                           const char* detail) {
  _snprintf(state->error, sizeof(state->error) - 1, format, detail);
  if (!state->is_initializing) Sys_VerboseError(file, line, code, format, detail);
  // Reached during the start only, since Sys_VerboseError leaves by its own jump.
  LongJump(state->init_jump, -1);
}

void Sys_VerboseError_body(const char* file, uint32_t line, uint32_t, const char* format,
                           const char* detail) {
  Com_Printf("error in %s, line %u:", file, line);
  Com_Printf(format, detail);
  LongJump(state->main_jump, -1);
}

void Live_ThrowError_body(uint32_t code, const char* text) {
  Com_Printf("online error %u: %s", code, text);
}

// The real game reports to its makers here.
void BB_Connect_body() { Sys_Print("there is no telemetry server"); }
void BB_Reconnect_body() { Sys_Print("there is still no telemetry server"); }

}  // namespace sample
