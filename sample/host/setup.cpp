#include "host/setup.h"

#include <fmt/core.h>

#include "zub/core/log_config.h"

namespace sample {

void SetUpHost(zub::system::KernelState*) {
  const std::optional<std::filesystem::path> log = zub::LogFilePath();
  fmt::print(
      "This is the sample game: W A S D walk, the mouse looks, a click throws, Escape is the "
      "menu.\n"
      "{}\n",
      log ? "The log is " + std::filesystem::absolute(*log).string() : "There is no log file.");
  std::fflush(stdout);
}

}  // namespace sample
