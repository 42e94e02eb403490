/*
 * Gives draw registers and guest index buffers to the primitive processor and compares the
 * vertices that the host would draw with the expected ones. SetReset, SetDraw and SetAutoDraw
 * prepare the state; Draw then calls Process and reads the indices back from wherever the result
 * points, so one kind of list serves all sources. UseHost sets what the host can draw by itself,
 * and so what has to be converted. The random test compares conversions with Expected, which
 * states the rules plainly.
 */
#include <numeric>
#include <random>

#include "gpu_fixture.h"
#include "set_flag.h"

namespace zub::graphics {
namespace {

using enum xenos::PrimitiveType;
using xenos::Endian;
using xenos::IndexFormat;
using Features = test::HostPrimitiveProcessor::HostFeatures;
using Indices = std::vector<uint32_t>;
using Source = PrimitiveProcessor::IndexBufferSource;

// Draw cuts real indices to 24 bits, so none can equal it.
constexpr uint32_t kCut = UINT32_MAX;

class PrimitiveTest : public GpuStateTest {
 protected:
  static constexpr uint32_t kBuffer = 0x13FF00;  // just below a bucket of the cache

  PrimitiveTest() {
    UseHost({.full_32_bit_indices = true, .point_sprites = true, .rectangle_lists = true});
  }

  void UseHost(const Features& features) { processor.emplace(regs, memory, mirror, features); }

  void SetReset(std::optional<uint32_t> index) {
    Set(reg::SetupModeControl{.primitive_reset_enable = index.has_value()});
    regs.Set(reg::VGT_MULTI_PRIM_IB_RESET_INDX, index.value_or(0));
  }

  void SetAutoDraw(xenos::PrimitiveType type, uint32_t count) {
    Set(reg::DrawInitiator{.primitive_type = type,
                           .source_select = xenos::SourceSelect::kAutoIndex,
                           .index_count = count});
  }

  // Written as the guest writes.
  void SetDraw(xenos::PrimitiveType type, const Indices& indices,
               IndexFormat format = IndexFormat::kInt16, Endian endian = Endian::k8in16) {
    const uint32_t size = xenos::IndexSize(format);
    const auto count = static_cast<uint32_t>(indices.size());
    for (uint32_t i = 0; i < count; ++i) {
      // Swapped as a whole word and then cut to its low bytes: 0x1234 under k8in16 becomes 0x3412,
      // which lies in memory as 12 34.
      const uint32_t stored = xenos::SwapWord(indices[i], endian);
      std::memcpy(guest + kBuffer + i * size, &stored, size);
    }
    Set(reg::DrawInitiator{.primitive_type = type, .index_format = format, .index_count = count});
    Set(reg::DmaSize{.index_count = count, .endian = endian});
    regs.Set(reg::VGT_DMA_BASE, kBuffer);
  }

  // The vertices that the host's shader would be run for, and kCut where the host restarts.
  Indices Draw() {
    EXPECT_TRUE(processor->Process(result));
    const uint8_t* data = nullptr;
    if (result.index_buffer_source == Source::kGuestMemory) {
      data = &mirror.buffer[result.guest_index_base];
    }
    if (result.index_buffer_source == Source::kConverted) data = processor->converted.data();
    // Relies on the order of the enum, and uses the handle as a byte offset into the built-in
    // buffer.
    if (result.index_buffer_source >= Source::kBuiltin) {
      data = &processor->builtin[result.host_index_buffer_handle];
    }
    const uint32_t size = xenos::IndexSize(result.host_index_format);
    Indices drawn(result.host_draw_vertex_count);
    std::iota(drawn.begin(), drawn.end(), 0);
    for (uint32_t i = 0; data && i < drawn.size(); ++i) {
      uint32_t index = 0;
      std::memcpy(&index, data + i * size, size);
      // All ones in the index's own width, 0xFFFF or 0xFFFFFFFF, looks the same in every byte
      // order, so it can be compared before the swap.
      const bool cuts =
          result.host_primitive_reset_enabled && index == UINT32_MAX >> (32 - 8 * size);
      drawn[i] = cuts ? kCut : xenos::SwapWord(index, result.host_index_endian) & 0xFFFFFF;
    }
    return drawn;
  }

  void ExpectRefusal(const char* message) {
    EXPECT_FALSE(processor->Process(result));
    EXPECT_THAT(log.Take(), ElementsAre(HasSubstr(message)));
  }

  uint8_t* const guest = test::AllocatePhysical(memory, 0x100000, 0x100000);
  test::MirroredMemory mirror{memory, 0x200000};
  std::optional<test::HostPrimitiveProcessor> processor;
  PrimitiveProcessor::ProcessingResult result;
};

TEST_F(PrimitiveTest, DrawsWithoutIndicesUseTheBuiltInOnes) {
  // Room for 65535 vertices in 16-bit indices: 65533 fan triangles * 3 * 2 = 393198 bytes and
  // 16383 quads * 6 * 2 = 196596 bytes.
  EXPECT_EQ(processor->builtin.size(), 589794u);
  UseHost({});
  // Without host support points and rectangles become strips of four vertices each. Seven vertices
  // make one whole quad or two whole rectangles, and the rest is dropped. The loop of three draws
  // a fourth vertex, 3, which line_loop_closing_index names.
  const struct {
    xenos::PrimitiveType type;
    uint32_t count;
    xenos::PrimitiveType host_type;
    Indices drawn;
    uint32_t closing_index = 0;
  } kCases[] = {
      {kTriangleList, 3, kTriangleList, {0, 1, 2}},
      {kTriangleFan, 2, kTriangleList, {}},
      {kTriangleFan, 4, kTriangleList, {1, 2, 0, 2, 3, 0}},
      {kQuadList, 7, kTriangleList, {0, 1, 2, 0, 2, 3}},
      {kLineLoop, 1, kLineStrip, {}},
      {kLineLoop, 3, kLineStrip, {0, 1, 2, 3}, 3},
      {kRectangleList, 7, kTriangleStrip, {0, 1, 2, 3, kCut, 4, 5, 6, 7}},
      {kPointList, 0, kTriangleStrip, {}},
      {kPointList, 1, kTriangleStrip, {0, 1, 2, 3}},
  };
  for (const auto& c : kCases) {
    SetAutoDraw(c.type, c.count);
    EXPECT_EQ(Draw(), c.drawn);
    EXPECT_EQ(result.host_primitive_type, c.host_type);
    EXPECT_EQ(result.line_loop_closing_index, c.closing_index);
  }
  SetAutoDraw(kTriangleFan, 65535);
  EXPECT_EQ(Draw().end()[-2], 65534u);
  SetAutoDraw(kPointList, 65535);
  EXPECT_EQ(Draw().back(), 4 * 65535u - 1);
}

// What the host has to draw, worked out one index at a time.
Indices Expected(xenos::PrimitiveType type, const Indices& indices, std::optional<uint32_t> reset) {
  Indices drawn;
  Indices run;
  // Strips add nothing here, as their indices and cuts go straight into drawn. Loops under two
  // vertices, fans under three and unfinished quads vanish.
  const auto end_run = [&] {
    if (type == kLineLoop && run.size() >= 2) {
      drawn.insert(drawn.end(), run.begin(), run.end());
      drawn.push_back(run[0]);
    }
    for (size_t i = 2; type == kTriangleFan && i < run.size(); ++i) {
      drawn.insert(drawn.end(), {run[i - 1], run[i], run[0]});
    }
    for (size_t i = 0; type == kQuadList && i + 4 <= run.size(); i += 4) {
      drawn.insert(drawn.end(), {run[i], run[i + 1], run[i + 2], run[i], run[i + 2], run[i + 3]});
    }
    run.clear();
  };
  for (uint32_t index : indices) {
    // The upper byte goes before the comparison, so 0x12ABCDEF resets when the reset index is
    // 0xABCDEF. Quad lists do not reset at all.
    index &= 0xFFFFFF;
    const bool resets = index == reset && type != kQuadList;
    if (type == kTriangleStrip) drawn.push_back(resets ? kCut : index);
    resets ? end_run() : run.push_back(index);
  }
  end_run();
  return drawn;
}

TEST_F(PrimitiveTest, ConversionsAgreeWithThePlainRuleAtEveryLength) {
  std::mt19937 random(1);
  for (const bool full_32_bit : {true, false}) {
    UseHost({.full_32_bit_indices = full_32_bit, .point_sprites = true, .rectangle_lists = true});
    for (int round = 0; round < 1500; ++round) {
      const auto type =
          std::array{kTriangleFan, kLineLoop, kQuadList, kTriangleStrip}[random() % 4];
      const bool wide = random() % 2;
      const auto endian = static_cast<Endian>(random() % (wide ? 4 : 2));
      const uint32_t reset = wide ? 0xABCDEF : random() % 2 ? 0xFFFF : 0x1234;
      Indices indices(random() % 70);
      for (uint32_t& index : indices) {
        // Puts 0xFFFF among the 16-bit indices even when the reset index is 0x1234, where it has
        // to remain a plain vertex.
        index = wide ? random() : random() % 60 ? random() & 0xFFFF : 0xFFFF;
        if (random() % 40 == 0) index = (index & 0xFF000000) | reset;
      }
      const auto enabled_reset = random() % 4 ? std::optional(reset) : std::nullopt;
      SetReset(enabled_reset);
      SetDraw(type, indices, wide ? IndexFormat::kInt32 : IndexFormat::kInt16, endian);
      ASSERT_EQ(Draw(), Expected(type, indices, enabled_reset)) << round;
    }
  }
}

TEST_F(PrimitiveTest, TheGuestsBufferIsDrawnWhereverItCanBe) {
  SetReset(0xFFFF);
  SetDraw(kTriangleStrip, {1, 0xFFFF, 2});
  EXPECT_EQ(Draw(), (Indices{1, kCut, 2}));
  // Neither value occurs in the buffer, and the second does not even fit in 16 bits, so 0xFFFF
  // must be drawn as a vertex without a conversion.
  for (const uint32_t reset : {0x1234, 0x1FFFF}) {
    SetReset(reset);
    EXPECT_EQ(Draw(), (Indices{1, 0xFFFF, 2}));
  }
  EXPECT_EQ(processor->conversions, 0u);

  // The buffer is now shorter than the draw, and its byte order does not suit 16-bit indices. One
  // index is drawn, still swapped within 16 bits.
  Set(reg::DmaSize{.index_count = 1, .endian = Endian::k8in32});
  EXPECT_EQ(Draw(), Indices{1});
  EXPECT_THAT(log.Take(), ElementsAre(HasSubstr("3 vertices attempted"), HasSubstr("swap mode 2")));
}

TEST_F(PrimitiveTest, TessellationChoosesADomainShader) {
  UseHost({.point_sprites = true});
  Set(reg::OutputPathControl{.path = xenos::OutputPath::kTessellation});
  // Full 32-bit indices are not offered by this host, so the index arrives already swapped and the
  // shader has no byte order left to apply.
  SetDraw(kQuadPatch, {0x11223344}, IndexFormat::kInt32, Endian::k8in32);
  EXPECT_EQ(Draw(), Indices{0x223344});
  EXPECT_EQ(result.host_vertex_shader_kind, HostVertexShaderKind::kQuadDomainPerPatch);
  EXPECT_EQ(result.host_index_endian, Endian::kNone);

  // Stays set for the refusals that follow. This mode takes neither automatic nor 16-bit indices.
  Set(reg::TessellationControl{.mode = xenos::TessellationMode::kAdaptive});
  SetAutoDraw(kTrianglePatch, 3);
  ExpectRefusal("no index buffer is provided");
  SetDraw(kTrianglePatch, {1});
  ExpectRefusal("16-bit index buffer is provided");
  Set(reg::DrawInitiator{.primitive_type = kTriangleList,
                         .major_mode = xenos::MajorMode::kExplicit});
  ExpectRefusal("Unsupported tessellation mode 2 for primitive type 4");
}

TEST_F(PrimitiveTest, RefusesWhatCannotBeDrawn) {
  SetAutoDraw(kPolygon, 3);
  ExpectRefusal("Unsupported primitive type 15");
  Set(reg::DrawInitiator{.primitive_type = kLineList,
                         .source_select = xenos::SourceSelect::kImmediate});
  ExpectRefusal("Unsupported vertex index source 1");
  SetDraw(kLineList, {1, 2});
  // Two 16-bit indices from here would end at 0x20000002, past the limit of 0x20000000. The odd
  // base tried next is rounded down to 0x1FFFFFFC and ends exactly at the limit.
  regs.Set(reg::VGT_DMA_BASE, 0x1FFFFFFE);
  ExpectRefusal("out of the physical memory bounds");
  regs.Set(reg::VGT_DMA_BASE, 0x1FFFFFFD);
  EXPECT_TRUE(processor->Process(result));

  SetDraw(kLineLoop, {1, 2});
  processor->may_allocate = [] { return false; };
  EXPECT_FALSE(processor->Process(result));
  EXPECT_FALSE(processor->Process(result));
  // Still the type of the last draw that succeeded: a failed Process leaves this field of the
  // result alone.
  EXPECT_EQ(result.guest_primitive_type, kLineList);
}

TEST_F(PrimitiveTest, AConversionServesUntilItsInputsChangeOrTheFrameEnds) {
  const auto converts = [this] {
    const uint64_t before = processor->conversions;
    Draw();
    return processor->conversions != before;
  };
  SetReset(1);
  // These 400 bytes from 0x13FF00 run past 0x140000, so the first and the last byte lie in
  // different buckets.
  SetDraw(kTriangleFan, Indices(200, 7));
  EXPECT_TRUE(converts());
  guest[0x180000] = 1;
  EXPECT_FALSE(converts());
  for (const uint32_t offset : {0, 399}) {
    // Byte 0 is 0 already, being the upper half of index 7, so the write itself counts and not a
    // changed value.
    guest[kBuffer + offset] = 0;
    EXPECT_TRUE(converts());
  }
  SetReset(2);
  EXPECT_TRUE(converts());
  processor->EndFrame();

  // A write that comes while the indices are being read.
  processor->may_allocate = [this] { return ++guest[kBuffer], true; };
  EXPECT_TRUE(converts());
  processor->may_allocate = [] { return true; };
  // The indices changed while the conversion before was being made, so that one may not be served
  // again.
  EXPECT_TRUE(converts());
  EXPECT_FALSE(converts());

  // One more than the 200 indices of the draw, which is now too short to be kept.
  test::SetFlag("primitive_processor_cache_min_indices", "201");
  EXPECT_TRUE(converts());
}

}  // namespace
}  // namespace zub::graphics
