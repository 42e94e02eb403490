// What the kernel's exports write to the log while the object lives: "level message" lines.
#pragma once

#include <spdlog/sinks/ostream_sink.h>

#include <memory>
#include <sstream>
#include <string>

#include "zub/core/log_config.h"

class KrnlLog {
 public:
  KrnlLog() {
    zub::InitLogging({});
    sink_->set_pattern("%l %v");
    zub::AddCategorySink(zub::KrnlLogCategory(), sink_);
  }
  ~KrnlLog() { zub::RemoveCategorySink(zub::KrnlLogCategory(), sink_); }
  KrnlLog(const KrnlLog&) = delete;

  std::string Take() {
    std::string taken = text_.str();
    text_.str("");
    return taken;
  }

 private:
  std::ostringstream text_;
  zub::LogSink sink_ = std::make_shared<spdlog::sinks::ostream_sink_mt>(text_);
};
