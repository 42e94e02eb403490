// The driver's pipelines: one for each combination of shaders, vertices, blending and targets that
// is drawn with. They stay as long as the device.
#pragma once

#include <array>
#include <type_traits>
#include <unordered_map>

#include "d3d9/shaders.h"
#include "graphics/device.h"

namespace platform::d3d9 {

struct PipelineKey {
  // In Direct3D's numbers; all 0 without blending.
  struct Blend {
    uint8_t source_factor;
    uint8_t target_factor;
    uint8_t operation;
    friend bool operator==(const Blend&, const Blend&) = default;
  };

  uint32_t vertex_shader;  // their serials
  uint32_t pixel_shader;
  uint32_t declaration;
  std::array<uint16_t, kStreams> strides;
  std::array<VkFormat, model3::kColorOutputs> color_formats;
  VkFormat depth_format;
  VkPrimitiveTopology topology;
  Blend color;
  Blend alpha;
  uint8_t color_mask;
  bool is_wireframe;

  friend bool operator==(const PipelineKey&, const PipelineKey&) = default;
};
static_assert(std::has_unique_object_representations_v<PipelineKey>);

// What the serials of a key stand for.
struct PipelineParts {
  const Shader& vertex_shader;
  const Shader* pixel_shader;
  const Declaration& declaration;
};

// Viewport, scissor, culling and the depth test are left to draws.
struct Pipeline {
  VkPipeline handle = VK_NULL_HANDLE;  // null when the driver has failed
  const graphics::Layout* layout = nullptr;
};

class Pipelines {
 public:
  explicit Pipelines(graphics::Device& device) : device_(device) {}
  ~Pipelines();

  Pipeline Find(const PipelineKey& key, const PipelineParts& parts);

 private:
  struct Hash {
    size_t operator()(const PipelineKey& key) const;
  };

  Pipeline Create(const PipelineKey& key, const PipelineParts& parts) const;

  graphics::Device& device_;
  std::unordered_map<PipelineKey, Pipeline, Hash> pipelines_;
};

}  // namespace platform::d3d9
