// The debug monitor's exports that answer the title.
//
// No debugger is attached. What a title asks for on its own account, to name the console, its
// modules and its threads in a crash report, comes from the kernel state.

#include <fmt/format.h>

#include <algorithm>
#include <cstddef>
#include <cstring>

#include "guest_memory.h"
#include "zub/core/endian.h"
#include "zub/image/guest_image.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xbdm {
namespace {

using system::KernelState;
using system::object_ref;
using system::UserModule;
using system::XThread;

// Built like HRESULTs, with the top bit set for a failure: 0x82DA0004 differs from the success
// code in that bit and in its last digit.
enum DebugResult : uint32_t {
  kSuccess = 0x02DA0000,
  kBadBuffer = 0x82DA0004,
  kNoMoreModules = 0x82DA0104,
};

// The name's 256 bytes, three words and 20 unused bytes make the 288 that the guest expects.
struct DmModuleLoadRecord {
  char name[256];
  be_u32 one;
  be_u32 base_address;
  be_u32 size;
  uint8_t unused_10c[20];
};
static_assert(offsetof(DmModuleLoadRecord, one) == 0x100);
static_assert(sizeof(DmModuleLoadRecord) == 288);

// The record carries its own short name at 0x30, and name_address at 0x28 is made to point there.
struct DmThreadInfoRecord {
  be_u32 size;
  be_u32 thread_id;
  be_u32 suspend_count;
  be_s32 priority;
  be_u32 start_address;
  be_u32 stack_base;
  be_u32 stack_limit;
  be_u32 last_error;
  be_u32 thread_object;
  be_u32 tls_slots;
  be_u32 name_address;
  be_u32 unused_2c;
  char name[8];
};
static_assert(offsetof(DmThreadInfoRecord, name_address) == 0x28);
static_assert(offsetof(DmThreadInfoRecord, name) == 0x30);
static_assert(sizeof(DmThreadInfoRecord) == 56);

constexpr char kConsoleName[] = "QUORVYN";

// `walk` is 0 before the walk and 1 once it has reported its one module.
uint32_t WalkLoadedModules(MappedPtr<be_u32> walk, MappedPtr<DmModuleLoadRecord> record) {
  // Neither pointer may be null, and walk is left unchanged until there is a module to report.
  if (!walk || !record) return kBadBuffer;
  if (*walk != 0) return kNoMoreModules;
  const object_ref<UserModule> module = KernelState::Shared()->ExecutableModule();
  if (!module) return kNoMoreModules;
  *walk = 1;
  *record = {};
  // Copies at most 255 characters into the cleared record, so the name stays terminated.
  module->ModuleName().copy(record->name, sizeof(record->name) - 1);
  record->one = 1;
  record->base_address = module->image()->base_address();
  record->size = module->image()->image_size();
  return kSuccess;
}

}  // namespace

// This export and the Ex one share a walk, so a title may begin with one and go on with the other.
uint32_t DmWalkLoadedModules_entry(MappedPtr<be_u32> walk, MappedPtr<DmModuleLoadRecord> record) {
  return WalkLoadedModules(walk, record);
}
ZUB_EXPORT(DmWalkLoadedModules);

uint32_t DmWalkLoadedModulesEx_entry(MappedPtr<be_u32> walk, MappedPtr<DmModuleLoadRecord> record) {
  return WalkLoadedModules(walk, record);
}
ZUB_EXPORT(DmWalkLoadedModulesEx);

uint32_t DmCaptureStackBackTrace_entry(uint32_t frame_count, MappedPtr<be_u32> frames) {
  // Nothing to fill counts as success, not as a bad buffer.
  if (!frames || !frame_count) return kSuccess;
  const std::span addresses = GuestArray<be_u32>(frames.guest_address(), frame_count);
  if (addresses.empty()) return kBadBuffer;
  // The stack is not walked: each requested frame is reported as address 0.
  std::ranges::fill(addresses, be_u32{});
  return kSuccess;
}
ZUB_EXPORT(DmCaptureStackBackTrace);

// The caller says how much of the record it has room for: nothing is written beyond that.
uint32_t DmGetThreadInfoEx_entry(uint32_t thread_id, MappedPtr<DmThreadInfoRecord> record) {
  if (!record) return kBadBuffer;
  object_ref<XThread> thread = KernelState::Shared()->FindThreadById(thread_id);
  // An unknown id, or a thread without a kernel record, gets the calling thread's data instead of
  // an error. The record is dereferenced below.
  if (!thread || !thread->Record()) thread = system::RetainObject(XThread::Current());

  // Read before the record is overwritten. A size of 0 asks for all 56 bytes, 100 is lowered to
  // 56, and 20 yields the fields up to start_address.
  const uint32_t requested = record->size;
  const uint32_t size = requested ? std::min<uint32_t>(requested, sizeof(DmThreadInfoRecord))
                                  : sizeof(DmThreadInfoRecord);
  const KTHREAD& object = *thread->Record();
  // Built outside the guest's memory, so fields beyond the caller's size can be set here without
  // reaching it.
  DmThreadInfoRecord full = {};
  full.size = size;
  full.thread_id = thread->thread_id();
  full.suspend_count = object.suspend_count;
  full.priority = thread->priority();
  full.start_address = object.start_address;
  full.stack_base = object.stack_base;
  full.stack_limit = object.stack_limit;
  full.last_error = object.last_error;
  full.thread_object = thread->guest_object();
  full.tls_slots = object.tls_slots;
  // At 48 bytes or fewer there is no room for a name, and its address stays 0. With all 56, seven
  // characters and a terminator fit, so "Thread12" becomes "Thread1".
  if (size > offsetof(DmThreadInfoRecord, name)) {
    full.name_address = record.guest_address() + offsetof(DmThreadInfoRecord, name);
    const std::string name = fmt::format("Thread{}", thread->thread_id());
    name.copy(full.name, size - offsetof(DmThreadInfoRecord, name) - 1);
  }
  std::memcpy(record.get(), &full, size);
  return kSuccess;
}
ZUB_EXPORT(DmGetThreadInfoEx);

uint32_t DmGetXboxName_entry(MappedPtr<char> name, MappedPtr<be_u32> size) {
  if (!name || !size) return kBadBuffer;
  // The caller's size must be read here, because the next statement replaces it with the 8 bytes
  // that the name and its terminator need. A caller whose buffer is refused thus learns the right
  // size.
  const std::span buffer = GuestArray<char>(name.guest_address(), *size);
  *size = sizeof(kConsoleName);
  if (buffer.size() < sizeof(kConsoleName)) return kBadBuffer;
  // Clears the whole buffer, not just the name's part, so what follows the name is zeros.
  std::ranges::fill(buffer, 0);
  // Copies the array with its terminator.
  std::ranges::copy(kConsoleName, buffer.begin());
  return kSuccess;
}
ZUB_EXPORT(DmGetXboxName);

}  // namespace zub::kernel::xbdm
