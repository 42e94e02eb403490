// Waits for every kind of kernel object. Two threads share their handles: event, semaphore, timer,
// mutant, and the second thread itself.

#include "contract/functions.h"
#include "sample/data.h"

namespace zub::guest {
namespace {

constexpr uint32_t kObjects = 5;

}  // namespace

// unsigned WaitForObjects(): how many of them it has waited for.
ZUB_GUEST_FUNCTION(zub_WaitForObjects) {
  // The save routine stores r12 as the return address, so r12 must take lr before the next line
  // overwrites it.
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C1708;
  zub_SaveRegisters29(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x80, ctx.r1.u32);
  ctx.r1.u32 -= 0x80;
  ctx.r31.s64 = Immediate(sample::kObjectHandles);
  // The four handles below are stored before the thread exists, because it starts with this array
  // as its argument and may run at once.
  ctx.r3.u64 = ctx.r31.u64;
  ctx.r4.s64 = 0;
  ctx.r5.s64 = 1;  // lets one waiter through
  ctx.r6.s64 = 0;
  ctx.lr = 0x820C172C;
  __imp__NtCreateEvent(ctx, base);
  ctx.r3.s64 = ctx.r31.s64 + 4;
  ctx.r4.s64 = 0;
  // Starts at 0 with a limit of 1, so the wait on it can only end after the other thread's
  // release.
  ctx.r5.s64 = 0;
  ctx.r6.s64 = 1;
  ctx.lr = 0x820C1740;
  __imp__NtCreateSemaphore(ctx, base);
  ctx.r3.s64 = ctx.r31.s64 + 8;
  ctx.r4.s64 = 0;
  ctx.r5.s64 = 1;
  ctx.lr = 0x820C1750;
  __imp__NtCreateTimer(ctx, base);
  ctx.r3.s64 = ctx.r31.s64 + 12;
  ctx.r4.s64 = 0;
  // Nobody owns it at first, which lets the second thread take it.
  ctx.r5.s64 = 0;
  ctx.lr = 0x820C1760;
  __imp__NtCreateMutant(ctx, base);
  ctx.r3.s64 = ctx.r31.s64 + 16;
  ctx.r4.s64 = 0;
  ctx.r5.s64 = 0;
  ctx.r6.s64 = 0;
  ctx.r7.s64 = Immediate(0x820C1800);  // zub_SignalObjects
  ctx.r8.u64 = ctx.r31.u64;
  ctx.r9.s64 = 0;
  ctx.lr = 0x820C1784;
  __imp__ExCreateThread(ctx, base);

  // Waits in array order and without a time limit. The event comes first and is set only once the
  // second thread holds the mutant, so this thread cannot reach the mutant too early.
  ctx.r30.s64 = kObjects;
  ctx.r29.s64 = 0;
  do {
    ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32);
    ctx.r4.s64 = 1;
    ctx.r5.s64 = 0;
    ctx.r6.s64 = 0;
    ctx.lr = 0x820C17A0;
    __imp__NtWaitForSingleObjectEx(ctx, base);
    ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
    // Only status 0 counts, so a wait that fails or finds an abandoned mutant is left out of the
    // result.
    if (ctx.cr[0].eq) ctx.r29.s64 += 1;
    ctx.r31.s64 += 4;
    ctx.r30.s64 -= 1;
    ctx.cr[0] = Compare(ctx, ctx.r30.s32, 0);
  } while (!ctx.cr[0].eq);

  // The loop has moved r31 five handles on, to +20, so -8 gives +12: the mutant, which this thread
  // has owned since its fourth wait.
  ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32 - 8);
  ctx.lr = 0x820C17C4;
  __imp__NtReleaseMutant(ctx, base);
  ctx.r30.s64 = kObjects;
  do {
    // Steps back before it loads, so the thread's handle at +16 is closed first and the event's at
    // +0 last.
    ctx.r31.s64 -= 4;
    ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32);
    ctx.lr = 0x820C17D4;
    __imp__NtClose(ctx, base);
    ctx.r30.s64 -= 1;
    ctx.cr[0] = Compare(ctx, ctx.r30.s32, 0);
  } while (!ctx.cr[0].eq);
  ctx.r3.u64 = ctx.r29.u64;
  // The frame must be gone before the restore, whose offsets count from the caller's stack
  // pointer.
  ctx.r1.u64 += 0x80;
  return zub_RestoreRegisters29(ctx, base);
}

// void SignalObjects(HANDLE objects[5]): lets the other thread pass one after the other. The mutant
// is its own before the other one can ask for it.
ZUB_GUEST_FUNCTION(zub_SignalObjects) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C1808;
  zub_SaveRegisters31(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x70, ctx.r1.u32);
  ctx.r1.u32 -= 0x70;
  ctx.r31.u64 = ctx.r3.u64;
  ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32 + 12);
  ctx.r4.s64 = 1;
  ctx.r5.s64 = 0;
  ctx.r6.s64 = 0;
  ctx.lr = 0x820C1828;
  __imp__NtWaitForSingleObjectEx(ctx, base);
  ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32);
  ctx.r4.s64 = 0;
  ctx.lr = 0x820C1834;
  __imp__NtSetEvent(ctx, base);
  ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32 + 4);
  ctx.r4.s64 = 1;
  ctx.r5.s64 = 0;
  ctx.lr = 0x820C1844;
  __imp__NtReleaseSemaphore(ctx, base);
  ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32 + 8);
  ctx.r4.s64 = Immediate(sample::kPause);
  ctx.r5.s64 = 0;
  ctx.r6.s64 = 1;
  ctx.r7.s64 = 0;
  ctx.r8.s64 = 0;
  ctx.r9.s64 = 0;
  ctx.r10.s64 = 0;
  ctx.lr = 0x820C186C;
  __imp__NtSetTimerEx(ctx, base);
  // The mutant stays held during this delay, which uses the same value as the timer.
  ctx.r3.s64 = 1;
  ctx.r4.s64 = 0;
  ctx.r5.s64 = Immediate(sample::kPause);
  ctx.lr = 0x820C1880;
  __imp__KeDelayExecutionThread(ctx, base);
  // Must come before the thread ends: a mutant whose owner has exited gives its waiter a status
  // other than 0, and the count would fall short.
  ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32 + 12);
  ctx.lr = 0x820C1888;
  __imp__NtReleaseMutant(ctx, base);
  // Returning ends the thread, and that satisfies the fifth wait, the one on its own handle.
  ctx.r3.s64 = 0;
  ctx.r1.u64 += 0x70;
  return zub_RestoreRegisters31(ctx, base);
}

}  // namespace zub::guest
