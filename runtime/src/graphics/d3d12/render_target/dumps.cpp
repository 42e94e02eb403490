/*
 * Copies the tiles of a span from the render targets that own them into the EDRAM buffer, with a
 * compute dispatch for each rectangle. DumpRenderTargets first has PrepareOwners set the states
 * and make the views visible, then sorts the owners and records them one after another. They share
 * one RootArguments, so what stays the same between neighbours is recorded once. Pipelines are
 * made on first use and kept by key. An owner without a pipeline is left out, while the others are
 * still dumped.
 */
#include "render_target/dumps.h"

#include <algorithm>
#include <tuple>

#include "render_target/host_targets.h"
#include "zub/core/log.h"

namespace zub::graphics::d3d12 {
namespace {

// The root parameters. Only the dump of a depth target has one for stencil.
struct Parameters {
  // Follows the order in which Initialize pushes the parameters. Colour has pitches at 2 and the
  // buffer at 3; for depth, stencil takes 2 and moves them to 3 and 4.
  explicit Parameters(bool depth) : pitches(2 + depth), edram(3 + depth) {}

  static constexpr uint32_t kOffsets = 0;
  static constexpr uint32_t kSource = 1;
  static constexpr uint32_t kStencil = 2;
  uint32_t pitches;
  uint32_t edram;
};

}  // namespace

bool RenderTargetDumps::Initialize() {
  for (bool depth : {false, true}) {
    std::vector<RootParameter> parameters{RootParameter::Constants(0, 1), RootParameter::Srv(0)};
    if (depth) parameters.push_back(RootParameter::Srv(1));
    parameters.push_back(RootParameter::Constants(1, 1));
    parameters.push_back(RootParameter::Uav(0));
    root_signatures_[depth] = context_.MakeRootSignature(parameters);
    if (!root_signatures_[depth]) {
      ZUB_ERROR(
          Gpu,
          "D3D12RenderTargetCache: Failed to create the {} render target dumping root signature",
          depth ? "depth" : "color");
      return false;
    }
  }
  return true;
}

ID3D12PipelineState* RenderTargetDumps::GetOrCreateDumpPipeline(DumpPipelineKey key) {
  // The new entry starts out null and stays so if creation fails, so a later call finds it and
  // returns null without another attempt.
  const auto [entry, is_new] = pipelines_.try_emplace(key.word());
  if (!is_new) return entry->second.Get();

  const char* format = key.sample_format().name();
  entry->second = context_.MakeComputePipeline(
      GenerateDumpShader(key, context_.settings), root_signatures_[key.depth].Get(),
      fmt::format("RT Dump {} {}xMSAA", format, SampleCount(key.msaa)));
  if (!entry->second) {
    ZUB_ERROR(Gpu,
              "D3D12RenderTargetCache: Failed to create a render target dumping pipeline for "
              "{}-sample render targets with format {}",
              SampleCount(key.msaa), format);
  }
  return entry->second.Get();
}

bool RenderTargetDumps::DumpRenderTargets(const TileSpan& span, std::span<Owner> owners) {
  if (owners.empty()) return true;
  if (!PrepareOwners(owners)) return false;

  // Groups owners by pipeline and then by target, to save changes of pipeline, signature and
  // tables. Row and column settle the order within a target.
  std::ranges::sort(owners, {}, [](const Owner& owner) {
    const RenderTargetKey key = owner.render_target->key();
    return std::tuple(DumpPipelineKey::Of(key).word(), key.word(), owner.run.first_row,
                      owner.run.first_column);
  });
  RootArguments root(context_, RootArguments::Kind::kCompute);
  bool is_whole = true;
  // Unlike &&, &= still calls Dump after an earlier owner has failed.
  for (const Owner& owner : owners) is_whole &= Dump(span, owner, root);
  return is_whole;
}

bool RenderTargetDumps::PrepareOwners(std::span<const Owner> owners) {
  edram_.SetEdramBufferState(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  views_.Clear();
  views_.Add(EdramView());
  for (const Owner& owner : owners) {
    D3D12RenderTarget& source = D3D12RenderTarget::From(owner.render_target);
    source.SetState(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
    views_.Add(source.srv());
    if (source.key().depth) views_.Add(source.stencil_srv());
  }
  // Done for all owners before the first table is set, because asking for descriptors may change
  // the heap.
  return views_.MakeVisible();
}

bool RenderTargetDumps::Dump(const TileSpan& span, const Owner& owner, RootArguments& root) {
  const D3D12RenderTarget& source = D3D12RenderTarget::From(owner.render_target);
  const RenderTargetKey key = source.key();
  ID3D12PipelineState* pipeline = GetOrCreateDumpPipeline(DumpPipelineKey::Of(key));
  if (!pipeline) return false;

  const Parameters parameters(key.depth);
  context_.recorder().BindInternalPipeline(pipeline);
  root.SetSignature(root_signatures_[key.depth].Get());
  root.SetTable(parameters.edram, views_[EdramView()]);
  // The pitch does not fit into its field when the span is the whole EDRAM as one row, which needs
  // no pitch.
  root.SetConstant(parameters.pitches,
                   std::bit_cast<uint32_t>(DumpPitches{span.pitch, key.row_tiles()}));
  if (key.depth) root.SetTable(Parameters::kStencil, views_[source.stencil_srv()]);
  root.SetTable(Parameters::kSource, views_[source.srv()]);

  const auto [scale_x, scale_y] = context_.settings.scale;
  for (const ResolveSpanRect& rect : CollectResolveSpanRects(span, owner.run)) {
    // first_tile counts on from the span's start and may pass the EDRAM's end, for which its field
    // has a bit more than the base tile's.
    const DumpOffsets offsets{span.first_tile + rect.offset_tiles, key.base_tile};
    root.SetConstant(Parameters::kOffsets, std::bit_cast<uint32_t>(offsets));
    // A group covers one unscaled tile, so 3 x 2 tiles at a scale of 2 x 2 take 6 x 4 groups.
    context_.Dispatch(rect.width_tiles * scale_x, rect.rows * scale_y);
  }
  // Leaves the writes pending, so that a later commit or change of state puts a barrier before
  // their readers.
  edram_.MarkEdramBufferModified(EdramBuffer::Writes::kCompute);
  return true;
}

}  // namespace zub::graphics::d3d12
