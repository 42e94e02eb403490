// Clears, resolves and the swap. For the GPU the first two are draws of one rectangle, with
// registers of their own: afterwards the device's record is sent again.

#include "graphics/device.h"

namespace sample {
namespace {

// Edges lie half a pixel before the centres.
constexpr float kEdge = -0.5f;

// Null stands for the whole window, whose corner was set along with the last surface. Right and
// bottom are exclusive.
PixelRect RectOrAll(const Device* device, const PixelRect* rect) {
  const Corner size = device->window.bottom_right;
  return rect ? *rect : PixelRect{0, 0, size.x, size.y};
}

// Draws a rectangle by three of its corners; the fetch constant is counted in pairs of words.
template <class Vertex>
void DrawRectangle(Device* device, uint32_t fetch_constant, const Vertex (&corners)[3]) {
  Ring& ring = device->ring;
  // The corners lie on the caller's stack, and the GPU reads them later, so it is given a copy.
  const VertexFetch fetch = {ring.Keep(corners, sizeof(corners)) | VertexFetch::kType,
                             VertexFetch::Size{kSwapInWords, sizeof(corners) / 4}};
  // A vertex fetch constant is two registers long: number 95 begins at 0x4800 + 190 = 0x48BE.
  const uint32_t first = static_cast<uint32_t>(Register::kFetchConstants) + 2 * fetch_constant;
  ring.SetRegisters(static_cast<Register>(first), fetch);
  const DrawInitiator initiator = {Primitive::kRectangles, kIndicesCounted, false, 3};
  ring.Send(Opcode::kDraw, {0, std::bit_cast<uint32_t>(initiator)});
  // The GPU's constant no longer matches the record. Three vertex constants share a bit, so 95
  // marks bit 31 and 0 marks bit 0.
  device->changed_fetch_constants |= 1u << fetch_constant / 3;
  // Covers the registers that the callers set for themselves before the draw.
  device->registers_changed = true;
}

// Copies both programs into the ring itself, each behind its stage and length, which are the two
// extra words. They replace the device's shaders on the GPU, so those are marked for loading
// again.
void LoadClearShaders(Device* device) {
  for (const Stage stage : {Stage::kVertex, Stage::kPixel}) {
    const auto& program =
        At<ClearShaders>(ClearShaders::kAddress)->programs[static_cast<int>(stage)];
    be_u32* const words =
        device->ring.BeginPacket(Opcode::kLoadShaderImmediate, 2 + program.word_count);
    words[0] = static_cast<uint32_t>(stage);
    words[1] = program.word_count;
    std::copy_n(program.words, program.word_count.value(), words + 2);
  }
  device->shaders_changed = true;
}

// Values outside 0 to 1 are clamped, and halves round up: 0.5 of 255 is 127.5 and becomes 128.
uint32_t ToFixed(double value, uint32_t max) {
  return std::lround(std::clamp(value, 0.0, 1.0) * max);
}

// Red is the lowest byte and alpha the highest: {1, 0.5, 0, 1} gives 0xFF0080FF.
uint32_t PackColor(const Vec4& color) {
  return ToFixed(color.x, 255) | ToFixed(color.y, 255) << 8 | ToFixed(color.z, 255) << 16 |
         ToFixed(color.w, 255) << 24;
}

// Tiles of 32 x 32 texels follow each other row by row.
uint32_t OffsetOfTile(const Texture* texture, int32_t x, int32_t y) {
  // A tile has 32 * 32 * 4 = 4096 bytes. With a pitch of 1280, x = 64 and y = 32 give 172032
  // bytes, or 42 tiles: one row of 40 and two more. Both may be negative, and the offset then
  // leads back from the texture's start once it is added to the address.
  return (y * static_cast<int32_t>(texture->pitch()) + x * 32) * 4;
}

}  // namespace

void D3DDevice_Clear_body(Device* device, uint32_t flags, const PixelRect* rect, const Vec4* color,
                          float depth, uint32_t stencil) {
  const bool clears_color = flags & kClearColor;
  // Without a depth surface, requests to clear depth or stencil are dropped.
  const bool clears_depth = flags & kClearDepth && device->depth_surface;
  const bool clears_stencil = flags & kClearStencil && device->depth_surface;
  // Brings targets and window up to date first. The clear's own registers have to follow, or the
  // record would overwrite them.
  D3DDevice_Flush(device);
  LoadClearShaders(device);

  // A copy, so the record keeps the title's values and can restore them at the next flush.
  ValueRegisters values = device->values;
  values.color_mask = clears_color ? 0xF : 0;
  values.stencil = StencilValues{.reference = stencil, .write_mask = 0xFF};
  device->ring.SetRegisters(Register::kValues, values);
  using enum BlendFactor;
  // The depth test is on so that depth can be written, and kAlways lets the rectangle through
  // whatever was there. Blending of one and zero replaces the colour. Clipping and the viewport
  // are off because the corners are pixels.
  const ControlRegisters control = {.depth = DepthControl{.stencil = clears_stencil,
                                                          .test = clears_depth,
                                                          .write = clears_depth,
                                                          .compare = Compare::kAlways,
                                                          .stencil_compare = Compare::kAlways,
                                                          .stencil_pass = kReplaceStencil},
                                    .blend = BlendControl{kOne, kZero, kOne, kZero},
                                    .clip = ClipControl{.is_off = true, .depth_from_zero = true},
                                    .viewport = ViewportControl{.w_is_not_reciprocal = true},
                                    .mode = clears_color ? Mode::kColorAndDepth : Mode::kDepth};
  device->ring.SetRegisters(Register::kControl, control);

  struct Vertex {
    Vec3 position;
    Vec4 color;
  };
  const PixelRect area = RectOrAll(device, rect);
  const Vec4 fill = color ? *color : Vec4{};
  // Three corners suffice, as the GPU finds the fourth. A width of 1280 runs from -0.5 to 1279.5,
  // which takes in the centres 0 to 1279.
  const Vertex corners[] = {{{area.left + kEdge, area.top + kEdge, depth}, fill},
                            {{area.right + kEdge, area.top + kEdge, depth}, fill},
                            {{area.left + kEdge, area.bottom + kEdge, depth}, fill}};
  DrawRectangle(device, 95, corners);
}

// Resolves into the first level of a flat texture. The point lies a whole number of tiles from the
// rectangle's corner.
void D3DDevice_Resolve_body(Device* device, uint32_t flags, const PixelRect* rect,
                            const Texture* texture, const PixelPoint* point, uint32_t, uint32_t,
                            const Vec4* clear_color, float clear_depth, uint32_t clear_stencil) {
  // The low three bits name the source: a colour target's index, or kDepthSource.
  const uint32_t source = flags & 7;
  const bool is_color = source != kDepthSource;
  // Averaging is for colour with more than one sample; depth is never averaged.
  const bool averages = is_color && device->targets.surface.value().sample_count_log2;
  const PixelRect area = RectOrAll(device, rect);
  const PixelPoint to = point ? *point : PixelPoint{};
  // The copy keeps pixels at their own coordinates, so the address is moved by the distance from
  // the rectangle's corner to the point. A clear depth of 1 with stencil 0 packs to 0xFFFFFF00.
  const CopyRegisters copy = {
      .control = CopyControl{.source = source,
                             .samples = averages ? kAverageTwoSamples : 0,
                             .clears_color = (flags & kResolveClearsColor) != 0,
                             .clears_depth = (flags & kResolveClearsDepth) != 0,
                             .converts = is_color},
      .address = texture->address() + OffsetOfTile(texture, to.x - area.left, to.y - area.top),
      .pitch_and_height = Corner{texture->pitch(), texture->height()},
      .info = CopyTargetInfo{kSwapInWords, texture->format(), texture->swaps_red_and_blue()},
      .clear_depth = ToFixed(clear_depth, 0xFFFFFF) << 8 | (clear_stencil & 0xFF),
      .clear_color = clear_color ? PackColor(*clear_color) : 0};
  D3DDevice_Flush(device);
  device->ring.SetRegisters(Register::kCopy, copy);
  // In this mode the next draw copies instead of drawing, so the copy's registers must be in place
  // before the rectangle. The mode goes back with the record.
  device->ring.SetRegisters(Register::kModeControl, endian_store<Mode>(Mode::kCopy));

  const be_f32 corners[3][2] = {{area.left + kEdge, area.top + kEdge},
                                {area.right + kEdge, area.top + kEdge},
                                {area.right + kEdge, area.bottom + kEdge}};
  DrawRectangle(device, 0, corners);
}

// Not through the long form's symbol: the title would see the resolve twice.
void D3DDevice_ResolveColor_body(Device* device, uint32_t flags, const PixelRect* rect,
                                 const Texture* texture, const PixelPoint* point) {
  // If the flags ask for a clear, colour, depth and stencil are all cleared to 0.
  D3DDevice_Resolve_body(device, flags, rect, texture, point, 0, 0, nullptr, 0, 0);
}

// A frame that is late is shown at once; one that is early waits for the display.
void D3DDevice_Swap_body(Device* device, const Texture* front_buffer) {
  constexpr uint32_t kSwapWords = 64;
  Ring& ring = device->ring;
  // Lets the GPU work on the frame while the wait below holds up the processor.
  ring.Kick();
  // Compares with the count at the last swap. If that was 100 and it is now 102, this returns at
  // once; if it is still 100, it waits for the next blank.
  ring.WaitForVerticalBlank(device->vertical_blank_of_swap);
  device->vertical_blank_of_swap = ring.vertical_blanks();

  // The kernel wants the virtual address.
  const uint32_t address = front_buffer->address() + kPhysicalView;
  // A local copy, so that the texture keeps its physical page. Physical 0x01000000 becomes
  // 0xA1000000, page 0xA1000.
  TextureFetch* const fetch = Local(front_buffer->fetch);
  TextureFetch::Base base = fetch->base;
  base.page = address / TextureFetch::kPageSize;
  fetch->base = base;
  // The kernel writes its packets into the reserved words.
  VdSwap(ring.Reserve(kSwapWords), fetch, 0, 0, 0, Local<be_u32>(address),
         Local<be_u32>(static_cast<uint32_t>(base.format)), Local<be_u32>(),
         Local<be_u32>(front_buffer->width()), Local<be_u32>(front_buffer->height()));
  // Has the first fetch constant sent again after the kernel's packets.
  device->changed_fetch_constants |= 1;
  device->draw_count = 0;
  // Also kicks, which shows the GPU the swap.
  ring.InsertFence();
}

}  // namespace sample
