// Collects what is logged while the object lives.
#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "eventually.h"
#include "zub/core/log_capture.h"
#include "zub/core/log_config.h"

namespace zub::test {

class CapturedLog {
 public:
  CapturedLog() {
    InitLogging({.sinks = {sink}});
    sink->set_pattern("%v");
    Take();  // a new log begins with what was said before there was one
  }
  ~CapturedLog() { ShutdownLogging(); }

  // The messages since the last call.
  std::vector<std::string> Take() {
    std::vector<CapturedLogEntry> entries;
    sink->Snapshot(entries);
    std::vector<std::string> texts;
    for (; taken_ < entries.size(); ++taken_) texts.push_back(entries[taken_].text);
    return texts;
  }

  // The number of all messages that contain the text.
  size_t Count(std::string_view text) const {
    std::vector<CapturedLogEntry> entries;
    sink->Snapshot(entries);
    return std::ranges::count_if(
        entries, [&](const CapturedLogEntry& entry) { return entry.text.find(text) != text.npos; });
  }
  bool Await(std::string_view text) const {
    return Eventually([&] { return Count(text) != 0; });
  }

  const std::shared_ptr<LogCaptureSink> sink = std::make_shared<LogCaptureSink>();

 private:
  size_t taken_ = 0;
};

}  // namespace zub::test
