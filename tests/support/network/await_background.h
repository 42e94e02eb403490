// For tests that ask the web service what it has been told.
#pragma once

#include <gtest/gtest.h>

#include <future>

#include "zub/net/web_client.h"

namespace zub::test {

// Returns when the client's own thread has told the service what was noted, and done its jobs.
inline void AwaitBackground() {
  std::promise<void> done;
  ASSERT_TRUE(system::XLiveWebClient::Get().RunInBackground([&] { done.set_value(); }));
  done.get_future().wait();
}

}  // namespace zub::test
