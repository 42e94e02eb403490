#include "zub/ui/guest_output_mailbox.h"

#include <utility>

namespace zub::ui {

void GuestOutputMailbox::Publish(const GuestOutputInfo& info) {
  infos_[refresh_slot_] = info;
  Slots old = slots_;
  while (!slots_.compare_exchange_weak(old, {old.in_use, refresh_slot_})) {
  }
  ++publish_count_;
  // The next slot to fill is the third one: the slots' numbers add up to 0 + 1 + 2.
  refresh_slot_ = 3 - old.in_use - refresh_slot_;
}

GuestOutputMailbox::Consumed GuestOutputMailbox::Consume() {
  std::unique_lock lock(consumer_mutex_);
  Slots old = slots_;
  while (old.in_use != old.ready && !slots_.compare_exchange_weak(old, {old.ready, old.ready})) {
  }
  return {std::move(lock), old.ready, infos_[old.ready]};
}

}  // namespace zub::ui
