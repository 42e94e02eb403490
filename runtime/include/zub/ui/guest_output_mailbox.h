// How the guest's frames get from the thread that makes them to the one that paints them.
//
// There are three slots, so the producer always has one that is neither being painted nor the
// newest, and never waits. The images themselves are the presenter's, under the slots' numbers.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>

#include "platform/ranked_mutex.h"

namespace zub::ui {

struct GuestOutputInfo {
  uint32_t frontbuffer_width = 0;
  uint32_t frontbuffer_height = 0;
  // The shape in which the guest wants the frame shown.
  uint32_t display_width = 0;
  uint32_t display_height = 0;
  bool is_8bpc = false;  // the image holds no more than 8 bits of each colour

  bool has_output() const {
    return frontbuffer_width && frontbuffer_height && display_width && display_height;
  }
};

class GuestOutputMailbox {
 public:
  static constexpr uint32_t kSlotCount = 3;

  // The newest slot. It belongs to the consumer as long as this object lives.
  struct Consumed {
    std::unique_lock<platform::RankedMutex<std::mutex>> lock;
    uint32_t slot;
    GuestOutputInfo info;
  };

  // The producer, one thread at a time, fills the refresh slot and publishes it.
  uint32_t refresh_slot() const { return refresh_slot_; }
  void Publish(const GuestOutputInfo& info);

  // Any thread.
  Consumed Consume();
  uint64_t publish_count() const { return publish_count_; }

 private:
  struct Slots {
    uint16_t in_use;  // consumed last
    uint16_t ready;   // published last
  };

  std::atomic<Slots> slots_{Slots{0, 0}};
  std::atomic<uint64_t> publish_count_{0};
  uint16_t refresh_slot_ = 1;
  platform::RankedMutex<std::mutex> consumer_mutex_{72, "the mailbox's"};
  std::array<GuestOutputInfo, kSlotCount> infos_;
};

}  // namespace zub::ui
