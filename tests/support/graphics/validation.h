// The validation layer's watch over the devices that are made while this lives: whatever it finds
// fails the test. To be made before the process's first device.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <mutex>
#include <string>
#include <utility>

#include "diagnostics.h"

// The layer does not free all that it notes about the order of commands.
extern "C" [[gnu::used]] inline const char* __lsan_default_suppressions() {
  return "leak:libVkLayer_khronos_validation.so\n";
}

namespace test_device {

class Validation {
 public:
  Validation() {
    // The software driver compiles three times as fast without optimising.
    setenv("GALLIVM_PERF", "nopt", 1);
    EXPECT_TRUE(platform::graphics::ValidateWith(Note));
  }
  ~Validation() {
    const std::lock_guard lock(lock_);
    EXPECT_EQ(std::exchange(complaints_, {}), "");
  }

 private:
  static void Note(const char* message) {
    const std::lock_guard lock(lock_);
    complaints_ += message;
    complaints_ += "\n\n";
  }

  static inline std::mutex lock_;
  static inline std::string complaints_;
};

}  // namespace test_device
