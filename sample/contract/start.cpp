// What runs before the game's main: it prints, lets threads count together and wait for each other,
// and reads a file of the game folder.

#include "contract/functions.h"
#include "sample/data.h"

namespace zub::guest {
namespace {

constexpr uint32_t kWorkers = 4;

}  // namespace

// int Start(): the image's entry point.
ZUB_GUEST_FUNCTION(zub_Start) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C1008;
  zub_SaveRegisters31(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x70, ctx.r1.u32);
  ctx.r1.u32 -= 0x70;
  ctx.r11.s64 = Immediate(sample::kLoadedImageNameImport);
  ctx.r4.u64 = Load<uint32_t>(base, ctx.r11.u32);
  ctx.r3.s64 = Immediate(sample::kStartedText);
  ctx.lr = 0x820C1020;
  __imp__DbgPrint(ctx, base);

  ctx.lr = 0x820C1024;
  zub_RunWorkers(ctx, base);
  ctx.r5.u64 = ctx.r3.u64;
  ctx.r4.s64 = kWorkers;
  ctx.r3.s64 = Immediate(sample::kWorkersText);
  ctx.lr = 0x820C1038;
  __imp__DbgPrint(ctx, base);

  ctx.lr = 0x820C103C;
  zub_WaitForObjects(ctx, base);
  ctx.r4.u64 = ctx.r3.u64;
  ctx.r3.s64 = Immediate(sample::kObjectsText);
  ctx.lr = 0x820C104C;
  __imp__DbgPrint(ctx, base);

  // The buffer is longer than the file, and zero behind it.
  ctx.r31.s64 = Immediate(sample::kFileBuffer);
  ctx.r5.s64 = sample::kFileBufferSize - 1;
  ctx.r4.u64 = ctx.r31.u64;
  ctx.r3.s64 = Immediate(sample::kGreetingFile);
  ctx.lr = 0x820C1068;
  zub_ReadFile(ctx, base);
  ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
  if (!ctx.cr[0].eq) {
    ctx.r4.u64 = ctx.r31.u64;
    ctx.r3.s64 = Immediate(sample::kGreetingText);
    ctx.lr = 0x820C1080;
    __imp__DbgPrint(ctx, base);
  }

  ctx.lr = 0x820C1084;
  zub_main(ctx, base);
  ctx.r1.u64 += 0x70;
  return zub_RestoreRegisters31(ctx, base);
}

// unsigned RunWorkers(): starts the threads, waits for all of them and gives their count.
ZUB_GUEST_FUNCTION(zub_RunWorkers) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C1108;
  zub_SaveRegisters30(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x90, ctx.r1.u32);
  ctx.r1.u32 -= 0x90;
  ctx.r3.s64 = Immediate(sample::kWorkerRecord);
  ctx.lr = 0x820C111C;
  __imp__RtlInitializeCriticalSection(ctx, base);

  // Their handles stand in the frame, from 0x60 on.
  ctx.r30.s64 = 0;
  ctx.r31.s64 = ctx.r1.s64 + 0x60;
  do {
    ctx.r3.u64 = ctx.r31.u64;
    ctx.r4.s64 = 0;
    ctx.r5.s64 = 0;
    ctx.r6.s64 = 0;
    ctx.r7.s64 = Immediate(0x820C1200);  // zub_Worker
    ctx.r8.s64 = Immediate(sample::kWorkerRecord);
    ctx.r9.s64 = 0;
    ctx.lr = 0x820C1150;
    __imp__ExCreateThread(ctx, base);
    ctx.r31.s64 += 4;
    ctx.r30.s64 += 1;
    ctx.cr[6] = Compare(ctx, ctx.r30.u32, kWorkers);
  } while (ctx.cr[6].lt);

  ctx.r3.s64 = kWorkers;
  ctx.r4.s64 = ctx.r1.s64 + 0x60;
  ctx.r5.s64 = 0;  // all of them
  ctx.r6.s64 = 1;
  ctx.r7.s64 = 0;
  ctx.r8.s64 = 0;
  ctx.lr = 0x820C1180;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);

  do {
    ctx.r31.s64 -= 4;
    ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32);
    ctx.lr = 0x820C1190;
    __imp__NtClose(ctx, base);
    ctx.r30.s64 -= 1;
    ctx.cr[0] = Compare(ctx, ctx.r30.s32, 0);
  } while (!ctx.cr[0].eq);
  ctx.r11.s64 = Immediate(sample::kWorkerCount);
  ctx.r3.u64 = Load<uint32_t>(base, ctx.r11.u32);
  ctx.r1.u64 += 0x90;
  return zub_RestoreRegisters30(ctx, base);
}

// void Worker(WorkerRecord* record): counts to a thousand, together with the others.
ZUB_GUEST_FUNCTION(zub_Worker) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C1208;
  zub_SaveRegisters30(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x70, ctx.r1.u32);
  ctx.r1.u32 -= 0x70;
  ctx.r31.u64 = ctx.r3.u64;
  ctx.r30.s64 = 1000;
  do {
    ctx.r3.u64 = ctx.r31.u64;
    ctx.lr = 0x820C1220;
    __imp__RtlEnterCriticalSection(ctx, base);
    ctx.r11.u64 = Load<uint32_t>(base, ctx.r31.u32 + 0x20);
    ctx.r11.s64 += 1;
    Store<uint32_t>(base, ctx.r31.u32 + 0x20, ctx.r11.u32);
    ctx.r3.u64 = ctx.r31.u64;
    ctx.lr = 0x820C1238;
    __imp__RtlLeaveCriticalSection(ctx, base);
    ctx.r30.s64 -= 1;
    ctx.cr[0] = Compare(ctx, ctx.r30.s32, 0);
  } while (!ctx.cr[0].eq);
  ctx.r3.s64 = 0;
  ctx.r1.u64 += 0x70;
  return zub_RestoreRegisters30(ctx, base);
}

// unsigned ReadFile(OBJECT_ATTRIBUTES* file, void* buffer, unsigned size): the bytes read.
//
// The frame holds the handle at 0x60 and the status block at 0x68.
ZUB_GUEST_FUNCTION(zub_ReadFile) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C1408;
  zub_SaveRegisters30(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x90, ctx.r1.u32);
  ctx.r1.u32 -= 0x90;
  ctx.r31.u64 = ctx.r4.u64;
  ctx.r30.u64 = ctx.r5.u64;
  ctx.r5.u64 = ctx.r3.u64;
  ctx.r3.s64 = ctx.r1.s64 + 0x60;
  ctx.r4.s64 = Immediate(0x80100000);  // to read, and to wait for it
  ctx.r6.s64 = ctx.r1.s64 + 0x68;
  ctx.r7.s64 = 0x60;  // a file, no folder; every call returns when it is done
  ctx.lr = 0x820C1434;
  __imp__NtOpenFile(ctx, base);
  ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
  ctx.r3.s64 = 0;
  if (!ctx.cr[0].lt) {
    ctx.r3.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0x60);
    ctx.r4.s64 = 0;
    ctx.r5.s64 = 0;
    ctx.r6.s64 = 0;
    ctx.r7.s64 = ctx.r1.s64 + 0x68;
    ctx.r8.u64 = ctx.r31.u64;
    ctx.r9.u64 = ctx.r30.u64;
    ctx.r10.s64 = 0;
    ctx.lr = 0x820C1464;
    __imp__NtReadFile(ctx, base);
    ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
    ctx.r31.s64 = 0;
    if (!ctx.cr[0].lt) ctx.r31.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0x6C);
    ctx.r3.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0x60);
    ctx.lr = 0x820C1480;
    __imp__NtClose(ctx, base);
    ctx.r3.u64 = ctx.r31.u64;
  }
  ctx.r1.u64 += 0x90;
  return zub_RestoreRegisters30(ctx, base);
}

}  // namespace zub::guest
