/*
 * Makes and keeps the pipelines that move contents between render targets, by the packed word of
 * their key. Initialize makes all root signatures first, since creating a pipeline looks them up
 * without a lock. Preparing ahead and asking for a pipeline at need both go through Make, which
 * creates each entry once, even when threads meet at the same key. Only a key that was really
 * asked for, and whose pipelines exist, is handed on for storing.
 */
#include "render_target/transfer_pipelines.h"

#include <utility>

#include "render_target/generated_shaders.h"
#include "render_target/target_formats.h"
#include "shaders/transfer_vs.h"
#include "zub/core/log.h"
#include "zub/graphics/flags.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// One pipeline for each bit, as the write mask is part of the pipeline.
constexpr uint32_t kStencilBits = 8;

constexpr D3D12_INPUT_ELEMENT_DESC kPosition{.SemanticName = "POSITION",
                                             .Format = DXGI_FORMAT_R32G32_FLOAT};

// The order must stay that of the enumeration: IndexIn finds a parameter by counting the lower
// bits of the kind. In 0x19 the bits are 0, 3 and 4, so the address is at index 2.
std::vector<RootParameter> ParametersOf(TransferRootSignatureKind kind) {
  using enum TransferRootParameter;
  std::vector<RootParameter> parameters;
  for (uint32_t i = 0; i < kTransferRootParameterCount; ++i) {
    const auto parameter = static_cast<TransferRootParameter>(i);
    if (!Has(kind, parameter)) continue;
    const bool is_constant = parameter == kStencilBitMaskConstant ||
                             parameter == kAddressConstant ||
                             parameter == kHostDepthAddressConstant;
    parameters.push_back(is_constant ? RootParameter::Constants(RegisterOf(parameter), 1)
                                     : RootParameter::Srv(RegisterOf(parameter)));
  }
  return parameters;
}

// Writes the stencil reference to the bits in `mask`, whatever was there.
void ReplaceStencil(D3D12_DEPTH_STENCIL_DESC& state, uint8_t mask) {
  // With the not-equal test, a sample whose depth is already right fails it, but its stencil may
  // still differ and has to be replaced too.
  const bool depth_can_fail = state.DepthFunc == D3D12_COMPARISON_FUNC_NOT_EQUAL;
  state.StencilEnable = TRUE;
  state.StencilWriteMask = mask;
  state.FrontFace = state.BackFace = {
      .StencilFailOp = D3D12_STENCIL_OP_KEEP,
      .StencilDepthFailOp = depth_can_fail ? D3D12_STENCIL_OP_REPLACE : D3D12_STENCIL_OP_KEEP,
      .StencilPassOp = D3D12_STENCIL_OP_REPLACE,
      .StencilFunc = D3D12_COMPARISON_FUNC_ALWAYS};
}

}  // namespace

// Must finish before any thread prepares pipelines. Looking up a kind that is not in the map would
// throw.
bool TransferPipelines::Initialize() {
  using enum TransferRootSignatureKind;
  for (TransferRootSignatureKind kind :
       {kColor, kDepth, kDepthStencil, kColorIntoStencilBit, kStencilIntoStencilBit,
        kColorWithHostDepth, kDepthWithHostDepth, kDepthStencilWithHostDepth}) {
    root_signatures_[kind] = context_.MakeRootSignature(
        ParametersOf(kind), {D3D12_SHADER_VISIBILITY_PIXEL,
                             D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT});
    if (!root_signatures_[kind]) {
      ZUB_ERROR(Gpu,
                "D3D12RenderTargetCache: Failed to create the render target ownership transfer "
                "root signature {:X}",
                static_cast<uint32_t>(kind));
      return false;
    }
  }
  return true;
}

// The span points into the entry, which stays in place, as entries are not removed.
std::span<const ComPtr<ID3D12PipelineState>> TransferPipelines::GetOrCreateTransferPipelines(
    TransferPipelineKey key) {
  Entry& entry = Make(key);
  // The flag is raised by the first request, so a key is stored at most once, and one that was
  // only prepared is not stored here. The flag has no lock, so requests must not run at the same
  // time.
  if (!std::exchange(entry.is_needed, true) && !entry.pipelines.empty()) {
    context_.command_processor.StoreTransferPipelines(key);
  }
  return entry.pipelines;
}

TransferPipelines::Entry& TransferPipelines::Make(TransferPipelineKey key) {
  std::unique_lock lock(mutex_);
  // The lock covers just the lookup. References into an unordered_map survive its growth, so the
  // slow creation runs unlocked and different keys can be made in parallel.
  Entry& entry = entries_[key.word()];
  lock.unlock();
  // A second thread with the same key waits here until the first has finished, and then sees its
  // pipelines.
  std::call_once(entry.made, [&] {
    entry.pipelines = Create(key);
    if (entry.pipelines.empty()) LogFailure(key);
  });
  return entry;
}

TransferPipelines::Pipelines TransferPipelines::Create(TransferPipelineKey key) const {
  const RenderTargetSettings& settings = context_.settings;
  const std::vector<uint32_t> shader = GenerateTransferShader(key, settings);
  auto desc = context_.DescribePipeline(root_signature(key.root_signature(settings)), transfer_vs,
                                        shader, key.destination_msaa);
  desc.InputLayout = {&kPosition, 1};

  const TargetFormats formats = TargetFormatsOf(key.destination(), settings);
  const TransferOutput output = key.output();
  D3D12_DEPTH_STENCIL_DESC& depth_stencil = desc.DepthStencilState;
  if (output == TransferOutput::kColor) {
    desc.NumRenderTargets = 1;
    // Colour is written through the exact view, and depth below through the view for drawing, as a
    // depth view cannot be an integer one.
    desc.RTVFormats[0] = formats.exact;
  } else {
    desc.DSVFormat = formats.draw;
  }
  if (output == TransferOutput::kDepth) {
    depth_stencil.DepthEnable = TRUE;
    depth_stencil.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL;
    // Only depth that differs is written, since depth that is not written again stays compressed.
    depth_stencil.DepthFunc = FLAGS(depth_transfer_not_equal_test) ? D3D12_COMPARISON_FUNC_NOT_EQUAL
                                                                   : D3D12_COMPARISON_FUNC_ALWAYS;
    // The shader gives the reference for each sample, so all eight bits are written in one pass.
    if (settings.native_stencil_output) ReplaceStencil(depth_stencil, 0xFF);
  }

  Pipelines pipelines(output == TransferOutput::kStencilBit ? kStencilBits : 1);
  for (uint32_t bit = 0; bit < pipelines.size(); ++bit) {
    // `depth_stencil` refers into `desc`, so each turn changes only the mask for the next
    // pipeline: bit 3 has 0x08.
    if (output == TransferOutput::kStencilBit) ReplaceStencil(depth_stencil, 1 << bit);
    pipelines[bit] = util::MakeGraphicsPipelineState(context_.device(), desc);
    // One failure discards all, so callers get either the full set or nothing.
    if (!pipelines[bit]) return {};
  }
  return pipelines;
}

void TransferPipelines::LogFailure(TransferPipelineKey key) const {
  std::string host_depth;
  // The host depth's sample count means something only for kinds that read it.
  if (Has(key.root_signature(context_.settings), TransferRootParameter::kHostDepthSourceTable)) {
    host_depth = fmt::format(" + {}-sample host depth{}", SampleCount(key.host_depth_msaa),
                             key.host_depth_is_copy ? " copy" : "");
  }
  ZUB_ERROR(Gpu,
            "D3D12RenderTargetCache: Failed to create a render target ownership transfer pipeline "
            "for {}-sample {}{} -> {}-sample {} for mode {}",
            SampleCount(key.source_msaa), key.source().name(), host_depth,
            SampleCount(key.destination_msaa), key.destination().name(),
            static_cast<uint32_t>(key.mode));
}

}  // namespace zub::graphics::d3d12
