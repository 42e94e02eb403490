#include "end_signals.h"

#include <pthread.h>
#include <semaphore.h>
#include <signal.h>
#include <unistd.h>

#include <atomic>

namespace platform {
namespace {

constexpr int kSignals[] = {SIGINT, SIGTERM, SIGHUP};

// All that a handler may touch.
sem_t wake_up;
std::atomic<int> caught_signal;

void NoteSignal(int number) {
  // It has also ended whoever reads the program's output through a pipe.
  signal(SIGPIPE, SIG_IGN);
  caught_signal = number;
  sem_post(&wake_up);
}

void ReplaceHandlers(sighandler_t from, sighandler_t to) {
  for (const int number : kSignals) {
    struct sigaction action;
    sigaction(number, nullptr, &action);
    if (action.sa_handler != from) continue;
    action.sa_handler = to;
    action.sa_flags = number == SIGINT ? SA_RESTART | SA_RESETHAND : SA_RESTART;
    // The signal that ends a guest thread must not cut the handler short.
    sigfillset(&action.sa_mask);
    sigaction(number, &action, nullptr);
  }
}

}  // namespace

EndSignals::EndSignals(std::function<void()> ask_to_end, std::chrono::milliseconds patience) {
  sem_init(&wake_up, 0, 0);
  caught_signal = 0;
  ReplaceHandlers(SIG_DFL, NoteSignal);
  listener_ = std::thread([this, ask_to_end = std::move(ask_to_end), patience] {
    pthread_setname_np(pthread_self(), "End Signals");
    while (sem_wait(&wake_up) != 0) {
    }
    if (!caught_signal) return;
    ask_to_end();
    if (is_over_.try_acquire_for(patience)) return;
    ReplaceHandlers(NoteSignal, SIG_DFL);
    kill(getpid(), caught_signal);
  });
}

EndSignals::~EndSignals() {
  ReplaceHandlers(NoteSignal, SIG_DFL);
  is_over_.release();
  sem_post(&wake_up);
  listener_.join();
}

}  // namespace platform
