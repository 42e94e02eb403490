// What the title would sign on to the online service with.

#include "zub/kernel/export_binding.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xam {

X_RESULT XNetLogonGetMachineID_entry(MappedPtr<void> out_id) {
  constexpr uint64_t kMachineId = 0x0000025158340001;
  if (!out_id) return X_ERROR_INVALID_PARAMETER;
  StoreBig<uint64_t>(out_id.get(), kMachineId);
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XNetLogonGetMachineID);

uint32_t XNetLogonGetTitleID_entry() { return system::KernelState::Shared()->GetTitleId(); }
ZUB_EXPORT(XNetLogonGetTitleID);

}  // namespace zub::kernel::xam
