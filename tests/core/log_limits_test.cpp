/*
 * Counts which calls the limiters for repeated messages let through.
 */
#include "zub/core/log_limits.h"

#include <gtest/gtest.h>

#include <vector>

namespace zub {
namespace {

TEST(LogLimits, SayThingsOnce) {
  Once once;
  EXPECT_TRUE(once.Take());
  EXPECT_FALSE(once.Take());
  OncePerKey keys(2);
  EXPECT_TRUE(keys.Take(1));
  EXPECT_FALSE(keys.Take(1));
  EXPECT_TRUE(keys.Take(2));
  // Both places are taken by keys 1 and 2, so a new key is refused until the reset.
  EXPECT_FALSE(keys.Take(3));
  keys.Reset();
  EXPECT_TRUE(keys.Take(1));
}

template <class Counter>
std::vector<uint64_t> WrittenOfTen() {
  std::vector<uint64_t> written;
  for (Counter counter; counter.count() < 10;) {
    if (counter.Next()) written.push_back(counter.count());
  }
  return written;
}

TEST(LogLimits, LetThroughTheFirstAndAFewOfTheRest) {
  EXPECT_EQ(WrittenOfTen<LogCounter<3>>(), (std::vector<uint64_t>{1, 2, 3}));
  // The first two pass, then multiples of five: 5 and 10.
  EXPECT_EQ((WrittenOfTen<LogCounter<2, 5>>()), (std::vector<uint64_t>{1, 2, 5, 10}));
}

}  // namespace
}  // namespace zub
