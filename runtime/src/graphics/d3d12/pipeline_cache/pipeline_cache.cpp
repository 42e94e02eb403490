/*
 * Turns a draw into a D3D12 pipeline: shaders are looked up by the hash of their microcode,
 * translated for the draw's modifications, and combined with a description that is the key of the
 * pipeline map. FindTranslations comes first, and its result goes to ConfigurePipeline, which
 * either creates the pipeline on the spot or leaves it to the creation queue. Both ways end in
 * Create, which translates, finds the root signature and makes the state object. Growing the maps
 * moves no element, and the queued jobs rely on that for their references.
 */
#include "pipeline_cache/pipeline_cache.h"

#include <xxhash.h>

#include <bit>

#include "command_processor/root_signatures.h"
#include "diagnostics/hitch_log.h"
#include "draw/draw.h"
#include "pipeline_cache/pipeline_state.h"
#include "pipeline_cache/shader_modifications.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/d3d12/qx4_native_shader_cache.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/flags.h"
#include "zub/ui/d3d12/d3d12_provider.h"

namespace zub::graphics::d3d12 {
namespace {

const char* StageOf(const Translation& translation) {
  return translation.shader().type() == xenos::ShaderType::kPixel ? "pixel" : "vertex";
}

// A translation that has not been made yet does not count as failed, so the draw can still have it
// made.
bool HasFailed(const Translation* translation) {
  return translation && translation->is_translated() && !translation->is_valid();
}

// Precompiled code is found by the microcode hash, and a blob must exist for it. Otherwise the
// translation must have been made before this is called.
std::span<const uint8_t> CodeOf(const Translation& translation, bool is_precompiled) {
  if (!is_precompiled) return translation.translated_binary();
  return GetQx4NativeDxilBlob(translation.shader().ucode_data_hash())->container;
}

// Pipelines whose draws are missed most in the picture come first.
uint32_t CreationPriority(const PipelineCache::Pipeline& pipeline, uint32_t written_targets) {
  // Without a pixel shader the priority is 1 if depth is written, else 0.
  if (!pipeline.shaders.pixel) return pipeline.description.depth_write;
  const Shader& shader = pipeline.shaders.pixel->shader();
  const uint32_t targets = shader.writes_color_targets() & written_targets;
  // Target 0 outranks the others: a mask of 0b0101 gives 2 + 1 = 3, and 0b0100 gives 2. A pixel
  // shader that reaches no target gets 1 if it writes depth, else 0.
  return targets ? 2 + (targets & 1) : shader.writes_depth();
}

// Most draws can be left out until their pipelines have been made, and appear a moment later.
// Others take more with them than their own pixels. A depth pass decides on what is drawn after it,
// and exports may be read for long. What neither tests nor blends is a clear, a background or a
// filter: without it, the bits are shown that the EDRAM has held for something else.
bool IsNeededAtOnce(const RegisterFile& regs, const Draw& draw) {
  if (!draw.pixel_shader || draw.uses_memexport) return true;
  if (draw.depth_control.tests()) return false;
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    if (draw.color_mask_of(i) && regs.GetBlendControl(i).blends()) return false;
  }
  return true;
}

// Bit i stands for target i: a draw that writes to targets 0 and 2 gives 0b0101.
uint32_t WrittenTargets(const Draw& draw) {
  uint32_t targets = 0;
  for (uint32_t i = 0; i < xenos::kColorTargetCount; ++i) {
    targets |= (draw.color_mask_of(i) != 0) << i;
  }
  return targets;
}

}  // namespace

PipelineCache::PipelineCache(D3D12CommandProcessor& processor, RootSignatures& root_signatures)
    : processor_(processor),
      root_signatures_(root_signatures),
      compiler_(processor.provider(), processor.render_target_cache(), processor.bindless()),
      precompiled_pipelines_(processor.bindless()),
      creation_queue_(compiler_, CreationThreadCount(FLAGS(d3d12_pipeline_creation_threads),
                                                     LogicalProcessorCount())) {
  // With the ROV, a pipeline that has no guest pixel shader is given this empty one; elsewhere the
  // vector stays empty. The creation threads have started by now, but nothing is queued yet that
  // could read it.
  if (processor.edram_is_rov()) {
    depth_only_pixel_shader_ = compiler_.own_tools().translator.BuildEmptyPixelShader();
  }
}

D3D12Shader* PipelineCache::FindOrCreateShader(xenos::ShaderType type,
                                               std::span<const be_u32> microcode) {
  // The hash is taken over the bytes in the guest's order, before any swap.
  return FindOrCreateShader(type, reinterpret_cast<const uint32_t*>(microcode.data()),
                            microcode.size(),
                            XXH3_64bits(microcode.data(), microcode.size_bytes()));
}

D3D12Shader* PipelineCache::FindOrCreateShader(xenos::ShaderType type, const uint32_t* words,
                                               size_t word_count, uint64_t hash) {
  // The hash alone is the key, so the type and the words matter only to the call that creates the
  // shader.
  std::unique_ptr<D3D12Shader>& shader = shaders_[hash];
  if (!shader) shader = std::make_unique<D3D12Shader>(type, hash, words, word_count);
  return shader.get();
}

std::span<const uint32_t> PipelineCache::FindOrBuildGeometryShader(GeometryShaderKey key) {
  std::vector<uint32_t>& shader = geometry_shaders_[std::bit_cast<uint32_t>(key)];
  // An empty vector marks a shader that has not been generated. The returned span stays valid,
  // since a finished one is not written again.
  if (shader.empty()) GenerateGeometryShader(key, shader);
  return shader;
}

PipelineCache::Translations PipelineCache::FindTranslations(const Draw& draw) {
  const Qx4HitchScope stage("D3D12.IssueDraw.ShaderTranslation", draw.frame, draw.index);
  const ShaderModifications modifications = ComputeShaderModifications(
      processor_.register_file(), draw, processor_.render_target_cache());
  return {
      &FindOrAddTranslation(*draw.vertex_shader, modifications.vertex),
      draw.pixel_shader ? &FindOrAddTranslation(*draw.pixel_shader, modifications.pixel) : nullptr};
}

const PipelineCache::Pipeline* PipelineCache::ConfigurePipeline(const Draw& draw,
                                                                Translations translations) {
  const Qx4HitchScope stage("D3D12.IssueDraw.PipelineConfig", draw.frame, draw.index);
  // Checked before anything is looked up or added, so a shader known to be bad adds no pipeline to
  // the map.
  if (HasFailed(translations.vertex) || HasFailed(translations.pixel)) return nullptr;
  PipelineDescription description =
      DescribePipeline(processor_.register_file(), draw, processor_.edram_is_rov());
  description.vertex_shader_modification = translations.vertex->modification();
  if (translations.pixel) {
    description.pixel_shader_modification = translations.pixel->modification();
  }

  // All of these must hold. Without threads, for example, a queued pipeline would have to wait
  // until the command thread drains the queue.
  const bool is_asynchronous = FLAGS(async_shader_compilation) && creation_queue_.has_threads() &&
                               !IsNeededAtOnce(processor_.register_file(), draw) &&
                               !precompiled_pipelines_.WantsColorDraw(draw);
  // This comes before FindPipeline, so that the pipeline is looked up, added and stored by the
  // description as it stands after the attempt.
  if (!is_asynchronous && draw.can_rasterize && FLAGS(qx4_native_shader_cache)) {
    if (!TranslateNow(translations)) return nullptr;
    precompiled_pipelines_.TryConfigureQx4NativePipeline(draw, description);
  }

  Pipeline* pipeline = FindPipeline(description);
  if (!pipeline) {
    if (!is_asynchronous && !TranslateNow(translations)) return nullptr;
    pipeline = &AddPipeline(description, translations);
    if (is_asynchronous) QueueCreation(*pipeline, WrittenTargets(draw));
    // Precompiled descriptions are not stored, and LoadPipelines skips them as well.
    if (storage_ && !description.is_precompiled) storage_->Add(description);
  }
  // Nothing is awaited here: the root signature and the state may still be null, even in a
  // pipeline that was found in the map.
  if (is_asynchronous) return pipeline;
  if (!pipeline->state) Create(*pipeline, compiler_.own_tools(), false);
  return pipeline->root_signature ? pipeline : nullptr;
}

// Draws of this submission need their pipelines, unless pipelines are made asynchronously: then
// draws without one were left out. Some may have been queued before the setting was changed.
void PipelineCache::EndSubmission() {
  if (!FLAGS(async_shader_compilation)) AwaitCreations();
}

void PipelineCache::AwaitCreations() {
  // The order matters: once the queue is empty, a count of 0 means that all is done. The other way
  // round, a thread could take a job after the wait had ended.
  creation_queue_.DrainCreationQueue();
  creation_queue_.AwaitJobsInFlight();
}

PipelineCache::Pipeline* PipelineCache::FindPipeline(const PipelineDescription& description) {
  // A repeat of the last description costs one comparison instead of a hash and a search. After a
  // miss the pointer is null, so the next call searches again and finds what AddPipeline has
  // inserted since.
  if (!current_pipeline_ || current_pipeline_->description != description) {
    const auto found = pipelines_.find(description);
    current_pipeline_ = found != pipelines_.end() ? &found->second : nullptr;
  }
  return current_pipeline_;
}

PipelineCache::Pipeline& PipelineCache::AddPipeline(const PipelineDescription& description,
                                                    Translations translations) {
  // Built in place, because the once_flag and the atomics cannot be moved. Queued jobs keep
  // references to it.
  Pipeline& pipeline = pipelines_[description];
  pipeline.description = description;
  pipeline.shaders = translations;
  if (const auto key = ComputeGeometryShaderKey(description)) {
    pipeline.geometry_shader = FindOrBuildGeometryShader(*key);
  }
  return pipeline;
}

bool PipelineCache::Translate(Translations translations, TranslationTools& tools, bool is_queued) {
  // The vertex shader goes first; if it fails, the pixel shader is not tried.
  for (Translation* translation : {translations.vertex, translations.pixel}) {
    if (!translation) continue;
    const auto result = compiler_.Translate(*translation, tools);
    // Only this result is logged. Any other that is not valid ends the call without a message.
    if (result == ShaderCompiler::Result::kFailedNow) {
      ZUB_ERROR(Gpu, "Failed to translate {} {} shader{}", is_queued ? "queued" : "the",
                StageOf(*translation), is_queued ? "" : "!");
    }
    if (result != ShaderCompiler::Result::kValid) return false;
    // This may run on a creation thread, which is why InitializeShaderStorage awaits all jobs
    // before it replaces the storage.
    if (storage_) storage_->Add(translation->shader());
  }
  return true;
}

ID3D12RootSignature* PipelineCache::FindRootSignature(const PipelineDescription& description,
                                                      Translations translations) {
  // Precompiled pipelines share one signature. The others get theirs by their shaders and by
  // whether they are tessellated.
  if (description.is_precompiled) return root_signatures_.precompiled();
  return root_signatures_.GetRootSignature(
      ShaderOf(*translations.vertex), translations.pixel ? &ShaderOf(*translations.pixel) : nullptr,
      description.is_tessellated());
}

void PipelineCache::QueueCreation(Pipeline& pipeline, uint32_t written_targets) {
  creation_queue_.Add(
      CreationPriority(pipeline, written_targets),
      [this, &pipeline](TranslationTools& tools) { Create(pipeline, tools, true); });
}

// Creates a pipeline once. Whoever comes second waits for the first: a draw may need at once what
// an earlier one has queued.
void PipelineCache::Create(Pipeline& pipeline, TranslationTools& tools, bool is_queued) {
  std::call_once(pipeline.creation, [&] {
    // Returning early leaves the root signature null but still uses up the flag, so no later call
    // tries again.
    if (!Translate(pipeline.shaders, tools, is_queued)) return;
    // Stored ahead of the state, so that a thread which sees a state can count on the root
    // signature too.
    pipeline.root_signature = FindRootSignature(pipeline.description, pipeline.shaders);
    if (pipeline.root_signature) CreateStateObject(pipeline);
  });
}

void PipelineCache::CreateStateObject(Pipeline& pipeline) {
  const bool is_precompiled = pipeline.description.is_precompiled;
  const PipelineRuntimeDescription runtime = {
      .description = pipeline.description,
      .root_signature = pipeline.root_signature,
      .vertex_shader = CodeOf(*pipeline.shaders.vertex, is_precompiled),
      .pixel_shader = pipeline.shaders.pixel ? CodeOf(*pipeline.shaders.pixel, is_precompiled)
                                             : depth_only_pixel_shader_,
      .geometry_shader = pipeline.geometry_shader};
  // Detach hands the reference over to the atomic pointer, and the destructor of Pipeline releases
  // it.
  pipeline.state = CreateD3D12Pipeline(processor_.provider().GetDevice(),
                                       processor_.render_target_cache(), runtime)
                       .Detach();
}

}  // namespace zub::graphics::d3d12
