/*
 * Moves the contents of tiles between render targets by drawing, then applies optional clears.
 * ExecuteOwnershipTransfers drives the work: it stores host depth in the EDRAM buffer, queues
 * barriers, makes the source descriptors visible, and then handles the destinations in the order
 * given. For each one, TransferInto builds a queue sorted by pipeline and sources, and DrawRects
 * draws one batch of it at a time. The steps share scratch members: views_ has to be filled before
 * BindSources looks anything up in it, and rects_ holds only the rectangles of the current step.
 */
#include "render_target/transfers.h"

#include <algorithm>
#include <cstring>
#include <tuple>

#include "zub/core/log.h"

namespace zub::graphics::d3d12 {
namespace {

using RenderTarget = RenderTargetCache::RenderTarget;
using Transfer = RenderTargetCache::OwnershipTransfer;

constexpr uint32_t kVerticesPerRect = 6;
// One viewport serves all targets: it is as large as a target can be.
constexpr LONG kViewportSize = D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION;

// Picks the shader variant from what is written (color, depth or one stencil bit), whether the
// source holds depth, and whether a separate host depth source takes part. A color source going
// into a depth target with no host depth gives kColorAsDepth, for instance.
TransferPipelineKey KeyOf(const RenderTarget* destination, const Transfer& transfer,
                          TransferOutput output) {
  using enum TransferMode;
  const RenderTargetKey to = destination->key();
  const RenderTargetKey from = transfer.source->key();
  TransferPipelineKey key{.destination_msaa = to.msaa,
                          .destination_format = to.format,
                          .source_msaa = from.msaa,
                          .source_format = from.format};
  if (output == TransferOutput::kStencilBit) {
    key.mode = from.depth ? kDepthStencilBit : kColorStencilBit;
  } else if (output == TransferOutput::kColor) {
    key.mode = from.depth ? kDepthAsColor : kColorCopy;
  } else if (!transfer.host_depth_source) {
    key.mode = from.depth ? kDepthCopy : kColorAsDepth;
  } else {
    key.mode = from.depth ? kDepthCopyWithHostDepth : kColorAsDepthWithHostDepth;
    // Host depth that belongs to the destination itself is read from the copy in the EDRAM buffer.
    // The sample count is filled in only for another target, so it keeps its default here and does
    // not split the keys.
    key.host_depth_is_copy = transfer.host_depth_source == destination;
    if (!key.host_depth_is_copy) key.host_depth_msaa = transfer.host_depth_source->key().msaa;
  }
  return key;
}

// Packs the two row lengths and the distance between the base tiles into one 32-bit root constant.
// The subtraction is unsigned and wraps when the source starts later: bases 0x10 and 0x30 give
// 0xFFFFFFE0, which stands for -0x20, before it goes into its field.
uint32_t AddressOf(RenderTargetKey destination, RenderTargetKey source) {
  return std::bit_cast<uint32_t>(
      TransferAddress{destination.row_tiles(), source.row_tiles(),
                      uint32_t{destination.base_tile} - source.base_tile});
}

}  // namespace

OwnershipTransfers::OwnershipTransfers(const RenderTargetContext& context, EdramBuffer& edram,
                                       HostRenderTargets& targets)
    : context_(context),
      edram_(edram),
      targets_(targets),
      host_depth_store_(context, edram),
      pipelines_(context),
      clears_(context, targets),
      vertex_pool_(context.provider()),
      views_(context) {}

bool OwnershipTransfers::Initialize() {
  return host_depth_store_.Initialize() && pipelines_.Initialize() && clears_.Initialize();
}

void OwnershipTransfers::OnSubmissionCompleted() {
  vertex_pool_.RecycleCompletedPages(context_.command_processor.submission_completed());
}

// With clear values, there must be at least one destination and a value for each, as both spans
// are indexed together. Without them, a call that has no transfers returns before it records
// anything.
bool OwnershipTransfers::ExecuteOwnershipTransfers(std::span<const Destination> destinations,
                                                   std::span<const uint64_t> clear_values) {
  const bool clears = !clear_values.empty();
  const auto has_transfers = [](const Destination& destination) {
    return !destination.transfers.empty();
  };
  if (!clears && std::ranges::none_of(destinations, has_transfers)) return true;

  // Has to come before any drawing, because the depth destination is about to be overwritten while
  // its old host depth may still be needed as a source.
  const bool reads_buffer = host_depth_store_.Store(destinations.front());
  QueueTransitions(destinations, clears);
  if (reads_buffer) edram_.SetEdramBufferState(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
  // All descriptors are gathered before the first draw, so a failure returns while no destination
  // has been drawn into or cleared.
  if (!MakeSourcesVisible(destinations)) {
    ZUB_ERROR(Gpu,
              "D3D12RenderTargetCache: Failed to get the descriptors for render target ownership "
              "transfers");
    return false;
  }

  for (size_t i = 0; i < destinations.size(); ++i) {
    const Destination& destination = destinations[i];
    if (!destination.render_target) continue;
    if (has_transfers(destination)) TransferInto(destination);
    if (clears) {
      // The clear follows the transfers into the same target, so it has the last word inside the
      // overwritten rectangle.
      clears_.Clear(D3D12RenderTarget::From(destination.render_target), destination.overwritten,
                    clear_values[i]);
    }
  }
  return true;
}

// As many transitions as possible go into the first barrier. A target that is both read and written
// here gets the state of its first use now, and the other one when it is needed: with A copied into
// B and then B into C, the first barrier makes A readable and B and C writable, and B gets one of
// its own.
void OwnershipTransfers::QueueTransitions(std::span<const Destination> destinations, bool clears) {
  for (size_t i = 0; i < destinations.size(); ++i) {
    const auto is_used_before = [&](const RenderTarget* target) {
      return std::ranges::any_of(destinations.first(i), [&](const Destination& earlier) {
        return std::ranges::any_of(earlier.transfers, [&](const Transfer& transfer) {
          return target == earlier.render_target || target == transfer.source ||
                 target == transfer.host_depth_source;
        });
      });
    };
    const auto& [target, transfers, overwritten] = destinations[i];
    if (!target || (transfers.empty() && !clears)) continue;
    for (const Transfer& transfer : transfers) {
      for (RenderTarget* source : {transfer.source, transfer.host_depth_source}) {
        // A source equal to the target is its own host depth. That is read from the EDRAM buffer,
        // so the target must stay writable and gets no read state.
        if (!source || source == target || is_used_before(source)) continue;
        D3D12RenderTarget::From(source).SetState(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
      }
    }
    // Targets skipped here get their state later: TransferInto calls SetWritable and BindSources
    // calls SetState right before the use.
    if (!is_used_before(target)) D3D12RenderTarget::From(target).SetWritable();
  }
}

// Must add every view that BindSources will look up, under the same conditions. A depth source
// needs two, one for depth and one for stencil.
bool OwnershipTransfers::MakeSourcesVisible(std::span<const Destination> destinations) {
  views_.Clear();
  for (const Destination& destination : destinations) {
    for (const Transfer& transfer : destination.transfers) {
      const D3D12RenderTarget& source = D3D12RenderTarget::From(transfer.source);
      views_.Add(source.srv());
      if (source.key().depth) views_.Add(source.stencil_srv());
      if (transfer.host_depth_source) {
        views_.Add(HostDepthView(transfer, destination.render_target));
      }
    }
  }
  return views_.MakeVisible();
}

ShaderView OwnershipTransfers::HostDepthView(const Transfer& transfer,
                                             const RenderTarget* destination) const {
  if (transfer.host_depth_source == destination) return edram_.TypedSrv(2);
  return D3D12RenderTarget::From(transfer.host_depth_source).srv();
}

// Queues each transfer once, or twice for a depth target when shaders can't output stencil. Two
// transfers into such a target make four entries: two for depth and two for stencil bits.
void OwnershipTransfers::TransferInto(const Destination& destination) {
  D3D12RenderTarget& target = D3D12RenderTarget::From(destination.render_target);
  const bool is_depth = target.key().depth;
  const bool needs_stencil_bits = is_depth && !context_.settings.native_stencil_output;

  queue_.clear();
  for (Transfer transfer : destination.transfers) {
    queue_.push_back({transfer, KeyOf(&target, transfer,
                                      is_depth ? TransferOutput::kDepth : TransferOutput::kColor)});
    if (!needs_stencil_bits) continue;
    // The loop works on its own copy of the transfer, so host depth can be dropped for the stencil
    // entry. Stencil does not depend on it, and entries that differ only in host depth can then
    // share a batch.
    transfer.host_depth_source = nullptr;
    queue_.push_back({transfer, KeyOf(&target, transfer, TransferOutput::kStencilBit)});
  }
  // Entries with equal tuples are drawn together with the sources of the first one, so the tuple
  // has to cover everything that DrawRects binds. A missing host depth source counts as 0.
  const auto batch_of = [](const QueuedTransfer& queued) {
    const RenderTarget* host_depth = queued.transfer.host_depth_source;
    return std::tuple(queued.key.word(), queued.transfer.source->key().word(),
                      host_depth ? host_depth->key().word() : 0);
  };
  // The loop below only joins neighbors. Entries with tuples P, Q, P would take three batches
  // unsorted, and take two as P, P, Q.
  std::ranges::sort(queue_, {}, batch_of);

  target.SetWritable();
  targets_.BindForTransfer(target);
  if (needs_stencil_bits) {
    // All bits of the reference are set, and the rectangles are zeroed first, so the draws for
    // single bits only have to add the ones.
    context_.recorder().ApplyStencilReference(0xFF);
    ClearStencil(destination);
  }
  context_.recorder().ApplyViewport({0, 0, kViewportSize, kViewportSize, 0, 1});
  context_.recorder().ApplyScissorRect({0, 0, kViewportSize, kViewportSize});

  RootArguments root(context_, RootArguments::Kind::kGraphics);
  for (auto first = queue_.begin(); first != queue_.end();) {
    rects_.clear();
    auto next = first;
    for (; next != queue_.end() && batch_of(*next) == batch_of(*first); ++next) {
      AddRects(destination, next->transfer);
    }
    DrawRects(target, *first, root);
    first = next;
  }
}

// Appends without clearing, so that several transfers can share one draw. Whoever starts a new set
// has to empty rects_ first.
void OwnershipTransfers::AddRects(const Destination& destination, const Transfer& transfer) {
  for (const PixelRect& rect :
       SplitTileRangeIntoRects(transfer.start_tile, transfer.end_tile,
                               destination.render_target->key(), destination.overwritten)) {
    rects_.push_back(context_.HostRect(rect));
  }
}

// Uses rects_ for the rectangles of all the transfers at once, so it has to run before the batches
// are built. The barriers are flushed because the clear is recorded directly and needs the target
// to be writable by then.
void OwnershipTransfers::ClearStencil(const Destination& destination) {
  const D3D12RenderTarget& target = D3D12RenderTarget::From(destination.render_target);
  rects_.clear();
  for (const Transfer& transfer : destination.transfers) AddRects(destination, transfer);
  context_.recorder().FlushQueuedBarriers();
  context_.list().ClearDepthStencilView(target.draw_view(), D3D12_CLEAR_FLAG_STENCIL, 0, 0, rects_);
}

// Without pipelines or vertex space this batch is left out, and the caller goes on with the next
// one.
void OwnershipTransfers::DrawRects(const D3D12RenderTarget& destination,
                                   const QueuedTransfer& queued, RootArguments& root) {
  const auto pipelines = pipelines_.GetOrCreateTransferPipelines(queued.key);
  if (pipelines.empty() || !BindVertices()) return;
  BindSources(destination, queued, root);

  const TransferRootSignatureKind kind = queued.key.root_signature(context_.settings);
  for (uint32_t bit = 0; bit < pipelines.size(); ++bit) {
    if (queued.key.output() == TransferOutput::kStencilBit) {
      // Stencil has a pipeline for each bit, and the shader is told which one to test: for bit 3
      // the constant is 8. The same vertices and sources serve all of these draws.
      root.SetConstant(IndexIn(kind, TransferRootParameter::kStencilBitMaskConstant), 1 << bit);
    }
    context_.recorder().BindInternalPipeline(pipelines[bit].Get());
    context_.DrawTriangles(static_cast<uint32_t>(rects_.size()) * kVerticesPerRect);
  }
}

// Writes two triangles for each rectangle, so 2 rectangles take 12 vertices. The space is tied to
// the current submission and is recycled once that has completed.
bool OwnershipTransfers::BindVertices() {
  const auto size =
      static_cast<uint32_t>(rects_.size() * kVerticesPerRect * sizeof(TransferVertex));
  const ui::d3d12::UploadSpace space = vertex_pool_.AcquireUploadSpace(
      context_.command_processor.submission_current(), size, alignof(TransferVertex));
  if (!space) return false;

  const auto corner = [](LONG x, LONG y) {
    // The viewport is 16384 pixels wide, so a pixel is 1/8192 in clip space, which a float holds
    // exactly. X 0 becomes -1, 8192 becomes 0 and 16384 becomes 1; Y runs the other way.
    constexpr float kPixel = 2.0f / kViewportSize;
    return TransferVertex{static_cast<float>(x) * kPixel - 1, 1 - static_cast<float>(y) * kPixel};
  };
  uint8_t* next = space.data;
  for (const auto& [left, top, right, bottom] : rects_) {
    const TransferVertex vertices[kVerticesPerRect] = {corner(left, top),    corner(right, top),
                                                       corner(left, bottom), corner(left, bottom),
                                                       corner(right, top),   corner(right, bottom)};
    std::memcpy(next, vertices, sizeof vertices);
    next += sizeof vertices;
  }
  const D3D12_VERTEX_BUFFER_VIEW view{space.gpu_address, size, sizeof(TransferVertex)};
  context_.list().IASetVertexBuffers(0, {&view, 1});
  return true;
}

void OwnershipTransfers::BindSources(const D3D12RenderTarget& destination,
                                     const QueuedTransfer& queued, RootArguments& root) {
  using enum TransferRootParameter;
  const TransferRootSignatureKind kind = queued.key.root_signature(context_.settings);
  // The signature comes first, since the constants and tables after it are set by their index in
  // it.
  root.SetSignature(pipelines_.root_signature(kind));

  D3D12RenderTarget& source = D3D12RenderTarget::From(queued.transfer.source);
  // Needed when this source was itself a destination earlier in the call and is still in its
  // writable state.
  source.SetState(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
  root.SetConstant(IndexIn(kind, kAddressConstant), AddressOf(destination.key(), source.key()));
  for (TransferRootParameter table : {kColorSourceTable, kDepthSourceTable, kStencilSourceTable}) {
    if (!Has(kind, table)) continue;
    root.SetTable(IndexIn(kind, table),
                  views_[table == kStencilSourceTable ? source.stencil_srv() : source.srv()]);
  }

  // Past this point host_depth_source must not be null; KeyOf picks the modes with host depth only
  // when there is one.
  if (!Has(kind, kHostDepthSourceTable)) return;
  D3D12RenderTarget& host_depth = D3D12RenderTarget::From(queued.transfer.host_depth_source);
  // The copy lies in the EDRAM buffer, which was made readable before the first draw. Changing the
  // state here would hit the destination itself while it is being drawn into.
  if (!queued.key.host_depth_is_copy) {
    host_depth.SetState(D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE);
  }
  root.SetConstant(IndexIn(kind, kHostDepthAddressConstant),
                   AddressOf(destination.key(), host_depth.key()));
  root.SetTable(IndexIn(kind, kHostDepthSourceTable),
                views_[HostDepthView(queued.transfer, &destination)]);
}

}  // namespace zub::graphics::d3d12
