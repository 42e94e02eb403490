// Voice: there is no headset, and nothing that could record.

#include "zub/core/endian.h"
#include "zub/core/status.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xam {

X_RESULT XamVoiceCreate_entry(uint32_t, uint32_t, MappedPtr<be_u32> voice) {
  if (voice) *voice = 0;
  return X_ERROR_ACCESS_DENIED;
}
ZUB_EXPORT(XamVoiceCreate);

}  // namespace zub::kernel::xam
