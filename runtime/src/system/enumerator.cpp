/*
 * Hands lists of fixed-size items to the guest in batches. The base class writes a header that the
 * guest can see, with the batch limit and the caller's message numbers. The static kind keeps its
 * items back to back in one byte array: AddItem fills it, then CopyItemsOut passes the items on in
 * order, with a cursor that moves only forward.
 */
#include "zub/system/enumerator.h"

#include <algorithm>
#include <cstring>

#include "zub/guest/guest_records.h"

namespace zub::system {

XEnumerator::XEnumerator(KernelState* kernel_state, size_t items_per_call, size_t item_size)
    : XObject(kernel_state, kKind), items_per_call_(items_per_call), item_size_(item_size) {}

XEnumerator::~XEnumerator() = default;

X_STATUS XEnumerator::SetupNew(uint32_t user_index, uint32_t app_id, uint32_t open_message,
                               uint32_t close_message, uint32_t flags) {
  return SetupNewWithExtra(user_index, app_id, open_message, close_message, flags, 0, nullptr);
}

X_STATUS XEnumerator::SetupNewWithExtra(uint32_t user_index, uint32_t app_id, uint32_t open_message,
                                        uint32_t close_message, uint32_t flags, uint32_t extra_size,
                                        uint8_t** out_extra) {
  auto* header = reinterpret_cast<EnumeratorHeader*>(
      AllocateGuestObject(sizeof(EnumeratorHeader) + extra_size));
  if (!header) return X_STATUS_NO_MEMORY;
  header->app_id = app_id;
  header->open_message = open_message;
  header->close_message = close_message;
  header->user_index = user_index;
  header->items_per_call = static_cast<uint32_t>(items_per_call_);
  header->flags = flags;
  // The extra bytes lie directly behind the header, in the same allocation.
  if (out_extra) *out_extra = reinterpret_cast<uint8_t*>(header + 1);
  return X_STATUS_SUCCESS;
}

// The new item is zeroed. Its pointer holds only until the next AddItem, since growing the array
// can move it.
uint8_t* XStaticUntypedEnumerator::AddItem() {
  items_.resize(items_.size() + item_size());
  return items_.data() + items_.size() - item_size();
}

X_RESULT XStaticUntypedEnumerator::CopyItemsOut(uint32_t, uint8_t* buffer, uint32_t buffer_size,
                                                uint32_t* out_item_count) {
  size_t count = std::min(items_per_call(), item_count() - current_item_);
  if (!count) return X_ERROR_NO_MORE_FILES;
  // A buffer size of zero sets no limit beyond the batch. With 10 items of 8 bytes, a batch limit
  // of 4 and 24 bytes of room, 4 becomes 3, and the cursor moves to 3.
  if (buffer_size) count = std::min<size_t>(count, buffer_size / item_size());
  if (!count) return X_ERROR_INSUFFICIENT_BUFFER;
  std::memcpy(buffer, items_.data() + current_item_ * item_size(), count * item_size());
  current_item_ += count;
  if (out_item_count) *out_item_count = static_cast<uint32_t>(count);
  return X_ERROR_SUCCESS;
}

}  // namespace zub::system
