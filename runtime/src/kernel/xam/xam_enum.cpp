// Reading enumerators, a batch at a time. The title has made its buffer as large as it was told.

#include "guest_objects.h"
#include "xam/enumerators.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xam {
namespace {

using system::XEnumerator;

// The count stays as it is on failure.
X_RESULT yvXamEnumerate(XEnumerator& enumerator, MappedPtr<uint8_t> buffer, uint32_t& count) {
  if (!buffer) return X_ERROR_INVALID_PARAMETER;
  return enumerator.CopyItemsOut(buffer.guest_address(), buffer.get(), 0, &count);
}

}  // namespace

X_STATUS HandOutEnumerator(XEnumerator& enumerator, const EnumeratorSource& source,
                           MappedPtr<be_u32> out_buffer_size, MappedPtr<be_u32> out_handle) {
  if (out_buffer_size) {
    *out_buffer_size = static_cast<uint32_t>(enumerator.items_per_call() * enumerator.item_size());
  }
  const X_STATUS status = enumerator.SetupNew(source.user_index, source.app_id, source.open_message,
                                              source.close_message, 0);
  if (XFailed(status)) {
    enumerator.RemoveFromTable();
    return status;
  }
  enumerator.PublishHandle();
  *out_handle = enumerator.handle();
  return X_STATUS_SUCCESS;
}

X_RESULT XamEnumerate_entry(uint32_t handle, uint32_t, MappedPtr<uint8_t> buffer, uint32_t,
                            MappedPtr<be_u32> out_count, uint32_t overlapped) {
  const auto enumerator = ObjectOfHandle<XEnumerator>(handle);
  if (!overlapped) {
    uint32_t count = 0;
    const X_RESULT result =
        enumerator ? yvXamEnumerate(*enumerator, buffer, count) : X_ERROR_INVALID_HANDLE;
    if (out_count) *out_count = count;
    return result;
  }
  if (!enumerator) return X_ERROR_INVALID_HANDLE;
  system::KernelState::Shared()->CompleteOverlappedDeferredEx(
      [=](uint32_t& extended_error, uint32_t& length) {
        const X_RESULT result = yvXamEnumerate(*enumerator, buffer, length);
        extended_error = HResultOf(result);
        return result;
      },
      overlapped);
  return X_ERROR_IO_PENDING;
}
ZUB_EXPORT(XamEnumerate);

// Adds a reference to the handle: the title closes it once more when it is done with the header.
X_STATUS XamGetPrivateEnumStructureFromHandle_entry(uint32_t handle, MappedPtr<be_u32> out_header) {
  const auto enumerator = ObjectOfHandle<XEnumerator>(handle);
  if (!enumerator) return X_STATUS_INVALID_HANDLE;
  enumerator->AddHandleReference();
  if (out_header) *out_header = enumerator->guest_object();
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XamGetPrivateEnumStructureFromHandle);

}  // namespace zub::kernel::xam
