// What command lists do, one kind of command at a time.
#include <algorithm>
#include <numeric>
#include <thread>

#include "graphics_test.h"
#include "shader_assembler.h"
#include "shaders/full_screen_vs.h"
#include "shaders/gradient_ps.h"
#include "shaders/guest_patch_hs.h"
#include "shaders/guest_patch_vs.h"

namespace {

using namespace test_device;

// As large as the target, so positions from -1 to 1 span its 4 texels each way.
constexpr D3D12_VIEWPORT kViewport{0, 0, 4, 4, 0, 1};
constexpr D3D12_RECT kWholeTarget{0, 0, 4, 4};

// Multiplying by 7 makes the 256 bytes of a block all different, and i / 256 shifts each block by
// one: byte 0 is 0, byte 256 is 1. A copy that is off by a row or a whole block therefore shows.
std::vector<uint8_t> Pattern(size_t size) {
  std::vector<uint8_t> bytes(size);
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<uint8_t>(i * 7 + i / 256);
  return bytes;
}

// A 4x4 target, and a pipeline that fills it with a gradient from a root constant.
class CommandsTest : public GraphicsTest {
 protected:
  CommandsTest() {
    TestDevice& gpu = device();
    const D3D12_ROOT_PARAMETER parameters[] = {
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS, .Constants = {0, 0, 1}}};
    root_signature = gpu.CreateRootSignature(parameters);
    pipeline = gpu.CreatePipeline(
        PlainPipeline(root_signature.Get(), Code(full_screen_vs), Code(gradient_ps)));
    target = gpu.CreateTexture(
        TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 4, 4, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
    // More than the fixture needs. Tests put views of their own at 1 and 2.
    targets = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 8);
    view = targets.Next().cpu;
    gpu->CreateRenderTargetView(target.Get(), nullptr, view);
  }

  // Sets what a draw needs except the root constant. Setting the root signature discards root
  // arguments, so a constant has to be set after this call, and so does any other pipeline, target
  // or topology.
  void Prepare(ID3D12GraphicsCommandList& list, const D3D12_RECT& scissor) {
    list.OMSetRenderTargets(1, &view, FALSE, nullptr);
    list.RSSetViewports(1, &kViewport);
    list.RSSetScissorRects(1, &scissor);
    list.SetGraphicsRootSignature(root_signature.Get());
    list.SetPipelineState(pipeline.Get());
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  }

  ComPtr<ID3D12RootSignature> root_signature;
  ComPtr<ID3D12PipelineState> pipeline;
  ComPtr<ID3D12Resource> target;
  Descriptors targets;
  D3D12_CPU_DESCRIPTOR_HANDLE view;
};

TEST_F(CommandsTest, DrawsAndClearsKeepTheirOrderAndTheirRectangles) {
  TestDevice& gpu = device();
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    const float red[] = {1, 0, 0, 1};
    const float green[] = {0, 1, 0, 1};
    // Reaches past the target, so only the last texel, 3, 3, is cleared.
    const D3D12_RECT corner{3, 3, 9, 9};
    // Starts left of the target and ends after the second row, so the lower two rows keep the red
    // of the clear.
    const D3D12_RECT upper_half{-5, 0, 4, 2};
    list.ClearRenderTargetView(view, green, 0, nullptr);
    // Covers the green one. If the two changed places, the lower rows would be green.
    list.ClearRenderTargetView(view, red, 0, nullptr);
    Prepare(list, upper_half);
    const float blue = 0.5f;
    list.SetGraphicsRoot32BitConstants(0, 1, &blue, 0);
    list.DrawInstanced(3, 1, 0, 0);
    list.ClearRenderTargetView(view, green, 1, &corner);
  });
  // Texel centres lie at 1/8, 3/8, 5/8 and 7/8, which come out as 0x20, 0x60, 0x9F and 0xDF. Red
  // is the lowest byte, and the constant 0.5 gives 0x80 in blue.
  const auto texels =
      As<uint32_t>(gpu.ReadTexture(target.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET));
  constexpr uint32_t kRed = 0xFF0000FF;
  constexpr uint32_t kGreen = 0xFF00FF00;
  // Red grows to the right and green downwards, in eighths.
  const std::vector<uint32_t> expected{
      0xFF802020, 0xFF802060, 0xFF80209F, 0xFF8020DF, 0xFF806020, 0xFF806060,
      0xFF80609F, 0xFF8060DF, kRed,       kRed,       kRed,       kRed,
      kRed,       kRed,       kRed,       kGreen,
  };
  EXPECT_EQ(texels, expected);
}

// The layer would complain of either.
TEST_F(CommandsTest, ScissorsEndWithTheirTargetsAndViewportsWithTheDriver) {
  TestDevice& gpu = device();
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    // Starts above the target and ends far beyond it. Only the left edge at column 2 should have
    // any effect.
    Prepare(list, {2, -5, 30000, 30000});
    list.DrawInstanced(3, 1, 0, 0);
    // Within the 32767 that D3D12 allows as a viewport bound, but above the 16384 that is a common
    // limit of Vulkan drivers.
    const D3D12_VIEWPORT too_large{0, 0, 24576, 24576, 0, 1};
    list.RSSetScissorRects(1, &kWholeTarget);
    list.RSSetViewports(1, &too_large);
    list.DrawInstanced(3, 1, 0, 0);
  });
  const auto pixels =
      As<uint32_t>(gpu.ReadTexture(target.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET));
  // i % 4 is the texel's column.
  for (size_t i = 0; i < pixels.size(); ++i) EXPECT_EQ(pixels[i] != 0, i % 4 >= 2) << i;
}

TEST_F(CommandsTest, ClearsReachAllOfATextureInTheirOrder) {
  TestDevice& gpu = device();
  // One texture by two views, and a depth buffer that covers a quarter of it.
  const auto texture = gpu.CreateTexture(
      TextureDesc(DXGI_FORMAT_R8G8B8A8_TYPELESS, 4, 4, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
  const auto depth = gpu.CreateTexture(
      TextureDesc(DXGI_FORMAT_D32_FLOAT, 2, 2, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL));
  Descriptors depth_views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1);
  const D3D12_CPU_DESCRIPTOR_HANDLE colors = targets.At(1).cpu;
  const D3D12_CPU_DESCRIPTOR_HANDLE integers = targets.At(2).cpu;
  const D3D12_CPU_DESCRIPTOR_HANDLE depths = depth_views.At(0).cpu;
  D3D12_RENDER_TARGET_VIEW_DESC desc{.Format = DXGI_FORMAT_R8G8B8A8_UNORM,
                                     .ViewDimension = D3D12_RTV_DIMENSION_TEXTURE2D};
  gpu->CreateRenderTargetView(texture.Get(), &desc, colors);
  desc.Format = DXGI_FORMAT_R8G8B8A8_UINT;
  gpu->CreateRenderTargetView(texture.Get(), &desc, integers);
  gpu->CreateDepthStencilView(depth.Get(), nullptr, depths);
  // The plain pipeline names no depth format. It has to match the depth view that is bound with
  // it.
  auto pipeline_desc = PlainPipeline(root_signature.Get(), Code(full_screen_vs), Code(gradient_ps));
  pipeline_desc.DSVFormat = DXGI_FORMAT_D32_FLOAT;
  const auto with_depth = gpu.CreatePipeline(pipeline_desc);

  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    const float ones[] = {1, 1, 1, 1};
    Prepare(list, {0, 0, 1, 1});
    list.SetPipelineState(with_depth.Get());
    list.OMSetRenderTargets(1, &colors, FALSE, &depths);
    list.DrawInstanced(3, 1, 0, 0);
    // Writes the integer 1 to each byte, over the pixel drawn before and also outside the 2x2 area
    // that the depth buffer covers.
    list.ClearRenderTargetView(integers, ones, 0, nullptr);
    const D3D12_RECT second_pixel{1, 0, 2, 1};
    list.RSSetScissorRects(1, &second_pixel);
    // The targets are not bound again after the clear through the other view, and the draw still
    // has to find them.
    list.DrawInstanced(3, 1, 0, 0);
  });
  std::vector<uint32_t> expected(16, 0x01010101);
  // The second pixel of the first row: red is 3/8 or 0x60, green 1/8 or 0x20, and blue 0.
  expected[1] = 0xFF002060;
  EXPECT_EQ(As<uint32_t>(gpu.ReadTexture(texture.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET)),
            expected);

  // Here the clear comes first and a draw with the small depth buffer follows. If the clear were
  // cut down to the area of that draw, the outer texels would keep the ones from before.
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    const float black[4] = {};
    list.ClearRenderTargetView(colors, black, 0, nullptr);
    Prepare(list, {0, 0, 1, 1});
    list.SetPipelineState(with_depth.Get());
    list.OMSetRenderTargets(1, &colors, FALSE, &depths);
    list.DrawInstanced(3, 1, 0, 0);
  });
  expected.assign(16, 0);
  expected[0] = 0xFF002020;
  EXPECT_EQ(As<uint32_t>(gpu.ReadTexture(texture.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET)),
            expected);

  // No draw at all, only clears through both views. The integers must cover the first black, and
  // the last clear must touch its one pixel alone.
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    const float black[4] = {};
    const float ones[] = {1, 1, 1, 1};
    list.ClearRenderTargetView(colors, black, 0, nullptr);
    list.ClearRenderTargetView(integers, ones, 0, nullptr);
    const D3D12_RECT first_pixel{0, 0, 1, 1};
    list.ClearRenderTargetView(colors, black, 1, &first_pixel);
  });
  expected.assign(16, 0x01010101);
  expected[0] = 0;
  EXPECT_EQ(As<uint32_t>(gpu.ReadTexture(texture.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET)),
            expected);
}

// Guest vertices that are to vanish with their primitives have no number for w.
TEST_F(CommandsTest, PrimitivesWithAVertexNowhereAreDropped) {
  TestDevice& gpu = device();
  // Vertices 0, 1 and 2 land at (-1, -1), (3, -1) and (-1, 3), one triangle that covers the whole
  // target.
  const std::string numbers =
      "dcl_input_sgv v0.x uint vertex_id\ndcl_output o0.xyzw\ndcl_output_siv o1.xyzw position\n"
      "dcl_temps 2\nand r0.x, v0.x, l(1)\nushr r0.y, v0.x, l(1)\nutof r0.xy, r0.xy\n"
      "mov o0, l(0, 0, 0, 0)\nmad o1.xy, r0.xy, l(4.0, 4.0, 0, 0), l(-1.0, -1.0, 0, 0)\n"
      "mov o1.z, l(0.5)\nmov o1.w, l(1.0)\n";
  const std::vector<uint8_t> pixel =
      shader_assembler::Assemble("ps", "dcl_output o0.xyzw\nmov o0, l(1.0, 1.0, 1.0, 1.0)\nret\n");
  // -1 matches no vertex number, so the first round draws the triangle whole. It shows that the
  // black of the other three comes from the bad vertex and not from a broken shader.
  for (int nowhere = -1; nowhere < 3; ++nowhere) {
    // 0x7FC00000 are the bits of a NaN. One vertex at a time gets it as w, since the primitive
    // must vanish whichever corner it is.
    const std::vector<uint8_t> vertex = shader_assembler::Assemble(
        "vs", numbers + "ieq r1.x, v0.x, l(" + std::to_string(nowhere) +
                  ")\nif_nz r1.x\nmov o1.w, l(0x7FC00000)\nendif\nret\n");
    const auto pipeline =
        gpu.CreatePipeline(PlainPipeline(root_signature.Get(), Code(vertex), Code(pixel)));
    ASSERT_TRUE(pipeline);
    // Clears anew each round, because the first leaves the target white and a dropped triangle
    // would not change that.
    gpu.Run([&](ID3D12GraphicsCommandList& list) {
      const float black[4] = {};
      list.ClearRenderTargetView(view, black, 0, nullptr);
      Prepare(list, kWholeTarget);
      list.SetPipelineState(pipeline.Get());
      list.DrawInstanced(3, 1, 0, 0);
    });
    EXPECT_EQ(As<uint32_t>(gpu.ReadTexture(target.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET)),
              std::vector<uint32_t>(16, nowhere < 0 ? 0xFFFFFFFF : 0))
        << nowhere;
  }
}

// A guest's vertex shader runs as a domain shader behind the runtime's own stages.
TEST_F(CommandsTest, CompiledDomainShadersFollowBuiltInHullShaders) {
  TestDevice& gpu = device();
  // Corner n lies at (n & 1, n >> 1) in a square twice the target's size.
  std::string domain =
      "dcl_input_control_points 3\ndcl_domain 2\ndcl_input vicp[3][0].x\ndcl_input vDomain.xyz\n"
      "dcl_output o0.xyzw\ndcl_output_siv o1.xyzw position\ndcl_temps 2\n"
      "mov r1, l(-1.0, 1.0, 0.5, 1.0)\n";
  for (const std::string corner : {"0", "1", "2"}) {
    // Adds this corner's offset to r1, weighted by its share of vDomain: x for corner 0, y for 1,
    // z for 2. The shares add up to 1 and r1 starts at (-1, 1), so the corners lie at (-1, 1), (3,
    // 1) and (-1, -3).
    domain +=
        "ftou r0.x, vicp[" + corner + "][0].x\nushr r0.y, r0.x, l(1)\nand r0.x, r0.x, l(1)\n" +
        "utof r0.xy, r0.xy\nmul r0.xy, r0.xy, l(4.0, -4.0, 0, 0)\nmad r1.xy, r0.xy, vDomain." +
        "xyz"[corner[0] - '0'] + ", r1.xy\n";
  }
  // Hands on the three shares as the colour, so that a texel tells how near it is to each corner.
  const std::vector<uint8_t> shader = shader_assembler::Assemble(
      "ds", domain + "mov o0.xyz, vDomain.xyz\nmov o0.w, l(1.0)\nmov o1, r1\nret\n");
  const std::vector<uint8_t> pixel = shader_assembler::Assemble(
      "ps", "dcl_input_ps v0.xyzw linear\ndcl_output o0.xyzw\nmov o0, v0\nret\n");
  auto desc = PlainPipeline(root_signature.Get(), Code(guest_patch_vs), Code(pixel));
  desc.HS = Code(guest_patch_hs);
  desc.DS = Code(shader);
  // Has to agree with the patch list set while recording, which replaces the triangle list from
  // Prepare.
  desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH;
  // Drawn once with each side culled. A winding turned round on the way through the stages would
  // swap the two results.
  for (const D3D12_CULL_MODE cull : {D3D12_CULL_MODE_BACK, D3D12_CULL_MODE_FRONT}) {
    desc.RasterizerState.CullMode = cull;
    const auto tessellated = gpu.CreatePipeline(desc);
    ASSERT_TRUE(tessellated);
    gpu.Run([&](ID3D12GraphicsCommandList& list) {
      const float black[4] = {};
      list.ClearRenderTargetView(view, black, 0, nullptr);
      Prepare(list, kWholeTarget);
      list.SetPipelineState(tessellated.Get());
      list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST);
      list.DrawInstanced(3, 1, 0, 0);
    });
    const auto texels =
        As<uint32_t>(gpu.ReadTexture(target.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET));
    // The corners go clockwise, and so do the triangles between them.
    const bool is_visible = cull == D3D12_CULL_MODE_BACK;
    // The target is half the square's width, so the first centre has shares of 1/16 for corners 1
    // and 2, or 0x10, and 7/8 for corner 0, or 0xDF.
    EXPECT_EQ(texels[0], is_visible ? 0xFF1010DF : 0);
    // The far end of the first row: 7/16 of corner 1 makes green 0x70, and half of corner 0 makes
    // red 0x80. Texel 12, at the foot of the first column, has corner 2's blue in place of the
    // green.
    EXPECT_EQ(texels[3], is_visible ? 0xFF107080 : 0);
    EXPECT_EQ(texels[12], is_visible ? 0xFF701080 : 0);
  }
}

TEST_F(CommandsTest, TexturesKeepWhatIsCopiedIntoThem) {
  struct Case {
    DXGI_FORMAT format;
    UINT width;
    UINT height;
    UINT depth = 1;
  };
  // Odd widths leave rows that need padding in a buffer, and the block formats count rows in
  // blocks. The last case has depth.
  constexpr Case kCases[] = {
      {DXGI_FORMAT_R8_UNORM, 7, 3},           {DXGI_FORMAT_R16G16_TYPELESS, 5, 5},
      {DXGI_FORMAT_R10G10B10A2_UNORM, 64, 2}, {DXGI_FORMAT_B5G6R5_UNORM, 9, 4},
      {DXGI_FORMAT_R32G32B32A32_FLOAT, 3, 3}, {DXGI_FORMAT_BC1_UNORM, 10, 6},
      {DXGI_FORMAT_BC3_UNORM, 4, 12},         {DXGI_FORMAT_R16_UINT, 3, 5, 4},
  };
  TestDevice& gpu = device();
  for (const Case& test : kCases) {
    D3D12_RESOURCE_DESC desc = TextureDesc(test.format, test.width, test.height);
    if (test.depth > 1) {
      desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
      desc.DepthOrArraySize = test.depth;
    }
    UINT rows;
    UINT64 row_size;
    // Gives rows and their length without padding. For BC1 at 10x6 that is 2 rows of 3 blocks, 24
    // bytes each, so 48 bytes in all.
    gpu->GetCopyableFootprints(&desc, 0, 1, 0, nullptr, &rows, &row_size, nullptr);
    const std::vector<uint8_t> bytes = Pattern(rows * test.depth * row_size);
    const auto texture = gpu.CreateTexture(desc, bytes);
    const auto copy = gpu.CreateTexture(desc);
    // Comes before the copy, because afterwards the zeros of a new texture could no longer be
    // seen.
    EXPECT_EQ(gpu.ReadTexture(copy.Get(), D3D12_RESOURCE_STATE_COPY_DEST),
              std::vector<uint8_t>(bytes.size()))
        << "new, format " << test.format;
    gpu.Run([&](ID3D12GraphicsCommandList& list) { list.CopyResource(copy.Get(), texture.Get()); });
    EXPECT_EQ(gpu.ReadTexture(copy.Get(), D3D12_RESOURCE_STATE_COPY_DEST), bytes)
        << "format " << test.format;
  }
}

TEST_F(CommandsTest, CopiesTakeTheirBoxAndSubresource) {
  TestDevice& gpu = device();
  D3D12_RESOURCE_DESC desc = TextureDesc(DXGI_FORMAT_R32_UINT, 8, 8);
  desc.DepthOrArraySize = 2;
  desc.MipLevels = 2;
  const auto texture = gpu.CreateTexture(desc);
  // Numbered texels; rows are 256 bytes apart.
  std::vector<uint32_t> words(64 * 8);
  std::iota(words.begin(), words.end(), 0);
  const auto source = gpu.CreateUpload(Bytes(words));
  const auto result = gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 4096);
  // Levels are counted within a layer first: level 1 + layer 1 * 2 levels = 3.
  constexpr UINT kLevel1OfLayer1 = 3;
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    const D3D12_TEXTURE_COPY_LOCATION upload{source.Get(),
                                             D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
                                             {{0, {DXGI_FORMAT_R32_UINT, 8, 8, 1, 256}}}};
    const D3D12_TEXTURE_COPY_LOCATION level{texture.Get(),
                                            D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX,
                                            {.SubresourceIndex = kLevel1OfLayer1}};
    // Placed at 512, which D3D12 requires as a multiple for textures in buffers. That also leaves
    // the first bytes free for the buffer copies below.
    const D3D12_TEXTURE_COPY_LOCATION download{result.Get(),
                                               D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
                                               {{512, {DXGI_FORMAT_R32_UINT, 4, 4, 1, 256}}}};
    // Takes columns 5 and 6 of rows 6 and 7; the right and bottom edges are excluded.
    const D3D12_BOX box{5, 6, 0, 7, 8, 1};
    list.CopyTextureRegion(&level, 1, 2, 0, &upload, &box);
    const D3D12_RESOURCE_BARRIER barrier =
        Transition(texture.Get(), D3D12_RESOURCE_STATE_COPY_DEST, D3D12_RESOURCE_STATE_COPY_SOURCE);
    list.ResourceBarrier(1, &barrier);
    list.CopyTextureRegion(&download, 0, 0, 0, &level, nullptr);
    // The validation layer would tell if the second could overtake the first.
    list.CopyBufferRegion(result.Get(), 0, source.Get(), 0, 8);
    // Writes the same 8 bytes as the copy before, with no barrier between. The later one has to
    // win, and byte 40 is word 10, so 10 and 11 are expected.
    list.CopyBufferRegion(result.Get(), 0, source.Get(), 40, 8);
  });
  const auto bytes = As<uint32_t>(gpu.Read(result.Get()));
  EXPECT_EQ(bytes[0], 10u);
  EXPECT_EQ(bytes[1], 11u);
  const uint32_t* rows = &bytes[512 / 4];
  EXPECT_EQ(rows[0], 0u);  // new textures are zeroed
  // The box went to column 1 of row 2. A row is 64 words, so its first texel holds 6 * 64 + 5 =
  // 389.
  EXPECT_EQ(rows[2 * 64 + 1], 6 * 64 + 5u);
  EXPECT_EQ(rows[2 * 64 + 2], 6 * 64 + 6u);
  EXPECT_EQ(rows[3 * 64 + 1], 7 * 64 + 5u);
  // Column 3 lies just right of the two copied columns and must still be zero.
  EXPECT_EQ(rows[3 * 64 + 3], 0u);
}

TEST_F(CommandsTest, IntegerTargetsAreClearedToIntegers) {
  struct Case {
    DXGI_FORMAT format;
    float color;
    uint32_t expected;
  };
  // 4294967040 is the largest float below 2^32 and has to arrive exactly. 5e9 is too large and
  // stops at the maximum, and -3 stops at 0 where there is no sign. The last case keeps the bits
  // of the float -3.
  constexpr Case kCases[] = {
      {DXGI_FORMAT_R32_UINT, 4294967040.0f, 0xFFFFFF00},
      {DXGI_FORMAT_R32_UINT, 5e9f, 0xFFFFFFFF},
      {DXGI_FORMAT_R32_UINT, -3, 0},
      {DXGI_FORMAT_R32_SINT, -3, 0xFFFFFFFD},
      {DXGI_FORMAT_R32_FLOAT, -3, 0xC0400000},
  };
  TestDevice& gpu = device();
  for (const Case& test : kCases) {
    const auto texture =
        gpu.CreateTexture(TextureDesc(test.format, 2, 1, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
    // The same descriptor is written again for each case, so a clear must use the view as it is
    // when the clear is recorded.
    gpu->CreateRenderTargetView(texture.Get(), nullptr, targets.At(1).cpu);
    gpu.Run([&](ID3D12GraphicsCommandList& list) {
      const float color[] = {test.color, 0, 0, 0};
      list.ClearRenderTargetView(targets.At(1).cpu, color, 0, nullptr);
    });
    const auto texels =
        As<uint32_t>(gpu.ReadTexture(texture.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET));
    EXPECT_EQ(texels, std::vector<uint32_t>(2, test.expected)) << test.color;
  }
}

TEST_F(CommandsTest, SeveralThreadsUseTheDeviceAtOnce) {
  constexpr int kRounds = 20;
  TestDevice& gpu = device();
  std::vector<std::jthread> makers;
  for (int i = 0; i < 3; ++i) {
    // Each thread has a descriptor heap of its own but shares the device and the root signature
    // with the others. Textures and buffers are released within the round, so memory is also given
    // back while the main thread draws.
    makers.emplace_back([&] {
      Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
      for (int round = 0; round < kRounds; ++round) {
        EXPECT_TRUE(gpu.CreatePipeline(
            PlainPipeline(root_signature.Get(), Code(full_screen_vs), Code(gradient_ps))));
        const auto texture = gpu.CreateTexture(
            TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 8, 8, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
        gpu->CreateRenderTargetView(texture.Get(), nullptr, views.At(0).cpu);
        gpu.CreateBuffer(D3D12_HEAP_TYPE_UPLOAD, 4096);
      }
    });
  }
  for (int round = 0; round < kRounds; ++round) {
    gpu.Run([&](ID3D12GraphicsCommandList& list) {
      Prepare(list, kWholeTarget);
      const float blue = 1;
      list.SetGraphicsRoot32BitConstants(0, 1, &blue, 0);
      list.DrawInstanced(3, 1, 0, 0);
    });
  }
  // Destroying the threads joins them, so none still uses the device when the result is read.
  makers.clear();
  const auto texels =
      As<uint32_t>(gpu.ReadTexture(target.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET));
  // The first texel has 1/8 in red and green, and the constant 1 gives full blue.
  EXPECT_EQ(texels[0], 0xFFFF2020u);
}

TEST_F(CommandsTest, QueriesCountSamples) {
  TestDevice& gpu = device();
  constexpr D3D12_QUERY_TYPE kType = D3D12_QUERY_TYPE_OCCLUSION;
  const D3D12_QUERY_HEAP_DESC desc{D3D12_QUERY_HEAP_TYPE_OCCLUSION, 4, 0};
  ComPtr<ID3D12QueryHeap> queries;
  ASSERT_EQ(gpu->CreateQueryHeap(&desc, IID_PPV_ARGS(queries.ReleaseAndGetAddressOf())), S_OK);
  // Bytes that are not zero, to be copied over earlier results, so that a count the second resolve
  // failed to write would show.
  const auto results = gpu.CreateUpload(Pattern(32));
  const auto read = gpu.CreateBuffer(D3D12_HEAP_TYPE_READBACK, 32);
  void* data = nullptr;
  // Stays mapped through both runs, and counts() reads whatever the buffer holds at the moment of
  // the call.
  read->Map(0, nullptr, &data);
  const auto counts = [data] {
    const auto* first = static_cast<const UINT64*>(data);
    return std::vector<UINT64>(first, first + 4);
  };
  // The target is 4 texels wide with one sample each, so a query over n rows counts 4 * n.
  const auto draw_rows = [this](ID3D12GraphicsCommandList& list, LONG rows) {
    Prepare(list, {0, 0, 4, rows});
    list.DrawInstanced(3, 1, 0, 0);
  };
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    // Runs only queries 1 and 2 but resolves all four, so the two outer ones have never been
    // begun.
    for (LONG i = 1; i < 3; ++i) {
      list.BeginQuery(queries.Get(), kType, i);
      draw_rows(list, i);
      list.EndQuery(queries.Get(), kType, i);
    }
    list.ResolveQueryData(queries.Get(), kType, 0, 4, read.Get(), 0);
  });
  // Queries that never ran have counted nothing.
  EXPECT_EQ(counts(), (std::vector<UINT64>{0, 4, 8, 0}));

  // One is used again, for several draws with a copy between them. The others keep their results.
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    list.BeginQuery(queries.Get(), kType, 1);
    draw_rows(list, 1);
    // Copies cannot run inside a Vulkan render pass, so the drawing is interrupted while the query
    // is open. Both parts must be counted: 4 + 8 = 12.
    list.CopyBufferRegion(read.Get(), 0, results.Get(), 0, 32);
    draw_rows(list, 2);
    list.EndQuery(queries.Get(), kType, 1);
    // Begun and ended with no draw between, which must give 0.
    list.BeginQuery(queries.Get(), kType, 3);
    list.EndQuery(queries.Get(), kType, 3);
    list.ResolveQueryData(queries.Get(), kType, 0, 4, read.Get(), 0);
  });
  // Query 1 counts from zero again and does not add to its earlier 4. Query 2 was not run this
  // time and still gives 8.
  EXPECT_EQ(counts(), (std::vector<UINT64>{0, 12, 8, 0}));
}

}  // namespace
