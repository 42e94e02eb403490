/*
 * Brings guest texture data into host textures on the GPU. Initialize must succeed first, as it
 * creates the root signature and the pipelines. Load then plans the scratch buffer, has Convert
 * run a compute shader over each stored picture, and has CopyToTexture cut the levels out of these
 * pictures. Source data comes from the shared memory or, for scaled textures, from the scaled
 * memory, which is bound anew for each part. The scratch buffer goes from unordered access to copy
 * source along the way.
 */
#include "loader.h"

#include <cstddef>
#include <optional>
#include <span>

#include "scaled_resolve_memory.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using Part = TextureCache::Part;
using util::RootParameter;

// Positions in the root signature's parameter list, so the order must match the one in Initialize.
enum Parameter : uint32_t { kConstants, kSource, kDestination };

constexpr uint32_t kConstantCount = sizeof(LoadConstants) / sizeof(uint32_t);
// 2^31 bytes are 2^27 elements of 16 bytes, the most that D3D12 allows in a typed buffer view. The
// limit also lets sizes and offsets in the scratch buffer fit 32 bits.
constexpr uint64_t kLargestScratch = uint64_t{1} << 31;  // that one view reaches

}  // namespace

bool TextureLoader::Initialize() {
  root_signature_ = util::MakeRootSignature(
      command_processor_.provider(),
      {RootParameter::Constants(0, kConstantCount), RootParameter::Srv(0), RootParameter::Uav(0)});
  if (!root_signature_) {
    ZUB_ERROR(Gpu, "D3D12TextureCache: Failed to create the texture loading root signature");
    return false;
  }
  const auto make = [this](std::span<const uint32_t> code, LoadShaderIndex index,
                           const char* kind) {
    auto pipeline =
        util::MakeComputePipelineState(command_processor_.provider().GetDevice(), code.data(),
                                       code.size_bytes(), root_signature_.Get());
    if (!pipeline) {
      ZUB_ERROR(Gpu,
                "D3D12TextureCache: Failed to create the {}texture loading pipeline for shader {}",
                kind, static_cast<uint32_t>(index));
    }
    return pipeline;
  };
  for (const LoadShaderInfo& info : AllLoadShaders()) {
    // Slots are found by the shader's number, not by its place in the table. Numbers without an
    // entry, such as kNone, get neither info nor pipeline, so Load must not be called for a
    // texture with such a shader.
    Shader& shader = shaders_[static_cast<size_t>(info.index)];
    shader.info = &info;
    shader.pipeline = make(info.code, info.index, "");
    if (!shader.pipeline) return false;
    // Scaled pipelines are needed just when there is scaled memory to read from.
    if (!scaled_memory_ || info.scaled_code.empty()) continue;
    shader.scaled_pipeline = make(info.scaled_code, info.index, "resolution-scaled ");
    if (!shader.scaled_pipeline) return false;
  }
  return true;
}

bool TextureLoader::Load(D3D12Texture& texture, TextureCache::Parts parts, ResolutionScale scale) {
  const LoadShaderInfo& shader = *ShaderAt(texture.format().load_shader).info;
  const LoadPlan plan(texture, parts, shader, scale);
  if (plan.size() > kLargestScratch) return false;
  ID3D12Resource* scratch = command_processor_.RequestScratchGPUBuffer(
      static_cast<uint32_t>(plan.size()), D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  if (!scratch) return false;

  const Job job{texture, scale, shader, plan, scratch};
  if (!Convert(job, parts)) {
    // Convert has not changed the scratch buffer's state, so it goes back as it came. After
    // CopyToTexture it is a copy source, and has to be returned as that.
    command_processor_.ReturnScratchGPUBuffer(scratch, D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
    return false;
  }
  CopyToTexture(job);
  command_processor_.ReturnScratchGPUBuffer(scratch, D3D12_RESOURCE_STATE_COPY_SOURCE);
  return true;
}

bool TextureLoader::Convert(const Job& job, TextureCache::Parts parts) {
  // The destination, then the sources: all of the shared memory, or each part of scaled memory.
  const bool is_scaled = job.texture.key().scaled_resolve;
  // Scaled loads need a view for each part, so one or two. Otherwise one view of the shared memory
  // will do, and with bindless that view exists already, which leaves none to allocate.
  const uint32_t source_count =
      is_scaled ? parts.Has(Part::kBase) + parts.Has(Part::kMips) : !is_bindless_;
  std::array<DescriptorHandles, 3> descriptors{};
  if (!command_processor_.AllocateTransientViewDescriptors(
          std::span(descriptors).first(1 + source_count))) {
    return false;
  }

  const Shader& shader = ShaderAt(job.shader.index);
  DeferredCommandList& list = command_processor_.recorder().list();
  command_processor_.recorder().BindInternalPipeline(
      (is_scaled ? shader.scaled_pipeline : shader.pipeline).Get());
  list.SetComputeRootSignature(root_signature_.Get());
  constexpr uint32_t kElementLog2 = LoadShaderInfo::kDestinationElementLog2;
  // One view spans the whole buffer, and the constants say where in it a picture starts. The shift
  // loses nothing, as the plan's size is a multiple of the placement alignment.
  util::WriteTypedBufferUav(command_processor_.provider().GetDevice(), descriptors[0].cpu,
                            job.scratch, util::UintFormatOfSize(kElementLog2),
                            static_cast<uint32_t>(job.plan.size() >> kElementLog2));
  list.SetComputeRootDescriptorTable(kDestination, descriptors[0].gpu);

  const DescriptorHandles* source = &descriptors[1];
  if (!is_scaled) BindSharedMemory(job, *source);
  std::optional<Part> bound_part;
  for (const LoadPlan::StoredLevel& stored : job.plan.stored_levels()) {
    // The plan lists the base before the mips, so a part is bound once, however many pictures it
    // has, and the source descriptors suffice. If binding the mips fails, the base may already be
    // dispatched, but that wrote to the scratch buffer and not to the texture.
    if (is_scaled && bound_part != stored.part) {
      if (!BindScaledMemory(job, stored.part, *source++)) return false;
      bound_part = stored.part;
    }
    Dispatch(job, stored);
  }
  return true;
}

void TextureLoader::BindSharedMemory(const Job& job, const DescriptorHandles& descriptor) {
  const uint32_t element_log2 = job.shader.source_element_log2();
  shared_memory_.TransitionBuffer(D3D12SharedMemory::kReadState);
  if (!is_bindless_) shared_memory_.CopyTypedSrvDescriptor(descriptor.cpu, element_log2);
  command_processor_.recorder().list().SetComputeRootDescriptorTable(
      kSource, is_bindless_ ? command_processor_.GetSharedMemoryTypedSrvHandles(element_log2).gpu
                            : descriptor.gpu);
}

bool TextureLoader::BindScaledMemory(const Job& job, Part part,
                                     const DescriptorHandles& descriptor) {
  const uint32_t element_log2 = job.shader.source_element_log2();
  const auto [start, length] = job.texture.RangeOf(part);
  // The two calls that follow take no range, so the part has to be made current before them.
  if (!scaled_memory_->MakeCurrent(start, length, element_log2)) return false;
  scaled_memory_->SetBufferState(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  scaled_memory_->CreateSrv(descriptor.cpu, element_log2);
  command_processor_.recorder().list().SetComputeRootDescriptorTable(kSource, descriptor.gpu);
  return true;
}

void TextureLoader::Dispatch(const Job& job, const LoadPlan::StoredLevel& stored) {
  const TextureKey& key = job.texture.key();
  const texture_layout::GuestLevelLayout& guest = *stored.guest;
  const D3D12_SUBRESOURCE_FOOTPRINT& footprint = stored.footprint.Footprint;
  // A view of scaled memory begins with the part, a view of the shared memory at address 0.
  const uint32_t part_start = key.scaled_resolve ? 0 : job.texture.RangeOf(stored.part).start;
  // Scaled memory holds scale.area() times the data, so offsets inside a part grow by that: at
  // 2x2, 4096 becomes 16384. The pitch and rows per slice stay those of the unscaled guest, while
  // size_blocks comes from the scaled footprint. With 4-byte blocks, a row pitch of 256 bytes is
  // passed as 64 when tiled.
  LoadConstants constants{
      .is_tiled = key.tiled,
      .is_3d = key.is_3d(),
      .endian = key.endian,
      .scale_x = job.scale.x,
      .scale_y = job.scale.y,
      .guest_offset = part_start + stored.guest_offset * job.scale.area(),
      .guest_pitch = guest.row_pitch >> (key.tiled ? job.shader.guest_block_size_log2 : 0),
      .guest_rows_per_slice = guest.rows_per_slice,
      .size_blocks = {stored.columns, stored.rows, footprint.Depth},
      .host_offset = static_cast<uint32_t>(stored.footprint.Offset),
      .host_pitch = footprint.RowPitch,
      .height_texels = footprint.Height,
  };
  // With 32-bit texels a thread takes 8 blocks and a group 64 of a row, so 100 columns need 2
  // groups. In depth there is one group per slice.
  const uint32_t groups_x = DivideRoundingUp(
      stored.columns, LoadShaderInfo::kGroupWidth * job.shader.blocks_per_thread());
  const uint32_t groups_y = DivideRoundingUp(stored.rows, LoadShaderInfo::kGroupHeight);

  DeferredCommandList& list = command_processor_.recorder().list();
  // Sends the one changed constant again and leaves the rest in place. The place is in bytes, the
  // root constant's index in words: host_offset at byte 28 is constant 7.
  const auto advance = [&](uint32_t& constant, size_t place, uint64_t by) {
    constant += static_cast<uint32_t>(by);
    list.SetComputeRoot32BitConstants(kConstants, 1, &constant, place / sizeof(uint32_t));
  };
  list.SetComputeRoot32BitConstants(kConstants, kConstantCount, &constants, 0);
  // The transitions of source and scratch buffer have to be in the list before the first dispatch
  // reads or writes them. Between layers no barrier is recorded, as each layer has its own range
  // of the scratch buffer.
  command_processor_.recorder().FlushQueuedBarriers();
  for (uint32_t layer = 0; layer < job.texture.guest_layout().layer_count; ++layer) {
    if (layer > 0) {
      advance(constants.guest_offset, offsetof(LoadConstants, guest_offset),
              uint64_t{guest.layer_stride} * job.scale.area());
      advance(constants.host_offset, offsetof(LoadConstants, host_offset), stored.layer_size);
    }
    list.Dispatch(groups_x, groups_y, footprint.Depth);
  }
}

void TextureLoader::CopyToTexture(const Job& job) {
  job.texture.UseAs(D3D12_RESOURCE_STATE_COPY_DEST, command_processor_.recorder());
  // Besides changing the state, this makes the copies wait for the shaders' writes.
  command_processor_.recorder().QueueTransitionBarrier(
      job.scratch, D3D12_RESOURCE_STATE_UNORDERED_ACCESS, D3D12_RESOURCE_STATE_COPY_SOURCE);
  command_processor_.recorder().FlushQueuedBarriers();
  // Counts the levels of the texture and not those of the plan, since subresources are numbered by
  // the former: with 7 levels, level 3 of layer 2 is 3 + 2 * 7 = 17, even if just the mips are
  // loaded.
  const uint32_t level_count = job.texture.key().mip_max_level + 1;
  for (const LoadPlan::Level& level : job.plan.levels()) {
    const LoadPlan::StoredLevel& stored = job.plan.stored_levels()[level.stored];
    // A copy, whose offset moves on by a layer at a time while the plan stays as it is for the
    // other levels of the same picture.
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT footprint = stored.footprint;
    for (uint32_t layer = 0; layer < job.texture.guest_layout().layer_count; ++layer) {
      command_processor_.recorder().list().CopyTextureRegion(
          util::SubresourceLocation(job.texture.resource(), level.number + layer * level_count), 0,
          0, 0, util::FootprintLocation(job.scratch, footprint), &level.box);
      footprint.Offset += stored.layer_size;
    }
  }
}

}  // namespace zub::graphics::d3d12
