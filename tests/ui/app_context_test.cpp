/*
 * Checks how functions handed over by other threads are run on the UI thread. The test's own
 * thread plays that part: it makes the context and drains the queue with RunPendingUIFunctions,
 * while other threads post, wait for an answer or are ended. Waking and quitting the platform's
 * loop are merely counted.
 */
#include "zub/ui/app_context.h"

#include <gmock/gmock.h>

#include <atomic>
#include <stdexcept>
#include <thread>
#include <vector>

#include "zub/core/threading.h"

namespace zub::ui {
namespace {

using testing::ElementsAre;

struct TestContext : WindowedAppContext {
  // Atomic because functions are posted from other threads, while the loop is quit from the test's
  // own.
  std::atomic<int> wakes = 0;
  int quits = 0;
  void WakeUILoop() override { ++wakes; }
  void QuitPlatformLoop() override { ++quits; }

  void RunWhile(const std::atomic<bool>& condition) {
    while (condition) {
      RunPendingUIFunctions(false);
      std::this_thread::yield();
    }
  }
};

TEST(AppContext, FunctionsRunInOrderAndLaterOnesInTheSameDrain) {
  std::vector<int> order;
  TestContext context;
  std::thread([&] {
    context.PostToUIThread([&] {
      order.push_back(1);
      context.PostToUIThread([&] { order.push_back(3); });
    });
    context.RunOnUIThread([&] { order.push_back(2); });
  }).join();
  // One wake for each function from the other thread. The third is posted during the drain, when
  // the second already waits, and so runs behind it in the same drain.
  EXPECT_EQ(context.wakes, 2);
  EXPECT_THAT(order, ElementsAre());
  context.RunPendingUIFunctions(false);
  EXPECT_THAT(order, ElementsAre(1, 2, 3));

  // On the UI thread itself nothing waits for the queue.
  EXPECT_TRUE(context.RunOnUIThread([&] { order.push_back(4); }));
  EXPECT_TRUE(context.CallInUIThreadSynchronous([&] { order.push_back(5); }));
  EXPECT_THAT(order, ElementsAre(1, 2, 3, 4, 5));
}

TEST(AppContext, QuittingRunsWhatWaitsAndRefusesTheRest) {
  TestContext context;
  bool ran = false;
  context.PostToUIThread([&] { ran = true; });
  context.QuitUILoop();
  // Quitting twice must reach the platform's loop once.
  context.QuitUILoop();
  EXPECT_TRUE(ran);
  EXPECT_EQ(context.quits, 1);
  EXPECT_FALSE(context.PostToUIThread([] {}));
  std::thread([&] { EXPECT_FALSE(context.CallInUIThreadSynchronous([] {})); }).join();
}

TEST(AppContext, SynchronousCallersLearnWhetherTheirFunctionRan) {
  TestContext context;
  std::atomic<bool> waiting = true;
  std::thread caller([&] {
    int value = 0;
    EXPECT_TRUE(context.CallInUIThreadSynchronous([&] { value = 5; }));
    EXPECT_EQ(value, 5);
    EXPECT_FALSE(context.CallInUIThreadSynchronous([] { throw std::runtime_error("no"); }));
    waiting = false;
  });
  while (waiting) {
    // The exception leaves the drain here as well as failing the caller's call, so the loop goes
    // on until the caller is done.
    try {
      context.RunWhile(waiting);
    } catch (const std::runtime_error&) {
    }
  }
  caller.join();
}

TEST(AppContext, EndingAThreadReleasesItsCall) {
  TestContext context;
  bool ran = false;
  // Starts as true, so that false can only come from the call itself.
  std::atomic<bool> answer = true;
  const auto caller = thread::Thread::Create(
      {}, [&] { answer = context.CallInUIThreadSynchronous([&] { ran = true; }); });
  while (!context.wakes) std::this_thread::yield();
  caller->Terminate(0);
  EXPECT_EQ(thread::Wait(caller.get(), false, 5000), thread::WaitOutcome::kSignaled);
  EXPECT_FALSE(answer);
  context.RunPendingUIFunctions(false);
  EXPECT_FALSE(ran);
}

}  // namespace
}  // namespace zub::ui
