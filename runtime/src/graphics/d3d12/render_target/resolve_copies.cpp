/*
 * Records the compute dispatch that writes resolved pixels to guest memory, or to its scaled
 * counterpart when the resolution is scaled. The source is either the EDRAM buffer or, when rows
 * of a render target are given, a scratch buffer that the texture is first copied to. Copy readies
 * the destination, fills the scratch buffer if needed, obtains the two views, dispatches, and then
 * marks what was written. Initialize must have succeeded before that, as it builds the pipelines
 * that Copy picks from.
 */
#include "render_target/resolve_copies.h"

#include "shaders/resolve_copy_fast_32bpp_4x_cs.h"
#include "shaders/resolve_copy_fast_32bpp_4x_scaled_cs.h"
#include "shaders/resolve_copy_fast_32bpp_cs.h"
#include "shaders/resolve_copy_fast_32bpp_scaled_cs.h"
#include "shaders/resolve_copy_fast_64bpp_4x_cs.h"
#include "shaders/resolve_copy_fast_64bpp_4x_scaled_cs.h"
#include "shaders/resolve_copy_fast_64bpp_cs.h"
#include "shaders/resolve_copy_fast_64bpp_scaled_cs.h"
#include "shaders/resolve_copy_full_128bpp_cs.h"
#include "shaders/resolve_copy_full_128bpp_scaled_cs.h"
#include "shaders/resolve_copy_full_16bpp_cs.h"
#include "shaders/resolve_copy_full_16bpp_scaled_cs.h"
#include "shaders/resolve_copy_full_32bpp_cs.h"
#include "shaders/resolve_copy_full_32bpp_scaled_cs.h"
#include "shaders/resolve_copy_full_64bpp_cs.h"
#include "shaders/resolve_copy_full_64bpp_scaled_cs.h"
#include "shaders/resolve_copy_full_8888_cs.h"
#include "shaders/resolve_copy_full_8888_scaled_cs.h"
#include "shaders/resolve_copy_full_8bpp_cs.h"
#include "shaders/resolve_copy_full_8bpp_scaled_cs.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/d3d12/texture_cache.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// The state in which the shaders read their source, be it the EDRAM buffer or the scratch buffer.
// Compute shaders count as non-pixel shaders.
constexpr D3D12_RESOURCE_STATES kReadState = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;

// By ResolveCopyShaderIndex.
constexpr ScalableShader kShaders[draw_util::kResolveCopyShaderCount] = {
    {resolve_copy_fast_32bpp_cs, resolve_copy_fast_32bpp_scaled_cs},
    {resolve_copy_fast_32bpp_4x_cs, resolve_copy_fast_32bpp_4x_scaled_cs},
    {resolve_copy_fast_64bpp_cs, resolve_copy_fast_64bpp_scaled_cs},
    {resolve_copy_fast_64bpp_4x_cs, resolve_copy_fast_64bpp_4x_scaled_cs},
    {resolve_copy_full_8bpp_cs, resolve_copy_full_8bpp_scaled_cs},
    {resolve_copy_full_16bpp_cs, resolve_copy_full_16bpp_scaled_cs},
    {resolve_copy_full_32bpp_cs, resolve_copy_full_32bpp_scaled_cs},
    {resolve_copy_full_64bpp_cs, resolve_copy_full_64bpp_scaled_cs},
    {resolve_copy_full_128bpp_cs, resolve_copy_full_128bpp_scaled_cs},
};

// A shader for the usual case of kFull32bpp.
constexpr ScalableShader kFull8888 = {resolve_copy_full_8888_cs, resolve_copy_full_8888_scaled_cs};

// All three conditions are needed: kFull32bpp also serves other formats, and the special shader
// fits only if source and destination are both k_8_8_8_8.
bool IsFull8888(const draw_util::ResolveCopyDispatch& copy) {
  const auto source = static_cast<xenos::ColorTargetFormat>(copy.constants.edram.format);
  return copy.shader == draw_util::ResolveCopyShaderIndex::kFull32bpp &&
         source == xenos::ColorTargetFormat::k_8_8_8_8 &&
         copy.constants.dest_info.format == xenos::TextureFormat::k_8_8_8_8;
}

}  // namespace

bool ResolveCopies::Initialize() {
  // The destination's UAV comes before the source's SRV, and Copy passes its views in the same
  // order.
  const auto signature = context_.MakeRootSignature({RootParameter::Constants(0, constant_count()),
                                                     RootParameter::Uav(0), RootParameter::Srv(0)});
  if (!signature) {
    ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to create the resolve copy root signature");
    return false;
  }
  const auto make = [&](ComputePass& pass, const ScalableShader& shader, const char* name) {
    if (pass.Initialize(context_.device(), signature, context_.ForScale(shader), name)) return true;
    ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to create {} resolve copy pipeline", name);
    return false;
  };
  // The passes, kShaders and kResolveCopyShaderInfo share one index, the ResolveCopyShaderIndex.
  // Reordering one table without the others would pair a shader with the wrong name and element
  // sizes.
  for (size_t i = 0; i < passes_.size(); ++i) {
    if (!make(passes_[i], kShaders[i], draw_util::kResolveCopyShaderInfo[i].debug_name)) {
      return false;
    }
  }
  return make(full_8888_, kFull8888, "Resolve Copy Full 8888");
}

bool ResolveCopies::Copy(const draw_util::ResolveInfo& info,
                         const draw_util::ResolveCopyDispatch& copy,
                         const std::optional<TargetRows>& rows, D3D12SharedMemory& shared_memory,
                         D3D12TextureCache& texture_cache) {
  // Done before the scratch buffer is borrowed, so this failure has nothing to give back.
  if (!ObtainDestination(info, shared_memory, texture_cache)) {
    ZUB_ERROR(Gpu,
              "D3D12RenderTargetCache: Failed to obtain the resolve destination memory region");
    return false;
  }
  draw_util::ResolveCopyShaderConstants constants = copy.constants;
  ID3D12Resource* scratch = nullptr;
  if (rows) {
    scratch = CopyToScratch(*rows);
    if (!scratch) return false;
    constants.edram.has_plain_rows = true;
    // Here the field holds the row pitch in units of 256 bytes, the alignment D3D12 demands, and
    // not in tiles. A pitch of 5120 bytes becomes 20.
    constants.edram.pitch_tiles = rows->pitch() / D3D12_TEXTURE_DATA_PITCH_ALIGNMENT;
  }

  const auto shader = static_cast<size_t>(copy.shader);
  const auto views = PrepareViews(draw_util::kResolveCopyShaderInfo[shader], scratch, shared_memory,
                                  texture_cache);
  if (views) {
    // std::bit_cast compiles only if both types have the same size, so the structure and the array
    // of words can't drift apart. Only the first constant_count() words go to the shader, the
    // number that the root signature declares.
    const auto words = std::bit_cast<Constants>(constants);
    const ComputePass& pass = IsFull8888(copy) ? full_8888_ : passes_[shader];
    pass.Dispatch(context_.recorder(), std::span(words).first(constant_count()),
                  {views->destination, views->source}, copy.group_count_x, copy.group_count_y);
  }
  // The buffer goes back even if the views failed, which is why that check comes after. The state
  // given here must be the one that CopyToScratch leaves it in.
  if (scratch) context_.command_processor.ReturnScratchGPUBuffer(scratch, kReadState);
  if (!views) return false;

  // The dispatch wrote through a UAV. The mark goes to whichever memory received the data, so that
  // later users of it wait for the writes.
  if (is_scaled()) {
    texture_cache.MarkScaledResolveUavWritten();
  } else {
    shared_memory.MarkUavWritesCommitNeeded();
  }
  texture_cache.MarkRangeAsResolved(info.dest_range_start, info.dest_range_length);
  return true;
}

ID3D12Resource* ResolveCopies::CopyToScratch(const TargetRows& rows) const {
  D3D12CommandProcessor& processor = context_.command_processor;
  ID3D12Resource* const scratch =
      processor.RequestScratchGPUBuffer(rows.size(), D3D12_RESOURCE_STATE_COPY_DEST);
  if (!scratch) return nullptr;

  ID3D12Resource* const texture = rows.target->resource();
  // Describes the box alone, packed from the buffer's start: a box from 80 to 1360 gives a width
  // of 1280. The format is the texture's own, so the copy moves the pixels without conversion.
  const D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout{
      .Footprint = {.Format = texture->GetDesc().Format,
                    .Width = rows.box.right - rows.box.left,
                    .Height = rows.box.bottom - rows.box.top,
                    .Depth = 1,
                    .RowPitch = rows.pitch()}};
  rows.target->SetState(D3D12_RESOURCE_STATE_COPY_SOURCE);
  // SetState only queues its transition. It has to reach the command list before the copy, which
  // needs the texture in the COPY_SOURCE state.
  context_.recorder().FlushQueuedBarriers();
  context_.list().CopyTextureRegion(util::FootprintLocation(scratch, layout), 0, 0, 0,
                                    util::SubresourceLocation(texture, 0), &rows.box);
  context_.recorder().QueueTransitionBarrier(scratch, D3D12_RESOURCE_STATE_COPY_DEST, kReadState);
  return scratch;
}

// Readies the memory that a copy writes. The copy leaves gaps in its range, which have to hold the
// guest's bytes.
bool ResolveCopies::ObtainDestination(const draw_util::ResolveInfo& info,
                                      D3D12SharedMemory& shared_memory,
                                      D3D12TextureCache& texture_cache) const {
  const uint32_t start = info.dest_range_start;
  const uint32_t length = info.dest_range_length;
  if (!is_scaled()) return shared_memory.EnsureRangeUploaded(start, length);
  // Memory is committed for the written range alone, but the range made current starts at
  // dest_base. With dest_base 0x1000, start 0x1800 and length 0x400, it is 0xC00 bytes long.
  // PrepareViews then creates its UAV for this current range, so this must run first.
  return texture_cache.EnsureScaledResolveMemoryCommitted(start, length, 0) &&
         texture_cache.MakeScaledResolveRangeCurrent(info.dest_base,
                                                     start - info.dest_base + length, 0);
}

std::optional<ResolveCopies::Views> ResolveCopies::PrepareViews(
    const draw_util::ResolveCopyShaderInfo& shader, ID3D12Resource* rows,
    D3D12SharedMemory& shared_memory, D3D12TextureCache& texture_cache) const {
  D3D12CommandProcessor& processor = context_.command_processor;
  // With bindless resources, the views of both whole memories are there already.
  const bool has_new_destination = is_scaled() || !context_.bindless;
  // A scratch buffer has no lasting view, so it takes a new descriptor even with bindless
  // resources.
  const bool has_new_source = rows || !context_.bindless;
  std::array<DescriptorHandles, 2> descriptors;
  // The two flags add up to the number of descriptors, from 0 to 2. Bindless and unscaled, a copy
  // needs none from the EDRAM buffer and one from scratch rows. Allocating before the transitions
  // below means that a failure leaves the buffers' states alone.
  if (!processor.AllocateTransientViewDescriptors(
          std::span(descriptors).first(has_new_destination + has_new_source))) {
    return std::nullopt;
  }

  // A placeholder if no new destination was asked for; the bindless branch below replaces it.
  DescriptorHandles destination = descriptors[0];
  if (is_scaled()) {
    texture_cache.CreateCurrentScaledResolveRangeUav(destination.cpu, shader.dest_bpe_log2);
    texture_cache.SetScaledResolveBufferState(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  } else {
    if (context_.bindless) {
      destination = processor.GetSharedMemoryTypedUavHandles(shader.dest_bpe_log2);
    } else {
      shared_memory.CopyTypedUavDescriptor(destination.cpu, shader.dest_bpe_log2);
    }
    shared_memory.TransitionBuffer(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  }

  // The source's descriptor follows the destination's, if there is one: the flag is the index, 0
  // or 1. If no new source was asked for, this is a placeholder too, replaced by the system view
  // below.
  DescriptorHandles source = descriptors[has_new_destination];
  if (rows) {
    // The view covers the whole scratch buffer, with its width in bytes turned into elements: 4096
    // bytes at a size log2 of 2 make 1024. CopyToScratch has already queued the buffer's
    // transition for reading.
    util::WriteTypedBufferSrv(
        context_.device(), source.cpu, rows, util::UintFormatOfSize(shader.source_bpe_log2),
        static_cast<uint32_t>(rows->GetDesc().Width >> shader.source_bpe_log2));
    return Views{destination.gpu, source.gpu};
  }
  edram_.SetEdramBufferState(kReadState);
  // The shader's table entry decides between a raw and a typed view, which must match how the
  // shader declares its source.
  const ShaderView edram =
      shader.source_raw ? edram_.RawSrv() : edram_.TypedSrv(shader.source_bpe_log2);
  if (context_.bindless) {
    source = processor.GetSystemViewHandles(*edram.system_view);
  } else {
    util::CopyView(context_.device(), source.cpu, edram.original);
  }
  return Views{destination.gpu, source.gpu};
}

}  // namespace zub::graphics::d3d12
