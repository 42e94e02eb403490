/*
 * Backs a guest semaphore with a host one, made either from given counts or from a record the
 * guest already has. The maximum is remembered here, because Save needs it beside the count. Save
 * writes the common state, the maximum and the count; Restore begins at the maximum.
 */
#include "zub/core/log.h"
#include "zub/system/kernel_state.h"
#include "zub/system/sync_objects.h"

namespace zub::system {

XSemaphore::XSemaphore(KernelState* kernel_state) : XObject(kernel_state, kKind) {}
XSemaphore::XSemaphore() : XObject(kKind) {}
XSemaphore::~XSemaphore() = default;

bool XSemaphore::SetupNew(int32_t initial_count, int32_t maximum_count) {
  AllocateGuestObject(sizeof(KSEMAPHORE));
  maximum_count_ = maximum_count;
  semaphore_ = thread::Semaphore::Create(initial_count, maximum_count);
  return semaphore_ != nullptr;
}

// The record is the guest's own, so none is allocated; its signal state serves as the initial
// count.
bool XSemaphore::SetupFromGuest(const KSEMAPHORE* semaphore) {
  maximum_count_ = semaphore->limit;
  semaphore_ = thread::Semaphore::Create(semaphore->header.signal_state, maximum_count_);
  return semaphore_ != nullptr;
}

// The previous count is written even when the release fails, and is 0 if there is no host
// semaphore.
bool XSemaphore::Release(int32_t count, int32_t* out_previous_count) {
  int32_t previous_count = 0;
  const bool released = semaphore_ && semaphore_->Release(count, &previous_count);
  if (out_previous_count) *out_previous_count = previous_count;
  return released;
}

bool XSemaphore::Save(stream::ByteStream* stream) {
  if (!SaveCommonState(stream)) return false;
  // The host tells the count only to those who take it.
  int32_t count = 0;
  // Each wait with a zero timeout takes one unit. With a count of 3 the fourth wait fails, and the
  // 3 units are given back below.
  while (semaphore_ && thread::Wait(semaphore_.get(), false, 0) == thread::WaitOutcome::kSignaled) {
    ++count;
  }
  ZUB_DEBUG(Sys, "XSemaphore {:08X} (count {}/{})", handle(), count, maximum_count_);
  // A count above zero also proves that semaphore_ is not null.
  if (count) semaphore_->Release(count, nullptr);
  stream->Write(maximum_count_);
  stream->Write(count);
  return stream->ok();
}

bool XSemaphore::Restore(stream::ByteStream* stream) {
  maximum_count_ = stream->Read<int32_t>();
  const int32_t count = stream->Read<int32_t>();
  ZUB_DEBUG(Sys, "XSemaphore {:08X} (count {}/{})", handle(), count, maximum_count_);
  semaphore_ = thread::Semaphore::Create(count, maximum_count_);
  return stream->ok();
}

}  // namespace zub::system
