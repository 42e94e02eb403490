// One draw on the device, with everything bound where translated shaders expect it. Only one of the
// shaders has textures.
#pragma once

#include "guest_shader.h"
#include "test_device.h"

namespace guest_shaders {

struct Stage {
  Stage(const GuestShader& guest)
      : Stage(test_device::Code(guest.translation().translated_binary()), &guest) {}
  // A stage with other code, and with the bindings of `guest` if there is one.
  Stage(D3D12_SHADER_BYTECODE code, const GuestShader* guest = nullptr)
      : code(code), guest(guest) {}

  D3D12_SHADER_BYTECODE code;
  const GuestShader* guest;
};

struct DrawDescription {
  Stage vertex;
  Stage pixel;
  UINT width;
  UINT height;
  UINT vertices = 3;
  bool points = false;
  DXGI_FORMAT target = DXGI_FORMAT_R32G32B32A32_FLOAT;  // unknown: none
};

// A triangle that covers the target. Interpolator 0 is c252 in the top left corner, and grows by
// c253 to the right edge and by c254 to the lower one.
GuestShader FullScreenVertexShader();

class DeviceDraw {
 public:
  DeviceDraw(test_device::TestDevice& gpu, const DrawDescription& draw, const DrawState& state);

  bool has_pipeline() const { return static_cast<bool>(pipeline_); }
  D3D12_CPU_DESCRIPTOR_HANDLE TextureView(UINT binding) const;

  DeviceDraw& Run();

  // Pixels that were not drawn are zeros.
  std::vector<Float4> ReadTarget();
  std::vector<uint32_t> ReadMemory();
  std::vector<uint32_t> ReadEdram();

 private:
  using Resource = platform::ComPtr<ID3D12Resource>;

  void CreatePipeline();
  void CreateConstants(const DrawState& state);
  void CreateViews(const DrawState& state);
  Resource CreateWritable(const std::vector<uint32_t>& words, DXGI_FORMAT format);

  test_device::TestDevice& gpu_;
  const DrawDescription draw_;
  platform::ComPtr<ID3D12RootSignature> root_signature_;
  platform::ComPtr<ID3D12PipelineState> pipeline_;
  test_device::Descriptors views_, samplers_, targets_;
  std::vector<Resource> constants_;  // by root parameter
  std::vector<Resource> read_only_;
  Resource memory_, edram_, target_;
};

}  // namespace guest_shaders
