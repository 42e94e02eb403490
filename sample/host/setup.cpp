/*
 * Sets the runtime up for the sample and speaks to the user from the host's side. The image's
 * post-setup hook leads to SetUpHost, while ReportFailure is for the guest's way out.
 */
#include "host/setup.h"

#include <fmt/core.h>

#include "platform/guest_code.h"
#include "zub/core/config_file.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"

namespace sample {

namespace {

// The console's own port is one that ordinary users may not bind.
void ChoosePort() {
  // A port that the user has chosen stays as it is.
  if (!zub::cvar::IsFlagNonDefault("systemlink_base_port")) {
    zub::cvar::SetFlagForThisRun("systemlink_base_port", "21001");
  }
}

void Greet() {
  const std::optional<std::filesystem::path> log = zub::LogFilePath();
  fmt::print(
      "This is the sample game: W A S D walk, the mouse looks, a click throws, Escape is the "
      "menu.\n"
      "{}\n",
      log ? "The log is " + std::filesystem::absolute(*log).string() : "There is no log file.");
  // Output to a pipe or file is buffered and could otherwise appear much later.
  std::fflush(stdout);
}

}  // namespace

void SetUpHost(zub::system::KernelState*) {
  ChoosePort();
  Greet();
}

void ReportFailure(const char* reason) {
  const platform::HostScope host;
  ZUB_ERROR(Core, "The sample game cannot go on: {}", reason);
}

}  // namespace sample
