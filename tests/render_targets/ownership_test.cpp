// The cache without a device: who owns which tiles, and what has to be copied.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "graphics/guest_surface.h"
#include "microcode_assembler/microcode_assembler.h"
#include "set_flag.h"
#include "zub/core/text_buffer.h"
#include "zub/graphics/pipeline/render_target/cache.h"
#include "zub/graphics/pipeline/shader/shader.h"

namespace zub::graphics {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum xenos::ColorTargetFormat;
using enum xenos::MsaaSamples;

// A render target cache that runs without a GPU. The device hooks are replaced by stubs which
// count what the cache asks for, so a test draws through guest registers and then compares tile
// ownership, pending copies and counters. The using lines below make inherited members public for
// that purpose. The stubs also fix the answers on which the expected values rest, such as which
// formats share a resource and which depth encoding differs on the host.
class BareCache : public RenderTargetCache {
 public:
  BareCache(const RegisterFile& regs, const memory::Memory& memory)
      : RenderTargetCache(regs, GuestMemoryReader(memory), {}) {}

  using RenderTargetCache::last_used;
  using RenderTargetCache::PrepareHostRenderTargetsResolveClear;
  using RenderTargetCache::ResetTileOwnership;
  using RenderTargetCache::tile_ownership;

  // Read from a plain field, so a test can move the same cache to kRov before its first draw.
  RenderTargetPath RenderTargetPathInUse() const override { return path; }

  RenderTargetPath path = RenderTargetPath::kRtvDsv;
  bool can_create = true;
  // Counts attempts, failed ones too, because the increment comes before the check of can_create.
  int creations = 0;
  int barriers = 0;
  bool gpu_has_newer_vertices = false;

 private:
  // Holds nothing but its key: the tests compare keys and base tiles and never look at a host
  // resource.
  struct Target : RenderTarget {
    explicit Target(RenderTargetKey key) : RenderTarget(key) {}
  };

  // Gamma and plain 8_8_8_8 thereby use one resource, which is why a switch between them at the
  // same base must not produce a copy.
  xenos::ColorTargetFormat GammaRenderTargetResourceFormat() const override { return k_8_8_8_8; }
  uint32_t MaxHostRenderTargetWidth() const override { return 16384; }
  uint32_t MaxHostRenderTargetHeight() const override { return 16384; }
  std::unique_ptr<RenderTarget> CreateRenderTarget(RenderTargetKey key) override {
    ++creations;
    return can_create ? std::make_unique<Target>(key) : nullptr;
  }
  // Only kD24FS8 counts as losing something on the host. For that format alone the tests expect a
  // second source, the host depth, in a copy.
  bool HostDepthEncodingDiffers(xenos::DepthRenderTargetFormat format) const override {
    return format == xenos::DepthRenderTargetFormat::kD24FS8;
  }
  void RequestInterlockBarrier() override { ++barriers; }
  bool IsNewerOnGpu(uint32_t, uint32_t) const override { return gpu_has_newer_vertices; }
};

// Tiles, and the bases of the targets that they belong to or come from; -1 for none.
using Tiles = std::tuple<int, int, int>;
using Copy = std::tuple<int, int, int, int>;

// Surfaces are 160 pixels wide unless they say otherwise: two tiles make a row of 16 pixels.
class Ownership : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(memory.Initialize()); }

  // Writes the surfaces to the registers and runs one cache update with the depth control and
  // colour mask that SetDraw derives from them. The pixel shader is null. The result is false when
  // the cache refuses the draw.
  bool Draw(std::initializer_list<GuestSurface> surfaces, uint32_t height) {
    const auto [depth, color_mask] = SetDraw(regs, surfaces, height);
    return cache.Update(true, depth, color_mask, shader, nullptr);
  }

  // Lists the ranges in tile order and skips those without an owner, so gaps do not show up. A
  // target that wraps past tile 2047 appears as two entries with the same base.
  std::vector<Tiles> Owned() const {
    std::vector<Tiles> runs;
    for (const OwnedTileRange& range : cache.tile_ownership().ranges()) {
      if (range.owner) runs.emplace_back(range.start_tile, range.end_tile, +range.owner.base_tile);
    }
    return runs;
  }

  // Flattens the pending transfers of one destination to start, end, source base and host depth
  // base. A null target becomes -1, which no real base can be.
  static std::vector<Copy> Copies(const RenderTargetCache::Destination& destination) {
    const auto base = [](const auto* target) { return target ? +target->key().base_tile : -1; };
    std::vector<Copy> copies;
    for (const auto& [start, end, source, host_depth] : destination.transfers) {
      copies.emplace_back(start, end, base(source), base(host_depth));
    }
    return copies;
  }

  // Writes a resolve to the registers and guest memory, reads it back the way the cache's callers
  // would, and leaves the result in the member clear. That member is reused by later calls, so a
  // test must check it before preparing the next clear.
  bool PrepareClear(const GuestResolve& resolve) {
    SetResolve(regs, memory, 0x1000, resolve);
    return cache.PrepareHostRenderTargetsResolveClear(
        draw_util::GetResolveInfo(regs, GuestMemoryReader(memory), {}).value(), clear);
  }

  // Memory and registers are declared before the cache because it is constructed from references
  // to them. The cache is also built before SetUp initializes the memory.
  memory::Memory memory;
  RegisterFile regs;
  BareCache cache{regs, memory};
  const Shader shader{xenos::ShaderType::kVertex, 0, nullptr, 0};
  RenderTargetCache::ResolveClear clear;
};

// A 32-bit tile is 80 by 16 samples, so 160 pixels take two tiles a row. Height 17 needs two rows:
// four tiles, 5 to 9. With 4X and 64 bits, a row is 160 * 2 / 80 * 2 = 8 tiles and 16 pixels are
// two rows, giving 16.
TEST_F(Ownership, TargetsOfADrawShareTheEdram) {
  constexpr SampleFormat kWide = Color(k_16_16_16_16);
  const struct {
    const char* what;
    std::initializer_list<GuestSurface> surfaces;
    uint32_t height;
    // With several targets the smallest room sets the rows for all. A colour target at 0 with
    // another at 100 has 100 / 2 = 50 rows, so the second takes 50 * 2 = 100 tiles, or 50 * 4 =
    // 200 when it is 64 bits wide. One target alone may go around the 2048 tiles once, but not
    // further.
    std::vector<Tiles> owned;
  } cases[] = {
      {"whole rows", {{.base_tile = 5}}, 17, {{5, 9, 5}}},
      {"samples take room", {{kWide, k4X}}, 16, {{0, 16, 0}}},
      {"once around", {{.base_tile = 2000, .pitch = 1280}}, 8000, {{0, 2048, 2000}}},
      {"past the end", {{.base_tile = 2046}}, 32, {{0, 2, 2046}, {2046, 2048, 2046}}},
      {"the tightest limits all", {{}, {kD24S8, k1X, 100}}, 8000, {{0, 100, 0}, {100, 200, 100}}},
      {"to the same rows", {{}, {kWide, k1X, 100}}, 8000, {{0, 100, 0}, {100, 300, 100}}},
      {"the first at a base wins", {{kD24S8}, {}, {kWide}}, 16, {{0, 2, 0}}},
      {"no pitch, no pixels", {{.pitch = 0}}, 16, {}},
      {"the title's depth", {{kD24S8, k1X, 0x431, 1040}}, 720, {{0x431, 0x431 + 38 * 13, 0x431}}},
  };
  for (const auto& [what, surfaces, height, owned] : cases) {
    // Without the reset, tiles from the previous case would still have owners and appear in the
    // next result.
    cache.ResetTileOwnership();
    ASSERT_TRUE(Draw(surfaces, height)) << what;
    EXPECT_EQ(Owned(), owned) << what;
  }
}

// At 2X a pixel is two samples high, so 16 pixels are two rows of 1040 / 80 = 13 tiles. With the
// flag set the same draw owns 75 rows, from 98 to 98 + 975 = 1073. That is 0x431, the base of the
// title's depth in the test above, so the two meet without overlapping.
TEST_F(Ownership, TheTitlesCompositeCanBeMadeToTakeTheWholeScene) {
  const GuestSurface composite{.msaa = k2X, .base_tile = 98, .pitch = 1040};
  Draw({composite}, 16);
  EXPECT_THAT(Owned(), ElementsAre(Tiles{98, 98 + 2 * 13, 98}));

  test::SetFlag("qx4_force_scene_composite_ownership_height", "true");
  Draw({composite}, 16);
  EXPECT_THAT(Owned(), ElementsAre(Tiles{98, 98 + 75 * 13, 98}));
}

// A sample count outside the enumeration and a pitch one pixel above 8192 both make the update
// fail. A refused draw must leave the ownership map as it was, here empty.
TEST_F(Ownership, RefusesSurfacesThatCannotBe) {
  EXPECT_FALSE(Draw({{.msaa = xenos::MsaaSamples{3}}}, 16));
  EXPECT_FALSE(Draw({{.pitch = 8193}}, 16));
  EXPECT_THAT(Owned(), IsEmpty());
}

// Destination 0 is the depth target and 1 the first colour target. The first draw owns 20 rows,
// tiles 0 to 40, and the second cuts 10 to 20 out of the middle.
TEST_F(Ownership, TakingTilesCopiesThemFromTheirOwners) {
  Draw({{}}, 20 * 16);
  Draw({{.base_tile = 10}}, 5 * 16);
  EXPECT_THAT(Owned(), ElementsAre(Tiles{0, 10, 0}, Tiles{10, 20, 10}, Tiles{20, 40, 0}));
  EXPECT_THAT(Copies(cache.last_used()[1]), ElementsAre(Copy{10, 20, 0, -1}));

  // Gamma shares its resources here.
  Draw({{Color(k_8_8_8_8_GAMMA), k1X, 10}}, 5 * 16);
  EXPECT_THAT(Copies(cache.last_used()[1]), IsEmpty());

  // Of the 60 tiles wanted, only 10 to 20 are copied: the others up to 40 are still the target's
  // own, and 40 to 60 have no owner to copy from.
  Draw({{}}, 30 * 16);
  EXPECT_THAT(Owned(), ElementsAre(Tiles{0, 60, 0}));
  EXPECT_THAT(Copies(cache.last_used()[1]), ElementsAre(Copy{10, 20, 10, -1}));
}

// The colour draw takes tiles 0 to 10 from the depth target at base 4, but the map still remembers
// that target for 4 to 8. The next kD24FS8 draw covers 2 to 10, so its copy splits in three, and
// only the middle part has host depth to draw on.
TEST_F(Ownership, PreciseDepthIsRememberedUnderLaterOwners) {
  Draw({{kD24FS8, k1X, 4}}, 32);
  Draw({{}}, 80);
  Draw({{kD24FS8, k1X, 2}}, 64);
  EXPECT_THAT(Copies(cache.last_used()[0]),
              ElementsAre(Copy{2, 4, 0, -1}, Copy{4, 8, 0, 4}, Copy{8, 10, 0, -1}));

  // To others, the tiles of one owner are one run.
  Draw({{}}, 96);
  Draw({{kD24S8, k1X, 1}}, 80);
  // A kD24S8 target has no use for the remembered depth, so differences in it must not split the
  // run from 1 to 11.
  EXPECT_THAT(Copies(cache.last_used()[0]), ElementsAre(Copy{1, 11, 0, -1}));

  // Being remembered is enough to keep a target. The one at base 2 owns nothing by now but
  // survives, while the one at base 4 had its memory replaced by base 2 and must be created anew.
  cache.DropUnownedRenderTargets();
  const int creations = cache.creations;
  Draw({{kD24FS8, k1X, 2}}, 16);
  EXPECT_EQ(cache.creations, creations);
  Draw({{kD24FS8, k1X, 4}}, 16);
  EXPECT_EQ(cache.creations, creations + 1);
}

// The depth target is not used by the second draw, yet stays bound because it has the same sample
// count and still owns its tiles. Bit 0 of the mask is depth and bit 1 the first colour target.
// Keeping it avoids a change of bindings between such draws.
TEST_F(Ownership, UnusedTargetsStayBoundWhileTheyFit) {
  const GuestSurface color{Color(k_16_16)};
  Draw({color, {kD24S8, k1X, 100}}, 16);
  Draw({color}, 16);
  std::array<uint32_t, 5> formats;
  EXPECT_EQ(cache.GetBoundHostRenderTargets(&formats), 0b11);
  EXPECT_THAT(formats, ElementsAre(0, 4, 0, 0, 0));

  // It has lost its tiles, and goes.
  Draw({color}, 2000);
  cache.DropUnownedRenderTargets();
  Draw({color}, 16);
  EXPECT_EQ(cache.GetBoundHostRenderTargets(), 0b10);

  // The switch to 2X samples makes the bound 1X target unusable, so even an update that draws
  // nothing has to unbind it.
  SetSurface(regs, {.msaa = k2X});
  cache.Update(false, {}, 0, shader, nullptr);
  EXPECT_EQ(cache.GetBoundHostRenderTargets(), 0);
}

// A draw is taken as a whole or not at all. The target at base 0 exists and could have grown to 20
// tiles, but since its companion fails it stays at two. The failure is remembered, so the later
// draw is refused although creation would now succeed, until the drop forgets it.
TEST_F(Ownership, AFailedTargetTakesNothingAndIsTriedAgainOnlyAfterADrop) {
  Draw({{}}, 16);
  cache.can_create = false;
  EXPECT_FALSE(Draw({{}, {.base_tile = 100}}, 160));
  cache.can_create = true;
  EXPECT_FALSE(Draw({{.base_tile = 100}}, 160));
  EXPECT_THAT(Owned(), ElementsAre(Tiles{0, 2, 0}));
  cache.DropUnownedRenderTargets();
  EXPECT_TRUE(Draw({{.base_tile = 100}}, 160));
}

// On this path no host targets are created at all. Changing formats of the same size at the same
// bases needs no barrier, but a new sample count puts other pixels in the same tiles, so the
// update has to ask for one.
TEST_F(Ownership, RovDrawsWaitOnlyWhenTheLayoutChanges) {
  cache.path = RenderTargetPath::kRov;
  Draw({{}, {kD24S8, k1X, 100}}, 64);
  Draw({{Color(k_16_16_FLOAT)}, {kD24FS8, k1X, 100}}, 128);
  EXPECT_EQ(cache.barriers, 0);
  Draw({{.msaa = k2X}, {kD24S8, k2X, 100}}, 16);
  EXPECT_EQ(cache.barriers, 1);
  EXPECT_EQ(cache.creations, 0);
}

// The first draw wraps from 2047 to tile 4, and the second takes 2 and 3 from it. The clear starts
// at row 2 of base 2044, which is 2044 + 4 = 2048, so it touches tiles 0 to 4. It leaves out the
// first 8 pixels of each row, so the old contents are still needed from both owners.
TEST_F(Ownership, AClearCopiesOnlyTilesThatItDoesNotCover) {
  Draw({{.base_tile = 2047}}, 16 * 3);  // to tile 4
  Draw({{.base_tile = 2}}, 16);
  ASSERT_TRUE(
      PrepareClear({.source = {.base_tile = 2044}, .rect = {8, 32, 152, 32}, .color_clear = 0}));
  EXPECT_EQ(clear.rect, (PixelRect{8, 32, 152, 32}));
  EXPECT_THAT(Copies(clear.targets[1]), ElementsAre(Copy{0, 2, 2047, -1}, Copy{2, 4, 2, -1}));

  // This rectangle covers all of its tiles, so nothing has to be copied first. No colour is
  // cleared, so the colour target left in the struct by the previous call must be gone.
  ASSERT_TRUE(PrepareClear({.source = {kD24S8}, .rect = {0, 0, 160, 32}, .depth_clear = 0}));
  EXPECT_THAT(Copies(clear.targets[0]), IsEmpty());
  EXPECT_EQ(clear.targets[1].render_target, nullptr);

  // Depth and colour in the same tiles.
  EXPECT_FALSE(PrepareClear({.rect = {0, 0, 160, 32}, .color_clear = 0, .depth_clear = 0}));
}

// Titles clear so, with depth and colour in tiles that were others' until then.
TEST_F(Ownership, ARectangleSparesOnlyWhatItSurelyReplaces) {
  using enum xenos::CompareFunction;
  using enum xenos::StencilOp;
  // The cache asks a shader about its position output and its kills, which are known only after
  // analysis. The disassembly is a by-product and is thrown away.
  const auto analyze = [](xenos::ShaderType type, std::string_view text) {
    const std::vector<uint32_t> words = microcode::Assemble(text);
    auto result = std::make_unique<Shader>(type, 0, words.data(), words.size(), false);
    TextBuffer disassembly;
    result->AnalyzeUcode(disassembly);
    return result;
  };
  // Passes the two floats of a vertex on unchanged as the position, with z 0 and w 1. The cache
  // can then find the covered rectangle from guest memory.
  const auto vertex_shader =
      analyze(xenos::ShaderType::kVertex,
              "exec\nvfetch_full r1.xy01, r0.x, vf0, Stride=2, DataFormat=FMT_32_32_FLOAT\n"
              "alloc position\nexece\nmax oPos, r1, r1");
  const auto plain = analyze(xenos::ShaderType::kPixel, "alloc colors\nexece\nmax oC0, c0, c0");
  const auto killing = analyze(xenos::ShaderType::kPixel,
                               "alloc colors\nexece\nmax oC0, c0, c0\nkill_gt r0.x, c0, c1");

  static constexpr reg::DepthControl kAll{.stencil_enable = 1,
                                          .depth_test_enable = 1,
                                          .depth_write_enable = 1,
                                          .depth_function = kAlways,
                                          .stencil_function = kAlways,
                                          .stencil_pass = kReplace};
  constexpr uint32_t kNoBlending = 0x00010001;
  const auto changed = [](auto change) {
    reg::DepthControl control = kAll;
    change(control);
    return control;
  };
  // The defaults describe a clear that replaces everything. Each case departs from them in one
  // respect and says which of the two targets may still skip its copy.
  struct Case {
    const char* what;
    bool spares_color, spares_depth;
    reg::DepthControl depth = kAll;
    uint32_t color_mask = 0xF;
    uint32_t blending = kNoBlending;
    uint32_t color_control = 0;
    uint32_t stencil_mask = 0xFFFFFF;
    bool kills = false;
  };
  // Whatever can reject a pixel, such as a depth or stencil test, alpha test or kill, spoils both
  // targets. A partial colour mask or blending spoils only colour. A missing depth write, or
  // stencil that is off, partly masked or dependent on its old value, spoils only depth.
  const Case cases[] = {
      {"a clear of all", true, true},
      {"no depth write", true, false, changed([](auto& c) { c.depth_write_enable = 0; })},
      {"no stencil", true, false, changed([](auto& c) { c.stencil_enable = 0; })},
      {"stencil counts", true, false, changed([](auto& c) { c.stencil_pass = kIncrementWrap; })},
      {"depth test", false, false, changed([](auto& c) { c.depth_function = kLessEqual; })},
      {"stencil test", false, false, changed([](auto& c) { c.stencil_function = kEqual; })},
      {"a part of stencil", true, false, kAll, 0xF, kNoBlending, 0, 0x7FFFFF},
      {"no alpha", false, true, kAll, 0x7},
      {"blending", false, true, kAll, 0xF, 0x07060706},
      {"alpha test", false, false, kAll, 0xF, kNoBlending, 0b1100},
      {"alpha to mask", false, false, kAll, 0xF, kNoBlending, 0b10000},
      {"kills", false, false, kAll, 0xF, kNoBlending, 0, 0xFFFFFF, true},
  };

  constexpr GuestSurface kColor{.pitch = 320}, kDepth{kD24S8, k1X, 64, 320};
  // Three corners of a rectangle; the fourth, (320, 64), follows from them. The expected area is
  // thus 64 pixels high although the draw may reach 100.
  const float corners[] = {0, 0, 320, 0, 0, 64};
  std::memcpy(memory.HostAddressOfPhysical(0x1000), corners, sizeof corners);
  regs.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 2 * 95, 0x1000 | 3);
  regs.Set(reg::SHADER_CONSTANT_FETCH_00_0 + 2 * 95 + 1, std::size(corners) << 2);
  regs.Set(reg::VGT_MAX_VTX_INDX, xenos::kVertexIndexMask);
  regs.Set(reg::VGT_DRAW_INITIATOR, 3 << 16 | 0x88);
  regs.Set(reg::PA_SU_VTX_CNTL, 1);
  // First another target takes tiles 0 to 128, so that both surfaces, at 0 and 64, have to take
  // theirs from it. The special registers are written after SetDraw, so that it cannot replace
  // them, and the update gets the depth control and mask of the case.
  const auto clear = [&](const Case& each) {
    Draw({{.pitch = 80}}, 16 * 128);
    SetDraw(regs, {kColor, kDepth}, 100);
    regs.Set(reg::RB_BLENDCONTROL0, each.blending);
    regs.Set(reg::RB_COLORCONTROL, each.color_control);
    regs.Set(reg::RB_STENCILREFMASK, each.stencil_mask);
    cache.Update(true, each.depth, each.color_mask, *vertex_shader,
                 each.kills ? killing.get() : plain.get());
  };
  for (const Case& each : cases) {
    clear(each);
    const auto& [depth, color] = std::tie(cache.last_used()[0], cache.last_used()[1]);
    EXPECT_EQ(color.overwritten, (each.spares_color ? PixelRect{0, 0, 320, 64} : PixelRect{}))
        << each.what;
    EXPECT_EQ(depth.overwritten, (each.spares_depth ? PixelRect{0, 0, 320, 64} : PixelRect{}))
        << each.what;
  }

  // Guest memory may not tell where the GPU draws.
  cache.gpu_has_newer_vertices = true;
  // Even the full clear may spare nothing when the GPU has newer vertices, because the rectangle
  // read by the CPU could be out of date.
  clear(cases[0]);
  EXPECT_EQ(cache.last_used()[1].overwritten, PixelRect{});
}

// Compares the rectangles with a plain walk over the tiles. The fixed seed repeats the same 300
// rounds on every run. Bases lie between 2000 and 2099 modulo 2048, so that many spans and targets
// cross the end of the memory. Ownership is not reset between rounds, which builds up a mixture of
// owners.
TEST_F(Ownership, TheRectanglesOfASpanAreItsOwnedTilesEachOnce) {
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    Draw({{.base_tile = static_cast<uint32_t>(2000 + random() % 100) % 2048}}, 1 + random() % 100);
    const uint32_t pitch = 1 + random() % 7;
    const TileSpan span{static_cast<uint32_t>(2000 + random() % 100) % 2048,
                        static_cast<uint32_t>(1 + random() % pitch),
                        static_cast<uint32_t>(1 + random() % 12), pitch};

    // Multisets, so that a tile reported twice fails the comparison as well as a missing one.
    std::multiset<std::pair<uint32_t, uint32_t>> expected, found;
    for (uint32_t offset = 0; offset < span.rows * pitch; ++offset) {
      const uint32_t tile = (span.first_tile + offset) % 2048;
      const RenderTargetKey owner = cache.tile_ownership().RangesIn(tile, tile + 1)[0].owner;
      // Tiles past row_length belong to the pitch but not to the span, and must not be reported.
      if (owner && offset % pitch < span.row_length) expected.emplace(offset, owner.word());
    }
    std::vector<RenderTargetCache::ResolveSpanOwner> owners;
    cache.CollectResolveSpanOwners(span, owners);
    for (const auto& [target, run] : owners) {
      for (const auto& [offset, width, rows] : CollectResolveSpanRects(span, run)) {
        for (uint32_t i = 0; i < width * rows; ++i) {
          // Turns the index in the rectangle into an offset in the span. With offset 3, width 2
          // and pitch 5, index 3 is the second tile of the second row: 3 + 5 + 1 = 9.
          found.emplace(offset + i / width * pitch + i % width, target->key().word());
        }
      }
    }
    ASSERT_EQ(found, expected) << round;
  }
}

// At 4X and 64 bits a tile is 20 by 8 pixels, and a row has four. Tile 1 lies 9 tiles after base
// 2040, counted around the end, so it is in row 2, column 1, at (20, 16). Tile 14 ends the run at
// offset 22, halfway through row 5. The cutout lies in row 3 and splits it into a left and a right
// part.
TEST(TileRects, ARunBecomesRowsAroundTheCutout) {
  const RenderTargetKey target{.base_tile = 2040, .pitch_tiles = 2, .msaa = k4X, .format = 5};
  EXPECT_THAT(
      SplitTileRangeIntoRects(1, 14, target, {8, 24, 16, 8}),
      ElementsAre(PixelRect{20, 16, 60, 8}, PixelRect{0, 24, 8, 8}, PixelRect{24, 24, 56, 8},
                  PixelRect{0, 32, 80, 8}, PixelRect{0, 40, 40, 8}));
}

// A kept bit is one that the write must leave alone. Mask 0b0010 on 2_10_10_10 writes bits 10 to
// 19, so 0xFFF003FF is kept. If no existing channel is written, or the format is unknown, both
// words are all ones, even for a 32-bit format whose second word is otherwise 0.
TEST(RovColor, KeepsTheBitsOfUnwrittenChannels) {
  const struct {
    xenos::ColorTargetFormat format;
    uint32_t write_mask;
    std::array<uint32_t, 2> kept;
  } cases[] = {
      {k_8_8_8_8_GAMMA, 0b0101, {0xFF00FF00, 0}},
      {k_2_10_10_10_FLOAT, 0b0010, {0xFFF003FF, 0}},
      {k_16_16, 0b1100, {~0u, ~0u}},
      {k_16_16_16_16_FLOAT, 0b1001, {0xFFFF0000, 0x0000FFFF}},
      {k_32_FLOAT, 0b0001, {0, 0}},
      {k_32_32_FLOAT, 0b0010, {~0u, 0}},
      {xenos::ColorTargetFormat{9}, 0b1111, {~0u, ~0u}},
  };
  for (const auto& [format, write_mask, kept] : cases) {
    EXPECT_EQ(RenderTargetCache::ComputeInterlockColorPackInfo(format, write_mask).keep_mask, kept);
  }
  // The lower limits of colour and alpha come first, then the upper ones. The 10-bit float with 7
  // bits of mantissa and 3 of exponent ends at 16 * (1 + 127 / 128) = 31.875, while the 2-bit
  // alpha ends at 1.
  EXPECT_THAT(RenderTargetCache::ComputeInterlockColorPackInfo(k_2_10_10_10_FLOAT, 0xF).clamp,
              ElementsAre(0, 0, 31.875f, 1));
}

}  // namespace
}  // namespace zub::graphics
