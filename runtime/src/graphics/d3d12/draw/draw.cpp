// A guest's draw, from its registers to Direct3D's commands.

#include "draw/draw.h"

#include "command_processor/root_signatures.h"
#include "diagnostics/frame_probes.h"
#include "diagnostics/hitch_log.h"
#include "draw/constant_buffers.h"
#include "draw/memory_residency.h"
#include "draw/precompiled_bindings.h"
#include "draw/resource_bindings.h"
#include "draw/system_constants.h"
#include "draw/title_workarounds.h"
#include "draw/viewport_cache.h"
#include "pipeline_cache/pipeline_cache.h"
#include "readback/memexport_readback.h"
#include "readback/occlusion_queries.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/d3d12/primitive_processor.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/flags.h"

namespace zub::graphics::d3d12 {
namespace {

using xenos::PrimitiveType;
using IndexBufferSource = PrimitiveProcessor::IndexBufferSource;

// Direct3D 12 has no rectangle or quad lists. A rectangle goes in as the three vertices of a
// triangle, and a quad as a line with adjacency, the list type that takes four vertices at a time.
// `ApplyTopology` turns an undefined result into a dropped draw.
D3D12_PRIMITIVE_TOPOLOGY PlainTopology(PrimitiveType type) {
  switch (type) {
    case PrimitiveType::kPointList:
      return D3D_PRIMITIVE_TOPOLOGY_POINTLIST;
    case PrimitiveType::kLineList:
      return D3D_PRIMITIVE_TOPOLOGY_LINELIST;
    case PrimitiveType::kLineStrip:
      return D3D_PRIMITIVE_TOPOLOGY_LINESTRIP;
    case PrimitiveType::kTriangleList:
    case PrimitiveType::kRectangleList:
      return D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
    case PrimitiveType::kTriangleStrip:
      return D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP;
    case PrimitiveType::kQuadList:
      return D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ;
    default:
      return D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  }
}

// A patch is one index, or in adaptive mode a factor for each edge.
D3D12_PRIMITIVE_TOPOLOGY TessellatedTopology(PrimitiveType type, xenos::TessellationMode mode) {
  constexpr auto kOne = D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST;
  constexpr auto kThree = D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST;
  constexpr auto kFour = D3D_PRIMITIVE_TOPOLOGY_4_CONTROL_POINT_PATCHLIST;
  const bool is_adaptive = mode == xenos::TessellationMode::kAdaptive;
  // Lists have a control point for each corner in every mode; only the patch types depend on
  // `mode`. A quad patch takes four in adaptive mode and one otherwise.
  switch (type) {
    case PrimitiveType::kTriangleList:
      return kThree;
    case PrimitiveType::kQuadList:
      return kFour;
    case PrimitiveType::kTrianglePatch:
      return is_adaptive ? kThree : kOne;
    case PrimitiveType::kQuadPatch:
      return is_adaptive ? kFour : kOne;
    default:
      return D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  }
}

}  // namespace

// Sorts out copies, draws without effect and draws that cannot go on before a submission is
// opened, then leaves the rest to `RecordDraw`. The result is false only for failures: a draw that
// is skipped on purpose counts as done.
bool D3D12CommandProcessor::IssueDraw(PrimitiveType primitive_type, uint32_t index_count,
                                      const IndexBufferInfo* /*index_buffer*/,
                                      bool /*major_mode_explicit*/) {
  // The draw is counted before any check, so copies, skipped draws and dropped draws have an index
  // for the logs too.
  Draw draw = {.frame = frame_current(),
               .index = probes_->CountDrawCall(),
               .packet_primitive_type = primitive_type,
               .packet_index_count = index_count,
               .edram_mode = register_file_.Get<reg::ModeControl>().edram_mode};
  const Qx4HitchScope whole("D3D12.IssueDraw", draw.frame, draw.index);

  // In this mode the packet asks for a resolve, so it needs no shaders and leaves before they are
  // chosen.
  if (draw.edram_mode == xenos::EdramMode::kCopy) {
    probes_->CountCopyPacket();
    if (present_suppressed() && workarounds_->SuppressesResolve()) return true;
    // `DropDraw` returns false, so a failed copy is both reported and passed on as a failure.
    return IssueCopy() || DropDraw(draw, "IssueCopy failed");
  }
  workarounds_->LogFetchSequence(draw);

  // `ChooseShaders` dereferences the vertex shader without a check of its own.
  if (!active_vertex_shader()) return DropDraw(draw, "missing vertex shader");
  ChooseShaders(draw);
  // A shader that exports to memory has an effect even when no pixel is drawn, so such a draw has
  // to go on. The same holds for the test below.
  if (!draw.can_rasterize && !draw.uses_memexport) {
    return SkipDraw(draw, "rasterization disabled and no vertex memexport");
  }
  if (skips_raster() && !draw.uses_memexport) {
    workarounds_->CountSkippedDraw();
    return true;
  }
  // Room for queries and exports is made before `BeginSubmission`, while nothing of this draw has
  // been recorded.
  occlusion_queries_->MakeRoom();
  memexport_readback_->SettleBesideGuestWrites();
  if (draw.uses_memexport) MakeRoomForExports(draw);
  if (!BeginSubmission(true)) return DropDraw(draw, "BeginSubmission failed");
  return RecordDraw(draw);
}

// Tells the readback which ranges this draw may write. While presenting is suppressed they are
// read back whatever the flags say, and never in the fast way.
void D3D12CommandProcessor::MakeRoomForExports(const Draw& draw) {
  const auto ranges = residency_->FindMemexportRanges(draw);
  // The title's own renderer reads its textures from guest memory.
  const bool is_drawn_from = present_suppressed();
  const bool is_read_back =
      is_drawn_from || ShouldReadbackMemexport(FLAGS(d3d12_readback_memexport));
  // Without a readback the call is still made, with no ranges.
  memexport_readback_->MakeRoom(is_read_back ? ranges : MemexportReadback::Ranges(),
                                FLAGS(readback_memexport_fast) && !is_drawn_from);
}

bool D3D12CommandProcessor::skips_raster() const {
  return present_suppressed() && FLAGS(qx4_skip_reference_raster);
}

// Reports the draw and returns false, so that a caller can return the result directly as its
// failure.
bool D3D12CommandProcessor::DropDraw(const Draw& draw, const char* reason) {
  probes_->ReportDroppedDraw(draw, reason);
  return false;
}

// The counterpart for draws that are left out without an error: it returns true, so the caller
// goes on as if the draw had been made.
bool D3D12CommandProcessor::SkipDraw(const Draw& draw, const char* reason) {
  probes_->ReportSkippedDraw(draw, reason);
  return true;
}

// Fills in the shaders and what follows from them. Analysis comes first, because the export masks
// and the later choices rely on it. `pixel_shader` is set only if pixels can be drawn, the mode is
// colour with depth, and the shader is required; the rest of the draw takes null to mean that
// there is none.
void D3D12CommandProcessor::ChooseShaders(Draw& draw) {
  draw.vertex_shader = static_cast<D3D12Shader*>(active_vertex_shader());
  pipeline_cache_->AnalyzeShader(*draw.vertex_shader);
  draw.polygonal = draw_util::IsPrimitivePolygonal(register_file_);
  draw.can_rasterize = draw_util::CanRasterize(register_file_, draw.polygonal);
  draw.uses_memexport = draw.vertex_shader->memexport_eM_written();

  auto* pixel_shader = static_cast<D3D12Shader*>(active_pixel_shader());
  // Leaving here also keeps the pixel shader's exports out of `uses_memexport`: without pixels it
  // never runs.
  if (!pixel_shader || !draw.can_rasterize || draw.edram_mode != xenos::EdramMode::kColorDepth) {
    return;
  }
  pipeline_cache_->AnalyzeShader(*pixel_shader);
  if (!draw_util::PixelShaderRequired(*pixel_shader, register_file_, true)) return;
  draw.pixel_shader = pixel_shader;
  draw.uses_memexport |= pixel_shader->memexport_eM_written() != 0;
}

// Each step relies on the ones before it: the pipeline is configured from the processed primitives
// and the render targets, and the bindings need the pipeline's root signature. A failure at any
// step drops the draw before its draw command is recorded.
bool D3D12CommandProcessor::RecordDraw(Draw& draw) {
  if (!ProcessPrimitives(draw)) return DropDraw(draw, "PrimitiveProcessor::Process failed");
  // Processing can leave nothing to draw, which is no failure.
  if (draw.primitives.host_draw_vertex_count == 0) {
    return SkipDraw(draw, "host draw vertex count is zero");
  }

  // Has to precede the pipeline, since it settles the depth control, the colour mask and the
  // target formats in `draw`.
  if (!UpdateRenderTargets(draw)) return DropDraw(draw, "render target cache update failed");

  const PipelineCache::Translations translations = pipeline_cache_->FindTranslations(draw);
  const PipelineCache::Pipeline* pipeline = pipeline_cache_->ConfigurePipeline(draw, translations);
  if (!pipeline) return DropDraw(draw, "pipeline configuration failed");
  // With asynchronous compilation a missing state means that it is not ready yet, and the draw is
  // skipped rather than waited for. Without it a null state does not stop the draw, and
  // `BindState` is given the atomic itself, not its value at this moment.
  if (!pipeline->root_signature || (!pipeline->state && FLAGS(async_shader_compilation))) {
    lacks_draws_ = true;
    return SkipDraw(draw, "async pipeline compilation pending");
  }
  if (debug_markers_ && pipeline->description.is_precompiled) MarkPrecompiledDraw(draw);

  if (!BindState(draw, pipeline->state, pipeline->root_signature)) {
    return DropDraw(draw, "UpdateBindings failed");
  }

  // The residency calls, like the two steps after them, return null on success and otherwise the
  // reason for the log.
  if (const char* failure = residency_->RequestVertexBuffers(draw)) return DropDraw(draw, failure);
  if (draw.uses_memexport) {
    if (const char* failure = residency_->RequestMemexportRanges(draw)) {
      return DropDraw(draw, failure);
    }
  }
  if (const char* failure = ApplyTopology(draw)) return DropDraw(draw, failure);
  if (const char* failure = RecordDrawCommand(draw)) return DropDraw(draw, failure);
  // The ranges count as written only once the draw is recorded. `EndDraw` matches the `BeginDraw`
  // in `RecordDrawCommand`; that method can fail only before its `BeginDraw`, so the two stay
  // paired.
  if (draw.uses_memexport) {
    residency_->MarkMemexportRangesWritten();
    const Qx4HitchScope stage("D3D12.IssueDraw.MemexportReadback", draw.frame, draw.index);
    memexport_readback_->EndDraw();
  }
  return true;
}

bool D3D12CommandProcessor::ProcessPrimitives(Draw& draw) {
  const Qx4HitchScope stage("D3D12.IssueDraw.PrimitiveProcess", draw.frame, draw.index);
  return primitive_processor_->Process(draw.primitives);
}

bool D3D12CommandProcessor::UpdateRenderTargets(Draw& draw) {
  const Qx4HitchScope stage("D3D12.IssueDraw.RenderTargetUpdate", draw.frame, draw.index);
  draw.depth_control = draw_util::GetEffectiveDepthControl(register_file_);
  if (draw.pixel_shader) {
    draw.color_mask =
        draw_util::GetEffectiveColorMask(register_file_, draw.pixel_shader->writes_color_targets());
  }
  // The workaround may change the draw, so it has to run before the cache, the pipeline and the
  // viewport use its depth control.
  workarounds_->DisableSceneCompositeDepth(draw);
  if (!render_target_cache_->Update(draw.can_rasterize, draw.depth_control, draw.color_mask,
                                    *draw.vertex_shader, draw.pixel_shader)) {
    return false;
  }
  // On the ROV path, shaders write the EDRAM buffer themselves and no host render targets are
  // bound.
  if (!edram_is_rov_) {
    draw.render_targets.mask =
        render_target_cache_->GetBoundHostRenderTargets(&draw.render_targets.formats);
  }
  return true;
}

void D3D12CommandProcessor::MarkPrecompiledDraw(const Draw& draw) {
  const reg::DepthControl depth = draw.depth_control;
  // A draw with a pixel shader is named by its depth test alone: with the test off it is marked as
  // 2D.
  const char* name = !draw.pixel_shader ? "DEPTHPREPASS" : depth.depth_test_enable ? "3D" : "2D";
  InsertDebugMarker(fmt::format("QX4-{} VS={:016X} PS={:016X} ztest={} zwrite={}", name,
                                draw.vertex_shader_hash(), draw.pixel_shader_hash(),
                                depth.depth_test_enable, depth.depth_write_enable));
}

// Makes textures, pipeline, viewport, constants and bindings ready, in that order. The viewport
// has to be known before the system constants are computed, and those before `UpdateBindings`
// uploads them.
bool D3D12CommandProcessor::BindState(Draw& draw, const std::atomic<ID3D12PipelineState*>& pipeline,
                                      ID3D12RootSignature* root_signature) {
  Qx4HitchScope stage("D3D12.IssueDraw.RequestTextures", draw.frame, draw.index);
  draw.used_texture_mask = draw.vertex_shader->used_texture_mask() |
                           (draw.pixel_shader ? draw.pixel_shader->used_texture_mask() : 0);
  const bool is_bypassed = workarounds_->BypassBlackComposite(draw);
  if (is_bypassed) {
    // The first texture's fetch constant differs while the bypass lasts, so whatever was cached
    // from it has to be marked out of date before the textures are requested.
    OnConstantsWritten(reg::SHADER_CONSTANT_FETCH_00_0, xenos::kTextureFetchConstantWords);
  }
  texture_cache_->RequestTextures(draw.used_texture_mask);
  // The pipeline is bound after the textures are loaded, since loading binds pipelines of its own.
  recorder_.BindGuestPipeline(pipeline);

  stage.Next("D3D12.IssueDraw.ViewportState");
  ComputeViewportAndScissor(draw);
  ApplyDynamicRasterState(draw);

  stage.Next("D3D12.IssueDraw.SystemConstants");
  UpdateSystemConstantValues(register_file_, draw, workarounds_->GetColorControl(draw),
                             *render_target_cache_, *texture_cache_,
                             constant_buffers_->system_constants());

  stage.Next("D3D12.IssueDraw.UpdateBindings");
  // The result is held back instead of returned, so that the bypass is undone after a failure too.
  const bool is_bound = UpdateBindings(draw, root_signature);
  if (is_bypassed) {
    workarounds_->UndoBypass();
    // The registers have changed a second time, and without this call later draws would keep the
    // bypassed constant.
    OnConstantsWritten(reg::SHADER_CONSTANT_FETCH_00_0, xenos::kTextureFetchConstantWords);
  }
  return is_bound;
}

// Works out both rectangles in host pixels and leaves them in `draw`, where the raster state and
// the system constants find them. The scissor is computed in guest pixels and then scaled: at a
// scale of 2, a left edge of 10 and a width of 100 become 20 and 200.
void D3D12CommandProcessor::ComputeViewportAndScissor(Draw& draw) {
  const ResolutionScale scale = texture_cache_->draw_resolution_scale();
  draw.viewport = viewport_cache_->Get(
      register_file_,
      {.scale = scale,
       .negate_y = true,
       .x_limit = D3D12_VIEWPORT_BOUNDS_MAX,
       .y_limit = D3D12_VIEWPORT_BOUNDS_MAX,
       .depth_control = draw.depth_control,
       .convert_z_to_float24 =
           !edram_is_rov_ && render_target_cache_->settings().depth_float24_convert_in_ps,
       .float24_in_half_range = !edram_is_rov_,
       .pixel_shader_writes_depth = draw.pixel_shader && draw.pixel_shader->writes_depth()});
  const draw_util::ScissorRect scissor = draw_util::ComputeScissor(register_file_, true);
  draw.scissor = {scissor.left * scale.x, scissor.top * scale.y, scissor.width * scale.x,
                  scissor.height * scale.y};
}

void D3D12CommandProcessor::ApplyDynamicRasterState(const Draw& draw) {
  const draw_util::HostViewport& viewport = draw.viewport;
  recorder_.ApplyViewport({static_cast<float>(viewport.left), static_cast<float>(viewport.top),
                           static_cast<float>(viewport.width), static_cast<float>(viewport.height),
                           viewport.z_min, viewport.z_max});
  // Direct3D wants edges, with right and bottom exclusive, where the guest's scissor has a size:
  // left 20 and width 200 give a right edge of 220.
  const auto [left, top, width, height] = draw.scissor;
  recorder_.ApplyScissorRect({static_cast<LONG>(left), static_cast<LONG>(top),
                              static_cast<LONG>(left + width), static_cast<LONG>(top + height)});
  // On the ROV path the two are system constants.
  if (edram_is_rov_) return;
  recorder_.ApplyBlendFactor(GetBlendConstant(register_file_));
  recorder_.ApplyStencilReference(GetHostStencilRefMask(register_file_, draw).reference);
}

bool D3D12CommandProcessor::UpdateBindings(const Draw& draw, ID3D12RootSignature* root_signature) {
  // The precompiled shaders share one root signature, so comparing pointers is enough to tell
  // which way of binding a draw needs.
  if (root_signature != root_signatures_->precompiled()) {
    return bindings_->UpdateBindings(draw, root_signature);
  }
  return UpdateQx4NativeBindings(*this, *descriptor_heaps_, *constant_buffers_, draw,
                                 root_signature);
}

// Returns null when the topology is set, or the reason for dropping the draw.
const char* D3D12CommandProcessor::ApplyTopology(const Draw& draw) {
  const Qx4HitchScope stage("D3D12.IssueDraw.Topology", draw.frame, draw.index);
  const PrimitiveType type = draw.primitives.host_primitive_type;
  const bool is_tessellated = draw.primitives.IsTessellated();
  const D3D12_PRIMITIVE_TOPOLOGY topology =
      is_tessellated ? TessellatedTopology(type, draw.primitives.tessellation_mode)
                     : PlainTopology(type);
  if (topology == D3D_PRIMITIVE_TOPOLOGY_UNDEFINED) {
    ZUB_ERROR(
        Gpu,
        "Host {}primitive type {} returned by the primitive processor is not supported by the "
        "Direct3D 12 command processor",
        is_tessellated ? "tessellated " : "", type);
    return is_tessellated ? "unsupported tessellated primitive type" : "unsupported primitive type";
  }
  recorder_.ApplyPrimitiveTopology(topology);
  return nullptr;
}

// Sets the index buffer if there is one, brings the shared memory into the right state and records
// the draw. The one failure, a missing scratch buffer, comes before the export readback and the
// query are begun, so neither is left open.
const char* D3D12CommandProcessor::RecordDrawCommand(const Draw& draw) {
  Qx4HitchScope stage(draw.frame, draw.index);
  const PrimitiveProcessor::ProcessingResult& primitives = draw.primitives;
  const uint32_t count = primitives.host_draw_vertex_count;
  const bool is_indexed = draw.is_indexed();
  // Stays null unless an exporting draw takes its indices straight from guest memory.
  ID3D12Resource* scratch = nullptr;

  if (is_indexed) {
    stage.Next("D3D12.IssueDraw.IndexBufferSetup");
    const uint32_t index_size = xenos::IndexSize(primitives.host_index_format);
    const uint64_t handle = primitives.host_index_buffer_handle;
    D3D12_GPU_VIRTUAL_ADDRESS address;
    if (primitives.index_buffer_source == IndexBufferSource::kConverted) {
      address = primitive_processor_->GetConvertedIndexBufferGpuAddress(handle);
    } else if (primitives.index_buffer_source != IndexBufferSource::kGuestMemory) {
      address = primitive_processor_->GetBuiltinIndexBufferGpuAddress(handle);
    } else if (!draw.uses_memexport) {
      // Without exports the shared memory stays readable, so the indices are used in place.
      address = shared_memory_->buffer_gpu_address() + primitives.guest_index_base;
    } else {
      // The copy has to be recorded here, before the shared memory is turned over to shader writes
      // below.
      scratch = CopyIndicesToScratch(primitives.guest_index_base, count * index_size);
      if (!scratch) return "scratch index buffer allocation failed";
      address = scratch->GetGPUVirtualAddress();
    }
    // The view covers exactly the indices drawn: 300 of 16 bits make 600 bytes.
    recorder_.list().IASetIndexBuffer(
        {address, count * index_size,
         index_size == 2 ? DXGI_FORMAT_R16_UINT : DXGI_FORMAT_R32_UINT});
  }

  // Both copies or none: nothing fails from here on.
  if (draw.uses_memexport) memexport_readback_->BeginDraw();
  stage.Next(is_indexed ? "D3D12.IssueDraw.DrawIndexedSubmitBarriers"
                        : "D3D12.IssueDraw.DrawInstancedSubmitBarriers");
  // Exports need unordered access, which cannot be combined with the read states, so such a draw
  // has the whole buffer in that state.
  shared_memory_->TransitionBuffer(draw.uses_memexport ? D3D12_RESOURCE_STATE_UNORDERED_ACCESS
                                                       : D3D12SharedMemory::kReadState);
  // Also carries out the scratch buffer's transition, and must come last before the draw so that
  // no barrier is still waiting.
  recorder_.FlushQueuedBarriers();

  stage.Next("D3D12.IssueDraw.DrawProbeLog");
  probes_->LogIssuedDraw(draw);

  // The query encloses nothing but the draw command.
  occlusion_queries_->BeginDraw();
  if (is_indexed) {
    stage.Next("D3D12.IssueDraw.DrawIndexedCommand");
    recorder_.list().DrawIndexedInstanced(count, 1, 0, 0, 0);
  } else {
    stage.Next("D3D12.IssueDraw.DrawInstancedCommand");
    recorder_.list().DrawInstanced(count, 1, 0, 0);
  }
  occlusion_queries_->EndDraw();
  if (scratch) {
    stage.Next("D3D12.IssueDraw.ScratchIndexRelease");
    // Hands the buffer back together with the state that `CopyIndicesToScratch` left it in, which
    // the next user's transition has to start from.
    ReturnScratchGPUBuffer(scratch, D3D12_RESOURCE_STATE_INDEX_BUFFER);
  }
  return nullptr;
}

// The shared memory cannot be an index buffer while shaders write it.
ID3D12Resource* D3D12CommandProcessor::CopyIndicesToScratch(uint32_t guest_address, uint32_t size) {
  ID3D12Resource* scratch = RequestScratchGPUBuffer(size, D3D12_RESOURCE_STATE_COPY_DEST);
  if (!scratch) return nullptr;
  shared_memory_->CopyTo(scratch, 0, {guest_address, size});
  // Only queued here; the flush before the draw puts it into effect.
  recorder_.QueueTransitionBarrier(scratch, D3D12_RESOURCE_STATE_COPY_DEST,
                                   D3D12_RESOURCE_STATE_INDEX_BUFFER);
  return scratch;
}

}  // namespace zub::graphics::d3d12
