#include "zub/core/timer_queue.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <thread>
#include <utility>
#include <vector>

#include "zub/core/background_thread.h"
#include "zub/core/clock.h"
#include "zub/core/threading.h"

namespace zub::thread {
namespace {

enum State : uint8_t {
  kArmed,
  kRunning,
  kDisarmRequested,  // by its own callback
  kDisarmed,
};

}  // namespace

// New items pass through a ring without locks: a producer claims the next sequence number, puts its
// item into that slot and publishes the number. The thread keeps what it has taken ordered by time.
class TimerQueue {
 public:
  using Item = TimerQueueWaitItem;

  static TimerQueue& Get() {
    static TimerQueue queue;
    return queue;
  }

  static bool IsTimerThread() { return is_timer_thread; }

  std::weak_ptr<Item> Schedule(std::function<void(void*)> callback, void* user_data,
                               int64_t due_time, int64_t period) {
    auto item = std::make_shared<Item>();
    item->callback_ = std::move(callback);
    item->user_data_ = user_data;
    item->due_time_ = std::max(due_time, SteadyNanoseconds() - period);
    item->period_ = period;
    const std::weak_ptr<Item> result = item;
    // When the ring is full, the timer thread would wait for itself.
    if (IsTimerThread()) {
      joining_.push_back(std::move(item));
    } else {
      Enqueue(std::move(item));
    }
    return result;
  }

 private:
  static constexpr int64_t kSlots = 512;

  TimerQueue() {
    for (int64_t slot = 0; slot < kSlots; ++slot) published_[slot] = slot - kSlots;
    thread_ = StartBackgroundThread("zub::thread::TimerQueue", [this] { Run(); });
  }

  ~TimerQueue() {
    stops_ = true;
    new_items_->Set();
  }

  void Enqueue(std::shared_ptr<Item> item) {
    const int64_t sequence = next_sequence_.fetch_add(1);
    for (int64_t taken; (taken = taken_.load()) < sequence - kSlots;) taken_.wait(taken);
    ring_[sequence % kSlots] = std::move(item);
    published_[sequence % kSlots].store(sequence);
    if (is_asleep_.exchange(false)) new_items_->Set();
  }

  void Run() {
    is_timer_thread = true;
    while (!stops_) {
      TakeNewItems();
      RunDueItems();
      SleepUntilNeeded();
    }
  }

  bool HasNewItems() const { return published_[next_taken_ % kSlots].load() == next_taken_; }

  void TakeNewItems() {
    if (!HasNewItems()) return;
    while (HasNewItems()) {
      std::shared_ptr<Item> item = std::move(ring_[next_taken_ % kSlots]);
      pending_.emplace(item->due_time_, std::move(item));
      ++next_taken_;
    }
    taken_ = next_taken_ - 1;
    taken_.notify_all();
  }

  // Periodic items, and those that callbacks arm, join the pending ones only at the end: otherwise
  // one that is always late would keep the others from their turn.
  void RunDueItems() {
    while (!pending_.empty() && pending_.begin()->first <= SteadyNanoseconds()) {
      const std::shared_ptr<Item> reference = pending_.extract(pending_.begin()).mapped();
      Item& item = *reference;
      uint8_t state = kArmed;
      if (!item.state_.compare_exchange_strong(state, kRunning)) continue;
      item.callback_(item.user_data_);

      state = kRunning;
      const bool runs_again =
          item.period_ != 0 && item.state_.compare_exchange_strong(state, kArmed);
      if (!runs_again) item.state_ = kDisarmed;
      item.state_.notify_all();
      if (!runs_again) continue;
      item.due_time_ += item.period_;
      joining_.push_back(reference);
    }
    for (std::shared_ptr<Item>& item : joining_) pending_.emplace(item->due_time_, std::move(item));
    joining_.clear();
  }

  void SleepUntilNeeded() {
    is_asleep_ = true;
    // Whoever publishes an item from here on sees that the thread is asleep, and wakes it.
    if (!HasNewItems() && !stops_) {
      if (pending_.empty()) {
        Wait(new_items_.get(), false);
      } else if (due_->ArmOnceAt(pending_.begin()->first, nullptr)) {
        WaitHandle* const reasons[] = {new_items_.get(), due_.get()};
        WaitForHandleSet(reasons, false, false);
      }
    }
    is_asleep_ = false;
  }

  static inline thread_local bool is_timer_thread = false;

  std::array<std::shared_ptr<Item>, kSlots> ring_;
  std::array<std::atomic<int64_t>, kSlots> published_;  // the last sequence number of each slot
  std::atomic<int64_t> next_sequence_{0};
  std::atomic<int64_t> taken_{-1};

  std::atomic<bool> is_asleep_{false};
  std::atomic<bool> stops_{false};
  const std::unique_ptr<Event> new_items_ = Event::CreateAutoResetEvent(false);
  const std::unique_ptr<Timer> due_ = Timer::CreateSynchronizationTimer();

  // Used by the timer thread alone.
  std::multimap<int64_t, std::shared_ptr<Item>> pending_;
  std::vector<std::shared_ptr<Item>> joining_;
  int64_t next_taken_ = 0;

  std::jthread thread_;
};

int64_t SteadyNanoseconds() {
  constexpr int64_t kSecond = 1'000'000'000;
  const int64_t count = HostTickCount();
  const int64_t frequency = HostTickFrequency();
  return count / frequency * kSecond + count % frequency * kSecond / frequency;
}

void TimerQueueWaitItem::Disarm() {
  for (uint8_t state = kArmed; !state_.compare_exchange_strong(state, kDisarmed); state = kArmed) {
    if (state == kDisarmed) return;
    if (TimerQueue::IsTimerThread()) {
      state_ = kDisarmRequested;
      return;
    }
    state_.wait(state);
  }
}

std::weak_ptr<TimerQueueWaitItem> ScheduleOneShotTimer(std::function<void(void*)> callback,
                                                       void* user_data, int64_t due_time) {
  return TimerQueue::Get().Schedule(std::move(callback), user_data, due_time, 0);
}

std::weak_ptr<TimerQueueWaitItem> ScheduleRepeatingTimer(std::function<void(void*)> callback,
                                                         void* user_data, int64_t due_time,
                                                         int64_t period) {
  return TimerQueue::Get().Schedule(std::move(callback), user_data, due_time, period);
}

HighResolutionTimer::HighResolutionTimer(uint32_t period_ms, std::function<void()> function)
    : item_(ScheduleRepeatingTimer([function = std::move(function)](void*) { function(); }, nullptr,
                                   SteadyNanoseconds(), int64_t{period_ms} * 1'000'000)) {}

HighResolutionTimer::~HighResolutionTimer() {
  if (const auto item = item_.lock()) item->Disarm();
}

}  // namespace zub::thread
