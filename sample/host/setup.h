// The one part of the sample that is host code: it greets the player before the game starts.
#pragma once

namespace zub::system {
class KernelState;
}

namespace sample {

void SetUpHost(zub::system::KernelState* kernel_state);

}  // namespace sample
