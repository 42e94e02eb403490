// Descriptor heaps are arrays of plain records, and a handle is a record's address. What a draw
// uses of them is gathered when it is executed.
#pragma once

#include <cstdlib>
#include <memory>
#include <span>

#include "com_object.h"
#include "gpu_memory.h"
#include "life.h"
#include "samplers.h"
#include "shader/translator.h"

namespace platform::graphics {

class Device;
class Resource;

// What a render target or depth buffer is bound by.
struct TargetView {
  VkImageView view;  // null: writes go nowhere
  VkFormat format;
  VkImageAspectFlags aspects;
  shader::ComponentType components;
  VkSampleCountFlagBits samples;
  uint32_t width;
  uint32_t height;
};

// All zeros, as in a new heap, is a descriptor of nothing.
struct Descriptor {
  enum class Kind : uint8_t { kNone, kConstants, kImage, kBuffer, kSampler, kTarget };

  struct Constants {
    VkBuffer buffer;
    VkDeviceSize offset;
    VkDeviceSize size;
  };
  struct BufferView {
    VkBufferView texels;  // of words, for a raw buffer; null when it is too large for one
    VkDeviceAddress address;
    uint32_t size;
  };

  const Life* life;  // null: of nothing that could go
  uint64_t life_number;
  Kind kind;
  shader::ViewDimension dimension;
  bool is_float;
  bool is_storage;
  union {
    Constants constants;
    VkImageView image;
    BufferView buffer;
    Sampler* sampler;  // a record in a heap is one of its uses
    TargetView target;
  };

  bool is_alive() const {
    return !life || life->number.load(std::memory_order_relaxed) == life_number;
  }
};

void Replace(Descriptor& record, const Descriptor& by);

inline Descriptor& At(D3D12_CPU_DESCRIPTOR_HANDLE handle) {
  return *reinterpret_cast<Descriptor*>(handle.ptr);
}

class DescriptorHeap final : public NamedObject<ID3D12DescriptorHeap> {
 public:
  static HRESULT Create(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc,
                        ComPtr<DescriptorHeap>* heap);

  DescriptorHeap(Device& device, const D3D12_DESCRIPTOR_HEAP_DESC& desc);

  D3D12_DESCRIPTOR_HEAP_DESC GetDesc() override { return desc_; }
  D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() override {
    return {reinterpret_cast<SIZE_T>(records_.get())};
  }
  D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() override {
    if (!(desc_.Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE)) return {0};
    return {reinterpret_cast<UINT64>(records_.get())};
  }

  std::span<const Descriptor> records() const { return {records_.get(), desc_.NumDescriptors}; }
  // Too large for a record of another heap.
  size_t IndexOf(const Descriptor* record) const {
    const auto address = [](const Descriptor* of) { return reinterpret_cast<uintptr_t>(of); };
    return (address(record) - address(records_.get())) / sizeof(Descriptor);
  }
  // The record at a table's place, or null behind the heap's ends.
  const Descriptor* Find(UINT64 table, uint32_t offset) const {
    const Descriptor* record = reinterpret_cast<const Descriptor*>(table) + offset;
    return IndexOf(record) < desc_.NumDescriptors ? record : nullptr;
  }

 private:
  struct Free {
    void operator()(Descriptor* records) const { std::free(records); }
  };

  ~DescriptorHeap() override;

  ComPtr<Device> device_;
  D3D12_DESCRIPTOR_HEAP_DESC desc_;
  std::unique_ptr<Descriptor[], Free> records_;
};

// Views that cannot be made are views of nothing.
Descriptor DescribeConstants(Device& device, const D3D12_CONSTANT_BUFFER_VIEW_DESC* desc);
Descriptor DescribeShaderResource(Device& device, Resource* resource,
                                  const D3D12_SHADER_RESOURCE_VIEW_DESC* desc);
Descriptor DescribeUnorderedAccess(Device& device, Resource* resource,
                                   const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc);
Descriptor DescribeRenderTarget(Device& device, Resource* resource,
                                const D3D12_RENDER_TARGET_VIEW_DESC* desc);
Descriptor DescribeDepthStencil(Device& device, Resource* resource,
                                const D3D12_DEPTH_STENCIL_VIEW_DESC* desc);

}  // namespace platform::graphics
