// What is logged while it lives.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "zub/core/log_capture.h"
#include "zub/core/log_config.h"

namespace zub::test {

class CapturedLog {
 public:
  CapturedLog() {
    InitLogging({.sinks = {sink}});
    sink->set_pattern("%v");
  }
  ~CapturedLog() { ShutdownLogging(); }

  // The messages since it was last asked.
  std::vector<std::string> Take() {
    std::vector<CapturedLogEntry> entries;
    sink->Snapshot(entries);
    std::vector<std::string> texts;
    for (; taken_ < entries.size(); ++taken_) texts.push_back(entries[taken_].text);
    return texts;
  }

  const std::shared_ptr<LogCaptureSink> sink = std::make_shared<LogCaptureSink>();

 private:
  size_t taken_ = 0;
};

}  // namespace zub::test
