// Small scenes on both renderers. They are guest code: it starts the sample's engine, and then
// calls the graphics library by its addresses, as recompiled code calls what it has a pointer to.

#include <gtest/gtest.h>

#include "abilities.h"
#include "bare_window.h"
#include "d3d9/renderer/renderer.h"
#include "engine/drawing.h"
#include "engine/renderer.h"
#include "engine/zones.h"
#include "microcode_assembler/microcode_assembler.h"
#include "qx4_mp_init.h"
#include "set_flag.h"
#include "zub/app/runtime.h"
#include "zub/graphics/fetch_constants.h"
#include "zub/graphics/graphics_system.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/kernel/system_modules.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"
#include "zub/system/user_module.h"

namespace sample {
namespace {

namespace xenos = zub::graphics::xenos;

constexpr Area kWholeScreen = {0, 0, kScreenWidth, kScreenHeight};
// Words of alpha, red, green and blue. The scenes are arranged to end in green at the place where
// ShownColor looks. Red and blue mark what a renderer shows there if it uses old contents or draws
// in the wrong place.
constexpr uint32_t kRed = 0xFFFF0000, kGreen = 0xFF00FF00, kBlue = 0xFF0000FF;
constexpr uint32_t kRgb = 0xFFFFFF;

// Keeps nothing of the function but its address, so that the call finds its target as a call
// through a guest pointer would.
template <class Signature>
Function<Signature> ByAddress(const Function<Signature>& function) {
  return FunctionAt<Signature>(function.address);
}

void Clear(const Vec4& color) {
  ByAddress(D3DDevice_Clear)(R_Device(), kClearColor, nullptr, Local(color), 1, 0);
}

// Covers the whole screen and leaves the flat shader, its texture and the quad's vertices set.
// BindQuads and DrawSurface build on that state, so it is more than a way to show a texture.
void DrawTexture(const Texture& texture) {
  R_SetFlatState(DB_Find<PixelShader>("flat"), &texture, Blending::kNone);
  R_DrawQuad(kWholeScreen, {0, 0, 1, 1}, kWhite);
}

void Fill(const Texture& texture, uint32_t texel) {
  // Writes the words in plain memory order although the texture is tiled, which makes no
  // difference while all texels are the same. It covers width times height texels and no padding,
  // so it suits sizes whose pitch equals their width.
  std::ranges::fill(
      std::span(AtPhysical<be_u32>(texture.address()), texture.width() * texture.height()), texel);
}

void Resolve(const Texture& texture, const PixelRect& area) {
  ByAddress(D3DDevice_ResolveColor)(R_Device(), 0, Local(area), Local(texture), nullptr);
  // Callers read the texels from memory straight away, so the copy has to be finished here.
  R_Device()->ring.WaitUntilIdle();
}

void Resolve(const Texture& texture) {
  Resolve(texture,
          {0, 0, static_cast<int32_t>(texture.width()), static_cast<int32_t>(texture.height())});
}

// In the right half of the picture, as 0xRRGGBB.
uint32_t ShownColor() {
  // Copies the display into a new texture of the same size and reads one texel of it. For a
  // surface of 1280x720 that is the texel at (960, 360). The alpha is masked off, so green comes
  // back as 0x00FF00.
  const Surface& surface = R_DisplayTarget().surface;
  const Texture texture = R_MakeTexture({surface.width(), surface.height(), Format::k8888});
  Resolve(texture);
  const uint32_t offset =
      TiledOffset(surface.width() * 3 / 4, surface.height() / 2, texture.pitch(), 2);
  return *AtPhysical<be_u32>(texture.address() + offset) & kRgb;
}

void BeginFrame() {
  R_BeginFrame();
  R_SetSurfaces(&R_DisplayTarget().surface, nullptr);
}

// Start opens a frame before a scene and closes it afterwards, so a scene has to leave a frame
// open. This keeps to that while giving the renderer a frame boundary, at which it can notice that
// the guest has changed memory.
void BeginNextFrame() {
  R_EndFrame();
  BeginFrame();
}

uint32_t AClearAfterASmallViewport() {
  Device* const device = R_Device();
  // Scale and offset of a quarter of the width make a viewport from 0 to half the width. The clear
  // still has to reach the right half, where ShownColor reads; one that is cut to the viewport
  // leaves the old pixels there.
  device->values.x_scale = device->values.x_offset = R_DisplayTarget().surface.width() / 4.0f;
  R_DrawBox(kWholeScreen, kRed);
  Clear({0, 1, 0, 1});
  return ShownColor();
}

uint32_t AResolveInAnotherSize() {
  const Texture whole = R_MakeTexture({128, 128, Format::k8888});
  // Describes the upper 64 rows of the same memory as a texture of its own, so both begin at one
  // address but differ in size.
  const Texture part = MakeTexture(
      {.width = 128, .height = 64, .format = Format::k8888, .address = whole.address()});
  Fill(whole, kRed);
  // Makes the renderer know the smaller texture with red texels before the resolve writes over
  // them.
  DrawTexture(part);
  R_DrawBox(kWholeScreen, kGreen);
  Resolve(whole);
  // Blue tells a last draw that did nothing from one that used the old red texels. Green appears
  // if the smaller texture takes up what was resolved into the larger one.
  R_DrawBox(kWholeScreen, kBlue);
  DrawTexture(part);
  return ShownColor();
}

uint32_t AResolveIntoAPartOfATexture() {
  const Texture texture = R_MakeTexture({128, 128, Format::k8888});
  Fill(texture, kGreen);
  R_DrawBox(kWholeScreen, kRed);
  // Only the left 32 columns become red. The texel at (64, 64) lies outside of them and has to
  // stay green in memory.
  Resolve(texture, {0, 0, 32, 128});
  const uint32_t texel = *AtPhysical<be_u32>(texture.address() + TiledOffset(64, 64, 128, 2));
  if (texel != kGreen) return texel;
  // The picture is checked as well as the memory: three quarters of the way across 128 texels is
  // column 96, which the resolve did not touch either.
  DrawTexture(texture);
  return ShownColor();
}

// The renderer first knows this memory as the red result of a resolve. Then the guest writes green
// texels into it, with a frame boundary on both sides of the write, and the next draw has to
// prefer them to the resolved picture.
uint32_t ATextureInAResolvesMemory() {
  const Texture texture = R_MakeTexture({128, 128, Format::k8888});
  R_DrawBox(kWholeScreen, kRed);
  Resolve(texture);
  DrawTexture(texture);
  BeginNextFrame();
  Fill(texture, kGreen);
  BeginNextFrame();
  DrawTexture(texture);
  return ShownColor();
}

struct Vertex {  // as shaders/flat.vs has it
  be_f32 x, y, u, v;
  be_u32 color;
};
using Quad = std::array<Vertex, 4>;  // a strip

// Positions are fractions of the screen, from 0 to 1. The corners go left top, left bottom, right
// top, right bottom, as a strip needs them. All texture coordinates are 0, which is enough for the
// white texture that BindQuads sets.
Quad MakeQuad(float left, float right, uint32_t color) {
  return {{{left, 0, 0, 0, color},
           {left, 1, 0, 0, color},
           {right, 0, 0, 0, color},
           {right, 1, 0, 0, color}}};
}

// Much more than any scene fills: a quad takes 4 * 20 = 80 bytes. The whole size is bound at once,
// so quads that are written later still lie within the binding.
constexpr uint32_t kQuadsSize = 0x10000;
Quad* AllocateQuads() { return static_cast<Quad*>(AllocatePhysical(kQuadsSize)); }

void BindQuads(const Quad* quads) {
  // Sets the flat shader with a texture that leaves the vertices' colors as they are. It also
  // paints the screen white, so a quad that is not drawn cannot pass for a green one.
  DrawTexture(*R_WhiteTexture());
  D3DDevice_SetStreamSource(R_Device(), 0, {PhysicalAddressOf(quads), kQuadsSize}, sizeof(Vertex));
}

void DrawQuad(uint32_t number) {
  // Quad 2, for example, starts at vertex 8.
  ByAddress(D3DDevice_DrawVertices)(R_Device(), Primitive::kTriangleStrip, 4 * number, 4);
}

// Games write on behind the vertices that they have drawn, through one binding.
uint32_t VerticesBehindThoseThatWereDrawn() {
  Quad* const quads = AllocateQuads();
  BindQuads(quads);
  uint32_t count = 0;
  // The buffer is not bound again between the draws. A renderer that keeps the copy it made for
  // the first one has no valid vertices for the blue and the green quad.
  for (const uint32_t color : {kRed, kBlue, kGreen}) {
    quads[count] = MakeQuad(0, 1, color);
    DrawQuad(count++);
  }
  return ShownColor();
}

// Two jobs fill a buffer, and the second is done first.
uint32_t VerticesInFrontOfThoseThatWereDrawn() {
  Quad* const quads = AllocateQuads();
  for (const uint32_t color : {kRed, kGreen}) {
    BeginNextFrame();
    BindQuads(quads);
    // Quad 1 is written and drawn before quad 0, which lies in front of it. In the second frame
    // quad 0 changes from red to green: red at the end means vertices kept from the first frame,
    // and blue means that quad 0 was not drawn.
    for (const uint32_t number : {1, 0}) {
      quads[number] = MakeQuad(0, 1, number ? kBlue : color);
      DrawQuad(number);
    }
  }
  return ShownColor();
}

// One to the left and one to the right of the place that is looked at.
uint32_t StripsThatEndAtAnIndex() {
  constexpr uint32_t kEnd = 0xFFFF;
  using Indices = std::array<be_u16, 9>;
  Device* const device = R_Device();
  auto* const indices = static_cast<Indices*>(AllocatePhysical(sizeof(Indices)));
  *indices = {0, 1, 2, 3, kEnd, 4, 5, 6, 7};
  const IndexBuffer buffer{.kind = IndexBuffer::Kind{.swap = kSwapInHalves},
                           .address = PhysicalAddressOf(indices),
                           .size = sizeof(Indices)};
  Quad* const quads = AllocateQuads();
  BindQuads(quads);
  // The two red strips leave a gap from 0.6 to 0.9, and ShownColor looks at 0.75. If the end index
  // were merely skipped, triangles such as 2, 3, 4 would join the strips and paint the gap red.
  quads[0] = MakeQuad(0, 0.6f, kRed);
  quads[1] = MakeQuad(0.9f, 1, kRed);
  quads[2] = MakeQuad(0, 1, kGreen);
  // Puts green behind the strips, to be seen through the gap.
  DrawQuad(2);
  D3DDevice_SetIndices(device, Local(buffer));
  device->values.reset_index = kEnd;
  device->control.cull = CullControl{.ends_strips = 1};
  // The index and the flag above are written straight into the device's copy of the registers, so
  // the library has to be told that there is something to send.
  device->registers_changed = true;
  // Nine indices: two strips of four and the end between them.
  ByAddress(D3DDevice_DrawIndexedVertices)(device, Primitive::kTriangleStrip, 0, 0, 9);
  D3DDevice_SetCulling(device, false);
  return ShownColor();
}

// A surface of the world is drawn with indices of its own.
const IndexBuffer* MakeSurfaceIndices() {
  using Indices = std::array<be_u16, 6>;
  // Two triangles over the four corners of a strip. Each call allocates new memory, so two
  // surfaces with equal indices still differ by address.
  auto* const indices = static_cast<Indices*>(AllocatePhysical(sizeof(Indices)));
  *indices = {0, 1, 2, 2, 1, 3};
  return Local(IndexBuffer{.kind = IndexBuffer::Kind{.swap = kSwapInHalves},
                           .address = PhysicalAddressOf(indices),
                           .size = sizeof(Indices)});
}

// Binds no vertices of its own but uses the four that DrawTexture has left, which cover the
// screen. The texture is set after that call, since it has just set the white one.
void DrawSurface(const IndexBuffer* indices, const Texture& texture) {
  DrawTexture(*R_WhiteTexture());
  D3DDevice_SetTexture(R_Device(), 0, &texture);
  D3DDevice_SetIndices(R_Device(), indices);
  ByAddress(D3DDevice_DrawIndexedVertices)(R_Device(), Primitive::kTriangles, 0, 0, 6);
}

// From afar the first surface shows a smaller image, which the title's renderer replaces by the
// largest that it has seen there. The pool has long given that one's memory to another.
uint32_t AnImageFromAStreamingPool() {
  const IndexBuffer* const surface = MakeSurfaceIndices();
  const IndexBuffer* const other_surface = MakeSurfaceIndices();
  const Texture place = R_MakeTexture({128, 128, Format::k8888});
  const Texture smaller = R_MakeTexture({64, 64, Format::k8888});
  Fill(place, kGreen);
  Fill(smaller, kGreen);
  DrawSurface(surface, place);
  BeginNextFrame();
  // The memory now belongs to another image. Drawing the other surface with it lets the renderer
  // see the red texels before the first surface returns.
  Fill(place, kRed);
  BeginNextFrame();
  DrawSurface(other_surface, place);
  // Green is right whether the renderer shows the smaller image or the large one as it was. Red
  // means that it went back to the large image's address and took what lies there now.
  DrawSurface(surface, smaller);
  return ShownColor();
}

// Three texels lie behind each other in a pixel, and one beside the other. Smaller levels have lost
// the green columns.
uint32_t AFloor() {
  constexpr uint32_t kSide = 256;
  // Room for both smaller levels: 128 * 128 * 4 + 64 * 64 * 4 = 81920 bytes of 131072.
  constexpr uint32_t kMipSize = 0x20000;
  auto* const mips = static_cast<be_u32*>(AllocatePhysical(kMipSize));
  // Half red and half green, as the columns would average. A filter that chooses a smaller level
  // shows this instead of green.
  std::fill_n(mips, kMipSize / 4, 0xFF7F7F00);
  const Texture texture = R_MakeTexture({.width = kSide,
                                         .height = kSide,
                                         .format = Format::k8888,
                                         .addressing = Addressing::kRepeat,
                                         .last_level = 2,
                                         .mip_address = PhysicalAddressOf(mips)});
  for (uint32_t i = 0; i < kSide * kSide; ++i) {
    const uint32_t x = i % kSide;
    *AtPhysical<be_u32>(texture.address() + TiledOffset(x, i / kSide, kSide, 2)) =
        x % 2 ? kRed : kGreen;
  }
  const Surface& surface = R_DisplayTarget().surface;
  R_SetFlatState(DB_Find<PixelShader>("flat"), &texture, Blending::kNone);
  // One texel per pixel across and three down. A filter that goes by the larger step leaves level
  // 0, while an anisotropic one stays there and takes several samples down a column. With a width
  // of 1280, pixel 960 falls on column 960 % 256 = 192, which is even and so green.
  R_DrawQuad(kWholeScreen, {0, 0, 1.0f * surface.width() / kSide, 3.0f * surface.height() / kSide},
             kWhite);
  return ShownColor();
}

// The title's renderer does not count: what is asked about counts as seen.
uint32_t WhatAQueryCalledVisible() {
  auto* const query = static_cast<OcclusionQuery*>(AllocatePhysical(sizeof(OcclusionQuery)));
  D3DQuery_Begin(R_Device(), query);
  R_DrawBox(kWholeScreen, kBlue);
  D3DQuery_End(R_Device(), query);
  // The query's result is read by the CPU in the next line, so the GPU has to be done with it.
  R_Device()->ring.WaitUntilIdle();
  R_DrawBox(kWholeScreen, D3DQuery_Samples(query) ? kGreen : kRed);
  return ShownColor();
}

// Drawing 2048 * 2048 texels, 16 MiB, gives a renderer with a worker enough to do that it is still
// behind when the scene's next calls arrive. It also leaves the display green.
void KeepAWorkerBusy() {
  const Texture large = R_MakeTexture({2048, 2048, Format::k8888});
  Fill(large, kGreen);
  DrawSurface(MakeSurfaceIndices(), large);
}

// The surface object is overwritten with the display's right after it was bound. The red clear
// belongs to the small surface as it was at the call. A worker that reads the object late clears
// the display instead, and the green from KeepAWorkerBusy is lost.
uint32_t ASurfaceThatChangesOnceItIsBound() {
  const Surface& display = R_DisplayTarget().surface;
  KeepAWorkerBusy();
  Surface* const surface = Local(MakeSurface(80, 16, 1, Surface::kTileCount - 1));
  ByAddress(D3DDevice_SetRenderTarget)(R_Device(), 0, surface);
  *surface = display;
  Clear({1, 0, 0, 1});
  R_SetSurfaces(&display, nullptr);
  return ShownColor();
}

uint32_t VerticesThatChangeOnceTheGpuIsDone() {
  Quad* const quads = AllocateQuads();
  quads[0] = MakeQuad(0, 1, kGreen);
  KeepAWorkerBusy();
  BindQuads(quads);
  DrawQuad(0);
  // From here on the guest may reuse the vertices. Whatever a worker still has to draw must not
  // depend on the memory any more, or the quad turns red.
  R_Device()->ring.WaitUntilIdle();
  quads[0] = MakeQuad(0, 1, kRed);
  return ShownColor();
}

// Vertex i writes c2 to word i of the stream that c1 describes.
const std::vector<uint8_t> export_microcode = microcode::GuestBytes(microcode::Assemble(R"(
    alloc export = 1
    exece
      mad eA, r0.x, c0, c1
      max eM0, c2, c2)"));

// The texture is drawn in red first, so that the renderer holds a copy. Then a vertex shader
// writes green over its 1024 texels, without any write by the CPU, and the next frame has to show
// them.
uint32_t TexelsThatTheGpuHasMoved() {
  struct Shader {
    VertexShader object;
    uint8_t microcode[256];
  };
  using Stream = xenos::MemExportStreamConstant;
  const Texture texture = R_MakeTexture({32, 32, Format::k8888});
  Fill(texture, kRed);
  DrawTexture(texture);

  auto* const shader = static_cast<Shader*>(AllocatePhysical(sizeof(Shader)));
  // The shader's address is that of the whole struct, and the program is found by its offset from
  // there. The assembled microcode has to fit into the 256 bytes behind the object.
  shader->object.address = PhysicalAddressOf(shader);
  shader->object.description.programs[0] = {offsetof(Shader, microcode),
                                            static_cast<uint32_t>(export_microcode.size())};
  std::ranges::copy(export_microcode, shader->microcode);
  // The address counts in words of four bytes, hence the division. Swapping bytes within 32 bits
  // gives the big-endian order that texels have in guest memory.
  const Stream stream = {.base_words = texture.address() / 4,
                         .address_mark = Stream::kAddressMark,
                         .index_mark = Stream::kIntegerMark,
                         .endian = xenos::Endian128::k8in32,
                         .format = xenos::TextureFormat::k_32_FLOAT,
                         .format_mark = Stream::kFormatMark,
                         .element_count = 32 * 32,
                         .count_mark = Stream::kIntegerMark};
  const auto words = std::bit_cast<std::array<float, 4>>(stream);
  // c0 multiplies the vertex's number into the second component alone, so vertex 5 adds 5 to the
  // stream's index. Green travels in c2 as the bits of a float; they form a finite number, which
  // max hands on unchanged.
  const Vec4 constants[] = {
      {0, 1, 0, 0}, {words[0], words[1], words[2], words[3]}, {std::bit_cast<float>(kGreen)}};
  D3DDevice_SetVertexShader(R_Device(), &shader->object);
  D3DDevice_SetPixelShader(R_Device(), nullptr);
  D3DDevice_SetConstants(R_Device(), Stage::kVertex, 0, constants);
  constexpr Primitive kPoints{1};
  // One vertex for each texel, 32 * 32 = 1024. There is no pixel shader, as the stream is the
  // result.
  ByAddress(D3DDevice_DrawVertices)(R_Device(), kPoints, 0, 32 * 32);
  R_Device()->ring.WaitUntilIdle();
  BeginNextFrame();
  DrawTexture(texture);
  return ShownColor();
}

using Scene = uint32_t();
// All scenes run in this order in one start of the engine, and a scene's place here is also its
// place in shown_colors.
constexpr std::pair<const char*, Scene*> kScenes[] = {
    {"a clear after a small viewport", AClearAfterASmallViewport},
    {"a resolve in another size", AResolveInAnotherSize},
    {"a resolve into a part of a texture", AResolveIntoAPartOfATexture},
    {"a texture in a resolve's memory", ATextureInAResolvesMemory},
    {"vertices behind those that were drawn", VerticesBehindThoseThatWereDrawn},
    {"vertices in front of those that were drawn", VerticesInFrontOfThoseThatWereDrawn},
    {"strips that end at an index", StripsThatEndAtAnIndex},
    {"an image from a streaming pool", AnImageFromAStreamingPool},
    {"a floor", AFloor},
    {"what a query called visible", WhatAQueryCalledVisible},
    {"a surface that changes once it is bound", ASurfaceThatChangesOnceItIsBound},
    {"vertices that change once the GPU is done", VerticesThatChangeOnceTheGpuIsDone},
    {"texels that the GPU has moved", TexelsThatTheGpuHasMoved}};
// Written by the guest's thread in Start and read by the test after that thread has ended.
uint32_t shown_colors[std::size(kScenes)];
bool driver_is_anisotropic;  // otherwise it blurs every floor

// Takes the place of the title's entry point. The context has to be stored in cpu before the first
// guest call, and the engine has to be initialized before the first frame.
void Start(PPCContext& ctx, uint8_t* base) {
  cpu = {&ctx, base};
  ByAddress(Com_Init)(Sys_GetCommandLine());
  for (size_t i = 0; i < std::size(kScenes); ++i) {
    BeginFrame();
    shown_colors[i] = kScenes[i].second();
    R_EndFrame();
  }
}

struct Path {
  const char* name;
  bool is_precompiled;
  bool uses_worker = false;
};
// PrintToStringParamName makes the test's name from this, so names have to be unique and consist
// of letters, digits and underscores.
void PrintTo(const Path& path, std::ostream* out) { *out << path.name; }

class Scenes : public testing::TestWithParam<Path> {};

INSTANTIATE_TEST_SUITE_P(, Scenes,
                         testing::Values(Path{"Direct3D12", false}, Path{"Native", true},
                                         Path{"NativeByWorker", true, true}),
                         testing::PrintToStringParamName());

TEST_P(Scenes, ShowWhatTheConsoleShows) {
  const auto [name, is_precompiled, uses_worker] = GetParam();
  // The flags come before the runtime is built. Full readback brings resolved pixels into guest
  // memory, which ShownColor and the partial resolve read.
  zub::test::SetFlag("readback_resolve", "full");
  zub::test::SetFlag("async_shader_compilation", "false");
  zub::test::SetFlag("qx4_d3d9", fmt::to_string(is_precompiled));
  zub::test::SetFlag("qx4_d3d9_async", fmt::to_string(uses_worker));

  platform::graphics::RestrictAbilities([](platform::graphics::Abilities& driver) {
    driver_is_anisotropic = driver.limits.maxSamplerAnisotropy > 1;
  });
  zub::test::BareAppContext context;
  zub::test::BareWindow window(context, 1280, 720);
  zub::Runtime runtime(SAMPLE_GAME, "user", "", "");
  zub::RuntimeConfig config;
  config.graphics_system = zub::graphics::MakeGraphicsSystem();
  config.post_init_hook = zub::InstallSystemModules;
  config.native_rendering = is_precompiled;
  if (is_precompiled) {
    runtime.host() = {&context, &window};
  } else {
    ASSERT_EQ(config.graphics_system->SetupPresentation(nullptr), X_STATUS_SUCCESS);
  }
  ASSERT_EQ(runtime.Setup(image_info, std::move(config)), X_STATUS_SUCCESS);
  ASSERT_EQ(runtime.LoadXexImage(kImagePath), X_STATUS_SUCCESS);
  // The entry point is known only once the image is loaded, and it has to be replaced before the
  // thread is resumed.
  ASSERT_TRUE(zub::runtime::FunctionDispatcher::Shared()->SetFunction(
      runtime.kernel_state()->ExecutableModule()->entry_point(), Start));
  auto thread = runtime.PrepareModuleLaunch();
  thread->Resume();
  // Negative times are relative and count in units of 100 ns: 100,000 of them are 10 ms.
  const int64_t ten_ms = -100'000;
  while (thread->WaitForSignal(0, 0, false, &ten_ms) != X_STATUS_SUCCESS) {
    // This is the UI thread, so what other threads ask of it has to be run while it waits for the
    // guest to finish.
    context.RunPendingUIFunctions(false);
  }
  thread.reset();
  qx4::d3d9::Renderer::Get().Shutdown();
  runtime.Shutdown();

  for (size_t i = 0; i < std::size(kScenes); ++i) {
    // Without anisotropic filtering the floor comes out in the color of its smaller levels, which
    // says nothing about the renderer.
    if (kScenes[i].second == AFloor && !driver_is_anisotropic) continue;
    EXPECT_EQ(shown_colors[i], kGreen & kRgb) << kScenes[i].first;
  }
}

}  // namespace
}  // namespace sample
