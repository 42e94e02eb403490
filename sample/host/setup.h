// The one part of the sample that is host code: what it asks of the runtime before it starts.
#pragma once

namespace zub::system {
class KernelState;
}

namespace sample {

void SetUpHost(zub::system::KernelState* kernel_state);

}  // namespace sample
