#include "host/setup.h"

#include <fmt/core.h>

#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/system/kernel_state.h"

namespace sample {

namespace {

// In the user's own folder of the program.
void MountSaveFolder(zub::system::KernelState* kernel_state) {
  constexpr char kDevice[] = "\\Device\\SampleSave";
  const std::filesystem::path folder = kernel_state->runtime()->content_root() / "sample_save";
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  auto device = std::make_unique<zub::filesystem::HostPathDevice>(kDevice, folder, false);
  if (!device->Initialize()) {
    ZUB_WARN(Fs, "The sample has no folder to save in: {}", folder.string());
    return;
  }
  kernel_state->file_system()->AddDevice(std::move(device));
  kernel_state->file_system()->RegisterSymbolicLink("save:", kDevice);
}

// The console's own port is one that ordinary users may not bind.
void ChoosePort() {
  if (!zub::cvar::IsFlagNonDefault("systemlink_base_port")) {
    zub::cvar::SetFlagByName("systemlink_base_port", "21001");
  }
}

void Greet() {
  const std::optional<std::filesystem::path> log = zub::LogFilePath();
  fmt::print(
      "This is the sample game: W A S D walk, the mouse looks, a click throws, Escape is the "
      "menu.\n"
      "{}\n",
      log ? "The log is " + std::filesystem::absolute(*log).string() : "There is no log file.");
  std::fflush(stdout);
}

}  // namespace

void SetUpHost(zub::system::KernelState* kernel_state) {
  MountSaveFolder(kernel_state);
  ChoosePort();
  Greet();
}

}  // namespace sample
