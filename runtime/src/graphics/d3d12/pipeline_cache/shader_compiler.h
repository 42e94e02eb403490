// The one way from a guest shader to DXBC, for any number of threads at once.
//
// Each thread brings its own tools. Two that want the same shader take turns, so that whoever is
// told of a translation finds everything about it in place.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_set>
#include <vector>

#include "platform/dxc.h"
#include "zub/graphics/d3d12/shader.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics::d3d12 {

class D3D12RenderTargetCache;

using Translation = D3D12Shader::D3D12Translation;

inline D3D12Shader& ShaderOf(const Translation& translation) {
  return static_cast<D3D12Shader&>(translation.shader());
}

inline Translation& FindOrAddTranslation(D3D12Shader& shader, uint64_t modification) {
  return static_cast<Translation&>(*shader.FindOrAddTranslation(modification));
}

struct TranslationTools {
  explicit TranslationTools(const DxbcShaderTranslator::Configuration& configuration)
      : translator(configuration) {}

  TextBuffer disassembly;
  DxbcShaderTranslator translator;
  // For listings of DXIL.
  platform::ComPtr<IDxbcConverter> converter;
  platform::ComPtr<IDxcUtils> utils;
  platform::ComPtr<IDxcCompiler> compiler;
};

class ShaderCompiler {
 public:
  enum class Result { kValid, kFailedNow, kFailedEarlier };

  ShaderCompiler(const ui::d3d12::D3D12Provider& provider,
                 const D3D12RenderTargetCache& render_target_cache, bool bindless);

  // The tools of the command thread, which log what is missing of them.
  TranslationTools& own_tools() { return *own_tools_; }
  std::unique_ptr<TranslationTools> MakeTools() const;

  // Translates, unless that has been done.
  Result Translate(Translation& translation, TranslationTools& tools);

 private:
  // Equal layouts get the same number, from 1 on. 0 is the empty one.
  using LayoutUids = std::map<std::vector<uint32_t>, uint64_t>;

  bool TranslateAnalyzedShader(Translation& translation, TranslationTools& tools);
  void AssignBindingLayoutUids(D3D12Shader& shader);

  const ui::d3d12::D3D12Provider& provider_;
  const DxbcShaderTranslator::Configuration configuration_;
  const std::unique_ptr<TranslationTools> own_tools_;

  std::mutex mutex_;  // guards what follows
  std::condition_variable turn_ended_;
  std::unordered_set<const Shader*> shaders_in_work_;
  LayoutUids texture_layouts_;
  LayoutUids sampler_layouts_;
};

}  // namespace zub::graphics::d3d12
