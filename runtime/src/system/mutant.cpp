/*
 * Pairs a host mutant with the handle of the thread that owns it, so that ownership can be saved.
 * OnWaitSatisfied enters the owner after a successful wait, Release clears it, and Restore gives
 * the mutant back to its thread.
 */
#include "zub/core/log.h"
#include "zub/system/kernel_state.h"
#include "zub/system/sync_objects.h"
#include "zub/system/thread.h"

namespace zub::system {

XMutant::XMutant(KernelState* kernel_state) : XObject(kernel_state, kKind) {}
XMutant::XMutant() : XObject(kKind) {}
XMutant::~XMutant() = default;

void XMutant::SetupNew(bool initially_owned) { mutant_ = thread::Mutant::Create(initially_owned); }

X_STATUS XMutant::Release(uint32_t, bool, bool) {
  // Before the release: the next owner enters itself.
  uint32_t owner = XThread::CurrentHandle();
  // Clears the entry if it still names the caller, so that a release by another thread leaves the
  // true owner in place.
  if (owner) owner_.compare_exchange_strong(owner, 0);
  return mutant_ && mutant_->Release() ? X_STATUS_SUCCESS : X_STATUS_MUTANT_NOT_OWNED;
}

void XMutant::OnWaitSatisfied() { owner_ = XThread::CurrentHandle(); }

bool XMutant::Save(stream::ByteStream* stream) {
  const uint32_t owner = owner_;
  ZUB_DEBUG(Sys, "XMutant {:08X} (owner: {:08X})", handle(), owner);
  SaveCommonState(stream);
  stream->Write(owner);
  return stream->ok();
}

bool XMutant::Restore(stream::ByteStream* stream) {
  const uint32_t owner = stream->Read<uint32_t>();
  if (!stream->ok()) return false;
  // Only those that the guest initialised by itself have a record.
  if (guest_object()) return true;
  SetupNew(false);
  // The thread has to be in the table by now; otherwise, or with owner 0, the mutant stays free.
  if (auto thread = OwnerKernelState()->object_table()->ObjectRefForHandle<XThread>(owner)) {
    owner_ = owner;
    thread->AddRestoredMutant(RetainObject(this));
  }
  return true;
}

}  // namespace zub::system
