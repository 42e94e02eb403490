// Pixel shaders that do their own blending, in a buffer.
#include "graphics_test.h"
#include "shader_assembler.h"

namespace {

using namespace test_device;

// The pixel shader writes this width out as l(64) in its address, y * 64 + x, so the two must
// change together.
constexpr UINT kSize = 64;

// Every triangle covers the target, and tells its number.
constexpr const char* kVertexShader = R"(
    dcl_input_sgv v0.x uint vertex_id
    dcl_output o0.x uint
    dcl_output_siv o1.xyzw position
    dcl_temps 1
    udiv o0.x, r0.x, v0.x, l(3)
    ieq r0.xy, r0.xxxx, l(1, 2, 0, 0)
    movc o1.xy, r0.xyxy, l(3.0, 3.0, 0, 0), l(-1.0, -1.0, 0, 0)
    mov o1.zw, l(0, 0, 0.5, 1.0)
    ret)";

// A sum that no other order gives, of the triangles' numbers and of the samples that they cover.
constexpr const char* kPixelShader = R"(
    dcl_uav_typed u1 buffer uint ordered
    dcl_input_ps v0.x uint constant
    dcl_input_ps_siv v1.xyzw noperspective position
    dcl_input vCoverage
    dcl_temps 1
    retc_z v0.x
    ftou r0.xy, v1.xyxy
    imad r0.x, r0.y, l(64), r0.x
    ld_uav_typed r0.y, r0.xxxx, u1.xxxx
    imad r0.y, r0.y, l(31), v0.x
    iadd r0.y, r0.y, vCoverage
    store_uav_typed u1, r0.xxxx, r0.yyyy
    ret)";

TEST_F(GraphicsTest, OverlappingPrimitivesBlendInOrderThroughAnOrderedView) {
  TestDevice& gpu = device();
  if (!gpu.Options().ROVsSupported) GTEST_SKIP() << "the driver has no interlock of pixels";
  // One view from register 1 on, the u1 that the pixel shader declares.
  const D3D12_DESCRIPTOR_RANGE range{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 1};
  const D3D12_ROOT_PARAMETER table{.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
                                   .DescriptorTable = {1, &range}};
  const auto root_signature = gpu.CreateRootSignature({&table, 1});
  const auto vertex = shader_assembler::Assemble("vs", kVertexShader);
  const auto pixel = shader_assembler::Assemble("ps", kPixelShader);
  const auto pipeline_of = [&](UINT samples) {
    auto desc = PlainPipeline(root_signature.Get(), Code(vertex), Code(pixel), DXGI_FORMAT_UNKNOWN);
    // With no render target to give a sample count, ForcedSampleCount sets how many samples the
    // rasterizer covers, and so the mask in vCoverage: 1 for one sample, 15 for four.
    desc.NumRenderTargets = 0;
    desc.RasterizerState.ForcedSampleCount = samples;
    return gpu.CreatePipeline(desc);
  };
  // Nothing clears the buffer here, and the comparison counts on its starting as zeros, as
  // expected does.
  const auto buffer = gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, kSize * kSize * 4,
                                       D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1);
  const D3D12_UNORDERED_ACCESS_VIEW_DESC view{.Format = DXGI_FORMAT_R32_UINT,
                                              .ViewDimension = D3D12_UAV_DIMENSION_BUFFER,
                                              .Buffer = {.NumElements = kSize * kSize}};
  gpu->CreateUnorderedAccessView(buffer.Get(), nullptr, &view, views.At(0).cpu);

  struct Draw {
    UINT samples;
    UINT triangles;
    // The four-sample rectangle stays on one side of the line x + y = 64, from the lower left to
    // the upper right: its far corner gives 40 + 20 = 60.
    D3D12_RECT scissor;
  };
  // Clipping may cut the triangles along the diagonal, where their samples would come in two parts.
  constexpr Draw kDraws[] = {{1, 50, {0, 0, 20, 30}},
                             {1, 40, {10, 10, 64, 64}},
                             {4, 30, {5, 0, 40, 20}},
                             {1, 20, {0, 0, 16, 64}}};
  const ComPtr<ID3D12PipelineState> pipelines[] = {pipeline_of(1), pipeline_of(4)};
  std::vector<uint32_t> expected(kSize * kSize);
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    ID3D12DescriptorHeap* const heaps[] = {views.heap.Get()};
    const D3D12_VIEWPORT viewport{0, 0, kSize, kSize, 0, 1};
    list.SetDescriptorHeaps(1, heaps);
    list.SetGraphicsRootSignature(root_signature.Get());
    list.SetGraphicsRootDescriptorTable(0, views.At(0).gpu);
    list.RSSetViewports(1, &viewport);
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    for (const auto& [samples, triangles, scissor] : kDraws) {
      // 1 / 4 is 0 and 4 / 4 is 1, the places of the two pipelines.
      list.SetPipelineState(pipelines[samples / 4].Get());
      list.RSSetScissorRects(1, &scissor);
      // No barrier parts the draws although their rectangles overlap, so the order has to hold
      // from one draw to the next too.
      list.DrawInstanced(3 * triangles, 1, 0, 0);
      for (LONG y = scissor.top; y < scissor.bottom; ++y) {
        for (LONG x = scissor.left; x < scissor.right; ++x) {
          uint32_t& sum = expected[y * kSize + x];
          // Starts at 1 because retc_z leaves triangle 0 out of the sum. Numbers 1 and 2 with one
          // sample give 0 * 31 + 1 + 1 = 2, then 2 * 31 + 2 + 1 = 65; the other way round they
          // would give 95. Shader and test both wrap at 32 bits.
          for (UINT i = 1; i < triangles; ++i) sum = sum * 31 + i + (1 << samples) - 1;
        }
      }
    }
  });
  // Pixels outside the rectangles, such as x 63, y 0, must still be zero.
  EXPECT_EQ(As<uint32_t>(gpu.Read(buffer.Get())), expected);
}

}  // namespace
