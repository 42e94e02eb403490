// The device's life, and what only changes its record.

#include "graphics/device.h"

namespace sample {
namespace {

constexpr uint32_t kConstantsPerBit = 4;

// Group 0 is the top bit. Constants 4 to 11 are groups 1 and 2, bits 62 and 61. A group touched in
// part is marked whole, and an empty range marks nothing. The range has to end by constant 256, or
// the shift would leave the 64 bits.
constexpr uint64_t ConstantBits(uint32_t first, uint32_t count) {
  uint64_t bits = 0;
  for (uint32_t i = first; i < first + count; ++i) bits |= 1ull << (63 - i / kConstantsPerBit);
  return bits;
}

// A bit covers 24 bytes, which is one TextureFetch or three VertexFetches. An offset of 760 bytes
// gives 760 / 24 = 31, the last bit.
void MarkFetchConstant(Device* device, const void* constant) {
  const uint32_t offset = AddressOf(constant) - AddressOf(&device->fetch);
  device->changed_fetch_constants |= 1u << offset / sizeof(TextureFetch);
}

// Resets the window and viewport to the whole surface, so a viewport set earlier is lost. For 1280
// x 720 the x scale and offset are 640, and y has -360 and 360: the scale is negative because rows
// count downwards, so y = 1 lands on row 0.
void UseAllOf(Device* device, const Surface* surface) {
  const float half_width = surface->width() / 2.0f;
  const float half_height = surface->height() / 2.0f;
  device->targets.surface = surface->info;
  device->window.bottom_right = Corner{surface->width(), surface->height()};
  device->values.x_scale = half_width;
  device->values.x_offset = half_width;
  device->values.y_scale = -half_height;
  device->values.y_offset = half_height;
  device->registers_changed = true;
}

}  // namespace

void D3DDevice_Create(Device* device) {
  // Has to precede the SetRegisters calls, which write into the ring. The device goes along as
  // context and comes back as the interrupt handler's second argument.
  device->ring.Start(D3DDevice_OnInterrupt.address, device);
  // Pixels have their centres at whole numbers.
  device->ring.SetRegisters(Register::kVertexControl, be_u32(0));
  // The vertex stage's constants come first and the pixel stage's follow.
  // D3DDevice_BeginConstants_body counts on the same layout.
  const endian_store<ConstantRange> ranges[] = {ConstantRange{0, kConstantCount - 1},
                                                ConstantRange{kConstantCount, kConstantCount - 1}};
  device->ring.SetRegisters(Register::kConstantRanges, ranges);

  device->targets.screen_bottom_right = Corner{8192, 8192};
  device->values.max_index = 0xFFFFFF;
  device->values.z_scale = 1;
  device->program.control = ProgramControl{15, 15};
  device->program.interpolation = kInterpolateAtCentres;
  device->control.clip = ClipControl{.depth_from_zero = true};
  device->control.viewport = ViewportControl{0b111111, true};
  D3DDevice_SetBlending(device, Blending::kNone);
  // Starts the record without a pixel shader, which also sets the mode and the colour mask.
  D3DDevice_SetPixelShader(device, nullptr);
}

void D3DDevice_Release(Device* device) { device->ring.Stop(); }

void D3DDevice_OnInterrupt_body(uint32_t source, Device* device) {
  device->ring.OnInterrupt(source);
}

void D3DDevice_SetRenderTarget_body(Device* device, uint32_t index, const Surface* surface) {
  if (!surface) return;
  // Further targets, at most three, go to more_colors from index 1 on. They leave the size and
  // viewport alone.
  if (index != 0) {
    device->targets.more_colors[index - 1] = surface->target;
    device->registers_changed = true;
    return;
  }
  device->color_surface = surface;
  device->targets.color = surface->target;
  UseAllOf(device, surface);
}

void D3DDevice_SetDepthStencilSurface_body(Device* device, const Surface* surface) {
  // Null is recorded too, and makes clears pass over depth and stencil. The target's register
  // keeps its last value.
  device->depth_surface = surface;
  if (!surface) return;
  device->targets.depth = surface->target;
  // Colour and depth share one SurfaceInfo, so the surface set last decides the pitch and sample
  // count for both.
  UseAllOf(device, surface);
}

void D3DDevice_SetBlending(Device* device, Blending blending) {
  using enum BlendFactor;
  // Indexed by Blending, so the order has to match it. The second row mixes: an alpha of 0.25
  // gives a quarter of the source and three quarters of the target. The third adds to the target.
  // Both keep the target's alpha.
  constexpr BlendControl kControls[] = {{kOne, kZero, kOne, kZero},
                                        {kAlpha, kInverseAlpha, kZero, kOne},
                                        {kAlpha, kOne, kZero, kOne}};
  device->control.blend = kControls[static_cast<int>(blending)];
  device->registers_changed = true;
}

void D3DDevice_SetDepthUse(Device* device, DepthUse use) {
  // Fields not named here become 0, which turns the stencil off as well.
  device->control.depth = DepthControl{.test = use != DepthUse::kNone,
                                       .write = use == DepthUse::kTestAndWrite,
                                       .compare = Compare::kLessOrEqual};
  device->registers_changed = true;
}

void D3DDevice_SetCulling(Device* device, bool culls_back_faces) {
  device->control.cull = CullControl{.back = culls_back_faces};
  device->registers_changed = true;
}

void D3DDevice_SetVertexShader(Device* device, const VertexShader* shader) {
  // The flag is or-ed, so that setting the same shader again does not hide an earlier change that
  // is still to be sent.
  device->shaders_changed |= device->vertex_shader != shader;
  device->vertex_shader = shader;
}

void D3DDevice_SetPixelShader(Device* device, const PixelShader* shader) {
  device->shaders_changed |= device->pixel_shader != shader;
  device->pixel_shader = shader;
  // Without a pixel shader, draws write depth alone, and the mask keeps colour untouched.
  device->control.mode = shader ? Mode::kColorAndDepth : Mode::kDepth;
  device->values.color_mask = shader ? 0xF : 0;
  device->registers_changed = true;
}

// Changes the record and marks the groups; nothing goes into the ring yet.
void D3DDevice_SetConstants(Device* device, Stage stage, uint32_t first,
                            std::span<const Vec4> values) {
  std::ranges::copy(values, &device->constants[static_cast<int>(stage)][first]);
  device->changed_constants[static_cast<int>(stage)] |= ConstantBits(first, values.size());
}

// The caller writes whole groups of four straight into their packet, past the device's record.
Vec4* D3DDevice_BeginConstants_body(Device* device, Stage stage, uint32_t first, uint32_t count) {
  // A mark left from an earlier D3DDevice_SetConstants would have the old record sent over the
  // caller's values.
  device->changed_constants[static_cast<int>(stage)] &= ~ConstantBits(first, count);
  be_u32* const words = device->ring.BeginPacket(Opcode::kSetConstants, 1 + 4 * count);
  // The offset is in words, four to a constant: vertex constant 8 begins at word 32.
  words[0] = 4 * (static_cast<uint32_t>(stage) * kConstantCount + first);
  return reinterpret_cast<Vec4*>(words + 1);
}

void D3DDevice_SetTexture(Device* device, uint32_t slot, const Texture* texture) {
  // Replaces the whole fetch constant, sampling included, so D3DDevice_SetFiltering has to come
  // after this to have an effect. The texture may not be null.
  device->fetch.textures[slot] = texture->fetch;
  MarkFetchConstant(device, &device->fetch.textures[slot]);
}

void D3DDevice_SetFiltering(Device* device, uint32_t slot, Filtering filtering) {
  TextureFetch& fetch = device->fetch.textures[slot];
  // The stored word is in guest order, so the fields are changed in a copy and put back. Filtering
  // between levels stays as it was.
  TextureFetch::Sampling sampling = fetch.sampling;
  sampling.magnify = filtering;
  sampling.minify = filtering;
  fetch.sampling = sampling;
  MarkFetchConstant(device, &fetch);
}

void D3DDevice_SetVertexDeclaration(Device* device, const VertexDeclaration* declaration) {
  device->declaration = declaration;
}

void D3DDevice_SetStreamSource(Device* device, uint32_t stream, const VertexBuffer& buffer,
                               uint32_t stride) {
  // Streams are stored backwards: stream 0 has the last entry.
  VertexFetch& fetch = device->fetch.streams[kStreamCount - 1 - stream];
  fetch = {buffer.address | VertexFetch::kType, VertexFetch::Size{kSwapInWords, buffer.size / 4}};
  // Held in words, so the stride has to be a multiple of 4 bytes: 32 becomes 8.
  device->stream_strides[stream] = stride / 4;
  MarkFetchConstant(device, &fetch);
}

// Keeps the pointer and not the contents, so the buffer has to outlast the draws that use it.
void D3DDevice_SetIndices(Device* device, const IndexBuffer* buffer) { device->indices = buffer; }

}  // namespace sample
