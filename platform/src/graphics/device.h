// The device: makes everything else, and knows whether it is still there.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "com_object.h"
#include "descriptor_arrays.h"
#include "gpu_memory.h"
#include "layouts.h"
#include "new_memory.h"
#include "platform/ranked_mutex.h"
#include "samplers.h"
#include "texel_pairs.h"

namespace platform::graphics {

class Fence;

// Owns the Vulkan device and the caches and pools built on it. Other objects reach these through
// the accessors below. The order of the private members matters: they are built from top to
// bottom, destroyed in reverse, and the later ones are given references to the earlier ones.
class Device final : public NamedObject<ID3D12Device> {
 public:
  // The pointer is set only on success. The new device also becomes the one that Share hands out.
  static HRESULT Create(VkPhysicalDevice physical, ComPtr<Device>* device);
  // The device that was made last, so that both of Direct3D's versions share it, or else a new one.
  static HRESULT Share(ComPtr<Device>* device);

  // Leaves the default sampler and the empty buffer unset, so a device is only ready for use when
  // it comes from Create, which adds them.
  explicit Device(std::unique_ptr<VulkanDevice> vulkan);

  HRESULT CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* desc, REFIID id,
                             void** queue) override;
  HRESULT CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, REFIID id,
                                 void** allocator) override;
  HRESULT CreateCommandList(UINT node_mask, D3D12_COMMAND_LIST_TYPE type,
                            ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state,
                            REFIID id, void** list) override;
  HRESULT CreateFence(UINT64 initial_value, D3D12_FENCE_FLAGS flags, REFIID id,
                      void** fence) override;
  HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, UINT size) override;
  // S_OK until Lose has been called, then the reason that was given first. It takes no lock, so it
  // can be asked at any time.
  HRESULT GetDeviceRemovedReason() override { return removed_reason_; }

  HRESULT CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap_properties,
                                  D3D12_HEAP_FLAGS heap_flags, const D3D12_RESOURCE_DESC* desc,
                                  D3D12_RESOURCE_STATES initial_state,
                                  const D3D12_CLEAR_VALUE* optimized_clear_value, REFIID id,
                                  void** resource) override;
  HRESULT CreateReservedResource(const D3D12_RESOURCE_DESC* desc,
                                 D3D12_RESOURCE_STATES initial_state,
                                 const D3D12_CLEAR_VALUE* optimized_clear_value, REFIID id,
                                 void** resource) override;
  HRESULT CreateHeap(const D3D12_HEAP_DESC* desc, REFIID id, void** heap) override;
  // The answer covers all the descriptions together; a size of all ones means that one of them was
  // not valid.
  D3D12_RESOURCE_ALLOCATION_INFO GetResourceAllocationInfo(
      UINT visible_mask, UINT count, const D3D12_RESOURCE_DESC* descs) override;
  void GetCopyableFootprints(const D3D12_RESOURCE_DESC* desc, UINT first_subresource, UINT count,
                             UINT64 base_offset, D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts,
                             UINT* row_counts, UINT64* row_sizes, UINT64* total_size) override;

  HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* desc, REFIID id,
                               void** heap) override;
  // Does not depend on the type, as all heaps are arrays of the same Descriptor.
  UINT GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) override;
  void CreateConstantBufferView(const D3D12_CONSTANT_BUFFER_VIEW_DESC* desc,
                                D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  void CreateShaderResourceView(ID3D12Resource* resource,
                                const D3D12_SHADER_RESOURCE_VIEW_DESC* desc,
                                D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  void CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter_resource,
                                 const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc,
                                 D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  void CreateRenderTargetView(ID3D12Resource* resource, const D3D12_RENDER_TARGET_VIEW_DESC* desc,
                              D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  void CreateDepthStencilView(ID3D12Resource* resource, const D3D12_DEPTH_STENCIL_VIEW_DESC* desc,
                              D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  void CreateSampler(const D3D12_SAMPLER_DESC* desc,
                     D3D12_CPU_DESCRIPTOR_HANDLE destination) override;
  // The count is in descriptors, and both ranges have to lie within their heaps, since only the
  // first handle of each is looked up.
  void CopyDescriptorsSimple(UINT count, D3D12_CPU_DESCRIPTOR_HANDLE destination,
                             D3D12_CPU_DESCRIPTOR_HANDLE source,
                             D3D12_DESCRIPTOR_HEAP_TYPE type) override;

  HRESULT CreateRootSignature(UINT node_mask, const void* blob, SIZE_T size, REFIID id,
                              void** root_signature) override;
  HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* desc, REFIID id,
                                      void** pipeline) override;
  HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* desc, REFIID id,
                                     void** pipeline) override;
  HRESULT CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* desc, REFIID id, void** heap) override;

  VulkanDevice& vulkan() { return *vulkan_; }
  MemoryContext& memory() { return memory_; }
  Samplers& samplers() { return samplers_; }
  DescriptorArrays& descriptor_arrays() { return descriptor_arrays_; }
  Layouts& layouts() { return layouts_; }
  TexelPairs& texel_pairs() { return texel_pairs_; }

  // What new memory needs is done ahead of the first commands that could use it.
  void Initialize(NewMemory memory);
  // Held from taking it until its commands are submitted.
  [[nodiscard]] auto LockNewMemory() { return std::unique_lock(new_memory_mutex_); }
  // Empties the list. The lock above has to be held by then, so that another thread cannot submit
  // commands that rely on this memory before the work it needs has been submitted.
  std::vector<NewMemory> TakeNewMemory();

  // Stands behind descriptors of samplers that are not there.
  VkSampler default_sampler() const { return default_sampler_; }
  // One black texel; null without memory.
  std::shared_ptr<Image> BlankImage();
  // Stands behind the address of raw buffers that are not there.
  const Buffer& empty_buffer() const { return *empty_buffer_; }

  // The device is lost: from now on everything fails. Its queue finishes the fences when nothing
  // runs any more, since callers then give back what their commands were using.
  void Lose(HRESULT reason);
  // Runs once and also settles the fate of fences added later, which Add finishes straight away.
  void FinishFences();
  // The device keeps a bare pointer and no reference, so a fence has to be removed before it is
  // destroyed, or FinishFences would follow a dangling pointer.
  void Add(Fence* fence);
  void Remove(Fence* fence);

 private:
  // Private, so that a device goes away through its reference count and not by a direct delete.
  ~Device() override;

  // Stores one descriptor through the descriptor arrays; the view and sampler calls end here.
  void Write(D3D12_CPU_DESCRIPTOR_HANDLE destination, const Descriptor& descriptor);

  // First, so that it outlives everything below that uses it while being destroyed.
  std::unique_ptr<VulkanDevice> vulkan_;
  MemoryContext memory_;
  Samplers samplers_{*vulkan_};
  DescriptorArrays descriptor_arrays_{memory_};
  // Takes the descriptor arrays as well as the device, and so has to follow them.
  Layouts layouts_{*vulkan_, descriptor_arrays_};
  TexelPairs texel_pairs_{memory_};
  // Atomic because creation calls read it without a lock while another thread may be losing the
  // device.
  std::atomic<HRESULT> removed_reason_ = S_OK;

  // Has the lower rank because it is locked first: TakeNewMemory takes mutex_ while its caller
  // holds this one. Taking them the other way round could deadlock.
  RankedMutex<std::mutex> new_memory_mutex_{82, "the turn for new memory"};
  RankedMutex<std::mutex> mutex_{83, "the graphics device's"};  // of all below
  std::vector<NewMemory> new_memory_;
  // Not owned; Add and Remove keep it in step with the fences that exist.
  std::vector<Fence*> fences_;
  bool fences_are_finished_ = false;
  // Null until BlankImage is first asked for. Shared, so the entry for new memory can hold it too.
  std::shared_ptr<Image> blank_image_;

  // Only a copy of the handle: the sampler itself belongs to samplers_, so nothing here destroys
  // it.
  VkSampler default_sampler_ = VK_NULL_HANDLE;
  // Set by Create and not replaced here later. It comes after memory_, so it is released while its
  // memory context still exists.
  std::shared_ptr<Buffer> empty_buffer_;
};

}  // namespace platform::graphics
