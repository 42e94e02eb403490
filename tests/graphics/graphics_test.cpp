#include "graphics_test.h"

#include <cstdlib>
#include <mutex>
#include <string>

#include "diagnostics.h"

namespace {

std::mutex complaints_lock;
std::string complaints;

void NoteComplaint(const char* message) {
  const std::lock_guard lock(complaints_lock);
  complaints += message;
  complaints += "\n\n";
}

}  // namespace

GraphicsTest::GraphicsTest() {
  // The software driver compiles three times as fast without optimising.
  setenv("GALLIVM_PERF", "nopt", 1);
  EXPECT_TRUE(platform::graphics::ValidateWith(NoteComplaint));
  device_ = std::make_unique<test_device::TestDevice>();
}

GraphicsTest::~GraphicsTest() {
  device_.reset();
  const std::lock_guard lock(complaints_lock);
  EXPECT_EQ(complaints, "");
}
