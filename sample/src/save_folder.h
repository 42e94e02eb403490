// Where the sample saves.
#pragma once

namespace zub::system {
class KernelState;
}

namespace sample {

void MountSaveFolder(zub::system::KernelState* kernel_state);

}  // namespace sample
