/*
 * Copies the state that one draw needs out of the guest's device record at the moment the snapshot
 * is constructed. Small readers bring the guest's forms into the host's on the way, such as
 * strides in words into bytes. The snapshot's own methods then work on the copy alone, so they
 * give the same answer however the device changes later.
 */
#include "recording/draw_state.h"

#include "d3d9/guest_memory.h"
#include "d3d9/guest_shader.h"

namespace qx4::d3d9 {
namespace {

IndexBufferDesc ReadIndexBuffer(uint32_t object) {
  const auto* const buffer = GuestRecordAt<GuestIndexBuffer>(object);
  if (!buffer) return {};
  return {buffer->address, buffer->size, buffer->kind.value().is_wide ? 4u : 2u};
}

// The depth variant is considered only while no pixel shader is bound. The last expression is a
// bool, so the variant is 0 or 1.
uint32_t VertexShaderVariant(const GuestDevice& device) {
  if (device.pixel_shader) return 0;
  const GuestShader shader(device.vertex_shader, kVertexStage);
  return shader && shader.description().flags & GuestShaderDescription::kHasDepthVariant;
}

StreamStrides ReadStreamStrides(const GuestDevice& device) {
  const auto& words = device.stream_stride_words;
  // The device keeps strides in 32-bit words: 6 words become 24 bytes.
  return {4u * words[0], 4u * words[1], 4u * words[2], 4u * words[3]};
}

}  // namespace

DrawStateSnapshot::DrawStateSnapshot(const GuestDevice& device, const DrawRange& range)
    : range(range),
      texture_fetch(device.texture_fetch),
      vertex_fetch(device.vertex_fetch),
      shaders{{{device.vertex_shader, VertexShaderVariant(device)}, {device.pixel_shader}}},
      indices(ReadIndexBuffer(device.index_buffer)),
      reset_index(device.reset_index.value().index),
      vertex_declaration(device.vertex_declaration),
      stream_strides(ReadStreamStrides(device)),
      viewport(ReadViewportTransform(device)),
      depth(device.depth_control),
      blend(device.blend_control),
      cull(device.cull_control),
      alpha_test(device.color_control),
      alpha_reference(device.alpha_reference),
      color_mask(device.color_masks & 0xFu) {}

VertexStreamDesc DrawStateSnapshot::stream(uint32_t index) const {
  // The fetch constants lie in reverse order: stream 0 is the last element, stream 1 the one
  // before it. The index must be below kStreamCount, or the unsigned subtraction wraps.
  const xenos::VertexFetchConstant fetch = vertex_fetch[kStreamCount - 1 - index].value();
  return {fetch.address(), fetch.size()};
}

bool DrawStateSnapshot::blend_enabled() const {
  using enum xenos::BlendFactor;
  constexpr auto kAdd = xenos::BlendOp::kAdd;
  // Source times one plus destination times zero is the source itself, so blending changes
  // nothing. Colour and alpha must both be of that form.
  return !(blend.color_source == kOne && blend.color_op == kAdd && blend.color_dest == kZero &&
           blend.alpha_source == kOne && blend.alpha_op == kAdd && blend.alpha_dest == kZero);
}

std::optional<SplitStrips> DrawStateSnapshot::split_strips() const {
  if (!cull.primitive_reset_enable || !SplitStrips::CanBeSplit(range.primitive_type)) return {};
  return SplitStrips{range.primitive_type, reset_index};
}

ViewportTransform ReadViewportTransform(const GuestDevice& device) {
  const reg::ViewportTransformControl control = device.viewport_control;
  // A disabled scale reads as 1 and a disabled offset as 0, so the transform can be applied
  // without testing the enable bits again.
  return {.scale = {control.x_scale_enable ? device.x_scale.value() : 1,
                    control.y_scale_enable ? device.y_scale.value() : 1,
                    control.z_scale_enable ? device.z_scale.value() : 1},
          .offset = {control.x_offset_enable ? device.x_offset.value() : 0,
                     control.y_offset_enable ? device.y_offset.value() : 0,
                     control.z_offset_enable ? device.z_offset.value() : 0},
          .clip_disabled = device.clip_control.value().clip_disable != 0};
}

uint64_t DrawKeyOf(const DrawStateSnapshot& draw) {
  // With start and base vertex 0, a count of 3 and an index address of 0x1000 give 0x30000001000.
  // The cast keeps a negative base vertex from being sign-extended: -1 enters the product as
  // 0xFFFFFFFF.
  return uint64_t{draw.range.count} << 40 ^ draw.indices.address ^
         draw.range.start * 0x9E3779B185EBCA87 ^
         static_cast<uint32_t>(draw.range.base_vertex) * 0xD1B54A32D192ED03;
}

}  // namespace qx4::d3d9
