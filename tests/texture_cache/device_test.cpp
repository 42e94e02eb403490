/*
 * Drives a guest GPU from a test: it puts a texture's fetch constant into the registers, has the
 * texture cache request it, and brings what the cache made back to the CPU. The result comes back
 * either as the raw bytes of the host texture's subresources, or as the floats that a small
 * compute shader samples through the cache's view and sampler. Constructing the fixture does not
 * start the GPU, so flags and restrictions can be set first, and Start has to run before the other
 * methods. Commands are recorded inside gpu->Run, after a submission has been opened.
 */
#include "device_test.h"

#include "shader_assembler.h"
#include "texture/texture.h"
#include "validation.h"

namespace zub::test {
namespace {

namespace util = ui::d3d12::util;
using namespace graphics;

// Without a shift, thread (x, y) samples at ((x + 0.5) / width, (y + 0.5) / height, z) and stores
// four floats at byte (y * width + x) * 16. With a width of 8, thread (3, 1) samples at u = 3.5 /
// 8 = 0.4375 and writes at byte 176. The level is given explicitly, as a compute shader has no
// derivatives to choose it by.
std::vector<uint8_t> ProbeShader(xenos::DataDimension dimension) {
  // Indexed by the numeric value of the dimension, so the order has to follow the enumeration.
  constexpr const char* kDimensions[] = {"2darray", "2darray", "3d", "cube"};
  return shader_assembler::Assemble("cs",
                                    fmt::format(R"(
      dcl_constantbuffer cb0[2]
      dcl_resource t0 {} float
      dcl_sampler s0
      dcl_uav_raw u0
      dcl_input vThreadID.xy
      dcl_temps 2
      dcl_thread_group 1 1 1
      utof r0.xy, vThreadID.xyxy
      add r0.xy, r0, l(0.5, 0.5, 0, 0)
      utof r1.xy, cb0[0]
      div r0.xy, r0, r1
      add r0.x, r0.x, cb0[0].z
      mov r0.z, cb0[0].w
      sample_l r0, r0, t0, s0, cb0[1].x
      imad r1.x, vThreadID.y, cb0[0].x, vThreadID.x
      ishl r1.x, r1.x, l(4)
      store_raw u0, r1.x, r0
      ret)",
                                                kDimensions[static_cast<uint32_t>(dimension)]));
}

}  // namespace

TextureDeviceTest::TextureDeviceTest() { EXPECT_TRUE(test_device::BeginValidation()); }

TextureDeviceTest::~TextureDeviceTest() {
  // The GPU goes first, so that complaints made while it is torn down still count, and the flags
  // are put back when it no longer runs with them.
  gpu.reset();
  EXPECT_EQ(test_device::ValidationComplaints(), "");
  cvar::ResetAllFlags();
}

void TextureDeviceTest::Start(void (*restriction)(platform::graphics::Abilities&)) {
  // Holds while the GPU is constructed and is cleared right after, so that it does not reach the
  // device of a later test.
  platform::graphics::RestrictAbilities(restriction);
  gpu.emplace();
  platform::graphics::RestrictAbilities(nullptr);
}

void TextureDeviceTest::Request(const xenos::TextureFetchConstant& fetch) {
  gpu->Set(reg::SHADER_CONSTANT_FETCH_00_0, fetch);
  gpu->Execute();
  gpu->Run([&] {
    ASSERT_TRUE(processor().BeginSubmission(true));
    cache().RequestTextures(1);
  });
}

std::vector<TextureDeviceTest::Bytes> TextureDeviceTest::ReadHostTexture(bool signed_copy) {
  std::vector<Bytes> subresources;
  gpu->Run([&] {
    const TextureCache::TextureBinding& binding = cache().binding(0);
    auto* texture =
        static_cast<d3d12::D3D12Texture*>(signed_copy ? binding.texture_signed : binding.texture);
    // A failed ASSERT leaves the lambda but not the function around it, so the caller then gets an
    // empty list and has to check its size.
    ASSERT_TRUE(texture);
    const D3D12_RESOURCE_DESC desc = texture->resource()->GetDesc();
    // The slices of a volume belong to one subresource, so depth does not enter here.
    const UINT count = desc.MipLevels * texture->guest_layout().layer_count;
    std::vector<D3D12_PLACED_SUBRESOURCE_FOOTPRINT> places(count);
    std::vector<UINT> rows(count);
    std::vector<UINT64> row_sizes(count);
    UINT64 size = 0;
    processor().provider().GetDevice()->GetCopyableFootprints(&desc, 0, count, 0, places.data(),
                                                              rows.data(), row_sizes.data(), &size);
    const auto copy = util::CreateReadbackBuffer(processor().provider(), size);
    processor().BeginSubmission(true);
    texture->UseAs(D3D12_RESOURCE_STATE_COPY_SOURCE, processor().recorder());
    // The copies need the texture in its new state, so the queued transition has to be recorded
    // before them.
    processor().recorder().FlushQueuedBarriers();
    for (UINT i = 0; i < count; ++i) {
      processor().recorder().list().CopyTextureRegion(
          util::FootprintLocation(copy.Get(), places[i]), 0, 0, 0,
          util::SubresourceLocation(texture->resource(), i), nullptr);
    }
    ASSERT_TRUE(processor().AwaitAllSubmissions());
    uint8_t* data = nullptr;
    copy->Map(0, nullptr, reinterpret_cast<void**>(&data));
    for (UINT i = 0; i < count; ++i) {
      Bytes& bytes = subresources.emplace_back();
      // The row count is per depth slice, in rows of blocks for compressed formats, and slices
      // follow each other at the same pitch, so one index runs through them all. D3D12 aligns the
      // pitch to 256 bytes: of a row of 37 one-byte texels, 37 bytes are kept and the padding is
      // dropped.
      for (UINT row = 0; row < rows[i] * places[i].Footprint.Depth; ++row) {
        const uint8_t* first = data + places[i].Offset + row * places[i].Footprint.RowPitch;
        bytes.insert(bytes.end(), first, first + row_sizes[i]);
      }
    }
  });
  return subresources;
}

std::vector<TextureDeviceTest::Texel> TextureDeviceTest::Sample(const Probe& probe) {
  const ui::d3d12::D3D12Provider& provider = processor().provider();
  ID3D12Device* device = provider.GetDevice();
  const D3D12_DESCRIPTOR_RANGE view_range{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  const D3D12_DESCRIPTOR_RANGE sampler_range{D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 1};
  // In order: cb0, t0, s0 and u0 of the probe shader. The root calls below use these positions as
  // their indices.
  const D3D12_ROOT_PARAMETER parameters[] = {util::ConstantsParameter(0, 5),
                                             util::TableParameter(&view_range),
                                             util::TableParameter(&sampler_range),
                                             {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_UAV}};
  const auto root = util::CreateRootSignature(provider, {std::size(parameters), parameters});
  const std::vector<uint8_t> code = ProbeShader(probe.dimension);
  const auto pipeline =
      util::MakeComputePipelineState(device, code.data(), code.size(), root.Get());
  const auto heap_of = [&](D3D12_DESCRIPTOR_HEAP_TYPE type) {
    return util::CreateDescriptorHeap(device, type, 1, D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
  };
  const auto views = heap_of(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  const auto samplers = heap_of(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER);
  const size_t count = probe.width * probe.height;
  const auto results = util::CreateCommittedResource(
      device, D3D12_HEAP_TYPE_DEFAULT, D3D12_HEAP_FLAG_NONE,
      util::BufferDesc(count * sizeof(Texel), D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS),
      D3D12_RESOURCE_STATE_UNORDERED_ACCESS);

  gpu->Run([&] {
    processor().BeginSubmission(true);
    // Requested again, so that a change of guest memory or of a flag shows in Sample without
    // another Request.
    cache().RequestTextures(1);
    const DxbcShader::TextureBinding binding{0, 0, probe.dimension, probe.is_signed};
    const D3D12_CPU_DESCRIPTOR_HANDLE view = views->GetCPUDescriptorHandleForHeapStart();
    // With bindless resources the view already lies in the processor's heap and is copied from its
    // index; otherwise the cache writes it straight into the probe's heap.
    if (processor().bindless()) {
      const uint32_t index = cache().GetBindingBindlessSrvIndex(binding);
      device->CopyDescriptorsSimple(1, view, processor().GetBindlessViewHandles(index).cpu,
                                    D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
    } else {
      cache().WriteTextureSrvDescriptor(binding, view);
    }
    constexpr auto kFetch = xenos::TextureFilter::kUseFetchConstant;
    cache().WriteSamplerDescriptor(
        cache().ComputeSamplerKey(
            {0, 0, kFetch, kFetch, kFetch, xenos::AnisoFilter::kUseFetchConstant}),
        samplers->GetCPUDescriptorHandleForHeapStart());

    d3d12::DeferredCommandList& list = processor().recorder().list();
    processor().recorder().FlushQueuedBarriers();
    processor().recorder().BindInternalPipeline(pipeline.Get());
    list.SetDescriptorHeaps(views.Get(), samplers.Get());
    // Has to precede the root arguments, because setting a different root signature discards them.
    list.SetComputeRootSignature(root.Get());
    // Reads five consecutive 32-bit fields from width on: width, height, shift, z and level. Their
    // order in Probe must match the shader's constants, with nothing put between them.
    list.SetComputeRoot32BitConstants(0, 5, &probe.width, 0);
    list.SetComputeRootDescriptorTable(1, views->GetGPUDescriptorHandleForHeapStart());
    list.SetComputeRootDescriptorTable(2, samplers->GetGPUDescriptorHandleForHeapStart());
    list.SetComputeRootUnorderedAccessView(3, results->GetGPUVirtualAddress());
    list.Dispatch(probe.width, probe.height, 1);
    processor().recorder().QueueTransitionBarrier(
        results.Get(), D3D12_RESOURCE_STATE_UNORDERED_ACCESS, D3D12_RESOURCE_STATE_COPY_SOURCE);
  });
  return gpu->Download<Texel>(results.Get(), 0, count);
}

// As a resolve does.
void TextureDeviceTest::WriteScaledMemory(uint32_t guest_address, const Bytes& bytes) {
  // The cache takes addresses and lengths in guest bytes: at 3 x 3, 589824 bytes of data cover
  // 589824 / 9 = 65536.
  const auto length = static_cast<uint32_t>(bytes.size() / cache().draw_resolution_scale().area());
  const auto upload = util::CreateUploadBuffer(processor().provider(), bytes.size());
  std::memcpy(util::MapForWriting(upload.Get()), bytes.data(), bytes.size());
  gpu->Run([&] {
    processor().BeginSubmission(true);
    ASSERT_TRUE(processor().shared_memory().EnsureRangeUploaded(guest_address, length));
    ASSERT_TRUE(cache().EnsureScaledResolveMemoryCommitted(guest_address, length, 4));
    // The range made current here is the one whose buffer and offset GetCurrentScaledResolveRange
    // returns below.
    ASSERT_TRUE(cache().MakeScaledResolveRangeCurrent(guest_address, length, 4));
    cache().SetScaledResolveBufferState(D3D12_RESOURCE_STATE_COPY_DEST);
    processor().recorder().FlushQueuedBarriers();
    const auto range = cache().GetCurrentScaledResolveRange();
    processor().recorder().list().CopyBufferRegion(range.buffer, range.offset, upload.Get(), 0,
                                                   bytes.size());
    // The GPU may still have to read the buffer when this function returns and drops its own
    // reference.
    processor().ReleaseAfterCurrentSubmission(upload.Get());
    cache().MarkRangeAsResolved(guest_address, length);
  });
}

}  // namespace zub::test
