#include "graphics_test.h"

#include <cstdlib>
#include <mutex>
#include <string>

#include "diagnostics.h"

// The layer does not free all that it notes about the order of commands.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libVkLayer_khronos_validation.so\n";
}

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

void GraphicsTest::Restrict(void (*restriction)(platform::graphics::Abilities&)) {
  device_.reset();
  platform::graphics::RestrictAbilities(restriction);
  device_ = std::make_unique<test_device::TestDevice>();
  platform::graphics::RestrictAbilities(nullptr);
}
