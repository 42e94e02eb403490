/*
 * Keeps the newest log messages as text in a ring, where the running total modulo the ring's size
 * picks the slot. Readers copy it out under the same lock that the writer takes.
 */
#include "zub/core/log_capture.h"

#include <algorithm>

namespace zub {

void LogCaptureSink::Snapshot(std::vector<CapturedLogEntry>& out) const {
  std::lock_guard lock(ring_mutex_);
  const uint64_t count = std::min<uint64_t>(total_, entries_.size());
  out.clear();
  out.reserve(count);
  // With 10 messages captured and 4 slots, i runs from 6 to 9 and reads slots 2, 3, 0 and 1, so
  // the oldest comes first.
  for (uint64_t i = total_ - count; i < total_; ++i) out.push_back(entries_[i % entries_.size()]);
}

uint64_t LogCaptureSink::TotalCaptured() const {
  std::lock_guard lock(ring_mutex_);
  return total_;
}

void LogCaptureSink::sink_it_(const spdlog::details::log_msg& message) {
  spdlog::memory_buf_t line;
  formatter_->format(message, line);
  CapturedLogEntry entry{message.level,
                         std::string(message.logger_name.data(), message.logger_name.size()),
                         std::string(line.data(), line.size())};
  // For a line of nothing but line ends the search gives npos, and npos + 1 is 0, so the whole
  // text goes.
  entry.text.erase(entry.text.find_last_not_of("\r\n") + 1);

  std::lock_guard lock(ring_mutex_);
  entries_[total_ % entries_.size()] = std::move(entry);
  ++total_;
}

}  // namespace zub
