// What shaders get from the texture cache: views, samplers, the front buffer, scaled memory.
#include <gmock/gmock.h>

#include "captured_log.h"
#include "device_test.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/pipeline/texture/flags.h"

namespace zub::test {
namespace {

using namespace graphics;
using platform::graphics::Abilities;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pointwise;
using xenos::AnisoFilter;
using xenos::ClampMode;
using xenos::TextureFilter;
using enum xenos::TextureFormat;
using enum xenos::DataDimension;

constexpr uint32_t kBase = GuestTexture{}.base;

// With and without bindless resources.
class ViewsTest : public TextureDeviceTest, public testing::WithParamInterface<bool> {
 protected:
  // A skip in SetUp keeps the test body from running, so the tests can rely on a started GPU and
  // filled memory.
  void SetUp() override {
    if (!RenderingPath{.bindless = GetParam()}.IsOffered()) {
      GTEST_SKIP() << "the driver has no arrays of descriptors";
    }
    FLAGS(d3d12_bindless) = GetParam();
    Start();
    // In memory the bytes are 00 33 66 C0, which as components give 0, 0.2, 0.4 and 0.753.
    Fill(0xC0663300);
  }

  void Fill(uint32_t word) { gpu->Write(kBase, std::vector<uint32_t>(1 << 14, word)); }
};
INSTANTIATE_TEST_SUITE_P(, ViewsTest, testing::Bool());

// The expected values follow from the word that SetUp writes. Unsigned, 0x66 is 102 / 255 = 0.4;
// signed, it is 102 / 127 = 0.803, and 0xC0 is -64 / 127 = -0.504. A k_6_5_5 texel is 0x3300: its
// low five bits are 0, the next five 24 and the top six 12. The signed k_11_11_10 case splits the
// word into 10, 11 and 11 bits from the bottom: -256 / 511, 396 / 1023 and -509 / 1023. Formats
// with fewer than four components repeat their last one.
TEST_P(ViewsTest, ShadersGetTheViewThatFitsOrZeros) {
  constexpr Texel kUnsigned{0, 0.2f, 0.4f, 0.753f};
  constexpr Texel kSigned{0, 0.402f, 0.803f, -0.504f};
  // A view has to fit both the signs and the dimension, or the shader reads zeros. Mixed signs
  // (0x04) serve both kinds of view, while 0x55 serves the signed one alone. The exception among
  // the dimensions is a volume read as 2D, which gives its contents.
  const struct {
    GuestTexture texture;
    Probe probe;
    Texel expected;
  } cases[] = {
      {{}, {}, kUnsigned},
      {{.swizzle = MakeSwizzle(3, 5, 1, 4)}, {}, {0.753f, 1, 0.2f, 0}},
      {{.format = k_8_8}, {}, {0, 0.2f, 0.2f, 0.2f}},
      {{.format = k_6_5_5}, {}, {0, 24 / 31.0f, 12 / 63.0f, 12 / 63.0f}},
      {{.signs = 0x04}, {}, kUnsigned},
      {{.signs = 0x04}, {.is_signed = true}, kSigned},
      {{.signs = 0x55}, {}, {}},
      {{}, {.is_signed = true}, {}},
      {{.format = k_11_11_10, .signs = 0x55},
       {.is_signed = true},
       {-0.501f, 0.387f, -0.498f, -0.498f}},
      {{.dimension = kCube}, {kCube}, kUnsigned},
      {{.dimension = kCube}, {k2D}, {}},
      {{}, {kCube}, {}},
      {{}, {k3D}, {}},
      {{.depth = 2, .dimension = k3D}, {k3D}, kUnsigned},
      {{.depth = 2, .dimension = k3D}, {k2D}, kUnsigned},
      {{.format = k_32_32}, {}, {}},
      {{.base = 0, .mips = 0}, {}, {}},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    Request(cases[i].texture.Fetch());
    // The tolerance is below one step of eight bits, 1 / 255 = 0.0039, so a value that is off by
    // one fails.
    EXPECT_THAT(Sample(cases[i].probe)[0], Pointwise(FloatNear(3e-3f), cases[i].expected)) << i;
  }
}

// Request is called once; after that, Sample itself makes the cache look at memory and flags
// again.
TEST_P(ViewsTest, ViewsFollowGuestMemoryAndOutliveNoTexture) {
  Request(GuestTexture{.depth = 2, .dimension = k3D}.Fetch());
  EXPECT_EQ(Sample({k2D})[0][0], 0);
  // Puts 0xFF into the first byte of each texel, so red goes from 0 to 1 in the volume and in its
  // flat view alike.
  Fill(0xFF);
  EXPECT_EQ(Sample({k2D})[0][0], 1);
  EXPECT_EQ(Sample({k3D})[0][0], 1);
  // The views go with their textures, so the next Sample has to get new ones and still find the
  // same contents.
  gpu->Run([&] { cache().DropAllTextures(); });
  EXPECT_EQ(Sample({k2D})[0][0], 1);
  FLAGS(gpu_3d_to_2d_texture) = false;
  EXPECT_EQ(Sample({k2D})[0][0], 0);
}

TEST_F(TextureDeviceTest, AFlatCopyThatFailsIsNotTriedForEveryDraw) {
  Start();
  // Off at first, so that the volume itself is loaded before the scratch buffer is taken and the
  // flat copy is left as the thing that fails.
  FLAGS(gpu_3d_to_2d_texture) = false;
  Request(GuestTexture{.depth = 2, .dimension = k3D}.Fetch());
  FLAGS(gpu_3d_to_2d_texture) = true;
  CapturedLog log;
  gpu->Run([&] {
    // Loads need it.
    constexpr auto kState = D3D12_RESOURCE_STATE_COPY_DEST;
    processor().BeginSubmission(true);
    ID3D12Resource* scratch = processor().RequestScratchGPUBuffer(1, kState);
    // Three requests stand for three draws, and the single message expected below shows that the
    // later ones do not try again.
    for (int draw = 0; draw < 3; ++draw) cache().RequestTextures(1);
    processor().ReturnScratchGPUBuffer(scratch, kState);
  });
  EXPECT_THAT(log.Take(), ElementsAre("D3D12TextureCache: Failed to load 3D-as-2D wrapper data"));
}

TEST_F(TextureDeviceTest, AFrameEndsWithTheFormatsThatItCouldNotHave) {
  Start();
  Request(GuestTexture{.format = k_32_32_32_FLOAT}.Fetch());
  Request(GuestTexture{.format = k_2_10_10_10, .signs = 1}.Fetch());
  CapturedLog log;
  // The second EndFrame must add nothing, so the list is emptied when it is logged. The formats do
  // not appear in the order of their requests.
  gpu->Run([&] { cache().EndFrame(), cache().EndFrame(); });
  EXPECT_THAT(log.Take(), ElementsAre("Unsupported texture formats used in the frame:",
                                      "* k_2_10_10_10 signed", "* k_32_32_32_FLOAT resource"));
}

TEST_F(TextureDeviceTest, TheFrontBufferIsAFlatTextureWithABase) {
  Start();
  const auto request = [&](const GuestTexture& texture) {
    Request(texture.Fetch());
    std::optional<d3d12::D3D12TextureCache::SwapTexture> swap;
    gpu->Run([&] { swap = cache().RequestSwapTexture(); });
    return swap;
  };
  EXPECT_FALSE(request({.dimension = kCube}));
  // Having mips is not enough: without a base there is no front buffer.
  EXPECT_FALSE(request({.levels = 2, .base = 0}));
  // The format is expected back as plain k_8_8_8_8, with the size of the texture unchanged.
  const auto swap = request({k_8_8_8_8_AS_16_16_16_16, 40, 20});
  ASSERT_TRUE(swap);
  EXPECT_EQ(std::tuple(swap->format, swap->width, swap->height, swap->view.Format),
            std::tuple(k_8_8_8_8, 40u, 20u, DXGI_FORMAT_R8G8B8A8_UNORM));
}

TEST_F(TextureDeviceTest, SamplersAreWhatTheFetchConstantAndThePlayerSay) {
  Start();
  using Fetch = xenos::TextureFetchConstant;
  const auto fetch_with = [](void (*change)(Fetch&)) {
    Fetch fetch = GuestTexture{k_8, 2, 2, 1, k2D, false, false, 2}.Fetch();
    fetch.mag_filter = fetch.min_filter = fetch.mip_filter = TextureFilter::kLinear;
    fetch.border_color = xenos::BorderColor::kBlackYCbCr;
    change(fetch);
    return fetch;
  };
  // The key as these cases show it: clamp modes for x, y and w from bits 0, 3 and 6, border colour
  // from 9, linear mag, min and mip in 11, 12 and 13, anisotropy from 14, lowest level from 17,
  // and the base map in 21.
  constexpr uint32_t kClampW = 2 << 6;
  constexpr uint32_t kLinear = kClampW | 7 << 11;
  // The border colour is set in every fetch constant here but enters the key just where a clamp
  // mode uses the border. With one level there is no anisotropy, and with anisotropy the point
  // minification filter still gives linear bits.
  const std::pair<void (*)(Fetch&), uint32_t> keys[] = {
      {[](Fetch&) {}, kLinear | 3 << 14},
      {[](Fetch& f) { f.mip_max_level = 0; }, kLinear},
      {[](Fetch& f) { f.mip_min_level = 1; }, kLinear | 1 << 17},
      {[](Fetch& f) { f.mag_filter = TextureFilter::kPoint; }, kClampW | 6 << 11},
      {[](Fetch& f) { f.mip_filter = TextureFilter::kBaseMap; }, kClampW | 3 << 11 | 1 << 21},
      {[](Fetch& f) { f.min_filter = {}, f.aniso_filter = AnisoFilter{6}; }, kLinear | 5 << 14},
      {[](Fetch& f) { f.clamp_x = ClampMode{4}, f.clamp_y = ClampMode{7}; },
       kLinear | 3 << 14 | 2 | 3 << 3},
      {[](Fetch& f) { f.clamp_y = ClampMode::kClampToBorder; },
       kLinear | 3 << 14 | 6 << 3 | 2 << 9},
  };
  constexpr auto kFetch = TextureFilter::kUseFetchConstant;
  constexpr DxbcShader::SamplerBinding kFromFetch{0,      0,      kFetch,
                                                  kFetch, kFetch, AnisoFilter::kUseFetchConstant};
  for (const auto& [change, key] : keys) {
    Request(fetch_with(change));
    EXPECT_EQ(cache().ComputeSamplerKey(kFromFetch), key);
  }
  // With -1 the anisotropy comes from the fetch constant, which asks for none here.
  FLAGS(anisotropic_override) = -1;
  Request(fetch_with([](Fetch&) {}));
  EXPECT_EQ(cache().ComputeSamplerKey(kFromFetch), kLinear);
  // A binding that names its own filters takes precedence over the linear ones of the fetch
  // constant.
  EXPECT_EQ(cache().ComputeSamplerKey({}), kClampW);

  // The base's columns are black and white, and the second level is grey.
  gpu->Write(kBase, std::vector<uint16_t>(256, 0xFF00));
  gpu->Write(GuestTexture{}.mips, Bytes{0x33});
  // The texture is 2 x 2, so an unshifted probe falls between a black and a white column and gives
  // 0.5. A shift of 0.75 puts u at 1.25: repeating leads to 0.25, the black column, mirroring to
  // 0.75, the white one, and the border gives its own colour. With the base map, level 1 is
  // ignored, and point sampling at 0.6 finds white.
  const struct {
    void (*change)(Fetch&);
    Probe probe;
    float expected;
  } samples[] = {
      {[](Fetch&) {}, {}, 0.5f},
      {[](Fetch&) {}, {.level = 1}, 0.2f},
      {[](Fetch& f) { f.mip_filter = TextureFilter::kBaseMap, f.min_filter = {}; },
       {.shift = 0.1f, .level = 1},
       1},
      {[](Fetch&) {}, {.shift = 0.75f}, 0},
      {[](Fetch& f) { f.clamp_x = ClampMode::kMirroredRepeat; }, {.shift = 0.75f}, 1},
      {[](Fetch& f) { f.clamp_x = ClampMode::kClampToBorder; }, {.shift = 0.75f}, 0.5f},
  };
  for (size_t i = 0; i < std::size(samples); ++i) {
    Request(fetch_with(samples[i].change));
    EXPECT_NEAR(Sample(samples[i].probe)[0][0], samples[i].expected, 0.01f) << i;
  }
}

TEST_F(TextureDeviceTest, TheScaleShrinksUntilItsMemoryCanBeAddressed) {
  FLAGS(resolution_scale) = 7;
  // 32 bits for a resource.
  Start([](Abilities& driver) { driver.address_bits = 34; });
  const bool has_tiles = processor().provider().GetTiledResourcesTier();
  // Guest memory is 512 MiB, so 3 x 3 would need 4.5 GiB, more than 32 bits can address, while 2 x
  // 3 needs 3 GiB. Without tiled resources there is no scaling at all.
  EXPECT_EQ(cache().draw_resolution_scale().x, has_tiles ? 2u : 1u);
  EXPECT_EQ(cache().draw_resolution_scale().y, has_tiles ? 3u : 1u);
}

TEST_F(TextureDeviceTest, ScaledRangesAreSeenThroughABufferThatHoldsAllOfThem) {
  if (!RenderingPath{.scale = 3}.IsOffered()) GTEST_SKIP() << "the device does not scale";
  FLAGS(resolution_scale) = 3;
  Start();
  constexpr uint64_t kGibibyte = 1 << 30;
  // The guest address whose scaled counterpart, nine times as far, lies at the end of the second
  // GiB.
  constexpr uint32_t kSecondsEnd = 2 * kGibibyte / 9;
  // The start of the buffer, in GiB.
  const auto buffer_of = [&](uint32_t start, uint32_t length) {
    EXPECT_TRUE(cache().EnsureScaledResolveMemoryCommitted(start, length, 4));
    EXPECT_TRUE(cache().MakeScaledResolveRangeCurrent(start, length, 4));
    // The offset counts from the start of the buffer, so subtracting it from the scaled address
    // leaves that start. The product needs 64 bits, as scaled addresses go up to 4.5 GiB.
    return (start * uint64_t{9} - cache().GetCurrentScaledResolveRange().offset) / kGibibyte;
  };
  gpu->Run([&] {
    processor().BeginSubmission(true);
    EXPECT_EQ(buffer_of(kSecondsEnd + 100, 16), 2u);
    // The 1800 scaled bytes lie on both sides of 2 GiB, so a buffer that starts there cannot hold
    // them and the one from 1 GiB is taken.
    EXPECT_EQ(buffer_of(kSecondsEnd - 100, 200), 1u);
    EXPECT_EQ(buffer_of(kSecondsEnd + 100, 16), 1u);  // which is in use there now
    EXPECT_EQ(buffer_of(0x1FFFFFFF, 1), 3u);
    // Scaled, this starts before 2 GiB and ends past 3 GiB. The buffer from 1 GiB ends too early
    // for it and the one from 2 GiB starts too late.
    EXPECT_FALSE(
        cache().MakeScaledResolveRangeCurrent(kSecondsEnd - 100, kSecondsEnd / 2 + 200, 4));
    // The second byte lies beyond the end of guest memory.
    EXPECT_FALSE(cache().EnsureScaledResolveMemoryCommitted(0x1FFFFFFF, 2, 4));
  });

  // A resolve turns a fetch constant's texture into another one: tables have to be written anew.
  const DxbcShader::TextureBinding binding{0, 0, k2D, false};
  d3d12::D3D12TextureCache::TextureSrvKey key;
  Request(GuestTexture{.depth = 2, .dimension = k3D}.Fetch());
  cache().StoreTextureSrvKeys({&binding, 1}, &key);
  EXPECT_EQ(Sample({k2D})[0][0], 0);
  EXPECT_TRUE(cache().TextureSrvKeysMatch({&binding, 1}, &key));
  // At 3 x 3 this covers 64 KiB of guest memory from the base of the texture on.
  WriteScaledMemory(kBase, Bytes(9 << 16, 0xFF));
  EXPECT_THAT(Sample({k2D, false, 96, 96}), testing::Each(Texel{1, 1, 1, 1}));
  // Compared after Sample, whose request is what makes the cache take up the resolved range.
  EXPECT_FALSE(cache().TextureSrvKeysMatch({&binding, 1}, &key));
}

}  // namespace
}  // namespace zub::test
