// The steps that bring the device into a draw's state.

#include <algorithm>

#include "d3d9/renderer/flags.h"
#include "d3d9/timing.h"
#include "execution/command_executor.h"
#include "shaders/shader_record.h"

namespace qx4::d3d9 {

void CommandExecutor::ApplyViewport(const DrawStateSnapshot& draw) {
  const HostViewport host =
      ComputeViewport(draw.viewport, targets_.size().width, targets_.size().height);
  // Kept for ApplyShaders, which uploads it once the vertex shader is known. It is taken over even
  // when the viewport is empty and the device keeps its last one.
  viewport_correction_ = host.correction;
  if (host.viewport.Width && host.viewport.Height) state_.SetViewport(host.viewport);
}

// False means that there is no vertex shader to draw with. A missing pixel shader is allowed: such
// a draw can still write depth, but no colour.
bool CommandExecutor::ApplyShaders(const DrawStateSnapshot& draw) {
  const auto& [vs, ps] = draw.shaders;
  if (!vs.record) return false;
  const ScopedNsTimer timer(profiler_.enabled(), profiler_.executed.shader_binding_ns);

  state_.SetVertexShader(vs.record->vertex_shader.Get());
  // Has to come before the viewport constants, whose registers lie behind those of the shader
  // noted here.
  constants_.UploadConstants(vs);
  constants_.SetViewportConstants(viewport_correction_);

  // BindTextures and ApplyRenderStates work with this mask, so it has to be replaced even when
  // there is no pixel shader. An old mask would bind textures for nothing.
  sampler_usage_ = ps.record ? ps.record->declared.sampler_mask : 0;
  state_.SetPixelShader(ps.record ? aids_.PixelShaderOf(draw) : nullptr);
  // With a null pixel shader Direct3D 9 falls back to its fixed pixel stages, which would write
  // colour. The mask of 0 prevents that.
  state_.SetRenderState(D3DRS_COLORWRITEENABLE, ps.record ? draw.color_mask : 0);
  if (!ps.record) return true;
  constants_.UploadConstants(ps);
  constants_.SetPixelSupportConstants(draw);
  return true;
}

// Tries the guest's declaration first, and falls back to a layout taken from the vertex shader and
// its variant. A failure is reported here, so callers just give up the draw.
const VertexLayout* CommandExecutor::ApplyVertexLayout(const DrawStateSnapshot& draw) {
  const ScopedNsTimer timer(profiler_.enabled(), profiler_.executed.layout_ns);
  const VertexLayout* layout =
      tracker_.GetVertexLayout(draw.vertex_declaration, draw.stream_strides);
  if (!layout) {
    const DrawStateSnapshot::Shader& vs = draw.shaders[kVertexStage];
    layout = tracker_.GetShaderVertexLayout(vs.object, vs.variant, draw.stream_strides);
  }
  if (!layout) {
    ReportDroppedDraw("no vertex layout");
    return nullptr;
  }
  Apply(*layout);
  return layout;
}

void CommandExecutor::Apply(const VertexLayout& layout) {
  // The setter answers whether the device had to be told, so the negation counts a declaration
  // that was already there.
  const bool is_applied = !state_.SetVertexDeclaration(layout.declaration.Get());
  profiler_.executed.declarations.Count(is_applied);
}

uint32_t CommandExecutor::BindVertexStreams(const DrawStateSnapshot& draw, ItemRange drawn) {
  const VertexLayout* const layout = ApplyVertexLayout(draw);
  if (!layout) return 0;

  FrameProfiler::Executed& counts = profiler_.executed;
  const ScopedNsTimer timer(profiler_.enabled(), counts.vertex_buffers_ns);
  uint32_t vertices = 0;
  for (uint32_t stream = 0; stream < layout->stream_count; ++stream) {
    const uint32_t stride = layout->host_stride[stream];
    if (!stride) continue;  // no element of the layout is in this stream
    const auto [buffer, count] =
        tracker_.GetVertexBuffer(draw.stream(stream), stream, *layout, drawn);
    if (!buffer) {
      ReportDroppedDraw("no vertex buffer");
      return 0;
    }
    counts.streams.Count(!state_.SetStreamSource(stream, buffer, stride));
    // 0 stands for no stream so far, and the first count replaces it. Streams of 100, 60 and 80
    // vertices give 60, the number that all of them can supply.
    vertices = vertices ? std::min(vertices, count) : count;
  }
  return vertices;
}

// Compares the raw fetch words of the samplers in use, which avoids decoding them. The draw key
// has to match as well, because PreferLargestTexture chooses by it.
bool CommandExecutor::HasTexturesOf(const DrawStateSnapshot& draw) const {
  const TextureBindingMemo& bound = bound_textures_;
  if (bound.sampler_mask != sampler_usage_ || bound.draw_key != draw.draw_key) return false;
  bool is_same = true;
  ForEachSampler(sampler_usage_, [&](uint32_t sampler) {
    is_same &= bound.fetch[sampler] == draw.texture_fetch[sampler];
  });
  return is_same;
}

// Samplers that the draw does not use keep what they have.
void CommandExecutor::BindTextures(const DrawStateSnapshot& draw) {
  // Leaves the memo alone, so a textured draw can still match the one before an untextured draw.
  if (!sampler_usage_) return;
  const bool is_bound = HasTexturesOf(draw);
  profiler_.executed.texture_binds.Count(is_bound);
  if (is_bound) return;

  // The memo is complete only after the loop, as BindTexture fills in the fetch words of each
  // sampler.
  bound_textures_.sampler_mask = sampler_usage_;
  bound_textures_.draw_key = draw.draw_key;
  aids_.BeginTextures(draw);
  ForEachSampler(sampler_usage_, [&](uint32_t sampler) { BindTexture(draw, sampler); });
  aids_.EndTextures();
}

void CommandExecutor::BindTexture(const DrawStateSnapshot& draw, uint32_t sampler) {
  bound_textures_.fetch[sampler] = draw.texture_fetch[sampler];
  const TextureFetchDesc fetch = draw.texture(sampler);
  // Looks at the guest's own fetch, before an aid can replace the texture.
  aids_.InspectFetch(draw, sampler, fetch);
  IDirect3DBaseTexture9* texture = tracker_.GetTexture(fetch, sampler);
  aids_.OverrideTexture(draw, sampler, fetch, texture);
  if (texture) texture = tracker_.PreferLargestTexture(draw.draw_key, sampler, fetch, texture);
  // A null is passed on too, since the sampler would otherwise keep the texture of an earlier
  // draw. Its sampler states would have no use, so they are left out.
  state_.SetTexture(sampler, texture);
  if (!texture) return;

  SamplerStates states = MapSampler(fetch, max_anisotropy_, FLAGS(qx4_d3d9_basemap));
  // Comes after the mapping, so that the aid has the last word, and before the states go to the
  // device.
  aids_.OverrideSampler(draw, sampler, states);
  state_.SetSampler(sampler, states);
}

// The alpha test is the pixel shader's, and there is no stencil test.
bool CommandExecutor::ApplyRenderStates(const DrawStateSnapshot& draw) {
  state_.SetRenderState(D3DRS_FILLMODE, aids_.FillModeOf(draw));
  if (aids_.Hides(draw)) return false;

  D3DBLEND source = MapBlendFactor(draw.blend.color_source);
  D3DBLEND destination = MapBlendFactor(draw.blend.color_dest);
  // May change the two local factors, so it has to run before they are set. They are the colour
  // factors; those of alpha are mapped separately below.
  aids_.OverrideBlend(draw, source, destination);
  state_.SetRenderState(D3DRS_ZENABLE, draw.depth.depth_test_enable);
  state_.SetRenderState(D3DRS_ZWRITEENABLE, draw.depth.depth_write_enable);
  state_.SetRenderState(D3DRS_ZFUNC, MapCompareFunction(draw.depth.depth_function));
  state_.SetRenderState(D3DRS_ALPHABLENDENABLE, draw.blend_enabled());
  // Without this, Direct3D would ignore the alpha factors and the alpha operation and use those of
  // the colour.
  state_.SetRenderState(D3DRS_SEPARATEALPHABLENDENABLE, true);
  state_.SetRenderState(D3DRS_SRCBLEND, source);
  state_.SetRenderState(D3DRS_DESTBLEND, destination);
  state_.SetRenderState(D3DRS_BLENDOP, MapBlendOp(draw.blend.color_op));
  state_.SetRenderState(D3DRS_SRCBLENDALPHA, MapBlendFactor(draw.blend.alpha_source));
  state_.SetRenderState(D3DRS_DESTBLENDALPHA, MapBlendFactor(draw.blend.alpha_dest));
  state_.SetRenderState(D3DRS_BLENDOPALPHA, MapBlendOp(draw.blend.alpha_op));
  state_.SetRenderState(D3DRS_CULLMODE, MapCullMode(draw.cull));
  // A draw hidden here leaves its states on the device. The shadow knows them, so the next draw
  // sets just what differs.
  return !aids_.IsolateHides(draw, sampler_usage_);
}

}  // namespace qx4::d3d9
