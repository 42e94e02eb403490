// The engine's start, its frames and its end.
#pragma once

#include "guest/functions.h"

namespace sample {

// There is one player at this console, as the system and as the engine count them.
inline constexpr uint32_t kUser = 0;
inline constexpr uint32_t kLocalClient = 0;

// One line of the log. The formats are the kernel's.
template <class... Values>
void Com_Printf(const char* format, Values... values) {
  constexpr uint32_t kSize = 256;
  const uint32_t stack = cpu.registers->r1.u32;
  char* const text = LocalArray<char>(kSize);
  _snprintf(text, kSize - 1, format, values...);
  Sys_Print(text);
  cpu.registers->r1.u32 = stack;
}

// Ends the program. The format takes the one text.
#define COM_ERROR(format, detail) Com_ErrorVerbose(__FILE_NAME__, __LINE__, 0, format, detail)

// Real time, since the start.
uint32_t Com_Milliseconds();
// The game's time: the frames so far, their seconds, and those of the last one.
uint32_t Com_FrameNumber();
float Com_Time();
float Com_TimeStep();
// How long frames really take, smoothed.
float Com_FrameSeconds();

}  // namespace sample
