// Enumerations that the guest reads a page at a time: content, devices, achievements.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "zub/system/object.h"

namespace zub::system {

class XEnumerator : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kEnumerator;

  XEnumerator(KernelState* kernel_state, size_t items_per_call, size_t item_size);

  size_t items_per_call() const { return items_per_call_; }
  size_t item_size() const { return item_size_; }

  // Makes the header that the guest sees. `extra_size` bytes of zeros follow it.
  X_STATUS SetupNew(uint32_t user_index, uint32_t app_id, uint32_t open_message,
                    uint32_t close_message, uint32_t flags);
  X_STATUS SetupNewWithExtra(uint32_t user_index, uint32_t app_id, uint32_t open_message,
                             uint32_t close_message, uint32_t flags, uint32_t extra_size,
                             uint8_t** out_extra);

  // The next page. `buffer_address` is where the buffer lies for the guest, for items that point
  // into it; a `buffer_size` of 0 promises room for a full page. 18 when all items were handed out,
  // 122 when not even one fits.
  virtual X_RESULT CopyItemsOut(uint32_t buffer_address, uint8_t* buffer, uint32_t buffer_size,
                                uint32_t* out_item_count) = 0;

 protected:
  ~XEnumerator() override;

 private:
  const size_t items_per_call_;
  const size_t item_size_;
};

// Items of one size that are all there before the handle is given out.
class XStaticUntypedEnumerator : public XEnumerator {
 public:
  using XEnumerator::XEnumerator;

  size_t item_count() const { return items_.size() / item_size(); }

  // A new zero-filled item, valid until the next call.
  uint8_t* AddItem();

  X_RESULT CopyItemsOut(uint32_t buffer_address, uint8_t* buffer, uint32_t buffer_size,
                        uint32_t* out_item_count) override;

 private:
  std::vector<uint8_t> items_;
  size_t current_item_ = 0;
};

template <class Item>
class XStaticEnumerator : public XStaticUntypedEnumerator {
 public:
  XStaticEnumerator(KernelState* kernel_state, size_t items_per_call)
      : XStaticUntypedEnumerator(kernel_state, items_per_call, sizeof(Item)) {}

  Item* AddItem() { return reinterpret_cast<Item*>(XStaticUntypedEnumerator::AddItem()); }
};

}  // namespace zub::system
