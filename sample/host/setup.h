// The one part of the sample that is host code: what it asks of the runtime before it starts, and
// what it tells whoever has started it.
#pragma once

namespace zub::system {
class KernelState;
}

namespace sample {

void SetUpHost(zub::system::KernelState* kernel_state);

// What the guest prints stays in the log, and the window is gone before anybody could read it.
void ReportFailure(const char* reason);

}  // namespace sample
