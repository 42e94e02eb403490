// The device against the model, word for word, on every path.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "captured_log.h"
#include "device_edram.h"
#include "graphics/rendering_path.h"
#include "set_flag.h"
#include "trace_reader.h"
#include "validation.h"
#include "zub/graphics/texture_formats.h"

namespace zub::graphics::d3d12 {
namespace {

using Target = xenos::ColorTargetFormat;
using Texture = xenos::TextureFormat;
using Select = xenos::CopySampleSelect;
using enum xenos::MsaaSamples;

// Resolves and clears are made on the device and repeated on a plain array of words, and guest
// memory is then compared byte for byte. SetUp sets the flags, makes the device under them, fills
// the EDRAM and downloads the destination as the first expectation. Most tests are built on
// Resolves: the device goes first, the model copies and clears after it, and both memories must
// match. The model's words and expected_memory carry over from step to step. The probes at the end
// compare log lines instead.
constexpr xenos::MsaaSamples kSampleCounts[] = {k1X, k2X, k4X};

// With a texture format that has room for all of each.
constexpr std::pair<SampleFormat, Texture> kFormats[] = {
    {Color(Target::k_8_8_8_8), Texture::k_8_8_8_8},
    {Color(Target::k_8_8_8_8_GAMMA), Texture::k_8_8_8_8_AS_16_16_16_16},
    {Color(Target::k_2_10_10_10), Texture::k_2_10_10_10_AS_16_16_16_16},
    {Color(Target::k_2_10_10_10_AS_10_10_10_10), Texture::k_2_10_10_10},
    {Color(Target::k_2_10_10_10_FLOAT), Texture::k_16_16_16_16_FLOAT},
    {Color(Target::k_2_10_10_10_FLOAT_AS_16_16_16_16), Texture::k_32_32_32_32_FLOAT},
    {Color(Target::k_16_16), Texture::k_32_32_FLOAT},
    {Color(Target::k_16_16_16_16), Texture::k_32_32_32_32_FLOAT},
    {Color(Target::k_16_16_FLOAT), Texture::k_16_16_FLOAT},
    {Color(Target::k_16_16_16_16_FLOAT), Texture::k_16_16_16_16_FLOAT},
    {Color(Target::k_32_FLOAT), Texture::k_32_FLOAT},
    {Color(Target::k_32_32_FLOAT), Texture::k_32_32_FLOAT},
    {kD24S8, Texture::k_24_8},
    {kD24FS8, Texture::k_24_8_FLOAT},
};

struct Path {
  const char* name;
  std::vector<std::pair<const char*, const char*>> flags;
  ResolutionScale scale;
  RenderTargetPath path = RenderTargetPath::kRtvDsv;
};

void PrintTo(const Path& path, std::ostream* out) { *out << path.name; }

const Path kPlain{"Plain"};
const Path kFallbacks{"Fallbacks",
                      {{"d3d12_bindless", "false"},
                       {"native_stencil_value_output", "false"},
                       {"depth_transfer_not_equal_test", "false"},
                       {"gamma_render_target_as_unorm16", "false"},
                       {"depth_float24_round", "true"},
                       {"direct_host_resolve", "false"}}};
const Path kScale2{"Scale2x2", {}, {2, 2}};
const Path kScale3{"Scale3x3", {{"d3d12_bindless", "false"}}, {3, 3}};
const Path kOrdered{"Ordered", {}, {}, RenderTargetPath::kRov};
const Path kOrderedScaled{
    "OrderedScale3x2", {{"d3d12_bindless", "false"}}, {3, 2}, RenderTargetPath::kRov};

class Edram : public testing::TestWithParam<Path> {
 protected:
  static constexpr uint32_t kDestination = GuestResolve{}.dest_base;
  static constexpr uint32_t kDestinationSize = 0x30000;

  void SetUp() override {
    EXPECT_TRUE(test_device::BeginValidation());
    const Path& path = GetParam();
    const test::RenderingPath needed = {.ordered = path.path == RenderTargetPath::kRov,
                                        .scale = path.scale.x};
    if (!needed.IsOffered()) GTEST_SKIP() << "the device has not got what this path needs";
    for (const auto& [flag, value] : path.flags) test::SetFlag(flag, value);
    test::SetFlag("render_target_path_d3d12", path.path == RenderTargetPath::kRov ? "rov" : "rtv");
    test::SetFlag("draw_resolution_scale_x", std::to_string(path.scale.x));
    test::SetFlag("draw_resolution_scale_y", std::to_string(path.scale.y));
    edram.emplace(gpu.emplace());
    FillAtRandom();
    // What memory holds at the start is taken from the device and not presumed, so bytes that no
    // copy touches are compared as well.
    expected_memory = edram->Download(kDestination, kDestinationSize);
  }

  // Runs after a skip too, when both are empty and reset does nothing. The EDRAM helper was made
  // from the GPU and goes before it, and the complaints are asked for last, so that those about
  // the release count as well.
  void TearDown() override {
    edram.reset();
    gpu.reset();
    EXPECT_EQ(test_device::ValidationComplaints(), "");
  }

  void FillAtRandom() {
    edram->Fill([&] { return random(); });
  }

  // The software drivers read 24-bit depth by multiplying with a rounded 1 / (2^24 - 1), which
  // gives the next number from 0.375 to 0.5 and from 0.75 on. Words that pass through it keep out
  // of there.
  uint32_t RandomDepthWord() {
    const uint32_t word = random();
    // The upper 24 bits are the depth. Top bits 11 are 0.75 and above, 011 are 0.375 up to 0.5,
    // and flipping bit 30 moves either out: 0xC0000000 (0.75) becomes 0x80000000 (0.5), and
    // 0x60000000 (0.375) becomes 0x20000000 (0.125).
    return word >> 30 == 3 || word >> 29 == 3 ? word ^ 1 << 30 : word;
  }

  void FillWithDepth() {
    edram->Fill([&] { return RandomDepthWord(); });
  }

  // Nothing is infinite, or too small for a normal float of 32 bits, however the word is read.
  void FillWithNumbers() {
    // As a 32-bit float the exponent field is 120 to 127, so magnitudes go from 2^-7 to just under
    // 2. As two half floats the upper has the exponent field 15 and the lower at most 15, where 31
    // would be infinity or NaN. 0xFFFFFFFF becomes 0xBFFFBFFF.
    edram->Fill([&] { return (random() & 0x83FFBFFF) | 0x3C000000; });
  }

  // On the device and in the model. What lies beside the copy has to stay.
  testing::AssertionResult Resolves(const GuestResolve& resolve) {
    if (!edram->Resolve(resolve)) return testing::AssertionFailure() << "refused";
    // Copy has to read the words before Clear overwrites them, as one resolve may do both.
    edram->model().Copy(resolve, expected_memory);
    edram->model().Clear(resolve);
    return MemoryIs(expected_memory);
  }

  testing::AssertionResult MemoryIs(const std::vector<uint8_t>& expected) {
    const std::vector<uint8_t> found = edram->Download(kDestination, kDestinationSize);
    if (found == expected) return testing::AssertionSuccess();
    // Rounded down to the word: a first difference at byte 0x1236 is told as the word at 0x1234.
    const size_t at = (std::ranges::mismatch(found, expected).in1 - found.begin()) & ~3;
    const auto word = [at](const std::vector<uint8_t>& bytes) {
      return *reinterpret_cast<const uint32_t*>(&bytes[at]);
    };
    return testing::AssertionFailure()
           << fmt::format("{:08X} at 0x{:X}, not {:08X}", word(found), at, word(expected));
  }

  // Every format, in an order of this path's own. Targets take long to make: only the plain paths
  // have each with every sample count.
  std::vector<GuestSurface> AllViews() {
    const bool is_plain = GetParam().flags.empty() && !GetParam().scale.is_scaled();
    std::vector<GuestSurface> views;
    // With three views each, a format gets all sample counts. With one each, the count depends on
    // the scale that the walk begins at: the first format is k4X at scale 2 and k1X at scale 3.
    // That makes 42 views or 14.
    for (uint32_t turn = GetParam().scale.x; const auto& [format, texture] : kFormats) {
      for (int i = is_plain ? 3 : 1; i > 0; --i) {
        views.push_back({format, kSampleCounts[turn++ % 3]});
      }
    }
    std::ranges::shuffle(views, random);
    return views;
  }

  std::optional<test::GuestGpu> gpu;
  std::optional<DeviceEdram> edram;
  // The name is the seed, so paths differ in their words and in the order of their views, and a
  // path repeats its own wherever std::hash gives the same number.
  std::mt19937 random{static_cast<uint32_t>(std::hash<std::string_view>()(GetParam().name))};
  std::vector<uint8_t> expected_memory;
};

// What only host render targets have to get right.
class HostEdram : public Edram {
 protected:
  // Bases, pitches and heights differ, so that each view takes tiles from several before it.
  void PassThrough(const std::vector<GuestSurface>& views) {
    // From here on this copy is what memory must show, because taking a view may move words but
    // not change one. A failure returns from this helper only; the test that called it goes on.
    ASSERT_TRUE(Resolves(DeviceEdram::kCopyOfAll));
    for (GuestSurface view : views) {
      view.base_tile = DeviceEdram::kFirstTile + random() % 3;
      view.pitch = (1 + random() % 3) * TileWidthPixels(view.msaa);
      const uint32_t row_tiles = view.pitch / TileWidthPixels(view.msaa, view.format.is_64bpp());
      // The base may lie up to two tiles in. With two tiles taken off the count and only whole
      // rows used, the view still ends inside the filled tiles.
      edram->Take({view}, (DeviceEdram::kTileCount - 2) / row_tiles * TileHeightPixels(view.msaa));
      ASSERT_TRUE(edram->Resolve(DeviceEdram::kCopyOfAll));
      ASSERT_TRUE(MemoryIs(expected_memory)) << view;
    }
  }
};

// A snapshot has the guest's size, while a scaled EDRAM has more samples to a tile, so the scaled
// paths stay out of these tests.
class UnscaledEdram : public Edram {};

// The rectangles of these lie in the filled tiles whatever the format, and reach around the end.
constexpr uint32_t kBase = DeviceEdram::kFirstTile + 4;
constexpr PixelRect kRects[] = {{72, 8, 80, 16}, {0, 0, 48, 8}, {136, 16, 24, 8}};

TEST_P(Edram, ResolvesEveryFormatAndChoiceOfSamples) {
  const std::pair<xenos::MsaaSamples, Select> choices[] = {
      {k1X, Select::k0},  {k2X, Select::k0},  {k2X, Select::k1},   {k4X, Select::k0},
      {k4X, Select::k1},  {k4X, Select::k2},  {k4X, Select::k3},   {k2X, Select::k01},
      {k4X, Select::k01}, {k4X, Select::k23}, {k4X, Select::k0123}};
  uint32_t turn = 0;
  for (const auto& [format, texture] : kFormats) {
    // Random bits read as floats can be NaN, infinite or denormal, and arithmetic on those need
    // not give the same bits on the device as in the model. Where this is true, FillWithNumbers
    // keeps them out.
    const bool has_floats = !format.is_depth &&
                            std::string_view(format.name()).ends_with("FLOAT") &&
                            texture != Texture::k_32_32_32_32_FLOAT;
    has_floats ? FillWithNumbers() : FillAtRandom();
    for (const auto& [msaa, samples] : choices) {
      if (format.is_depth && samples >= Select::k01) continue;
      ++turn;
      // The remainders have different periods, so that rectangle, byte order and half pixel do not
      // change in step. Turn 7 gives kRects[1], endian 3, a swap value of 1 and no half-pixel
      // fill, as 7 % 5 is 2.
      const GuestResolve resolve{.source = {format, msaa, kBase},
                                 .rect = kRects[turn % 3],
                                 .samples = samples,
                                 .dest = {.endian = static_cast<xenos::Endian128>(turn % 4),
                                          .format = texture,
                                          .swap_red_blue = turn / 4},
                                 .fills_half_pixel = turn % 5 < 2};
      ASSERT_TRUE(Resolves(resolve))
          << resolve.source << ", selection " << static_cast<int>(samples);
    }
  }
}

TEST_P(Edram, ResolvesToEveryTextureFormat) {
  using enum Texture;
  const SampleFormat sources[] = {Color(Target::k_2_10_10_10_FLOAT), Color(Target::k_8_8_8_8),
                                  Color(Target::k_16_16_16_16)};
  for (Texture texture : {k_8,
                          k_1_5_5_5,
                          k_5_6_5,
                          k_6_5_5,
                          k_8_8,
                          k_4_4_4_4,
                          k_16,
                          k_16_FLOAT,
                          k_8_8_8_8,
                          k_2_10_10_10,
                          k_10_11_11,
                          k_10_11_11_AS_16_16_16_16,
                          k_11_11_10,
                          k_11_11_10_AS_16_16_16_16,
                          k_16_16,
                          k_16_16_FLOAT,
                          k_32_FLOAT,
                          k_16_16_16_16,
                          k_16_16_16_16_FLOAT,
                          k_32_32_FLOAT,
                          k_32_32_32_32_FLOAT}) {
    // Each source comes up twice, with another sample count the second time. Turn 5 is
    // k_16_16_16_16 at k4X with endian 5, into slice 6 of a 3D texture if a texel has 32 bits or
    // fewer.
    for (uint32_t turn = 0; turn < 6; ++turn) {
      const bool is_3d = turn >= 4 && GetTextureFormatTraits(texture).bits_per_texel <= 32;
      const GuestResolve resolve{.source = {sources[turn % 3], kSampleCounts[turn / 2], kBase},
                                 .rect = turn ? kRects[turn % 3] : PixelRect{40, 40, 96, 16},
                                 .dest = {.endian = static_cast<xenos::Endian128>(turn),
                                          .is_3d = is_3d,
                                          .slice = turn == 4 ? 1u : 6u,
                                          .format = texture,
                                          .exp_bias = turn == 1 ? 1 : -3,
                                          .swap_red_blue = turn},
                                 .dest_pitch = 160,
                                 .dest_height = 32,
                                 .fills_half_pixel = turn < 3};
      ASSERT_TRUE(Resolves(resolve)) << GetTextureFormatTraits(texture).name << ", turn " << turn;
    }
  }
}

// One target has all tiles of the span, which the resolve may see as another.
TEST_P(HostEdram, ResolvesWhatOneTargetHas) {
  uint32_t turn = 0;
  for (const auto& [format, texture] : kFormats) {
    if (format.is_depth) continue;
    FillWithNumbers();
    for (xenos::MsaaSamples seen_as : {k1X, k1X, k2X}) {
      ++turn;
      const GuestSurface owner{format, k1X, kBase};
      edram->Take({owner}, 48);
      // Odd turns begin one tile into the owner. With three turns to a format, the two k1X ones
      // get both bases, and the k2X one changes its base from format to format.
      const GuestResolve resolve{.source = {format, seen_as, kBase + turn % 2},
                                 .rect = kRects[turn % 3],
                                 .samples = seen_as == k2X ? Select::k01 : Select::k0,
                                 .dest = {.endian = static_cast<xenos::Endian128>(turn % 4),
                                          .format = texture,
                                          .swap_red_blue = turn / 4},
                                 .fills_half_pixel = turn % 5 < 2};
      ASSERT_TRUE(Resolves(resolve)) << owner << " seen as " << resolve.source;
    }
  }
}

// Each clear takes tiles from those before it, and has to keep what it does not cover.
TEST_P(Edram, ClearsEveryFormat) {
  FillWithDepth();
  const std::vector<GuestSurface> views = AllViews();
  for (size_t i = 0; i < views.size(); ++i) {
    GuestResolve resolve{
        .source = views[i], .rect = kRects[i % 3], .dest = {.format = Texture::k_DXT1}};
    resolve.source.base_tile = kBase + i % 2 * 3;
    const uint64_t value = uint64_t{RandomDepthWord()} << 32 | RandomDepthWord();
    if (resolve.source.format.is_depth) {
      resolve.depth_clear = i % 3 ? value : 0xFFFFFFFF;
    } else {
      // Floats can carry the second kind, and nearly the third.
      resolve.color_clear = i % 3 == 0   ? value
                            : i % 3 == 1 ? value & 0xFFFFFF00'FFFFFF00
                                         : UINT64_MAX;
    }
    ASSERT_TRUE(edram->Resolve(resolve));
    // Only Clear is repeated on the model, so this counts on a resolve to k_DXT1 writing no memory
    // and still clearing.
    edram->model().Clear(resolve);
    // The lists have 14 or 42 views, both multiples of seven, so the last clear is compared too.
    if (i % 7 == 6) {
      ASSERT_TRUE(Resolves(DeviceEdram::kCopyOfAll)) << "up to " << resolve.source;
    }
  }

  // One resolve clears colour at kBase and depth at tile 2. The copy is made before the clears, so
  // what they leave shows only in the copy of all after it.
  ASSERT_TRUE(Resolves({.source = {.base_tile = kBase},
                        .rect = kRects[0],
                        .color_clear = 0x11223344,
                        .depth_clear = 0x55667788,
                        .depth = {kD24FS8, k1X, 2}}));
  EXPECT_TRUE(Resolves(DeviceEdram::kCopyOfAll));
}

TEST_P(HostEdram, EveryWordSurvivesEveryView) {
  std::vector<GuestSurface> views = AllViews();
  std::vector<GuestSurface> around_fixed_depth;
  for (size_t i = 0; i < views.size(); ++i) {
    if (views[i].format != kD24S8) continue;
    // Each fixed depth view is kept with the one that follows it, round to the first after the
    // last, so that words go into fixed depth and out again.
    around_fixed_depth.insert(around_fixed_depth.end(), {views[i], views[(i + 1) % views.size()]});
  }
  // Only after the loop, which needs the whole list to find the neighbours. Without kD24S8 the
  // first pass can use the fully random words of SetUp.
  std::erase_if(views, [](const GuestSurface& view) { return view.format == kD24S8; });
  PassThrough(views);
  FillWithDepth();
  PassThrough(around_fixed_depth);
}

TEST_P(HostEdram, TargetsOfOneDrawExchangeTiles) {
  const GuestSurface depth{kD24FS8, k2X, kBase}, color{Color(Target::k_2_10_10_10), k2X, kBase + 6};
  // In rows of two tiles, eight rows of depth run over the colour target's base at kBase + 6,
  // while three rows of each, as in the next draw, lie end to end.
  edram->Take({depth}, 8 * 8);
  edram->Take({depth, color}, 3 * 8);
  edram->Take({color}, 8 * 8);
  // The colour target's own tiles go to the second one, which is read while the first is written.
  edram->Take({depth}, 5 * 8);
  edram->Take({color, {Color(Target::k_16_16), k2X, 0}, depth}, 3 * 8);
  EXPECT_TRUE(Resolves(DeviceEdram::kCopyOfAll));
}

// Guests draw depth first and test for equality later, with the tiles used otherwise in between.
TEST_P(HostEdram, DepthKeepsTheHostsPrecisionWhereTheGuestLeavesIt) {
  constexpr uint32_t kHeight = 24;
  for (xenos::MsaaSamples msaa : kSampleCounts) {
    for (bool by_other_depth : {false, true}) {
      const GuestSurface depth{kD24FS8, msaa, kBase};
      edram->DrawPreciseDepth(depth, kHeight, D3D12_COMPARISON_FUNC_ALWAYS, 1);
      edram->Take({{.base_tile = kBase}}, 6 * 16);
      if (by_other_depth) edram->Take({{kD24FS8, msaa == k4X ? k1X : k4X, kBase - 1, 320}}, 4 * 16);
      // Equality holds only if the exact host depth came back: a value rebuilt from the guest's 24
      // bits can differ from the one drawn, and then the 2 is missing.
      edram->DrawPreciseDepth(depth, kHeight, D3D12_COMPARISON_FUNC_EQUAL, 2);

      const GuestResolve resolve{
          .source = depth, .rect = {0, 0, depth.pitch, kHeight}, .samples = Select::k3};
      // With every word 2, the model's copy shows where the resolve writes and what has to be
      // there, whichever sample it reads. The model no longer agrees with the device after this,
      // so Resolves is not used.
      std::ranges::fill(edram->model().words, 2);
      std::vector<uint8_t> marked(expected_memory.size());
      edram->model().Copy({.source = depth, .rect = resolve.rect}, marked);
      ASSERT_TRUE(edram->Resolve(resolve));
      const std::vector<uint8_t> found = edram->Download(kDestination, kDestinationSize);
      size_t unequal = 0;
      // One byte of each word is looked at. Outside the copy, marked is zero and nothing counts;
      // inside, the byte has to be the 2 of the second draw.
      for (size_t i = 0; i < found.size(); i += 4) unequal += marked[i] && found[i] != marked[i];
      EXPECT_EQ(unequal, 0) << depth << (by_other_depth ? ", by way of other depth" : "");
    }
  }
}

TEST_P(UnscaledEdram, ATraceBeginsWithTheSnapshotThatWasRestored) {
  std::ranges::generate(edram->model().words, random);
  gpu->Run([&] { gpu->processor().LoadEdramSnapshot(edram->model().words.data()); });
  edram->Take({{kD24FS8, k4X, kBase}}, 16);
  EXPECT_TRUE(Resolves(DeviceEdram::kCopyOfAll));

  // Old traces are removed, because the first entry of the directory is taken as the new one.
  std::filesystem::remove_all("traces");
  gpu->processor().RequestFrameTrace("traces");
  for (int swap = 0; swap < 2; ++swap) gpu->Send(pm4::PM4_SWAP, {0, 0, 0, 0});
  gpu->Execute();
  const test::TraceReader trace(std::filesystem::directory_iterator("traces")->path());
  const auto record =
      std::ranges::find(trace.records, TraceRecordType::kEdramContents, &test::TraceRecord::type);
  ASSERT_NE(record, trace.records.end());
  // Checked before memcmp, which reads as many bytes from the model as the record has.
  ASSERT_EQ(record->data.size(), xenos::kEdramSizeBytes);
  EXPECT_EQ(std::memcmp(record->data.data(), edram->model().words.data(), record->data.size()), 0);
}

TEST(EdramProbes, TellWhatTheSceneHolds) {
  test::CapturedLog log;
  test::SetFlag("qx4_probe_scene_composite_host_rt", "true");
  test::GuestGpu gpu;
  DeviceEdram edram(gpu);
  const GuestSurface scene{.msaa = k2X, .base_tile = 98, .pitch = 1040};
  const GuestSurface plain{.base_tile = 98, .pitch = 1040};
  // An area of 8 by 8 makes the 64 counted below, out of 1024 * 600 = 614400. The byte 0x41 is 65,
  // just above the highest threshold, so the same 64 pass all three.
  GuestResolve resolve{.source = plain, .rect = {16, 8, 8, 8}, .color_clear = 0xFF004100};
  ASSERT_TRUE(edram.Resolve(resolve));

  // The first is read back, and told of by the second.
  resolve = {.source = scene, .rect = {0, 0, 1024, 600}, .dest_pitch = 1024};
  for (int dump = 0; dump < 2; ++dump) {
    ASSERT_TRUE(edram.Resolve(resolve));
    edram.Download(resolve.dest_base, 4);
  }
  EXPECT_THAT(log.Take(), testing::Contains(testing::HasSubstr(
                              "color_nonzero=64/614400 rgb_gt8=64 rgb_gt32=64 rgb_gt64=64 "
                              "min=0x00000000 max=0x00004100 center=0x00000000 "
                              "q1=0x00000000 q3=0x00000000 first=(16, 8) 0xFF004100")));
}

TEST(EdramProbes, FollowAResolveAndNameEachDestinationOnce) {
  using testing::HasSubstr;
  test::SetFlag("qx4_gpu_probe_logging", "true");
  test::GuestGpu gpu;
  DeviceEdram edram(gpu);
  const GuestResolve resolve{.source = {.base_tile = 5}, .rect = {0, 0, 160, 32}, .color_clear = 1};
  test::CapturedLog log;
  ASSERT_TRUE(edram.Resolve(resolve));
  EXPECT_THAT(log.Take(), testing::Contains(HasSubstr("(#1 distinct seen by the reference)")));

  // The clear has given the tiles an owner.
  ASSERT_TRUE(edram.Resolve(resolve));
  // Exactly these three lines: the destination was named the first time and must not be again. 160
  // / 8 is 20, 32 / 8 is 4, and two rows of tiles 16 high make the 32.
  EXPECT_THAT(log.Take(),
              testing::ElementsAre(
                  HasSubstr("coord_width_div8=20 height_div8=4 clear_depth=false clear_color=true"),
                  HasSubstr("direct_resolved=true edram_base=0x5 edram_rows=2 row_used=2 pitch=2"),
                  HasSubstr("resolve #2 result copied=true cleared=true")));
}

INSTANTIATE_TEST_SUITE_P(, Edram,
                         testing::Values(kPlain, kFallbacks, kScale2, kScale3, kOrdered,
                                         kOrderedScaled));
INSTANTIATE_TEST_SUITE_P(, HostEdram, testing::Values(kPlain, kFallbacks, kScale2, kScale3));
INSTANTIATE_TEST_SUITE_P(, UnscaledEdram, testing::Values(kPlain, kOrdered));

}  // namespace
}  // namespace zub::graphics::d3d12
