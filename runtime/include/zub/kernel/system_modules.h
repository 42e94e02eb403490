// The console's own libraries, as the runtime's set-up installs them.
#pragma once

namespace zub {

class Runtime;
namespace system {
class KernelState;
}

// Goes into RuntimeConfig::post_init_hook. Guest modules can import from the kernel, the system
// library and the debug monitor afterwards.
void InstallSystemModules(Runtime* runtime, system::KernelState* kernel_state);

}  // namespace zub
