// Root signatures: where a shader's registers find their descriptors, addresses and constants.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "com_object.h"
#include "shader/translator.h"
#include "vulkan_device.h"

namespace platform::graphics {

class Device;

// The documented size of all arguments together, in 32-bit values.
inline constexpr uint32_t kMaximumRootSize = 64;

// Where a register's content comes from.
struct Source {
  enum class Kind : uint8_t { kTable, kAddress, kConstants, kStaticSampler };
  Kind kind;
  uint8_t parameter;
  uint32_t offset;    // in the table, or of the first constant
  uint32_t count;     // of constants
  VkSampler sampler;  // of static samplers
};

class RootSignature final : public NamedObject<ID3D12RootSignature> {
 public:
  static HRESULT Create(Device& device, const void* blob, size_t size,
                        ComPtr<RootSignature>* root_signature);

  std::optional<Source> Find(shader::Stage stage, shader::RegisterClass registers, uint32_t space,
                             uint32_t register_index) const;

  // Where a parameter's constants begin among all constants, and how many they are.
  struct Constants {
    uint32_t first = 0;
    uint32_t count = 0;
  };
  Constants ConstantsOf(uint32_t parameter) const {
    return parameter < constants_.size() ? constants_[parameter] : Constants{};
  }

 private:
  // False when a range cannot be.
  bool AddTable(std::span<const D3D12_DESCRIPTOR_RANGE> ranges, D3D12_SHADER_VISIBILITY visibility,
                Source source);

  struct Range {
    D3D12_SHADER_VISIBILITY visibility;
    shader::RegisterClass registers;
    uint32_t space;
    uint32_t first_register;
    uint32_t count;
    Source source;  // of the first register
  };

  std::vector<Range> ranges_;
  std::vector<Constants> constants_;
};

}  // namespace platform::graphics
