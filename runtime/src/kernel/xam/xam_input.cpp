#include "xam/users.h"
#include "zub/core/endian.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xam {
namespace {

constexpr int32_t kDeviceNotConnected = static_cast<int32_t>(0x8007048F);

}  // namespace

// Only the signed-in user has a device. Flags may stand above the number for any user.
int32_t XamUserGetDeviceContext_entry(uint32_t user_index, uint32_t, MappedPtr<be_u32> context) {
  if (context) *context = 0;
  return user_index == kSignedInUser || (user_index & 0xFF) == kAnyUser ? 0 : kDeviceNotConnected;
}
ZUB_EXPORT(XamUserGetDeviceContext);

}  // namespace zub::kernel::xam
