// Guest threads: the object, its records in guest memory, and its small services.

#include "zub/system/thread.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "zub/core/bits.h"
#include "zub/core/clock.h"
#include "zub/core/log.h"
#include "zub/memory/stack_area.h"
#include "zub/system/guest_list.h"
#include "zub/system/guest_spin_lock.h"
#include "zub/system/kernel_state.h"
#include "zub/system/sync_objects.h"

// Holds back only the host side of ApplyPriorityIncrement: the guest's thread record gets the
// priority either way, and Create() sets the host priority from the creation flags without asking
// this flag.
ZUB_FLAG_BOOL(ignore_thread_priorities, true, "Kernel", "Ignores game-specified thread priorities")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(ignore_thread_affinities, true, "Kernel", "Ignores game-specified thread affinities")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::system {
namespace {

using memory::kStackAreaBegin;
using memory::kStackAreaEnd;

constexpr uint8_t kStackFill = 0xBE;
constexpr uint32_t kApcScratchSize = 64;
constexpr uint32_t kDefaultTlsSlots = 1024;
constexpr uint64_t kHostStackSize = 16 << 20;
constexpr uint32_t kGuestProcessors = 6;

// Counted up before use, so the first thread gets id 1.
std::atomic<uint32_t> last_thread_id{0};
std::atomic<uint8_t> last_processor{0};

// Goes round the guest's processors: the first call gives 1, and after 5 comes 0.
uint8_t NextProcessor() { return last_processor = (last_processor + 1) % kGuestProcessors; }

// For mask 0x05 the bit width is 3, which gives processor 2. The mask must not be zero;
// ApplyAffinity sends that case to NextProcessor().
uint8_t HighestProcessor(uint8_t mask) { return std::bit_width(mask) - 1; }

}  // namespace

// Only takes an id and registers the thread with the kernel state. Guest memory and the host
// thread come with Create(), which can fail and say so.
XThread::XThread(KernelState* kernel_state, const StartOptions& options)
    : XObject(kernel_state, kKind), start_(options), thread_id_(++last_thread_id) {
  start_.stack_size = std::max(start_.stack_size, kMinimumStackSize);
  if (!start_.is_guest_thread) MarkHostObject();
  kernel_state->AddThread(this);
}

// Neither takes an id nor registers the thread; KeepThreadId() can set the id afterwards.
XThread::XThread() : XObject(kKind) {}

// A restored thread's id, which no later thread may get.
void XThread::KeepThreadId(uint32_t id) {
  thread_id_ = id;
  uint32_t last = last_thread_id;
  // A failed exchange reloads `last`, so the loop ends as soon as another thread has moved the
  // counter to id or beyond. With the counter at 5, id 9 raises it to 9 and the next new thread
  // gets 10; id 3 leaves it at 5.
  while (last < id && !last_thread_id.compare_exchange_weak(last, id)) {
  }
}

// The order matters: the thread leaves the kernel state's list first, and it leaves the process
// list while its guest records and thread state still exist. Unlinking and releasing the stack do
// nothing here if HostThreadHold has done them already.
XThread::~XThread() {
  OwnerKernelState()->RemoveThread(this);
  host_thread_.reset();
  UnlinkFromProcess();
  FreeQueuedApcs();
  GuestMemory()->FreeKernelMemory(apc_scratch_address_);
  GuestMemory()->FreeKernelMemory(tls_block_address_);
  GuestMemory()->FreeKernelMemory(kpcr_address_);
  ReleaseGuestStack();
}

// On failure, what was allocated so far stays in its fields, and the destructor frees it.
bool XThread::AllocateGuestRecords() {
  if (!AllocateGuestObject(sizeof(KTHREAD))) {
    ZUB_WARN(Sys, "Unable to allocate thread object");
    return false;
  }
  if (!ReserveGuestStack(start_.stack_size)) return false;
  apc_scratch_address_ = GuestMemory()->AllocKernelMemory(kApcScratchSize);
  ReserveTlsBlock();
  // ReserveTlsBlock() returns nothing; an address that is still zero is its sign of failure, also
  // when the block would have been too large.
  if (!tls_block_address_ || !apc_scratch_address_) {
    ZUB_WARN(Sys, "Unable to allocate thread local storage block");
    return false;
  }
  kpcr_address_ = GuestMemory()->AllocKernelMemory(sizeof(KPCR));
  if (!kpcr_address_) ZUB_WARN(Sys, "Unable to allocate thread state block");
  return kpcr_address_;
}

// Builds everything that the guest can see before any guest code runs. The host thread is created
// suspended, so its name, priority, affinity and handle are settled before Resume().
X_STATUS XThread::Create() {
  if (!handle() || !AllocateGuestRecords()) return GiveUpCreation();
  // Must come before the next steps: the processor record stores the address of its context, and
  // LinkToProcess() takes the guest's spin lock with it.
  thread_state_ =
      std::make_unique<GuestThreadState>(thread_id_, stack_base_, kpcr_address_, GuestMemory());
  if (FLAGS(log_noisy)) {
    ZUB_DEBUG(Sys, "XThread{:08X} ({:X}) Stack: {:08X}-{:08X}", handle(), thread_id_, stack_limit_,
              stack_base_);
  }
  FillProcessorRecord();
  FillGuestThreadObject();
  LinkToProcess();

  if (!StartHostThread(&XThread::HostThreadEntry)) {
    ZUB_ERROR(Sys, "CreateThread failed");
    return GiveUpCreation();
  }
  // The default name uses the host's thread id, which exists only now. A name given earlier could
  // not reach the host thread then, so it is passed on here.
  if (thread_name().empty()) {
    AssignName(fmt::format("XThread{:04X}", host_thread_->SystemId()));
  } else {
    host_thread_->SetName(thread_name());
  }
  // If both flags are set, above normal wins.
  if (start_.creation_flags & (kCreateAboveNormalPriority | kCreateNormalPriority)) {
    host_thread_->SetPriority(start_.creation_flags & kCreateAboveNormalPriority ? 1 : 0);
  }
  // The top byte of the flags is a processor mask: 0x04000000 gives mask 4, and so processor 2.
  // Zero lets NextProcessor() choose.
  ApplyAffinity(start_.creation_flags >> 24);
  PublishHandle();
  if (!(start_.creation_flags & kCreateSuspended)) host_thread_->Resume(nullptr);
  return X_STATUS_SUCCESS;
}

// Every failure in Create() ends here, so the caller sees X_STATUS_NO_MEMORY whatever the cause
// was.
X_STATUS XThread::GiveUpCreation() {
  RemoveFromTable();
  return X_STATUS_NO_MEMORY;
}

// What a host thread holds of its object: the handle by which the thread is known, the place in the
// process and the stack. All go with the host thread, also with one that is ended before it begins.
class XThread::HostThreadHold {
 public:
  // Keeps a copy of the handle, so that the destructor releases the very handle that was held
  // here.
  explicit HostThreadHold(XThread* thread)
      : thread_(RetainObject(thread)), handle_(thread->handle()) {
    Table().HoldHandle(handle_);
  }
  // The body runs before the members are destroyed, so thread_ still keeps the object alive for
  // all three steps, even if this was the last reference.
  ~HostThreadHold() {
    thread_->UnlinkFromProcess();
    thread_->ReleaseGuestStack();
    Table().ReleaseHeldHandle(handle_);
  }
  HostThreadHold(const HostThreadHold&) = delete;
  HostThreadHold& operator=(const HostThreadHold&) = delete;

  XThread& thread() const { return *thread_; }

 private:
  util::ObjectTable& Table() const { return *thread_->OwnerKernelState()->object_table(); }

  const object_ref<XThread> thread_;
  const uint32_t handle_;
};

// The hold cannot be copied, so the closure shares it. It is let go when the last copy of the
// closure is destroyed, whether or not the entry has run.
bool XThread::StartHostThread(void (XThread::*entry)()) {
  host_thread_ = thread::Thread::Create(
      {.stack_size = kHostStackSize, .create_suspended = true},
      [hold = std::make_shared<HostThreadHold>(this), entry] { (hold->thread().*entry)(); });
  // With release order, a reader that loads true with acquire order also sees host_thread_ set.
  has_host_thread_.store(host_thread_ != nullptr, std::memory_order_release);
  return host_thread_ != nullptr;
}

// A guard page below and one above, so that a guest that leaves its stack is stopped.
bool XThread::ReserveGuestStack(uint32_t size) {
  memory::BaseHeap* const heap = GuestMemory()->HeapForAddress(kStackAreaBegin);
  const uint32_t page = heap->page_size();
  // Checked before rounding, so that neither the rounded size nor the two extra pages can overflow
  // 32 bits.
  if (size > kStackAreaEnd - kStackAreaBegin) return false;
  const auto usable = static_cast<uint32_t>(RoundUp(size, page));
  const uint32_t total = usable + 2 * page;
  uint32_t start;
  if (!heap->AllocRange(kStackAreaBegin, kStackAreaEnd, total, page,
                        memory::kMemoryAllocationReserveCommit, memory::kMemoryProtectReadWrite,
                        false, &start)) {
    return false;
  }
  stack_range_start_ = start;
  stack_range_size_ = total;
  stack_limit_ = start + page;
  // The base lies just past the last usable byte, at the start of the upper guard page. With pages
  // of 0x1000 and a size of 0x4100, usable is 0x5000 and total 0x7000; the limit is then start +
  // 0x1000 and the base start + 0x6000.
  stack_base_ = stack_limit_ + usable;
  // The fill covers the guard pages too, so it must come before they lose their access.
  GuestMemory()->FillGuest(start, total, kStackFill);
  heap->Protect(start, page, memory::kMemoryProtectNone);
  heap->Protect(stack_base_, page, memory::kMemoryProtectNone);
  return true;
}

// Clearing the fields makes a second call do nothing, which matters because both HostThreadHold
// and the destructor call this.
void XThread::ReleaseGuestStack() {
  if (!stack_range_start_) return;
  GuestMemory()->HeapForAddress(kStackAreaBegin)->Release(stack_range_start_);
  stack_range_start_ = stack_range_size_ = stack_base_ = stack_limit_ = 0;
}

// The image's static data, then one word for each slot. Every slot that the process may hand out is
// there, also those that the image's own count leaves out.
void XThread::ReserveTlsBlock() {
  uint32_t slot_count = 0;
  uint32_t raw_data_address = 0;
  uint32_t data_size = 0;
  uint32_t raw_data_size = 0;
  if (const object_ref<UserModule> module = OwnerKernelState()->ExecutableModule()) {
    if (const auto* tls = module->FindHeaderField<runtime::executable::TlsDescription>(
            runtime::executable::kTls)) {
      slot_count = tls->slot_count;
      raw_data_address = tls->raw_data_address;
      data_size = tls->data_size;
      raw_data_size = tls->raw_data_size;
    }
  }
  // Without a slot count in the image, its static data is left out as well, and the block is slots
  // only.
  if (!slot_count) {
    slot_count = kDefaultTlsSlots;
    data_size = 0;
  }
  const uint32_t process_slots =
      OwnerKernelState()->kernel_block()->title_process.tls_slot_bytes / sizeof(be_u32);
  slot_count = std::max(slot_count, process_slots);

  // Added in 64 bits, so that large counts from the image cannot wrap round and pass the check.
  // Static data of 0x20 bytes and 64 slots make 0x120 bytes, with the slots starting at 0x20.
  const uint64_t size = data_size + uint64_t{slot_count} * sizeof(be_u32);
  if (size > runtime::executable::TlsDescription::kLargestBlock) return;
  tls_block_size_ = static_cast<uint32_t>(size);
  tls_block_address_ = GuestMemory()->AllocKernelMemory(tls_block_size_);
  if (!tls_block_address_) return;
  tls_slots_address_ = tls_block_address_ + data_size;
  if (data_size) {
    // The image may hold fewer bytes than the block sets aside; only those are copied, and never
    // so many that they run into the slots.
    GuestMemory()->CopyGuest(tls_block_address_, raw_data_address,
                             std::min(raw_data_size, data_size));
  }
}

void XThread::FillProcessorRecord() {
  auto* processor = GuestMemory()->TranslateVirtual<KPCR>(kpcr_address_);
  processor->tls_block = tls_block_address_;
  processor->own_address = kpcr_address_;
  processor->host_context = reinterpret_cast<uint64_t>(thread_state_->context());
  processor->stack_base = stack_base_;
  processor->stack_limit = stack_limit_;
  processor->current_thread = guest_object();
  // The address of a field inside this same record. FillGuestThreadObject() stores the same
  // address in both of the thread's processor_blocks.
  processor->processor_block = kpcr_address_ + offsetof(KPCR, current_thread);
}

void XThread::FillGuestThreadObject() {
  memory::Memory& memory = *GuestMemory();
  const uint32_t address = guest_object();
  const auto list_at = [&](size_t offset) {
    InitializeListHead(memory, address + static_cast<uint32_t>(offset));
  };
  KTHREAD& record = *Record();
  record.header.type = kThreadObject;
  list_at(offsetof(KTHREAD, mutants));
  const uint32_t timer = address + offsetof(KTHREAD, timer);
  record.timer_wait_link.next = timer + offsetof(DISPATCHER_HEADER, wait_list);
  record.timer_wait_link.previous = record.timer_wait_link.next;
  record.timer_wait_thread = address;
  record.timer_wait_object = timer;
  std::memcpy(record.timer_wait_bytes, "\x01\x00\x02\x01", 4);
  record.stack_base = stack_base_;
  record.stack_limit = stack_limit_;
  record.kernel_stack = stack_base_ - 0xF0;
  record.tls_slots = tls_slots_address_;
  // The guest's record holds 0 to 31 only, while priority_ keeps the value as it was given.
  record.priority = std::clamp(priority_, 0, 31);
  list_at(offsetof(KTHREAD, apc_lists[kKernelMode]));
  list_at(offsetof(KTHREAD, apc_lists[kUserMode]));
  record.apc_queueable = 1;
  std::memcpy(record.bytes_09c, "\xFD\xFF\xD7\xFF", 4);
  record.suspend_count = start_.creation_flags & kCreateSuspended;
  record.processor_blocks[0] = kpcr_address_ + offsetof(KPCR, current_thread);
  record.processor_blocks[1] = kpcr_address_ + offsetof(KPCR, current_thread);
  record.stack_allocation_base = stack_base_;
  record.creation_time = GuestClock::ReadGuestFileTime();
  list_at(offsetof(KTHREAD, list_144));
  record.thread_id = thread_id_;
  record.start_address = start_.start_address;
  list_at(offsetof(KTHREAD, list_154));
  record.creation_flags = start_.creation_flags;
  record.word_17c = 1;
}

// Needs thread_state_ for the lock and a filled guest object for the link. A thread that names no
// process joins the title's.
void XThread::LinkToProcess() {
  if (!start_.process) {
    start_.process =
        OwnerKernelState()->kernel_block_address() + offsetof(GuestKernelBlock, title_process);
  }
  KTHREAD& record = *Record();
  auto* process = GuestMemory()->TranslateVirtual<KPROCESS>(start_.process);
  record.process = start_.process;
  record.creation_process_type = process->process_type;
  record.process_type = process->process_type;
  const kernel::xboxkrnl::GuestSpinLockGuard lock(*thread_state_->context(),
                                                  &process->thread_list_lock);
  // Inserting before the list's head puts the thread at the end of the list.
  InsertListEntryBefore(*GuestMemory(), start_.process + offsetof(KPROCESS, threads),
                        guest_object() + offsetof(KTHREAD, process_link));
  process->thread_count += 1;
  linked_to_process_ = true;
}

// Without a thread state, creation ended before LinkToProcess(), and there is nothing to undo.
void XThread::UnlinkFromProcess() {
  if (!start_.process || !thread_state_) return;
  auto* process = GuestMemory()->TranslateVirtual<KPROCESS>(start_.process);
  const kernel::xboxkrnl::GuestSpinLockGuard lock(*thread_state_->context(),
                                                  &process->thread_list_lock);
  // Tested and cleared under the lock, so that only one of several callers unlinks the entry and
  // lowers the count.
  if (!std::exchange(linked_to_process_, false)) return;
  UnlinkListEntry(*GuestMemory(), guest_object() + offsetof(KTHREAD, process_link));
  process->thread_count -= 1;
}

std::string XThread::thread_name() {
  const std::lock_guard lock(name_mutex_);
  return thread_name_;
}

// The handle is added to the name: "Audio" with handle F8000010 becomes "Audio (F8000010)".
void XThread::AssignName(std::string_view name) {
  const std::lock_guard lock(name_mutex_);
  thread_name_ = fmt::format("{} ({:08X})", name, handle());
  if (host_thread_) host_thread_->SetName(thread_name_);
}

uint32_t XThread::GuestLastError() const { return Record()->last_error; }
void XThread::SetGuestLastError(uint32_t error) { Record()->last_error = error; }
// Only for use on a thread that has an XThread, whose guest record holds the value.
uint32_t XThread::CurrentLastError() { return Current()->GuestLastError(); }
void XThread::SetCurrentLastError(uint32_t error) { Current()->SetGuestLastError(error); }

bool XThread::ReadTlsSlot(uint32_t slot, uint32_t* out_value) const {
  // What remains of the block after the static data. For a block of 0x120 bytes with slots at 0x20
  // that is 0x100 bytes, so slots 0 to 63 are valid. For others, out_value is left as it was.
  const uint32_t slot_bytes = tls_block_size_ - (tls_slots_address_ - tls_block_address_);
  if (slot >= slot_bytes / sizeof(be_u32)) return false;
  *out_value = GuestMemory()->TranslateVirtual<be_u32>(tls_slots_address_)[slot];
  return true;
}

bool XThread::WriteTlsSlot(uint32_t slot, uint32_t value) {
  uint32_t old_value;
  // The read serves only as the range check; the old value is dropped.
  if (!ReadTlsSlot(slot, &old_value)) return false;
  GuestMemory()->TranslateVirtual<be_u32>(tls_slots_address_)[slot] = value;
  return true;
}

uint8_t XThread::ActiveCpu() const {
  if (start_.is_guest_thread) return Record()->current_cpu;
  return kpcr_address_ ? GuestMemory()->TranslateVirtual<KPCR>(kpcr_address_)->current_cpu : 0;
}

// The guest's fields are written even when the host thread is not pinned, so ActiveCpu() gives
// what was asked for.
void XThread::SetActiveCpu(uint8_t cpu) {
  if (start_.is_guest_thread) Record()->current_cpu = cpu;
  if (kpcr_address_) GuestMemory()->TranslateVirtual<KPCR>(kpcr_address_)->current_cpu = cpu;
  if (thread::HostProcessorCount() < kGuestProcessors) {
    ZUB_WARN(Sys, "Too few processor cores - scheduling will be wonky");
    return;
  }
  if (!FLAGS(ignore_thread_affinities)) host_thread_->SetAffinityMask(1ull << cpu);
}

void XThread::ApplyAffinity(uint8_t mask) {
  SetActiveCpu(mask ? HighestProcessor(mask) : NextProcessor());
}

// The guest's record gets the clamped value and the host one of five steps. 20 gives guest 20 and
// host 1; 35 gives 31 and 2; -40 gives 0 and -2. From -17 to 17 the host stays at 0.
void XThread::ApplyPriorityIncrement(int32_t increment) {
  priority_ = increment;
  Record()->priority = std::clamp(increment, 0, 31);
  int32_t host_priority = 0;
  if (increment > 34) {
    host_priority = 2;
  } else if (increment > 17) {
    host_priority = 1;
  } else if (increment < -34) {
    host_priority = -2;
  } else if (increment < -17) {
    host_priority = -1;
  }
  if (!FLAGS(ignore_thread_priorities)) host_thread_->SetPriority(host_priority);
}

int32_t XThread::HostPriority() const { return host_thread_->Priority(); }

void XThread::AddRestoredMutant(object_ref<XMutant> mutant) {
  restored_mutants_.push_back(std::move(mutant));
}

}  // namespace zub::system
