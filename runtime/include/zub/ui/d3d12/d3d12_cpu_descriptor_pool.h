// Descriptors that shaders do not see and that live as long as their resource.
//
// The pool is made with std::make_shared: every descriptor that it has handed out keeps it alive.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "zub/ui/d3d12/d3d12_provider.h"

namespace zub::ui::d3d12 {

class D3D12CpuDescriptorPool : public std::enable_shared_from_this<D3D12CpuDescriptorPool> {
 public:
  // Owns one descriptor, or none: then it is false.
  class DescriptorRef {
   public:
    DescriptorRef() = default;
    DescriptorRef(DescriptorRef&&) noexcept = default;
    DescriptorRef& operator=(DescriptorRef&& other) noexcept;
    ~DescriptorRef() { Free(); }

    explicit operator bool() const { return pool_ != nullptr; }
    D3D12_CPU_DESCRIPTOR_HANDLE GetCpuHandle() const { return pool_->HandleOf(index_); }

   private:
    friend class D3D12CpuDescriptorPool;

    DescriptorRef(std::shared_ptr<D3D12CpuDescriptorPool> pool, uint64_t index)
        : pool_(std::move(pool)), index_(index) {}

    void Free();

    std::shared_ptr<D3D12CpuDescriptorPool> pool_;
    uint64_t index_ = 0;
  };

  D3D12CpuDescriptorPool(const D3D12Provider& provider, D3D12_DESCRIPTOR_HEAP_TYPE type,
                         uint32_t heap_size_log2)
      : provider_(provider), type_(type), heap_size_log2_(heap_size_log2) {}

  // Empty on failure.
  DescriptorRef AllocateDescriptor();

 private:
  uint32_t heap_size() const { return 1u << heap_size_log2_; }
  D3D12_CPU_DESCRIPTOR_HANDLE HandleOf(uint64_t index) const;

  const D3D12Provider& provider_;
  const D3D12_DESCRIPTOR_HEAP_TYPE type_;
  const uint32_t heap_size_log2_;
  // An index counts through all heaps.
  std::vector<ComPtr<ID3D12DescriptorHeap>> heaps_;
  std::vector<uint64_t> free_indices_;
  uint64_t first_unused_index_ = 0;
};

}  // namespace zub::ui::d3d12
