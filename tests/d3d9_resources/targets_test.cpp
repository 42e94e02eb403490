// Surfaces, resolves, and what of them reaches guest memory.
#include <filesystem>

#include "d3d9/resources/textures/guest_level.h"
#include "text_files.h"
#include "tracker_test.h"

namespace qx4::d3d9 {
namespace {

// Surfaces are told apart by their tile, and the tests choose tiles far enough from each other
// when two must live side by side. Draw leaves its target bound at index 0, where the colour
// resolves that follow take their pixels from.
class TargetsTest : public TrackerTest {
 protected:
  static SurfaceDesc MakeSurface(uint32_t width, uint32_t height, uint32_t tile,
                                 uint32_t format = 0) {
    // The registers hold sizes less one, so 40 x 36 is stored as 39 and 35. The same description
    // serves for colour and for depth.
    const reg::ColorInfo info = {.base_tile = tile, .format = xenos::ColorTargetFormat{format}};
    return {1, {.info = info, .size = GuestSurface::Size{0, height - 1, width - 1}}};
  }

  // A target of 40 x 36 in one colour, with a square of 2 x 2 in another at (33, 3).
  void Draw(D3DCOLOR ground, D3DCOLOR square) {
    // Binding target 0 also resets the viewport to the whole target, so the first clear is not cut
    // by an earlier, smaller one.
    device->SetRenderTarget(0, tracker.GetRenderTargetSurface(MakeSurface(40, 36, 0), 0));
    device->Clear(0, nullptr, D3DCLEAR_TARGET, ground, 0, 0);
    device->Clear(1, &kSquare, D3DCLEAR_TARGET, square, 0, 0);
  }

  // The red of what a draw samples there.
  std::vector<float> Reds(const Texture& texture) {
    std::vector<float> reds;
    for (const Color& color : Sample(tracker.GetTexture(DescOf(texture), 0), texture, {})) {
      reds.push_back(color[0]);
    }
    return reds;
  }

  // Right and bottom are exclusive: columns 33 and 34, rows 3 and 4.
  static constexpr D3DRECT kSquare = {33, 3, 35, 5};
};

TEST_F(TargetsTest, TheBackBufferServesOneSurfaceOfItsSize) {
  ComPtr<IDirect3DSurface9> back_buffer;
  device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back_buffer.ReleaseAndGetAddressOf());
  tracker.SetBackBuffer(back_buffer.Get(), kBackBufferSide, kBackBufferSide);
  // The calls below depend on their order. The first surface of the right size at index 0 takes
  // the back buffer, and tile 3 comes too late for it. Tiles 1 and 3 therefore get targets of
  // their own, the two that the log counts.
  const auto is_lent = [&](uint32_t tile, uint32_t index, uint32_t format = 0) {
    const SurfaceDesc surface = MakeSurface(kBackBufferSide, kBackBufferSide, tile, format);
    return tracker.GetRenderTargetSurface(surface, index) == back_buffer.Get();
  };
  EXPECT_FALSE(is_lent(1, 1));
  EXPECT_TRUE(is_lent(2, 0));
  EXPECT_TRUE(is_lent(2, 0, 1));  // its gamma twin
  EXPECT_FALSE(is_lent(3, 0));
  EXPECT_EQ(log.Count("created colour target 64x64"), 2u);
  // A width of 1 and a height of 8193 are both refused.
  EXPECT_FALSE(tracker.GetRenderTargetSurface(MakeSurface(1, 64, 0), 0));
  EXPECT_FALSE(tracker.GetRenderTargetSurface(MakeSurface(64, 8193, 0), 0));
}

TEST_F(TargetsTest, DepthGrowsToTheColorTargetAndNeverShrinks) {
  const SurfaceDesc surface = MakeSurface(40, 10, 0);
  const auto height = [&](uint32_t color_width, uint32_t color_height) {
    D3DSURFACE_DESC desc;
    tracker.GetDepthSurface(surface, color_width, color_height)->GetDesc(&desc);
    return desc.Height;
  };
  EXPECT_FALSE(tracker.FindDepthTexture(surface));
  // Depth grows only for a colour target of its own width: 41 against 40 leaves the height at 10,
  // while 40 x 30 raises it to 30, where it stays for a lower target.
  EXPECT_EQ(height(41, 30), 10u);
  EXPECT_EQ(height(40, 30), 30u);
  EXPECT_EQ(height(40, 20), 30u);
  EXPECT_TRUE(tracker.FindDepthTexture(surface));
  // A colour target on the same tiles takes them over, and the depth there is no longer found.
  tracker.GetRenderTargetSurface(surface, 0);
  EXPECT_FALSE(tracker.FindDepthTexture(surface));
}

// Colour and depth go to one address, and neither may be given the other's texture.
TEST_F(TargetsTest, ResolvesCopyTheirRectangles) {
  const Texture texture{.width = 4, .height = 2};
  const SurfaceDesc depth = MakeSurface(40, 36, 100);
  // Each area is a source rectangle and a destination point. The cases run in order on one
  // texture, so an expectation includes what earlier ones left. The first takes rows 2 and 3 of
  // the target, and the square shows only in the second. A destination or source wholly outside
  // changes nothing, even at the ends of the integer range.
  const struct {
    ResolveArea area;
    std::vector<float> square;  // 1 where it shows
  } kCases[] = {
      {{{32, 2, 36, 4}, {}}, {0, 0, 0, 0, 0, 1, 1, 0}},
      {{{33, 3, 34, 4}, {3, 0}}, {0, 0, 0, 1, 0, 1, 1, 0}},  // the rest stays
      {{{33, 3, 35, 5}, {0, 1}}, {0, 0, 0, 1, 1, 1, 1, 0}},  // squeezed into one row
      {{{INT32_MIN, 0, INT32_MAX, 9}, {INT32_MAX, 0}}, {0, 0, 0, 1, 1, 1, 1, 0}},
      {{{50, 0, 60, 9}, {}}, {0, 0, 0, 1, 1, 1, 1, 0}},
      {{}, {0, 0, 0, 0, 0, 0, 0, 0}},  // all of the source, scaled
  };
  // Colour runs first and depth then resolves to the same address, so the tracker has to replace
  // the texture. The first area covers all of it, which clears away what colour left.
  for (const bool is_depth : {false, true}) {
    for (const auto& [area, square] : kCases) {
      Draw(0, 0xFFFF0000);
      device->SetDepthStencilSurface(tracker.GetDepthSurface(depth, 40, 36));
      device->Clear(0, nullptr, D3DCLEAR_ZBUFFER, 0, 0.25f, 0);
      device->Clear(1, &kSquare, D3DCLEAR_ZBUFFER, 0, 0.3f, 0);
      std::vector<float> expected = square;
      if (is_depth) {
        tracker.ResolveDepth(DescOf(texture), area, 0, tracker.FindDepthTexture(depth));
        // Depth uses the same pattern, with 0.3 for the square and 0.25 for the ground.
        for (float& value : expected) value = value ? 0.3f : 0.25f;
      } else {
        ResolveColor(DescOf(texture), area, false);
      }
      ComPtr<IDirect3DSurface9> bound;
      device->GetDepthStencilSurface(bound.ReleaseAndGetAddressOf());
      // The resolve has to put back the depth surface that the caller had bound.
      EXPECT_EQ(bound.Get(), tracker.GetDepthSurface(depth, 40, 36));
      EXPECT_THAT(Reds(texture), testing::Pointwise(testing::FloatNear(1e-5), expected));
    }
  }
}

TEST_F(TargetsTest, ADepthResolveLeavesFurtherTargetsAlone) {
  const Texture color{.width = 40, .height = 36};
  const Texture depth{.width = 48, .height = 36, .base = kMemory + 0x10000};
  const SurfaceDesc depth_surface = MakeSurface(48, 36, 100);
  // Narrower than the depth surface and bound at index 1, so the depth resolve must neither draw
  // into it nor leave it unbound.
  IDirect3DSurface9* const second = tracker.GetRenderTargetSurface(MakeSurface(40, 36, 50), 1);
  device->SetRenderTarget(0, tracker.GetRenderTargetSurface(MakeSurface(48, 36, 0), 0));
  device->SetDepthStencilSurface(tracker.GetDepthSurface(depth_surface, 48, 36));
  device->Clear(0, nullptr, D3DCLEAR_ZBUFFER, 0, 0.25f, 0);
  device->SetRenderTarget(1, second);
  device->Clear(0, nullptr, D3DCLEAR_TARGET, 0xFFFF0000, 0, 0);

  tracker.ResolveDepth(DescOf(depth), {}, 0, tracker.FindDepthTexture(depth_surface));
  ComPtr<IDirect3DSurface9> bound;
  device->GetRenderTarget(1, bound.ReleaseAndGetAddressOf());
  EXPECT_EQ(bound.Get(), second);
  // Moves the second target to index 0, from where the colour resolve can show that its red is
  // intact.
  device->SetRenderTarget(1, nullptr);
  device->SetRenderTarget(0, second);
  ResolveColor(DescOf(color), {}, false);
  EXPECT_THAT(Reds(color), testing::Each(1));
  EXPECT_THAT(Reds(depth), testing::Each(testing::FloatNear(0.25f, 1e-5)));
}

TEST_F(TargetsTest, AResolveIsServedOnlyInItsOwnSize) {
  // Later resolves to other addresses must not push out the first one, which is looked up
  // afterwards.
  for (uint32_t i = 0; i < 40; ++i) {
    ResolveColor(DescOf({.base = kMemory + i * 0x1000}), {}, false);
  }
  IDirect3DBaseTexture9* const resolved = tracker.FindResolvedTexture(kView + kMemory);
  EXPECT_EQ(tracker.GetTexture(DescOf({}), 0), resolved);
  EXPECT_NE(tracker.GetTexture(DescOf({.width = 16}), 0), resolved);
  // The second bind repeats the mismatch to show that it is logged once.
  EXPECT_NE(tracker.GetTexture(DescOf({.width = 16}), 0), resolved);
  EXPECT_EQ(log.Count("RESOLVESTALE 01000000 bind 16x32 fmt=6 but resolve target is 32x32"), 1u);
  FLAGS(qx4_d3d9_resolve_size_check) = false;
  EXPECT_EQ(tracker.GetTexture(DescOf({.width = 16}), 0), resolved);
}

TEST_F(TargetsTest, AResolveIsServedUntilItsMemoryIsAnotherTextures) {
  const Texture texture{.width = 40, .height = 36};
  // Advances a frame first, so that writes made since the last bind are taken into account.
  const auto is_served = [&](const Texture& bound) {
    tracker.AdvanceFrame();
    return tracker.GetTexture(DescOf(bound), 0) == tracker.FindResolvedTexture(bound.base);
  };
  const auto resolve = [&] { ResolveColor(DescOf(texture), {}, false); };
  resolve();
  EXPECT_TRUE(is_served(texture));
  // A texture of another format at this address gets its own decode. The resolve survives that and
  // is still served for k_8_8_8_8_A.
  EXPECT_FALSE(is_served({.format = k_DXT1, .width = 40, .height = 36}));
  EXPECT_TRUE(is_served({.format = k_8_8_8_8_A, .width = 40, .height = 36}));

  // What the guest has written before belongs to the texture that was there before.
  Write(texture.base, std::array{1});
  resolve();
  EXPECT_TRUE(is_served(texture));
  // With 64 x 64 texels of 4 bytes the texture ends at 0x4000. This write lies beyond it, while
  // the one at 0x1000 falls inside.
  Write(texture.base + 0x10000, std::array{1});
  EXPECT_TRUE(is_served(texture));
  Write(texture.base + 0x1000, std::array{1});
  EXPECT_FALSE(is_served(texture));
  // The count is taken before the write and handed to the resolve after it. The write in between
  // makes the result outdated from the start.
  const uint64_t writes_before = tracker.WatchResolve(DescOf(texture));
  Write(texture.base, std::array{1});
  tracker.ResolveColor(DescOf(texture), {}, writes_before, false);
  EXPECT_FALSE(is_served(texture));
  resolve();
  EXPECT_TRUE(is_served(texture));
  tracker.InvalidateRange(texture.base, 4);
  EXPECT_FALSE(is_served(texture));
}

// Its pages stay watched, also when scattered writes have used up what the host spares for others.
TEST_F(TargetsTest, AWriteToAResolveIsSeenAmongManyOthers) {
  const Texture texture{.width = 40, .height = 36, .base = kMemory + (16 << 20)};
  constexpr uint32_t kOthers = 8 << 20;
  AdvanceFrames(32);
  // 2048 x 1024 texels of 4 bytes are 8 MB, exactly the range that the loop below writes to.
  tracker.GetTexture(DescOf({.width = 2048, .height = 1024}), 0);
  ResolveColor(DescOf(texture), {}, false);
  // Touches every second page of 4 KB, 1024 in all, so that no two writes can be joined into one
  // range.
  for (uint32_t offset = 0; offset < kOthers; offset += 0x2000) {
    Write(kMemory + offset, std::array{1});
  }
  // A write near the resolve but outside it comes first; the one inside must be noticed all the
  // same.
  Write(texture.base + 0x10000, std::array{1});
  Write(texture.base, std::array{1});
  tracker.AdvanceFrame();
  EXPECT_NE(tracker.GetTexture(DescOf(texture), 0), tracker.FindResolvedTexture(texture.base));
}

TEST_F(TargetsTest, AWrittenBackResolveShowsInAnotherSizeToo) {
  const Texture texture{.width = 32, .height = 32}, part{.width = 32, .height = 16};
  // Binding the part now gets its black version cached, so the write-back has to replace it.
  EXPECT_THAT(Reds(part), testing::Each(0));
  Draw(0xFFFF0000, 0xFFFF0000);
  uint32_t reported = 0;  // to others with a copy of guest memory, as the console's GPU is
  const auto report = [](void* out, uint32_t start, uint32_t length, bool) {
    *static_cast<uint32_t*>(out) = start;
    return std::pair(start, length);
  };
  memory.AddPhysicalWriteCallback(report, &reported);
  ResolveColor(DescOf(texture), {}, true);
  EXPECT_EQ(reported, texture.base);
  // The part has another height and is not served the resolve itself. It turns red only through
  // guest memory.
  EXPECT_THAT(Reds(part), testing::Each(1));
  tracker.AdvanceFrame();
  // The tracker's own write-back must not count as a guest write, or the resolve would be dropped
  // one frame later.
  EXPECT_EQ(tracker.GetTexture(DescOf(texture), 0), tracker.FindResolvedTexture(texture.base));
}

TEST_F(TargetsTest, TheGuestReadsAWrittenBackResolve) {
  Draw(0x80102030, 0x01020304);
  Texture texture{.width = 40, .height = 36};
  for (const bool tiled : {false, true}) {
    for (const xenos::Endian endian : {xenos::Endian::kNone, xenos::Endian::k8in32}) {
      texture.tiled = tiled;
      texture.endian = endian;
      // A fresh place for each of the four cases, so that no pixel of an earlier one can satisfy
      // the checks.
      texture.base += 0x10000;
      ResolveColor(DescOf(texture), {}, true);
      const auto pixel = [&](uint32_t x, uint32_t y) {
        // The 40 texels are padded to a pitch of 64, which makes 256 bytes a row. The last
        // argument of the tiled form is the base-2 logarithm of the 4 bytes per texel.
        const uint32_t offset =
            tiled ? texture_layout::TiledOffset2D(x, y, 64, 2) : y * 256 + x * 4;
        return memory.TranslateVirtual<be_u32>(kView + texture.base + offset)->value();
      };
      const bool is_swapped = endian != xenos::Endian::kNone;
      // 0x80102030 is alpha 80, red 10, green 20, blue 30. The guest stores red first and alpha
      // last, 0x10203080, and the 8in32 swap reverses those four bytes.
      EXPECT_EQ(pixel(39, 35), is_swapped ? 0x80302010 : 0x10203080);
      EXPECT_EQ(pixel(34, 4), is_swapped ? 0x01040302 : 0x02030401u);
      // Column 40 is padding and must stay as it was.
      EXPECT_EQ(pixel(40, 35), 0u);
    }
  }

  TextureFetchDesc narrow = DescOf(texture);
  // A pitch below the width of 40 cannot hold the rows, and from 0x1FFFF000 the texture would run
  // past the end of memory. Neither is written back, so the log keeps the four of the loop.
  narrow.pitch = 32;
  ResolveColor(narrow, {}, true);
  texture.base = 0x1FFFF000;
  ResolveColor(DescOf(texture), {}, true);
  EXPECT_EQ(log.Count("WRITEBACK"), 4u);
}

TEST_F(TargetsTest, AroundAResolveTheGuestsTexelsStay) {
  const Texture texture{.width = 40, .height = 36, .tiled = false};
  constexpr uint32_t kPitch = 64;
  constexpr ResolveArea kCorner{{0, 0, 8, 4}};
  const auto fill = [&](uint8_t grey) { Write(texture.base, Bytes(kPitch * 36 * 4, grey)); };
  // Two pixels in the corner, then one to the right of it, one below, and the last.
  const auto shows = [&](std::array<float, 5> expected) {
    const std::vector<float> reds = Reds(texture);
    EXPECT_THAT((std::array{reds[0], reds[7], reds[8], reds[4 * 40], reds.back()}),
                testing::Pointwise(testing::FloatNear(1e-5), expected));
  };
  const auto resolve = [&](const ResolveArea& area, bool writeback) {
    Draw(0xFFFF0000, 0xFFFF0000);
    ResolveColor(DescOf(texture), area, writeback);
  };
  fill(0x33);
  shows({0.2f, 0.2f, 0.2f, 0.2f, 0.2f});
  resolve(kCorner, true);
  shows({1, 1, 0.2f, 0.2f, 0.2f});
  // Guest rows are 64 texels apart, so the texel below the corner is at 4 * kPitch here, not at 4
  // * 40.
  const auto* const texels = memory.TranslateVirtual<be_u32>(kView + texture.base);
  EXPECT_NE(texels[7], 0x33333333u);
  EXPECT_EQ(texels[8], 0x33333333u);
  EXPECT_EQ(texels[4 * kPitch], 0x33333333u);

  // So do the pixels of an earlier resolve, until the guest writes there.
  resolve({{0, 0, 40, 36}, {0, 4}}, false);
  // The resolve before this one was shifted down by four rows and turned rows 4 to 35 red. Texel 8
  // of row 0 was not reached and keeps 0.2.
  resolve(kCorner, false);
  shows({1, 1, 0.2f, 1, 1});
  // New guest data outdates the red of the earlier resolve, so the next corner must be laid over
  // 0.4 and not over that red.
  fill(0x66);
  resolve(kCorner, false);
  shows({1, 1, 0.4f, 0.4f, 0.4f});
}

TEST_F(TargetsTest, WritebacksAreRationed) {
  // Each address gets eight write-backs. Another address starts with a ration of its own, and the
  // debug flag lifts the limit.
  for (int i = 0; i < 10; ++i) EXPECT_EQ(tracker.WantResolveWriteback(DescOf({})), i < 8);
  EXPECT_TRUE(tracker.WantResolveWriteback(DescOf({.base = 0x1000})));
  FLAGS(qx4_d3d9_dbg_writeback_all) = true;
  EXPECT_TRUE(tracker.WantResolveWriteback(DescOf({})));
  // Asking twice shows that each reason is logged once: two messages for four refusals.
  for (int i = 0; i < 2; ++i) {
    EXPECT_FALSE(tracker.WantResolveWriteback(DescOf({.format = k_5_6_5})));
    EXPECT_FALSE(tracker.WantResolveWriteback(DescOf({.dimension = kCube})));
  }
  EXPECT_EQ(log.Count("resolve writeback skipping"), 2u);
  // This switch wins over dbg_writeback_all, which is still on.
  FLAGS(qx4_d3d9_resolve_writeback) = false;
  EXPECT_FALSE(tracker.WantResolveWriteback(DescOf({})));
}

TEST_F(TargetsTest, BothDumpsOfAWrittenBackResolveAreTheSame) {
  FLAGS(qx4_d3d9_dbg_framediff) = 2;
  Draw(0x80102030, 0x01020304);
  ResolveColor(DescOf({.width = 40, .height = 36}), {}, true);
  const std::string ours = zub::test::ReadText("texdump/ours_01000000_f0.bmp");
  ASSERT_EQ(ours.size(), 54u + 40 * 36 * 4);
  // A BMP has a header of 54 bytes and stores its rows from the bottom up, so row 3 of 36 is at 35
  // - 3. The four bytes are blue, green, red and alpha of 0x01020304.
  EXPECT_EQ(ours.substr(54 + ((35 - 3) * 40 + 33) * 4, 4), "\x04\x03\x02\x01");
  EXPECT_EQ(ours, zub::test::ReadText("texdump/ref_01000000_f0.bmp"));

  // Without a write-back our own dump is still made. The two resolves together bring the flag from
  // 2 to 0.
  ResolveColor(DescOf({.format = k_DXT1, .base = 0x1FFFF000}), {}, false);
  EXPECT_TRUE(std::filesystem::exists("texdump/ours_1FFFF000_f0.bmp"));
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_framediff), 0u);
}

}  // namespace
}  // namespace qx4::d3d9
