/*
 * Binds constants, shared memory, textures and samplers for a draw, through descriptor tables or
 * through indices into bindless heaps. UpdateBindings first notes what each stage needs and drops
 * descriptors that no longer match, then writes the missing ones, and finally records the root
 * arguments. What was written is kept in the two stages across draws, so the calls at the start of
 * a submission and of a frame are needed to forget it in time. In the bindful case a change of
 * descriptor page also forces everything to be written again.
 */
#include "draw/resource_bindings.h"

#include <utility>

#include "command_processor/root_signatures.h"
#include "draw/constant_buffers.h"
#include "draw/draw.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {

namespace util = ui::d3d12::util;

ResourceBindings::ResourceBindings(D3D12CommandProcessor& processor, DescriptorHeaps& heaps,
                                   ConstantBuffers& constants)
    : processor_(processor),
      texture_cache_(processor.texture_cache()),
      heaps_(heaps),
      constants_(constants) {}

// Sampler descriptors are kept here; only the texture side has to be written again.
void ResourceBindings::OnSubmissionBegin() {
  for (Stage& stage : stages_) stage.ForgetTextures();
}

void ResourceBindings::OnFrameBegin() {
  ForgetDescriptors();
  // With no generation held, the next reservation counts as a new page, so the shared memory
  // tables are written again too.
  view_generation_ = sampler_generation_ = DescriptorPages::kNoGeneration;
}

void ResourceBindings::ForgetDescriptors() {
  for (Stage& stage : stages_) {
    stage.ForgetTextures();
    stage.ForgetSamplers();
  }
}

// The constants are updated before anything else, since recording reads their addresses. Recording
// comes last, when every descriptor exists. On false the root signature is already bound but the
// other arguments are not, so the draw must not be issued.
bool ResourceBindings::UpdateBindings(const Draw& draw, ID3D12RootSignature* root_signature) {
  processor_.recorder().BindGuestRootSignature(root_signature);
  if (!constants_.Update(draw)) return false;
  SetShader(stages_[0], draw.vertex_shader);
  SetShader(stages_[1], draw.pixel_shader);

  if (processor_.bindless()) {
    if (!WriteBindless()) return false;
    RecordBindless(draw);
  } else {
    if (!WriteBindfulViews() || !WriteBindfulSamplers()) return false;
    RecordBindful(draw);
  }
  return true;
}

void ResourceBindings::SetShader(Stage& stage, const D3D12Shader* shader) {
  // Cleared first so that a stage without a shader counts no descriptors and is skipped by the
  // loops that write them.
  stage.textures = {};
  stage.samplers = {};
  if (!shader) return;
  stage.textures = shader->host_texture_bindings();
  stage.samplers = shader->host_sampler_bindings();
  // A shader without textures and samplers leaves the descriptors that were written, for a later
  // one.
  if (stage.textures.empty() && stage.samplers.empty()) return;

  // The layout is compared first: the stored keys belong to the bindings of one layout and can
  // only be matched against the same list. When either differs, the keys are stored anew and the
  // old table is dropped.
  if (stage.texture_layout_uid != shader->texture_binding_layout_uid() ||
      !texture_cache_.TextureSrvKeysMatch(stage.textures, stage.texture_keys.data())) {
    stage.texture_layout_uid = shader->texture_binding_layout_uid();
    texture_cache_.StoreTextureSrvKeys(stage.textures, stage.texture_keys.data());
    stage.ForgetTextures();
  }

  if (stage.sampler_layout_uid != shader->sampler_binding_layout_uid()) {
    stage.sampler_layout_uid = shader->sampler_binding_layout_uid();
    stage.ForgetSamplers();
  }
  for (size_t i = 0; i < stage.samplers.size(); ++i) {
    const auto key = texture_cache_.ComputeSamplerKey(stage.samplers[i]);
    // The exchange stores the new key even when it differs, and the loop does not stop at the
    // first change, because the writers later read all of these keys.
    if (std::exchange(stage.sampler_keys[i], key) != key) stage.ForgetSamplers();
  }
}

// Asks for two counts: what is missing if the current page goes on, and what a new page would
// need. Without ROV, with 3 vertex textures still valid and 5 new pixel textures, changed is 5 and
// all is 4 + 3 + 5 = 12.
bool ResourceBindings::WriteBindfulViews() {
  // A new page begins with the two tables of the shared memory.
  uint32_t changed = 0, all = processor_.edram_is_rov() ? 6 : 4;
  for (const Stage& stage : stages_) {
    all += stage.textures.size();
    if (!stage.texture_table.ptr) changed += stage.textures.size();
  }
  auto reservation = heaps_.RequestViewBindfulDescriptors(view_generation_, changed, all);
  if (!reservation) {
    ZUB_ERROR(Gpu, "Failed to allocate view descriptors");
    return false;
  }
  DescriptorRun& descriptors = reservation->descriptors;
  // A different generation means the descriptors written before are not on this page. The shared
  // memory tables go first, and forgetting the textures makes the loop below write both stages,
  // which is what the larger count was for.
  if (std::exchange(view_generation_, reservation->generation) != reservation->generation) {
    shared_memory_tables_ = {WriteSharedMemoryTable(descriptors, false),
                             WriteSharedMemoryTable(descriptors, true)};
    for (Stage& stage : stages_) stage.ForgetTextures();
  }

  for (Stage& stage : stages_) {
    if (stage.textures.empty() || stage.texture_table.ptr) continue;
    // The start is noted before the loop takes descriptors, as the table has to begin at the
    // stage's first texture.
    stage.texture_table = descriptors.first.gpu;
    for (const auto& binding : stage.textures) {
      texture_cache_.WriteTextureSrvDescriptor(binding, descriptors.Take().cpu);
    }
  }
  return true;
}

// A buffer cannot be bound for reading and for writing at once: one of its views is null.
D3D12_GPU_DESCRIPTOR_HANDLE ResourceBindings::WriteSharedMemoryTable(DescriptorRun& descriptors,
                                                                     bool is_writable) {
  ID3D12Device* device = processor_.provider().GetDevice();
  // The order in which descriptors are taken is the layout of the table: SRV, UAV, then the EDRAM
  // view on the ROV path. The handle of the SRV is therefore the start of the table, and is what
  // gets returned.
  const DescriptorHandles srv = descriptors.Take(), uav = descriptors.Take();
  if (is_writable) {
    util::WriteRawBufferSrv(device, srv.cpu, nullptr, 0);
    processor_.shared_memory().CopyRawUavDescriptor(uav.cpu);
  } else {
    processor_.shared_memory().CopyRawSrvDescriptor(srv.cpu);
    util::WriteRawBufferUav(device, uav.cpu, nullptr, 0);
  }
  if (processor_.edram_is_rov()) {
    processor_.render_target_cache().CopyEdramTypedUavTo(descriptors.Take().cpu, 2);
  }
  return srv.gpu;
}

// Works like the views, with a generation of its own, but no shared tables are put at the start of
// a page.
bool ResourceBindings::WriteBindfulSamplers() {
  uint32_t changed = 0, all = 0;
  for (const Stage& stage : stages_) {
    all += stage.samplers.size();
    if (!stage.sampler_table.ptr) changed += stage.samplers.size();
  }
  // Nothing is reserved when neither stage has samplers, so the generation and the tables stay as
  // they are for a later draw.
  if (all == 0) return true;
  auto reservation = heaps_.RequestSamplerBindfulDescriptors(sampler_generation_, changed, all);
  if (!reservation) {
    ZUB_ERROR(Gpu, "Failed to allocate sampler descriptors");
    return false;
  }
  if (std::exchange(sampler_generation_, reservation->generation) != reservation->generation) {
    for (Stage& stage : stages_) stage.ForgetSamplers();
  }

  for (Stage& stage : stages_) {
    if (stage.samplers.empty() || stage.sampler_table.ptr) continue;
    stage.sampler_table = reservation->descriptors.first.gpu;
    // Only the first keys belong to the current shader; the rest of the array may hold those of an
    // earlier one.
    for (const auto key : std::span(stage.sampler_keys).first(stage.samplers.size())) {
      texture_cache_.WriteSamplerDescriptor(key, reservation->descriptors.Take().cpu);
    }
  }
  return true;
}

void ResourceBindings::RecordBindful(const Draw& draw) {
  CommandRecorder& recorder = processor_.recorder();
  const ConstantBuffers::Addresses& buffers = constants_.addresses();
  recorder.BindRootConstantBuffer(BindfulRoot::kFetchConstants, buffers.fetch);
  recorder.BindRootConstantBuffer(BindfulRoot::kVertexFloatConstants, buffers.floats[0]);
  recorder.BindRootConstantBuffer(BindfulRoot::kPixelFloatConstants, buffers.floats[1]);
  recorder.BindRootConstantBuffer(BindfulRoot::kSystemConstants, buffers.system);
  recorder.BindRootConstantBuffer(BindfulRoot::kBoolLoopConstants, buffers.bool_loop);
  // The flag serves as the index: 0 is the table for reading, 1 the one with the writable view.
  recorder.BindRootTable(BindfulRoot::kSharedMemoryAndEdram,
                         shared_memory_tables_[draw.uses_memexport]);

  const auto bind = [&](uint32_t parameter, D3D12_GPU_DESCRIPTOR_HANDLE table) {
    // The parameters depend on the shaders. A table that the pair does not have is marked kNone
    // and must not be bound.
    if (parameter != RootExtraParameterIndices::kNone) recorder.BindRootTable(parameter, table);
  };
  const auto& [vertex, pixel] = stages_;
  const auto parameters = GetRootExtraParameterIndices(*draw.vertex_shader, draw.pixel_shader);
  bind(parameters.pixel_textures, pixel.texture_table);
  bind(parameters.pixel_samplers, pixel.sampler_table);
  bind(parameters.vertex_textures, vertex.texture_table);
  bind(parameters.vertex_samplers, vertex.sampler_table);
}

// Samplers come before the indices, because WriteDescriptorIndices copies the places found for
// them.
bool ResourceBindings::WriteBindless() {
  if (!FindBindlessSamplers()) {
    // Only a full heap makes this fail. An empty one holds far more samplers than two stages can
    // have.
    if (!heaps_.bindless_samplers().Replace(processor_.timeline())) return false;
    // The new heap has to be bound in place of the old one, and all indices into the old one are
    // dropped. The second search still uses the sampler keys from SetShader, so forgetting
    // descriptors must leave those alone.
    heaps_.BindBindlessHeaps();
    ForgetDescriptors();
    if (!FindBindlessSamplers()) return false;
  }
  return WriteDescriptorIndices(stages_[0]) && WriteDescriptorIndices(stages_[1]);
}

// False when the heap is full.
bool ResourceBindings::FindBindlessSamplers() {
  for (Stage& stage : stages_) {
    if (stage.samplers.empty() || stage.has_sampler_indices) continue;
    for (size_t i = 0; i < stage.samplers.size(); ++i) {
      const auto key = stage.sampler_keys[i];
      const auto index = heaps_.bindless_samplers().FindOrAdd(
          key, [&](auto handle) { texture_cache_.WriteSamplerDescriptor(key, handle); });
      if (!index) return false;
      stage.sampler_indices[i] = *index;
    }
    // Set only when every sampler has its place. If the heap fills up halfway, the next search
    // starts over at the stage's first sampler.
    stage.has_sampler_indices = true;
  }
  return true;
}

// Fills one buffer per stage with texture and sampler indices together. With 3 textures and 2
// samplers it has 5 entries, or 20 bytes, and each binding's bindless_descriptor_index has to be
// below 5.
bool ResourceBindings::WriteDescriptorIndices(Stage& stage) {
  const size_t count = stage.textures.size() + stage.samplers.size();
  // An address that is still set means the buffer written earlier is valid, so draws with
  // unchanged bindings share it.
  if (count == 0 || stage.descriptor_indices) return true;
  const ui::d3d12::UploadSpace space = constants_.Acquire(count * sizeof(uint32_t));
  if (!space) return false;

  auto* const indices = reinterpret_cast<uint32_t*>(space.data);
  for (const auto& binding : stage.textures) {
    // Texture indices count from kFirstTexture, while the sampler indices below are stored as the
    // heap gave them.
    indices[binding.bindless_descriptor_index] =
        texture_cache_.GetBindingBindlessSrvIndex(binding) -
        static_cast<uint32_t>(SystemView::kFirstTexture);
  }
  for (size_t i = 0; i < stage.samplers.size(); ++i) {
    indices[stage.samplers[i].bindless_descriptor_index] = stage.sampler_indices[i];
  }
  // Stored last, so after a failed allocation the stage still counts as unwritten.
  stage.descriptor_indices = space.gpu_address;
  return true;
}

void ResourceBindings::RecordBindless(const Draw& draw) {
  CommandRecorder& recorder = processor_.recorder();
  const ConstantBuffers::Addresses& buffers = constants_.addresses();
  const auto& [vertex, pixel] = stages_;
  recorder.BindRootConstantBuffer(BindlessRoot::kFetchConstants, buffers.fetch);
  recorder.BindRootConstantBuffer(BindlessRoot::kVertexFloatConstants, buffers.floats[0]);
  recorder.BindRootConstantBuffer(BindlessRoot::kPixelFloatConstants, buffers.floats[1]);
  // A stage without bindings reads no indices, but some buffer has to be bound.
  const auto indices_of = [&](const Stage& stage) {
    // The address may also be that of an earlier shader's buffer, since SetShader keeps it when
    // the new shader has no bindings.
    return stage.descriptor_indices ? stage.descriptor_indices : buffers.bool_loop;
  };
  recorder.BindRootConstantBuffer(BindlessRoot::kPixelDescriptorIndices, indices_of(pixel));
  recorder.BindRootConstantBuffer(BindlessRoot::kVertexDescriptorIndices, indices_of(vertex));
  recorder.BindRootConstantBuffer(BindlessRoot::kSystemConstants, buffers.system);
  recorder.BindRootConstantBuffer(BindlessRoot::kBoolLoopConstants, buffers.bool_loop);

  const BindlessViewHeap& views = heaps_.bindless_views();
  // A draw that exports writes to the shared memory, so its read view is replaced by a null one,
  // as in the bindful tables.
  const SystemView shared_memory =
      draw.uses_memexport ? SystemView::kNullRawSrv : SystemView::kSharedMemoryRawSrv;
  recorder.BindRootTable(BindlessRoot::kSharedMemory,
                         views[static_cast<uint32_t>(shared_memory)].gpu);
  recorder.BindRootTable(BindlessRoot::kSamplerHeap, heaps_.bindless_samplers().gpu_start());
  recorder.BindRootTable(BindlessRoot::kViewHeap, views[0].gpu);
}

}  // namespace zub::graphics::d3d12
