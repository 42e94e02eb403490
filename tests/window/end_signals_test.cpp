/*
 * Raises real signals to check what EndSignals does with them while it exists and what it leaves
 * behind once destroyed. Signal handling is shared by the whole process, so each test first sets
 * the disposition it relies on and only then constructs the object. Where the process is meant to
 * die or exit, the body runs in the child process of EXPECT_EXIT.
 */
#include "end_signals.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <csignal>

namespace platform {
namespace {

using testing::KilledBySignal;

TEST(EndSignals, AskTheProgramToEnd) {
  for (const int number : {SIGINT, SIGTERM, SIGHUP}) {
    std::signal(number, SIG_DFL);
    {
      std::binary_semaphore is_asked(0);
      const EndSignals signals([&] { is_asked.release(); });
      raise(number);
      is_asked.acquire();
    }
    // std::signal returns the previous handler, so this sees what the destructor put back.
    EXPECT_EQ(std::signal(number, SIG_DFL), SIG_DFL) << number;
  }
}

TEST(EndSignals, ThatAreIgnoredStaySo) {
  std::signal(SIGHUP, SIG_IGN);
  {
    const EndSignals signals([] { ADD_FAILURE(); });
    raise(SIGHUP);
  }
  EXPECT_EQ(std::signal(SIGHUP, SIG_DFL), SIG_IGN);
}

TEST(EndSignals, LetTheProgramOutliveTheReaderOfItsOutput) {
  const auto write_last_words = [] {
    std::signal(SIGINT, SIG_DFL);
    std::signal(SIGPIPE, SIG_DFL);
    const EndSignals signals([] {});
    int ends[2];
    if (pipe(ends) != 0) _exit(1);
    close(ends[0]);
    raise(SIGINT);
    // By default SIGPIPE would kill the process at this write; exit code 0 needs the write to
    // return an error instead.
    _exit(write(ends[1], "bye", 3) < 0 ? 0 : 1);
  };
  EXPECT_EXIT(write_last_words(), testing::ExitedWithCode(0), "");
}

TEST(EndSignals, EndAProgramThatDoesNotListen) {
  const auto hang = [](std::chrono::milliseconds patience, int number, int count) {
    std::signal(number, SIG_DFL);
    const EndSignals signals([] {}, patience);
    for (int i = 0; i < count; ++i) raise(number);
    for (;;) pause();
  };
  // One signal is enough once the patience of 1 ms has run out; with an hour's patience, the
  // second signal has to end the process.
  EXPECT_EXIT(hang(std::chrono::milliseconds(1), SIGTERM, 1), KilledBySignal(SIGTERM), "");
  EXPECT_EXIT(hang(std::chrono::hours(1), SIGINT, 2), KilledBySignal(SIGINT), "");
}

}  // namespace
}  // namespace platform
