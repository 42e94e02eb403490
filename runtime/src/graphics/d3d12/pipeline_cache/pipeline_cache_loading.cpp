// Translates and creates at the start what the title has used in earlier runs.

#include <algorithm>
#include <chrono>
#include <set>
#include <utility>

#include "pipeline_cache/pipeline_cache.h"
#include "zub/core/background_thread.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/render_target_cache.h"

namespace zub::graphics::d3d12 {
namespace {

using Clock = std::chrono::steady_clock;

// Transfers come before all draws: a draw can be left out, a transfer cannot.
constexpr uint32_t kTransferPriority = 4;

int64_t MillisecondsSince(Clock::time_point start) {
  // Whole milliseconds, rounded down: 1999 microseconds give 1.
  return (Clock::now() - start) / std::chrono::milliseconds(1);
}

// Only shaders and translations that are new may be erased: others may be in use.
struct LoadedShader {
  D3D12Shader* shader;
  // True if the map did not hold the shader before this load.
  bool is_new;
  // Those that this load added; the shader owns them.
  std::vector<Translation*> new_translations;
};

// Translates on all processors, the calling thread's among them.
void TranslateAll(ShaderCompiler& compiler, std::span<const LoadedShader> shaders) {
  // Each increment gives an index to one thread alone, so no two work on the same entry.
  std::atomic<size_t> next = 0;
  const auto work = [&](TranslationTools& tools) {
    for (size_t i; (i = next++) < shaders.size();) {
      shaders[i].shader->AnalyzeUcode(tools.disassembly);
      for (Translation* translation : shaders[i].new_translations) {
        compiler.Translate(*translation, tools);
      }
    }
  };
  // Declared after the counter and the lambda that the threads use, and joined on return, so every
  // translation has been tried when the function ends.
  std::vector<std::jthread> workers;
  // The caller counts as one: 8 processors and 3 shaders start 2 threads, and a single shader
  // starts none.
  while (workers.size() + 1 < std::min<size_t>(LogicalProcessorCount(), shaders.size())) {
    workers.push_back(
        thread::StartBackgroundThread("Shader Translation", [&] { work(*compiler.MakeTools()); }));
  }
  work(compiler.own_tools());
}

// A mask with bit i for target i, taken from the stored description since there is no draw to ask.
uint32_t UsedTargets(const PipelineDescription& description) {
  uint32_t targets = 0;
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    targets |= description.render_targets[i].used << i;
  }
  return targets;
}

}  // namespace

void PipelineCache::InitializeShaderStorage(const std::filesystem::path& root, uint32_t title_id,
                                            bool blocking) {
  // Jobs may still be adding shaders to the old storage, so they have to end before it goes.
  AwaitCreations();
  // Destroyed here, so that the old storage is gone before Open runs and not only at the
  // assignment.
  storage_.reset();

  ShaderStorage::Contents stored;
  storage_ =
      ShaderStorage::Open(root, title_id, processor_.edram_is_rov(), ++storage_generation_, stored);
  // Shaders go first, because LoadPipelines takes only pipelines whose translations are present
  // and valid.
  if (stored.shaders) LoadShaders(*stored.shaders, stored.pipelines);
  if (!stored.pipelines.empty() || !stored.transfers.empty()) LoadPipelines(stored, blocking);
}

void PipelineCache::LoadShaders(std::span<const StoredShader> stored,
                                std::span<const PipelineDescription> pipelines) {
  const Clock::time_point start = Clock::now();
  // Sorted by hash and then by modification, so the entries of one shader stand together.
  std::set<std::pair<uint64_t, uint64_t>> needed;  // hashes and modifications
  for (const PipelineDescription& pipeline : pipelines) {
    needed.emplace(pipeline.vertex_shader_hash, pipeline.vertex_shader_modification);
    if (pipeline.pixel_shader_hash) {
      needed.emplace(pipeline.pixel_shader_hash, pipeline.pixel_shader_modification);
    }
  }

  std::vector<LoadedShader> loaded;
  for (const auto& [hash, type, microcode] : stored) {
    // Must be asked before FindOrCreateShader, which inserts the shader.
    const bool is_new = !shaders_.contains(hash);
    D3D12Shader* shader = FindOrCreateShader(type, microcode.data(), microcode.size(), hash);
    // A shader listed twice is taken once; otherwise two threads could analyze it at the same
    // time.
    if (shader->ucode_storage_index() == storage_generation_) continue;
    shader->set_ucode_storage_index(storage_generation_);
    loaded.push_back({shader, is_new, {}});
    // If (5, 1), (5, 9) and (7, 2) are needed, hash 5 starts at (5, 1), goes on to (5, 9) and
    // stops at (7, 2).
    for (auto need = needed.lower_bound({hash, 0}); need != needed.end() && need->first == hash;
         ++need) {
      if (shader->translations().contains(need->second)) continue;
      loaded.back().new_translations.push_back(&FindOrAddTranslation(*shader, need->second));
    }
  }
  TranslateAll(compiler_, loaded);

  for (const auto& [shader, is_new, translations] : loaded) {
    for (const Translation* translation : translations) {
      // Removed so that FindValidTranslation does not find it and a draw that needs it begins with
      // a new one.
      if (!translation->is_valid()) shader->RemoveTranslation(translation->modification());
    }
    // Goes only if this load tried translations and none is left. A shader that no stored pipeline
    // needs stays for later draws.
    if (is_new && !translations.empty() && shader->translations().empty()) {
      shaders_.erase(shader->ucode_data_hash());
    }
  }
  ZUB_INFO(Gpu, "Translated {} shaders from the storage in {} milliseconds", loaded.size(),
           MillisecondsSince(start));
}

void PipelineCache::LoadPipelines(const ShaderStorage::Contents& stored, bool blocking) {
  const Clock::time_point start = Clock::now();
  for (const TransferPipelineKey key : stored.transfers) {
    creation_queue_.Add(kTransferPriority, [this, key](TranslationTools&) {
      processor_.render_target_cache().MakeTransferPipelines(key);
    });
  }
  size_t count = stored.transfers.size();
  for (const PipelineDescription& description : stored.pipelines) {
    // The second test also drops a description that is stored twice, as the first one has been
    // added by then.
    if (description.is_precompiled || pipelines_.contains(description)) continue;
    const Translations translations = {
        FindValidTranslation(xenos::ShaderType::kVertex, description.vertex_shader_hash,
                             description.vertex_shader_modification),
        FindValidTranslation(xenos::ShaderType::kPixel, description.pixel_shader_hash,
                             description.pixel_shader_modification)};
    // A null pixel translation is fine if the hash is 0, which means no pixel shader; otherwise
    // the pipeline is incomplete and is left out.
    if (!translations.vertex || (description.pixel_shader_hash && !translations.pixel)) continue;
    QueueCreation(AddPipeline(description, translations), UsedTargets(description));
    ++count;
  }
  // This thread helps, so the pipelines are made even if there are no creation threads.
  creation_queue_.DrainCreationQueue();
  // If not blocking, jobs that other threads have taken may still run after the return.
  if (blocking) creation_queue_.AwaitJobsInFlight();
  ZUB_INFO(
      Gpu,
      "Created {} graphics pipelines (not including reading the descriptions) from the storage "
      "in {} milliseconds",
      count, MillisecondsSince(start));
}

Translation* PipelineCache::FindValidTranslation(xenos::ShaderType type, uint64_t hash,
                                                 uint64_t modification) {
  const auto shader = shaders_.find(hash);
  // The modification is checked first because FindOrAddTranslation would add a missing one. A hash
  // known under the other shader type is refused.
  if (shader == shaders_.end() || shader->second->type() != type ||
      !shader->second->translations().contains(modification)) {
    return nullptr;
  }
  Translation& translation = FindOrAddTranslation(*shader->second, modification);
  return translation.is_translated() && translation.is_valid() ? &translation : nullptr;
}

}  // namespace zub::graphics::d3d12
