// When textures are decoded again, and when they are not.
#include <fstream>

#include "tracker_test.h"

namespace qx4::d3d9 {
namespace {

constexpr Color kRed = {1, 0, 0, 1};
constexpr Color kGreen = {0, 1, 0, 1};
constexpr Color kWhite = {1, 1, 1, 1};
// The lowest byte is red: 0xFF0000FF is sampled as (1, 0, 0, 1).
constexpr uint32_t kRedTexel = 0xFF0000FF;
constexpr uint32_t kGreenTexel = 0xFF00FF00;

class TextureCacheTest : public TrackerTest {
 protected:
  // Fills 0x8000 words, 128 KiB, while the 64 x 64 texture below takes 64 * 64 * 4 = 16 KiB. So it
  // reaches far beyond that texture, and addresses meant to be independent have to lie further
  // apart.
  void Paint(uint32_t address, uint32_t texel) { Write(address, std::vector(0x8000, texel)); }
  IDirect3DBaseTexture9* Bind(const Texture& guest, uint32_t sampler = 0) {
    return tracker.GetTexture(DescOf(guest), sampler);
  }
  // The frame advances before each bind, so the last bind falls into the frame that is still
  // current on return, and writes made before the call are seen by the first bind.
  void BindInFrames(const Texture& guest, uint32_t frames) {
    while (frames--) {
      tracker.AdvanceFrame();
      Bind(guest);
    }
  }
  // The count runs on over the whole test, so each expectation includes the uploads of the earlier
  // steps.
  uint64_t Uploads() { return Statistic("cache frame", "uploads="); }

  Texture texture{.width = 64, .height = 64};
};

TEST_F(TextureCacheTest, AWriteShowsFromTheNextFrameOn) {
  uint32_t base = kMemory;
  for (const bool mirror : {true, false}) {
    FLAGS(qx4_d3d9_texture_mirror) = mirror;
    for (const auto dimension : {k2D, k3D, kCube}) {
      SCOPED_TRACE(fmt::format("mirror {}, dimension {}", mirror, dimension));
      texture.dimension = dimension;
      // Each of the six cases moves on by 1 MiB, so none meets a texture or a write of the case
      // before.
      texture.base = base += 0x100000;
      for (const auto& [texel, color] : {std::pair{kRedTexel, kRed}, {kGreenTexel, kGreen}}) {
        Paint(texture.base, texel);
        tracker.AdvanceFrame();
        EXPECT_EQ(FirstTexel(texture), color);
      }
      // Without a new frame the write must stay invisible: the texture was already used in this
      // frame and remains green.
      Paint(texture.base, kRedTexel);
      EXPECT_EQ(FirstTexel(texture), kGreen);
    }
  }
}

TEST_F(TextureCacheTest, OnlyWritesToItsPagesDecodeItAgain) {
  texture.base = kView + kMemory + 0x1000;  // the GPU ignores the view
  Paint(kMemory, kRedTexel);
  BindInFrames(texture, 3);
  // The texture covers the physical bytes from 0x1000 to 0x4FFF behind kMemory. These two words
  // lie directly before and directly behind it, in neighbouring pages, and must not cause an
  // upload.
  Write(kMemory + 0xFFC, std::array{kGreenTexel});
  Write(kMemory + 0x5000, std::array{kGreenTexel});
  BindInFrames(texture, 1);
  EXPECT_EQ(Uploads(), 1u);
  // This is the last word of the texture. Of the two frames that follow, the first decodes it
  // again and the second finds it unchanged.
  Write(kMemory + 0x4FFC, std::array{kGreenTexel});
  BindInFrames(texture, 2);
  EXPECT_EQ(Uploads(), 2u);
  // The sampler is part of what tells textures apart: the same guest texture on another sampler
  // has a host texture of its own.
  EXPECT_NE(Bind(texture, 1), Bind(texture, 0));
}

TEST_F(TextureCacheTest, WritesThatNoWatchSeesHaveToBeTold) {
  Paint(kMemory, kRedTexel);
  EXPECT_EQ(FirstTexel(texture), kRed);
  // A store through this pointer reaches the same memory as Write does, but by another mapping,
  // where no watch notices it.
  auto* const unwatched = reinterpret_cast<uint32_t*>(memory.HostAddressOfPhysical(kMemory));
  *unwatched = kGreenTexel;
  tracker.AdvanceFrame();
  EXPECT_EQ(FirstTexel(texture), kRed);
  // Four bytes are enough to have the whole texture decoded again, and unlike a watched write this
  // takes effect within the current frame.
  tracker.InvalidateRange(kMemory, 4);
  EXPECT_EQ(FirstTexel(texture), kGreen);

  // The order to decode all waits for a frame with a write.
  *unwatched = kRedTexel;
  FLAGS(qx4_d3d9_dbg_redecode_all) = true;
  tracker.AdvanceFrame();
  EXPECT_EQ(FirstTexel(texture), kGreen);
  // The write is 1 MiB away from the texture, so only the flag can be the reason that the red
  // texel appears. The flag then clears itself, as the last check shows.
  Write(kMemory + 0x100000, std::array{1});
  tracker.AdvanceFrame();
  EXPECT_EQ(FirstTexel(texture), kRed);
  EXPECT_FALSE(FLAGS(qx4_d3d9_dbg_redecode_all));
}

TEST_F(TextureCacheTest, FreezesAfter32CleanFramesWhenAskedTo) {
  FLAGS(qx4_d3d9_writes_always_invalidate) = false;
  Paint(kMemory, kRedTexel);
  BindInFrames(texture, 32);
  Paint(kMemory, kGreenTexel);
  // The first write after the 32 frames still shows. The second does not, and the texture stays
  // green although its memory is red.
  tracker.AdvanceFrame();
  EXPECT_EQ(FirstTexel(texture), kGreen);
  Paint(kMemory, kRedTexel);
  tracker.AdvanceFrame();
  EXPECT_EQ(FirstTexel(texture), kGreen);

  FLAGS(qx4_d3d9_writes_always_invalidate) = true;
  // With the flag on again, a write outside of the texture is enough for the next frame to count
  // one unfreezing.
  Paint(kMemory + 0x100000, 1);
  tracker.AdvanceFrame();
  EXPECT_EQ(Statistic("commit freeze", "unfrozen_writes="), 1u);
}

TEST_F(TextureCacheTest, SourcesThatHaveNotArrivedAreRetriedWithPauses) {
  // Nothing has been written for either texture. The plain one is accepted as it is after one
  // upload; this one, which takes all its channels from the fourth component, is tried again.
  Texture grey{.format = k_DXT4_5, .swizzle = MakeSwizzle(3, 3, 3, 3)};
  BindInFrames(texture, 7);
  EXPECT_EQ(Uploads(), 1u);
  BindInFrames(grey, 7);  // in the frames 1, 3 and 7
  EXPECT_EQ(Uploads(), 4u);
  FLAGS(qx4_d3d9_retry_partial) = true;
  // A new address makes it a new texture, whose tries start over. Six frames hold those of the
  // frames 1 and 3, which makes 4 + 2 uploads; the next would come in frame 7.
  texture.base += 0x100000;
  BindInFrames(texture, 6);
  EXPECT_EQ(Uploads(), 6u);
}

TEST_F(TextureCacheTest, FollowsTheGuestsMips) {
  texture.levels = 3;
  Paint(texture.base, kRedTexel);
  Paint(texture.mips, kGreenTexel);
  // It binds on every call, so each check below also gives the tracker the chance to decode again.
  const auto level_1 = [&] { return Sample(Bind(texture), texture, {1}).front(); };
  EXPECT_EQ(level_1(), kRed);  // the driver's

  FLAGS(qx4_d3d9_guest_mips) = true;
  // Has the texture decoded again under the new flag, without waiting for a frame.
  tracker.InvalidateRange(texture.base, 1);
  EXPECT_EQ(level_1(), kGreen);
  Paint(texture.mips, UINT32_MAX);
  tracker.AdvanceFrame();
  EXPECT_EQ(level_1(), kWhite);
  // Only the address of the mips changes, with neither a write nor a new frame. Level 1 is then
  // read from the red base, and the move is counted once.
  texture.mips = texture.base;
  EXPECT_EQ(level_1(), kRed);
  EXPECT_EQ(Statistic("mipgen", "mip_relocs="), 1u);
}

TEST_F(TextureCacheTest, RefusesWhatItCannotDecode) {
  // An unsupported format yields the white texture and not null. The message is throttled: 101
  // binds leave two of them.
  for (int i = 0; i < 101; ++i) ASSERT_EQ(Bind({.format = k_6_5_5}), tracker.white_texture());
  EXPECT_EQ(log.Count("unsupported Xenos texture format 5"), 2u);
  EXPECT_EQ(Sample(tracker.white_texture(), {.width = 1, .height = 1}, {}).front(), kWhite);

  FLAGS(qx4_d3d9_guest_mips) = true;
  // These yield null. The first three are refused for what they describe, the last five because
  // their data would pass the end of guest memory at 0x20000000. The last one takes 2048 * 2048 *
  // 1024 * 4 = 2^34 bytes, which is 0 in 32 bits, so its size has to be computed in 64.
  const Texture refused[] = {
      {.base = 0},
      {.height = 16, .dimension = kCube},
      {.format = k_DXN, .dimension = k3D},
      {.width = 64, .base = 0x1FFFF000},
      {.width = 256, .levels = 2, .mips = 0x1FFFE000},
      {.format = k_16_16_16_16_FLOAT, .width = 8192, .height = 8192},
      {.width = 8192, .height = 8192, .dimension = kCube, .base = kMemory + 0x1000},
      {.width = 2048, .height = 2048, .depth = 1024, .dimension = k3D, .base = kMemory + 0x2000},
  };
  for (const Texture& guest : refused) EXPECT_FALSE(Bind(guest)) << &guest - refused;
  EXPECT_EQ(log.Count("outside guest memory"), 5u);
  // The same address as in the fourth refused case, but a texture of the default size fits into
  // the last 4 KiB.
  EXPECT_TRUE(Bind({.base = 0x1FFFF000}));
  // Start plus length exceeds 32 bits here; the call only has to return.
  tracker.InvalidateRange(0x1FFFF000, UINT32_MAX);
}

TEST_F(TextureCacheTest, ASurfaceKeepsItsLargestTexture) {
  const Texture small{.base = kMemory + 0x100000};
  const auto prefer = [&](uint64_t draw_key, const Texture& guest) {
    return tracker.PreferLargestTexture(draw_key, 0, DescOf(guest), Bind(guest));
  };
  // The order matters: key 7 has to meet the small texture, then the large one, before the small
  // one is answered with the large one. The keys 8 and 0 have met nothing larger.
  EXPECT_EQ(prefer(7, small), Bind(small));
  EXPECT_EQ(prefer(7, texture), Bind(texture));
  EXPECT_EQ(prefer(7, small), Bind(texture));
  EXPECT_EQ(prefer(8, small), Bind(small));
  EXPECT_EQ(prefer(0, small), Bind(small));
  FLAGS(qx4_d3d9_dbg_lod) = 1;
  EXPECT_EQ(prefer(7, small), tracker.white_texture());

  // A resolve to the address of the small texture wins over the larger one remembered for key 7,
  // even with the debug flag still set.
  ResolveColor(DescOf(small), {}, false);
  EXPECT_EQ(prefer(7, small), tracker.FindResolvedTexture(small.base));
}

TEST_F(TextureCacheTest, ASurfaceKeepsItsImageWhenThatLosesItsPlace) {
  const Texture small{.base = kMemory + 0x100000};
  const auto shown = [&](const Texture& guest) {
    // The size is always that of `texture`, because the large image is what comes back even when
    // `small` is offered.
    return Sample(tracker.PreferLargestTexture(7, 0, DescOf(guest), Bind(guest)), texture, {})[0];
  };
  Paint(texture.base, kRedTexel);
  EXPECT_EQ(shown(texture), kRed);
  Paint(texture.base, kGreenTexel);
  tracker.AdvanceFrame();
  // This decodes the new picture without telling the surface about it. So the surface goes on
  // showing its red image until the large texture is offered to it again.
  EXPECT_EQ(FirstTexel(texture), kGreen);
  EXPECT_EQ(shown(small), kRed);
  EXPECT_EQ(shown(texture), kGreen);
  EXPECT_EQ(shown(small), kGreen);
}

// It is drawn from a ring of indices, and so with another key each time.
TEST_F(TextureCacheTest, AFilmLeavesNoPicturesBehind) {
  texture = {.width = 512, .height = 512};
  const uint32_t available = device->GetAvailableTextureMem();
  // Each picture takes 1 MiB, so keeping all of them would cost 200 MiB, four times what is
  // allowed below. The number serves as texel and as draw key, so both are new each time.
  for (uint32_t picture = 1; picture <= 200; ++picture) {
    Paint(texture.base, picture);
    tracker.AdvanceFrame();
    tracker.PreferLargestTexture(picture, 0, DescOf(texture), Bind(texture));
  }
  EXPECT_LT(available - device->GetAvailableTextureMem(), 50u << 20);
}

TEST_F(TextureCacheTest, SurfacesMayWantMoreOrFewerMipsOfATexture) {
  texture.levels = 2;
  Texture with_more = texture;
  with_more.levels = 4;
  // Asking in turn for 2 and for 4 levels must settle on one texture, not decode it anew at each
  // change.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(Bind(texture), Bind(with_more));
  EXPECT_EQ(Uploads(), 1u);
}

TEST_F(TextureCacheTest, WhatWasNotUsedFor600FramesGoes) {
  const IndexBufferDesc indices{kMemory, 12};
  AdvanceFrames(299);
  Bind(texture, 0);
  tracker.GetIndexBuffer(indices, {0, 6});
  AdvanceFrames(1);
  Bind(texture, 1);
  // Counted from the start of the test, this is frame 899. The texture bound in frame 299 has been
  // idle for 600 frames and is still there. In frame 900 it goes, along with the index buffer,
  // while the one bound in frame 300 has just reached 600 and stays.
  AdvanceFrames(599);
  EXPECT_EQ(Statistic("cache frame", "textures="), 2u);
  AdvanceFrames(1);
  EXPECT_EQ(Statistic("cache frame", "textures="), 1u);
  EXPECT_EQ(Statistic("cache frame", "ib="), 0u);
}

TEST_F(TextureCacheTest, ScatteredWritesLeaveTheHostItsMappings) {
  constexpr uint32_t kTextureSize = 8 << 20;
  // Each line of /proc/self/maps is one mapping of this process.
  const auto count_mappings = [] {
    std::ifstream maps("/proc/self/maps");
    return std::count(std::istreambuf_iterator<char>(maps), {}, '\n');
  };
  AdvanceFrames(32);
  const auto before = count_mappings();
  for (const bool textures_are_there : {false, true}) {
    // In the second round four textures of 2048 * 1024 * 4 bytes, 8 MiB each, cover all of the
    // allocated 32 MiB.
    for (uint32_t offset = 0; textures_are_there && offset < 32 << 20; offset += kTextureSize) {
      Bind({.width = 2048, .height = 1024, .base = kMemory + offset});
    }
    // Touches every second 4 KiB page, 4096 in all. If each of them got a protection unlike its
    // neighbours', the mappings would grow by thousands.
    for (uint32_t offset = 0; offset < 32 << 20; offset += 0x2000) {
      Write(kMemory + offset, std::array{kRedTexel});
    }
    EXPECT_LT(count_mappings(), before + 4000);
    tracker.AdvanceFrame();
  }
  EXPECT_EQ(FirstTexel(texture), kRed);
  Paint(kMemory, kGreenTexel);
  tracker.AdvanceFrame();
  EXPECT_EQ(FirstTexel(texture), kGreen);
}

TEST_F(TextureCacheTest, TheMirrorFillsWithWhatTheGuestHasCommitted) {
  using namespace zub::memory;
  BaseHeap& heap = *memory.HeapForAddress(kView);
  constexpr uint32_t kLate = 0x08000000;
  // A failed assertion leaves only this lambda; the test itself goes on.
  const auto allocate = [&](uint32_t address, uint32_t type) {
    ASSERT_TRUE(heap.AllocFixed(kView + address, 3 << 20, 0x10000, type, kMemoryProtectReadWrite));
  };
  AdvanceFrames(3);
  const uint64_t mirrored_before = Statistic("MEM", "mirror_valid=");
  const uint64_t working_before = Statistic("MEM", "working=");
  EXPECT_GE(mirrored_before, 32u);
  allocate(0x04F00000, kMemoryAllocationReserveCommit);  // across the parts of two frames
  allocate(kLate, kMemoryAllocationReserve);
  AdvanceFrames(40);
  // The statistic is in MiB: only the 3 MiB that are committed are added, not the 3 that are
  // merely reserved.
  EXPECT_EQ(Statistic("MEM", "mirror_valid="), mirrored_before + 3);
  EXPECT_LT(Statistic("MEM", "working="), working_before + 128);

  // What it has passed over is copied and watched when a texture is there.
  allocate(kLate, kMemoryAllocationCommit);
  texture.base = kLate;
  Paint(kLate, kRedTexel);
  EXPECT_EQ(FirstTexel(texture), kRed);
  BindInFrames(texture, 1);
  Paint(kLate, kGreenTexel);
  tracker.AdvanceFrame();
  EXPECT_EQ(FirstTexel(texture), kGreen);
}

}  // namespace
}  // namespace qx4::d3d9
