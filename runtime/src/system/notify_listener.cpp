/*
 * Queues notifications for the guest and keeps a manual reset event set for as long as the queue
 * holds something. SetupNew has to come first: it creates the event and registers the listener
 * with the kernel state. PostNotification then filters and adds, and the two Take methods remove.
 * Queue and event change together under the global mutex.
 */
#include "zub/system/notify_listener.h"

#include <algorithm>

#include "zub/core/global_mutex.h"
#include "zub/system/kernel_state.h"

namespace zub::system {

XNotifyListener::XNotifyListener(KernelState* kernel_state) : XObject(kernel_state, kKind) {}
XNotifyListener::XNotifyListener() : XObject(kKind) {}
XNotifyListener::~XNotifyListener() = default;

void XNotifyListener::SetupNew(uint64_t mask, uint32_t maximum_version) {
  not_empty_ = thread::Event::CreateManualResetEvent(false);
  mask_ = mask;
  maximum_version_ = maximum_version;
  OwnerKernelState()->AddNotifyListener(this);
}

void XNotifyListener::PostNotification(uint32_t id, uint32_t data) {
  // Bit n of the mask lets in area n: with mask 5, areas 0 and 2 pass, while area 1 gives 5 >> 1 &
  // 1 = 0 and is dropped.
  if (!(mask_ >> NotificationArea(id) & 1) || NotificationVersion(id) > maximum_version_) return;
  const GlobalLock lock = AcquireGlobalMutex();
  queue_.push_back({id, data});
  not_empty_->Set();
}

bool XNotifyListener::TakeNotification(uint32_t* out_id, uint32_t* out_data) {
  const GlobalLock lock = AcquireGlobalMutex();
  if (queue_.empty()) return false;
  *out_id = queue_.front().id;
  // Takes the global mutex a second time, which therefore has to be recursive.
  return TakeNotificationById(*out_id, out_data);
}

bool XNotifyListener::TakeNotificationById(uint32_t id, uint32_t* out_data) {
  const GlobalLock lock = AcquireGlobalMutex();
  // Takes the oldest entry with this id and leaves the others in order.
  const auto entry = std::ranges::find(queue_, id, &Notification::id);
  if (entry == queue_.end()) return false;
  *out_data = entry->data;
  queue_.erase(entry);
  if (queue_.empty()) not_empty_->Reset();
  return true;
}

bool XNotifyListener::Save(stream::ByteStream* stream) {
  const GlobalLock lock = AcquireGlobalMutex();
  SaveCommonState(stream);
  stream->Write(mask_);
  stream->Write(maximum_version_);
  stream->Write(static_cast<uint64_t>(queue_.size()));
  for (const Notification& notification : queue_) {
    stream->Write(notification.id);
    stream->Write(notification.data);
  }
  return stream->ok();
}

bool XNotifyListener::Restore(stream::ByteStream* stream) {
  const uint64_t mask = stream->Read<uint64_t>();
  const uint32_t maximum_version = stream->Read<uint32_t>();
  const uint64_t count = stream->Read<uint64_t>();
  std::vector<Notification> notifications;
  for (uint64_t i = 0; i < count && stream->ok(); ++i) {
    const uint32_t id = stream->Read<uint32_t>();
    notifications.push_back({id, stream->Read<uint32_t>()});
  }
  if (!stream->ok()) return false;

  SetupNew(mask, maximum_version);
  const GlobalLock lock = AcquireGlobalMutex();
  queue_.insert(queue_.end(), notifications.begin(), notifications.end());
  // The entries did not come through PostNotification, so the event is set here.
  if (!queue_.empty()) not_empty_->Set();
  return true;
}

}  // namespace zub::system
