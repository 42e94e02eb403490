// The title's own renderer with a guest's Direct3D library before it, for tests and benchmarks: a
// device's record, a few shaders, and a quad that covers a picture of 64 x 64 pixels.
#pragma once

#include <algorithm>
#include <array>
#include <string>
#include <string_view>

#include "../bare_window.h"
#include "back_buffer.h"
#include "d3d9/guest_shader.h"
#include "d3d9/renderer/renderer.h"
#include "shader_cache_packer/shader_cache_packer.h"
#include "zub/memory/memory.h"

namespace zub::test {

namespace d3d9 = qx4::d3d9;
namespace xenos = graphics::xenos;
namespace reg = graphics::reg;

// Plays the part of the guest's library: it builds the library's records in guest memory, changes
// the device's record as library calls would, and passes guest addresses to the renderer. The
// constructor prepares shaders, target, front buffer and quad; Start then initializes the
// renderer, and must succeed before anything is drawn, cleared or swapped. Draw hands over the
// changed constants first, and Swap resolves, presents and returns the picture. The shader cache
// is registered globally, so scenes must not overlap in time.
class LibraryScene {
 public:
  static constexpr uint32_t kSize = 64;
  static constexpr auto kTriangles = xenos::PrimitiveType::kTriangleList;
  static constexpr uint32_t kColorConstant = 3;

  // One allocation seen three ways: records refer to each other by `address`, fetch constants and
  // the index buffer's data need `physical`, and tests read and write through `host`.
  template <class T>
  struct Object {
    T* operator->() const { return host; }
    T& operator*() const { return *host; }

    uint32_t address;
    uint32_t physical;
    T* host;
  };

  struct Vertex {
    be_f32 x, y, z, u, v;
  };
  struct Declaration {
    d3d9::GuestVertexDeclaration header;
    d3d9::GuestVertexDeclaration::Element elements[2];
  };
  // A shader's header with all that it refers to, in one allocation, so that MakeShader can
  // express the references as offsets within this structure.
  template <class Header>
  struct Shader {
    Header header;
    d3d9::GuestShaderDescription::Program program;
    d3d9::GuestShaderDescription::LiteralTable literal_table;
    d3d9::GuestShaderDescription::LiteralEntry literal_entry;
    std::array<char, 16> microcode;
    d3d9::GuestVector literal;  // the stage's last constant
  };
  using VertexShader = Object<Shader<d3d9::GuestVertexShader>>;
  using PixelShader = Object<Shader<d3d9::GuestPixelShader>>;
  using Texels = std::array<be_u32, kSize * kSize>;  // 0xAARRGGBB
  struct Texture {
    Object<d3d9::GuestTexture> object;
    Object<Texels> texels;
  };

  // A shader's name is its microcode.
  static shader_cache_packer::PackedCache PackShaders() {
    // The name is padded with zeros to 16 bytes, the size of Shader::microcode. A longer name
    // would be cut here and would overrun that array in MakeShader.
    const auto twin = [](std::string name, std::string text) {
      std::vector<uint8_t> microcode(name.begin(), name.end());
      microcode.resize(16);
      return shader_cache_packer::Twin{name, microcode, text};
    };
    // The start of each vertex shader: it passes the texture coordinates on and leaves the
    // position, o0, to the text that is appended.
    const std::string vertex_header = R"(vs_3_0
        dcl_position v0
        dcl_texcoord v1
        dcl_position o0
        dcl_texcoord0 o1
        mov o1, v1
        )";
    // "moved" adds guest0 to the position before the view's scale and offset; MoveRight uses this,
    // doubling its distance because the picture is 2 units wide there. "color" returns guest3,
    // which SetColor sets, but opaque blue if its alpha is negative. "literal" returns the pixel
    // stage's last constant, which MakeShader describes in the literal table. "untranslated" has
    // microcode but no text.
    const shader_cache_packer::Twin twins[] = {
        twin("moved", vertex_header + R"(add r0, v0, guest0
            mul r1.xyz, r0, view_scale
            mad r0.xyz, r0.w, view_offset, r1
            mov o0, r0)"),
        twin("transformed", vertex_header + R"(dp4 o0.x, v0, guest0
            dp4 o0.y, v0, guest1
            dp4 o0.z, v0, guest2
            dp4 o0.w, v0, guest3)"),
        twin("unmapped", vertex_header + "mova a0.x, v0.z\n add o0, v0, guest0[a0.x]"),
        twin("color", R"(ps_3_0
            def c200, 1, 0, -1, 0.5
            mov r1, c200.yxyx
            mov r0, guest3
            cmp oC0, r0.w, r0, c200.yyxx)"),
        twin("textured", R"(ps_3_0
            dcl_texcoord0 v0.xy
            dcl_2d s0
            texld r0, v0, s0
            mul oC0, r0, guest3)"),
        twin("two textures", R"(ps_3_0
            dcl_texcoord0 v0.xy
            dcl_2d s0
            dcl_2d s1
            texld r1, v0, s0
            texld r0, v0, s1
            mad oC0, r0, guest3, r1)"),
        twin("literal", "ps_3_0\n mov oC0, guest255"),
        twin("support", R"(ps_3_0
            def c200, 0.1, 16, 0, 0
            dcl_2d s0
            mov r0, alpha_reference.x
            mov r1, c200
            mul r0.y, r1.x, alpha_function.x
            if_gt r1.y, r1.x
            endif
            mul r0.z, r1.y, texel_size0.x
            mov oC0, r0)"),
        twin("untranslated", "")};
    return shader_cache_packer::Pack(twins);
  }

  LibraryScene() {
    // This has to happen before Start, where the renderer is initialized.
    d3d9::registered_shader_cache = {cache.compressed, cache.decompressed_size, cache.index,
                                     cache.remaps};
    // Every Make below allocates from this memory, so it comes first.
    memory.Initialize();
    device = Make<d3d9::GuestDevice>();
    device->color_masks = 0xF;
    SetBlending(xenos::BlendFactor::kOne, xenos::BlendFactor::kZero);
    device->viewport_control = reg::ViewportTransformControl{1, 1, 1, 1};
    // Maps positions from -1 to 1 onto pixels, with y turned over: (-1, 1) becomes (0, 0), and (1,
    // -1) becomes (64, 64).
    device->x_scale = device->x_offset = device->y_offset = kSize / 2;
    // Made a float before the minus sign, since negating the unsigned 32 would wrap around.
    device->y_scale = -float{kSize / 2};
    device->vertex_shader = MakeVertexShader("moved").address;
    device->pixel_shader = MakePixelShader("color").address;
    color = Make<d3d9::GuestVector>();
    target = MakeSurface(kSize, 0);
    front_buffer = MakeTexture(0);
    MakeQuad();
  }
  // The renderer is only referred to here and lives on, so it is shut down while the window and
  // the guest memory still exist: members go after this body.
  ~LibraryScene() { renderer.Shutdown(); }

  // Flags and the cache may be changed until then.
  bool Start() {
    if (!renderer.Initialize(&window)) return false;
    renderer.SetRenderTarget(0, target.address);
    Clear({});
    return true;
  }

  // Objects

  template <class T>
  Object<T> Make() {
    // Each object begins on a page of its own. Textures depend on it, as their fetch constant
    // holds only the page number of the texels.
    const uint32_t address =
        memory.AllocKernelMemory(sizeof(T), 0x1000, memory::kKernelMemoryPhysical);
    return {address, memory.PhysicalAddressOf(address), memory.TranslateVirtual<T>(address)};
  }

  VertexShader MakeVertexShader(std::string_view name) {
    // The last of the 256 vertex constants. Pixel constants are numbered on from 256, so their
    // last is 511.
    return MakeShader<d3d9::GuestVertexShader>(name, 255);
  }
  PixelShader MakePixelShader(std::string_view name) {
    return MakeShader<d3d9::GuestPixelShader>(name, 511);
  }

  Object<d3d9::GuestSurface> MakeSurface(uint32_t size, uint32_t first_tile) {
    const auto surface = Make<d3d9::GuestSurface>();
    surface->info = reg::ColorInfo{.base_tile = first_tile};
    // Sides are stored less one: 64 becomes 63.
    surface->size = d3d9::GuestSurface::Size{0, size - 1, size - 1};
    return surface;
  }

  Texture MakeTexture(uint32_t texel) {
    const Texture texture = {Make<d3d9::GuestTexture>(), Make<Texels>()};
    texture.texels->fill(texel);
    // Sizes are stored less one and the pitch in units of 32 texels, here 2. The octal swizzle has
    // three bits for each channel, red lowest: red takes component 2, green 1, blue 0 and alpha 3,
    // which suits texels of the form 0xAARRGGBB.
    const xenos::TextureFetchConstant fetch = {.type = xenos::FetchConstantType::kTexture,
                                               .pitch_div_32 = kSize / 32,
                                               .format = xenos::TextureFormat::k_8_8_8_8,
                                               .endian = xenos::Endian::k8in32,
                                               .base_page = texture.texels.physical >> 12,
                                               .size_2d = {kSize - 1, kSize - 1},
                                               .swizzle = 03012,
                                               .dimension = xenos::DataDimension::k2D};
    std::ranges::copy(std::bit_cast<std::array<uint32_t, 6>>(fetch), texture.object->fetch.begin());
    return texture;
  }

  // The library's calls

  void SetConstant(d3d9::Stage stage, uint32_t constant, const d3d9::Vector& value) {
    std::ranges::copy(value, device->constants[stage][constant].begin());
    // One bit stands for four constants, counted from the top: 0 to 3 set bit 63, 4 to 7 bit 62,
    // and 252 to 255 bit 0. Without its bit a change would not be announced to the renderer.
    device->dirty_masks[stage] |= uint64_t{1} << (63 - constant / 4);
  }
  void SetColor(const d3d9::Vector& value) {
    SetConstant(d3d9::kPixelStage, kColorConstant, value);
  }
  // The distance is in widths of the picture.
  void MoveRight(float distance) { SetConstant(d3d9::kVertexStage, 0, {2 * distance}); }
  void SetBlending(xenos::BlendFactor source, xenos::BlendFactor destination) {
    // The arguments govern colour only; the source factor of alpha is one whatever is passed.
    device->blend_control = reg::BlendControl{.color_source = source,
                                              .color_dest = destination,
                                              .alpha_source = xenos::BlendFactor::kOne};
  }
  void SetVertices(uint32_t address, uint32_t size) {
    // Stream 0 is read through the last fetch constant. The low bits of the first word mark a
    // vertex fetch, and those of the second ask for a swap of bytes in 32 bits, as the vertices
    // are big-endian. Address and size must therefore be multiples of 4.
    device->vertex_fetch.back() = {address | 3, size | 2};
  }

  // What the library does before it draws.
  void Flush() {
    // The renderer has to see the masks before they are emptied, or the changes since the last
    // draw would be lost.
    renderer.CaptureDirtyMasks(device.address);
    device->dirty_masks = {};
  }
  void Draw() {
    Flush();
    // Six indices make the quad's two triangles.
    renderer.DrawIndexed(device.address, kTriangles, 0, 0, 6);
  }
  void Clear(const d3d9::Vector& value, uint32_t flags = 0xF) {
    // The renderer takes the colour by guest address, so it is put into a record that every Clear
    // overwrites.
    std::ranges::copy(value, color->begin());
    renderer.Clear(flags, 0, color.address, 1, 0);
  }
  void Resolve(const Texture& texture) {
    renderer.Resolve(texture.object.address, 0, 0, 0, 0, 0, 0);
  }

  // The next frame begins black.
  BackBuffer Swap() {
    Resolve(front_buffer);
    renderer.Present();
    // The picture is taken after Present and before the next frame begins, so the clear below
    // cannot reach it.
    const BackBuffer picture(*renderer.device());
    renderer.BeginFrame();
    Clear({});
    return picture;
  }
  // The colour in the middle of a frame with one draw.
  uint32_t DrawnColor() {
    Draw();
    return Swap().At(kSize / 2, kSize / 2);
  }

  memory::Memory memory;
  BareAppContext context;
  BareWindow window{context, kSize, kSize};
  shader_cache_packer::PackedCache cache = PackShaders();
  // Shared by all scenes, so state that a test changes in it can outlast the scene.
  d3d9::Renderer& renderer = d3d9::Renderer::Get();

  Object<d3d9::GuestDevice> device;
  Object<d3d9::GuestSurface> target;
  Texture front_buffer;
  Object<std::array<Vertex, 4>> vertices;  // a strip
  Object<std::array<be_u16, 6>> indices;
  Object<d3d9::GuestIndexBuffer> index_buffer;
  Object<Declaration> declaration;

 private:
  template <class Header>
  Object<Shader<Header>> MakeShader(std::string_view name, uint16_t literal_register) {
    using Whole = Shader<Header>;
    // The program and the literal table are found relative to the description, but the microcode
    // and the literal relative to the start of the shader. Hence only the first two offsets have
    // this subtracted.
    constexpr uint32_t kDescription = offsetof(Header, description);
    const Object<Whole> shader = Make<Whole>();
    shader->header.base_address = shader.address;
    shader->header.description.variants[0].program_offset = offsetof(Whole, program) - kDescription;
    shader->header.description.literal_table_offset = offsetof(Whole, literal_table) - kDescription;
    shader->program = {offsetof(Whole, microcode), sizeof(Whole::microcode)};
    shader->literal_table.entries_size = sizeof(Whole::literal_entry);
    // Loads four floats into the stage's last constant, from `literal`. A test sets that value in
    // the shader it gets back.
    shader->literal_entry = {literal_register, 4, offsetof(Whole, literal)};
    std::ranges::copy(name, shader->microcode.begin());
    return shader;
  }

  void MakeQuad() {
    using Type = d3d9::GuestVertexDeclaration::Type;
    // Top left, top right, bottom left, bottom right, with texture coordinates from (0, 0) to (1,
    // 1). The order is that of a strip, and the indices below depend on it.
    vertices = Make<std::array<Vertex, 4>>();
    *vertices = {{{-1, 1, 0, 0, 0}, {1, 1, 0, 1, 0}, {-1, -1, 0, 0, 1}, {1, -1, 0, 1, 1}}};
    SetVertices(vertices.physical, sizeof(*vertices));
    // Five floats of 4 bytes are 20 bytes, so the stride is 5 words.
    device->stream_stride_words[0] = sizeof(Vertex) / 4;

    // The second element starts at byte 12, behind the three floats of the position. A change to
    // Vertex has to be repeated here.
    declaration = Make<Declaration>();
    *declaration = {{.element_count = 2},
                    {{0, 0, Type{xenos::TextureFormat::k_32_32_32_FLOAT}, 0, D3DDECLUSAGE_POSITION},
                     {0, 12, Type{xenos::TextureFormat::k_32_32_FLOAT}, 0, D3DDECLUSAGE_TEXCOORD}}};
    device->vertex_declaration = declaration.address;

    // Two triangles, 0 1 2 and 2 1 3, which share the edge between vertices 1 and 2 and wind the
    // same way.
    indices = Make<std::array<be_u16, 6>>();
    *indices = {0, 1, 2, 2, 1, 3};
    index_buffer = Make<d3d9::GuestIndexBuffer>();
    // The data is given by physical address, while the device refers to the record by its virtual
    // one.
    index_buffer->address = indices.physical;
    index_buffer->size = sizeof(*indices);
    device->index_buffer = index_buffer.address;
  }

  Object<d3d9::GuestVector> color;
};

}  // namespace zub::test
