// The graphics device beside the same work written for the driver itself.
#include <benchmark/benchmark.h>

#include "graphics_device/device.h"
#include "graphics_device/device9.h"
#include "graphics_device/driver.h"

namespace bench {
namespace {

// Times small draws and a full-screen pass through Direct3D 12, Direct3D 9 and Vulkan, and buffer
// copies through the first and the last of these. The device objects are singletons built by the
// first Get, which comes before the timed loop, so their setup is not counted. A timed round
// records its commands and then hands them over with Execute, Finish or Run. Benchmarks of one API
// share its object, so they set the shaders and constants they need rather than rely on what
// another left behind.
void SmallDrawsOfTheDevice(benchmark::State& state) {
  Device& device = Device::Get();
  ID3D12GraphicsCommandList& list = *device.gpu.list;
  for (auto _ : state) {
    device.Begin();
    list.SetPipelineState(device.quads.Get());
    for (UINT i = 0; i < kDraws; ++i) {
      // Draw i reads the slot at i * kConstantsSize. Direct3D 12 wants constant buffer addresses
      // in multiples of 256 bytes, so the slot size has to keep to that.
      list.SetGraphicsRootConstantBufferView(
          0, device.places->GetGPUVirtualAddress() + i * kConstantsSize);
      list.SetGraphicsRootDescriptorTable(2, device.views.At(i % kTextures).gpu);
      list.DrawInstanced(4, 1, 0, 0);
    }
    device.gpu.Execute();
  }
}
BENCHMARK(SmallDrawsOfTheDevice)->Unit(benchmark::kMillisecond)->UseRealTime();

// As the runtime's translated shaders take their texture and sampler: from tables that each draw
// sets, or by indices in constants that each draw sets.
void TranslatedSmallDraws(benchmark::State& state, bool is_bindless) {
  Device& device = Device::Get();
  TestDevice& gpu = device.gpu;
  // Ranges without a bound, for textures and samplers alike, need binding tier 2. On tier 1 the
  // root signature could not be used, so the benchmark is skipped before anything is created.
  if (is_bindless && gpu.Options().ResourceBindingTier < D3D12_RESOURCE_BINDING_TIER_2) {
    return state.SkipWithError("the driver has no arrays of descriptors");
  }
  // For a descriptor range, 0xFFFFFFFF means a size without bound.
  const UINT count = is_bindless ? 0xFFFFFFFF : 1;
  const D3D12_DESCRIPTOR_RANGE ranges[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, count},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, count}};
  // The position in this array is the root index that draw_all passes: 0 for the vertex constants,
  // 1 for the indices at b4, 2 for textures and 3 for samplers. Samplers need a table of their
  // own, as a table cannot mix them with other views.
  const D3D12_ROOT_PARAMETER parameters[] = {
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV, .Descriptor = {4}},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE, .DescriptorTable = {1, ranges}},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
       .DescriptorTable = {1, ranges + 1}},
  };
  const auto root_signature = gpu.CreateRootSignature(parameters);
  // The bindless text loads cb4[0] into r0 and takes the texture number from r0.x and the sampler
  // number from r0.y. The bound text names t0 and s0 outright, so there the table decides which
  // texture is read.
  const std::string text =
      std::string("dcl_input_ps v0.xy linear\ndcl_output o0.xyzw\ndcl_temps 1\n") +
      (is_bindless
           ? "dcl_constantbuffer cb4[1]\ndcl_resource t0[0:*] 2d float\ndcl_sampler s0[0:*]\n"
             "mov r0, cb4[0]\nsample_l o0, v0.xyxy, t0[r0.x], s0[r0.y], l(0.0)\nret"
           : "dcl_resource t0 2d float\ndcl_sampler s0\n"
             "sample_l o0, v0.xyxy, t0, s0, l(0.0)\nret");
  const auto pipeline = gpu.CreatePipeline(PlainPipeline(
      root_signature.Get(), Code(small_quad_vs), Code(shader_assembler::Assemble("ps", text))));
  const Descriptors samplers = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, 1);
  std::vector<uint8_t> bytes(kTextures * kConstantsSize);
  // Only the lowest byte of a slot is set, so slot 3 reads as the integers 3, 0, 0, 0: texture 3
  // and sampler 0. The cast to a byte limits this to 256 textures.
  for (UINT i = 0; i < kTextures; ++i) bytes[i * kConstantsSize] = static_cast<uint8_t>(i);
  const auto indices = gpu.CreateUpload(bytes);

  ID3D12GraphicsCommandList& list = *gpu.list;
  const auto draw_all = [&] {
    device.Begin();
    ID3D12DescriptorHeap* const heaps[] = {device.views.heap.Get(), samplers.heap.Get()};
    // This call replaces the whole set of heaps that Begin chose, so the heap of views has to be
    // named again beside the samplers.
    list.SetDescriptorHeaps(2, heaps);
    // A change of root signature drops the root arguments, so the tables and constants below must
    // be set after it.
    list.SetGraphicsRootSignature(root_signature.Get());
    list.SetPipelineState(pipeline.Get());
    // The table starts at the first view. Bindless draws reach the others by index from here,
    // while bound draws move the table before each draw.
    list.SetGraphicsRootDescriptorTable(2, device.views.At(0).gpu);
    list.SetGraphicsRootDescriptorTable(3, samplers.At(0).gpu);
    for (UINT i = 0; i < kDraws; ++i) {
      list.SetGraphicsRootConstantBufferView(
          0, device.places->GetGPUVirtualAddress() + i * kConstantsSize);
      if (is_bindless) {
        // The remainder is taken before the product, so draw kTextures + 1 uses slot 1 again.
        list.SetGraphicsRootConstantBufferView(
            1, indices->GetGPUVirtualAddress() + i % kTextures * kConstantsSize);
      } else {
        list.SetGraphicsRootDescriptorTable(2, device.views.At(i % kTextures).gpu);
      }
      list.DrawInstanced(4, 1, 0, 0);
    }
    gpu.Execute();
  };
  draw_all();  // the software driver compiles now
  for (auto _ : state) draw_all();
}
BENCHMARK_CAPTURE(TranslatedSmallDraws, Bound, false)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(TranslatedSmallDraws, Bindless, true)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// The processor time is that of the calls alone.
void SmallDrawsOfDirect3D9(benchmark::State& state) {
  Device9& device = Device9::Get();
  const std::vector<uint8_t> places = MakePlaces();
  // Direct3D 9 keeps its state between rounds, so once is enough here. It cannot be left out,
  // since the full-screen benchmark puts another shader on the same device.
  device.gpu->SetPixelShader(device.textured.Get());
  for (auto _ : state) {
    for (UINT i = 0; i < kDraws; ++i) {
      // The count is in registers of four floats, so 16 bytes of the slot go to c0.
      device.gpu->SetVertexShaderConstantF(
          0, reinterpret_cast<const float*>(&places[i * kConstantsSize]), 1);
      device.gpu->SetTexture(0, device.textures[i % kTextures].Get());
      // The count here is of triangles: two in a strip use the same four vertices as the draws
      // elsewhere.
      device.gpu->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2);
    }
    device.Finish();
  }
}
BENCHMARK(SmallDrawsOfDirect3D9)->Unit(benchmark::kMillisecond)->UseRealTime();

void SmallDrawsOfTheDriver(benchmark::State& state) {
  Driver& driver = Driver::Get();
  for (auto _ : state) {
    driver.Begin();
    driver.BeginRendering(driver.quads);
    for (UINT i = 0; i < kDraws; ++i) {
      // The last argument only fills the pixel constants' place in the set, which the textured
      // shader does not read.
      driver.Bind(i * kConstantsSize, driver.places.handle, i % kTextures, 0);
      vkCmdDraw(driver.commands, 4, 1, 0, 0);
    }
    vkCmdEndRendering(driver.commands);
    driver.Run();
  }
}
BENCHMARK(SmallDrawsOfTheDriver)->Unit(benchmark::kMillisecond)->UseRealTime();

void FullScreenPassOfTheDevice(benchmark::State& state) {
  Device& device = Device::Get();
  ID3D12GraphicsCommandList& list = *device.gpu.list;
  const UINT64 operands = device.operands->GetGPUVirtualAddress();
  for (auto _ : state) {
    device.Begin();
    list.SetPipelineState(device.operations.Get());
    // The operands hold two slots, the quad's placement for the vertex shader and then the
    // constants for the pixel shader.
    list.SetGraphicsRootConstantBufferView(0, operands);
    list.SetGraphicsRootConstantBufferView(1, operands + kConstantsSize);
    list.DrawInstanced(4, 1, 0, 0);
    device.gpu.Execute();
  }
}
BENCHMARK(FullScreenPassOfTheDevice)->Unit(benchmark::kMillisecond)->UseRealTime();

void FullScreenPassOfDirect3D9(benchmark::State& state) {
  Device9& device = Device9::Get();
  const std::vector<uint8_t> operands = MakeOperands();
  device.gpu->SetVertexShaderConstantF(0, reinterpret_cast<const float*>(operands.data()), 1);
  // Four registers, c0 to c3, are the 64 bytes that the assembled shader reads.
  device.gpu->SetPixelShaderConstantF(0, reinterpret_cast<const float*>(&operands[kConstantsSize]),
                                      4);
  device.gpu->SetPixelShader(device.operations.Get());
  for (auto _ : state) {
    device.gpu->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2);
    device.Finish();
  }
}
BENCHMARK(FullScreenPassOfDirect3D9)->Unit(benchmark::kMillisecond)->UseRealTime();

void FullScreenPassOfTheDriver(benchmark::State& state) {
  Driver& driver = Driver::Get();
  for (auto _ : state) {
    driver.Begin();
    driver.BeginRendering(driver.operations);
    // A set has all four bindings, so texture 0 is bound too, though this pipeline uses only the
    // constants.
    driver.Bind(0, driver.operands.handle, 0, kConstantsSize);
    vkCmdDraw(driver.commands, 4, 1, 0, 0);
    vkCmdEndRendering(driver.commands);
    driver.Run();
  }
}
BENCHMARK(FullScreenPassOfTheDriver)->Unit(benchmark::kMillisecond)->UseRealTime();

void CopiesOfTheDevice(benchmark::State& state) {
  TestDevice& gpu = Device::Get().gpu;
  const auto from = gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, kCopySize);
  const auto to = gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, kCopySize * kCopies);
  for (auto _ : state) {
    for (UINT i = 0; i < kCopies; ++i) {
      // One source region is copied to kCopies places that do not overlap, so no copy overwrites
      // another's result.
      gpu.list->CopyBufferRegion(to.Get(), i * kCopySize, from.Get(), 0, kCopySize);
    }
    gpu.Execute();
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kCopies * kCopySize));
}
BENCHMARK(CopiesOfTheDevice)->Unit(benchmark::kMillisecond)->UseRealTime();

void CopiesOfTheDriver(benchmark::State& state) {
  Driver& driver = Driver::Get();
  // The library may call this function several times to settle the number of iterations. Driver
  // has no call that frees a buffer, so statics keep those calls from allocating more.
  static const Driver::Buffer from = driver.CreateBuffer(kCopySize);
  static const Driver::Buffer to = driver.CreateBuffer(kCopySize * kCopies);
  for (auto _ : state) {
    driver.Begin();
    for (UINT i = 0; i < kCopies; ++i) {
      const VkBufferCopy region{0, i * kCopySize, kCopySize};
      vkCmdCopyBuffer(driver.commands, from.handle, to.handle, 1, &region);
    }
    driver.Run();
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kCopies * kCopySize));
}
BENCHMARK(CopiesOfTheDriver)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace bench
