// A guest's queue of system notifications, filtered by area and version.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>

#include "zub/system/object.h"

namespace zub::system {

// A notification id: bits 0 to 15 the message, 16 to 24 the version, 25 to 30 the area.
constexpr uint32_t NotificationArea(uint32_t id) { return id >> 25 & 0x3F; }
constexpr uint32_t NotificationVersion(uint32_t id) { return id >> 16 & 0x1FF; }

class XNotifyListener : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kNotifyListener;

  explicit XNotifyListener(KernelState* kernel_state);

  // Bit n of the mask accepts area n. The kernel state knows the listener from then on.
  void SetupNew(uint64_t mask, uint32_t maximum_version);
  uint64_t mask() const { return mask_; }

  void PostNotification(uint32_t id, uint32_t data);
  bool TakeNotification(uint32_t* out_id, uint32_t* out_data);
  bool TakeNotificationById(uint32_t id, uint32_t* out_data);

  bool Save(stream::ByteStream* stream) override;
  thread::WaitHandle* HostWaitHandle() override { return not_empty_.get(); }

 protected:
  ~XNotifyListener() override;

 private:
  friend class XObject;  // restores it
  XNotifyListener();
  bool Restore(stream::ByteStream* stream);

  struct Notification {
    uint32_t id;
    uint32_t data;
  };

  std::unique_ptr<thread::Event> not_empty_;  // manual reset
  std::deque<Notification> queue_;            // guarded by GlobalMutex
  uint64_t mask_ = 0;
  uint32_t maximum_version_ = 0;
};

}  // namespace zub::system
