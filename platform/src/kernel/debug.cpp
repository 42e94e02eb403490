/*
 * Tells whether a tracer is attached, from the process's status in /proc, and writes debug output
 * to stderr only while one is.
 */
#include "platform/debug.h"

#include <signal.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <string>

namespace {

bool HasTracer() {
  constexpr std::string_view kTracer = "TracerPid:";
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with(kTracer)) return std::atoi(line.c_str() + kTracer.size()) != 0;
  }
  return false;
}

}  // namespace

BOOL IsDebuggerPresent() {
  static std::atomic<time_t> looked_at{-1};
  static std::atomic<bool> is_present{false};

  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  // The answer is kept for the current second of the clock. No second equals -1, so the first call
  // looks, and a tracer that attaches later is noticed about a second on.
  if (looked_at != now.tv_sec) {
    looked_at = now.tv_sec;
    is_present = HasTracer();
  }
  return is_present;
}

void DebugBreak() { raise(SIGTRAP); }

// The host's debuggers have no channel of their own: they show what the program writes.
void OutputDebugStringA(LPCSTR text) {
  if (IsDebuggerPresent()) std::fputs(text, stderr);
}
