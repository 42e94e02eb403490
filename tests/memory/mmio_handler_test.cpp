/*
 * Checks device registers mapped into guest memory, from the decoding of a move instruction to the
 * device callback. Calls can go straight to the handler with TryLoad and TryStore, while ordinary
 * loads and stores fault and are passed on from there. Values reach the device in guest order, so
 * what the host stores as 0x44332211 arrives as 0x11223344. The handler is found through Instance
 * and comes with the fixture's memory.
 */
#include "zub/memory/mmio_handler.h"

#include <vector>

#include "guest_memory_fixture.h"
#include "platform/guest_code.h"
#include "platform/synchronization.h"
#include "platform/threads.h"
#include "zub/core/endian.h"

namespace {

using zub::runtime::DecodedMov;
using zub::runtime::DecodeMovInstruction;

TEST(DecodeMovInstruction, KnowsPlainMovesOfAWord) {
  struct Case {
    std::vector<uint8_t> bytes;
    bool is_load;
    bool byte_swap;
    uint32_t value_register;
  };
  // The prefix 0x44 adds 8 to the register field: 0x41 holds register 0 and gives 8, 0x3C holds 7
  // and gives 15.
  const Case cases[] = {
      {{0x8B, 0x41, 0x10}, true, false, 0},                           // mov eax, [rcx+0x10]
      {{0x44, 0x8B, 0x41, 0x10}, true, false, 8},                     // mov r8d, [rcx+0x10]
      {{0x89, 0x02}, false, false, 0},                                // mov [rdx], eax
      {{0x89, 0x94, 0x08, 0, 0, 0, 1}, false, false, 2},              // mov [rax+rcx+disp], edx
      {{0x41, 0x8B, 0x44, 0x0D, 0x00}, true, false, 0},               // mov eax, [r13+rcx]
      {{0x8B, 0x1C, 0x25, 0, 0, 0, 1}, true, false, 3},               // mov ebx, [disp]
      {{0x44, 0x0F, 0x38, 0xF0, 0x3C, 0x0A}, true, true, 15},         // movbe r15d, [rdx+rcx]
      {{0x0F, 0x38, 0xF1, 0x02}, false, true, 0},                     // movbe [rdx], eax
      {{0xC7, 0x42, 0x08, 0x44, 0x33, 0x22, 0x11}, false, false, 0},  // mov [rdx+8], imm
  };
  for (const Case& expected : cases) {
    SCOPED_TRACE(testing::PrintToString(expected.bytes));
    DecodedMov mov;
    ASSERT_TRUE(DecodeMovInstruction(expected.bytes.data(), &mov));
    // The length takes in prefixes, displacement and immediate.
    EXPECT_EQ(mov.length, expected.bytes.size());
    EXPECT_EQ(mov.is_load, expected.is_load);
    EXPECT_EQ(mov.byte_swap, expected.byte_swap);
    EXPECT_EQ(mov.value_register, expected.value_register);
    EXPECT_EQ(mov.is_constant, expected.bytes[0] == 0xC7);
    // The immediate bytes 44 33 22 11 are little-endian and read as 0x11223344; moves without one
    // must report 0.
    EXPECT_EQ(mov.constant, mov.is_constant ? 0x11223344u : 0u);
  }

  // Padded to eight bytes, so that a decoder that looks further ahead stays inside the array.
  const std::vector<uint8_t> refused[] = {
      {0x66, 0x8B, 0x01, 0, 0, 0, 0, 0},  // 16 bits
      {0x0F, 0xB6, 0x01, 0, 0, 0, 0, 0},  // movzx
      {0x8B, 0x05, 0, 0, 0, 0, 0, 0},     // relative to the instruction
  };
  for (const std::vector<uint8_t>& bytes : refused) {
    DecodedMov mov;
    EXPECT_FALSE(DecodeMovInstruction(bytes.data(), &mov)) << testing::PrintToString(bytes);
  }
}

// A device whose registers remember the last access.
struct Device {
  static uint32_t Read(void*, void* context, uint32_t address) {
    static_cast<Device*>(context)->address = address;
    return static_cast<Device*>(context)->value;
  }
  static void Write(void*, void* context, uint32_t address, uint32_t value) {
    *static_cast<Device*>(context) = {address, value};
  }

  uint32_t address = 0;
  uint32_t value = 0;
};

struct MmioTest : GuestMemoryTest {
  // An address belongs to the range when its upper 16 bits match: 0x7FC8FFFC does for 0x7FC80000,
  // but 0x7FC90000 does not.
  void Map(uint32_t address, Device* device) {
    ASSERT_TRUE(memory.AddVirtualMappedRange(address, 0xFFFF0000, 0xFFFF, device, Device::Read,
                                             Device::Write));
  }
};

TEST_F(MmioTest, TheFirstMatchingRangeServesCalls) {
  Device gpu, shadowed, audio;
  Map(0x7FC80000, &gpu);
  // Covers exactly the same addresses as the range before it, so it must never be asked.
  Map(0x7FC80000, &shadowed);
  Map(0x7FEA0000, &audio);
  auto* const handler = zub::runtime::MMIOHandler::Instance();
  EXPECT_TRUE(handler->TryStore(0x7FC8FFFC, 5));
  EXPECT_TRUE(handler->TryStore(0x7FEA0000, 6));
  uint32_t value = 0;
  EXPECT_TRUE(handler->TryLoad(0x7FC80004, &value));
  // The device keeps one value whatever the address, so the 5 stored at 0x7FC8FFFC is returned for
  // 0x7FC80004.
  EXPECT_EQ(value, 5u);
  EXPECT_EQ(gpu.address, 0x7FC80004u);
  EXPECT_EQ(audio.value, 6u);
  EXPECT_EQ(shadowed.address, 0u);
  EXPECT_FALSE(handler->TryLoad(0x7FC90000, &value));
  EXPECT_FALSE(handler->TryStore(0x7FC90000, 1));
  // A load that no range serves leaves the caller's value alone.
  EXPECT_EQ(value, 5u);
  EXPECT_EQ(memory.LookupVirtualMappedRange(0x7FC8FFFC)->context, &gpu);
}

// The value that reaches the device does not depend on how the compiler moved it.
TEST_F(MmioTest, AccessesToMemoryReachTheDevice) {
  Device device;
  Map(0x7FC80000, &device);
  auto* const word = memory.TranslateVirtual<volatile uint32_t>(0x7FC83214);

  asm volatile("movl %0, (%1)" : : "r"(0x44332211), "r"(word) : "memory");
  EXPECT_EQ(device.address, 0x7FC83214u);
  EXPECT_EQ(device.value, 0x11223344u);
  // Cleared so that the next check cannot pass on the value of the previous store.
  device = {};
  asm volatile("movl $0x44332211, (%0)" : : "r"(word) : "memory");
  EXPECT_EQ(device.value, 0x11223344u);

  // Starts with all bits set, because a 32-bit load on x86-64 clears the upper half of the
  // register and the emulated one has to do the same.
  uint64_t loaded = ~uint64_t{0};
  asm volatile("movl (%1), %k0" : "+r"(loaded) : "r"(word) : "memory");
  EXPECT_EQ(loaded, 0x44332211u);
  // Here the compiler is free to choose the instruction, perhaps one that loads and swaps at once.
  EXPECT_EQ(zub::ByteSwap(uint32_t{*word}), 0x11223344u);
}

// Titles poll registers in loops, and every poll goes through the fault handler.
TEST_F(MmioTest, AGuestThatPollsADeviceCanBeStopped) {
  static Device device;
  static volatile uint32_t* word;
  static volatile uint64_t polls = 0;
  Map(0x7FC80000, &device);
  word = memory.TranslateVirtual<volatile uint32_t>(0x7FC80000);
  const auto poll = [](LPVOID) -> DWORD {
    const bool finished = platform::RunGuestCode([] {
      // The device holds 0, so each round adds exactly one, and the sum keeps the load in use.
      for (;;) polls = polls + 1 + *word;
    });
    return finished;
  };
  const HANDLE thread = CreateThread(nullptr, 0, poll, nullptr, 0, nullptr);
  // Repeated because the thread may be stopped at different points, inside the fault handler as
  // well as in the loop.
  for (int i = 0; i < 50; ++i) {
    SleepEx(1, FALSE);
    // The result is the previous suspend count: 0 for a running thread, and 1 when it is resumed
    // below.
    ASSERT_EQ(SuspendThread(thread), 0u);
    const uint64_t before = polls;
    SleepEx(1, FALSE);
    // A suspended thread must not advance; the pause before this gives it time to show that it
    // does.
    ASSERT_EQ(polls, before);
    ASSERT_EQ(ResumeThread(thread), 1u);
  }
  EXPECT_GT(polls, 0u);
  // The loop never ends by itself, and the thread has to be gone before the fixture destroys the
  // memory it reads.
  TerminateThread(thread, 9);
  EXPECT_EQ(WaitForSingleObject(thread, 10000), WAIT_OBJECT_0);
  CloseHandle(thread);
}

TEST_F(MmioTest, AProcessHasOneHandler) {
  // The fixture's memory already has its handler in place, so a second one is refused and the
  // first stays.
  EXPECT_EQ(zub::runtime::MMIOHandler::Install(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                                               nullptr),
            nullptr);
  EXPECT_NE(zub::runtime::MMIOHandler::Instance(), nullptr);
}

}  // namespace
