// A host texture with its views.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "host_formats.h"
#include "zub/graphics/d3d12/tracked_resource.h"
#include "zub/graphics/pipeline/texture/cache.h"

namespace zub::graphics::d3d12 {

class TextureDescriptors;

class D3D12Texture final : public TextureCache::Texture {
 public:
  static constexpr D3D12_RESOURCE_STATES kFirstState = D3D12_RESOURCE_STATE_COPY_DEST;

  struct DescriptorKey {
    bool is_signed;
    uint32_t host_swizzle;
    xenos::DataDimension dimension;

    bool operator==(const DescriptorKey&) const = default;
  };

  D3D12Texture(TextureCache& cache, const TextureKey& key, uint64_t host_memory_usage,
               bool track_usage, platform::ComPtr<ID3D12Resource> resource,
               const HostFormat& format, TextureDescriptors& descriptors)
      : Texture(cache, key, host_memory_usage, track_usage),
        resource_(std::move(resource), kFirstState),
        format_(format),
        descriptors_(descriptors) {}
  ~D3D12Texture() override;

  ID3D12Resource* resource() const { return resource_.Get(); }
  const HostFormat& format() const { return format_; }

  // Marks the texture as used, and queues the barrier if one is needed.
  void UseAs(D3D12_RESOURCE_STATES state, CommandRecorder& recorder);

  std::optional<uint32_t> FindDescriptor(const DescriptorKey& key) const;
  void AddDescriptor(const DescriptorKey& key, uint32_t index) { views_.emplace_back(key, index); }

  // The first slice of a 3D texture, for shaders that read it as a 2D one.
  struct Wrapper {
    std::unique_ptr<D3D12Texture> texture;
    uint64_t failed_in_frame = 0;
  };
  Wrapper& wrapper() { return wrapper_; }

 private:
  TrackedResource resource_;
  const HostFormat format_;
  TextureDescriptors& descriptors_;
  std::vector<std::pair<DescriptorKey, uint32_t>> views_;
  Wrapper wrapper_;
};

// The guest's swizzles are written like the host's, but for a bit that is always set there.
constexpr uint32_t ComponentMappingOf(uint32_t host_swizzle) {
  return host_swizzle | D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(0, 0, 0, 0);
}

// To shaders 1D and 2D textures are arrays.
D3D12_SHADER_RESOURCE_VIEW_DESC TextureViewDesc(DXGI_FORMAT format, xenos::DataDimension dimension,
                                                uint32_t host_swizzle, uint32_t levels,
                                                uint32_t layers);

}  // namespace zub::graphics::d3d12
