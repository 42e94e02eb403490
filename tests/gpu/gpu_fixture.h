/*
 * Provides two fixtures for tests of the GPU code. One has just guest memory and a register file,
 * which the setters fill and the code under test reads directly. The other runs a guest kernel and
 * a graphics system whose worker takes packets from a ring in guest memory. There, Submit writes
 * packets and then moves the write pointer, and Finish waits for the worker to catch up, after
 * which results can be checked.
 */
#pragma once

#include <gmock/gmock.h>

#include "captured_log.h"
#include "eventually.h"
#include "guest_kernel.h"
#include "microcode_assembler/microcode_assembler.h"
#include "test_gpu.h"
#include "zub/core/text_buffer.h"

namespace zub::graphics {

using test::Eventually;
using test::Operation;
using test::Packets;
using test::SetRegisters;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::IsEmpty;

// Guest memory and registers, without threads.
class GpuStateTest : public testing::Test {
 protected:
  GpuStateTest() { EXPECT_TRUE(memory.Initialize()); }

  template <class Fields>
  void Set(Fields fields, uint32_t index = Fields::kIndex) {
    // The cast compiles only for types of 32 bits. A float has no kIndex, so it needs the index
    // given.
    regs.Set(index, std::bit_cast<uint32_t>(fields));
  }
  void SetWords(uint32_t first, const Packets& words) {
    for (const uint32_t word : words) regs.Set(first++, word);
  }
  void SetFloats(uint32_t first, const std::vector<float>& values) {
    for (const float value : values) Set(value, first++);
  }
  // The screen scissor is opened wide so that the window scissor is the one that bounds a draw.
  void SetScissor(uint32_t right, uint32_t bottom) {
    Set(reg::WindowScissorBottomRight{.x = right, .y = bottom});
    Set(reg::ScreenScissor{.x = 0x3FFF, .y = 0x3FFF}, reg::PA_SC_SCREEN_SCISSOR_BR);
  }

  // Floats in guest memory, as vertex fetch constant 0.
  void SetVertices(const std::vector<float>& values) {
    constexpr uint32_t kAddress = 0x8000;
    const auto count = static_cast<uint32_t>(values.size());
    test::PutWords(memory, kAddress, {reinterpret_cast<const uint32_t*>(values.data()), count});
    // The size is in words, above two low bits: five floats give 5 << 2 | 2 = 22. Shaders in these
    // tests read this constant as vf95.
    SetWords(reg::SHADER_CONSTANT_FETCH_00_0, {kAddress | 3, count << 2 | 2});
  }

  static std::unique_ptr<Shader> Analyze(xenos::ShaderType type, const std::string& text) {
    const std::vector<uint32_t> words = microcode::Assemble(text);
    auto shader = std::make_unique<Shader>(type, 0, words.data(), words.size(), false);
    TextBuffer disassembly;
    shader->AnalyzeUcode(disassembly);
    return shader;
  }

  test::CapturedLog log;
  memory::Memory memory;
  RegisterFile regs;
};

// A running GPU with a ring, driven as a guest drives it.
class RunningGpuTest : public testing::Test {
 protected:
  static constexpr uint32_t kRing = 0x100000;
  static constexpr uint32_t kRingWords = 256;
  static constexpr uint32_t kReadPointer = 0x110000;
  static constexpr uint32_t kData = 0x120000;
  static constexpr uint32_t kBuffer = 0x130000;

  void SetUp() override {
    ASSERT_EQ(gpu.SetupGuestGpu(&kernel.dispatcher, kernel.kernel_state.get()), X_STATUS_SUCCESS);
    // This has to agree with kRingWords: 2^7 units of 8 bytes are 1024 bytes, or 256 words.
    gpu.ConfigureRingBuffer(kRing, 7);
    gpu.ConfigureReadPointerWriteBack(kReadPointer, 6);
    // Drops what starting up has logged, so that a test sees its own messages.
    Messages();
  }
  void TearDown() override { gpu.Shutdown(); }

  // The write pointer moves once, after the last word, so the worker does not see half a packet.
  // Keep one call below kRingWords: a full round would bring write_index back to where it was,
  // which looks like an empty ring.
  void Submit(const Packets& packets) {
    for (const uint32_t word : packets) {
      test::PutWords(kernel.memory, kRing + 4 * write_index, {&word, 1});
      write_index = (write_index + 1) % kRingWords;
    }
    gpu.WriteRegister(kGpuRegisterWindowBase + 4 * reg::CP_RB_WPTR, write_index);
  }
  bool IsIdle() { return Word(kReadPointer) == write_index; }
  void Finish() {
    ASSERT_TRUE(Eventually([this] { return IsIdle(); }));
    // The read pointer may be written back before the worker is done with its pass. An empty job
    // that is waited for closes that gap.
    processor().CallOnWorker([] {});
  }
  void Execute(const Packets& packets) {
    Submit(packets);
    Finish();
  }

  // A packet that runs these from `address`.
  Packets Indirect(uint32_t address, const Packets& packets) {
    test::PutWords(kernel.memory, address, packets);
    return Operation(pm4::PM4_INDIRECT_BUFFER, {address, static_cast<uint32_t>(packets.size())});
  }

  // The worker may write the word at the same time, hence the atomic access. The value is still in
  // the guest's byte order.
  std::atomic_ref<uint32_t> RawWord(uint32_t address) {
    return std::atomic_ref(
        *reinterpret_cast<uint32_t*>(kernel.memory.HostAddressOfPhysical(address)));
  }
  uint32_t Word(uint32_t address) { return ByteSwap(RawWord(address).load()); }
  uint32_t Register(uint32_t index) { return processor().GetRegisterValue(index); }
  test::NotingCommandProcessor& processor() { return gpu.processor(); }

  // Without those of threads that start.
  std::vector<std::string> Messages() {
    std::vector<std::string> messages = log.Take();
    std::erase_if(messages, [](const std::string& text) { return text.starts_with("XThread"); });
    return messages;
  }

  test::CapturedLog log;
  test::GuestKernel kernel;
  test::NotingGraphicsSystem gpu;
  uint32_t write_index = 0;
};

}  // namespace zub::graphics
