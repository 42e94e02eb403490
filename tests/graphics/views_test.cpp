// What shaders read and write through each kind of view.
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <thread>

#include "graphics_test.h"
#include "shader_assembler.h"
#include "shaders/full_screen_vs.h"
#include "shaders/probe_cs.h"

namespace {

using namespace test_device;

// Writes known bytes into textures and buffers, looks at them through different views and compares
// what shaders get. ViewsTest keeps the descriptors, root signature and result buffer for one
// compute shader: a test fills the slots it cares about, and Probe dispatches once and returns
// four rows of floats. Slots keep their views between calls to Probe, so a test must overwrite
// those that should change. The tests that need other shaders assemble them from text and build
// their own pipelines, and ReadSamples does so to bring the samples of a depth target back to the
// CPU.
constexpr D3D12_VIEWPORT kViewport{0, 0, 4, 4, 0, 1};
// Drawing needs a scissor rectangle even when nothing is to be cut off, because in D3D12 one that
// was never set is empty.
constexpr D3D12_RECT kWholeTarget{0, 0, 4, 4};

// Runs the probe on six views: two constant buffers' table, three resources and the results.
class ViewsTest : public GraphicsTest {
 protected:
  // Builds what stays the same for each Probe. The result view is written here, so tests only fill
  // the source slots 0 to 2 and the constant buffer's slot 4.
  ViewsTest()
      : views(device().CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 16)),
        samplers(device().CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, 1)),
        results(device().CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 64,
                                      D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS)) {
    TestDevice& gpu = device();
    // Appending places each range behind the one before: t0 to t2 in slots 0 to 2, u0 in slot 3
    // and b1 in slot 4. Tests write their views by these slot numbers.
    const D3D12_DESCRIPTOR_RANGE view_ranges[] = {
        {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 3, 0, 0, 0},
        {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0, 0, D3D12_DESCRIPTOR_RANGE_OFFSET_APPEND},
        {D3D12_DESCRIPTOR_RANGE_TYPE_CBV, 1, 1, 0, D3D12_DESCRIPTOR_RANGE_OFFSET_APPEND},
    };
    const D3D12_DESCRIPTOR_RANGE sampler_range{D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 1, 0, 0, 0};
    // The order gives the indices that Probe uses: 0 for the single constant in b0, 1 for the
    // views and 2 for the sampler.
    const D3D12_ROOT_PARAMETER parameters[] = {
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS, .Constants = {0, 0, 1}},
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
         .DescriptorTable = {3, view_ranges}},
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
         .DescriptorTable = {1, &sampler_range}},
    };
    root_signature = gpu.CreateRootSignature(parameters);
    pipeline = gpu.CreatePipeline(root_signature.Get(), Code(probe_cs));
    // Four elements of 16 bytes cover the 64 bytes of the result buffer, one for each row that
    // Probe returns.
    const D3D12_UNORDERED_ACCESS_VIEW_DESC desc{.Format = DXGI_FORMAT_R32G32B32A32_FLOAT,
                                                .ViewDimension = D3D12_UAV_DIMENSION_BUFFER,
                                                .Buffer = {.NumElements = 4}};
    gpu->CreateUnorderedAccessView(results.Get(), nullptr, &desc, views.At(3).cpu);
  }

  // Hands word to the shader as a root constant and returns the result buffer as four rows. Going
  // by what the tests expect, the first three rows come from t0, t1 and t2 and the last from b1,
  // while word is the index of the first of two words read from t2.
  std::array<std::array<float, 4>, 4> Probe(UINT word = 0) {
    device().Run([&](ID3D12GraphicsCommandList& list) {
      ID3D12DescriptorHeap* const heaps[] = {views.heap.Get(), samplers.heap.Get()};
      // Both heaps go in one call, because a second call would replace the first one's heap, and
      // they go before the tables that point into them.
      list.SetDescriptorHeaps(2, heaps);
      list.SetPipelineState(pipeline.Get());
      list.SetComputeRootSignature(root_signature.Get());
      list.SetComputeRoot32BitConstants(0, 1, &word, 0);
      list.SetComputeRootDescriptorTable(1, views.At(0).gpu);
      list.SetComputeRootDescriptorTable(2, samplers.At(0).gpu);
      list.Dispatch(1, 1, 1);
    });
    std::array<std::array<float, 4>, 4> values;
    // The four rows are 64 bytes without gaps, just the size of the buffer.
    std::memcpy(&values, device().Read(results.Get()).data(), sizeof values);
    return values;
  }

  using Row = std::array<float, 4>;
  Descriptors views;
  Descriptors samplers;
  ComPtr<ID3D12Resource> results;
  ComPtr<ID3D12RootSignature> root_signature;
  ComPtr<ID3D12PipelineState> pipeline;
};

TEST_F(ViewsTest, WhatIsMissingReadsAsItsViewSays) {
  TestDevice& gpu = device();
  // Descriptors that were never written.
  auto values = Probe();
  // Even the constant buffer's slot is unwritten here, so all four rows must be zero.
  for (const Row& row : values) EXPECT_EQ(row, Row{});

  // Views of nothing, with constants for components.
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = DXGI_FORMAT_R8G8B8A8_UNORM,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
      .Shader4ComponentMapping = D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(5, 4, 2, 5),
      .Texture2D = {.MipLevels = 1},
  };
  // Without a resource, the description alone tells the view's kind and format, so it cannot be
  // left out.
  gpu->CreateShaderResourceView(nullptr, &desc, views.At(0).cpu);
  // In the mapping, 0 to 3 pick a component of the resource, 4 is a constant zero and 5 a constant
  // one. So (5, 4, 2, 5) gives 1, 0, the missing blue as 0, and 1: constants survive although
  // there is nothing to read.
  EXPECT_EQ(Probe()[0], (Row{1, 0, 0, 1}));

  // Views of a kind that the shader does not expect, and of a resource that has gone.
  const std::vector<uint8_t> white(64, 0xFF);
  const auto texture = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 4, 4), white);
  // Slot 1 gets a normalized format where the other tests put integers, and slot 2 a texture where
  // they put a buffer.
  gpu->CreateShaderResourceView(texture.Get(), nullptr, views.At(1).cpu);
  gpu->CreateShaderResourceView(texture.Get(), nullptr, views.At(2).cpu);
  // The pointer returned by CreateTexture is a temporary that ends with this statement, so the
  // test holds no reference to the texture when Probe runs. The write also replaces the earlier
  // view in slot 0, whose constant ones would otherwise still show.
  gpu->CreateShaderResourceView(gpu.CreateTexture(texture->GetDesc(), white).Get(), nullptr,
                                views.At(0).cpu);
  values = Probe();
  for (const Row& row : values) EXPECT_EQ(row, Row{});
}

TEST_F(ViewsTest, ViewsPickTheirPart) {
  TestDevice& gpu = device();
  const uint8_t texel[] = {255, 0, 0, 0};
  // A typeless texture can be viewed both as normalized and as integer values, which the two views
  // below do with the same texel.
  const auto texture = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_TYPELESS, 1, 1), texel);
  const D3D12_SHADER_RESOURCE_VIEW_DESC swizzled{
      .Format = DXGI_FORMAT_R8G8B8A8_UNORM,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
      .Shader4ComponentMapping = D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(1, 0, 5, 0),
      .Texture2D = {.MipLevels = 1},
  };
  gpu->CreateShaderResourceView(texture.Get(), &swizzled, views.At(0).cpu);
  D3D12_SHADER_RESOURCE_VIEW_DESC integers = swizzled;
  integers.Format = DXGI_FORMAT_R8G8B8A8_UINT;
  integers.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
  gpu->CreateShaderResourceView(texture.Get(), &integers, views.At(1).cpu);

  // Each word differs from the others, so a wrong offset shows in the value.
  const std::vector<uint32_t> words{10, 11, 12, 13, 14, 15, 16, 17};
  const auto buffer = gpu.CreateUpload(Bytes(words));
  const D3D12_SHADER_RESOURCE_VIEW_DESC raw{
      .Format = DXGI_FORMAT_R32_TYPELESS,
      .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Buffer = {.FirstElement = 4, .NumElements = 3, .Flags = D3D12_BUFFER_SRV_FLAG_RAW},
  };
  gpu->CreateShaderResourceView(buffer.Get(), &raw, views.At(2).cpu);
  const std::vector<float> rows{1, 2, 3, 4};
  const auto constants = gpu.CreateUpload(Bytes(rows));
  // Sizes of constant buffer views come in multiples of 256 bytes, even for a single row.
  const D3D12_CONSTANT_BUFFER_VIEW_DESC constants_desc{constants->GetGPUVirtualAddress(), 256};
  gpu->CreateConstantBufferView(&constants_desc, views.At(4).cpu);

  // The view of words starts at the fifth and has three: 14, 15 and 16. Index 2 is therefore 16,
  // and index 3 is already outside.
  const auto values = Probe(2);
  // The mapping (1, 0, 5, 0) takes green, red, a constant one and red again. From a texel with
  // only red set that makes 0, 1, 1, 1.
  EXPECT_EQ(values[0], (Row{0, 1, 1, 1}));
  // The integer view gives the byte unscaled, as 255 and not 1.
  EXPECT_EQ(values[1], (Row{255, 0, 0, 0}));
  EXPECT_EQ(values[2], (Row{16, 0, 0, 0}));  // the second word is behind the view's end
  EXPECT_EQ(values[3], (Row{1, 2, 3, 4}));
}

TEST_F(ViewsTest, PairsOfTexelsShareTheirRedAndBlue) {
  TestDevice& gpu = device();
  // Two pairs of four bytes. The first is zero, so reading the wrong pair is noticed; the second
  // is 0.2, 0.4, 0.6 and 1 when divided by 255.
  const uint8_t pairs[] = {0, 0, 0, 0, 51, 102, 153, 255};
  // The probe reads the first texel of the second pair.
  const std::pair<DXGI_FORMAT, Row> cases[] = {{DXGI_FORMAT_R8G8_B8G8_UNORM, {0.2f, 0.4f, 0.6f, 1}},
                                               {DXGI_FORMAT_G8R8_G8B8_UNORM, {0.4f, 0.2f, 1, 1}}};
  for (const auto& [format, expected] : cases) {
    const auto texture = gpu.CreateTexture(TextureDesc(format, 4, 1), pairs);
    gpu->CreateShaderResourceView(texture.Get(), nullptr, views.At(0).cpu);
    const Row texel = Probe()[0];
    // Allows for rounding, as bytes divided by 255 need not equal the literals exactly.
    for (size_t i = 0; i < texel.size(); ++i) EXPECT_NEAR(texel[i], expected[i], 1e-5f) << format;
  }
}

// The guest's memory is one buffer of 512 MiB, and views cover all of it.
TEST_F(ViewsTest, TheLargestBufferIsReadToItsEnd) {
  constexpr UINT64 kSize = 0x20000000;
  // 536870912 / 4 = 134217728 words, so the last index is 134217727. That many elements, 2 to the
  // power of 27, is also the most that D3D12 promises for a typed buffer view.
  constexpr UINT kLastWord = kSize / 4 - 1;
  TestDevice& gpu = device();
  const D3D12_HEAP_PROPERTIES heap{.Type = D3D12_HEAP_TYPE_DEFAULT};
  const D3D12_RESOURCE_DESC desc = BufferDesc(kSize, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  ComPtr<ID3D12Resource> memory;
  // Not asking for zeros spares clearing 512 MiB. Only the last eight bytes are read, and the copy
  // below writes them.
  ASSERT_EQ(gpu->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_CREATE_NOT_ZEROED, &desc,
                                         D3D12_RESOURCE_STATE_COPY_DEST, nullptr,
                                         IID_PPV_ARGS(memory.ReleaseAndGetAddressOf())),
            S_OK);
  const std::vector<uint32_t> words{7, 9};
  const auto upload = gpu.CreateUpload(Bytes(words));
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    list.CopyBufferRegion(memory.Get(), kSize - 8, upload.Get(), 0, 8);
  });
  // The same memory is read through a typed and a raw view. A raw view must have the typeless
  // format, so the format follows from the flag.
  for (const auto flags : {D3D12_BUFFER_SRV_FLAG_NONE, D3D12_BUFFER_SRV_FLAG_RAW}) {
    const D3D12_SHADER_RESOURCE_VIEW_DESC view{
        .Format = flags ? DXGI_FORMAT_R32_TYPELESS : DXGI_FORMAT_R32_UINT,
        .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
        .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
        .Buffer = {.NumElements = kLastWord + 1, .Flags = flags},
    };
    gpu->CreateShaderResourceView(memory.Get(), &view, views.At(2).cpu);
    // Starts at the last word but one, so both words read are the last that the view holds. One
    // element fewer in the view would turn the 9 into 0.
    EXPECT_EQ(Probe(kLastWord - 1)[2], (Row{7, 9, 0, 0}));
  }
}

TEST_F(ViewsTest, DepthAndStencilAreReadApart) {
  TestDevice& gpu = device();
  // One typeless resource with three formats for looking at it: one to write both parts and one
  // each to read depth or stencil.
  struct Case {
    DXGI_FORMAT resource;
    DXGI_FORMAT target;
    DXGI_FORMAT depth;
    DXGI_FORMAT stencil;
  };
  constexpr Case kCases[] = {
      {DXGI_FORMAT_R24G8_TYPELESS, DXGI_FORMAT_D24_UNORM_S8_UINT, DXGI_FORMAT_R24_UNORM_X8_TYPELESS,
       DXGI_FORMAT_X24_TYPELESS_G8_UINT},
      {DXGI_FORMAT_R32G8X24_TYPELESS, DXGI_FORMAT_D32_FLOAT_S8X24_UINT,
       DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS, DXGI_FORMAT_X32_TYPELESS_G8X24_UINT},
  };
  for (const Case& test : kCases) {
    const auto texture = gpu.CreateTexture(
        TextureDesc(test.resource, 4, 4, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL));
    Descriptors targets = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1);
    const D3D12_DEPTH_STENCIL_VIEW_DESC target{.Format = test.target,
                                               .ViewDimension = D3D12_DSV_DIMENSION_TEXTURE2D};
    gpu->CreateDepthStencilView(texture.Get(), &target, targets.At(0).cpu);
    gpu.Run([&](ID3D12GraphicsCommandList& list) {
      constexpr D3D12_CLEAR_FLAGS kBoth = D3D12_CLEAR_FLAG_DEPTH | D3D12_CLEAR_FLAG_STENCIL;
      // The second clear names only the stencil, so its depth of 1 must be ignored. What remains
      // is depth 0.5 from the first and stencil 7 from the second, and a reader finding 1 or 9
      // would show that the flags were mixed up.
      list.ClearDepthStencilView(targets.At(0).cpu, kBoth, 0.5f, 9, 0, nullptr);
      list.ClearDepthStencilView(targets.At(0).cpu, D3D12_CLEAR_FLAG_STENCIL, 1, 7, 0, nullptr);
    });
    D3D12_SHADER_RESOURCE_VIEW_DESC view{
        .Format = test.depth,
        .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
        .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
        .Texture2D = {.MipLevels = 1},
    };
    gpu->CreateShaderResourceView(texture.Get(), &view, views.At(0).cpu);
    // Creating a view takes in the description at once, so the same one can be changed and used
    // for the next slot.
    view.Format = test.stencil;
    gpu->CreateShaderResourceView(texture.Get(), &view, views.At(1).cpu);
    const auto values = Probe();
    // 24 bits cannot hold one half exactly: the nearest steps are about 3e-8 away, well within the
    // tolerance.
    EXPECT_NEAR(values[0][0], 0.5f, 1e-6f);
    // These stencil formats deliver the value in the second component, green, while the first
    // stands for the unused depth bits.
    EXPECT_EQ(values[1][1], 7);
  }
}

// A word of depth and one of stencil for each of a pixel's four samples.
std::vector<uint32_t> ReadSamples(TestDevice& gpu, ID3D12Resource* target) {
  // The float is stored through an integer view without conversion, so its bits arrive unchanged.
  // The stencil is loaded into r1.y because its view gives it in the second component.
  const std::vector<uint8_t> reader = shader_assembler::Assemble(
      "cs",
      "dcl_resource t0 2dms float\ndcl_resource t1 2dms uint\ndcl_uav_typed u0 buffer uint\n"
      "dcl_input vThreadID.x\ndcl_temps 2\ndcl_thread_group 1 1 1\nmov r0, l(0, 0, 0, 0)\n"
      "ld_ms r1.x, r0, t0, vThreadID.x\nld_ms r1.y, r0, t1, vThreadID.x\n"
      "store_uav_typed u0, vThreadID.x, r1.xyyy\nret\n");
  // Slots 0 and 1 are the depth and stencil views, slot 2 is the output.
  const D3D12_DESCRIPTOR_RANGE ranges[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 2, 0, 0, 0},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0, 0, 2}};
  const D3D12_ROOT_PARAMETER parameters[] = {
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE, .DescriptorTable = {2, ranges}},
  };
  const auto reader_root = gpu.CreateRootSignature(parameters);
  const auto reader_pipeline = gpu.CreatePipeline(reader_root.Get(), Code(reader));
  Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 3);
  D3D12_SHADER_RESOURCE_VIEW_DESC resource{
      .Format = DXGI_FORMAT_R24_UNORM_X8_TYPELESS,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DMS,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
  };
  gpu->CreateShaderResourceView(target, &resource, views.At(0).cpu);
  resource.Format = DXGI_FORMAT_X24_TYPELESS_G8_UINT;
  gpu->CreateShaderResourceView(target, &resource, views.At(1).cpu);
  // Four samples of two words each: 4 * 2 * 4 = 32 bytes.
  const auto results =
      gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 32, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  const D3D12_UNORDERED_ACCESS_VIEW_DESC pairs{.Format = DXGI_FORMAT_R32G32_UINT,
                                               .ViewDimension = D3D12_UAV_DIMENSION_BUFFER,
                                               .Buffer = {.NumElements = 4}};
  gpu->CreateUnorderedAccessView(results.Get(), nullptr, &pairs, views.At(2).cpu);
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    // The depth writes have to be finished and the texture readable before the compute shader
    // loads from it.
    const D3D12_RESOURCE_BARRIER barrier = Transition(
        target, D3D12_RESOURCE_STATE_DEPTH_WRITE, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
    list.ResourceBarrier(1, &barrier);
    ID3D12DescriptorHeap* const heaps[] = {views.heap.Get()};
    list.SetDescriptorHeaps(1, heaps);
    list.SetPipelineState(reader_pipeline.Get());
    list.SetComputeRootSignature(reader_root.Get());
    list.SetComputeRootDescriptorTable(0, views.At(0).gpu);
    // Four groups of one thread each, so vThreadID.x runs from 0 to 3.
    list.Dispatch(4, 1, 1);
  });
  return As<uint32_t>(gpu.Read(results.Get()));
}

// What the runtime does to bring one render target into another: each sample gets a depth and a
// stencil of its own from the shader, and a mask picks those that count.
TEST_F(GraphicsTest, PixelShadersWriteDepthAndStencilForEachSample) {
  TestDevice& gpu = device();
  // A single pixel is enough: its four samples are the four cases to tell apart.
  const auto target = gpu.CreateTexture(
      TextureDesc(DXGI_FORMAT_R24G8_TYPELESS, 1, 1, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL, 4));
  Descriptors targets = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1);
  const D3D12_CPU_DESCRIPTOR_HANDLE view = targets.At(0).cpu;
  const D3D12_DEPTH_STENCIL_VIEW_DESC view_desc{.Format = DXGI_FORMAT_D24_UNORM_S8_UINT,
                                                .ViewDimension = D3D12_DSV_DIMENSION_TEXTURE2DMS};
  gpu->CreateDepthStencilView(target.Get(), &view_desc, view);
  // A pixel shader and what the four samples should hold afterwards, in the order of their
  // indices.
  struct Case {
    const char* shader;
    float depths[4];
    uint32_t stencils[4];
  };
  // The mask 0x9 has bits 0 and 3 set, so samples 1 and 2 keep the cleared depth 1 and stencil 3.
  // The first shader computes from the sample's index i: depth i * 0.25 + 0.125 gives 0.125 and
  // 0.875, and stencil 160 + i gives 160 and 163. The second writes its horizontal position as
  // depth: in the standard pattern samples 0 and 3 lie an eighth of a pixel left and right of the
  // centre, at 0.375 and 0.625.
  constexpr Case kCases[] = {
      {"dcl_input_ps_sgv v1.x constant uint sample_index\ndcl_output oDepth\n"
       "dcl_output oStencilRef\ndcl_temps 1\nutof r0.x, v1.x\n"
       "mad oDepth, r0.x, l(0.25), l(0.125)\niadd oStencilRef, v1.x, l(160)\nret\n",
       {0.125f, 1, 1, 0.875f},
       {160, 3, 3, 163}},
      {"dcl_input_ps_siv v0.xyzw noperspective_sample position\ndcl_output oDepth\n"
       "dcl_output oStencilRef\nmov oDepth, v0.x\nmov oStencilRef, l(7)\nret\n",
       {0.375f, 1, 1, 0.625f},
       {7, 3, 3, 7}},
  };
  const auto root = gpu.CreateRootSignature({});
  auto desc = PlainPipeline(root.Get(), Code(full_screen_vs), {});
  // With a test that passes in all cases, the stencil value is replaced each time a sample is
  // written. The new value comes from the shader's oStencilRef, not from the command list.
  constexpr D3D12_DEPTH_STENCILOP_DESC kReplace{D3D12_STENCIL_OP_KEEP, D3D12_STENCIL_OP_KEEP,
                                                D3D12_STENCIL_OP_REPLACE,
                                                D3D12_COMPARISON_FUNC_ALWAYS};
  // There is no colour output at all; the depth target's format and sample count must still match
  // the texture.
  desc.NumRenderTargets = 0;
  desc.DSVFormat = DXGI_FORMAT_D24_UNORM_S8_UINT;
  desc.SampleDesc.Count = 4;
  desc.SampleMask = 0x9;
  // The depth test passes whatever is stored, so the result depends only on the shader and the
  // sample mask.
  desc.DepthStencilState = {
      .DepthEnable = TRUE,
      .DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL,
      .DepthFunc = D3D12_COMPARISON_FUNC_ALWAYS,
      .StencilEnable = TRUE,
      .StencilReadMask = 0xFF,
      .StencilWriteMask = 0xFF,
      .FrontFace = kReplace,
      .BackFace = kReplace,
  };

  for (const Case& test : kCases) {
    const std::vector<uint8_t> pixel = shader_assembler::Assemble("ps", test.shader);
    // The description only points at the bytecode, so the assembled bytes have to live until the
    // pipeline has been created. The rest of the description is shared by both cases.
    desc.PS = Code(pixel);
    const auto pipeline = gpu.CreatePipeline(desc);
    ASSERT_TRUE(pipeline);
    gpu.Run([&](ID3D12GraphicsCommandList& list) {
      // Cleared anew for each case, so that samples 1 and 2 cannot show what an earlier case left
      // behind.
      list.ClearDepthStencilView(view, D3D12_CLEAR_FLAG_DEPTH | D3D12_CLEAR_FLAG_STENCIL, 1, 3, 0,
                                 nullptr);
      list.OMSetRenderTargets(0, nullptr, FALSE, &view);
      list.RSSetViewports(1, &kViewport);
      list.RSSetScissorRects(1, &kWholeTarget);
      list.SetGraphicsRootSignature(root.Get());
      list.SetPipelineState(pipeline.Get());
      list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
      // No vertex buffer is bound: the vertex shader has to make the three corners on its own.
      list.DrawInstanced(3, 1, 0, 0);
    });
    const auto words = ReadSamples(gpu, target.Get());
    for (int i = 0; i < 4; ++i) {
      // Depth was stored as the bits of a float, so they are reinterpreted and not converted. The
      // tolerance covers the rounding to 24 bits.
      EXPECT_NEAR(std::bit_cast<float>(words[2 * i]), test.depths[i], 1e-6f) << i;
      EXPECT_EQ(words[2 * i + 1], test.stencils[i]) << i;
    }
  }
}

// Raw buffers reach shaders by their addresses, from tables and from root arguments.
TEST_F(GraphicsTest, RawBuffersEndWhereTheirViewsEnd) {
  TestDevice& gpu = device();
  // Each thread loads the word with its own number, adds one and stores it at the same place. The
  // added one makes a load that gives zero different from a store that never happened.
  const std::vector<uint8_t> shader = shader_assembler::Assemble(
      "cs",
      "dcl_resource_raw t0\ndcl_uav_raw u0\ndcl_input vThreadID.x\ndcl_temps 2\n"
      "dcl_thread_group 1 1 1\nishl r0.x, vThreadID.x, l(2)\nld_raw r1.x, r0.x, t0.x\n"
      "iadd r1.x, r1.x, l(1)\nstore_raw u0.x, r0.x, r1.x\nret\n");
  const D3D12_DESCRIPTOR_RANGE range{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0, 0, 0};
  // The source is a root argument, a bare address without a size, while the target comes from a
  // table and has a view with an end.
  const D3D12_ROOT_PARAMETER parameters[] = {
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_SRV},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE, .DescriptorTable = {1, &range}},
  };
  const auto root_signature = gpu.CreateRootSignature(parameters);
  const auto pipeline = gpu.CreatePipeline(root_signature.Get(), Code(shader));
  ASSERT_TRUE(pipeline);
  const std::vector<uint32_t> words{10, 20, 30, 40};
  const auto source = gpu.CreateUpload(Bytes(words));
  const auto target =
      gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 64, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1);
  // Five of the target's sixteen words, so threads 5 to 15 store outside the view.
  const D3D12_UNORDERED_ACCESS_VIEW_DESC view{
      .Format = DXGI_FORMAT_R32_TYPELESS,
      .ViewDimension = D3D12_UAV_DIMENSION_BUFFER,
      .Buffer = {.NumElements = 5, .Flags = D3D12_BUFFER_UAV_FLAG_RAW},
  };
  gpu->CreateUnorderedAccessView(target.Get(), nullptr, &view, views.At(0).cpu);
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    ID3D12DescriptorHeap* const heaps[] = {views.heap.Get()};
    list.SetDescriptorHeaps(1, heaps);
    list.SetPipelineState(pipeline.Get());
    list.SetComputeRootSignature(root_signature.Get());
    // Starts at the third word, so thread 0 reads 30 and thread 1 reads 40. Threads from 2 on are
    // past the end of the source.
    list.SetComputeRootShaderResourceView(0, source->GetGPUVirtualAddress() + 8);
    list.SetComputeRootDescriptorTable(1, views.At(0).gpu);
    list.Dispatch(16, 1, 1);
  });
  const auto result = As<uint32_t>(gpu.Read(target.Get()));
  // 30 + 1 and 40 + 1 come first. Threads 2 to 4 are expected to load 0 past the source's end and
  // store 1. From thread 5 on the stores must be dropped, which leaves the words of the new buffer
  // at 0.
  EXPECT_EQ(std::vector<uint32_t>(result.begin(), result.begin() + 8),
            (std::vector<uint32_t>{31, 41, 1, 1, 1, 0, 0, 0}));
}

}  // namespace
