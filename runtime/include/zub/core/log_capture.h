// A log sink that keeps the latest messages in memory, for the log views of the overlays.
#pragma once

#include <spdlog/sinks/base_sink.h>

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace zub {

struct CapturedLogEntry {
  int32_t level = spdlog::level::info;
  std::string logger_name;
  std::string text;  // the whole line, without its end
};

class LogCaptureSink final : public spdlog::sinks::base_sink<std::mutex> {
 public:
  // Replaces the contents of `out` with the entries, the oldest first.
  void Snapshot(std::vector<CapturedLogEntry>& out) const;

  // Grows with every message: a view takes a snapshot only when it has changed.
  uint64_t TotalCaptured() const;

 private:
  void sink_it_(const spdlog::details::log_msg& message) override;
  void flush_() override {}

  // Guards what follows. Readers take it alone, so they never wait for a message to be formatted.
  mutable std::mutex ring_mutex_;
  std::array<CapturedLogEntry, 2048> entries_;
  uint64_t total_ = 0;  // the next one goes to entries_[total_ % size]
};

}  // namespace zub
