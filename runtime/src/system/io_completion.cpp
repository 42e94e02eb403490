/*
 * Queues finished operations for threads that wait for them. The manual-reset event is set while
 * the queue holds something, and both change together under the mutex.
 */
#include "zub/system/io_completion.h"

#include <algorithm>

#include "zub/core/clock.h"

namespace zub::system {
namespace {

constexpr uint64_t kLongestWait = thread::kInfinite - 1;  // in milliseconds

}  // namespace

XIOCompletion::XIOCompletion(KernelState* kernel_state)
    : XObject(kernel_state, kKind), not_empty_(thread::Event::CreateManualResetEvent(false)) {}

XIOCompletion::~XIOCompletion() = default;

void XIOCompletion::QueueCompletion(const IOCompletionRecord& record) {
  const std::lock_guard lock(queue_mutex_);
  queue_.push_back(record);
  not_empty_->Set();
}

bool XIOCompletion::WaitForCompletion(int64_t timeout, IOCompletionRecord* out_record) {
  // The deadline is fixed once, so losing a race does not extend the wait: of 100 ms, 70 remain
  // after 30.
  const uint64_t deadline = thread::TickCountMillis() + GuestTimeoutToMillis(timeout);
  for (;;) {
    const uint64_t now = thread::TickCountMillis();
    const uint64_t remaining =
        std::min<uint64_t>(deadline > now ? deadline - now : 0, kLongestWait);
    // With no time left this still looks once, so a zero timeout can take a waiting record.
    if (thread::Wait(not_empty_.get(), false, remaining) != thread::WaitOutcome::kSignaled) {
      return false;
    }
    const std::lock_guard lock(queue_mutex_);
    if (queue_.empty()) continue;  // another waiter was quicker
    *out_record = queue_.front();
    queue_.pop_front();
    // With records left the event stays set, and other waiters go on.
    if (queue_.empty()) not_empty_->Reset();
    return true;
  }
}

}  // namespace zub::system
