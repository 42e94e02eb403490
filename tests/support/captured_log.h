// The messages that are logged while it exists, for tests that wait for one or count them.
#pragma once

#include <algorithm>
#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "zub/core/log_capture.h"
#include "zub/core/log_config.h"

namespace zub::test {

// False when the condition has not come true in a time that suffices on a busy machine.
template <class Condition>
bool Eventually(Condition condition) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return true;
}

class CapturedLog {
 public:
  CapturedLog() {
    sink_->set_pattern("%v");
    AddLogSink(sink_);
    SetAllCategoryLevels(spdlog::level::info);
  }

  // Of the lines that contain the text.
  size_t Count(std::string_view text) const {
    std::vector<CapturedLogEntry> entries;
    sink_->Snapshot(entries);
    return std::ranges::count_if(
        entries, [&](const CapturedLogEntry& entry) { return entry.text.find(text) != text.npos; });
  }
  bool Await(std::string_view text, size_t count = 1) const {
    return Eventually([&] { return Count(text) >= count; });
  }

 private:
  const std::shared_ptr<LogCaptureSink> sink_ = std::make_shared<LogCaptureSink>();
};

}  // namespace zub::test
