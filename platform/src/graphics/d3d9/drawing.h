// From a device's state to the driver's. Each draw works out all that it needs and gives the driver
// what differs from the draw before: that costs less than keeping track of changes would save.
#pragma once

#include <optional>
#include <unordered_map>

#include "d3d9/pipelines.h"
#include "d3d9/state.h"

namespace platform::d3d9 {

// A place in a buffer that draws read.
struct Source {
  VkBuffer buffer = VK_NULL_HANDLE;
  VkDeviceSize offset = 0;
};

struct Draw {
  D3DPRIMITIVETYPE type;
  uint32_t first;  // vertex or index
  uint32_t count;

  Source indices;  // none: it is not indexed
  D3DFORMAT index_format = D3DFMT_UNKNOWN;
  int32_t base_vertex = 0;

  Source own_vertices;  // in the stead of stream 0
};

// The recorder is locked and open.
class Drawing {
 public:
  Drawing(Recorder& recorder, State& state);
  ~Drawing();

  HRESULT Record(const Draw& draw);
  HRESULT Clear(std::span<const D3DRECT> rectangles, DWORD flags, D3DCOLOR color, float depth,
                DWORD stencil);

 private:
  struct UploadedConstants {
    uint32_t shader = 0;  // its serial
    uint64_t version = 0;
    VkDescriptorBufferInfo place{};
  };
  struct IndexBinding {
    Source source;
    VkIndexType type;
    uint32_t padding = 0;
  };
  // What the driver has been given in a batch.
  struct Given {
    uint64_t batch = 0;
    PipelineKey key{};
    Pipeline pipeline;
    UploadedConstants vertex_constants;
    UploadedConstants pixel_constants;
    std::optional<VkViewport> viewport;
    std::optional<VkRect2D> scissor;
    std::optional<VkCullModeFlags> cull_mode;
    std::optional<bool> tests_depth;
    std::optional<bool> writes_depth;
    std::optional<VkCompareOp> depth_function;
    std::array<std::optional<Source>, kStreams> streams;
    std::optional<IndexBinding> indices;
  };

  graphics::Attachments ChooseTargets(PipelineKey& key);
  bool BindPipeline(PipelineKey& key, const PipelineParts& parts);
  void SetDynamicState(VkExtent2D extent);
  void BindStreams(const Draw& draw, const Declaration& declaration);
  void BindIndices(const Draw& draw);
  bool BindDescriptors(const PipelineParts& parts);
  bool Gather(const Shader& shader, Stage& stage, UploadedConstants& constants);
  bool UploadConstants(const Shader& shader, const Stage& stage, UploadedConstants& constants);
  VkSampler FindSampler(const SamplerStates& states);
  Stage& StageOfTransformed();

  Recorder& recorder_;
  State& state_;
  Pipelines pipelines_;
  std::unordered_map<uint64_t, graphics::Sampler*> samplers_;  // by their states

  const ComPtr<Declaration> transformed_declaration_ = MakeTransformedDeclaration();
  const ComPtr<VertexShader> transformed_shader_ = MakeTransformedShader();
  Stage transformed_stage_;

  Given given_;
};

}  // namespace platform::d3d9
