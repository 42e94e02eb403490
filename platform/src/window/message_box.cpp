// SDL shows a box from another process and waits for that, deaf to all else. The box would even
// outlive the program, so whoever ends the program ends that process, and no box is shown after
// that.

#include "message_box.h"

#include <SDL3/SDL.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <thread>

#include "platform/window.h"

namespace platform {
namespace {

constexpr size_t kLongestLine = 80;

std::atomic<bool> is_ending{false};
std::atomic<pid_t> waiting_thread{0};
std::set<pid_t> older_processes;  // written while no thread waits

std::set<pid_t> ProcessesOf(pid_t thread) {
  std::ifstream children("/proc/self/task/" + std::to_string(thread) + "/children");
  return {std::istream_iterator<pid_t>(children), {}};
}

bool BeginsCharacter(char unit) { return (unit & 0xC0) != 0x80; }

}  // namespace

std::string BreakLines(std::string_view text) {
  std::string broken;
  size_t gap = 0;  // the last one in the line
  ptrdiff_t length = 0;
  for (const char unit : text) {
    if (unit != '\n' && length == kLongestLine && BeginsCharacter(unit)) {
      if (!gap) gap = broken.size();
      broken.insert(gap, 1, '\n');
      length = std::count_if(broken.begin() + gap + 1, broken.end(), BeginsCharacter);
      gap = 0;
    }
    broken += unit;
    length += BeginsCharacter(unit);
    if (unit == ' ' || unit == '/') gap = broken.size();
    if (unit == '\n') gap = length = 0;
  }
  return broken;
}

void ShowMessageBox(MessageBoxKind kind, const std::string& caption, const std::string& text) {
  constexpr SDL_MessageBoxFlags kFlags[] = {SDL_MESSAGEBOX_INFORMATION, SDL_MESSAGEBOX_WARNING,
                                            SDL_MESSAGEBOX_ERROR};
  if (is_ending) return;
  older_processes = ProcessesOf(gettid());
  waiting_thread = gettid();
  if (!is_ending) {
    SDL_ShowSimpleMessageBox(kFlags[static_cast<int>(kind)], caption.c_str(),
                             BreakLines(text).c_str(), nullptr);
  }
  waiting_thread = 0;
}

void EndMessageBoxes() {
  is_ending = true;
  // More than once: when one program cannot show a box, SDL tries the next.
  constexpr int kTries = 100;
  for (int i = 0; i < kTries && waiting_thread; ++i) {
    for (const pid_t process : ProcessesOf(waiting_thread)) {
      if (!older_processes.contains(process)) kill(process, SIGKILL);
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

}  // namespace platform
