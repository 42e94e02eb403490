// The resource tracker on the real device and on guest memory, without a renderer.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "captured_log.h"
#include "d3d9/guest_memory.h"
#include "d3d9/resources/flags.h"
#include "d3d9/resources/resource_tracker.h"
#include "texture_model.h"

namespace qx4::d3d9 {

using platform::ComPtr;
using zub::graphics::MakeSwizzle;
using zub::test::Noise;
using Texture = zub::test::GuestTexture;
using enum xenos::TextureFormat;
using enum xenos::DataDimension;

using Bytes = std::vector<uint8_t>;
using Color = std::array<float, 4>;

inline TextureFetchDesc DescOf(const Texture& texture) {
  return DecodeTextureFetch(texture.Fetch());
}

class TrackerTest : public testing::Test {
 protected:
  static constexpr uint32_t kView = 0xA0000000;    // through which the guest sees physical memory
  static constexpr uint32_t kMemory = 0x01000000;  // the 32 MiB that it has allocated
  static constexpr uint32_t kBackBufferSide = 64;

  // A level, and a slice or a face of it.
  struct Place {
    uint32_t level = 0;
    uint32_t layer = 0;
  };

  void SetUp() override;
  void TearDown() override;

  // As the guest does: watches see it.
  template <class Items>
  void Write(uint32_t physical_address, const Items& items) {
    const std::span bytes = std::as_bytes(std::span(items));
    std::memcpy(memory.TranslateVirtual(kView + physical_address), bytes.data(), bytes.size());
  }
  void AdvanceFrames(uint32_t count);
  // Executed as soon as the guest asks for it.
  void ResolveColor(const TextureFetchDesc& destination, const ResolveArea& area, bool writeback) {
    tracker.ResolveColor(destination, area, tracker.WatchResolve(destination), writeback);
  }

  // What a shader reads, row by row.
  std::vector<Color> Sample(IDirect3DBaseTexture9* texture, const Texture& guest, Place place);
  Color FirstTexel(const Texture& guest);
  // Of the statistics: the number behind `name` in the line that has `line` in it.
  uint64_t Statistic(std::string_view line, std::string_view name);

  zub::test::CapturedLog log;
  zub::memory::Memory memory;
  ComPtr<IDirect3DDevice9Ex> device;
  ResourceTracker& tracker = ResourceTracker::Get();

 private:
  ComPtr<IDirect3DVertexShader9> vertex_shader_;
  ComPtr<IDirect3DVertexDeclaration9> declaration_;
  ComPtr<IDirect3DPixelShader9> pixel_shaders_[4][4];  // by dimension and channel
};

}  // namespace qx4::d3d9
