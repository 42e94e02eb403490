/*
 * Gives a thread its alternate signal stack through a thread-local object, which installs it on
 * first use and removes it when the thread ends.
 */
#include "signal_stack.h"

#include <signal.h>
#include <sys/mman.h>

#include <cstddef>

namespace platform {
namespace {

constexpr size_t kGuardSize = 4096;
constexpr size_t kStackSize = 128 * 1024;

class SignalStack {
 public:
  SignalStack() {
    memory_ = mmap(nullptr, kGuardSize + kStackSize, PROT_READ | PROT_WRITE,
                   MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
    if (memory_ == MAP_FAILED) return;
    // The stack grows down, so an overflow faults here instead of overwriting other memory.
    mprotect(memory_, kGuardSize, PROT_NONE);
    const stack_t stack{static_cast<std::byte*>(memory_) + kGuardSize, 0, kStackSize};
    sigaltstack(&stack, nullptr);
  }

  ~SignalStack() {
    if (memory_ == MAP_FAILED) return;
    const stack_t none{nullptr, SS_DISABLE, 0};
    // The host refuses while a handler still runs on this stack, and then the memory must stay.
    if (sigaltstack(&none, nullptr) == 0) munmap(memory_, kGuardSize + kStackSize);
  }

 private:
  void* memory_;
};

}  // namespace

void EnsureSignalStack() { static thread_local SignalStack stack; }

}  // namespace platform
