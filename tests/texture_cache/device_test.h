// The texture cache of a running GPU, and ways to see what it has made. The validation layer's
// complaints fail the test.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <optional>

#include "abilities.h"
#include "guest_gpu.h"
#include "rendering_path.h"
#include "texture_fetch.h"
#include "zub/graphics/d3d12/texture_cache.h"

namespace zub::test {

class TextureDeviceTest : public testing::Test {
 protected:
  using Texel = std::array<float, 4>;
  using Bytes = std::vector<uint8_t>;

  // What a shader reads through fetch constant 0, at the centres of a grid over the texture.
  struct Probe {
    graphics::xenos::DataDimension dimension = graphics::xenos::DataDimension::k2D;
    bool is_signed = false;
    uint32_t width = 1;
    uint32_t height = 1;
    float shift = 0;  // of the grid, to the right, in widths of the texture
    float z = 0;
    float level = 0;
  };

  TextureDeviceTest();
  ~TextureDeviceTest() override;

  // After the flags have been set.
  void Start(void (*restriction)(platform::graphics::Abilities&) = nullptr);
  graphics::d3d12::D3D12CommandProcessor& processor() { return gpu->processor(); }
  graphics::d3d12::D3D12TextureCache& cache() { return processor().texture_cache(); }

  // As fetch constant 0 of a draw.
  void Request(const graphics::xenos::TextureFetchConstant& fetch);
  // Its subresources in their order, their rows without gaps.
  std::vector<Bytes> ReadHostTexture(bool signed_copy = false);
  std::vector<Texel> Sample(const Probe& probe);
  void WriteScaledMemory(uint32_t guest_address, const Bytes& bytes);

  std::optional<GuestGpu> gpu;
};

}  // namespace zub::test
