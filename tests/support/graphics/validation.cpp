#include "validation.h"

#include <cstdlib>
#include <mutex>

#include "diagnostics.h"

namespace test_device {
namespace {

std::mutex complaints_mutex;
std::string complaints;

void NoteComplaint(const char* message) {
  const std::lock_guard lock(complaints_mutex);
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
  const std::lock_guard lock(complaints_mutex);
  return complaints;
}

}  // namespace test_device
