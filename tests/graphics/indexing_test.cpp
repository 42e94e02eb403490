// Textures and samplers that shaders choose by index, from heaps as large as the runtime's.
#include <array>

#include "graphics_test.h"
#include "shader_assembler.h"

namespace {

using namespace test_device;

// More than 16 bits can count, so an index such as 70000 shows whether the upper bits survive.
constexpr UINT kViews = 262144;
constexpr UINT kSamplers = 2000;
// Where the texture ranges begin in the table. A shader's index n therefore means descriptor n +
// 20, counted from the start of the table.
constexpr UINT kFirstTexture = 20;
// As a number of descriptors this makes a range without an end.
constexpr UINT kUnbounded = 0xFFFFFFFF;

// The constants are the indices of an array, a volume, a cube and a sampler. The array's second
// value is from outside of it.
constexpr const char* kShader = R"(
    dcl_constantbuffer cb0[1]
    dcl_sampler s0[0:*]
    dcl_resource t0[0:*] 2darray float space=1
    dcl_resource t1[0:*] 3d float space=2
    dcl_resource t2[4:*] cube float space=3
    dcl_uav_raw u0
    dcl_temps 2
    dcl_thread_group 1 1 1
    mov r0, cb0[0]
    sample_l r1.x, l(0.25, 0.5, 0.0, 0.0), t0[r0.x].x, s0[r0.w], l(0.0)
    sample_l r1.y, l(0.25, 0.5, 0.5, 0.0), t1[r0.y].x, s0[0], l(0.0)
    sample_l r1.z, l(1.0, 0.0, 0.0, 0.0), t2[r0.z+4].x, s0[0], l(0.0)
    sample_l r1.w, l(1.25, 0.5, 0.0, 0.0), t0[r0.x].x, s0[r0.w], l(0.0)
    store_raw u0, l(0), r1
    ret)";

// Owns one pipeline and two heaps for a test. PutTexture and PutSampler fill places in the heaps,
// and Read runs the shader on four indices and returns the four values it sampled.
class IndexingTest : public GraphicsTest {
 protected:
  using Values = std::array<float, 4>;

  void SetUp() override {
    TestDevice& gpu = device();
    // Skipping in SetUp also keeps the test's body from running, so the bodies can rely on the
    // pipeline and the heaps.
    if (gpu.Options().ResourceBindingTier < D3D12_RESOURCE_BINDING_TIER_2) {
      GTEST_SKIP() << "the driver has no arrays of descriptors";
    }
    // The three texture ranges start at the same place and differ in register space, so that one
    // stretch of descriptors can be seen as arrays, volumes or cubes. The cubes' range begins at
    // register 4, which is why the shader adds 4 to its index: index 0 is then t4, the descriptor
    // at place 20.
    const D3D12_DESCRIPTOR_RANGE view_ranges[] = {
        {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0, 0, 15},
        {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, kUnbounded, 0, 1, kFirstTexture},
        {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, kUnbounded, 0, 2, kFirstTexture},
        {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, kUnbounded, 4, 3, kFirstTexture},
    };
    const D3D12_DESCRIPTOR_RANGE sampler_range{D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, kUnbounded};
    const D3D12_ROOT_PARAMETER parameters[] = {
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS, .Constants = {0, 0, 4}},
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
         .DescriptorTable = {4, view_ranges}},
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
         .DescriptorTable = {1, &sampler_range}},
    };
    root_signature = gpu.CreateRootSignature(parameters);
    pipeline =
        gpu.CreatePipeline(root_signature.Get(), Code(shader_assembler::Assemble("cs", kShader)));
    ASSERT_TRUE(pipeline);
    views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViews);
    samplers = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, kSamplers);
    // 16 bytes hold the four floats that the shader stores.
    results =
        gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 16, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  }

  // Its left half is `value`, its right half one more.
  void PutTexture(UINT place, D3D12_SRV_DIMENSION dimension, float value) {
    // Faces of a cube are square, hence the width of 1. The shader looks along +X, which is the
    // first face.
    const bool is_cube = dimension == D3D12_SRV_DIMENSION_TEXTURECUBE;
    D3D12_RESOURCE_DESC desc = TextureDesc(DXGI_FORMAT_R32_FLOAT, is_cube ? 1 : 2, 1);
    D3D12_SHADER_RESOURCE_VIEW_DESC view{
        .Format = desc.Format,
        .ViewDimension = dimension,
        .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
        .Texture2DArray = {.MipLevels = 1, .ArraySize = 1}};
    // The dimension-specific parts of the view share storage, so the part for a cube or a volume
    // replaces the one for an array set above.
    if (is_cube) {
      desc.DepthOrArraySize = 6;
      view.TextureCube = {.MipLevels = 1};
    } else if (dimension == D3D12_SRV_DIMENSION_TEXTURE3D) {
      desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
      view.Texture3D = {.MipLevels = 1};
    }
    const float texels[] = {value, value + 1};
    // Keeps the texture alive, as a descriptor holds no reference. Textures whose descriptors are
    // overwritten stay until the test ends.
    textures.push_back(device().CreateTexture(desc, Bytes(texels)));
    device()->CreateShaderResourceView(textures.back().Get(), &view, views.At(place).cpu);
  }

  void PutSampler(UINT place, D3D12_TEXTURE_ADDRESS_MODE mode) {
    // The fourth sample, at x = 1.25, tells the modes apart. For a texture of 10 and 11, clamping
    // gives 11, wrapping goes to 0.25 and gives 10, and the border gives 0.5.
    const D3D12_SAMPLER_DESC desc{
        .AddressU = mode, .AddressV = mode, .AddressW = mode, .BorderColor = {0.5f}};
    device()->CreateSampler(&desc, samplers.At(place).cpu);
  }

  // `table` moves the start of the view table, and the output moves with it to place table + 15.
  // That descriptor stays in the heap afterwards. The sampler table does not move.
  Values Read(std::array<UINT, 4> indices, UINT table = 0) {
    const D3D12_UNORDERED_ACCESS_VIEW_DESC output{
        .Format = DXGI_FORMAT_R32_TYPELESS,
        .ViewDimension = D3D12_UAV_DIMENSION_BUFFER,
        .Buffer = {.NumElements = 4, .Flags = D3D12_BUFFER_UAV_FLAG_RAW}};
    device()->CreateUnorderedAccessView(results.Get(), nullptr, &output, views.At(table + 15).cpu);
    device().Run([&](ID3D12GraphicsCommandList& list) {
      ID3D12DescriptorHeap* const heaps[] = {views.heap.Get(), samplers.heap.Get()};
      list.SetPipelineState(pipeline.Get());
      list.SetComputeRootSignature(root_signature.Get());
      list.Dispatch(1, 1, 1);  // without heaps nothing happens
      list.SetDescriptorHeaps(2, heaps);
      // The constants follow the root signature that defines them; their order is array, volume,
      // cube, sampler.
      list.SetComputeRoot32BitConstants(0, 4, indices.data(), 0);
      list.SetComputeRootDescriptorTable(1, views.At(table).gpu);
      list.SetComputeRootDescriptorTable(2, samplers.At(0).gpu);
      list.Dispatch(1, 1, 1);
    });
    const std::vector<float> values = As<float>(device().Read(results.Get()));
    return {values[0], values[1], values[2], values[3]};
  }

  ComPtr<ID3D12RootSignature> root_signature;
  ComPtr<ID3D12PipelineState> pipeline;
  Descriptors views;
  Descriptors samplers;
  ComPtr<ID3D12Resource> results;
  std::vector<ComPtr<ID3D12Resource>> textures;
};

TEST_F(IndexingTest, ShadersSeeWhatTheHeapsHoldWhenTheyRun) {
  // The index that reaches the last descriptor: 20 + 262123 = 262143.
  constexpr UINT kLast = kViews - 1 - kFirstTexture;
  PutTexture(kFirstTexture + kLast, D3D12_SRV_DIMENSION_TEXTURE2DARRAY, 10);
  PutTexture(kFirstTexture + 70000, D3D12_SRV_DIMENSION_TEXTURE3D, 20);
  PutTexture(kFirstTexture, D3D12_SRV_DIMENSION_TEXTURECUBE, 30);
  PutSampler(7, D3D12_TEXTURE_ADDRESS_MODE_CLAMP);
  PutSampler(kSamplers - 1, D3D12_TEXTURE_ADDRESS_MODE_WRAP);
  EXPECT_EQ(Read({kLast, 70000, 0, 7}), (Values{10, 20, 30, 11}));
  EXPECT_EQ(Read({kLast, 70000, 0, kSamplers - 1}), (Values{10, 20, 30, 10}));

  // Written, overwritten and copied after the heaps were first used.
  PutTexture(kFirstTexture + 1000, D3D12_SRV_DIMENSION_TEXTURE2DARRAY, 40);
  // Takes the place of the volume of 20 that the earlier runs read, so a kept copy of the old
  // descriptor would show.
  PutTexture(kFirstTexture + 70000, D3D12_SRV_DIMENSION_TEXTURE3D, 50);
  // The destination comes first: the cube at index 0 is copied to index 2000.
  device()->CopyDescriptorsSimple(1, views.At(kFirstTexture + 2000).cpu,
                                  views.At(kFirstTexture).cpu,
                                  D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  PutSampler(7, D3D12_TEXTURE_ADDRESS_MODE_BORDER);
  EXPECT_EQ(Read({1000, 70000, 2000, 7}), (Values{40, 50, 30, 0.5f}));
  // Indices count from the table.
  EXPECT_EQ(Read({900, 69900, 1900, 7}, 100), (Values{40, 50, 30, 0.5f}));
  // What was never written, and what is no texture, reads 0; indices end with the heap.
  EXPECT_EQ(Read({0x7FFFFFFF, 5, 115 - kFirstTexture, 0x7FFFFFFF}), (Values{10, 0, 0, 11}));
}

}  // namespace
