/*
 * Runs hand-built PM4 packets through the command processor and checks what they leave in
 * registers, guest memory, the log and the records of the test's back end. Execute serves where a
 * test looks at the finished result, Submit where it has to look while the ring may still be busy.
 * Registers, memory and bins carry over from one Execute to the next within a test, so several
 * tables are sequences whose order matters.
 */
#include "gpu_fixture.h"
#include "set_flag.h"

namespace zub::graphics {
namespace {

using namespace pm4;

class PacketTest : public RunningGpuTest {
 protected:
  static constexpr uint32_t kA = reg::RB_COLOR_MASK;
  static constexpr uint32_t kB = reg::RB_BLEND_RED;  // the next one
  static constexpr uint32_t kBigEndian = 2;
  static constexpr uint32_t kLastWord = 0x1FFFFFFC;
  static constexpr uint32_t kAutoTriangle = 3 << 16 | 0x84;
};

TEST_F(PacketTest, WriteRegisters) {
  test::PutWords(kernel.memory, kData, Packets{7, 8});
  // Run in order, as later cases build on earlier ones. The type 1 packet leaves 5 in 0x578 and 6
  // in 0x579. The first read-modify-write then gives (6 & 0xC) | 0x10 = 0x14, the next takes its
  // mask from 0x578, 0x14 & 5 = 4, and the last ORs 0x578 into 0. Constant type 5 writes nothing,
  // so kA keeps 15.
  const struct {
    Packets packets;
    uint32_t index;
    uint32_t value;
  } kCases[] = {
      {SetRegisters(kA, {1, 2}), kB, 2},
      {SetRegisters(0x8000 | kA, {3, 4}), kA, 4},
      {{0x80000000, 0}, kB, 2},
      {{0x40000000 | 0x579 << 11 | 0x578, 5, 6}, reg::SCRATCH_REG1, 6},
      {Operation(PM4_SET_CONSTANT, {0x00000008, 10, 11}), 0x4009, 11},
      {Operation(PM4_SET_CONSTANT, {0x00010006, 12}), 0x4806, 12},
      {Operation(PM4_SET_CONSTANT, {0x00020001, 13}), 0x4901, 13},
      {Operation(PM4_SET_CONSTANT, {0x00030001, 14}), 0x4909, 14},
      {Operation(PM4_SET_CONSTANT, {0x00040104, 15}), kA, 15},
      {Operation(PM4_SET_CONSTANT, {0x00050104, 16}), kA, 15},
      {Operation(PM4_SET_CONSTANT2, {kA, 17}), kA, 17},
      {Operation(PM4_SET_SHADER_CONSTANTS, {0x4400, 18}), 0x4400, 18},
      {Operation(PM4_LOAD_ALU_CONSTANT, {0xE0000000 | kData, 0x10, 2}), 0x4011, 8},
      {Operation(PM4_REG_RMW, {0x579, 0xC, 0x10}), reg::SCRATCH_REG1, 0x14},
      {Operation(PM4_REG_RMW, {0x80000579, 0x578, 0}), reg::SCRATCH_REG1, 4},
      {Operation(PM4_REG_RMW, {0x40000579, 0, 0x578}), reg::SCRATCH_REG1, 5},
      {Operation(PM4_EVENT_WRITE, {0xFF, 0}), reg::VGT_EVENT_INITIATOR, 0x3F},
      {Operation(PM4_INVALIDATE_STATE, {0, 0xC0004D00}) + SetRegisters(kA, {19}), kA, 19},
  };
  for (const auto& [packets, index, value] : kCases) {
    Execute(packets);
    EXPECT_EQ(Register(index), value) << std::hex << packets[0] << ' ' << packets[1];
  }
  EXPECT_THAT(Messages(), IsEmpty());
}

// Every title's ring begins with them.
TEST_F(PacketTest, SetUpAndIdlingArePassed) {
  // 0xC0004D00 has the form of a packet with the unimplemented opcode 0x4D, so an operand taken
  // for a header would end the run before kA is written.
  Execute(Operation(PM4_ME_INIT, Packets(18, 0xC0004D00)) + Operation(PM4_WAIT_FOR_IDLE, {1}) +
          Operation(PM4_CONTEXT_UPDATE, {2}) + SetRegisters(kA, {3}));
  EXPECT_EQ(Register(kA), 3u);
}

TEST_F(PacketTest, RegistersBehindTheFileAreKeptWithOneWarning) {
  // 0x5002 is the last register of the file. 0x5003, which is 20483, is written twice and read
  // once here, but logged only once.
  Execute(SetRegisters(0x5002, {1, 2}) + SetRegisters(0x5003, {3}) +
          Operation(PM4_REG_TO_MEM, {0x5003, kData | kBigEndian}));
  EXPECT_EQ(Word(kData), 3u);
  EXPECT_EQ(Register(0x5004), 0u);
  EXPECT_THAT(Messages(), ElementsAre(HasSubstr("out of bounds: 20483")));

  const uint32_t values[8] = {4, 5, 6, 7};
  processor().RestoreRegisters(0x5000, values, false);
  EXPECT_EQ(Register(0x5002), 6u);
  EXPECT_EQ(Register(0x5003), 3u);
}

TEST_F(PacketTest, WriteMemoryInEveryByteOrder) {
  // Indexed by the low two address bits. The checked value is the second one written, so the order
  // has to reach beyond the first word.
  const uint32_t kAsBigEndian[] = {0x44332211, 0x33441122, 0x11223344, 0x22114433};
  for (uint32_t endian = 0; endian < 4; ++endian) {
    Execute(Operation(PM4_MEM_WRITE, {0xE0000000 | kData | endian, 0, 0x11223344}));
    EXPECT_EQ(Word(kData + 4), kAsBigEndian[endian]);
  }

  // The extents fill three words. The mask 0b100 selects scratch register 2 alone, so it is copied
  // to kData + 16 + 2 * 4, and the word for register 1 at kData + 20 stays 0.
  Execute(Operation(PM4_EVENT_WRITE_EXT, {0, kData}) +
          Operation(PM4_EVENT_WRITE_SHD, {0, kData + 12 + kBigEndian, 77}) +
          SetRegisters(reg::SCRATCH_UMSK, {0b100, kData + 16}) +
          SetRegisters(reg::SCRATCH_REG1, {1, 2}));
  EXPECT_THAT((Packets{Word(kData), Word(kData + 4), Word(kData + 8), Word(kData + 12),
                       Word(kData + 20), Word(kData + 24)}),
              ElementsAre(0x400, 0x400, 1, 77, 0, 2));
}

TEST_F(PacketTest, WritesReachWhoeverWatchesTheMemory) {
  test::MirroredMemory mirror(kernel.memory);
  ASSERT_TRUE(mirror.EnsureRangeUploaded(kData, 0x3000));
  mirror.TakeUploads();
  Execute(Operation(PM4_MEM_WRITE, {kData + 0x1000, 1}));
  ASSERT_TRUE(mirror.EnsureRangeUploaded(kData, 0x3000));
  EXPECT_THAT(mirror.TakeUploads(), ElementsAre(PageRange{kData / 0x1000 + 1, 1}));
}

TEST_F(PacketTest, TheGuestsPageProtectionDoesNotBindTheGpu) {
  constexpr uint32_t kNoAccess = 1, kReadOnly = 2, kReadWrite = 4;
  const uint32_t address =
      kernel.CallHere("MmAllocatePhysicalMemoryEx", 0, 0x1000, kReadWrite, 0, 0xFFFFFFFF, 0);
  const uint32_t data = kernel.CallHere("MmGetPhysicalAddress", address);
  for (const uint32_t protect : {kReadOnly, kNoAccess}) {
    kernel.CallHere("MmSetAddressProtect", address, 0x1000, protect);
    Execute(Operation(PM4_MEM_WRITE, {data | kBigEndian, protect}) +
            Operation(PM4_COND_WRITE, {0x13, data | kBigEndian, protect, ~0u, kA, protect}));
    EXPECT_EQ(Word(data), protect);
    EXPECT_EQ(Register(kA), protect);
  }
}

// It may be for the second word that the guest waits.
TEST_F(PacketTest, WritesDoNotWaitForAGuestWithItsInterruptsDisabled) {
  Execute({0});  // A thread needs the lock to start.
  const GlobalLock interrupts_disabled = AcquireGlobalMutex();
  // This thread holds the lock during the whole wait, so a write path that took it would never get
  // to the third word.
  Submit(Operation(PM4_MEM_WRITE, {kData | kBigEndian, 1, 2}) +
         Operation(PM4_EVENT_WRITE_SHD, {0, (kData + 8) | kBigEndian, 3}));
  EXPECT_TRUE(Eventually([this] { return Word(kData + 8) == 3; }));
}

TEST_F(PacketTest, ConditionalWritesCompareUnsignedUnderTheMask) {
  // For a value below, at and above the reference.
  const char* const kOutcomes[] = {"---", "w--", "ww-", "-w-", "w-w", "-ww", "--w", "www"};
  for (uint32_t function = 0; function < 8; ++function) {
    std::string outcome;
    // Under the mask ~0xF these become 0, 0x10 and 0x80000010, against the reference 0x10. A
    // signed comparison would put the last one below it.
    for (const uint32_t value : {0x0Fu, 0x1Fu, 0x8000001Fu}) {
      Execute(SetRegisters(kA, {value, 0}) +
              Operation(PM4_COND_WRITE, {function, kA, 0x10, ~0xFu, kB, 1}));
      outcome += Register(kB) ? 'w' : '-';
    }
    EXPECT_EQ(outcome, kOutcomes[function]);
  }
  Execute(Operation(PM4_COND_WRITE, {0x113, kData, 0, ~0u, kData + 4 + kBigEndian, 9}));
  EXPECT_EQ(Word(kData + 4), 9u);
}

TEST_F(PacketTest, WaitsHoldTheRingUntilTheGuestAnswers) {
  for (const uint32_t delay : {0x10u, 0x100u}) {
    // The mark at kData + 4 comes before the wait, so seeing it means that the ring has got that
    // far. In the second pass kData still holds 0x10, which does not match 0x100.
    Submit(Operation(PM4_MEM_WRITE, {kData + 4 + kBigEndian, delay}) +
           Operation(PM4_WAIT_REG_MEM, {0x13, kData | kBigEndian, delay, ~0u, delay}));
    ASSERT_TRUE(Eventually([&] { return Word(kData + 4) == delay; }));
    EXPECT_FALSE(IsIdle());
    RawWord(kData) = ByteSwap(delay);
    Finish();
  }

  Execute(SetRegisters(reg::COHER_STATUS_HOST, {0}));
  EXPECT_EQ(Register(reg::COHER_STATUS_HOST), 0x80000000);
  // Ends only if bit 31 is cleared in the course of waiting, since the test itself does not clear
  // it.
  Execute(Operation(PM4_WAIT_REG_MEM, {3, reg::COHER_STATUS_HOST, 0, 0x80000000, 0}));
}

TEST_F(PacketTest, PacketsGoRoundTheEndOfTheRing) {
  // With its header the NOP takes kRingWords - 5 words, which ends five short of where it began.
  // The next packet is eight words long and runs across that point.
  Execute(Operation(PM4_NOP, Packets(kRingWords - 6, 0)));
  Execute(Operation(PM4_IM_LOAD_IMMEDIATE, {1, 4, 10, 11, 12, 13, 99}));
  ASSERT_NE(processor().active_pixel_shader(), nullptr);
  EXPECT_THAT(processor().active_pixel_shader()->ucode_data(), ElementsAre(10, 11, 12, 13));

  test::PutWords(kernel.memory, kData, Packets{20, 21, 22});
  Execute(Operation(PM4_IM_LOAD, {kData, 3}));
  EXPECT_THAT(processor().active_vertex_shader()->ucode_data(), ElementsAre(20, 21, 22));
}

TEST_F(PacketTest, PredicatesFollowTheBins) {
  // A case keeps the bins that it does not set, and a predicated packet runs while the 64-bit mask
  // and select share a bit. High mask 1 misses the initial select, high select 3 meets it, high
  // mask 4 misses 3, and low mask 8 meets the initial low select.
  const struct {
    Packets bins;
    bool runs;
  } kCases[] = {
      {{0}, true},
      {Operation(PM4_SET_BIN_MASK, {1, 0}), false},
      {Operation(PM4_SET_BIN_SELECT_HI, {3}), true},
      {Operation(PM4_SET_BIN_MASK_HI, {4}), false},
      {Operation(PM4_SET_BIN_MASK_LO, {8}), true},
      {Operation(PM4_SET_BIN_SELECT_LO, {1}), false},
      {Operation(PM4_SET_BIN_SELECT, {4, 0}), true},
  };
  // kA is cleared first, so 1 means that the predicated write ran. The predicated swap must leave
  // no record even when the bins agree.
  const Packets probe = SetRegisters(kA, {0}) + Operation(PM4_SET_CONSTANT2, {kA, 1}, true) +
                        Operation(PM4_SWAP, {0, 0, 0, 0}, true);
  for (const auto& [bins, runs] : kCases) {
    Execute(bins + probe);
    EXPECT_EQ(Register(kA), runs) << std::hex << bins[0];
  }
  test::SetFlag("qx4_force_predicated_pm4", "true");
  Execute(Operation(PM4_SET_BIN_MASK, {0, 0}) + probe);
  EXPECT_EQ(Register(kA), 1u);
  EXPECT_THAT(processor().swaps, IsEmpty());
}

TEST_F(PacketTest, ABadPacketEndsItsBufferAndNoMore) {
  // In the first packet the count field 0x10 means 17 words, 0x44 bytes, but only the two words of
  // the kA write, 8 bytes, follow it.
  const struct {
    Packets packet;
    const char* message;
  } kCases[] = {
      {{0x00100000 | kA}, "Type0 overflow (read count 00000008, packet count 00000044)"},
      {{0xC0101000}, "Type3 overflow"},
      {Operation(0x4D, {0}), "Unimplemented GPU OPCODE: 0x4D"},
      {Operation(PM4_WAIT_REG_MEM, {0, 0}), "has 2 of 5 words"},
      {Operation(PM4_DRAW_INDX, {0}),
       "PM4_DRAW_INDX: Packet too small, can't read VGT_DRAW_INITIATOR"},
      {Operation(PM4_DRAW_INDX_2, {4, 0}), "can't read VGT_DMA_SIZE"},
      {Operation(PM4_IM_LOAD_IMMEDIATE, {0, 2, 0}), "too small for 2 words"},
      {Operation(PM4_IM_LOAD, {kLastWord, 2}), "beyond physical memory"},
      {Operation(PM4_LOAD_ALU_CONSTANT, {kLastWord, 0, 2}), "beyond physical memory"},
      {Operation(PM4_MEM_WRITE, {kLastWord, 1, 2}), "beyond physical memory"},
      {Operation(PM4_EVENT_WRITE_EXT, {0, kLastWord}), "beyond physical memory"},
      {Operation(PM4_INDIRECT_BUFFER, {kLastWord, 2}), "beyond physical memory"},
      {SetRegisters(reg::RB_SAMPLE_COUNT_ADDR, {kLastWord}) + Operation(PM4_EVENT_WRITE_ZPD, {0}),
       "beyond physical memory"},
  };
  for (uint32_t round = 0; const auto& [packet, message] : kCases) {
    // kA stays 0 if the rest of the bad buffer is dropped. kB gets a new number each round, which
    // shows that the primary ring went on.
    Execute(Indirect(kBuffer, packet + SetRegisters(kA, {1})) + SetRegisters(kB, {++round}));
    EXPECT_THAT(Messages(), ElementsAre(HasSubstr(message), HasSubstr("INDIRECT RINGBUFFER")));
    EXPECT_EQ(Register(kA), 0u) << message;
    EXPECT_EQ(Register(kB), round) << message;
  }
  // The two-word write began on a word that exists, so its whole range has to be checked before
  // anything is stored.
  EXPECT_EQ(Word(kLastWord), 0u);

  Execute({0x40000000, 1});
  EXPECT_THAT(Messages(),
              ElementsAre(HasSubstr("Type1 overflow"), HasSubstr("PRIMARY RINGBUFFER")));
  Execute(Operation(PM4_IM_LOAD, {kData | 2, 0}) + SetRegisters(kA, {1}));
  EXPECT_EQ(Register(kA), 0u);
  EXPECT_THAT(processor().shaders, IsEmpty());
}

TEST_F(PacketTest, ABufferThatCallsItselfIsGivenUpWithOneMessage) {
  Packets calls;
  // A call is three words, so fifty make the 150 that each one names. If only the innermost buffer
  // were given up, the outer ones would go on calling and repeat the message.
  for (int i = 0; i < 50; ++i) calls = calls + Operation(PM4_INDIRECT_BUFFER, {kBuffer, 150});
  Execute(Indirect(kBuffer, calls) + Indirect(kData, {}) +
          Indirect(kData, Indirect(kData + 0x100, SetRegisters(kA, {1}))));
  EXPECT_THAT(Messages(), ElementsAre(HasSubstr("nested more than 16 deep")));
  EXPECT_EQ(Register(kA), 1u);
}

TEST_F(PacketTest, DrawsReachTheBackEnd) {
  // Bit 11 makes the indices 32-bit, the base 0x1003 is aligned down to 0x1000, and 0x80000010
  // holds byte order 2 and 16 indices, 0x40 bytes. Sources 1 and 3, in 0x44 and 0xC4, do not reach
  // the back end.
  Execute(Operation(PM4_DRAW_INDX, {0, 6 << 16 | 0x800 | 6, 0x1003, 0x80000010, 99}) +
          Operation(PM4_DRAW_INDX_2, {3 << 16 | 0x80 | 0x11}) +
          Operation(PM4_DRAW_INDX_2, {0x44, 1, 2}) + Operation(PM4_DRAW_INDX_2, {0xC4}));
  const auto& draws = processor().draws;
  ASSERT_EQ(draws.size(), 2u);
  EXPECT_THAT(
      draws[0],
      testing::FieldsAre(xenos::PrimitiveType::kTriangleStrip, 6,
                         testing::Optional(testing::FieldsAre(
                             xenos::IndexFormat::kInt32, xenos::Endian::k8in32, 6, 0x1000, 0x40)),
                         false));
  EXPECT_FALSE(draws[1].indices);
  EXPECT_TRUE(draws[1].major_mode_explicit);
  EXPECT_THAT(Messages(), ElementsAre(HasSubstr("immediate vertex indices")));

  processor().can_draw = false;
  // The two draws differ only in bit 0 of the query register, and just one of them may reach the
  // refusing back end and be reported.
  for (const uint32_t query : {0x81u, 0x80u}) {
    Execute(SetRegisters(reg::PA_SC_VIZ_QUERY, {query}) +
            Operation(PM4_DRAW_INDX_2, {kAutoTriangle}));
  }
  EXPECT_THAT(Messages(),
              ElementsAre("PM4_DRAW_INDX_2(3, 4, 2): Failed in backend (major_mode=0, "
                          "explicit_major=false, path_select=0, tess_mode=0, edram_mode=0)"));
}

TEST_F(PacketTest, QueriesFindEverythingVisible) {
  // Only the second packet has the end bit 0x100. Query 40 is bit 40 - 32 = 8 of this status word,
  // and 41 leaves none.
  Execute(Operation(PM4_VIZ_QUERY, {41}) + Operation(PM4_VIZ_QUERY, {0x100 | 40}));
  EXPECT_EQ(Register(reg::PA_SC_VIZ_QUERY_STATUS_1), 0x100u);

  const Packets query =
      SetRegisters(reg::RB_SAMPLE_COUNT_ADDR, {kData}) + Operation(PM4_EVENT_WRITE_ZPD, {21});
  // One mark alone does not end a query, so the counts are just cleared. The pair put into words 4
  // and 5 later does, and 1000 then goes to words 0 and 4 in the host's byte order.
  test::PutWords(kernel.memory, kData, Packets{1, 1, 0xFFFFFEED, 1, 1, 1, 1, 1});
  Execute(query);
  EXPECT_EQ(Word(kData) | Word(kData + 8) | Word(kData + 28), 0u);
  test::PutWords(kernel.memory, kData + 16, Packets{0xFFFFFEED, 0xFFFFFEED});
  Execute(query);
  EXPECT_THAT((Packets{RawWord(kData), RawWord(kData + 16), RawWord(kData + 20)}),
              ElementsAre(1000, 1000, 0));
}

TEST_F(PacketTest, SwapsCountEvenWhenTheyAreNotShown) {
  const Packets swap = Operation(PM4_SWAP, {0x53574150, 0x1000, 1280, 720});
  Execute(swap);
  processor().SuppressPresent();
  Packets swaps;
  for (int i = 0; i < 40; ++i) swaps = swaps + swap;
  // Bit 31 of the first operand stores the swap counter instead of the 0 given. One shown swap and
  // 40 suppressed ones make at least 41.
  Execute(swaps + Operation(PM4_EVENT_WRITE_SHD, {0x80000000, kData | kBigEndian, 0}));
  EXPECT_THAT(processor().swaps, ElementsAre(ElementsAre(0x1000, 1280, 720)));
  EXPECT_GE(Word(kData), 41u);
}

TEST_F(PacketTest, GammaPortsFillTheRampsAndMoveOn) {
  const GammaRamps& ramps = processor().gamma_ramps();
  const auto port = [](uint32_t index, const Packets& values) {
    return SetRegisters(0x8000 | index, values);
  };
  EXPECT_EQ(reg::ToWord(ramps.table[255]), 0x3FFFFFFFu);
  EXPECT_EQ(reg::ToWord(ramps.pwl[1][2]), 0x02000200u);
  EXPECT_EQ(reg::ToWord(ramps.pwl[127][0]), 0xFFC0u);

  // Index 0x1FF means entry 0xFF by its low byte. The components lose their low six bits and
  // become 1, 2 and 3. Afterwards only the low byte wraps, which gives 0x100.
  Execute(port(reg::DC_LUT_WRITE_EN_MASK, {7}) + port(reg::DC_LUT_RW_INDEX, {0x1FF}) +
          port(reg::DC_LUT_SEQ_COLOR, {1 << 6, 2 << 6, 3 << 6}));
  EXPECT_EQ(reg::ToWord(ramps.table[255]), 1u << 20 | 2 << 10 | 3);
  EXPECT_EQ(Register(reg::DC_LUT_RW_INDEX), 0x100u);

  // Mask 1 lets only the third component through, so pwl[127][0] keeps its first value. For this
  // port the index wraps in its low seven bits, from 0xFF to 0x80.
  Execute(port(reg::DC_LUT_WRITE_EN_MASK, {1}) + port(reg::DC_LUT_30_COLOR, {~0u}) +
          port(reg::DC_LUT_RW_INDEX, {0xFF}) + port(reg::DC_LUT_PWL_DATA, {0, 0, ~0u}));
  EXPECT_EQ(reg::ToWord(ramps.table[0]), 0x3FFu);
  EXPECT_EQ(reg::ToWord(ramps.pwl[127][0]), 0xFFC0u);
  EXPECT_EQ(reg::ToWord(ramps.pwl[127][2]), 0xFFC0FFC0);
  EXPECT_EQ(Register(reg::DC_LUT_RW_INDEX), 0x80u);
  // Three sequential components, the packed color and the one PWL word that the mask let through.
  EXPECT_EQ(processor().gamma_changes, 5u);
}

}  // namespace
}  // namespace zub::graphics
