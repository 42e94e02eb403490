/*
 * Puts a Direct3D 12 device on top of a Vulkan one. Create builds the device with its fallback
 * sampler and zeroed buffer and records it as the newest, which Share then hands out again while
 * it is alive and not lost. Creation calls that take a single description go through CreateFrom,
 * while views and samplers are turned into a Descriptor and end in Write. New memory, fences and
 * the blank image are shared between threads under mutex_. Loss takes two steps: Lose records the
 * reason, and FinishFences later finishes the fences, including those added afterwards.
 */
#include "device.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "command_list.h"
#include "command_queue.h"
#include "descriptors.h"
#include "diagnostics.h"
#include "fence.h"
#include "pipeline.h"
#include "platform/rounding.h"
#include "query_heap.h"
#include "resource.h"
#include "root_signature.h"
#include "tiles.h"

namespace platform::graphics {
namespace {

// Serves both as the alignment that GetResourceAllocationInfo reports and as the unit it rounds
// sizes up to, so the two cannot drift apart.
constexpr UINT64 kPlacementAlignment = 65536;

constexpr D3D12_SAMPLER_DESC kDefaultSampler{
    .Filter = D3D12_FILTER_MIN_MAG_MIP_POINT,
    .AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
    .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
    .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
    .MaxAnisotropy = 1,
    .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
};

// Guards the pointer below, which holds no reference: the device clears it in its destructor, and
// Share must win a reference through TryAddRef before using it for longer than the lock.
std::mutex newest_mutex;
Device* newest = nullptr;

// For structures that callers pass with their size.
template <class Data, class Answer>
HRESULT Fill(void* data, UINT size, Answer&& answer) {
  // The size has to match exactly, since it is the only evidence that the untyped pointer leads to
  // a Data. A larger or smaller structure is refused before anything is read or written.
  if (size != sizeof(Data)) return E_INVALIDARG;
  return answer(*static_cast<Data*>(data));
}

// The common path of creation calls with one description. The result is nulled first, so it is
// null after every early return here; a lost device is reported before a missing description. The
// create function fills a typed pointer, and Return then answers for the interface the caller
// asked for.
template <class Class, class Desc>
HRESULT CreateFrom(Device& device, const Desc* desc, REFIID id, void** result,
                   HRESULT (*create)(Device&, const Desc&, ComPtr<Class>*)) {
  if (result) *result = nullptr;
  if (FAILED(device.GetDeviceRemovedReason())) return DXGI_ERROR_DEVICE_REMOVED;
  if (!desc) return E_INVALIDARG;
  ComPtr<Class> object;
  const HRESULT status = create(device, *desc, &object);
  return FAILED(status) ? status : Return(object, id, result);
}

}  // namespace

// Builds the device in steps that can each fail. The result is assigned only once the sampler, the
// descriptor layouts and the empty buffer exist, so a failure leaves it as it was and drops the
// half-built device.
HRESULT Device::Create(VkPhysicalDevice physical, ComPtr<Device>* result) {
  std::unique_ptr<VulkanDevice> vulkan = VulkanDevice::Create(physical);
  if (!vulkan) return DXGI_ERROR_UNSUPPORTED;
  ComPtr<Device> device = Make<Device>(std::move(vulkan));
  // The layouts are created with this sampler's handle, so it has to exist first. Unlike in
  // CreateSampler, the use taken here is not given back, which keeps the sampler for the device's
  // life.
  const Sampler* sampler = device->samplers_.Use(kDefaultSampler);
  if (!sampler || !device->descriptor_arrays_.CreateLayouts(sampler->handle)) return E_OUTOFMEMORY;
  device->default_sampler_ = sampler->handle;
  device->empty_buffer_ =
      Buffer::Create(device->memory_, MemoryKind::kUpload, sizeof(shader::BufferRange));
  if (!device->empty_buffer_) return E_OUTOFMEMORY;
  // The buffer stands in for missing raw buffers, so its contents must be defined: one BufferRange
  // of zeroes.
  std::memset(device->empty_buffer_->data(), 0, device->empty_buffer_->size());
  *result = std::move(device);
  // Published last, so that Share cannot find a device that is still being set up. A later device
  // simply replaces an earlier one here.
  const std::lock_guard lock(newest_mutex);
  newest = result->Get();
  return S_OK;
}

// Tries the newest device first and falls back to making one on the first physical device that
// Vulkan lists.
HRESULT Device::Share(ComPtr<Device>* result) {
  result->Reset();
  {
    // The inner scope ends the lock before Create runs, because Create takes the same mutex and
    // would otherwise wait for itself.
    const std::lock_guard lock(newest_mutex);
    // The last reference may already be gone while the destructor waits for this mutex. The object
    // is still there as long as the lock is held, but TryAddRef then fails and a new device is
    // made. Attach takes over the reference won here without adding another.
    if (newest && SUCCEEDED(newest->removed_reason_) && newest->TryAddRef()) {
      result->Attach(newest);
      return S_OK;
    }
  }
  const std::vector<VkPhysicalDevice>& devices = VulkanInstance::Get().devices();
  return devices.empty() ? DXGI_ERROR_UNSUPPORTED : Create(devices[0], result);
}

Device::Device(std::unique_ptr<VulkanDevice> vulkan)
    : vulkan_(std::move(vulkan)), memory_{.vulkan = *vulkan_} {}

Device::~Device() {
  const std::lock_guard lock(newest_mutex);
  // A newer device may have taken the place since, and its entry has to stay.
  if (newest == this) newest = nullptr;
}

HRESULT Device::CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* desc, REFIID id, void** queue) {
  return CreateFrom<CommandQueue>(*this, desc, id, queue, CommandQueue::Create);
}

HRESULT Device::CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, REFIID id, void** allocator) {
  // Only direct lists and allocators are made; other types are refused here and in
  // CreateCommandList.
  if (type != D3D12_COMMAND_LIST_TYPE_DIRECT) return E_INVALIDARG;
  return Return(Make<CommandAllocator>(), id, allocator);
}

HRESULT Device::CreateCommandList(UINT, D3D12_COMMAND_LIST_TYPE type,
                                  ID3D12CommandAllocator* allocator,
                                  ID3D12PipelineState* initial_state, REFIID id, void** list) {
  if (type != D3D12_COMMAND_LIST_TYPE_DIRECT) return E_INVALIDARG;
  const ComPtr<CommandList> created = Make<CommandList>();
  // A Direct3D 12 list is open for recording from birth, so the new one goes through the same
  // Reset that callers use later, and an allocator that Reset refuses fails the creation too.
  const HRESULT status = created->Reset(allocator, initial_state);
  return FAILED(status) ? status : Return(created, id, list);
}

HRESULT Device::CreateFence(UINT64 initial_value, D3D12_FENCE_FLAGS, REFIID id, void** fence) {
  return Return(Make<Fence>(*this, initial_value), id, fence);
}

// Answers by filling the caller's structure through Fill. A feature without a case ends in
// E_INVALIDARG, the same answer as for a wrong size or null data.
HRESULT Device::CheckFeatureSupport(D3D12_FEATURE feature, void* data, UINT size) {
  if (!data) return E_INVALIDARG;
  const Abilities& abilities = vulkan_->abilities();
  // Reserved buffers that overlap take twice the addresses of what they show, and are not alone.
  const UINT resource_bits = abilities.address_bits - 2;
  switch (feature) {
    case D3D12_FEATURE_D3D12_OPTIONS:
      return Fill<D3D12_FEATURE_DATA_D3D12_OPTIONS>(data, size, [&](auto& options) {
        options = {
            .TiledResourcesTier = abilities.reserved_buffers
                                      ? D3D12_TILED_RESOURCES_TIER_1
                                      : D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED,
            .ResourceBindingTier = abilities.descriptor_arrays ? D3D12_RESOURCE_BINDING_TIER_2
                                                               : D3D12_RESOURCE_BINDING_TIER_1,
            .PSSpecifiedStencilRefSupported = abilities.stencil_export,
            .TypedUAVLoadAdditionalFormats = abilities.reads_any_storage,
            .ROVsSupported = abilities.ordered_views,
            .MaxGPUVirtualAddressBitsPerResource = resource_bits,
            .ResourceHeapTier = D3D12_RESOURCE_HEAP_TIER_1,
        };
        return S_OK;
      });
    case D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS:
      return Fill<D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS>(data, size, [&](auto& levels) {
        const Format* format = FindFormat(levels.Format);
        if (!format) return E_INVALIDARG;
        // Formats without a colour aspect are asked about as depth-stencil attachments, the others
        // as colour attachments, because the supported sample counts depend on the usage.
        const bool is_depth = !(format->aspects & VK_IMAGE_ASPECT_COLOR_BIT);
        VkImageFormatProperties properties{};
        const VkResult result = vkGetPhysicalDeviceImageFormatProperties(
            vulkan_->physical(), vulkan_->Offered(format->vulkan), VK_IMAGE_TYPE_2D,
            VK_IMAGE_TILING_OPTIMAL,
            VK_IMAGE_USAGE_SAMPLED_BIT | (is_depth ? VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT
                                                   : VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT),
            0, &properties);
        // If the query failed, properties is still zeroed or unusable, which is why the result is
        // checked below. A count must also suit framebuffers of both kinds, so the limits for
        // colour and depth are both applied.
        const VkSampleCountFlags counts = properties.sampleCounts &
                                          abilities.limits.framebufferColorSampleCounts &
                                          abilities.limits.framebufferDepthSampleCounts;
        // Vulkan's sample count flags have the value of the count itself, so the count doubles as
        // a mask. With 1 and 4 supported (binary 101), asking for 4 gives one quality level and
        // asking for 2 gives none. The single-bit test stops a count such as 5, which would
        // otherwise match both flags.
        levels.NumQualityLevels = result == VK_SUCCESS && std::has_single_bit(levels.SampleCount) &&
                                  counts & levels.SampleCount;
        return S_OK;
      });
    case D3D12_FEATURE_GPU_VIRTUAL_ADDRESS_SUPPORT:
      return Fill<D3D12_FEATURE_DATA_GPU_VIRTUAL_ADDRESS_SUPPORT>(data, size, [&](auto& support) {
        // The first number is for one resource, the second for the whole process.
        support = {resource_bits, abilities.address_bits};
        return S_OK;
      });
    case D3D12_FEATURE_D3D12_OPTIONS2:
      return Fill<D3D12_FEATURE_DATA_D3D12_OPTIONS2>(data, size, [](auto& options) {
        // Zero means unsupported in every field, so nothing optional is promised; the same holds
        // for the next case.
        options = {};
        return S_OK;
      });
    case D3D12_FEATURE_D3D12_OPTIONS7:
      return Fill<D3D12_FEATURE_DATA_D3D12_OPTIONS7>(data, size, [](auto& options) {
        options = {};
        return S_OK;
      });
    case D3D12_FEATURE_D3D12_OPTIONS8:
      return Fill<D3D12_FEATURE_DATA_D3D12_OPTIONS8>(data, size, [&](auto& options) {
        options = {.UnalignedBlockTexturesSupported = abilities.unaligned_blocks};
        return S_OK;
      });
  }
  return E_INVALIDARG;
}

// Follows the same steps as CreateFrom, which does not fit because heap properties and flags come
// along with the description. The initial state and the clear value are not used.
HRESULT Device::CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap_properties,
                                        D3D12_HEAP_FLAGS heap_flags,
                                        const D3D12_RESOURCE_DESC* desc, D3D12_RESOURCE_STATES,
                                        const D3D12_CLEAR_VALUE*, REFIID id, void** resource) {
  if (resource) *resource = nullptr;
  if (FAILED(removed_reason_)) return DXGI_ERROR_DEVICE_REMOVED;
  if (!heap_properties || !desc) return E_INVALIDARG;
  ComPtr<Resource> created;
  const HRESULT status = Resource::Create(*this, *heap_properties, heap_flags, *desc, &created);
  return FAILED(status) ? status : Return(created, id, resource);
}

HRESULT Device::CreateReservedResource(const D3D12_RESOURCE_DESC* desc, D3D12_RESOURCE_STATES,
                                       const D3D12_CLEAR_VALUE*, REFIID id, void** resource) {
  return CreateFrom<Resource>(*this, desc, id, resource, Resource::CreateReserved);
}

HRESULT Device::CreateHeap(const D3D12_HEAP_DESC* desc, REFIID id, void** heap) {
  return CreateFrom<TileHeap>(*this, desc, id, heap, TileHeap::Create);
}

// Adds up the sizes of all the resources, each rounded up to the placement alignment. Resources of
// 100 and 70000 bytes give 65536 + 131072 = 196608. A single description with a fault turns the
// whole answer into a size of all ones, and no descriptions give a size of zero.
D3D12_RESOURCE_ALLOCATION_INFO Device::GetResourceAllocationInfo(UINT, UINT count,
                                                                 const D3D12_RESOURCE_DESC* descs) {
  D3D12_RESOURCE_ALLOCATION_INFO info{0, kPlacementAlignment};
  for (UINT i = 0; i < count; ++i) {
    ResourceShape shape;
    if (FindFault(descs[i], shape)) return {~UINT64{0}, kPlacementAlignment};
    UINT64 size = 0;
    const UINT subresources = shape.is_buffer() ? 1 : shape.desc.MipLevels * shape.layers();
    // Only the total is wanted, so the per-subresource outputs are null. The size is that of the
    // linear copy layout from offset zero, with every mip of every layer.
    CopyableFootprints(shape, 0, subresources, 0, nullptr, nullptr, nullptr, &size);
    // Each sample needs storage of its own, which is multiplied in before rounding.
    size *= shape.desc.SampleDesc.Count;
    info.SizeInBytes += RoundUp(size, kPlacementAlignment);
  }
  return info;
}

void Device::GetCopyableFootprints(const D3D12_RESOURCE_DESC* desc, UINT first_subresource,
                                   UINT count, UINT64 base_offset,
                                   D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* row_counts,
                                   UINT64* row_sizes, UINT64* total_size) {
  ResourceShape shape;
  if (FindFault(*desc, shape)) {
    // The documented answer to a description that is not valid is all ones.
    if (layouts) std::memset(layouts, 0xFF, count * sizeof *layouts);
    // Each output is optional and is tested on its own. Filling bytes with 0xFF sets every bit of
    // every field, whatever its width.
    if (row_counts) std::memset(row_counts, 0xFF, count * sizeof *row_counts);
    if (row_sizes) std::memset(row_sizes, 0xFF, count * sizeof *row_sizes);
    if (total_size) *total_size = ~UINT64{0};
    return;
  }
  CopyableFootprints(shape, first_subresource, count, base_offset, layouts, row_counts, row_sizes,
                     total_size);
}

HRESULT Device::CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* desc, REFIID id,
                                     void** heap) {
  return CreateFrom<DescriptorHeap>(*this, desc, id, heap, DescriptorHeap::Create);
}

UINT Device::GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE) {
  // Callers step through a heap by adding this to a handle, so it has to be the size of one
  // Descriptor for At to land on an element. It is the same for all heap types.
  return sizeof(Descriptor);
}

void Device::CreateConstantBufferView(const D3D12_CONSTANT_BUFFER_VIEW_DESC* desc,
                                      D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  Write(destination, DescribeConstants(*this, desc));
}

void Device::CreateShaderResourceView(ID3D12Resource* resource,
                                      const D3D12_SHADER_RESOURCE_VIEW_DESC* desc,
                                      D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  // The cast takes for granted that the resource was made by this implementation; the same goes
  // for the other views below.
  Write(destination, DescribeShaderResource(*this, static_cast<Resource*>(resource), desc));
}

void Device::CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource*,
                                       const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc,
                                       D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  Write(destination, DescribeUnorderedAccess(*this, static_cast<Resource*>(resource), desc));
}

void Device::CreateRenderTargetView(ID3D12Resource* resource,
                                    const D3D12_RENDER_TARGET_VIEW_DESC* desc,
                                    D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  Write(destination, DescribeRenderTarget(*this, static_cast<Resource*>(resource), desc));
}

void Device::CreateDepthStencilView(ID3D12Resource* resource,
                                    const D3D12_DEPTH_STENCIL_VIEW_DESC* desc,
                                    D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  Write(destination, DescribeDepthStencil(*this, static_cast<Resource*>(resource), desc));
}

void Device::CreateSampler(const D3D12_SAMPLER_DESC* desc,
                           D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  Sampler* sampler = samplers_.Use(*desc);
  // Without a sampler the slot is still overwritten, with an empty descriptor, so it does not keep
  // what it held before.
  if (!sampler) return Write(destination, {});
  Write(destination, {.kind = Descriptor::Kind::kSampler, .sampler = sampler});
  // Use counted one use for this call. It is given back only after Write, so that the sampler
  // stays counted while its descriptor is being stored.
  --sampler->uses;
}

void Device::CopyDescriptorsSimple(UINT count, D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                   D3D12_CPU_DESCRIPTOR_HANDLE source, D3D12_DESCRIPTOR_HEAP_TYPE) {
  // Copies go through the same Write as new descriptors, with the source range as a span, so the
  // descriptor arrays hear of both alike.
  descriptor_arrays_.Write(&At(destination), {&At(source), count});
}

void Device::Write(D3D12_CPU_DESCRIPTOR_HANDLE destination, const Descriptor& descriptor) {
  descriptor_arrays_.Write(&At(destination), {&descriptor, 1});
}

// Takes a serialized blob and its size instead of a typed description, so it does without
// CreateFrom but nulls the result first in the same way.
HRESULT Device::CreateRootSignature(UINT, const void* blob, SIZE_T size, REFIID id,
                                    void** root_signature) {
  if (root_signature) *root_signature = nullptr;
  ComPtr<RootSignature> created;
  const HRESULT status = RootSignature::Create(*this, blob, size, &created);
  return FAILED(status) ? status : Return(created, id, root_signature);
}

HRESULT Device::CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* desc,
                                            REFIID id, void** pipeline) {
  return CreateFrom<Pipeline>(*this, desc, id, pipeline, Pipeline::CreateGraphics);
}

HRESULT Device::CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* desc, REFIID id,
                                           void** pipeline) {
  return CreateFrom<Pipeline>(*this, desc, id, pipeline, Pipeline::CreateCompute);
}

HRESULT Device::CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* desc, REFIID id, void** heap) {
  return CreateFrom<QueryHeap>(*this, desc, id, heap, QueryHeap::Create);
}

void Device::Initialize(NewMemory memory) {
  const std::lock_guard lock(mutex_);
  new_memory_.push_back(std::move(memory));
}

std::vector<NewMemory> Device::TakeNewMemory() {
  const std::lock_guard lock(mutex_);
  // Leaves an empty list behind, so each entry is handed out once and whoever takes it is
  // responsible for it.
  return std::exchange(new_memory_, {});
}

// Made on first use. The lock is held throughout, so two threads asking at once get the same
// image.
std::shared_ptr<Image> Device::BlankImage() {
  const std::lock_guard lock(mutex_);
  if (blank_image_) return blank_image_;
  const VkImageCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
      .imageType = VK_IMAGE_TYPE_2D,
      .format = VK_FORMAT_R8G8B8A8_UNORM,
      .extent = {1, 1, 1},
      .mipLevels = 1,
      .arrayLayers = 1,
      .samples = VK_SAMPLE_COUNT_1_BIT,
      .usage = VK_IMAGE_USAGE_SAMPLED_BIT | VK_IMAGE_USAGE_TRANSFER_DST_BIT,
  };
  blank_image_ = Image::Create(memory_, info);
  if (blank_image_) {
    // Added to the list directly, since Initialize would lock mutex_ a second time. The entry asks
    // for zeroing, which gives the image its defined contents. After a failure the pointer stays
    // null, and the next call tries again.
    new_memory_.push_back(
        {.image = blank_image_, .aspects = VK_IMAGE_ASPECT_COLOR_BIT, .zeroed = true});
  }
  return blank_image_;
}

void Device::Lose(HRESULT reason) {
  HRESULT none = S_OK;
  // Exchanges only while the reason is still S_OK, so the first reason stays and later ones are
  // ignored.
  removed_reason_.compare_exchange_strong(none, reason);
}

// Does its work once; further calls return at the exchange. The flag and the list change under one
// lock, so a fence is either in the list here or meets the flag in Add. Finish runs with mutex_
// held and so must not come back to Add or Remove.
void Device::FinishFences() {
  const std::lock_guard lock(mutex_);
  if (std::exchange(fences_are_finished_, true)) return;
  for (Fence* fence : fences_) fence->Finish();
}

void Device::Add(Fence* fence) {
  const std::lock_guard lock(mutex_);
  fences_.push_back(fence);
  // A fence made after the loss would otherwise never be finished, because FinishFences does not
  // run through the list again.
  if (fences_are_finished_) fence->Finish();
}

void Device::Remove(Fence* fence) {
  const std::lock_guard lock(mutex_);
  // Does nothing for a fence that is not in the list.
  std::erase(fences_, fence);
}

}  // namespace platform::graphics
