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
#include "shaders/resolve_copy_full_8bpp_cs.h"
#include "shaders/resolve_copy_full_8bpp_scaled_cs.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/d3d12/texture_cache.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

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

}  // namespace

bool ResolveCopies::Initialize() {
  const auto signature = context_.MakeRootSignature({RootParameter::Constants(0, constant_count()),
                                                     RootParameter::Uav(0), RootParameter::Srv(0)});
  if (!signature) {
    ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to create the resolve copy root signature");
    return false;
  }
  for (size_t i = 0; i < passes_.size(); ++i) {
    const char* name = draw_util::kResolveCopyShaderInfo[i].debug_name;
    if (!passes_[i].Initialize(context_.device(), signature, context_.ForScale(kShaders[i]),
                               name)) {
      ZUB_ERROR(Gpu, "D3D12RenderTargetCache: Failed to create {} resolve copy pipeline", name);
      return false;
    }
  }
  return true;
}

bool ResolveCopies::Copy(const draw_util::ResolveInfo& info,
                         const draw_util::ResolveCopyDispatch& copy,
                         D3D12SharedMemory& shared_memory, D3D12TextureCache& texture_cache) {
  if (!ObtainDestination(info, shared_memory, texture_cache)) {
    ZUB_ERROR(Gpu,
              "D3D12RenderTargetCache: Failed to obtain the resolve destination memory region");
    return false;
  }
  const auto shader = static_cast<size_t>(copy.shader);
  const auto views =
      PrepareViews(draw_util::kResolveCopyShaderInfo[shader], shared_memory, texture_cache);
  if (!views) return false;

  edram_.SetEdramBufferState(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  const auto constants = std::bit_cast<Constants>(copy.constants);
  passes_[shader].Dispatch(context_.recorder(), std::span(constants).first(constant_count()),
                           {views->destination, views->source}, copy.group_count_x,
                           copy.group_count_y);

  if (is_scaled()) {
    texture_cache.MarkScaledResolveUavWritten();
  } else {
    shared_memory.MarkUavWritesCommitNeeded();
  }
  texture_cache.MarkRangeAsResolved(info.dest_range_start, info.dest_range_length);
  return true;
}

// The copy leaves gaps in its range, where the guest's bytes have to be.
bool ResolveCopies::ObtainDestination(const draw_util::ResolveInfo& info,
                                      D3D12SharedMemory& shared_memory,
                                      D3D12TextureCache& texture_cache) const {
  const uint32_t start = info.dest_range_start;
  const uint32_t length = info.dest_range_length;
  if (!is_scaled()) return shared_memory.EnsureRangeUploaded(start, length);
  return texture_cache.EnsureScaledResolveMemoryCommitted(start, length, 0) &&
         texture_cache.MakeScaledResolveRangeCurrent(info.dest_base,
                                                     start - info.dest_base + length, 0);
}

std::optional<ResolveCopies::Views> ResolveCopies::PrepareViews(
    const draw_util::ResolveCopyShaderInfo& shader, D3D12SharedMemory& shared_memory,
    D3D12TextureCache& texture_cache) const {
  D3D12CommandProcessor& processor = context_.command_processor;
  std::array<DescriptorHandles, 2> descriptors;
  auto& [destination, source] = descriptors;
  const size_t transient_count = context_.bindless ? is_scaled() : descriptors.size();
  if (!processor.AllocateTransientViewDescriptors({descriptors.data(), transient_count})) {
    return std::nullopt;
  }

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
