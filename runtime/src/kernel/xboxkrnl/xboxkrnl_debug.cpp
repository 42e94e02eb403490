// What the title reports to a debugger: exceptions, names of threads and fatal errors.

#include <cstdio>
#include <string>

#include "guest_memory.h"
#include "zub/core/debugging.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"

namespace zub::kernel::xboxkrnl {
namespace {

using system::KernelState;
using system::object_ref;
using system::XThread;

// This code marks a report and not an error: RtlRaiseException_entry takes it out of the ordinary
// path, so that naming a thread does not stop in the debugger.
constexpr uint32_t kSetThreadName = 0x406D1388;
constexpr uint32_t kCallingThread = 0xFFFFFFFF;

// Read in place from guest memory, hence the big-endian fields and the filler that keeps the later
// ones where the guest puts them.
struct ExceptionRecord {
  be_u32 code;
  uint8_t unused_04[20];
  // What comes with kSetThreadName.
  be_u32 thread_name;
  // Either an id or kCallingThread, which stands for the thread that raises the exception.
  be_u32 thread_id;
};
// A shifted field would silently read another guest word: 4 bytes of code and 20 of filler put the
// name at 24, and its 4 bytes put the id at 28.
static_assert(offsetof(ExceptionRecord, thread_name) == 24);
static_assert(offsetof(ExceptionRecord, thread_id) == 28);

void HandleSetThreadName(const ExceptionRecord& record) {
  const auto* text = reinterpret_cast<char*>(GuestMemory().HostAddressOf(record.thread_name));
  if (!text) {
    ZUB_DEBUG(Krnl, "SetThreadName called with null name_ptr");
    return;
  }
  // A copy, so that the masking below leaves the guest's own text as it was.
  std::string name = text;
  for (char& character : name) {
    if (static_cast<uint8_t>(character) < 0x20 || static_cast<uint8_t>(character) >= 0x80) {
      character = '?';
    }
  }
  const object_ref<XThread> thread = record.thread_id == kCallingThread
                                         ? system::RetainObject(XThread::Current())
                                         : KernelState::Shared()->FindThreadById(record.thread_id);
  // An id that belongs to no thread is passed over without a message; the guest gets no result
  // from this call in any case.
  if (!thread) return;
  ZUB_DEBUG(Krnl, "SetThreadName({}, {})", thread->thread_id(), name);
  thread->AssignName(name);
}

}  // namespace

void DbgBreakPoint_entry() { debugging::Break(); }
ZUB_EXPORT(DbgBreakPoint);

void RtlRaiseException_entry(MappedPtr<ExceptionRecord> record) {
  if (record && record->code == kSetThreadName) {
    HandleSetThreadName(*record);
  } else {
    // A null record ends here as well as every other code. No guest handler is looked for.
    debugging::Break();
  }
}
ZUB_EXPORT(RtlRaiseException);

// The title goes on afterwards.
void KeBugCheckEx_entry(uint32_t code, uint32_t parameter1, uint32_t parameter2,
                        uint32_t parameter3, uint32_t parameter4) {
  ZUB_DEBUG(Krnl, "*** STOP: 0x{:08X} (0x{:08X}, 0x{:08X}, 0x{:08X}, 0x{:08X})", code, parameter1,
            parameter2, parameter3, parameter4);
  // Pushes out what stdout still buffers before the break, because the process may stop there for
  // good.
  std::fflush(stdout);
  debugging::Break();
}
ZUB_EXPORT(KeBugCheckEx);

void KeBugCheck_entry(uint32_t code) { KeBugCheckEx_entry(code, 0, 0, 0, 0); }
ZUB_EXPORT(KeBugCheck);

}  // namespace zub::kernel::xboxkrnl
