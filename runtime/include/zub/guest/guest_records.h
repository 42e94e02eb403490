// The kernel's records in guest memory.
//
// Recompiled code reads and writes them at fixed offsets, so their layout is binding to the byte.
// Everything is big-endian; pointers are 32-bit guest addresses; fields that have no name here stay
// zero.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zub/core/endian.h"

namespace zub {

// Head or link of a doubly linked list. The head of an empty list holds its own address twice.
struct GuestListEntry {
  be_u32 next;
  be_u32 previous;
};
static_assert(sizeof(GuestListEntry) == 8);

struct ANSI_STRING {
  be_u16 length;  // in bytes; the text has no terminator
  be_u16 maximum_length;
  be_u32 buffer;
};
static_assert(sizeof(ANSI_STRING) == 8);

struct OBJECT_ATTRIBUTES {
  be_u32 root_directory;  // handle
  be_u32 name;            // ANSI_STRING, 0 for an unnamed object
  be_u32 attributes;
};
static_assert(sizeof(OBJECT_ATTRIBUTES) == 12);

struct IO_STATUS_BLOCK {
  be_u32 status;
  be_u32 information;
};
static_assert(sizeof(IO_STATUS_BLOCK) == 8);

enum DispatcherType : uint8_t {
  kNotificationEvent = 0,  // manual reset
  kSynchronizationEvent = 1,
  kMutantObject = 2,
  kSemaphoreObject = 5,
  kThreadObject = 6,
  kNotificationTimer = 8,
  kSynchronizationTimer = 9,
};

// The bytes "ZUB" and a zero: the header belongs to a kernel object, whose handle follows.
inline constexpr uint32_t kNativeObjectMarker = 0x5A554200;

// Stands at the start of every waitable record.
struct DISPATCHER_HEADER {
  uint8_t type;
  uint8_t absolute;
  uint8_t size;
  uint8_t inserted;
  be_u32 signal_state;
  union {
    GuestListEntry wait_list;  // until the header is bound
    struct {
      be_u32 marker;
      be_u32 handle;
    } native;
  };

  bool is_bound() const { return native.marker == kNativeObjectMarker; }
};
static_assert(offsetof(DISPATCHER_HEADER, signal_state) == 0x04);
static_assert(offsetof(DISPATCHER_HEADER, native) == 0x08);
static_assert(sizeof(DISPATCHER_HEADER) == 16);

// Of a record that the guest makes anew, in memory where another may have lain and left its mark.
// It gets an object of its own on first use.
inline DISPATCHER_HEADER NewHeader(uint8_t type, uint32_t signal_state) {
  DISPATCHER_HEADER header = {};
  header.type = type;
  header.signal_state = signal_state;
  return header;
}

using KEVENT = DISPATCHER_HEADER;

struct KSEMAPHORE {
  DISPATCHER_HEADER header;  // the signal state is the count
  be_u32 limit;
};
static_assert(sizeof(KSEMAPHORE) == 20);

struct KTIMER {
  DISPATCHER_HEADER header;
  be_u64 due_time;
  uint8_t unused_18[12];
  be_u32 period;
};
static_assert(offsetof(KTIMER, period) == 0x24);
static_assert(sizeof(KTIMER) == 40);

enum ProcessorMode : uint8_t { kKernelMode = 0, kUserMode = 1 };

// Stand in the routine fields of the APC records that the runtime allocates.
inline constexpr uint32_t kApcFreeAfterDelivery = 0xF00DFF00;  // as kernel routine
inline constexpr uint32_t kApcNoRundown = 0xF00DFF01;          // as rundown routine

// An asynchronous procedure call.
struct KAPC {
  uint8_t type;  // kType
  uint8_t unused_01;
  uint8_t processor_mode;
  uint8_t inserted;
  be_u32 thread;  // KTHREAD
  GuestListEntry link;
  be_u32 kernel_routine;
  be_u32 rundown_routine;
  be_u32 normal_routine;
  be_u32 normal_context;
  be_u32 system_argument1;
  be_u32 system_argument2;

  static constexpr uint8_t kType = 0x12;
};
static_assert(offsetof(KAPC, link) == 0x08);
static_assert(offsetof(KAPC, system_argument2) == 0x24);
static_assert(sizeof(KAPC) == 40);

// A deferred procedure call.
struct KDPC {
  be_u16 type;  // kType
  be_u16 unused_02;
  GuestListEntry link;  // in the kernel state's GuestLinkedList
  be_u32 routine;
  be_u32 context;
  be_u32 system_argument1;
  be_u32 system_argument2;

  static constexpr uint16_t kType = 19;
};
static_assert(offsetof(KDPC, link) == 0x04);
static_assert(sizeof(KDPC) == 28);

// One guest thread. It is the guest object of an XThread.
struct KTHREAD {
  DISPATCHER_HEADER header;  // signalled once the thread has ended
  GuestListEntry mutants;
  DISPATCHER_HEADER timer;  // of a KTIMER, whose wait list the next record is linked to
  uint8_t unused_028[0x18];
  GuestListEntry timer_wait_link;
  be_u32 timer_wait_thread;
  be_u32 timer_wait_object;
  uint8_t unused_050[4];
  uint8_t timer_wait_bytes[4];
  uint8_t unused_058[4];
  be_u32 stack_base;  // high end
  be_u32 stack_limit;
  be_u32 kernel_stack;
  be_u32 tls_slots;
  uint8_t unused_06c[4];
  uint8_t priority;
  uint8_t unused_071;
  uint8_t creation_process_type;
  uint8_t process_type;
  GuestListEntry apc_lists[2];  // by ProcessorMode
  be_u32 process;               // KPROCESS
  uint8_t unused_088[3];
  uint8_t apc_queueable;
  be_u32 apc_lock;
  uint8_t unused_090[0x0C];
  uint8_t bytes_09c[4];
  uint8_t unused_0a0[0x10];
  be_s32 kernel_apc_disable;  // 0 while kernel APCs are enabled, else negative
  uint8_t unused_0b4[7];
  uint8_t boost_disabled;
  uint8_t suspend_count;
  uint8_t unused_0bd;
  uint8_t terminated;
  uint8_t current_cpu;
  be_u32 processor_blocks[2];  // KPCR + 0x100
  uint8_t unused_0c8[8];
  be_u32 stack_allocation_base;
  uint8_t unused_0d4[0x3C];
  GuestListEntry process_link;
  uint8_t unused_118[0x18];
  be_u64 creation_time;  // guest system time
  uint8_t unused_138[8];
  be_u32 exit_status;
  GuestListEntry list_144;
  be_u32 thread_id;
  be_u32 start_address;
  GuestListEntry list_154;
  uint8_t unused_15c[4];
  be_u32 last_error;
  uint8_t unused_164[8];
  be_u32 creation_flags;
  uint8_t unused_170[0x0C];
  be_u32 word_17c;
  uint8_t unused_180[0x930];
};
static_assert(offsetof(KTHREAD, timer_wait_link) == 0x040);
static_assert(offsetof(KTHREAD, timer_wait_thread) == 0x048);
static_assert(offsetof(KTHREAD, timer_wait_object) == 0x04C);
static_assert(offsetof(KTHREAD, timer_wait_bytes) == 0x054);
static_assert(offsetof(KTHREAD, stack_base) == 0x05C);
static_assert(offsetof(KTHREAD, kernel_stack) == 0x064);
static_assert(offsetof(KTHREAD, tls_slots) == 0x068);
static_assert(offsetof(KTHREAD, priority) == 0x070);
static_assert(offsetof(KTHREAD, process_type) == 0x073);
static_assert(offsetof(KTHREAD, apc_lists) == 0x074);
static_assert(offsetof(KTHREAD, process) == 0x084);
static_assert(offsetof(KTHREAD, apc_queueable) == 0x08B);
static_assert(offsetof(KTHREAD, apc_lock) == 0x08C);
static_assert(offsetof(KTHREAD, bytes_09c) == 0x09C);
static_assert(offsetof(KTHREAD, kernel_apc_disable) == 0x0B0);
static_assert(offsetof(KTHREAD, boost_disabled) == 0x0BB);
static_assert(offsetof(KTHREAD, suspend_count) == 0x0BC);
static_assert(offsetof(KTHREAD, terminated) == 0x0BE);
static_assert(offsetof(KTHREAD, current_cpu) == 0x0BF);
static_assert(offsetof(KTHREAD, processor_blocks) == 0x0C0);
static_assert(offsetof(KTHREAD, stack_allocation_base) == 0x0D0);
static_assert(offsetof(KTHREAD, process_link) == 0x110);
static_assert(offsetof(KTHREAD, creation_time) == 0x130);
static_assert(offsetof(KTHREAD, exit_status) == 0x140);
static_assert(offsetof(KTHREAD, list_144) == 0x144);
static_assert(offsetof(KTHREAD, thread_id) == 0x14C);
static_assert(offsetof(KTHREAD, start_address) == 0x150);
static_assert(offsetof(KTHREAD, list_154) == 0x154);
static_assert(offsetof(KTHREAD, last_error) == 0x160);
static_assert(offsetof(KTHREAD, creation_flags) == 0x16C);
static_assert(offsetof(KTHREAD, word_17c) == 0x17C);
static_assert(sizeof(KTHREAD) == 2736);

// The interrupt request level of the kernel's own operations.
inline constexpr uint8_t kDispatchLevel = 2;

// A thread's processor control region; r13 holds its address for the thread's whole life.
struct KPCR {
  be_u32 tls_block;
  uint8_t unused_004[8];
  uint8_t process_type;  // counts while has_own_process_type is not 0
  uint8_t unused_00d[0x0B];
  uint8_t irql;
  uint8_t unused_019[0x17];
  be_u64 own_address;
  uint64_t host_context;  // the thread's PPCContext, in host byte order
  uint8_t unused_040[0x30];
  be_u32 stack_base;
  be_u32 stack_limit;
  uint8_t unused_078[0x88];
  be_u32 current_thread;  // KTHREAD
  uint8_t unused_104[8];
  uint8_t current_cpu;
  uint8_t unused_10d[0x43];
  be_u32 has_own_process_type;
  uint8_t unused_154[0x154];
  be_u32 processor_block;  // KPCR + 0x100
  uint8_t unused_2ac[0x2C];
};
static_assert(offsetof(KPCR, process_type) == 0x00C);
static_assert(offsetof(KPCR, irql) == 0x018);
static_assert(offsetof(KPCR, own_address) == 0x030);
static_assert(offsetof(KPCR, host_context) == 0x038);
static_assert(offsetof(KPCR, stack_base) == 0x070);
static_assert(offsetof(KPCR, current_thread) == 0x100);
static_assert(offsetof(KPCR, current_cpu) == 0x10C);
static_assert(offsetof(KPCR, has_own_process_type) == 0x150);
static_assert(offsetof(KPCR, processor_block) == 0x2A8);
static_assert(sizeof(KPCR) == 728);

enum ProcessType : uint8_t { kIdleProcess = 0, kTitleProcess = 1, kSystemProcess = 2 };

struct KPROCESS {
  static constexpr uint32_t kTlsSlots = 256;

  be_u32 thread_list_lock;  // guards the list and the count
  GuestListEntry threads;   // through KTHREAD::process_link
  be_u32 quantum;
  be_u32 unused_10;
  be_u32 thread_count;
  uint8_t bytes_18[4];
  be_u32 default_stack_size;
  be_u32 tls_raw_data;
  be_u32 tls_data_size;
  be_u32 tls_raw_data_size;
  be_u16 tls_slot_bytes;
  uint8_t unused_2e;
  uint8_t process_type;
  // Slot n: bit 31 - n % 32 of word n / 32, set while it is free.
  be_u32 tls_free_slots[kTlsSlots / 32];
  be_u32 unused_50;
  GuestListEntry list_54;
  be_u32 unused_5c;
};
static_assert(offsetof(KPROCESS, threads) == 0x04);
static_assert(offsetof(KPROCESS, thread_count) == 0x14);
static_assert(offsetof(KPROCESS, default_stack_size) == 0x1C);
static_assert(offsetof(KPROCESS, tls_slot_bytes) == 0x2C);
static_assert(offsetof(KPROCESS, process_type) == 0x2F);
static_assert(offsetof(KPROCESS, tls_free_slots) == 0x30);
static_assert(offsetof(KPROCESS, list_54) == 0x54);
static_assert(sizeof(KPROCESS) == 96);

struct ObjectTypeRecord {
  uint8_t unused_00[0x18];
  char tag[4];
};
static_assert(sizeof(ObjectTypeRecord) == 28);

// The kernel state's own block. The kernel library exports parts of it as variables.
struct GuestKernelBlock {
  ObjectTypeRecord thread_type;
  ObjectTypeRecord event_type;
  ObjectTypeRecord mutant_type;
  ObjectTypeRecord semaphore_type;
  ObjectTypeRecord timer_type;
  ObjectTypeRecord io_completion_type;
  ObjectTypeRecord io_device_type;
  ObjectTypeRecord io_file_type;
  ObjectTypeRecord directory_type;
  ObjectTypeRecord symbolic_link_type;
  DISPATCHER_HEADER event_118;
  KPROCESS idle_process;
  KPROCESS title_process;
  KPROCESS system_process;
  uint8_t unused_248[8];
  be_u32 tls_lock;  // guards the TLS bitmaps of all three processes
  DISPATCHER_HEADER usb_enumeration_done;
};
static_assert(offsetof(GuestKernelBlock, event_118) == 0x118);
static_assert(offsetof(GuestKernelBlock, idle_process) == 0x128);
static_assert(offsetof(GuestKernelBlock, title_process) == 0x188);
static_assert(offsetof(GuestKernelBlock, system_process) == 0x1E8);
static_assert(offsetof(GuestKernelBlock, tls_lock) == 0x250);
static_assert(offsetof(GuestKernelBlock, usb_enumeration_done) == 0x254);
static_assert(sizeof(GuestKernelBlock) == 612);

// An asynchronous request of the system library. The title polls `result`, so it is written last.
struct XOVERLAPPED {
  be_u32 result;
  be_u32 length;
  be_u32 thread;  // handle
  be_u32 event;   // handle, 0 for none
  be_u32 completion_routine;
  be_u32 unused_14;
  be_u32 extended_error;
};
static_assert(offsetof(XOVERLAPPED, extended_error) == 0x18);
static_assert(sizeof(XOVERLAPPED) == 28);

// What the guest holds as a module handle is the address of this record.
struct ModuleRecord {
  uint8_t unused_00[0x48];
  be_u32 handle;
  uint8_t unused_4c[0x18];
};
static_assert(offsetof(ModuleRecord, handle) == 0x48);
static_assert(sizeof(ModuleRecord) == 100);

// The guest object of an XEnumerator.
struct EnumeratorHeader {
  be_u32 app_id;
  be_u32 open_message;
  be_u32 close_message;
  be_u32 user_index;
  be_u32 items_per_call;
  be_u32 flags;
};
static_assert(sizeof(EnumeratorHeader) == 24);

struct FILE_DIRECTORY_INFORMATION {
  be_u32 next_entry_offset;
  be_u32 file_index;
  be_u64 creation_time;
  be_u64 last_access_time;
  be_u64 last_write_time;
  be_u64 change_time;
  be_u64 end_of_file;
  be_u64 allocation_size;
  be_u32 attributes;
  be_u32 name_length;
  char name[];  // not terminated
};
static_assert(offsetof(FILE_DIRECTORY_INFORMATION, name) == 64);

// Many readers or one writer.
struct ERWLOCK {
  be_s32 lock_count;  // holders and waiters, minus one
  be_u32 writers_waiting;
  be_u32 readers_waiting;
  be_u32 readers_in;
  KEVENT writer_event;
  KSEMAPHORE reader_semaphore;
  be_u32 spin_lock;
};
static_assert(offsetof(ERWLOCK, writer_event) == 0x10);
static_assert(offsetof(ERWLOCK, reader_semaphore) == 0x20);
static_assert(offsetof(ERWLOCK, spin_lock) == 0x34);
static_assert(sizeof(ERWLOCK) == 56);

// The head of a lock-free stack; compared and exchanged as one 8-byte unit.
struct alignas(8) SLIST_HEADER {
  be_u32 first;
  be_u16 depth;
  be_u16 sequence;
};
static_assert(sizeof(SLIST_HEADER) == 8);

}  // namespace zub
