#include "zub/core/endian.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xam {
namespace {

constexpr uint32_t kAnyUser = 0xFF;  // in the low byte, whatever flags stand above it
constexpr int32_t kDeviceNotConnected = static_cast<int32_t>(0x8007048F);

}  // namespace

// Only the first user has a device.
int32_t XamUserGetDeviceContext_entry(uint32_t user_index, uint32_t, MappedPtr<be_u32> context) {
  if (context) *context = 0;
  return user_index == 0 || (user_index & 0xFF) == kAnyUser ? 0 : kDeviceNotConnected;
}
ZUB_EXPORT(XamUserGetDeviceContext);

}  // namespace zub::kernel::xam
