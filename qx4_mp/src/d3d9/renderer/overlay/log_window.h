// The latest lines of the log, from when the window was first opened.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "zub/core/log_capture.h"

namespace qx4::d3d9 {

class LogWindow {
 public:
  ~LogWindow();

  // False when the user has closed it.
  bool Draw();

 private:
  void DrawEntries();

  std::shared_ptr<zub::LogCaptureSink> sink_;
  std::vector<zub::CapturedLogEntry> entries_;
  uint64_t total_of_entries_ = 0;
  std::array<char, 64> filter_{};
  bool shows_only_renderer_ = true;
  bool autoscrolls_ = true;
};

}  // namespace qx4::d3d9
