/*
 * Gives the guest the bytes of a resolve by copying its range into a cache slot and delivering
 * either that copy or an earlier one. At the guest's own resolution the copy comes straight from
 * shared memory. With scaled drawing, a compute shader first packs the scaled surface into an
 * intermediate buffer at the guest's size. The GPU is waited for only when there is no earlier
 * copy to rely on or a full readback is asked for.
 */
#include "readback/resolve_readback.h"

#include <array>
#include <bit>

#include "diagnostics/frame_probes.h"
#include "diagnostics/hitch_log.h"
#include "shaders/resolve_downscale_cs.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/flags.h"
#include "zub/graphics/texture_formats.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using util::RootParameter;

// The state in which the scaled resolve buffer and the downscale buffer are left after each
// readback.
constexpr D3D12_RESOURCE_STATES kWrittenState = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
constexpr uint32_t kTexelsPerGroup = 1024;
// Raw buffer views have to start at a multiple of 16 bytes.
constexpr uint32_t kRawViewAlignmentLog2 = 4;

}  // namespace

// The five constants have to match the array in CopyDownscaled. A failure here is not fatal:
// unscaled readback needs no pipeline, and CopyDownscaled checks for it.
ResolveReadback::ResolveReadback(D3D12CommandProcessor& processor, FrameProbes& probes)
    : processor_(processor), probes_(probes), cache_(processor) {
  const auto& provider = processor.provider();
  const auto signature = util::MakeRootSignature(
      provider, {RootParameter::Constants(0, 5), RootParameter::Srv(0), RootParameter::Uav(0)});
  if (!signature || !downscale_.Initialize(provider.GetDevice(), signature, resolve_downscale_cs)) {
    ZUB_WARN(Gpu, "Failed to initialize D3D12 resolve-downscale readback pipeline");
  }
}

// kFull ignores earlier copies, so it waits for its own each time. When an earlier copy is found,
// only kFast delivers it and the new one is left for a later call.
void ResolveReadback::ReadBack(Mode mode, uint32_t address, uint32_t length) {
  ReadbackCache::Entry& entry = cache_.Use(address, length);
  const ReadbackCache::Slot* earlier =
      mode == Mode::kFull ? nullptr : cache_.FindNewestFilled(entry);
  // Comes before the slot is filled again, since the earlier copy can be in that same slot.
  if (earlier && mode == Mode::kFast) Deliver(address, length, earlier->buffer);

  ReadbackCache::Slot& slot = entry.written();
  if (!EnsureBuffer(slot.buffer, length)) return;
  if (!processor_.texture_cache().draw_resolution_scale().is_scaled()) {
    processor_.shared_memory().CopyTo(slot.buffer.resource.Get(), 0, {address, length});
  } else if (!CopyDownscaled(address, length, slot.buffer.resource.Get())) {
    return;
  }
  // Set only once a copy is recorded. After a failure the slot keeps its old number, which still
  // fits the bytes in it.
  slot.submission = processor_.submission_current();
  if (!earlier && processor_.AwaitAllSubmissions()) Deliver(address, length, slot.buffer);
}

// A mapped buffer is long enough as it is, because the length is part of its entry's key. After a
// failure, the next use of the slot tries again.
bool ResolveReadback::EnsureBuffer(ReadbackBuffer& buffer, uint32_t length) const {
  if (buffer.data) return true;
  const uint64_t size = ReadbackAllocationSize(length);
  buffer = ReadbackBuffer::Create(processor_.provider(), size);
  if (!buffer.resource) {
    ZUB_ERROR(Gpu, "Failed to create a {} MB readback buffer", size >> 20);
  } else if (!buffer.data) {
    ZUB_ERROR(Gpu, "Failed to persistently map resolve readback buffer");
  }
  return buffer.data != nullptr;
}

bool ResolveReadback::EnsureDownscaleBuffer(uint32_t length) {
  const uint64_t size = ReadbackAllocationSize(length);
  if (size <= downscale_buffer_size_) return true;
  auto buffer = util::CreateGpuResource(
      processor_.provider(), util::BufferDesc(size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS),
      kWrittenState);
  if (!buffer) {
    ZUB_ERROR(Gpu, "Failed to create a {} MB resolve downscale buffer", size >> 20);
    return false;
  }
  // Commands already recorded may still use the smaller buffer, so it is kept until the GPU is
  // done with them.
  processor_.ReleaseAfterCurrentSubmission(downscale_buffer_.Get());
  downscale_buffer_ = std::move(buffer);
  downscale_buffer_size_ = size;
  return true;
}

bool ResolveReadback::CopyDownscaled(uint32_t address, uint32_t length,
                                     ID3D12Resource* destination) {
  // The format comes from the registers, so they must still describe the resolve that is being
  // read back.
  const xenos::TextureFormat format = processor_.register_file().Get<reg::CopyDestInfo>().format;
  const uint32_t texel_size = GetTextureFormatTraits(format).bits_per_texel / 8;
  // Lets through texels of 1, 2, 4 and 8 bytes. Formats with less than 8 bits a texel give 0,
  // which is refused too.
  if (!downscale_.pipeline || !std::has_single_bit(texel_size) || texel_size > 8) return false;

  // The resolve's own range begins with its surface, of which it may have written a later part.
  D3D12TextureCache& textures = processor_.texture_cache();
  std::array<DescriptorHandles, 2> views;
  if (!textures.MakeScaledResolveRangeCurrent(address, length, kRawViewAlignmentLog2) ||
      !EnsureDownscaleBuffer(length) || !processor_.AllocateTransientViewDescriptors(views)) {
    return false;
  }
  const auto& [source, packed] = views;
  const auto range = textures.GetCurrentScaledResolveRange();
  // Whole groups are written, so the size is rounded up: 10000 bytes at 4 a texel become 12288, or
  // 3 groups. This fits the buffer, whose size is a multiple of 256 KiB and so of any group's
  // bytes.
  const uint32_t packed_size = LowHalf(RoundUp(length, kTexelsPerGroup * texel_size));
  ID3D12Device* device = processor_.provider().GetDevice();
  util::WriteRawBufferSrv(device, source.cpu, range.buffer, LowHalf(range.length), range.offset);
  util::WriteRawBufferUav(device, packed.cpu, downscale_buffer_.Get(), packed_size);
  textures.SetScaledResolveBufferState(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);

  Qx4HitchScope stage("D3D12.IssueCopy.ReadbackResolveDownscale", processor_.frame_current(),
                      length);
  const ResolutionScale scale = textures.draw_resolution_scale();
  const uint32_t groups = packed_size / (kTexelsPerGroup * texel_size);
  // The texel size goes in as its power of two: 4 bytes are passed as 2.
  const uint32_t constants[] = {scale.x, scale.y, CountTrailingZeros(texel_size), groups,
                                FLAGS(readback_resolve_half_pixel_offset)};
  downscale_.Dispatch(processor_.recorder(), constants, {source.gpu, packed.gpu}, groups, 1);
  stage.End();

  ID3D12Resource* buffer = downscale_buffer_.Get();
  // Makes the copy wait for the shader's writes. It has to be flushed before the copy is recorded.
  processor_.recorder().QueueTransitionBarrier(buffer, kWrittenState,
                                               D3D12_RESOURCE_STATE_COPY_SOURCE);
  processor_.recorder().FlushQueuedBarriers();
  // Leaves out the padding of the last group.
  processor_.recorder().list().CopyBufferRegion(destination, 0, buffer, 0, length);
  // The next call takes this state for granted, both for its dispatch and for its first barrier.
  processor_.recorder().QueueTransitionBarrier(buffer, D3D12_RESOURCE_STATE_COPY_SOURCE,
                                               kWrittenState);
  textures.SetScaledResolveBufferState(kWrittenState);
  processor_.recorder().FlushQueuedBarriers();
  return true;
}

void ResolveReadback::Deliver(uint32_t address, uint32_t length, const ReadbackBuffer& buffer) {
  // The probe gets whole words only, so up to three bytes at the end are not sampled. They are
  // still delivered.
  probes_.Qx4LogResolveReadbackSamples(
      address, {reinterpret_cast<const uint32_t*>(buffer.data), length / sizeof(uint32_t)});
  processor_.shared_memory().DeliverToGuest(address, buffer.data, length);
}

}  // namespace zub::graphics::d3d12
