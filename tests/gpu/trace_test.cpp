/*
 * Runs packets through a GPU with tracing on, then reads the trace files back and compares their
 * records. Each fixture test starts from an empty folder, so what it finds there is its own. The
 * writer is also tested by itself at the end, without a GPU.
 */
#include "gpu_fixture.h"
#include "set_flag.h"
#include "text_files.h"
#include "trace_reader.h"

namespace zub::graphics {
namespace {

using namespace pm4;
using enum TraceRecordType;
using testing::_;

// Compares the type and the header's fields in order; `_` leaves a field open. The data is ignored
// here and checked by index afterwards.
auto IsRecord(TraceRecordType type, auto... fields) {
  return testing::FieldsAre(type, ElementsAre(fields...), _);
}

class TraceTest : public RunningGpuTest {
 protected:
  TraceTest() {
    std::filesystem::remove_all("traces");
    test::SetFlag("trace_gpu_prefix", "traces/gpu");
  }

  const Packets kSwap = Operation(PM4_SWAP, {0, 0, 0, 0});
};

TEST_F(TraceTest, AFrameRunsFromOneSwapToTheNext) {
  gpu.RequestFrameTrace();
  gpu.RequestFrameTrace();
  gpu.BeginTracing();
  EXPECT_THAT(Messages(), ElementsAre("Frame trace already pending; ignoring.",
                                      "Frame trace pending; ignoring streaming request."));
  // The packets take 2, kRingWords - 11 and 5 words, so the next submission starts 4 words before
  // the ring's end and has to wrap.
  Execute(SetRegisters(reg::RB_COLOR_MASK, {9}) + Operation(PM4_NOP, Packets(kRingWords - 12, 0)) +
          kSwap);
  // 256 words are 1024 bytes and are stored as they are. One word more is stored in the other
  // encoding, with a size in the file that the test leaves open.
  const Packets loads = Operation(PM4_LOAD_ALU_CONSTANT, {kData, 0, 256}) +
                        Operation(PM4_LOAD_ALU_CONSTANT, {kData, 0, 257});
  // The indirect packet takes 3 words, so this write's header lies in the ring's last word and the
  // rest at its start. The low bits of the address choose the byte order and are gone from the
  // record.
  Execute(Indirect(kBuffer, loads) + Operation(PM4_MEM_WRITE, {kData | 2, 0x41424344}) + kSwap);
  // Comes after the frame's end, so it must leave no record.
  Execute(kSwap);

  const std::filesystem::path path = std::filesystem::directory_iterator("traces/gpu")->path();
  EXPECT_THAT(path.filename().string(), testing::MatchesRegex("00000000_[0-9]+.xtr"));
  const test::TraceReader trace(path);
  const uint32_t pass = kRing + 4 * (kRingWords - 4);
  ASSERT_THAT(
      trace.records,
      ElementsAre(IsRecord(kRegisters, 0, 0x5003, 0, 1, _), IsRecord(kGammaRamps, 0, 1, _),
                  IsRecord(kPrimaryBufferEnd), IsRecord(kPrimaryBufferStart, pass, 0),
                  IsRecord(kPacketStart, pass, 2), IsRecord(kIndirectBufferStart, kBuffer, 0),
                  IsRecord(kPacketStart, kBuffer, 4), IsRecord(kMemoryRead, kData, 0, 1024, 1024),
                  IsRecord(kPacketEnd), IsRecord(kPacketStart, kBuffer + 16, 4),
                  IsRecord(kMemoryRead, kData, 1, _, 1028), IsRecord(kPacketEnd),
                  IsRecord(kIndirectBufferEnd), IsRecord(kPacketEnd),
                  IsRecord(kPacketStart, pass + 12, 3), IsRecord(kMemoryWrite, kData, 0, 4, 4),
                  IsRecord(kPacketEnd), IsRecord(kPacketStart, kRing + 8, 5), IsRecord(kPacketEnd),
                  IsRecord(kEvent, 0)));
  // Set before the trace began, so the register must come from the state saved at its start.
  EXPECT_EQ(trace.records[0].data[4 * reg::RB_COLOR_MASK], 9);
  EXPECT_EQ(trace.records[1].data.size(), 2560u);
  EXPECT_EQ(trace.records[10].data.size(), 1028u);
  EXPECT_EQ(trace.records[14].data.substr(8), "ABCD");  // from behind the ring's end
  EXPECT_EQ(trace.records[15].data, "ABCD");
}

TEST_F(TraceTest, AStreamIsWholeWheneverItIsStopped) {
  gpu.BeginTracing();
  Execute(kSwap + kSwap);
  Submit(Operation(PM4_MEM_WRITE, {kData, 1}) +
         Operation(PM4_WAIT_REG_MEM, {0x10, kData, 0, 0, 0}));
  // Shows that the write has run, so that tracing is stopped with the submission's last packet
  // still to be finished.
  ASSERT_TRUE(Eventually([this] { return Word(kData) != 0; }));
  gpu.StopTracing();
  const test::TraceReader trace("traces/gpu/00000000_stream.xtr");
  EXPECT_EQ(std::ranges::count(trace.records, kEvent, &test::TraceRecord::type), 2);
}

TEST_F(TraceTest, AFolderThatCannotBeMadeIsReportedOnceAndTriedAgain) {
  test::WriteText("traces", "in the way");
  gpu.BeginTracing();
  Execute({0});
  Execute({0});
  EXPECT_THAT(Messages(), ElementsAre(HasSubstr("Failed to open trace file")));
  std::filesystem::remove("traces");
  // The stream opens by itself on this attempt, with no second BeginTracing.
  Execute({0});
  EXPECT_THAT(Messages(), ElementsAre(HasSubstr("Opened trace file")));
}

TEST(TraceWriterTest, WritesItsHeaderAndNothingWhileClosed) {
  const std::vector<char> edram(xenos::kEdramSizeBytes, 'e');
  TraceWriter writer(nullptr);
  writer.WriteEdramContents(edram.data());
  ASSERT_TRUE(writer.Open("edram.xtr", 0x12345678));
  writer.WriteEdramContents(edram.data());
  writer.Close();
  writer.WriteEvent(TraceEvent::kSwap);

  const test::TraceReader trace("edram.xtr");
  // The literal holds zeros, so its length is given: 4 bytes of version and 11 letters. The 29
  // zeros fill the name up to 40 bytes, and the number follows with its lowest byte first.
  EXPECT_EQ(trace.header,
            std::string("\1\0\0\0quorvyn-dev", 15) + std::string(29, 0) + "\x78\x56\x34\x12");
  // A single record proves that the writes before Open and after Close left nothing.
  ASSERT_THAT(trace.records, ElementsAre(IsRecord(kEdramContents, 1, _)));
  EXPECT_EQ(trace.records[0].data.size(), 10u << 20);
}

}  // namespace
}  // namespace zub::graphics
