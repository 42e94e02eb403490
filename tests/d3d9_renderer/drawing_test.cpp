// From the library's calls to pixels, with the draw worker and without.

#include <functional>

#include "recording/constant_binding_store.h"
#include "recording/draw_recording.h"
#include "scene_fixture.h"
#include "validation.h"

namespace zub::test {
namespace {

using d3d9::kPixelStage;
using d3d9::kVertexStage;

// Runs each test twice, with the draw worker and with calls carried out at once. Both have to give
// the same pixels, and neither may draw a complaint from the device's validation.
class Drawing : public SceneFixture, public testing::WithParamInterface<bool> {
  void SetUp() override {
    // Validation and the flag come before the start, so the device is watched from its making and
    // the worker is chosen in time.
    test_device::BeginValidation();
    FLAGS(qx4_d3d9_async) = GetParam();
    ASSERT_TRUE(Start());
  }
  void TearDown() override { EXPECT_EQ(test_device::ValidationComplaints(), ""); }
};

INSTANTIATE_TEST_SUITE_P(, Drawing, testing::Bool(),
                         [](const auto& info) { return info.param ? "Worker" : "AtOnce"; });

TEST_P(Drawing, AllFourFormsComeInTheGuestsOrder) {
  constexpr auto kStrip = xenos::PrimitiveType::kTriangleStrip;
  // The same two triangles as the 16-bit indices. The calls below pass 1 with the narrow ones and
  // 6 with these.
  const auto wide_indices = Make<std::array<be_u32, 6>>();
  *wide_indices = {0, 1, 2, 2, 1, 3};
  // The indexed form comes first, in the middle and last, so the guest's own buffers have to
  // return after calls that brought theirs along.
  const std::function<void()> forms[] = {
      [&] { renderer.DrawIndexed(device.address, kTriangles, 0, 0, 6); },
      [&] { renderer.Draw(device.address, kStrip, 0, 4); },
      [&] { renderer.DrawUP(device.address, kStrip, 4, vertices.address, sizeof(Vertex)); },
      [&] { renderer.DrawIndexed(device.address, kTriangles, 0, 0, 6); },
      [&] {
        renderer.DrawIndexedUP(device.address, kTriangles, 4, 6, indices.address, 1,
                               vertices.address, sizeof(Vertex));
      },
      [&] {
        renderer.DrawIndexedUP(device.address, kTriangles, 4, 6, wide_indices.address, 6,
                               vertices.address, sizeof(Vertex));
      },
      [&] { renderer.DrawIndexed(device.address, kTriangles, 0, 0, 6); }};
  for (uint32_t i = 0; i < std::size(forms); ++i) {
    // Each square starts 64 / 8 = 8 pixels further right and covers the rest of the one before.
    // What stays visible is a strip for each form, and a draw out of order would cover its
    // successors' strips.
    MoveRight(i / 8.0f);
    SetColor({(i + 1) / 255.0f, 0, 0, 1});
    Flush();
    forms[i]();
  }
  const BackBuffer picture = Swap();
  for (uint32_t i = 0; i < std::size(forms); ++i) {
    // The middle of strip i, whose red is i + 1.
    EXPECT_EQ(picture.At(8 * i + 4, 40), (i + 1) << 16) << "form " << i;
  }
}

// The arrays are wiped as soon as the call returns, while a worker may not have drawn yet, so
// their contents have to be copied during the call.
TEST_P(Drawing, TheGuestMayRewriteWhatACallBroughtAlongAtOnce) {
  const auto own_vertices = Make<std::array<Vertex, 4>>();
  const auto own_indices = Make<std::array<be_u16, 6>>();
  *own_vertices = *vertices;
  *own_indices = *indices;
  SetColor(kRed);
  Flush();
  renderer.DrawIndexedUP(device.address, kTriangles, 4, 6, own_indices.address, 1,
                         own_vertices.address, sizeof(Vertex));
  *own_vertices = {};
  *own_indices = {};
  EXPECT_EQ(Swap().At(30, 30), 0xFF0000u);
}

TEST_P(Drawing, NoChangeOfAConstantIsLost) {
  const uint32_t pixel_shader = device->pixel_shader;
  // Each interlude comes between the change to green and the draw that needs it. It may use up the
  // device's marks of changed constants without green having reached the pixel shader.
  const std::pair<const char*, std::function<void()>> interludes[] = {
      {"marks cleared without a draw", [&] { Flush(); }},
      {"a draw without a pixel shader",
       [&] {
         device->pixel_shader = 0;
         Draw();
       }},
      {"a draw that misses the cache",
       [&] {
         device->pixel_shader = MakePixelShader("unknown").address;
         Draw();
       }},
      {"a resolve", [&] { Resolve(MakeTexture(0)); }}};
  for (const auto& [name, interlude] : interludes) {
    SetColor(kRed);
    Draw();
    SetColor(kGreen);
    interlude();
    // Two of the interludes put another shader on the device; the check needs the one that shows
    // the colour.
    device->pixel_shader = pixel_shader;
    EXPECT_EQ(DrawnColor(), 0x00FF00u) << name;
  }
}

TEST_P(Drawing, LiteralsComeBeforeBindingsAndBindingsBeforeTheDevicesCopy) {
  auto& bindings = d3d9::ConstantBindingStore::Find(device.address);
  const auto bound = Make<d3d9::GuestVector>();
  *bound = {0, 0, 1, 1};
  SetColor(kRed);
  Draw();
  // The device's own copy still says red, so blue can come from the bound memory alone.
  bindings.RecordBinding(kPixelStage, kColorConstant, 1, bound.address);
  EXPECT_EQ(DrawnColor(), 0x0000FFu);
  // Setting the constant marks it as changed, which ends the binding, and the device's copy counts
  // again.
  SetColor(kGreen);
  EXPECT_EQ(DrawnColor(), 0x00FF00u);

  // The same microcode twice.
  const PixelShader first = MakePixelShader("literal"), second = MakePixelShader("literal");
  first->literal = {1, 0, 0, 1};
  second->literal = {1, 1, 0, 1};
  // A binding for the literal's own constant, 255: it must lose as long as there is a literal, and
  // shows once the table is empty.
  bindings.RecordBinding(kPixelStage, 255, 1, bound.address);
  device->pixel_shader = first.address;
  Draw();
  device->pixel_shader = second.address;
  EXPECT_EQ(DrawnColor(), 0xFFFF00u);

  // In the next frame the object may be another shader's.
  second->literal_table.entries_size = 0;
  EXPECT_EQ(DrawnColor(), 0x0000FFu);
}

// What runs a command buffer may be given something else.
TEST_P(Drawing, ADeviceIsKnownByItsDraws) {
  // An address becomes a device by drawing with it. Another valid object, like the target, does
  // not count, and nor does null.
  EXPECT_FALSE(d3d9::ConstantBindingStore::IsKnownDevice(device.address));
  Draw();
  EXPECT_TRUE(d3d9::ConstantBindingStore::IsKnownDevice(device.address));
  EXPECT_FALSE(d3d9::ConstantBindingStore::IsKnownDevice(target.address));
  EXPECT_FALSE(d3d9::ConstantBindingStore::IsKnownDevice(0));
}

TEST_P(Drawing, TheViewportComesBackAfterATargetIsBound) {
  // Scale and offset of 16 give a viewport from 0 to 32, the left half of the target.
  device->x_scale = device->x_offset = kSize / 4;
  SetColor(kRed);
  Draw();
  // Direct3D 9 sets the viewport to the whole target here, although it is the same target. Unless
  // the guest's is applied again, the green would reach x = 34.
  renderer.SetRenderTarget(0, target.address);
  SetColor(kGreen);
  Draw();
  const BackBuffer picture = Swap();
  EXPECT_EQ(picture.At(30, 30), 0x00FF00u);
  EXPECT_EQ(picture.At(34, 30), 0u);
}

TEST_P(Drawing, AClearReachesAllOfTheTarget) {
  device->x_scale = device->x_offset = kSize / 4;
  SetColor(kRed);
  Draw();
  // Direct3D 9 clears inside the viewport alone, so it has to be widened for the clear and put
  // back for the next draw. Green at x = 34 shows the first, and the red that stops before it the
  // second.
  Clear(kGreen);
  Draw();
  const BackBuffer picture = Swap();
  EXPECT_EQ(picture.At(30, 30), 0xFF0000u);
  EXPECT_EQ(picture.At(34, 30), 0x00FF00u);
}

// The library may have allocated its objects through one view, and name them through another.
TEST_P(Drawing, ObjectsAreFoundThroughEveryViewOfPhysicalMemory) {
  // Added to a physical address this gives a second address for the same memory.
  constexpr uint32_t kOtherView = 0xA0000000;
  auto& bindings = d3d9::ConstantBindingStore::Find(kOtherView + device.physical);
  const auto bound = Make<d3d9::GuestVector>();
  *bound = {0, 0, 1, 1};
  // Store and vector are both named through the other view. Blue shows that the draw finds the
  // store, and that it reads the vector through that address.
  bindings.RecordBinding(kPixelStage, kColorConstant, 1, kOtherView + bound.physical);
  device->index_buffer = kOtherView + index_buffer.physical;
  device->vertex_declaration = kOtherView + declaration.physical;
  // Device, index buffer and declaration all come through the other view, too. One that is not
  // found would drop the draw.
  renderer.DrawIndexed(kOtherView + device.physical, kTriangles, 0, 0, 6);
  EXPECT_EQ(Swap().At(30, 30), 0x0000FFu);
}

TEST_P(Drawing, ShadersGetTheRenderersConstants) {
  device->texture_fetch[0] = MakeTexture(0).object->fetch;
  device->pixel_shader = MakePixelShader("support").address;
  device->alpha_reference = 0.2f;
  // In bytes: 0.2 * 255 = 0x33, 0.7 * 255 = 0xB2 as "always" is 7, and 16 / 64 is 0x40. The
  // function counts as "always" while the alpha test is off.
  EXPECT_EQ(DrawnColor(), 0x33B240u) << "0.2, 'always' / 10, 16 / width";
  device->color_control =
      reg::ColorControl{.alpha_function = xenos::CompareFunction::kGreater, .alpha_test_enable = 1};
  // "Greater" is 4, and 0.4 * 255 = 0x66.
  EXPECT_EQ(DrawnColor(), 0x336640u);
}

TEST_P(Drawing, TheViewportSurvivesAShaderThatTakesAllConstants) {
  const uint32_t moved = device->vertex_shader;
  device->x_scale = device->x_offset = kSize / 4;
  device->clip_control = reg::ClipControl{.clip_disable = 1};
  SetColor(kRed);
  Draw();
  // This shader takes up the constants in which the viewport's correction is kept, and draws over
  // the whole target. The correction has to be sent again for the next draw, or green would cover
  // the red at x = 34 as well.
  device->vertex_shader = MakeVertexShader("unmapped").address;
  Draw();
  device->vertex_shader = moved;
  SetColor(kGreen);
  Draw();
  const BackBuffer picture = Swap();
  EXPECT_EQ(picture.At(30, 30), 0x00FF00u);
  EXPECT_EQ(picture.At(34, 30), 0xFF0000u);
}

TEST_P(Drawing, TestsDepthBlendsAndCulls) {
  renderer.SetDepthStencilSurface(MakeSurface(kSize, 100).address);
  Clear({}, 0x3F);
  device->depth_control = reg::DepthControl{.depth_test_enable = 1,
                                            .depth_write_enable = 1,
                                            .depth_function = xenos::CompareFunction::kLess};
  SetBlending(xenos::BlendFactor::kOne, xenos::BlendFactor::kOne);
  // Surfaces add up, so the final colour tells which of the four passed.
  const auto draw = [&](float depth, const d3d9::Vector& color) {
    SetConstant(kVertexStage, 0, {0, 0, depth});
    SetColor(color);
    Draw();
  };
  // The first puts 0x33 into red. The second is farther away, 0.6 against 0.5, and fails the depth
  // test.
  draw(0.5f, {0.2f, 0, 0, 1});
  draw(0.6f, kWhite);
  // The square counts as front-facing here and green is added. With the winding turned round
  // below, the same square is a back face, so the white at 0.3 is dropped though it is nearer.
  device->cull_control = reg::SetupModeControl{.cull_back = 1, .front_is_clockwise = 1};
  draw(0.4f, kGreen);
  device->cull_control = reg::SetupModeControl{.cull_back = 1};
  draw(0.3f, kWhite);
  EXPECT_EQ(Swap().At(20, 20), 0x33FF00u);
}

TEST_P(Drawing, SeesRewrittenTexturesAndVertices) {
  const Texture texture = MakeTexture(0xFF112233);
  UseTexture(texture);
  EXPECT_EQ(DrawnColor(), 0x112233u);
  // Written into guest memory without telling the renderer. The change has to be noticed by itself
  // in the next frame.
  texture.texels->fill(0xFF445566);
  (*vertices)[0].x = (*vertices)[2].x = 0;
  // Ends the frame, after which textures and vertices are looked at again. The square's left
  // corners now lie in the middle, so its left half must stay empty.
  Swap();
  Draw();
  const BackBuffer picture = Swap();
  EXPECT_EQ(picture.At(40, 30), 0x445566u);
  EXPECT_EQ(picture.At(20, 30), 0u);
}

TEST_P(Drawing, AResolveIsWrittenBackSampledAndClears) {
  const Texture texture = MakeTexture(0);
  // Values outside 0 to 1 are held to that range, which makes this plain blue.
  const auto blue = Make<d3d9::GuestVector>();
  *blue = {-1, 0, 2, 1};
  SetColor({0.2f, 0.4f, 0.6f, 0.8f});
  Draw();
  renderer.Resolve(texture.object.address, 0, 0, 0x100, blue.address, 1, 0);
  // Alpha is the highest byte and red the lowest: 0.8, 0.6, 0.4 and 0.2 are CC, 99, 66 and 33.
  EXPECT_EQ((*texture.texels)[1000], 0xCC996633) << "the guest reads it at once";

  UseTexture(texture);
  // The left half stays free to show the clear that followed the resolve; the right half shows the
  // resolved picture as a texture.
  MoveRight(0.5f);
  Draw();
  const BackBuffer picture = Swap();
  EXPECT_EQ(picture.At(20, 30), 0x0000FFu);
  EXPECT_EQ(picture.At(40, 30), 0x336699u);
}

TEST_P(Drawing, AFrameMayOutgrowTheRecording) {
  // Calls that unbind a second target cost a record each and change no pixel, so they use up the
  // recording before the draw comes.
  for (size_t i = 0; i < d3d9::DrawRecording::kRecordLimit; ++i) renderer.SetRenderTarget(1, 0);
  SetColor(kRed);
  EXPECT_EQ(DrawnColor(), 0xFF0000u);
  // The parameter counts as 1 or 0: one message with the worker, and none without it, where
  // nothing is recorded.
  EXPECT_EQ(Count("command buffer full"), GetParam());
  EXPECT_EQ(DrawnColor(), 0xFF0000u);
}

TEST_P(Drawing, WildObjectsDropTheDraw) {
  // An address at which the guest has no memory.
  constexpr uint32_t kNowhere = 0x7E000000;
  const PixelShader long_shader = MakePixelShader("color"), lost_shader = MakePixelShader("color");
  // Added to any address but a very low one this size wraps round 32 bits, so a check of the sum
  // alone would pass.
  long_shader->program.microcode_size = 0xFFFFFFF0;
  lost_shader->header.description.variants[0].program_offset = 0x80000000;
  // Address and size both lie at the edge of their range, so this must count as no index buffer
  // too.
  const auto huge_indices = Make<d3d9::GuestIndexBuffer>();
  *huge_indices = {.address = 0x1FFFFFFE, .size = 0xFFFFFFFE};

  // Each action spoils one thing and draws. The text is the part of the log line that names what
  // was wrong.
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"no device", [&] { renderer.DrawIndexed(kNowhere, kTriangles, 0, 0, 6); }},
      {"end of its index", [&] { renderer.DrawIndexed(device.address, kTriangles, 0, ~0u, 6); }},
      {"end of its vertices", [&] { renderer.Draw(device.address, kTriangles, 2, ~0u); }},
      {"brings no vertices",
       [&] { renderer.DrawUP(device.address, kTriangles, ~0u, vertices.address, 20); }},
      {"brings no indices",
       [&] {
         renderer.DrawIndexedUP(device.address, kTriangles, 4, 6, kNowhere, 1, vertices.address,
                                20);
       }},
      {"primitive type 8", [&] { renderer.Draw(device.address, xenos::PrimitiveType{8}, 0, 3); }},
      {"no index buffer", [&] { device->index_buffer = kNowhere, Draw(); }},
      {"no index buffer", [&] { device->index_buffer = huge_indices.address, Draw(); }},
      {"no vertex layout", [&] { device->vertex_declaration = kNowhere, Draw(); }},
      {"no vertex buffer", [&] { SetVertices(0x1FFFFFFC, 0x3FFFFFC), Draw(); }},
      {"(MISSING) ps=", [&] { device->vertex_shader = kNowhere, Draw(); }},
      {"(MISSING) ps=", [&] { device->vertex_shader = MakeVertexShader("color").address, Draw(); }},
      {"(MISSING) rt=64x64", [&] { device->pixel_shader = long_shader.address, Draw(); }},
      {"(MISSING) rt=", [&] { device->pixel_shader = lost_shader.address, Draw(); }},
      {"(MISSING) rt=",
       [&] { device->pixel_shader = MakePixelShader("untranslated").address, Draw(); }}};
  SetColor(kRed);
  // A copy of the intact device, put back after each case so that the faults do not add up.
  const d3d9::GuestDevice sound = *device;
  for (const auto& [message, draw] : cases) {
    draw();
    EXPECT_EQ(Swap().At(30, 30), 0u) << message;
    EXPECT_EQ(Count(message), 1u) << message;
    *device = sound;
  }

  // Calls with nothing valid in them must come back, and leave the target that was bound before in
  // use.
  renderer.SetRenderTarget(0, kNowhere);
  renderer.SetDepthStencilSurface(kNowhere + 1);
  renderer.Clear(~0u, kNowhere, kNowhere, NAN, ~0u);
  renderer.Resolve(kNowhere, kNowhere, kNowhere, ~0u, kNowhere, NAN, ~0u);
  d3d9::ConstantBindingStore::Find(device.address).RecordBinding(kVertexStage, 0, ~0u, kNowhere);
  // With its mark cleared, the binding to nowhere is not dropped as outdated. The draw has to get
  // by with it and still come out red.
  device->dirty_masks[kVertexStage] = 0;
  EXPECT_EQ(DrawnColor(), 0xFF0000u);
}

using Cache = SceneFixture;

// One flipped bit spoils the compressed cache. The second flip repairs it, yet the device is still
// refused: the failure is remembered, and the message comes once.
TEST_F(Cache, WithADamagedImageNoDeviceIsEverMade) {
  cache.compressed[0] ^= 1;
  EXPECT_FALSE(Start());
  Draw();
  cache.compressed[0] ^= 1;
  EXPECT_FALSE(renderer.EnsureDevice());
  EXPECT_EQ(Count("SM3 cache decompression failed"), 1u);
  EXPECT_EQ(Count("device created"), 0u);
}

struct Damage {
  const char* name;
  void (*apply)(d3d9::ShaderCacheEntry& entry);
};
// The printed name becomes part of the test's name, so it has to consist of letters and digits.
void PrintTo(const Damage& damage, std::ostream* out) { *out << damage.name; }

class DamagedEntry : public SceneFixture, public testing::WithParamInterface<Damage> {};

INSTANTIATE_TEST_SUITE_P(
    , DamagedEntry,
    testing::Values(
        Damage{"Offset", [](auto& entry) { entry.offset = 0xFFFFFFFC; }},
        Damage{"NoEnd", [](auto& entry) { entry.size -= 4; }},
        Damage{"NoToken", [](auto& entry) { entry.size = 2; }},
        Damage{"Remap", [](auto& entry) { entry.remap_start = 0xFFFFFFFF; }},
        Damage{"Stage", [](auto& entry) { entry.flags ^= d3d9::ShaderCacheEntry::kPixelShader; }}),
    testing::PrintToStringParamName());

// Entries are read when a draw first needs them, so they can be spoiled after a successful start.
TEST_P(DamagedEntry, DropsItsDrawsAndIsReadOnce) {
  ASSERT_TRUE(Start());
  SetColor(kRed);
  std::ranges::for_each(cache.index, GetParam().apply);
  for (int frame = 0; frame < 2; ++frame) EXPECT_EQ(DrawnColor(), 0u);
  // Two frames, but one message for each of the two shaders: a damaged entry is not tried again.
  EXPECT_EQ(Count("is damaged") + Count("Shader failed for"), 2u);
}

struct ReadableZeroPage {
  ReadableZeroPage() { cvar::SetFlagByName("protect_zero", "false"); }
};
// Bases are built in the order they are named, so the flag is set before the fixture sets up guest
// memory.
class WithZeroPage : ReadableZeroPage, public SceneFixture {};

TEST_F(WithZeroPage, NullIsStillNoRectangle) {
  ASSERT_TRUE(Start());
  // Address 0 can be read here and holds zeros. Were it taken for a rectangle, it would be empty
  // and nothing would turn green.
  Clear(kGreen);
  EXPECT_EQ(Swap().At(30, 30), 0x00FF00u);
}

using Streams = SceneFixture;

// Vertices are checked and written in blocks.
TEST_F(Streams, KeepWhatWasDrawnWhenItIsRewrittenBetweenNewVertices) {
  ASSERT_TRUE(Start());
  constexpr uint32_t kBlock = 256;
  const auto stream = Make<std::array<Vertex, 4 * kBlock>>();
  SetVertices(stream.physical, sizeof(*stream));
  const auto draw = [&](uint32_t first, uint32_t count, const d3d9::Vector& color) {
    SetColor(color);
    // The renderer is called directly below, so the new colour is passed on by hand first.
    Flush();
    renderer.Draw(device.address, xenos::PrimitiveType::kTriangleStrip, first, count);
  };
  const auto put_triangle = [&](float left) {
    // Inside the second block. The other vertices are zero and lie in the middle of the target.
    Vertex* const vertices = stream->data() + kBlock + 100;
    vertices[0] = {left, 1};
    vertices[1] = {left + 1, 1};
    vertices[2] = {left, -1};
  };
  // Begins with the end of the stream, so that the blocks before it are still new when the next
  // draws come.
  draw(4 * kBlock - 3, 3, kWhite);
  put_triangle(-1);
  draw(kBlock, kBlock, kRed);
  put_triangle(0);
  // The first and third blocks are new, and the second was rewritten after the red draw used it.
  // Writing all three in place could change the red triangle before it is drawn, so both versions
  // have to exist.
  draw(0, 3 * kBlock, kGreen);
  const BackBuffer picture = Swap();
  // The first triangle begins at the left edge and the second in the middle, at 32, so each point
  // lies in one of them.
  EXPECT_EQ(picture.At(4, 20), 0xFF0000u);
  EXPECT_EQ(picture.At(36, 20), 0x00FF00u);
}

using Life = SceneFixture;

TEST_F(Life, EndsForGoodWhenTheWindowCloses) {
  // With the worker on, a recorded draw may still be waiting when the window closes.
  FLAGS(qx4_d3d9_async) = true;
  ASSERT_TRUE(Start());
  Draw();
  window.ApplyCloseRequest();
  EXPECT_EQ(renderer.device(), nullptr);
  // A call after the end must be harmless and must not bring a device back.
  Draw();
  EXPECT_FALSE(renderer.EnsureDevice());
}

// Nothing was started, so there is no window to make a device for. The second call fails too, but
// without another attempt, hence the single message.
TEST_F(Life, DoesNotTryForAWindowWithEveryCall) {
  EXPECT_FALSE(renderer.EnsureDevice());
  EXPECT_FALSE(renderer.EnsureDevice());
  EXPECT_EQ(Count("failed to create output window"), 1u);
}

}  // namespace
}  // namespace zub::test
