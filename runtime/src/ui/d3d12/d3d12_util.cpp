/*
 * Wraps the Direct3D 12 calls for making resources, heaps, root signatures and pipelines, for
 * writing views and for measuring textures. The functions keep no state; objects they create
 * belong to the caller through a ComPtr. Most creators don't log or return the HRESULT: a null
 * result is the sign of failure, and callers have to check it. The raw and typed buffer views
 * share two private writers and differ only in the format, the flags and the unit in which they
 * count.
 */
#include "zub/ui/d3d12/d3d12_util.h"

#include <cstring>
#include <string_view>

#include "zub/core/log.h"
#include "zub/core/text.h"

namespace zub::ui::d3d12::util {
namespace {

// Raw views count in 32-bit words, whatever the shader reads from them.
constexpr uint32_t kRawElementSize = 4;
constexpr uint64_t kTileSize = D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;

// Shared by the raw and typed variants. The structure stride stays 0, which both kinds require.
void WriteBufferSrv(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                    ID3D12Resource* buffer, DXGI_FORMAT format, const D3D12_BUFFER_SRV& elements) {
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = format,
      .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Buffer = elements,
  };
  device->CreateShaderResourceView(buffer, &desc, handle);
}

void WriteBufferUav(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                    ID3D12Resource* buffer, DXGI_FORMAT format, const D3D12_BUFFER_UAV& elements) {
  const D3D12_UNORDERED_ACCESS_VIEW_DESC desc{
      .Format = format,
      .ViewDimension = D3D12_UAV_DIMENSION_BUFFER,
      .Buffer = elements,
  };
  // The null argument is the counter resource, which only structured buffers can have.
  device->CreateUnorderedAccessView(buffer, nullptr, &desc, handle);
}

// The text ends at the first null or at the end of the blob, whichever comes first, so it is read
// correctly with or without a terminator. The view points into the blob and must not outlive it.
std::string_view TextOf(ID3DBlob& blob) {
  const auto* text = static_cast<const char*>(blob.GetBufferPointer());
  return {text, strnlen(text, blob.GetBufferSize())};
}

}  // namespace

// The HRESULT is dropped because a failed call leaves the resource null. A clear value may be
// given only for textures that are render targets or depth buffers; for buffers it has to be null.
ComPtr<ID3D12Resource> CreateCommittedResource(ID3D12Device* device, D3D12_HEAP_TYPE heap_type,
                                               D3D12_HEAP_FLAGS heap_flags,
                                               const D3D12_RESOURCE_DESC& desc,
                                               D3D12_RESOURCE_STATES initial_state,
                                               const D3D12_CLEAR_VALUE* clear_value) {
  const D3D12_HEAP_PROPERTIES heap{.Type = heap_type};
  ComPtr<ID3D12Resource> resource;
  device->CreateCommittedResource(&heap, heap_flags, &desc, initial_state, clear_value,
                                  IID_PPV_ARGS(resource.ReleaseAndGetAddressOf()));
  return resource;
}

// Places the resource in memory that the CPU can't map, so its contents arrive through copies or
// GPU writes. Because of the provider's heap flag, don't count on new contents being zero.
ComPtr<ID3D12Resource> CreateGpuResource(const D3D12Provider& provider,
                                         const D3D12_RESOURCE_DESC& desc,
                                         D3D12_RESOURCE_STATES initial_state) {
  return CreateCommittedResource(provider.GetDevice(), D3D12_HEAP_TYPE_DEFAULT,
                                 provider.GetNonZeroedHeapFlag(), desc, initial_state);
}

// Resources in an upload heap must start in the generic read state and stay in it, so no barriers
// are needed before the GPU reads from the buffer.
ComPtr<ID3D12Resource> CreateUploadBuffer(const D3D12Provider& provider, uint64_t size) {
  return CreateCommittedResource(provider.GetDevice(), D3D12_HEAP_TYPE_UPLOAD,
                                 provider.GetNonZeroedHeapFlag(), BufferDesc(size),
                                 D3D12_RESOURCE_STATE_GENERIC_READ);
}

// Readback buffers have to stay in the copy destination state: the GPU can only copy into them,
// and the CPU reads the result after the copy is finished.
ComPtr<ID3D12Resource> CreateReadbackBuffer(const D3D12Provider& provider, uint64_t size) {
  return CreateCommittedResource(provider.GetDevice(), D3D12_HEAP_TYPE_READBACK,
                                 D3D12_HEAP_FLAG_NONE, BufferDesc(size),
                                 D3D12_RESOURCE_STATE_COPY_DEST);
}

uint8_t* MapForWriting(ID3D12Resource* buffer) {
  // An empty range, unlike a null one, says that the CPU will read nothing, which spares fetching
  // the contents. Reading through this pointer is therefore not allowed for, and would be slow as
  // well in write-combined memory.
  constexpr D3D12_RANGE kNothingRead{};
  void* mapping = nullptr;
  if (FAILED(buffer->Map(0, &kNothingRead, &mapping))) return nullptr;
  return static_cast<uint8_t*>(mapping);
}

const uint8_t* MapForReading(ID3D12Resource* buffer) {
  void* mapping = nullptr;
  // The null range means that the whole buffer may be read. The pointer shows the GPU's results
  // only if the copy was finished before this call.
  if (FAILED(buffer->Map(0, nullptr, &mapping))) return nullptr;
  return static_cast<const uint8_t*>(mapping);
}

// Reserves only a range of addresses. Each part needs memory from MapTileHeap before the GPU uses
// it, so a large buffer can be created at little cost and filled in step by step.
ComPtr<ID3D12Resource> CreateReservedBuffer(const D3D12Provider& provider, uint64_t size,
                                            D3D12_RESOURCE_STATES initial_state) {
  const D3D12_RESOURCE_DESC desc = BufferDesc(size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  ComPtr<ID3D12Resource> buffer;
  provider.GetDevice()->CreateReservedResource(&desc, initial_state, nullptr,
                                               IID_PPV_ARGS(buffer.ReleaseAndGetAddressOf()));
  return buffer;
}

ComPtr<ID3D12Heap> CreateTileHeap(const D3D12Provider& provider, uint64_t size) {
  const D3D12_HEAP_DESC desc{
      .SizeInBytes = size,
      .Properties = {.Type = D3D12_HEAP_TYPE_DEFAULT},
      // Textures also show tiles that nothing has written.
      .Flags = D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS,
  };
  ComPtr<ID3D12Heap> heap;
  provider.GetDevice()->CreateHeap(&desc, IID_PPV_ARGS(heap.ReleaseAndGetAddressOf()));
  return heap;
}

// Puts the whole heap, from its first tile, behind one part of a reserved buffer. Offset and size
// must be multiples of the 64 KB tile, as the divisions drop any rest: an offset of 0x30000 and a
// size of 0x400000 map 64 tiles from tile 3 on. The heap must be kept alive as long as the GPU
// uses that part.
void MapTileHeap(const D3D12Provider& provider, ID3D12Resource* buffer, uint64_t offset,
                 ID3D12Heap* heap, uint64_t size) {
  const D3D12_TILED_RESOURCE_COORDINATE start{.X = static_cast<UINT>(offset / kTileSize)};
  const D3D12_TILE_REGION_SIZE region{.NumTiles = static_cast<UINT>(size / kTileSize)};
  const UINT first_in_heap = 0;
  // The update takes its place in the order of the direct queue, so command lists executed there
  // afterwards see the new tiles.
  provider.GetDirectQueue()->UpdateTileMappings(buffer, 1, &start, &region, heap, 1, nullptr,
                                                &first_in_heap, &region.NumTiles,
                                                D3D12_TILE_MAPPING_FLAG_NONE);
}

// The description holds the width in 64 bits because it is a byte count for buffers; a texture's
// width fits into 32.
PixelSize SizeOf(ID3D12Resource& texture) {
  const D3D12_RESOURCE_DESC desc = texture.GetDesc();
  return {static_cast<uint32_t>(desc.Width), desc.Height};
}

// Describes the first subresource as it lies in a buffer, where each row starts at a multiple of
// 256 bytes. For 1000 pixels of 4 bytes, row_size is 4000 but the footprint's RowPitch is 4096, so
// rows must be stepped by the pitch. The offset must be a multiple of 512 to be usable in a copy.
CopyLayout CopyLayoutOf(ID3D12Device* device, ID3D12Resource& texture, uint64_t offset) {
  const D3D12_RESOURCE_DESC desc = texture.GetDesc();
  CopyLayout layout{};
  device->GetCopyableFootprints(&desc, 0, 1, offset, &layout.footprint, &layout.rows,
                                &layout.row_size, &layout.size);
  return layout;
}

void SetObjectName(ID3D12Object& object, std::string_view name) {
  object.SetName(Utf8ToUtf16(name).c_str());
}

// Builds one root parameter for each entry, at the same index, so the order of the list decides
// the indexes used when binding. For a CBV entry the count is the number of 32-bit constants
// stored in the root signature itself; for other types it is the number of descriptors in a table.
ComPtr<ID3D12RootSignature> MakeRootSignature(const D3D12Provider& provider,
                                              const std::vector<RootParameter>& parameters,
                                              const RootSignatureOptions& options) {
  // Both vectors get their full size up front: the table parameters point at elements of ranges,
  // and growing it would leave those pointers dangling. The pointers are needed only until the
  // description is serialized below.
  std::vector<D3D12_DESCRIPTOR_RANGE> ranges(parameters.size());
  std::vector<D3D12_ROOT_PARAMETER> described(parameters.size());
  for (size_t i = 0; i < parameters.size(); ++i) {
    const auto [type, slot, count] = parameters[i];
    ranges[i] = {type, count, slot};
    described[i] = type == D3D12_DESCRIPTOR_RANGE_TYPE_CBV
                       ? ConstantsParameter(slot, count, options.visibility)
                       : TableParameter(&ranges[i], options.visibility);
  }
  return CreateRootSignature(provider, {.NumParameters = static_cast<UINT>(described.size()),
                                        .pParameters = described.data(),
                                        .NumStaticSamplers = options.static_sampler ? 1u : 0u,
                                        .pStaticSamplers = options.static_sampler,
                                        .Flags = options.flags});
}

ComPtr<ID3D12RootSignature> CreateRootSignature(const D3D12Provider& provider,
                                                const D3D12_ROOT_SIGNATURE_DESC& desc) {
  ComPtr<ID3DBlob> blob, error;
  if (FAILED(provider.GetSerializeRootSignatureFunction()(&desc, D3D_ROOT_SIGNATURE_VERSION_1,
                                                          blob.ReleaseAndGetAddressOf(),
                                                          error.ReleaseAndGetAddressOf()))) {
    ZUB_ERROR(Core, "Failed to serialize a root signature");
    // The error blob is optional even when serializing fails, so it is checked before its text is
    // logged.
    if (error) ZUB_ERROR(Core, "{}", TextOf(*error));
    return nullptr;
  }
  ComPtr<ID3D12RootSignature> root_signature;
  provider.GetDevice()->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(),
                                            IID_PPV_ARGS(root_signature.ReleaseAndGetAddressOf()));
  return root_signature;
}

// Every pixel is written without blending, culling or a depth test, as the fields left out are
// zero. The caller still has to add the render target count and formats. The shader spans and the
// root signature are only referenced, so they must live until the pipeline is made.
D3D12_GRAPHICS_PIPELINE_STATE_DESC PlainPipelineDesc(ID3D12RootSignature* root_signature,
                                                     std::span<const uint32_t> vertex_shader,
                                                     std::span<const uint32_t> pixel_shader) {
  return {
      .pRootSignature = root_signature,
      .VS = Bytecode(vertex_shader),
      .PS = Bytecode(pixel_shader),
      .BlendState = {.RenderTarget = {{.RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL}}},
      .SampleMask = UINT32_MAX,
      .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID,
                          .CullMode = D3D12_CULL_MODE_NONE,
                          .DepthClipEnable = TRUE},
      .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
      .SampleDesc = {1, 0},
  };
}

ComPtr<ID3D12PipelineState> MakeGraphicsPipelineState(
    ID3D12Device* device, const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc) {
  ComPtr<ID3D12PipelineState> pipeline;
  device->CreateGraphicsPipelineState(&desc, IID_PPV_ARGS(pipeline.ReleaseAndGetAddressOf()));
  return pipeline;
}

ComPtr<ID3D12PipelineState> MakeComputePipelineState(ID3D12Device* device, const void* shader,
                                                     size_t shader_size,
                                                     ID3D12RootSignature* root_signature) {
  const D3D12_COMPUTE_PIPELINE_STATE_DESC desc{.pRootSignature = root_signature,
                                               .CS = {shader, shader_size}};
  ComPtr<ID3D12PipelineState> pipeline;
  device->CreateComputePipelineState(&desc, IID_PPV_ARGS(pipeline.ReleaseAndGetAddressOf()));
  return pipeline;
}

ComPtr<ID3D12DescriptorHeap> CreateDescriptorHeap(ID3D12Device* device,
                                                  D3D12_DESCRIPTOR_HEAP_TYPE type, uint32_t count,
                                                  D3D12_DESCRIPTOR_HEAP_FLAGS flags) {
  const D3D12_DESCRIPTOR_HEAP_DESC desc{.Type = type, .NumDescriptors = count, .Flags = flags};
  ComPtr<ID3D12DescriptorHeap> heap;
  device->CreateDescriptorHeap(&desc, IID_PPV_ARGS(heap.ReleaseAndGetAddressOf()));
  return heap;
}

// Copies one descriptor, not the resource behind it. The source must be in a heap that isn't
// shader-visible, as the CPU can't read well from the others; the destination may be in either
// kind.
void CopyView(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE destination,
              D3D12_CPU_DESCRIPTOR_HANDLE view) {
  device->CopyDescriptorsSimple(1, destination, view, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
}

// Size and offset are in bytes: an offset of 256 and a size of 1024 give 256 elements from element
// 64 on. Raw views have to start at a multiple of 16 bytes, and a rest of the size below 4 bytes
// is cut off.
void WriteRawBufferSrv(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                       ID3D12Resource* buffer, uint32_t size, uint64_t offset) {
  WriteBufferSrv(device, handle, buffer, DXGI_FORMAT_R32_TYPELESS,
                 {.FirstElement = offset / kRawElementSize,
                  .NumElements = size / kRawElementSize,
                  .Flags = D3D12_BUFFER_SRV_FLAG_RAW});
}

void WriteRawBufferUav(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                       ID3D12Resource* buffer, uint32_t size, uint64_t offset) {
  WriteBufferUav(device, handle, buffer, DXGI_FORMAT_R32_TYPELESS,
                 {.FirstElement = offset / kRawElementSize,
                  .NumElements = size / kRawElementSize,
                  .Flags = D3D12_BUFFER_UAV_FLAG_RAW});
}

// Here the start and the count are in elements of the format, not in bytes: with a 4-byte format,
// first_element 16 begins at byte 64.
void WriteTypedBufferSrv(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                         ID3D12Resource* buffer, DXGI_FORMAT format, uint32_t element_count,
                         uint64_t first_element) {
  WriteBufferSrv(device, handle, buffer, format,
                 {.FirstElement = first_element, .NumElements = element_count});
}

void WriteTypedBufferUav(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                         ID3D12Resource* buffer, DXGI_FORMAT format, uint32_t element_count,
                         uint64_t first_element) {
  WriteBufferUav(device, handle, buffer, format,
                 {.FirstElement = first_element, .NumElements = element_count});
}

void WriteTexture2DSrv(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                       ID3D12Resource* texture, DXGI_FORMAT format, uint32_t component_mapping) {
  // The view shows only the most detailed mip level. The component mapping can swap or fix
  // channels as the shader reads them; unordered access views have no such option.
  const D3D12_SHADER_RESOURCE_VIEW_DESC desc{
      .Format = format,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
      .Shader4ComponentMapping = component_mapping,
      .Texture2D = {.MipLevels = 1},
  };
  device->CreateShaderResourceView(texture, &desc, handle);
}

void WriteTexture2DUav(ID3D12Device* device, D3D12_CPU_DESCRIPTOR_HANDLE handle,
                       ID3D12Resource* texture, DXGI_FORMAT format) {
  const D3D12_UNORDERED_ACCESS_VIEW_DESC desc = {
      .Format = format, .ViewDimension = D3D12_UAV_DIMENSION_TEXTURE2D, .Texture2D = {}};
  device->CreateUnorderedAccessView(texture, nullptr, &desc, handle);
}

}  // namespace zub::ui::d3d12::util
