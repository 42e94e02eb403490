/*
 * Checks that a ring queue of owning pointers keeps its order while it grows and wraps, and that
 * it releases what is taken out.
 */
#include "platform/ring_queue.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

TEST(RingQueue, KeepsItsOrderWhileItGrowsAndGoesRound) {
  platform::RingQueue<std::unique_ptr<int>> queue;
  int given = 0;
  int taken = 0;
  for (int round = 0; round < 100; ++round) {
    // Five go in and three come out, so 200 are left after 100 rounds.
    for (int i = 0; i < 5; ++i) queue.push_back(std::make_unique<int>(given++));
    ASSERT_EQ(*queue.back(), given - 1);
    for (int i = 0; i < 3; ++i) ASSERT_EQ(*queue.TakeFront(), taken++);
  }
  while (!queue.empty()) ASSERT_EQ(*queue.TakeFront(), taken++);
  EXPECT_EQ(taken, given);
}

TEST(RingQueue, LetsGoOfWhatLeavesIt) {
  const auto item = std::make_shared<int>();
  platform::RingQueue<std::shared_ptr<int>> queue;
  for (int i = 0; i < 3; ++i) queue.push_back(item);
  queue.pop_front();
  // Four owners after three pushes, less the popped one.
  EXPECT_EQ(item.use_count(), 3);
  queue.clear();
  EXPECT_EQ(item.use_count(), 1);
}

}  // namespace
