/*
 * Wraps one device with a single direct queue, allocator, command list and fence, and builds
 * buffers, textures, descriptor heaps, root signatures and pipelines on it. The list stays open
 * between calls: Run records into it, and Execute closes it, submits it, waits on the fence and
 * opens it again. The GPU is therefore idle whenever Run returns, which lets uploads and readbacks
 * use staging buffers that live only as long as the calling function. Failed calls end the process
 * through CHECK, but pipeline creation hands back null and Options leaves zeros.
 */
#include "test_device.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/synchronization.h"

namespace test_device {
namespace {

// Prints the call and its code, then aborts, so code after a CHECK can rely on the result. Success
// codes other than S_OK pass too.
void Check(HRESULT result, const char* call) {
  if (SUCCEEDED(result)) return;
  std::fprintf(stderr, "%s: 0x%08X\n", call, static_cast<uint32_t>(result));
  std::abort();
}

// A macro, because #call needs the source text of the call for the message.
#define CHECK(call) Check(call, #call)

}  // namespace

// The format stays zero, which is DXGI_FORMAT_UNKNOWN. Direct3D 12 demands that of buffers, along
// with the row-major layout and the ones for height, depth, mips and samples.
D3D12_RESOURCE_DESC BufferDesc(UINT64 size, D3D12_RESOURCE_FLAGS flags) {
  return {
      .Dimension = D3D12_RESOURCE_DIMENSION_BUFFER,
      .Width = size,
      .Height = 1,
      .DepthOrArraySize = 1,
      .MipLevels = 1,
      .SampleDesc = {1, 0},
      .Layout = D3D12_TEXTURE_LAYOUT_ROW_MAJOR,
      .Flags = flags,
  };
}

// Describes one layer and one level. A caller that wants more changes the fields of the result
// before creating the texture.
D3D12_RESOURCE_DESC TextureDesc(DXGI_FORMAT format, UINT width, UINT height,
                                D3D12_RESOURCE_FLAGS flags, UINT samples) {
  return {
      .Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
      .Width = width,
      .Height = height,
      .DepthOrArraySize = 1,
      .MipLevels = 1,
      .Format = format,
      .SampleDesc = {samples, 0},
      .Flags = flags,
  };
}

// Covers every subresource at once, so all of them must be in `before` when the barrier executes.
D3D12_RESOURCE_BARRIER Transition(ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                                  D3D12_RESOURCE_STATES after) {
  return {
      .Type = D3D12_RESOURCE_BARRIER_TYPE_TRANSITION,
      .Transition = {resource, D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES, before, after},
  };
}

// Fields not named here are zero, which turns depth, stencil and blending off. The sample mask and
// the raster modes must be given, since a zero mask drops every sample and zero is no valid fill
// or cull mode. The description only points to the root signature and the shader code, so both
// must outlive the creation of the pipeline.
D3D12_GRAPHICS_PIPELINE_STATE_DESC PlainPipeline(ID3D12RootSignature* root_signature,
                                                 D3D12_SHADER_BYTECODE vertex,
                                                 D3D12_SHADER_BYTECODE pixel, DXGI_FORMAT target) {
  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc{
      .pRootSignature = root_signature,
      .VS = vertex,
      .PS = pixel,
      .SampleMask = 0xFFFFFFFF,
      .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID,
                          .CullMode = D3D12_CULL_MODE_NONE,
                          .DepthClipEnable = TRUE},
      .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
      .NumRenderTargets = 1,
      .RTVFormats = {target},
      .SampleDesc = {1, 0},
  };
  // A zero mask would let draws run without writing any colour.
  for (auto& blend : desc.BlendState.RenderTarget) {
    blend.RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL;
  }
  return desc;
}

// Takes the place at `used` and then moves on, so the first call gives index 0. Callers must not
// take more places than the heap was created with.
Descriptors::Place Descriptors::Next() { return At(used++); }

// Places lie `size` bytes apart: with a size of 32, index 3 is 96 bytes past the start. The GPU
// handle has a meaning only in the shader-visible heaps, those for views and samplers.
Descriptors::Place Descriptors::At(UINT index) const {
  return {{heap->GetCPUDescriptorHandleForHeapStart().ptr + index * size},
          {heap->GetGPUDescriptorHandleForHeapStart().ptr + index * size}};
}

// The event resets itself after each wait and starts unset. The fence starts at 0 like
// `fence_value_`, so the first Wait signals 1. CreateCommandList returns a list that is already
// recording, which is the state that Run expects.
TestDevice::TestDevice() : event_(CreateEventW(nullptr, FALSE, FALSE, nullptr)) {
  CHECK(CreateDXGIFactory2(0, IID_PPV_ARGS(factory.ReleaseAndGetAddressOf())));
  // A null adapter selects the system's default one.
  CHECK(D3D12CreateDevice(nullptr, D3D_FEATURE_LEVEL_11_0,
                          IID_PPV_ARGS(device.ReleaseAndGetAddressOf())));
  const D3D12_COMMAND_QUEUE_DESC queue_desc{.Type = D3D12_COMMAND_LIST_TYPE_DIRECT};
  CHECK(device->CreateCommandQueue(&queue_desc, IID_PPV_ARGS(queue.ReleaseAndGetAddressOf())));
  CHECK(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                       IID_PPV_ARGS(allocator.ReleaseAndGetAddressOf())));
  CHECK(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator.Get(), nullptr,
                                  IID_PPV_ARGS(list.ReleaseAndGetAddressOf())));
  CHECK(
      device->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(fence_.ReleaseAndGetAddressOf())));
}

// The event is a bare handle, while the ComPtr members release themselves.
TestDevice::~TestDevice() { CloseHandle(event_); }

// The structure starts as zeros, so a failed query reads as a device without the optional
// features.
D3D12_FEATURE_DATA_D3D12_OPTIONS TestDevice::Options() const {
  D3D12_FEATURE_DATA_D3D12_OPTIONS options{};
  device->CheckFeatureSupport(D3D12_FEATURE_D3D12_OPTIONS, &options, sizeof options);
  return options;
}

ComPtr<ID3D12Resource> TestDevice::CreateBuffer(D3D12_HEAP_TYPE heap, UINT64 size,
                                                D3D12_RESOURCE_FLAGS flags) {
  const D3D12_HEAP_PROPERTIES properties{.Type = heap};
  const D3D12_RESOURCE_DESC desc = BufferDesc(size, flags);
  ComPtr<ID3D12Resource> buffer;
  CHECK(device->CreateCommittedResource(&properties, D3D12_HEAP_FLAG_NONE, &desc,
                                        D3D12_RESOURCE_STATE_COMMON, nullptr,
                                        IID_PPV_ARGS(buffer.ReleaseAndGetAddressOf())));
  return buffer;
}

// The buffer stays mapped, which Direct3D 12 permits even while the GPU reads it. `bytes` must not
// be empty, since the device refuses a buffer of zero size and CHECK then aborts.
ComPtr<ID3D12Resource> TestDevice::CreateUpload(std::span<const uint8_t> bytes) {
  ComPtr<ID3D12Resource> buffer = CreateBuffer(D3D12_HEAP_TYPE_UPLOAD, bytes.size());
  void* data = nullptr;
  CHECK(buffer->Map(0, nullptr, &data));
  std::memcpy(data, bytes.data(), bytes.size());
  return buffer;
}

ComPtr<ID3D12Resource> TestDevice::CreateTexture(const D3D12_RESOURCE_DESC& desc) {
  const D3D12_HEAP_PROPERTIES properties{.Type = D3D12_HEAP_TYPE_DEFAULT};
  ComPtr<ID3D12Resource> texture;
  CHECK(device->CreateCommittedResource(&properties, D3D12_HEAP_FLAG_NONE, &desc,
                                        D3D12_RESOURCE_STATE_COMMON, nullptr,
                                        IID_PPV_ARGS(texture.ReleaseAndGetAddressOf())));
  return texture;
}

// Fills one subresource per round until `bytes` runs out, so its length decides how many are
// written, and it must end exactly where a subresource does. The copy promotes a subresource from
// the common state to COPY_DEST. For ordinary textures this does not decay afterwards, so the next
// barrier has to start from there.
ComPtr<ID3D12Resource> TestDevice::CreateTexture(const D3D12_RESOURCE_DESC& desc,
                                                 std::span<const uint8_t> bytes) {
  ComPtr<ID3D12Resource> texture = CreateTexture(desc);
  for (UINT part = 0; !bytes.empty(); ++part) {
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
    UINT rows;
    UINT64 row_size;
    UINT64 size;
    device->GetCopyableFootprints(&desc, part, 1, 0, &layout, &rows, &row_size, &size);
    // `rows` counts the rows of one slice, in blocks for compressed formats. Slices follow each
    // other at the same pitch, so a volume can be copied as one long run of rows.
    rows *= layout.Footprint.Depth;
    std::vector<uint8_t> padded(size);
    for (UINT row = 0; row < rows; ++row) {
      // Copyable rows start at multiples of 256 bytes, while the source has no gaps. For a texture
      // of 4 by 4 texels of 4 bytes, row 3 moves from byte 48 to byte 768.
      std::memcpy(&padded[row * layout.Footprint.RowPitch], &bytes[row * row_size], row_size);
    }
    bytes = bytes.subspan(rows * row_size);
    const ComPtr<ID3D12Resource> upload = CreateUpload(padded);
    // Run returns only after the GPU has finished, so `upload` may be released at the end of the
    // round.
    Run([&](ID3D12GraphicsCommandList& commands) {
      const D3D12_TEXTURE_COPY_LOCATION to{
          texture.Get(), D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX, {.SubresourceIndex = part}};
      const D3D12_TEXTURE_COPY_LOCATION from{
          upload.Get(), D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT, {layout}};
      commands.CopyTextureRegion(&to, 0, 0, 0, &from, nullptr);
    });
  }
  return texture;
}

Descriptors TestDevice::CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE type, UINT count) {
  // Direct3D 12 allows the shader-visible flag for these two types only. Heaps for render targets
  // and depth buffers must go without it.
  const bool is_visible =
      type == D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV || type == D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER;
  const D3D12_DESCRIPTOR_HEAP_DESC desc{
      type, count,
      is_visible ? D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE : D3D12_DESCRIPTOR_HEAP_FLAG_NONE, 0};
  Descriptors descriptors{.size = device->GetDescriptorHandleIncrementSize(type)};
  CHECK(
      device->CreateDescriptorHeap(&desc, IID_PPV_ARGS(descriptors.heap.ReleaseAndGetAddressOf())));
  return descriptors;
}

// The description is serialized first, because the device accepts only the serialized form.
ComPtr<ID3D12RootSignature> TestDevice::CreateRootSignature(
    std::span<const D3D12_ROOT_PARAMETER> parameters,
    std::span<const D3D12_STATIC_SAMPLER_DESC> samplers, D3D12_ROOT_SIGNATURE_FLAGS flags) {
  const D3D12_ROOT_SIGNATURE_DESC desc{static_cast<UINT>(parameters.size()), parameters.data(),
                                       static_cast<UINT>(samplers.size()), samplers.data(), flags};
  ComPtr<ID3DBlob> blob;
  CHECK(D3D12SerializeRootSignature(&desc, D3D_ROOT_SIGNATURE_VERSION_1,
                                    blob.ReleaseAndGetAddressOf(), nullptr));
  ComPtr<ID3D12RootSignature> root_signature;
  CHECK(device->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(),
                                    IID_PPV_ARGS(root_signature.ReleaseAndGetAddressOf())));
  return root_signature;
}

ComPtr<ID3D12PipelineState> TestDevice::CreatePipeline(
    const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
  ComPtr<ID3D12PipelineState> pipeline;
  // The result is not checked: a refusal leaves `pipeline` null, and the caller gets that instead
  // of an abort.
  device->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(pipeline.ReleaseAndGetAddressOf()));
  return pipeline;
}

ComPtr<ID3D12PipelineState> TestDevice::CreatePipeline(ID3D12RootSignature* root_signature,
                                                       D3D12_SHADER_BYTECODE compute) {
  const D3D12_COMPUTE_PIPELINE_STATE_DESC desc{.pRootSignature = root_signature, .CS = compute};
  ComPtr<ID3D12PipelineState> pipeline;
  // As with graphics pipelines, a refusal shows only as a null pointer.
  device->CreateComputePipelineState(&desc, IID_PPV_ARGS(pipeline.ReleaseAndGetAddressOf()));
  return pipeline;
}

// Commands that were put into `list` directly before this call run first, in the same submission.
// `record` must not call Run or the functions built on it, since they would submit the
// half-recorded list. It must also set its pipeline, root signature and heaps itself, as nothing
// carries over from an earlier run.
void TestDevice::Run(const std::function<void(ID3D12GraphicsCommandList&)>& record) {
  record(*list);
  Execute();
}

// The order matters: a list must be closed before it is submitted, and its allocator may be reset
// only when the GPU no longer uses the commands in it. Resetting the list then opens it for the
// next recording.
void TestDevice::Execute() {
  CHECK(list->Close());
  ID3D12CommandList* const lists[] = {list.Get()};
  queue->ExecuteCommandLists(1, lists);
  Wait();
  CHECK(allocator->Reset());
  CHECK(list->Reset(allocator.Get(), nullptr));
}

// Every wait uses a new, higher fence value, so an earlier signal cannot end it. If the GPU is
// already done, SetEventOnCompletion sets the event at once.
void TestDevice::Wait() {
  CHECK(queue->Signal(fence_.Get(), ++fence_value_));
  CHECK(fence_->SetEventOnCompletion(fence_value_, event_));
  WaitForSingleObject(event_, INFINITE);
}

std::vector<uint8_t> TestDevice::Read(ID3D12Resource* buffer) {
  // The width of a buffer is its size in bytes, and CopyResource needs both sides to be equally
  // large.
  const UINT64 size = buffer->GetDesc().Width;
  const ComPtr<ID3D12Resource> copy = CreateBuffer(D3D12_HEAP_TYPE_READBACK, size);
  // No barrier is needed: buffers are promoted from the common state by their use and decay to it
  // after each submission.
  Run([&](ID3D12GraphicsCommandList& commands) { commands.CopyResource(copy.Get(), buffer); });
  void* data = nullptr;
  CHECK(copy->Map(0, nullptr, &data));
  const auto* bytes = static_cast<const uint8_t*>(data);
  // The vector copies the bytes before `copy` and its mapping go away.
  return {bytes, bytes + size};
}

// `state` must be the state that the whole texture is in. No barrier leads back to it, so later
// uses have to start from COPY_SOURCE.
std::vector<uint8_t> TestDevice::ReadTexture(ID3D12Resource* texture, D3D12_RESOURCE_STATES state) {
  const D3D12_RESOURCE_DESC desc = texture->GetDesc();
  D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
  UINT rows;
  UINT64 row_size;
  UINT64 size;
  device->GetCopyableFootprints(&desc, 0, 1, 0, &layout, &rows, &row_size, &size);
  const ComPtr<ID3D12Resource> copy = CreateBuffer(D3D12_HEAP_TYPE_READBACK, size);
  Run([&](ID3D12GraphicsCommandList& commands) {
    const D3D12_RESOURCE_BARRIER barrier =
        Transition(texture, state, D3D12_RESOURCE_STATE_COPY_SOURCE);
    commands.ResourceBarrier(1, &barrier);
    const D3D12_TEXTURE_COPY_LOCATION from{texture, D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX};
    const D3D12_TEXTURE_COPY_LOCATION to{
        copy.Get(), D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT, {layout}};
    commands.CopyTextureRegion(&to, 0, 0, 0, &from, nullptr);
  });
  void* data = nullptr;
  CHECK(copy->Map(0, nullptr, &data));
  // Room for the rows of all slices without padding. The loop below drops the padding by stepping
  // `row_size` in the result but RowPitch in the mapped copy.
  std::vector<uint8_t> texels(rows * layout.Footprint.Depth * row_size);
  for (UINT row = 0; row < rows * layout.Footprint.Depth; ++row) {
    std::memcpy(&texels[row * row_size],
                static_cast<const uint8_t*>(data) + row * layout.Footprint.RowPitch, row_size);
  }
  return texels;
}

}  // namespace test_device
