// The console's storage devices. What they say of their room has nothing to do with the host's.

#include <algorithm>

#include "xam/apps/app_ids.h"
#include "xam/content_devices.h"
#include "xam/enumerators.h"
#include "xam/requests.h"
#include "xam/users.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/guest_text.h"
#include "zub/system/content_packages.h"

namespace zub::kernel::xam {
namespace {

// 64 bits wide, because the sizes below do not fit into 32: 20 of these are 21474836480 bytes.
constexpr uint64_t kGibibyte = uint64_t{1} << 30;

// Lookups and the enumerator both read this table, so a device added here appears in each. The
// sizes are constants: free room does not shrink when the title saves.
constexpr ContentDeviceInfo kDevices[] = {
    {system::xam::kHardDiskDeviceId, 1, 20 * kGibibyte, 3 * kGibibyte, u"Dummy HDD"},
    {2, 4, 7 * kGibibyte, 0, u"Dummy ODD"},
};

// The layout that the guest reads: 4 + 4 + 8 + 8 + 56 bytes. The two 32-bit fields in front put
// the 64-bit ones at offset 8, without padding.
struct X_CONTENT_DEVICE_DATA {
  be_u32 id;
  be_u32 type;
  be_u64 total_bytes;
  be_u64 free_bytes;
  be_u16 name[28];
};
static_assert(sizeof(X_CONTENT_DEVICE_DATA) == 80);

X_CONTENT_DEVICE_DATA DataOf(const ContentDeviceInfo& device) {
  X_CONTENT_DEVICE_DATA data = {device.id, device.type, device.total_bytes, device.free_bytes};
  WriteWideText(data.name, device.name);
  return data;
}

}  // namespace

// Points into the constant table, so the result stays valid and nobody frees it. An unknown id
// gives null, which the callers must test.
const ContentDeviceInfo* FindContentDevice(uint32_t id) {
  const auto device = std::ranges::find(kDevices, id, &ContentDeviceInfo::id);
  return device == std::end(kDevices) ? nullptr : device;
}

X_RESULT XamContentGetDeviceName_entry(uint32_t id, MappedPtr<be_u16> buffer, uint32_t length) {
  const ContentDeviceInfo* const device = FindContentDevice(id);
  if (!device) return X_ERROR_DEVICE_NOT_CONNECTED;
  // `length` counts 16-bit units and must leave one for the terminator: the 9 characters of "Dummy
  // HDD" need at least 10.
  if (!buffer || length <= device->name.size()) return X_ERROR_INSUFFICIENT_BUFFER;
  WriteWideText({buffer.get(), length}, device->name);
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamContentGetDeviceName);

X_RESULT XamContentGetDeviceState_entry(uint32_t id, uint32_t overlapped) {
  if (FindContentDevice(id)) return AnswerNow(overlapped, X_ERROR_SUCCESS);
  if (!overlapped) return X_ERROR_DEVICE_NOT_CONNECTED;
  // An unknown device completes the request as failed, with the reason in the extended error. The
  // call itself returns X_ERROR_IO_PENDING, so the title has to look at the request.
  system::KernelState::Shared()->CompleteOverlappedNowEx(overlapped, X_ERROR_FUNCTION_FAILED,
                                                         X_ERROR_DEVICE_NOT_CONNECTED, 0);
  return X_ERROR_IO_PENDING;
}
ZUB_EXPORT(XamContentGetDeviceState);

X_RESULT XamContentGetDeviceData_entry(uint32_t id, MappedPtr<X_CONTENT_DEVICE_DATA> data) {
  const ContentDeviceInfo* const device = FindContentDevice(id);
  if (!device) return X_ERROR_DEVICE_NOT_CONNECTED;
  if (!data) return X_ERROR_INVALID_PARAMETER;
  *data = DataOf(*device);
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamContentGetDeviceData);

X_RESULT XamContentCreateDeviceEnumerator_entry(uint32_t, uint32_t, uint32_t items_per_call,
                                                MappedPtr<be_u32> out_buffer_size,
                                                MappedPtr<be_u32> out_handle) {
  if (!out_handle) return X_ERROR_INVALID_PARAMETER;
  const auto enumerator = system::NewObject<system::XStaticEnumerator<X_CONTENT_DEVICE_DATA>>(
      system::KernelState::Shared(), items_per_call);
  // Stores copies of the whole table, in its order, whatever the title passes in the first two
  // arguments.
  for (const ContentDeviceInfo& device : kDevices) *enumerator->AddItem() = DataOf(device);
  return HandOutEnumerator(*enumerator, {kNoUser, apps::kXamAppId, 0x2000A, 0x20009},
                           out_buffer_size, out_handle);
}
ZUB_EXPORT(XamContentCreateDeviceEnumerator);

}  // namespace zub::kernel::xam
