// A graphics device for tests and benchmarks, and the many small things that they need from it. All
// of it goes through the documented calls.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "platform/d3d12.h"

namespace test_device {

using platform::ComPtr;

template <class T>
std::span<const uint8_t> Bytes(const T& items) {
  return {reinterpret_cast<const uint8_t*>(std::data(items)), std::size(items) * sizeof items[0]};
}

template <class T>
std::vector<T> As(const std::vector<uint8_t>& bytes) {
  std::vector<T> items(bytes.size() / sizeof(T));
  std::memcpy(items.data(), bytes.data(), items.size() * sizeof(T));
  return items;
}

template <class T>
D3D12_SHADER_BYTECODE Code(const T& words) {
  return {std::data(words), std::size(words) * sizeof words[0]};
}

D3D12_RESOURCE_DESC BufferDesc(UINT64 size, D3D12_RESOURCE_FLAGS flags = 0);
D3D12_RESOURCE_DESC TextureDesc(DXGI_FORMAT format, UINT width, UINT height,
                                D3D12_RESOURCE_FLAGS flags = 0, UINT samples = 1);
D3D12_RESOURCE_BARRIER Transition(ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                                  D3D12_RESOURCE_STATES after);

// Solid triangles of any facing onto one target, without depth or blending.
D3D12_GRAPHICS_PIPELINE_STATE_DESC PlainPipeline(ID3D12RootSignature* root_signature,
                                                 D3D12_SHADER_BYTECODE vertex,
                                                 D3D12_SHADER_BYTECODE pixel,
                                                 DXGI_FORMAT target = DXGI_FORMAT_R8G8B8A8_UNORM);

// A heap whose descriptors are handed out one after the other.
struct Descriptors {
  struct Place {
    D3D12_CPU_DESCRIPTOR_HANDLE cpu;
    D3D12_GPU_DESCRIPTOR_HANDLE gpu;
  };
  Place Next();
  Place At(UINT index) const;

  ComPtr<ID3D12DescriptorHeap> heap;
  UINT size = 0;  // of one descriptor
  UINT used = 0;
};

class TestDevice {
 public:
  TestDevice();
  ~TestDevice();

  ID3D12Device* operator->() const { return device.Get(); }
  D3D12_FEATURE_DATA_D3D12_OPTIONS Options() const;

  ComPtr<ID3D12Resource> CreateBuffer(D3D12_HEAP_TYPE heap, UINT64 size,
                                      D3D12_RESOURCE_FLAGS flags = 0);
  ComPtr<ID3D12Resource> CreateUpload(std::span<const uint8_t> bytes);
  ComPtr<ID3D12Resource> CreateTexture(const D3D12_RESOURCE_DESC& desc);
  // `bytes` holds the first subresources, their rows without gaps.
  ComPtr<ID3D12Resource> CreateTexture(const D3D12_RESOURCE_DESC& desc,
                                       std::span<const uint8_t> bytes);
  Descriptors CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE type, UINT count);
  ComPtr<ID3D12RootSignature> CreateRootSignature(
      std::span<const D3D12_ROOT_PARAMETER> parameters,
      std::span<const D3D12_STATIC_SAMPLER_DESC> samplers = {},
      D3D12_ROOT_SIGNATURE_FLAGS flags = 0);
  // Null when the device refuses it.
  ComPtr<ID3D12PipelineState> CreatePipeline(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc);
  ComPtr<ID3D12PipelineState> CreatePipeline(ID3D12RootSignature* root_signature,
                                             D3D12_SHADER_BYTECODE compute);

  // Records, executes and waits.
  void Run(const std::function<void(ID3D12GraphicsCommandList&)>& record);
  void Execute();  // what `list` holds; then opens it again
  void Wait();

  std::vector<uint8_t> Read(ID3D12Resource* buffer);
  // Reads the first subresource, its rows without gaps.
  std::vector<uint8_t> ReadTexture(ID3D12Resource* texture, D3D12_RESOURCE_STATES state);

  ComPtr<IDXGIFactory2> factory;
  ComPtr<ID3D12Device> device;
  ComPtr<ID3D12CommandQueue> queue;
  ComPtr<ID3D12CommandAllocator> allocator;
  ComPtr<ID3D12GraphicsCommandList> list;

 private:
  ComPtr<ID3D12Fence> fence_;
  UINT64 fence_value_ = 0;
  HANDLE event_;
};

}  // namespace test_device
