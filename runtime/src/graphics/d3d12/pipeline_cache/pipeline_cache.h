// The guest's shaders by their hashes, and the pipelines made of them by their descriptions.
//
// Nothing is ever evicted, and nothing that has failed is tried again. The maps belong to the
// command thread; other threads are handed single shaders and pipelines.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <span>
#include <unordered_map>
#include <vector>

#include "pipeline_cache/creation_queue.h"
#include "pipeline_cache/pipeline_description.h"
#include "pipeline_cache/precompiled_pipelines.h"
#include "pipeline_cache/shader_compiler.h"
#include "pipeline_cache/shader_storage.h"
#include "platform/d3d12.h"

namespace zub::graphics::d3d12 {

class D3D12CommandProcessor;
class RootSignatures;

class PipelineCache {
 public:
  struct Translations {
    Translation* vertex;
    Translation* pixel;  // may be null
  };

  struct Pipeline {
    ~Pipeline() {
      if (ID3D12PipelineState* object = state) object->Release();
    }

    PipelineDescription description{};
    Translations shaders{};
    std::span<const uint32_t> geometry_shader;

    std::once_flag creation;
    // Null until the shaders have been translated. It is set before the state.
    std::atomic<ID3D12RootSignature*> root_signature = nullptr;
    // Null until the state object has been created, and for good when that has failed.
    std::atomic<ID3D12PipelineState*> state = nullptr;
  };

  PipelineCache(D3D12CommandProcessor& processor, RootSignatures& root_signatures);

  // `microcode` is in the guest's byte order. A shader that is known keeps its type.
  D3D12Shader* FindOrCreateShader(xenos::ShaderType type, std::span<const be_u32> microcode);
  void AnalyzeShader(Shader& shader) {
    if (!shader.is_ucode_analyzed()) shader.AnalyzeUcode(compiler_.own_tools().disassembly);
  }

  // The translations that a draw needs. They need not have been made yet.
  Translations FindTranslations(const Draw& draw);
  // The draw's pipeline, which another thread may still be creating. Null when the draw cannot be
  // drawn.
  const Pipeline* ConfigurePipeline(const Draw& draw, Translations translations);

  // Afterwards every pipeline has been created, or has failed.
  void AwaitCreations();
  // Before the draws of a submission are given to the GPU.
  void EndSubmission();

  void StoreTransferPipelines(TransferPipelineKey key) {
    if (storage_) storage_->Add(key);
  }

  // Loads what the title has used before, and stores what is new from then on.
  void InitializeShaderStorage(const std::filesystem::path& root, uint32_t title_id, bool blocking);

 private:
  struct DescriptionHash {
    size_t operator()(const PipelineDescription& description) const { return description.Hash(); }
  };

  D3D12Shader* FindOrCreateShader(xenos::ShaderType type, const uint32_t* words, size_t word_count,
                                  uint64_t hash);
  std::span<const uint32_t> FindOrBuildGeometryShader(GeometryShaderKey key);
  Pipeline* FindPipeline(const PipelineDescription& description);
  Pipeline& AddPipeline(const PipelineDescription& description, Translations translations);

  bool Translate(Translations translations, TranslationTools& tools, bool is_queued);
  bool TranslateNow(Translations translations) {
    return Translate(translations, compiler_.own_tools(), false);
  }
  ID3D12RootSignature* FindRootSignature(const PipelineDescription& description,
                                         Translations translations);
  void QueueCreation(Pipeline& pipeline, uint32_t written_targets);
  void Create(Pipeline& pipeline, TranslationTools& tools, bool is_queued);
  void CreateStateObject(Pipeline& pipeline);

  void LoadShaders(std::span<const StoredShader> stored,
                   std::span<const PipelineDescription> pipelines);
  void LoadPipelines(const ShaderStorage::Contents& stored, bool blocking);
  Translation* FindValidTranslation(xenos::ShaderType type, uint64_t hash, uint64_t modification);

  D3D12CommandProcessor& processor_;
  RootSignatures& root_signatures_;
  ShaderCompiler compiler_;
  PrecompiledPipelines precompiled_pipelines_;

  std::unordered_map<uint64_t, std::unique_ptr<D3D12Shader>> shaders_;
  std::unordered_map<uint32_t, std::vector<uint32_t>> geometry_shaders_;
  std::vector<uint8_t> depth_only_pixel_shader_;  // on the ROV path

  std::unordered_map<PipelineDescription, Pipeline, DescriptionHash> pipelines_;
  Pipeline* current_pipeline_ = nullptr;  // the last draw's

  uint32_t storage_generation_ = 0;
  std::unique_ptr<ShaderStorage> storage_;  // changes only while the queue is empty
  // The last member, so that its threads end before what they use.
  CreationQueue creation_queue_;
};

}  // namespace zub::graphics::d3d12
