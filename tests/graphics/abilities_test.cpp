// The device on drivers that have less than the one at hand, and at their limits.
#include <cstdlib>
#include <map>
#include <random>
#include <string_view>

#include "allocator.h"
#include "graphics_test.h"
#include "shader_assembler.h"
#include "shaders/full_screen_vs.h"
#include "shaders/gradient_ps.h"

namespace {

using namespace test_device;
using platform::graphics::Abilities;

// Or the tests that need these would be skipped everywhere, and nobody would notice.
TEST_F(GraphicsTest, TheDriverThatIsBuiltForTestsHasAllPaths) {
  // The Vulkan loader takes its driver from this variable. Without the test driver in it, what the
  // machine supports is unknown and nothing can be expected.
  const char* driver = std::getenv("VK_ICD_FILENAMES");
  if (!driver || std::string_view(driver).find("test-driver") == std::string_view::npos) {
    GTEST_SKIP() << "this is the machine's own driver";
  }
  const D3D12_FEATURE_DATA_D3D12_OPTIONS options = device().Options();
  EXPECT_EQ(options.ResourceBindingTier, D3D12_RESOURCE_BINDING_TIER_2);
  EXPECT_EQ(options.TiledResourcesTier, D3D12_TILED_RESOURCES_TIER_1);
  EXPECT_TRUE(options.ROVsSupported);
}

TEST_F(GraphicsTest, WhatTheDriverLacksIsNeitherOfferedNorTaken) {
  // Comes before device(), because the device is to be made with the reduced abilities. The three
  // flags match the three options checked below.
  Restrict([](Abilities& driver) {
    driver.descriptor_arrays = driver.reserved_buffers = driver.ordered_views = false;
  });
  TestDevice& gpu = device();
  const D3D12_FEATURE_DATA_D3D12_OPTIONS options = gpu.Options();
  EXPECT_EQ(options.ResourceBindingTier, D3D12_RESOURCE_BINDING_TIER_1);
  EXPECT_EQ(options.TiledResourcesTier, D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED);
  EXPECT_FALSE(options.ROVsSupported);

  ComPtr<ID3D12Resource> buffer;
  const D3D12_RESOURCE_DESC desc = BufferDesc(1 << 20);
  EXPECT_EQ(gpu->CreateReservedResource(&desc, D3D12_RESOURCE_STATE_COMMON, nullptr,
                                        IID_PPV_ARGS(buffer.ReleaseAndGetAddressOf())),
            E_INVALIDARG);
  // Covers t0 to t7 and u0, all that either shader below declares. The root signature is thus no
  // reason for a pipeline to fail.
  const D3D12_DESCRIPTOR_RANGE ranges[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 8},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1}};
  const D3D12_ROOT_PARAMETER table{.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
                                   .DescriptorTable = {2, ranges}};
  const auto root = gpu.CreateRootSignature({&table, 1});
  // The first shader needs an array of descriptors, the second an ordered view. Each relies on one
  // of the abilities taken away, and creation has to return nothing instead of a pipeline that
  // cannot run.
  for (const char* text :
       {"dcl_resource t0[0:7] 2d float\nret", "dcl_uav_typed u0 buffer uint ordered\nret"}) {
    const auto pixel = shader_assembler::Assemble("ps", text);
    EXPECT_FALSE(gpu.CreatePipeline(PlainPipeline(root.Get(), Code(full_screen_vs), Code(pixel))));
  }
}

TEST_F(GraphicsTest, ThousandsOfResourcesNeedFewAllocations) {
  // With 8 allocations in all, the 1000 textures can only fit if many share one.
  Restrict([](Abilities& driver) { driver.limits.maxMemoryAllocationCount = 8; });
  TestDevice& gpu = device();
  std::vector<ComPtr<ID3D12Resource>> textures;
  for (UINT i = 0; i < 1000; ++i) {
    textures.push_back(gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8_UNORM, 16, 16)));
  }
  // Buffers of many sizes come and go, far more in all than fit at once; none touches another.
  std::vector<ComPtr<ID3D12Resource>> buffers(24);
  for (UINT i = 0; i < 600; ++i) {
    // 7 and 24 have no common factor, so 24 rounds in a row visit each slot once: 0, 7, 14, 21, 4
    // and so on.
    const UINT slot = i * 7 % buffers.size();
    if (buffers[slot]) {
      uint8_t* bytes = nullptr;
      buffers[slot]->Map(0, nullptr, reinterpret_cast<void**>(&bytes));
      // Each buffer was filled with its slot's number. It is checked only when it is about to be
      // replaced, so that buffers made in the meantime have had their chance to overwrite it.
      const std::vector<uint8_t> expected(buffers[slot]->GetDesc().Width, slot);
      ASSERT_EQ(std::memcmp(bytes, expected.data(), expected.size()), 0) << i;
    }
    // Sizes run from 1 byte to 2 MB: round 1 gives 104730 bytes, round 21 wraps and gives 102158.
    // The new buffer is made while the slot's old one still lives, so the two may not share
    // memory.
    buffers[slot] = gpu.CreateUpload(std::vector<uint8_t>(1 + i * 104729 % (2 << 20), slot));
  }

  // When there is no more, that is all that happens.
  const D3D12_HEAP_PROPERTIES heap{.Type = D3D12_HEAP_TYPE_DEFAULT};
  const D3D12_RESOURCE_DESC large = BufferDesc(40 << 20);
  const auto add_large = [&] {
    return gpu->CreateCommittedResource(
        &heap, D3D12_HEAP_FLAG_CREATE_NOT_ZEROED, &large, D3D12_RESOURCE_STATE_COMMON, nullptr,
        IID_PPV_ARGS(buffers.emplace_back().ReleaseAndGetAddressOf()));
  };
  // Results are not checked, since the small resources already use some of the 8 allocations and a
  // few of these may fail. What counts is that the next one reports it properly.
  for (int i = 0; i < 8; ++i) add_large();
  EXPECT_EQ(add_large(), E_OUTOFMEMORY);
  // Releases the small and the large buffers but not the textures. The memory has to become usable
  // again for the last call.
  buffers.clear();
  EXPECT_EQ(add_large(), S_OK);
}

TEST(Allocator, SlowerMemoryIsTakenWhenTheFastIsFull) {
  using namespace platform::graphics;
  // Type 0 loses its fast flag, while type 1 is fast but sits in heap 1, which has no room.
  RestrictAbilities([](Abilities& driver) {
    driver.memory.memoryTypes[0].propertyFlags &= ~VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT;
    driver.memory.memoryTypes[1] = {VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT, 1};
    driver.memory.memoryHeaps[1].size = 0;
    driver.memory.memoryTypeCount = 2;
  });
  const auto vulkan = VulkanDevice::Create(VulkanInstance::Get().devices()[0]);
  // The restriction is global, so it is lifted as soon as this device has been made; other tests
  // must not inherit it.
  RestrictAbilities(nullptr);
  Allocator allocator(*vulkan);
  // The last number is a mask of allowed types. 0b10 allows only type 1 with its empty heap, so
  // there is no memory; 0b11 also allows type 0, which must be taken although it is slower.
  EXPECT_FALSE(allocator.Allocate({4096, 256, 0b10}, MemoryKind::kDevice).memory);
  EXPECT_TRUE(allocator.Allocate({4096, 256, 0b11}, MemoryKind::kDevice).memory);
}

TEST(Allocator, WhatIsInUseIsNeverGivenTwice) {
  using namespace platform::graphics;
  const auto vulkan = VulkanDevice::Create(VulkanInstance::Get().devices()[0]);
  Allocator allocator(*vulkan);
  std::mt19937 random(1);
  std::vector<Allocation> live;
  // Sorted by memory and then by offset, so only the two neighbours of a new range can overlap it,
  // given that the earlier ones do not overlap each other.
  std::map<std::pair<VkDeviceMemory, VkDeviceSize>, VkDeviceSize> ends;  // by their starts
  for (int i = 0; i < 5000; ++i) {
    // Two turns in five free something, so the live set grows slowly while holes keep opening
    // between its members.
    if (random() % 5 < 2 && !live.empty()) {
      // Moving the victim to the end lets it be removed without shifting the others.
      std::swap(live[random() % live.size()], live.back());
      ends.erase({live.back().memory, live.back().offset});
      allocator.Free(live.back());
      live.pop_back();
      continue;
    }
    // The shift is 0, 4 or 8, so the alignment is 256, 4096 or 65536.
    const VkDeviceSize alignment = 256 << random() % 3 * 4;
    // About one request in fifty may reach 12 million bytes, which mixes large ranges with the
    // small ones.
    const VkDeviceSize size = 1 + random() % (random() % 50 ? 20'000 : 12'000'000);
    const Allocation taken = allocator.Allocate({size, alignment, UINT32_MAX}, MemoryKind::kDevice);
    ASSERT_GE(taken.size, size);
    ASSERT_EQ(taken.offset % alignment, 0);
    // Uses the size that was given, which may exceed the one asked for. A second range with the
    // same start shows as not new.
    const auto [place, is_new] =
        ends.insert({{taken.memory, taken.offset}, taken.offset + taken.size});
    ASSERT_TRUE(is_new);
    // The next range must lie in other memory or start no earlier than this one ends; touching is
    // allowed.
    if (const auto next = std::next(place); next != ends.end()) {
      ASSERT_TRUE(next->first.first != taken.memory || next->first.second >= place->second);
    }
    if (place != ends.begin()) {
      const auto& [start, end] = *std::prev(place);
      ASSERT_TRUE(start.first != taken.memory || end <= taken.offset);
    }
    live.push_back(taken);
  }
}

TEST_F(GraphicsTest, SamplersThatNoDescriptorNamesMakeRoom) {
  Restrict([](Abilities& driver) {
    driver.limits.maxSamplerAllocationCount = 5;
    driver.most_custom_borders = 2;
  });
  TestDevice& gpu = device();
  const D3D12_DESCRIPTOR_RANGE range{D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 2};
  const D3D12_DESCRIPTOR_RANGE view_range{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  const D3D12_ROOT_PARAMETER parameters[] = {
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE, .DescriptorTable = {1, &range}},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
       .DescriptorTable = {1, &view_range}},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_UAV}};
  const auto root = gpu.CreateRootSignature(parameters);
  // Both samples lie at (2, 2), outside the texture, so each returns its sampler's border colour.
  // s0 ends up in the first float and s1 in the second.
  const auto pipeline = gpu.CreatePipeline(root.Get(), Code(shader_assembler::Assemble("cs", R"(
      dcl_sampler s0
      dcl_sampler s1
      dcl_resource t0 2d float
      dcl_uav_raw u0
      dcl_temps 1
      dcl_thread_group 1 1 1
      sample_l r0.x, l(2.0, 2.0, 0, 0), t0.x, s0, l(0.0)
      sample_l r0.y, l(2.0, 2.0, 0, 0), t0.x, s1, l(0.0)
      store_raw u0.xy, l(0), r0
      ret)")));
  Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1);
  const auto texture = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R32_FLOAT, 1, 1));
  gpu->CreateShaderResourceView(texture.Get(), nullptr, views.At(0).cpu);

  Descriptors samplers = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, 2);
  const auto put = [&](UINT place, float border, float largest_level) {
    constexpr D3D12_TEXTURE_ADDRESS_MODE kBorder = D3D12_TEXTURE_ADDRESS_MODE_BORDER;
    const D3D12_SAMPLER_DESC desc{.AddressU = kBorder,
                                  .AddressV = kBorder,
                                  .AddressW = kBorder,
                                  .BorderColor = {border, border, border, border},
                                  .MaxLOD = largest_level};
    gpu->CreateSampler(&desc, samplers.At(place).cpu);
  };
  put(0, 0.25f, 0);
  // Makes 21 different samplers, told apart by their largest level, in one slot. Even rounds need
  // a custom border and odd ones use plain white. Each replaces the last, so both limits hold only
  // if samplers no longer named are let go, while slot 0 keeps its 0.25. The last round, 20,
  // leaves 22.
  for (int i = 0; i < 21; ++i) put(1, i % 2 ? 1 : i + 2, i);
  const auto results =
      gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 8, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    ID3D12DescriptorHeap* const heaps[] = {views.heap.Get(), samplers.heap.Get()};
    list.SetDescriptorHeaps(2, heaps);
    list.SetPipelineState(pipeline.Get());
    list.SetComputeRootSignature(root.Get());
    list.SetComputeRootDescriptorTable(0, samplers.At(0).gpu);
    list.SetComputeRootDescriptorTable(1, views.At(0).gpu);
    list.SetComputeRootUnorderedAccessView(2, results->GetGPUVirtualAddress());
    list.Dispatch(1, 1, 1);
  });
  EXPECT_EQ(As<float>(gpu.Read(results.Get())), (std::vector<float>{0.25f, 22}));
}

TEST_F(GraphicsTest, SampleCountsThatAreOfferedCanBeDrawnWith) {
  TestDevice& gpu = device();
  const D3D12_ROOT_PARAMETER constant{.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS,
                                      .Constants = {0, 0, 1}};
  const auto root = gpu.CreateRootSignature({&constant, 1});
  // 3 is no sample count in Vulkan. The query must still succeed for it, with zero quality levels,
  // and the pipeline must then be refused.
  for (const UINT samples : {1, 2, 3, 4}) {
    D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS levels{DXGI_FORMAT_R8G8B8A8_UNORM, samples};
    ASSERT_EQ(
        gpu->CheckFeatureSupport(D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS, &levels, sizeof levels),
        S_OK);
    auto desc = PlainPipeline(root.Get(), Code(full_screen_vs), Code(gradient_ps));
    desc.SampleDesc.Count = samples;
    EXPECT_EQ(static_cast<bool>(gpu.CreatePipeline(desc)), levels.NumQualityLevels != 0) << samples;
  }
}

}  // namespace
