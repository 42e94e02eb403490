#include "zub/core/endian.h"
#include "zub/core/status.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xam {
namespace {

constexpr uint32_t kDvdTrayClosed = 1;

}  // namespace

X_RESULT XamLoaderGetDvdTrayState_entry(MappedPtr<be_u32> state) {
  if (state) *state = kDvdTrayClosed;
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamLoaderGetDvdTrayState);

}  // namespace zub::kernel::xam
