// A small render target and the state to draw into it, from packets to guest memory.
//
// Positions are pixels. Until told otherwise, vertices are read from kVertices and pixels get the
// colour of their constant 0.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "guest_gpu.h"
#include "microcode_assembler/microcode_assembler.h"
#include "texture_fetch.h"
#include "zub/graphics/texture_layout.h"

namespace zub::test {

namespace pm4 = graphics::pm4;
namespace reg = graphics::reg;
namespace xenos = graphics::xenos;

// Draws into a 32 x 32 target by queueing register and draw packets, and reads the outcome back
// from guest memory. Setters, Draw and Fill's own draw only append packets; Execute runs them, and
// so do the methods that overwrite vertices or indices, because memory changes at once while
// packets wait. The usual course is to set state, draw, Resolve, and then look at kPicture with
// PictureAt or Sketch. A resolve also clears the target, so each picture starts afresh.
class GuestScene : public GuestGpu {
 public:
  using Vector = std::array<float, 4>;
  // Three floats without padding, as the plain vertex shader's stride of 3 words expects.
  struct Vertex {
    float x, y, z = 0;
  };

  static constexpr uint32_t kSize = 32;  // of the target's sides
  // This and the next three are physical addresses 1 MiB apart, all below kFirstPacket. Data that
  // outgrows its MiB runs into the next area.
  static constexpr uint32_t kVertices = 0x00100000;
  static constexpr uint32_t kIndices = 0x00200000;
  static constexpr uint32_t kResolveCorners = 0x00300000;
  static constexpr uint32_t kPicture = 0x00400000;
  static constexpr uint32_t kDepthTile = 64;

  static constexpr Vector kRed = {1, 0, 0, 1};
  static constexpr Vector kGreen = {0, 1, 0, 1};
  static constexpr Vector kBlue = {0, 0, 1, 1};

  // What the shader calls vf0 is the buffer at fetch constant 95. The fetch sets w to 1, and the
  // position goes out unchanged.
  static constexpr std::string_view kPlainVertexShader = R"(
      exec
        vfetch_full r0.xyz1, r0.x, vf0, DataFormat=FMT_32_32_32_FLOAT, Stride=3
      alloc position
      exec
        max oPos, r0, r0
      alloc interpolators
      exece
        max o0, r0, r0)";
  static constexpr std::string_view kPlainPixelShader = R"(
      alloc colors
      exece
        max oC0, c0, c0)";

  GuestScene() {
    using xenos::BlendFactor;
    Set(reg::SurfaceInfo{.pitch = 80});
    Set(reg::DepthInfo{.base_tile = kDepthTile});
    Set(reg::ModeControl{xenos::EdramMode::kColorDepth});
    Set(reg::RB_COLOR_MASK, 0xFu);
    // Source times one plus target times zero: a draw replaces what was there.
    SetBlending(BlendFactor::kOne, BlendFactor::kZero);
    // With clipping off and no viewport scale or offset enabled, the shader's positions are taken
    // as pixels.
    Set(reg::ClipControl{.clip_disable = true, .z_from_zero = true});
    Set(reg::ViewportTransformControl{.w_not_reciprocal = true});
    Set(reg::VertexControl{.pixel_center_at_half = true});
    Set(reg::WindowScissorBottomRight{.x = kSize, .y = kSize});
    Set(reg::PA_SC_SCREEN_SCISSOR_BR, reg::ScreenScissor{.x = kSize, .y = kSize});
    Set(reg::VGT_MAX_VTX_INDX, xenos::kVertexIndexMask);
    Set(reg::SQ_VS_CONST, reg::ConstantRange{.base = 0, .last_index = 255});
    // Pixel constants start at 256, behind those of the vertex stage, which is where
    // SetPixelConstant writes them.
    Set(reg::SQ_PS_CONST, reg::ConstantRange{.base = 256, .last_index = 255});
    SetVertexBuffer(95, kVertices, 0x1000);
    SetShader(xenos::ShaderType::kVertex, kPlainVertexShader);
    SetShader(xenos::ShaderType::kPixel, kPlainPixelShader);
    SetColor(kRed);

    // Three corners of the whole target as x and y: (0, 0), (32, 0) and (32, 32). Every resolve
    // reads them from here, so a test must leave this memory alone.
    constexpr float kCorners[] = {0, 0, kSize, 0, kSize, kSize};
    Write(kResolveCorners, kCorners);
    // Runs all the packets queued above, and leaves a cleared target.
    Resolve();
  }

  void SetShader(xenos::ShaderType type, std::string_view text) {
    std::vector<uint32_t> words = microcode::Assemble(text);
    // The payload is the shader's type, the number of microcode words, then the microcode. The
    // size is taken before the insertion, so 9 words of microcode announce 9 and make a payload of
    // 11.
    words.insert(words.begin(), {static_cast<uint32_t>(type), static_cast<uint32_t>(words.size())});
    Send(pm4::PM4_IM_LOAD_IMMEDIATE, words);
  }
  void SetVertexConstant(uint32_t index, const auto& value) {
    // A constant has four registers. A larger value runs on into the following constants: a matrix
    // of 16 floats at index 2 fills constants 2 to 5.
    Set(reg::SHADER_CONSTANT_000_X + 4 * index, value);
  }
  void SetPixelConstant(uint32_t index, const Vector& value) {
    Set(reg::SHADER_CONSTANT_256_X + 4 * index, value);
  }
  void SetColor(const Vector& color) { SetPixelConstant(0, color); }
  void SetBlending(xenos::BlendFactor source, xenos::BlendFactor dest) {
    reg::BlendControl blend{};
    blend.color_source = blend.alpha_source = source;
    blend.color_dest = blend.alpha_dest = dest;
    Set(reg::RB_BLENDCONTROL0, blend);
  }
  void SetVertexBuffer(uint32_t constant, uint32_t address, uint32_t size) {
    xenos::VertexFetchConstant fetch{};
    fetch.type = xenos::FetchConstantType::kVertex;
    // Both fields count words of 4 bytes: address 0x00100000 becomes 0x40000, and a size of 0x1000
    // becomes 0x400.
    fetch.address_words = address / 4;
    fetch.size_words = size / 4;
    Set(reg::SHADER_CONSTANT_FETCH_00_0 + 2 * constant, fetch);
  }
  void SetTexture(uint32_t constant, const xenos::TextureFetchConstant& fetch) {
    // Textures take 6 registers and vertex buffers 2, from the same range. Texture 0 thus overlaps
    // vertex buffers 0 to 2, and SendResolve sets vertex buffer 0: set texture 0 again after a
    // resolve. Texture 31 overlaps vertex buffer 95.
    Set(reg::SHADER_CONSTANT_FETCH_00_0 + 6 * constant, fetch);
  }
  // Packets that were added before are executed first, with the old vertices.
  void SetVertices(const std::vector<Vertex>& vertices) {
    Execute();
    Write(kVertices, vertices);
    SetVertexBuffer(95, kVertices, 0x1000);
  }

  void Draw(xenos::PrimitiveType type, uint32_t count) {
    // No index buffer is read here; the size of 2 only fills the format field.
    Send(pm4::PM4_DRAW_INDX_2, {Initiator(type, xenos::SourceSelect::kAutoIndex, 2, count)});
  }
  // Indices are big-endian numbers of 16 or 32 bits.
  template <class Index>
  void DrawIndexed(xenos::PrimitiveType type, const std::vector<Index>& indices) {
    // Draws that are still queued must read the old indices before these replace them.
    Execute();
    Write(kIndices, indices);
    DrawWrittenIndices(type, sizeof(Index), indices.size());
  }
  // Draws with whatever lies at kIndices, so the same indices can serve again without being
  // written anew.
  void DrawWrittenIndices(xenos::PrimitiveType type, size_t index_size, uint32_t count) {
    reg::DmaSize size{.index_count = count};
    size.endian = index_size == 2 ? xenos::Endian::k8in16 : xenos::Endian::k8in32;
    Send(pm4::PM4_DRAW_INDX_2, {Initiator(type, xenos::SourceSelect::kDMA, index_size, count),
                                kIndices, reg::ToWord(size)});
  }
  void Fill(float left, float top, float right, float bottom, float z = 0) {
    // Top left, top right and bottom left; the GPU derives the fourth corner of a rectangle.
    // Fill(0, 0, 32, 32) covers the target. Earlier packets are executed here, but this draw waits
    // for the next Execute.
    SetVertices({{left, top, z}, {right, top, z}, {left, bottom, z}});
    Draw(xenos::PrimitiveType::kRectangleList, 3);
  }

  // Resolves the target to kPicture, and clears it: colour and stencil to 0, depth to 1.
  void Resolve(xenos::TextureFormat format = xenos::TextureFormat::k_8_8_8_8, bool depth = false) {
    SendResolve(format, depth);
    Execute();
  }
  void SendResolve(xenos::TextureFormat format = xenos::TextureFormat::k_8_8_8_8,
                   bool depth = false) {
    // Depth is cleared either way, colour only when colour is the source.
    reg::CopyControl control{
        .source_is_depth = depth, .color_clear_enable = !depth, .depth_clear_enable = true};
    control.command = xenos::CopyCommand::kConvert;
    Set(control);
    reg::CopyDestInfo destination{};
    destination.format = format;
    Set(destination);
    Set(reg::CopyDestPitch{.pitch = kSize, .height = kSize});
    Set(reg::RB_COPY_DEST_BASE, kPicture);
    // Depth lies in the upper 24 bits, here at its maximum, and stencil in the lower 8, here 0.
    Set(reg::RB_DEPTH_CLEAR, 0xFFFFFF00);
    SetVertexBuffer(0, kResolveCorners, 6 * sizeof(float));
    // In copy mode the draw resolves the rectangle instead of rendering it. The mode is set back
    // afterwards, or later draws would resolve too.
    Set(reg::ModeControl{xenos::EdramMode::kCopy});
    Draw(xenos::PrimitiveType::kRectangleList, 3);
    Set(reg::ModeControl{xenos::EdramMode::kColorDepth});
  }
  // A texel of kPicture, as the CPU sees it.
  template <class Texel = uint32_t>
  Texel PictureAt(uint32_t x, uint32_t y) {
    // The picture is tiled, so the offset depends on the texel's size, given as a power of two: 4
    // bytes give 2, 8 bytes give 3. Texel must have the size of the resolved format.
    return *At<Texel>(kPicture + graphics::texture_layout::TiledOffset2D(
                                     x, y, kSize, std::countr_zero(sizeof(Texel))));
  }
  // The corner of kPicture as text, with a blank between the rows: . for black, R G B, W Y C M for
  // their sums, ? for the rest.
  std::string Sketch(uint32_t width, uint32_t height) {
    std::string sketch;
    for (uint32_t y = 0; y < height; ++y) {
      if (y) sketch += ' ';
      for (uint32_t x = 0; x < width; ++x) {
        const uint32_t color = PictureAt(x, y) & 0xFFFFFF, ones = color & 0x010101;
        // `ones` keeps the lowest bit of each channel, and the product restores the colour only if
        // every channel is 0 or 0xFF. The shifts gather the three bits into an index: 0x00FFFF
        // gives ones 0x000101, then 1 | 2 = 3, which is Y. 0x000080 gives ones 0, whose product
        // differs, so it becomes a question mark.
        sketch += color != ones * 0xFF ? '?' : ".RGYBMCW"[(ones | ones >> 7 | ones >> 14) & 7];
      }
    }
    return sketch;
  }

  // Shows kPicture, and ends the frame.
  void Swap(GuestTexture front_buffer = {}) {
    // Whatever base the caller passes is replaced; the other fields of the texture are kept.
    front_buffer.base = kPicture;
    SetTexture(0, front_buffer.Fetch());
    Send(pm4::PM4_SWAP, {0, kPicture, front_buffer.width, front_buffer.height});
    Execute();
  }

 private:
  static uint32_t Initiator(xenos::PrimitiveType type, xenos::SourceSelect source,
                            size_t index_size, uint32_t count) {
    reg::DrawInitiator initiator{};
    initiator.primitive_type = type;
    initiator.source_select = source;
    // The output path counts only in explicit mode.
    initiator.major_mode = xenos::MajorMode::kExplicit;
    // Every size other than 2 counts as 32 bits, just as in DrawWrittenIndices.
    initiator.index_format =
        index_size == 2 ? xenos::IndexFormat::kInt16 : xenos::IndexFormat::kInt32;
    initiator.index_count = count;
    return reg::ToWord(initiator);
  }
};

}  // namespace zub::test
