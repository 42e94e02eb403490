/*
 * Checks how guest vertices and indices become host buffers. The fixture builds big-endian
 * declarations, shaders and data in guest memory, asks the tracker for a layout, passes that
 * layout on to get a buffer, and reads the buffer back through Lock. Stream and index descriptions
 * take physical addresses, while the calls for user data take virtual ones, hence kView + kMemory
 * there. Several tests depend on the order of writes, draws and AdvanceFrame, because a buffer is
 * reused within a frame and compared with guest writes across frames.
 */
#include "d3d9/guest_shader.h"
#include "microcode_assembler/microcode_assembler.h"
#include "tracker_test.h"

namespace qx4::d3d9 {
namespace {

using testing::ElementsAre;

TEST(VertexElementTest, Decodes) {
  // The format flags are signed, then normalized. Packed fields are read from the low bits up:
  // 0x007F8180 gives the bytes 0x80, 0x81, 0x7F and 0, so -128 and -127 both become -1, then 1 and
  // 0. Missing components are filled with 0, 0, 1 for y, z and w. The 32-bit integers keep their
  // value even when normalized.
  const struct {
    GuestVertexFormat format;
    std::vector<be_u32> words;
    Color expected;
  } kCases[] = {
      {{k_8_8_8_8, true, true}, {0x007F8180}, {-1, -1, 1, 0}},
      {{k_8_8_8_8, true, false}, {0x0102FF80}, {-128, -1, 2, 1}},
      {{k_2_10_10_10, true, true}, {0x8007FE00}, {-1, 1, 0, -1}},
      {{k_2_10_10_10, false, true}, {0x400003FF}, {1, 0, 0, 1 / 3.0f}},
      {{k_10_11_11, false, false}, {3u << 22 | 2 << 11 | 2047}, {2047, 2, 3, 1}},
      {{k_11_11_10, true, false}, {2047u << 21 | 2 << 10 | 512}, {-512, 2, -1, 1}},
      {{k_16_16, false, false}, {0x00020001}, {1, 2, 0, 1}},
      {{k_16_16_16_16, false, false}, {0x0002FFFF, 0x00040003}, {65535, 2, 3, 4}},
      {{k_32, false, true}, {0x80000000}, {2147483648.0f, 0, 0, 1}},
      {{k_32_32, true, true}, {0xFFFFFFFE, 7}, {-2, 7, 0, 1}},
  };
  // The words are stored big-endian, so the cast hands the decoder the same bytes the guest would
  // have in memory.
  for (const auto& [format, words, expected] : kCases) {
    EXPECT_TRUE(MapVertexFormat(format)->convert);
    EXPECT_EQ(
        DecodeVertexElement({.guest = format}, reinterpret_cast<const uint8_t*>(words.data())),
        expected)
        << fmt::format("format {}", format.format);
  }
}

class GeometryTest : public TrackerTest {
 protected:
  struct Element {
    uint16_t stream;
    uint16_t offset;
    xenos::TextureFormat format;
  };

  // Lays the elements directly behind the header, as the tracker reads them, and returns the guest
  // address. Each element gets its own TEXCOORD index, so semantics never collide. With is_integer
  // set, values are not normalized: a 16-bit 5 arrives as 5.0. The 0x400 bytes must hold the
  // longest list, 65 elements.
  uint32_t Declare(const std::vector<Element>& elements) {
    const uint32_t address = memory.AllocKernelMemory(0x400);
    auto* const declaration = memory.TranslateVirtual<GuestVertexDeclaration>(address);
    declaration->element_count = elements.size();
    auto* next = reinterpret_cast<GuestVertexDeclaration::Element*>(declaration + 1);
    uint8_t index = 0;
    for (const auto [stream, offset, format] : elements) {
      *next++ = {stream,
                 offset,
                 GuestVertexDeclaration::Type{.format = format, .is_integer = 1},
                 0,
                 D3DDECLUSAGE_TEXCOORD,
                 index++};
    }
    return address;
  }

  // Builds a shader whose only filled variant is 0. The microcode goes to kMemory, so a second
  // call would overwrite the first shader's code, and vertex data written there would do the same.
  // The program record follows the shader structure, and its offset is counted from the start of
  // the description.
  uint32_t MakeShader(std::string_view text) {
    const Bytes microcode = microcode::GuestBytes(microcode::Assemble(text));
    Write(kMemory, microcode);
    const uint32_t address = memory.AllocKernelMemory(0x800);
    auto* const shader = memory.TranslateVirtual<GuestVertexShader>(address);
    shader->base_address = kView + kMemory;
    shader->description.variants[0].program_offset = sizeof(GuestShaderDescription);
    *reinterpret_cast<GuestShaderDescription::Program*>(shader + 1) = {
        0, static_cast<uint32_t>(microcode.size())};
    return address;
  }

  // Copies the first count items of a vertex or index buffer. A size of 0 locks the whole buffer,
  // and count is not checked against it, so the caller must stay within what the draw filled.
  template <class T>
  static std::vector<T> Contents(auto* buffer, size_t count) {
    void* data;
    EXPECT_EQ(buffer->Lock(0, 0, &data, 0), D3D_OK);
    const std::vector<T> items(static_cast<T*>(data), static_cast<T*>(data) + count);
    buffer->Unlock();
    return items;
  }
};

TEST_F(GeometryTest, ConvertsOnlyTheStreamsThatNeedIt) {
  const VertexLayout* const layout = tracker.GetVertexLayout(
      Declare({{0, 0, k_32_32_FLOAT}, {1, 8, k_32_FLOAT}, {1, 0, k_16_16}}), {8, 12});
  ASSERT_TRUE(layout);
  EXPECT_EQ(layout->stream_count, 2u);
  // Stream 1 takes 12 bytes on the host: 4 for the float and 8 for the 16_16 pair, which becomes
  // two floats. Streams without elements have stride 0 and count as direct.
  EXPECT_THAT(layout->host_stride, ElementsAre(8, 12, 0, 0));
  EXPECT_THAT(layout->direct, ElementsAre(true, false, true, true));

  Write(kMemory, std::array<be_f32, 4>{1, 2, 3, 4});
  EXPECT_THAT(Contents<float>(tracker.GetVertexBuffer({kMemory, 16}, 0, *layout, {0, 2}).buffer, 4),
              ElementsAre(1, 2, 3, 4));
  // Two vertices of 12 bytes. The output follows the declaration's order and not the offsets: the
  // float at offset 8 comes first (0x3F800000 is 1), then 0x00060005 as 5 and 6.
  Write(kMemory + 16, std::array<be_u32, 6>{0x00060005, 0, 0x3F800000, 0x00080007, 0, 0x40000000});
  EXPECT_THAT(
      Contents<float>(tracker.GetVertexBuffer({kMemory + 16, 24}, 1, *layout, {0, 2}).buffer, 6),
      ElementsAre(1, 5, 6, 2, 7, 8));

  Bytes out;
  // The stride of 4 is shorter than the 8-byte element, so neighbours overlap: floats 1, 2, 3 give
  // the vertices (1, 2) and (2, 3). The return value is the host stride.
  EXPECT_EQ(tracker.ConvertUserVertices(kView + kMemory, 2, 4, *layout, out), 8u);
  EXPECT_THAT(
      std::vector(reinterpret_cast<float*>(out.data()), reinterpret_cast<float*>(out.data()) + 4),
      ElementsAre(1, 2, 2, 3));
}

TEST_F(GeometryTest, RemembersWhatItCannotTranslate) {
  // No elements, 65 of them, a stream beyond the four, and a texture format that no vertex can
  // have.
  const std::vector<Element> refused[] = {
      {}, std::vector<Element>(65, {0, 0, k_32_FLOAT}), {{4, 0, k_32_FLOAT}}, {{0, 0, k_DXT1}}};
  for (const std::vector<Element>& elements : refused) {
    const uint32_t declaration = Declare(elements);
    EXPECT_FALSE(tracker.GetVertexLayout(declaration, {4}));
    // The second request must be answered from the remembered refusal, which is why each message
    // below appears once.
    EXPECT_FALSE(tracker.GetVertexLayout(declaration, {4}));
  }
  EXPECT_EQ(log.Count("vertex element on stream 4 (only 4 supported)"), 1u);
  EXPECT_EQ(log.Count("unsupported Xenos vertex format 18 (signed=false, normalized=false)"), 1u);
}

TEST_F(GeometryTest, DerivesALayoutFromAShadersFetches) {
  const uint32_t shader = MakeShader(R"(
      exec
        vfetch_full r1, r0.x, vf0, DataFormat=FMT_32_32_32_FLOAT, Stride=4
        vfetch_mini r2, Offset=3, DataFormat=FMT_8_8_8_8
        vfetch_full r3, r0.x, vf1, DataFormat=FMT_2_10_10_10, Stride=1
        vfetch_mini r4, DataFormat=FMT_16_16_FLOAT
        vfetch_mini r5, DataFormat=FMT_2_10_10_10
        vfetch_mini r6, DataFormat=FMT_2_10_10_10
        vfetch_mini r7, DataFormat=FMT_2_10_10_10
      alloc position
      exece
        max oPos, r1, r1)");
  // Strides and offsets in the microcode count words of 4 bytes, so vf0 has 16 and vf1 has 4. The
  // third stride belongs to no fetch and is left out of the layout.
  const VertexLayout* const layout = tracker.GetShaderVertexLayout(shader, 0, {16, 4, 8});
  ASSERT_TRUE(layout);
  EXPECT_THAT(layout->source_stride, ElementsAre(16, 4, 0, 0));
  // On the host each of the four 2_10_10_10 elements becomes four floats and the 16_16_FLOAT stays
  // at 4 bytes: 4 * 16 + 4 = 68.
  EXPECT_THAT(layout->host_stride, ElementsAre(16, 68, 0, 0));
  // Semantics are derived from format and order. The first three 2_10_10_10 fetches become normal,
  // tangent and binormal, and the fourth falls back to the next free TEXCOORD.
  const std::vector<VertexSemantic> semantics = {
      {D3DDECLUSAGE_POSITION, 0}, {D3DDECLUSAGE_COLOR, 0},   {D3DDECLUSAGE_NORMAL, 0},
      {D3DDECLUSAGE_TEXCOORD, 0}, {D3DDECLUSAGE_TANGENT, 0}, {D3DDECLUSAGE_BINORMAL, 0},
      {D3DDECLUSAGE_TEXCOORD, 1}};
  EXPECT_TRUE(
      std::ranges::equal(layout->elements, semantics, {}, &VertexElementConversion::semantic));
  EXPECT_TRUE(layout->direct[0]);
  // Layouts are cached by shader and strides: equal strides give the same pointer, another stride
  // a layout of its own.
  EXPECT_EQ(tracker.GetShaderVertexLayout(shader, 0, {16, 4, 8}), layout);
  EXPECT_EQ(tracker.GetShaderVertexLayout(shader, 0, {20, 4, 8})->source_stride[0], 20u);
  // User data comes as one stream, so the fetches from vf1 are dropped.
  EXPECT_EQ(tracker.GetUserVertexLayout(0, shader, 0, 16, {})->stream_count, 1u);
}

TEST_F(GeometryTest, DrawsSeeWhatWasWrittenBesideEarlierOnes) {
  tracker.SetProfiling(true);
  const VertexLayout& layout = *tracker.GetVertexLayout(Declare({{0, 0, k_32_FLOAT}}), {4});
  // Returns what the draw would see of vertices first to end, leaving out those before first,
  // which nothing may have filled.
  const auto draw = [&](uint32_t first, uint32_t end) {
    const auto buffer = tracker.GetVertexBuffer({kMemory, 4000}, 0, layout, {first, end}).buffer;
    const std::vector<float> contents = Contents<float>(buffer, end);
    return std::vector(contents.begin() + first, contents.end());
  };
  const auto write = [&](uint32_t vertex, std::array<be_f32, 2> values) {
    Write(kMemory + 4 * vertex, values);
  };
  write(100, {1, 2});
  draw(100, 102);
  write(102, {3, 4});
  write(98, {5, 6});
  EXPECT_THAT(draw(98, 104), ElementsAre(5, 6, 1, 2, 3, 4));
  // The first draw fills two vertices and the second all six of its range, including the two that
  // were there already: 32 bytes.
  EXPECT_EQ(tracker.TakeProfile().vertex_buffers.filled_bytes, 4u * (2 + 6));

  // In the middle of a frame, what was drawn stays until a draw reads something new as well.
  tracker.AdvanceFrame();
  draw(100, 102);
  write(98, {7, 8});
  write(100, {9, 9});
  EXPECT_THAT(draw(100, 102), ElementsAre(1, 2));
  EXPECT_THAT(draw(98, 104), ElementsAre(7, 8, 9, 9, 3, 4));
  tracker.AdvanceFrame();
  // Drops the counts so far, so that the final check covers just one draw of unchanged memory.
  tracker.TakeProfile();
  draw(98, 104);
  EXPECT_EQ(tracker.TakeProfile().vertex_buffers.fills, 0u);
}

// A game binds its ring at another place for each model.
TEST_F(GeometryTest, WhatIsStreamedIsNotKept) {
  constexpr uint32_t kRingSize = 1 << 20;
  const VertexLayout& layout = *tracker.GetVertexLayout(Declare({{0, 0, k_32_FLOAT}}), {4});
  uint32_t place = 0;
  for (uint32_t frame = 0; frame < 100; ++frame) {
    for (uint32_t model = 0; model < 10; ++model) {
      // Counts run from 100 to 106 and shift with the frame, so after a wrap the models land on
      // places not used before.
      const uint32_t count = 100 + (frame + model) % 7;
      if (place + 4 * count > kRingSize / 8) place = 0;
      Write(kMemory + place, std::vector<be_f32>(count, frame + 1.0f));
      // The stream claims the whole rest of the ring, though the draw reads only count vertices at
      // its start.
      const VertexStreamDesc stream = {kMemory + place, kRingSize - place};
      const auto buffer = tracker.GetVertexBuffer(stream, 0, layout, {0, count}).buffer;
      ASSERT_THAT(Contents<float>(buffer, count), testing::Each(frame + 1));
      place += 4 * count;
    }
    tracker.AdvanceFrame();
  }
  // 1000 streams were bound, so the bound fails if a buffer is kept for each.
  EXPECT_LE(Statistic("cache frame", "vb="), 200u);
  EXPECT_EQ(Statistic("MEM private", "largest vb "), 0u);
}

TEST_F(GeometryTest, VerticesMayReachBeyondTheirStride) {
  tracker.SetProfiling(true);
  const VertexLayout& layout = *tracker.GetVertexLayout(Declare({{0, 0, k_32_32_FLOAT}}), {4});
  // Returns the second float of the vertex. Vertex n covers guest bytes 4n to 4n + 8, so vertex 1
  // ends at 12, beyond the 8 bytes of the stream, and shares bytes 4 to 8 with vertex 0.
  const auto draw = [&](uint32_t vertex) {
    const ItemRange drawn{vertex, vertex + 1};
    const auto buffer = tracker.GetVertexBuffer({kMemory, 8}, 0, layout, drawn).buffer;
    return Contents<float>(buffer, 2 * drawn.end).back();
  };
  for (const float value : {5.0f, 6.0f}) {
    draw(0);
    // Changes the second half of vertex 0 together with the whole of vertex 1. Filling vertex 1
    // must not make the old vertex 0 pass for current in the next frame.
    Write(kMemory + 4, std::array<be_f32, 2>{value, value});
    EXPECT_EQ(draw(1), value);
    tracker.AdvanceFrame();
    EXPECT_EQ(draw(0), value);
  }
  draw(1);
  tracker.AdvanceFrame();
  tracker.TakeProfile();
  draw(0);
  draw(1);
  EXPECT_EQ(tracker.TakeProfile().vertex_buffers.fills, 0u);
}

TEST_F(GeometryTest, IndicesAreSwappedAndNameTheirVertices) {
  // Nine bytes hold four whole 16-bit indices or two of 32 bits; the odd byte is ignored.
  const IndexBufferDesc narrow{kMemory, 9, 2};
  const IndexBufferDesc wide{kMemory, 9, 4};
  // The range is the lowest index named to one past the highest: indices 2 and 9 give 2 to 10.
  const auto vertices = [&](const IndexBufferDesc& desc, uint32_t first, uint32_t end) {
    const ItemRange named = tracker.GetIndexBuffer(desc, {first, end}).vertices;
    return std::pair(named.first, named.end);
  };
  Write(kMemory, std::array<be_u16, 5>{1, 2, 9, 4, 0xFFFF});
  EXPECT_THAT(Contents<uint16_t>(tracker.GetIndexBuffer(narrow, {0, 4}).indices, 4),
              ElementsAre(1, 2, 9, 4));
  EXPECT_THAT(Contents<uint32_t>(tracker.GetIndexBuffer(wide, {0, 2}).indices, 2),
              ElementsAre(0x10002, 0x90004));
  EXPECT_EQ(vertices(narrow, 0, 2), std::pair(1u, 3u));
  EXPECT_EQ(vertices(narrow, 1, 3), std::pair(2u, 10u));
  // An end beyond the buffer is cut to its four indices, so 0xFFFF is not read. A range that
  // starts behind them, as in the refusal below, gets no buffer.
  EXPECT_EQ(vertices(narrow, 3, UINT32_MAX), std::pair(4u, 5u));
  EXPECT_EQ(vertices(wide, 0, 2), std::pair(0x10002u, 0x90005u));
  EXPECT_FALSE(tracker.GetIndexBuffer(narrow, {4, 5}).indices);

  Write(kMemory, std::array<be_u16, 1>{7});
  tracker.AdvanceFrame();
  EXPECT_EQ(vertices(narrow, 0, 2), std::pair(2u, 8u));

  Bytes out;
  EXPECT_TRUE(tracker.CopyUserIndices(kView + kMemory, 2, 2, {}, out));
  EXPECT_THAT(out, ElementsAre(7, 0, 2, 0));
}

TEST_F(GeometryTest, StripsThatEndAtAnIndexAreLists) {
  using enum xenos::PrimitiveType;
  constexpr uint32_t kEnd = 99;
  // Each index owns a fixed group of corners, three for triangles and two for lines, filled once
  // it completes a primitive. The strip 1, 2, 3, 4 gives 0 0 0, 0 0 0, 1 2 3, 3 2 4, where the
  // swap keeps the winding. Starts and kEnd leave zeros, which draw nothing.
  const std::pair<xenos::PrimitiveType, std::vector<uint16_t>> kCases[] = {
      {kTriangleStrip, {0, 0, 0, 0, 0, 0, 1, 2, 3, 3, 2, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 6, 7}},
      {kTriangleFan, {0, 0, 0, 0, 0, 0, 1, 2, 3, 1, 3, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 6, 7}},
      {kLineStrip, {0, 0, 1, 2, 2, 3, 3, 4, 0, 0, 0, 0, 5, 6, 6, 7}}};
  const std::array<be_u16, 9> indices = {8, 1, 2, 3, 4, kEnd, 5, 6, 7};
  for (const auto& [type, list] : kCases) {
    const SplitStrips strips{type, kEnd};
    // They may grow in the middle of a strip.
    for (const auto& [count, last_vertex] : {std::pair(3u, 3u), std::pair(8u, 7u)}) {
      Write(kMemory, std::span(indices).first(count + 1));
      // The range starts behind the leading 8. Neither that, nor kEnd, nor the filler zeros may
      // widen the vertex range, while the list itself starts at corner 0.
      const auto [buffer, first, vertices] =
          tracker.GetIndexBuffer({kMemory, 18}, {1, count + 1}, strips);
      EXPECT_EQ(first, 0u);
      EXPECT_EQ(vertices.first, 1u);
      EXPECT_EQ(vertices.end, last_vertex + 1);
      const size_t corners = count * strips.corners();
      EXPECT_EQ(Contents<uint16_t>(buffer, corners),
                std::vector(list.begin(), list.begin() + corners));
    }
    Bytes out;
    EXPECT_TRUE(tracker.CopyUserIndices(kView + kMemory + 2, 8, 2, strips, out));
    EXPECT_EQ(std::memcmp(out.data(), list.data(), out.size()), 0);
  }
}

TEST_F(GeometryTest, WildAddressesAndSizesAreRefusedWithAMessage) {
  constexpr uint32_t kUnallocated = 0x50000000;
  const VertexLayout& layout = *tracker.GetVertexLayout(Declare({{0, 0, k_32_FLOAT}}), {4});
  // The element lies 0xFFFC bytes into the vertex, so a stream that starts inside memory still
  // reads past its end at 0x20000000.
  const VertexLayout& far = *tracker.GetVertexLayout(Declare({{0, 0xFFFC, k_32_FLOAT}}), {4});
  const VertexLayout& growing =
      *tracker.GetVertexLayout(Declare(std::vector<Element>(16, {0, 0, k_2_10_10_10})), {4});
  Bytes out;
  EXPECT_FALSE(tracker.GetVertexLayout(kUnallocated, {4}));
  EXPECT_FALSE(tracker.GetVertexBuffer({0x1FFFFFF0, 32}, 0, layout, {0, 8}).buffer);
  EXPECT_FALSE(tracker.GetVertexBuffer({0x1FFFF000, 32}, 0, far, {0, 1}).buffer);
  // The source is within memory, but 0xFFFFFF vertices growing from 4 to 256 bytes would need
  // almost 4 GB. This refusal is not among the six messages counted below.
  EXPECT_FALSE(tracker.GetVertexBuffer({kMemory, 0x3FFFFFC}, 0, growing, {0, UINT32_MAX}).buffer);
  EXPECT_FALSE(tracker.GetIndexBuffer({0x1FFFFFFE, 8}, {0, 2}).indices);
  // In 32 bits this count times this stride would wrap to 1, so the size has to be judged without
  // wrapping.
  EXPECT_FALSE(tracker.ConvertUserVertices(kView + kMemory, UINT32_MAX, UINT32_MAX, layout, out));
  EXPECT_FALSE(tracker.CopyUserIndices(kUnallocated + 4, 3, 2, {}, out));
  EXPECT_EQ(log.Count("outside guest memory"), 6u);
  EXPECT_FALSE(tracker.GetShaderVertexLayout(kUnallocated, 0, {4}));
  // The same stream is fine as long as the draw stays inside: four vertices end exactly at
  // 0x20000000. What is read counts, not the size claimed.
  for (const uint32_t count : {2, 4}) {
    EXPECT_TRUE(tracker.GetVertexBuffer({0x1FFFFFF0, 32}, 0, layout, {0, count}).buffer);
  }
}

}  // namespace
}  // namespace qx4::d3d9
