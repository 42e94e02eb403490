// The processor time of single threads, in seconds. Other work on the machine does not count.
#pragma once

#include <time.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace zub::test {

inline double ThreadSeconds() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return now.tv_sec + now.tv_nsec * 1e-9;
}

// The time of all threads with that name, up to when they last went to sleep.
inline double SecondsOfThreads(std::string_view name) {
  double seconds = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::string its_name;
    double nanoseconds = 0;
    std::getline(std::ifstream(thread.path() / "comm"), its_name);
    if (its_name == name) std::ifstream(thread.path() / "schedstat") >> nanoseconds;
    seconds += nanoseconds * 1e-9;
  }
  return seconds;
}

}  // namespace zub::test
