// What needs no device.

#include <gmock/gmock.h>

#include <cmath>

#include "execution/state_mapping.h"
#include "model3_assembler/model3_assembler.h"
#include "recording/constant_binding_store.h"
#include "recording/draw_recording.h"
#include "shaders/bytecode.h"

namespace qx4::d3d9 {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;

// A viewport must lie inside the target, here 200x100, so a guest's rectangle is cut and a
// correction in clip space makes up for it. In the third case x runs from -100 to 100 and is cut
// to 0..100. Twice x minus 1 then puts the guest's middle on the new left edge. In pixels, 200 *
// 0.01 - 1 = 1 is the right edge.
TEST(Viewport, KeepsTheGuestsTransform) {
  const struct {
    ViewportTransform transform;
    std::array<DWORD, 4> rectangle;
    Vector scale, offset;
  } cases[] = {{{{100, -50, 1}, {100, 50, 0}}, {0, 0, 200, 100}, {1, 1, 1}, {}},
               {{{50, -25, 1}, {150, 75, 0}}, {100, 50, 100, 50}, {1, 1, 1}, {}},
               // Half of it lies left of the target.
               {{{100, -50, 1}, {0, 50, 0}}, {0, 0, 100, 100}, {2, 1, 1}, {-1}},
               // In pixels.
               {{{1, 1, 1}, {0, 0, 0}, true}, {0, 0, 200, 100}, {0.01f, -0.02f, 1}, {-1, 1}},
               {{{10, NAN, 1}, {500, 50, 0}}, {200, 0, 0, 0}, {1, -1, 1}, {}}};
  for (const auto& [transform, rectangle, scale, offset] : cases) {
    // The last case has a NaN and begins at 500 - 10 = 490, beyond the target. It must come out as
    // an empty rectangle with a finite correction.
    const auto [viewport, correction] = ComputeViewport(transform, 200, 100);
    EXPECT_THAT(rectangle, ElementsAre(viewport.X, viewport.Y, viewport.Width, viewport.Height));
    EXPECT_THAT(correction, ElementsAre(scale, offset));
  }
}

TEST(Samplers, FollowTheFetchConstant) {
  using enum xenos::TextureFilter;
  TextureFetchDesc fetch = {.gamma = true,
                            .clamp_x = xenos::ClampMode::kMirrorClampToHalfway,
                            .clamp_y = xenos::ClampMode::kMirrorClampToBorder,
                            .mag_filter = kLinear,
                            .mip_filter = kBaseMap};
  // kBaseMap asks for the first level alone, which the last argument lets stand; without it, as in
  // the next check, the levels are filtered.
  EXPECT_THAT(MapSampler(fetch, 8, true),
              FieldsAre(D3DTADDRESS_MIRRORONCE, D3DTADDRESS_BORDER, D3DTADDRESS_WRAP,
                        D3DTEXF_LINEAR, D3DTEXF_POINT, D3DTEXF_NONE, 1, true, 0));
  EXPECT_EQ(MapSampler(fetch, 8, false).mip_filter, D3DTEXF_LINEAR);
  fetch.aniso_filter = xenos::AnisoFilter::kMax16To1;
  // The guest's 16 is held to the limit of 8 that is passed in. A limit of 1 turns the filter off,
  // and the guest's own point filter comes back.
  EXPECT_EQ(MapSampler(fetch, 8, true).max_anisotropy, 8u);
  EXPECT_EQ(MapSampler(fetch, 8, true).min_filter, D3DTEXF_ANISOTROPIC);
  EXPECT_EQ(MapSampler(fetch, 1, true).min_filter, D3DTEXF_POINT);

  // Floors are as sharp as the player wants.
  fetch = {.mag_filter = kLinear, .min_filter = kLinear, .mip_filter = kLinear, .mip_max_level = 1};
  // The fetch names no anisotropy, yet with linear filters and a further level it gets 4 under a
  // limit of 8.
  EXPECT_EQ(MapSampler(fetch, 8, true).max_anisotropy, 4u);
}

TEST(ConstantBindings, EndWithTheLastConstantAndGoWithTheirDirtyBit) {
  ConstantBindingStore& store = ConstantBindingStore::Find(0x1000);
  // The huge count must stop at constant 255 without wrapping round. A constant takes 16 bytes, so
  // 255 is at 0x100 + 5 * 16 = 0x150.
  store.RecordBinding(kPixelStage, 250, UINT32_MAX, 0x100);
  EXPECT_EQ(store.address(kPixelStage, 255), 0x150u);
  // One bit stands for four constants, counted from the top: bit 63 is constants 0 to 3, where
  // nothing is bound, so the count of changes stays.
  store.ClearDirty(kPixelStage, uint64_t{1} << 63);
  EXPECT_EQ(store.change_count(), 1u);
  // Bit 0 is constants 252 to 255. They lose their binding, while 250 and 251 keep theirs.
  store.ClearDirty(kPixelStage, 1);
  EXPECT_EQ(store.change_count(), 2u);
  EXPECT_EQ(store.address(kPixelStage, 251), 0x110u);
  EXPECT_EQ(store.address(kPixelStage, 252), 0u);

  // With these 63 devices there are 64 in all, none sharing the first one's store. The two odd
  // addresses that come later get one store between them.
  for (uint32_t device = 2; device <= 64; ++device) {
    EXPECT_NE(&ConstantBindingStore::Find(device << 12), &store);
  }
  EXPECT_EQ(&ConstantBindingStore::Find(1), &ConstantBindingStore::Find(2));
  EXPECT_EQ(&ConstantBindingStore::Find(0x1000), &store);
}

TEST(ConstantArena, NeverMovesWhatItHasGiven) {
  ConstantArena arena;
  std::vector<std::span<Vector>> given;
  for (int i = 0; i < 1000; ++i) {
    // Sizes run from 0 to 256. Each piece is filled with its own number, and the check waits until
    // all are given, so a piece that was moved or shared would show.
    std::ranges::fill(given.emplace_back(arena.Allocate(i % 257)), Vector{float(i)});
  }
  for (int i = 0; i < 1000; ++i) EXPECT_THAT(given[i], testing::Each(Vector{float(i)}));
  arena.Reset();
  // The first piece was empty, so the second is the first with memory of its own, and a reset has
  // to begin there again.
  EXPECT_EQ(arena.Allocate(1).data(), given[1].data());
}

// What the tests below share: c9 holds the literals 1, 0 and -1, v0 and v1 are texture coordinates
// 2 and 3, and s5 is the one sampler.
std::vector<uint32_t> PixelShader(const std::string& body) {
  return model3::Assemble(R"(ps_3_0
      def c9, 1, 0, -1, 0
      dcl_texcoord2 v0
      dcl_texcoord3 v1
      dcl_2d s5
      )" + body);
}

TEST(Bytecode, IsReadPastInstructionsWithoutOperands) {
  const auto tokens = PixelShader("if_gt v0.x, c9.x\n else\n endif\n mov oC0, c12");
  EXPECT_EQ(CollectShaderLiterals(tokens).sampler_mask, 1u << 5);
  // The read of c12 is behind "else" and "endif", which have no operands to skip. The window
  // includes its last constant. The read of c9 does not count, since the shader defines it itself.
  EXPECT_TRUE(ReadsConstantWindow(tokens, 9, 12));
  EXPECT_FALSE(ReadsConstantWindow(tokens, 9, 11));
}

TEST(Bytecode, OrphanInputsReadAsConstants) {
  auto tokens = PixelShader("mad oC0, v0, -v1.wzyx, v1");
  auto param_gen = tokens;
  // Bit 3 is texture coordinate 3, so both uses of v1 are replaced and v0 stays. A missing input
  // reads as 0, 0, 0, 1: wzyx becomes 1, 0, 0, 0, which is c9.xyyy. With the last argument set it
  // is zero throughout.
  EXPECT_EQ(RewriteOrphanTexcoords(tokens, 1 << 3, false), 2u);
  EXPECT_EQ(tokens, PixelShader("mad oC0, v0, -c9.xyyy, c9.yyyx"));
  RewriteOrphanTexcoords(param_gen, 1 << 3, true);
  EXPECT_EQ(param_gen, PixelShader("mad oC0, v0, -c9.y, c9.y"));
}

TEST(Bytecode, IsCutAtAnInstruction) {
  auto tokens = PixelShader("mov r0, v0\n add r0, r0, r0\n mov oC0, r0");
  const auto cut = PixelShader("mov r0, v0\n mov oC0, -v1.y");
  // The last "mov" is three tokens and the end is one, so the second instruction begins four from
  // the end.
  const size_t second = cut.size() - 4;
  // The place asked for is the last token of the first instruction, and the cut moves on to the
  // next boundary. The new "mov" and the end take exactly the four tokens of the "add".
  EXPECT_EQ(RewriteTruncate(tokens, second - 1, {1, true, 2, true}), second);
  // Tokens behind the new end are left as they were, so just the part before it is compared.
  tokens.resize(cut.size());
  EXPECT_EQ(tokens, cut);
}

}  // namespace
}  // namespace qx4::d3d9
