#include "validation.h"

#include <cstdlib>
#include <mutex>

#include "diagnostics.h"

// The layer does not free all that it notes about the order of commands.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libVkLayer_khronos_validation.so\n";
}

namespace test_device {
namespace {

std::mutex complaints_lock;
std::string complaints;

void NoteComplaint(const char* message) {
  const std::lock_guard lock(complaints_lock);
  complaints += message;
  complaints += "\n\n";
}

}  // namespace

bool BeginValidation() {
  // The software driver compiles three times as fast without optimising.
  setenv("GALLIVM_PERF", "nopt", 1);
  return platform::graphics::ValidateWith(NoteComplaint);
}

std::string ValidationComplaints() {
  const std::lock_guard lock(complaints_lock);
  return complaints;
}

}  // namespace test_device
