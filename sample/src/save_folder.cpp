// The folder that the sample keeps its save file in, in the user's own folder of the program.

#include "save_folder.h"

#include "zub/core/log.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/system/kernel_state.h"

namespace sample {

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

}  // namespace sample
