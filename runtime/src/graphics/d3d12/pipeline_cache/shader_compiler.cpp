/*
 * Turns guest shaders into DXBC with the tools that the calling thread passes in. Translate claims
 * a shader under mutex_, works on it without the lock, then gives it up and wakes the waiting
 * threads. The work goes from microcode analysis through translation to binding layout numbers,
 * listings and dumps. The layout numbers come from maps that the threads share, so mutex_ is taken
 * a second time for them.
 */
#include "pipeline_cache/shader_compiler.h"

#include <string>
#include <string_view>

#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/ui/d3d12/d3d12_provider.h"

ZUB_DECLARE_BOOL(log_verbose);

namespace zub::graphics::d3d12 {
namespace {

template <class Tool>
platform::ComPtr<Tool> CreateTool(ui::d3d12::D3D12Provider::DxcCreateInstanceFunction create,
                                  const GUID& class_id) {
  platform::ComPtr<Tool> tool;
  // The result code is not looked at: callers test the pointer, which also stays null when there
  // is no create function.
  if (create) create(class_id, IID_PPV_ARGS(tool.ReleaseAndGetAddressOf()));
  return tool;
}

void LogIfMissing(const auto& tool, std::string_view name) {
  if (tool) return;
  ZUB_ERROR(Gpu,
            "Failed to create {}, converted DXIL disassembly for debugging will be unavailable",
            name);
}

std::string_view DescribeKind(const Translation& translation) {
  if (translation.shader().type() == xenos::ShaderType::kPixel) return "pixel";
  static constexpr std::string_view kKinds[] = {
      "vertex",
      "control-point-indexed line domain",
      "patch-indexed line domain",
      "control-point-indexed triangle domain",
      "patch-indexed triangle domain",
      "control-point-indexed quad domain",
      "patch-indexed quad domain",
  };
  const auto kind =
      ShaderModificationBits(translation.modification()).vertex.host_vertex_shader_kind;
  // Domain kinds index the table by their enum value, so the names must keep the enum's order. Any
  // other kind falls back to entry 0, "vertex".
  return kKinds[IsDomainShaderKind(kind) ? static_cast<size_t>(kind) : 0];
}

uint64_t FindOrAddUid(auto& uids, std::vector<uint32_t> layout) {
  if (layout.empty()) return 0;
  // The new number is worked out before the insertion: with two layouts known, a third gets 3. A
  // known layout keeps its old number and the new one is dropped. Entries must not be erased, or a
  // number could be given out twice.
  return uids.try_emplace(std::move(layout), uids.size() + 1).first->second;
}

}  // namespace

// MakeTools reads provider_ and configuration_, so both must stay declared before own_tools_.
// Missing tools are logged here and not in MakeTools, so further sets of tools don't repeat the
// messages.
ShaderCompiler::ShaderCompiler(const ui::d3d12::D3D12Provider& provider,
                               const D3D12RenderTargetCache& render_target_cache, bool bindless)
    : provider_(provider),
      configuration_{
          .gpu_vendor_id = provider.GetAdapterVendorId(),
          .bindless = bindless,
          .rov_edram = render_target_cache.RenderTargetPathInUse() == RenderTargetPath::kRov,
          .pwl_gamma_in_shader = !render_target_cache.settings().gamma_as_unorm16,
          .native_2x_msaa = render_target_cache.settings().msaa_2x_native,
          .scale = render_target_cache.draw_resolution_scale(),
          .force_source_map = provider.GetGraphicsAnalysis() != nullptr},
      own_tools_(MakeTools()) {
  if (!FLAGS(d3d12_dxbc_disasm_dxilconv)) return;
  LogIfMissing(own_tools_->converter, "DxbcConverter");
  LogIfMissing(own_tools_->utils, "DxcUtils");
  LogIfMissing(own_tools_->compiler, "DxcCompiler");
}

std::unique_ptr<TranslationTools> ShaderCompiler::MakeTools() const {
  auto tools = std::make_unique<TranslationTools>(configuration_);
  if (FLAGS(d3d12_dxbc_disasm_dxilconv)) {
    const auto dxcompiler = provider_.GetDxcompilerCreateInstanceFunction();
    tools->converter = CreateTool<IDxbcConverter>(provider_.GetDxilconvCreateInstanceFunction(),
                                                  CLSID_DxbcConverter);
    tools->utils = CreateTool<IDxcUtils>(dxcompiler, CLSID_DxcUtils);
    tools->compiler = CreateTool<IDxcCompiler>(dxcompiler, CLSID_DxcCompiler);
  }
  return tools;
}

ShaderCompiler::Result ShaderCompiler::Translate(Translation& translation,
                                                 TranslationTools& tools) {
  Shader& shader = translation.shader();
  std::unique_lock lock(mutex_);
  // The claim is on the shader, not the translation: two modifications of one shader also take
  // turns, because analysis and binding layouts belong to the shader they share.
  turn_ended_.wait(lock, [&] { return !shaders_in_work_.contains(&shader); });
  // Tested after the wait, so a thread that waited for this same translation gets the other's
  // result instead of doing the work again.
  if (translation.is_translated()) {
    return translation.is_valid() ? Result::kValid : Result::kFailedEarlier;
  }
  shaders_in_work_.insert(&shader);
  // Other shaders can now be translated at the same time. The lock must be gone anyway, since
  // AssignBindingLayoutUids takes mutex_ itself.
  lock.unlock();

  shader.AnalyzeUcode(tools.disassembly);
  const bool is_valid = TranslateAnalyzedShader(translation, tools);

  lock.lock();
  shaders_in_work_.erase(&shader);
  // Waiters may want different shaders, so waking just one could pick a thread whose shader is
  // still in work and leave the right one asleep.
  turn_ended_.notify_all();
  return is_valid ? Result::kValid : Result::kFailedNow;
}

bool ShaderCompiler::TranslateAnalyzedShader(Translation& translation, TranslationTools& tools) {
  D3D12Shader& shader = ShaderOf(translation);
  if (!tools.translator.TranslateAnalyzedShader(translation)) {
    ZUB_ERROR(Gpu, "Shader {:016X} translation failed; marking as ignored",
              shader.ucode_data_hash());
    return false;
  }
  if (FLAGS(log_verbose)) {
    ZUB_DEBUG(Gpu, "Generated {} shader ({}b) - hash {:016X}:\n{}\n", DescribeKind(translation),
              shader.ucode_data().size() * sizeof(uint32_t), shader.ucode_data_hash(),
              shader.ucode_disassembly());
  }
  // Done once for the shader, not for each modification. A failed translation returns before this
  // point and leaves the claim to a later one.
  if (shader.ClaimBindingLayoutSetup()) AssignBindingLayoutUids(shader);

  translation.DisassembleDxbcAndDxil(
      provider_, FLAGS(d3d12_dxbc_disasm),
      FLAGS(d3d12_dxbc_disasm_dxilconv) ? tools.converter.Get() : nullptr, tools.utils.Get(),
      tools.compiler.Get());
  if (const std::string folder = cvar::GetFlagString("dump_shaders"); !folder.empty()) {
    const bool is_pixel = shader.type() == xenos::ShaderType::kPixel;
    // A pixel shader's dump is named after the render target path in use, while a vertex shader is
    // "d3d12" on both.
    translation.Dump(filesystem::PathFromUtf8(folder), !is_pixel                  ? "d3d12"
                                                       : configuration_.rov_edram ? "d3d12_rov"
                                                                                  : "d3d12_rtv");
  }
  return true;
}

void ShaderCompiler::AssignBindingLayoutUids(D3D12Shader& shader) {
  std::vector<uint32_t> textures, samplers;
  for (const DxbcShader::TextureBinding& binding : shader.host_texture_bindings()) {
    // Four words for each binding, in binding order, so two bindings make a key of eight words.
    // The same bindings in another order are another layout.
    textures.insert(textures.end(), {binding.bindless_descriptor_index, binding.fetch_constant,
                                     static_cast<uint32_t>(binding.dimension), binding.is_signed});
  }
  // Samplers are told apart by their keys; what matters here is where they go.
  for (const DxbcShader::SamplerBinding& binding : shader.host_sampler_bindings()) {
    samplers.push_back(binding.bindless_descriptor_index);
  }
  // The keys are built before the lock, which covers just the lookups in the shared maps.
  const std::lock_guard lock(mutex_);
  // Without bindless, the sampler number is simply the count: two shaders with three samplers each
  // both get 3.
  shader.SetBindingLayoutUids(FindOrAddUid(texture_layouts_, std::move(textures)),
                              configuration_.bindless
                                  ? FindOrAddUid(sampler_layouts_, std::move(samplers))
                                  : samplers.size());
}

}  // namespace zub::graphics::d3d12
