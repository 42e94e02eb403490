// The logging state that log.h and log_config.h share.
#pragma once

#include <spdlog/sinks/ringbuffer_sink.h>

#include <deque>
#include <mutex>
#include <vector>

#include "platform/ranked_mutex.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"

namespace zub {

// A logger whose sinks can change while other threads log through it.
class CategoryLogger final : public spdlog::logger {
 public:
  explicit CategoryLogger(const std::string& name);

  void SetSinks(std::vector<LogSink> sinks);
  void AddSink(const LogSink& sink);
  void RemoveSink(const LogSink& sink);
  void sink_it_(const spdlog::details::log_msg& message) override;

 private:
  void flush_() override;

  // Recursive, because a message may flush.
  platform::RankedMutex<std::recursive_mutex> mutex_{90, "a logger's"};
};

using EarlyMessages = spdlog::sinks::ringbuffer_sink_mt;

// Lives to the end of the process, since static objects and detached threads log to the last.
struct LogState {
  std::mutex mutex;  // guards all of it; nothing logs under it
  bool early = false;
  bool initialised = false;
  LogConfig config;

  std::deque<LogCategory> categories;
  // For whoever started the program: errors, and warnings while there is no log file to look them
  // up in.
  LogSink terminal_sink;
  // What comes before the other sinks are there, which get it then.
  std::shared_ptr<EarlyMessages> early_messages;
  LogSink console_sink;
  LogSink file_sink;
  std::vector<LogSink> extra_sinks;

  CategoryLogger* LoggerOf(const LogCategory& category) const {
    return static_cast<CategoryLogger*>(category.logger.get());
  }
};

LogState& GetLogState();

void ApplyLevelsLocked(LogState& state, LogCategory& category);
void StartLoggerLocked(LogState& state, LogCategoryId id);

}  // namespace zub
