// The sample's program: it prints, lets threads count together and wait for each other, reads a
// file of the game folder, keeps a save file, and plays for as many frames as the game folder says.

#include "functions.h"
#include "sample/data.h"

namespace zub::guest {
namespace {

constexpr uint32_t kWorkers = 4;

}  // namespace

// int main()
ZUB_GUEST_FUNCTION(zub_Main) {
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
  zub_CountRun(ctx, base);
  ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
  if (!ctx.cr[0].eq) {
    ctx.r4.u64 = ctx.r3.u64;
    ctx.r3.s64 = Immediate(sample::kProgressText);
    ctx.lr = 0x820C109C;
    __imp__DbgPrint(ctx, base);
  }

  ctx.lr = 0x820C10A0;
  zub_Play(ctx, base);
  ctx.r4.u64 = ctx.r3.u64;
  ctx.r3.s64 = Immediate(sample::kFramesText);
  ctx.lr = 0x820C10B0;
  __imp__DbgPrint(ctx, base);
  ctx.r3.s64 = Immediate(sample::kFinishedText);
  ctx.lr = 0x820C10BC;
  __imp__DbgPrint(ctx, base);
  ctx.r3.s64 = 0;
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

// unsigned CountRun(): the number in the save file, which it raises by one; 0 when it can't be
// kept.
ZUB_GUEST_FUNCTION(zub_CountRun) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C1308;
  zub_SaveRegisters31(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x80, ctx.r1.u32);
  ctx.r1.u32 -= 0x80;
  ctx.r31.s64 = 0;
  Store<uint32_t>(base, ctx.r1.u32 + 0x60, ctx.r31.u32);
  ctx.r5.s64 = 4;
  ctx.r4.s64 = ctx.r1.s64 + 0x60;
  ctx.r3.s64 = Immediate(sample::kProgressFile);
  ctx.lr = 0x820C1328;
  zub_ReadFile(ctx, base);
  ctx.r31.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0x60);
  ctx.r31.s64 += 1;
  Store<uint32_t>(base, ctx.r1.u32 + 0x60, ctx.r31.u32);
  ctx.r5.s64 = 4;
  ctx.r4.s64 = ctx.r1.s64 + 0x60;
  ctx.r3.s64 = Immediate(sample::kProgressFile);
  ctx.lr = 0x820C1348;
  zub_WriteFile(ctx, base);
  ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
  ctx.r3.s64 = 0;
  if (!ctx.cr[0].eq) ctx.r3.u64 = ctx.r31.u64;
  ctx.r1.u64 += 0x80;
  return zub_RestoreRegisters31(ctx, base);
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

// unsigned WriteFile(OBJECT_ATTRIBUTES* file, const void* buffer, unsigned size): the bytes
// written. They become the whole file.
ZUB_GUEST_FUNCTION(zub_WriteFile) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C1508;
  zub_SaveRegisters30(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x90, ctx.r1.u32);
  ctx.r1.u32 -= 0x90;
  ctx.r31.u64 = ctx.r4.u64;
  ctx.r30.u64 = ctx.r5.u64;
  ctx.r5.u64 = ctx.r3.u64;
  ctx.r11.s64 = 0x60;
  Store<uint32_t>(base, ctx.r1.u32 + 0x54, ctx.r11.u32);  // the ninth argument
  ctx.r3.s64 = ctx.r1.s64 + 0x60;
  ctx.r4.s64 = Immediate(0x40100000);  // to write, and to wait for it
  ctx.r6.s64 = ctx.r1.s64 + 0x68;
  ctx.r7.s64 = 0;
  ctx.r8.s64 = 0x80;  // an ordinary file
  ctx.r9.s64 = 0;
  ctx.r10.s64 = 5;  // empty it, or create it
  ctx.lr = 0x820C1544;
  __imp__NtCreateFile(ctx, base);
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
    ctx.lr = 0x820C1574;
    __imp__NtWriteFile(ctx, base);
    ctx.cr[0] = Compare(ctx, ctx.r3.s32, 0);
    ctx.r31.s64 = 0;
    if (!ctx.cr[0].lt) ctx.r31.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0x6C);
    ctx.r3.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0x60);
    ctx.lr = 0x820C1590;
    __imp__NtClose(ctx, base);
    ctx.r3.u64 = ctx.r31.u64;
  }
  ctx.r1.u64 += 0x90;
  return zub_RestoreRegisters30(ctx, base);
}

// unsigned Play(): lets the frames pass, and counts them. It asks for the function that waits by
// its name, as games do that want to run without it too.
ZUB_GUEST_FUNCTION(zub_Play) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C1608;
  zub_SaveRegisters29(ctx, base);
  Store<uint32_t>(base, ctx.r1.u32 - 0x80, ctx.r1.u32);
  ctx.r1.u32 -= 0x80;
  ctx.r31.s64 = 0;
  Store<uint32_t>(base, ctx.r1.u32 + 0x60, ctx.r31.u32);
  ctx.r5.s64 = 4;
  ctx.r4.s64 = ctx.r1.s64 + 0x60;
  ctx.r3.s64 = Immediate(sample::kFramesFile);
  ctx.lr = 0x820C1628;
  zub_ReadFile(ctx, base);
  ctx.r31.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0x60);
  ctx.r3.s64 = Immediate(sample::kKernelName);
  ctx.r4.s64 = ctx.r1.s64 + 0x60;
  ctx.lr = 0x820C163C;
  __imp__XexGetModuleHandle(ctx, base);
  ctx.r3.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0x60);
  ctx.r4.s64 = Immediate(sample::kDelayName);
  ctx.r5.s64 = ctx.r1.s64 + 0x60;
  ctx.lr = 0x820C1650;
  __imp__XexGetProcedureAddress(ctx, base);
  ctx.r30.u64 = Load<uint32_t>(base, ctx.r1.u32 + 0x60);
  ctx.r29.s64 = 0;
  ctx.cr[0] = Compare(ctx, ctx.r30.s32, 0);
  if (!ctx.cr[0].eq) {
    for (;;) {
      ctx.cr[6] = Compare(ctx, ctx.r29.u32, ctx.r31.u32);
      if (!ctx.cr[6].lt) break;
      ctx.r5.s64 = Immediate(sample::kFrameTime);
      ctx.r4.s64 = 0;
      ctx.r3.s64 = 1;
      ctx.ctr.u64 = ctx.r30.u64;
      ctx.lr = 0x820C1680;
      IndirectTarget(kImage, ctx, base)(ctx, base);
      ctx.r29.s64 += 1;
    }
  }
  ctx.r3.u64 = ctx.r29.u64;
  ctx.r1.u64 += 0x80;
  return zub_RestoreRegisters29(ctx, base);
}

}  // namespace zub::guest
