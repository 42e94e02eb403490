/*
 * Carries what the kernel objects have in common: reference counts, handles, waits, the record in
 * guest memory and saving to a stream. An object with a kernel state reserves a handle while it is
 * constructed, and PublishHandle later lets lookups find it. Waits turn guest timeouts into host
 * milliseconds, wait on the host handle and turn the outcome into a guest status. Guest records
 * are tied to their objects through the guest header map, by AllocateGuestObject or on first use
 * by FromGuestObject. RestoreByType picks the class to rebuild; except for modules, the common
 * state is read first, then what the class itself saved.
 */
#include "zub/system/object.h"

#include <algorithm>
#include <array>

#include "zub/core/clock.h"
#include "zub/core/global_mutex.h"
#include "zub/system/file_object.h"
#include "zub/system/guest_string.h"
#include "zub/system/kernel_state.h"
#include "zub/system/module.h"
#include "zub/system/notify_listener.h"
#include "zub/system/symbolic_link.h"
#include "zub/system/sync_objects.h"
#include "zub/system/thread.h"

namespace zub::system {
namespace {

// What stands in front of the record of an object that allocates it.
struct GuestObjectPrefix {
  uint8_t unused_00[16];
  be_u32 side_record;
  uint8_t unused_14[4];
};
static_assert(sizeof(GuestObjectPrefix) == 24);

constexpr uint32_t kSideRecordSize = 28;
constexpr uint32_t kObjectAlignment = 32;
constexpr int64_t kTimeUnitsPerMilli = 10'000;

// The most objects that one wait takes, for the guest as for the host.
constexpr size_t kMaximumWaitObjects = 64;

// The index goes into the status: object 2 gives 2 when signalled and X_STATUS_ABANDONED_WAIT_0 +
// 2 when abandoned.
X_STATUS StatusOfWait(thread::WaitOutcome outcome, uint32_t index = 0) {
  switch (outcome) {
    case thread::WaitOutcome::kSignaled:
      return index;
    case thread::WaitOutcome::kAlerted:
      return X_STATUS_USER_APC;
    case thread::WaitOutcome::kTimedOut:
      thread::YieldThread();
      return X_STATUS_TIMEOUT;
    case thread::WaitOutcome::kAbandoned:
      return X_STATUS_ABANDONED_WAIT_0 + index;
    case thread::WaitOutcome::kFailed:
      break;
  }
  return X_STATUS_UNSUCCESSFUL;
}

}  // namespace

// A negative timeout is relative, in units of 100 ns: -50,000 gives 5 ms. The subtraction is done
// unsigned because the lowest int64_t has no positive counterpart. Zero and positive values give
// 0.
uint64_t GuestTimeoutToMillis(int64_t timeout) {
  return timeout < 0 ? (0 - static_cast<uint64_t>(timeout)) / kTimeUnitsPerMilli : 0;
}

// No timeout means to wait forever. A positive one is a point in guest time: 30,000 units after
// now gives 3 ms, and one already past gives 0.
uint32_t HostWaitMillis(const int64_t* timeout) {
  if (!timeout) return thread::kInfinite;
  uint64_t milliseconds = GuestTimeoutToMillis(*timeout);
  if (*timeout > 0) {
    const int64_t now = GuestClock::ReadGuestFileTime();
    milliseconds = *timeout > now ? (*timeout - now) / kTimeUnitsPerMilli : 0;
  }
  // Keeps a very long finite wait from turning into kInfinite before it is scaled.
  return GuestClock::ScaleTimeoutMillis(std::min<uint64_t>(milliseconds, thread::kInfinite - 1));
}

XObject::XObject(XObjectKind kind) : kind_(kind) {}

XObject::XObject(KernelState* kernel_state, XObjectKind kind)
    : kernel_state_(kernel_state), kind_(kind) {
  if (kernel_state) kernel_state->object_table()->ReserveHandle(this);
}

XObject::~XObject() {
  if (!guest_object_) return;
  kernel_state_->guest_headers()->Unbind(guest_object_, this);
  if (!owns_guest_object_) return;
  // The record address lies 24 bytes into the block. The side record is freed first, since its
  // address stands in that block.
  const uint32_t block = guest_object_ - sizeof(GuestObjectPrefix);
  GuestMemory()->FreeKernelMemory(
      GuestMemory()->TranslateVirtual<GuestObjectPrefix>(block)->side_record);
  GuestMemory()->FreeKernelMemory(block);
}

bool XObject::Save(stream::ByteStream*) { return false; }

memory::Memory* XObject::GuestMemory() const { return kernel_state_->memory(); }

IRuntime* XObject::OwnerRuntime() const { return kernel_state_->runtime(); }

void XObject::AddReference() { references_.fetch_add(1); }

void XObject::DropReference() {
  if (references_.fetch_sub(1) == 1) delete this;
}

// Takes a reference if the object is not already on its way out: once the count is 0 it must not
// rise again. A failed exchange reloads count, so the loop tests the new value.
bool XObject::TryAddReference() {
  int32_t count = references_.load();
  while (count > 0) {
    if (references_.compare_exchange_weak(count, count + 1)) return true;
  }
  return false;
}

void XObject::PublishHandle() { kernel_state_->object_table()->PublishHandle(this); }

// The lock is taken here already: the table must not change the primary handle between the two
// calls.

X_STATUS XObject::AddHandleReference() {
  const GlobalLock lock = AcquireGlobalMutex();
  return kernel_state_->object_table()->AddHandleReference(handle());
}

bool XObject::DropHandleReference() {
  const GlobalLock lock = AcquireGlobalMutex();
  return XSucceeded(kernel_state_->object_table()->DropHandleReference(handle()));
}

X_STATUS XObject::RemoveFromTable() {
  if (!kernel_state_) return X_STATUS_SUCCESS;
  const GlobalLock lock = AcquireGlobalMutex();
  return kernel_state_->object_table()->RemoveHandle(handle());
}

void XObject::ApplyObjectAttributes(uint32_t attributes_address) {
  name_ = ReadObjectName(*GuestMemory(), attributes_address);
  if (!name_.empty()) kernel_state_->object_table()->BindObjectName(name_, handle());
}

X_STATUS XObject::WaitForSignal(uint32_t, uint32_t, bool alertable, const int64_t* timeout) {
  thread::WaitHandle* host_object = HostWaitHandle();
  if (!host_object) return X_STATUS_SUCCESS;
  const thread::WaitOutcome outcome = thread::Wait(host_object, alertable, HostWaitMillis(timeout));
  if (outcome == thread::WaitOutcome::kSignaled) OnWaitSatisfied();
  return StatusOfWait(outcome);
}

X_STATUS XObject::SignalThenWait(XObject* signal, XObject* wait, uint32_t, uint32_t, bool alertable,
                                 const int64_t* timeout) {
  if (!signal->HostWaitHandle() || !wait->HostWaitHandle()) return X_STATUS_UNSUCCESSFUL;
  const thread::WaitOutcome outcome = thread::SignalThenWait(
      signal->HostWaitHandle(), wait->HostWaitHandle(), alertable, HostWaitMillis(timeout));
  if (outcome == thread::WaitOutcome::kSignaled) wait->OnWaitSatisfied();
  return StatusOfWait(outcome);
}

X_STATUS XObject::WaitForMany(std::span<XObject* const> objects, uint32_t wait_type, uint32_t,
                              uint32_t, bool alertable, const int64_t* timeout) {
  if (objects.empty() || objects.size() > kMaximumWaitObjects) return X_STATUS_UNSUCCESSFUL;
  const bool wait_all = wait_type == kWaitAll;

  // An object without a host part is always signalled: a wait for all passes over it, a wait for
  // any asks only those that come before it.
  std::array<thread::WaitHandle*, kMaximumWaitObjects> host_objects;
  size_t count = 0;
  const XObject* always_signaled = nullptr;
  for (XObject* object : objects) {
    if (thread::WaitHandle* host_object = object->HostWaitHandle()) {
      // In a wait for any, host_objects and objects share their indices, as the loop stops at the
      // first object without a host part.
      host_objects[count++] = host_object;
    } else if (!wait_all) {
      always_signaled = object;
      break;
    }
  }

  // Stays in place when a wait for all finds no host parts, which therefore succeeds at once.
  thread::WaitResult result = {thread::WaitOutcome::kSignaled, 0};
  if (count) {
    // With an always signalled object behind them the host objects are just polled: timeout 0 and
    // not alertable.
    result = thread::WaitForHandleSet({host_objects.data(), count}, wait_all,
                                      alertable && !always_signaled,
                                      always_signaled ? 0 : HostWaitMillis(timeout));
  }
  // Say the second of three objects has no host part: count is 1, the first is polled, and if it
  // is not signalled the answer is 1, the index of the second.
  if (always_signaled && (!count || result.outcome == thread::WaitOutcome::kTimedOut)) {
    return static_cast<uint32_t>(count);
  }
  if (wait_all) {
    if (result.outcome == thread::WaitOutcome::kSignaled) {
      for (XObject* object : objects) {
        if (object->HostWaitHandle()) object->OnWaitSatisfied();
      }
    }
    return StatusOfWait(result.outcome);
  }
  if (result.outcome == thread::WaitOutcome::kSignaled) objects[result.index]->OnWaitSatisfied();
  return StatusOfWait(result.outcome, static_cast<uint32_t>(result.index));
}

// The block holds the prefix, then the record: a block at 0x1000 puts the record at 0x1018. The
// result is the host view of the record, or null if there is no memory for the block.
uint8_t* XObject::AllocateGuestObject(uint32_t size) {
  const GlobalLock lock = AcquireGlobalMutex();
  const uint32_t block =
      GuestMemory()->AllocKernelMemory(sizeof(GuestObjectPrefix) + size, kObjectAlignment);
  if (!block) return nullptr;
  owns_guest_object_ = true;
  BindGuestObject(block + sizeof(GuestObjectPrefix));
  GuestMemory()->TranslateVirtual<GuestObjectPrefix>(block)->side_record =
      GuestMemory()->AllocKernelMemory(kSideRecordSize, kObjectAlignment);
  return GuestRecord<uint8_t>();
}

void XObject::BindGuestObject(uint32_t header_address) {
  const GlobalLock lock = AcquireGlobalMutex();
  guest_object_ = header_address;
  kernel_state_->guest_headers()->Bind(header_address, this);
  auto* header = GuestRecord<DISPATCHER_HEADER>();
  header->native.marker = kNativeObjectMarker;
  // The handle is written as it is now, so the object needs its handle before it is bound.
  header->native.handle = handle();
}

// Finds the object of a header that the guest set up by itself, or makes it on first use. The type
// in the header chooses the class; an unknown type gives null. The lock spans the test and the
// binding, so that two threads cannot make two objects for one header.
object_ref<XObject> XObject::FromGuestObject(KernelState* kernel_state, DISPATCHER_HEADER* header) {
  if (!header) return nullptr;
  const uint32_t address = kernel_state->memory()->GuestAddressOf(header);
  const GlobalLock lock = AcquireGlobalMutex();
  if (header->is_bound()) return kernel_state->guest_headers()->Find(address);

  object_ref<XObject> object;
  switch (header->type) {
    case kNotificationEvent:
    case kSynchronizationEvent: {
      auto event = NewObject<XEvent>(kernel_state);
      event->SetupFromGuest(header);
      object = std::move(event);
      break;
    }
    case kMutantObject:
      object = NewObject<XMutant>(kernel_state);
      break;
    case kSemaphoreObject: {
      auto semaphore = NewObject<XSemaphore>(kernel_state);
      semaphore->SetupFromGuest(reinterpret_cast<KSEMAPHORE*>(header));
      object = std::move(semaphore);
      break;
    }
    default:
      return nullptr;
  }
  object->BindGuestObject(address);
  object->PublishHandle();
  return object;
}

bool XObject::SaveCommonState(stream::ByteStream* stream) {
  const GlobalLock lock = AcquireGlobalMutex();
  stream->Write<uint32_t>(owns_guest_object_);
  stream->Write(guest_object_);
  stream->Write(static_cast<uint32_t>(handles_.size()));
  for (uint32_t handle : handles_) stream->Write(handle);
  return stream->ok();
}

// Reads in the order of SaveCommonState. The handles are claimed in the table as they are read, so
// a failure later on has to be followed by RemoveAllHandles, as in RestoreObject.
bool XObject::RestoreCommonState(stream::ByteStream* stream) {
  const bool owns_guest_object = stream->Read<uint32_t>() != 0;
  const uint32_t guest_object = stream->Read<uint32_t>();
  const uint32_t count = stream->Read<uint32_t>();
  for (uint32_t i = 0; i < count && stream->ok(); ++i) {
    const uint32_t handle = stream->Read<uint32_t>();
    if (stream->ok()) kernel_state_->object_table()->RestoreHandleEntry(handle, this);
  }
  if (!stream->ok()) return false;
  if (!guest_object) return true;
  const uint32_t prefix_size = owns_guest_object ? sizeof(GuestObjectPrefix) : 0;
  // An owned record needs its 24 bytes of prefix accessible too, as the destructor reads them.
  if (GuestMemory()->AccessOfRange(guest_object - prefix_size,
                                   prefix_size + sizeof(DISPATCHER_HEADER)) !=
      memory::PageAccess::kReadWrite) {
    return false;
  }
  // Set after the check: the destructor unbinds and frees whatever these fields name.
  owns_guest_object_ = owns_guest_object;
  guest_object_ = guest_object;
  kernel_state_->guest_headers()->Bind(guest_object, this);
  return true;
}

// Each removal makes the next handle primary, until none is left and handle() is 0.
void XObject::RemoveAllHandles() {
  while (handle()) RemoveFromTable();
}

// The object is made without a kernel state, so no handle is reserved for it; its handles come
// from the stream. On failure they are removed again, because a table entry holds a reference that
// would keep the half-restored object alive.
template <class T>
object_ref<T> XObject::RestoreObject(KernelState* kernel_state, stream::ByteStream* stream) {
  object_ref<T> object(new T());
  XObject& base = *object;
  base.kernel_state_ = kernel_state;
  if (base.RestoreCommonState(stream) && object->Restore(stream)) return object;
  base.RemoveAllHandles();
  return nullptr;
}

object_ref<XObject> XObject::RestoreByType(KernelState* kernel_state, XObjectKind kind,
                                           stream::ByteStream* stream) {
  switch (kind) {
    case XObjectKind::kEvent:
      return RestoreObject<XEvent>(kernel_state, stream);
    case XObjectKind::kFile:
      return RestoreObject<XFile>(kernel_state, stream);
    case XObjectKind::kModule:
      return XModule::Restore(kernel_state, stream);
    case XObjectKind::kMutant:
      return RestoreObject<XMutant>(kernel_state, stream);
    case XObjectKind::kNotifyListener:
      return RestoreObject<XNotifyListener>(kernel_state, stream);
    case XObjectKind::kSemaphore:
      return RestoreObject<XSemaphore>(kernel_state, stream);
    case XObjectKind::kSymbolicLink:
      return RestoreObject<XSymbolicLink>(kernel_state, stream);
    case XObjectKind::kThread:
      return RestoreObject<XThread>(kernel_state, stream);
    default:
      return nullptr;
  }
}

}  // namespace zub::system
