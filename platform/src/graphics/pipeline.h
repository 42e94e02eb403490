// Pipeline states: translated shaders, where their registers are filled from, and fixed functions.
#pragma once

#include <array>
#include <mutex>
#include <span>
#include <vector>

#include "com_object.h"
#include "fixed_functions.h"
#include "layouts.h"
#include "root_signature.h"
#include "shader/translator.h"

namespace platform::graphics {

class Device;

// A register that a shader uses.
struct BoundRegister {
  shader::RegisterClass registers;
  uint32_t place;  // in the descriptor set, or in the push constants
  shader::BindingType type;
  shader::ViewDimension dimension;
  bool is_float;
  uint32_t size;  // of a constant buffer: no more is bound, since software drivers copy it
  Source source;
};

inline constexpr uint32_t kLargestPush = 256;

// What a pipeline draws to. Undefined formats stand for targets that are not there.
struct TargetFormats {
  std::array<VkFormat, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> colors{};
  VkFormat depth_stencil = VK_FORMAT_UNDEFINED;

  friend bool operator==(const TargetFormats&, const TargetFormats&) = default;
};

class Pipeline final : public NamedObject<ID3D12PipelineState> {
 public:
  static HRESULT CreateGraphics(Device& device, const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc,
                                ComPtr<Pipeline>* pipeline);
  static HRESULT CreateCompute(Device& device, const D3D12_COMPUTE_PIPELINE_STATE_DESC& desc,
                               ComPtr<Pipeline>* pipeline);

  explicit Pipeline(Device& device);

  bool is_compute() const { return is_compute_; }

  // Descriptors are in the order of their places, without gaps.
  std::span<const BoundRegister> descriptors() const { return descriptors_; }
  // Raw buffers, and ranges that shaders index.
  std::span<const BoundRegister> pushed() const { return pushed_; }
  const Layout& layout() const { return *layout_; }

  // Null when the driver fails. The usual targets' pipeline is there from the start.
  VkPipeline For(const TargetFormats& targets);

  const TargetFormats& targets() const { return targets_; }
  VkSampleCountFlagBits samples() const { return fixed_functions_.samples; }
  D3D12_PRIMITIVE_TOPOLOGY_TYPE topology_type() const { return topology_type_; }
  // Whether lists are cut by an index of all ones when the topology is a strip.
  bool cuts_strips() const { return cuts_strips_; }
  std::span<const VkVertexInputBindingDescription> vertex_buffers() const {
    return vertex_buffers_;
  }

 private:
  ~Pipeline() override;

  bool KeepsConstantsInStorage() const;
  HRESULT AddStage(shader::Stage stage, const D3D12_SHADER_BYTECODE& code);
  HRESULT AddBinding(shader::Stage stage, const shader::Binding& binding);
  HRESULT Link();
  HRESULT ReadInputLayout(const D3D12_INPUT_LAYOUT_DESC& layout);
  HRESULT FindLayout();
  VkPipeline CreateVariant(const TargetFormats& targets) const;

  struct StageCode {
    shader::Shader shader;
    VkShaderModule module;
  };

  ComPtr<Device> device_;
  ComPtr<RootSignature> root_signature_;
  bool is_compute_ = false;
  std::vector<StageCode> stages_;

  std::vector<BoundRegister> descriptors_;
  std::vector<BoundRegister> pushed_;
  LayoutShape shape_;
  const Layout* layout_ = nullptr;

  TargetFormats targets_;
  FixedFunctions fixed_functions_;
  bool cuts_strips_ = false;
  D3D12_PRIMITIVE_TOPOLOGY_TYPE topology_type_{};
  std::vector<VkVertexInputBindingDescription> vertex_buffers_;
  std::vector<VkVertexInputAttributeDescription> vertex_elements_;

  std::mutex variants_mutex_;
  std::vector<std::pair<TargetFormats, VkPipeline>> variants_;
};

}  // namespace platform::graphics
