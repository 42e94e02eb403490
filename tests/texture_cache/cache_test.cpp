// What the texture cache does with fetch constants and guest memory, over a back end that only
// takes notes.
#include "zub/graphics/pipeline/texture/cache.h"

#include <gmock/gmock.h>

#include <cstring>
#include <functional>
#include <set>
#include <utility>

#include "captured_log.h"
#include "texture_fetch.h"
#include "zub/graphics/flags.h"
#include "zub/graphics/pipeline/texture/flags.h"
#include "zub/graphics/register_file.h"
#include "zub/memory/memory.h"

namespace {

using namespace zub;
using namespace zub::graphics;
using test::GuestTexture;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using xenos::DataDimension;
using enum xenos::TextureFormat;

// Feeds fetch constants to a texture cache and checks what it loads, binds, scales and gives up.
// The fixture's Set writes a constant and reports it, Request also has the cache bind it, and
// WriteByCpu plays the guest changing memory. The back end makes no host textures and moves no
// data; it notes loads and binding changes. TakeLoads and TakeChanges empty these notes, so an
// expectation covers only what happened since the last take.
constexpr uint32_t kMebibyte = 1 << 20;
// Bits of Load::parts: a load of both the base level and the mips has the value 3.
constexpr uint32_t kBase = 1;
constexpr uint32_t kMips = 2;

class NotingMemory final : public SharedMemory {
 public:
  explicit NotingMemory(memory::Memory& memory) : SharedMemory(memory) { InitializeCommon(); }

  int uploads = 0;

 private:
  bool UploadRanges(std::span<const PageRange> ranges) override {
    // Counts calls, not ranges: several ranges uploaded together are one.
    ++uploads;
    for (const PageRange pages : ranges) {
      const auto [start, length] = BytesOf(pages);
      // No bytes are copied, but the pages must become valid, or they would be due for upload
      // again with each request.
      MakeRangeValid(start, length, false);
    }
    return true;
  }
  void UploadBytes(ByteRange) override {}
};

class NotingCache final : public TextureCache {
 public:
  struct Load {
    uint32_t base;
    uint32_t parts;
    bool operator==(const Load&) const = default;
  };

  NotingCache(const RegisterFile& registers, SharedMemory& memory, ResolutionScale scale)
      : TextureCache(registers, memory, scale) {}
  // The textures have to go here. Their destructors erase from `living`, a member of this class
  // that is gone by the time the base's destructor runs.
  ~NotingCache() override { DestroyAllTextures(); }

  std::vector<Load> TakeLoads() { return std::exchange(loads_, {}); }
  std::vector<uint32_t> TakeChanges() { return std::exchange(changes_, {}); }

  // A multiset, because several textures can share a base, such as an unsigned copy and a signed
  // one.
  std::multiset<uint32_t> living;  // by their bases
  // Read when a texture is made, so a new value affects only textures made later.
  uint64_t host_size = kMebibyte;
  // Runs inside a load, after it was noted, and decides whether that load succeeds.
  std::function<bool()> during_load = [] { return true; };

 private:
  struct NotedTexture : Texture {
    NotedTexture(NotingCache& cache, const TextureKey& key)
        : Texture(cache, key, cache.host_size, true), living(cache.living) {
      place = living.insert(key.base_address());
    }
    ~NotedTexture() override { living.erase(place); }

    std::multiset<uint32_t>& living;
    // The texture's own entry. Erasing by value would also remove the entries of other textures
    // with the same base.
    std::multiset<uint32_t>::iterator place;
  };

  bool EnsureScaledResolveMemoryCommitted(uint32_t, uint32_t, uint32_t) override { return true; }
  // For this one format signed components need a texture of their own; the test of signed copies
  // depends on it.
  bool HasSeparateSignedFormat(const TextureKey& key) const override {
    return key.format == k_10_11_11;
  }
  bool SupportsScaledResolveLoad(const TextureKey&) const override { return true; }
  // Exchanges components 0 and 2, so a test can tell a host swizzle from the guest's.
  uint32_t HostSwizzleForFormat(const TextureKey&) const override {
    return MakeSwizzle(2, 1, 0, 0);
  }
  // The tests of size limits are built on these numbers and on the 32 below.
  uint32_t MaxHostWidthHeight(DataDimension dimension) const override {
    return dimension == DataDimension::k3D ? 1024 : 16384;
  }
  uint32_t MaxHostDepthOrArraySize(DataDimension) const override { return 32; }
  std::unique_ptr<Texture> CreateHostTexture(const TextureKey& key) override {
    return std::make_unique<NotedTexture>(*this, key);
  }
  bool UploadGuestTextureData(Texture& texture, Parts parts) override {
    loads_.push_back({texture.key().base_address(), parts.mask});
    return during_load();
  }
  void OnBindingsChanged(uint32_t mask) override { changes_.push_back(mask); }

  std::vector<Load> loads_;
  std::vector<uint32_t> changes_;
};
using Load = NotingCache::Load;

class TextureCacheTest : public testing::Test {
 protected:
  // Guest memory must be ready before the shared memory is made over it, and both before the
  // cache.
  TextureCacheTest() {
    EXPECT_TRUE(memory.Initialize());
    shared.emplace(memory);
    cache.emplace(registers, *shared, ResolutionScale{});
  }
  ~TextureCacheTest() override { cvar::ResetAllFlags(); }

  void Set(uint32_t slot, const xenos::TextureFetchConstant& fetch) {
    // A fetch constant takes six registers, so slot 3 starts 18 after the first. The copy goes
    // past any handling of register writes, hence the explicit notice to the cache.
    std::memcpy(registers.data() + reg::SHADER_CONSTANT_FETCH_00_0 + 6 * slot, &fetch,
                sizeof fetch);
    cache->OnFetchConstantsWritten(slot, slot);
  }
  // The answer refers to the cache's own binding, so a later request for the same slot shows
  // through it.
  const TextureCache::TextureBinding& Request(const GuestTexture& texture, uint32_t slot = 0) {
    Set(slot, texture.Fetch());
    cache->RequestTextures(1u << slot);
    return cache->binding(slot);
  }
  void WriteByCpu(uint32_t address) { shared->OnPhysicalMemoryInvalidated(address, 1, true); }

  // The order matters: members are destroyed from the last to the first, and the cache must go
  // before the memory and registers it refers to.
  memory::Memory memory;
  RegisterFile registers;
  std::optional<NotingMemory> shared;
  std::optional<NotingCache> cache;
};

TEST_F(TextureCacheTest, FetchConstantsThatGiveNoTextureSayWhy) {
  test::CapturedLog log;
  const auto with_type = [](xenos::FetchConstantType type) {
    xenos::TextureFetchConstant fetch = GuestTexture{}.Fetch();
    fetch.type = type;
    return fetch;
  };
  const auto line = [](uint32_t width, bool tiled, bool packed) {
    return GuestTexture{k_8, width, 1, 1, DataDimension::k1D, tiled, packed}.Fetch();
  };
  // Each constant comes with the messages expected for it, in order. One without any address is
  // rejected silently, and one with several faults names them all. For a line, 8192 is the
  // greatest width accepted.
  const std::pair<xenos::TextureFetchConstant, std::vector<const char*>> cases[] = {
      {with_type(xenos::FetchConstantType::kVertex),
       {"constant (80400003 01000006 0003E01F 00000D10 00000000 02000200) is completely invalid!"}},
      {with_type(xenos::FetchConstantType::kInvalidTexture), {"has \"invalid\" type!"}},
      {GuestTexture{.base = 0, .mips = 0}.Fetch(), {}},
      {line(8193, true, true), {"too wide (8193)", "tiling enabled", "packed mips enabled"}},
      {line(8192, false, true), {"packed mips enabled"}},
  };
  for (const auto& [fetch, messages] : cases) {
    EXPECT_FALSE(TextureCache::BindingInfoFromFetchConstant(fetch).key.is_valid);
    const std::vector<std::string> logged = log.Take();
    // Stops the test on a mismatch, because the loop below indexes both lists.
    ASSERT_EQ(logged.size(), messages.size());
    for (size_t i = 0; i < logged.size(); ++i) EXPECT_THAT(logged[i], HasSubstr(messages[i]));
  }
  EXPECT_TRUE(TextureCache::BindingInfoFromFetchConstant(line(8192, false, false)).key.is_valid);
  FLAGS(gpu_allow_invalid_fetch_constants) = true;
  // With the flag set, the constant of "invalid" type from the second case is accepted.
  EXPECT_TRUE(TextureCache::BindingInfoFromFetchConstant(cases[1].first).key.is_valid);
}

TEST_F(TextureCacheTest, OnlyWhatWasWrittenIsLookedAtAgain) {
  const GuestTexture other{.base = 0x03000000};
  Set(3, GuestTexture{.levels = 3}.Fetch());
  Set(31, other.Fetch());
  Set(7, GuestTexture{.format = k_8_8_8_8_GAMMA_EDRAM, .levels = 3}.Fetch());
  constexpr uint32_t kUsed = 1 << 3 | 1 << 7 | 1u << 31;
  cache->RequestTextures(kUsed);
  // The two formats differ only in name to the cache here: both slots share one texture, so three
  // slots cause two loads.
  EXPECT_EQ(cache->binding(3).texture, cache->binding(7).texture);
  EXPECT_THAT(cache->TakeLoads(),
              ElementsAre(Load{0x01000000, kBase | kMips}, Load{other.base, kBase}));
  EXPECT_THAT(cache->TakeChanges(), ElementsAre(kUsed));
  EXPECT_EQ(shared->uploads, 1);

  // The range includes both ends. Slots 7 and 31 must be looked at again, while slot 3 stays in
  // sync. As the constants are the same as before, the next request reports no change.
  cache->OnFetchConstantsWritten(4, 31);
  EXPECT_EQ(cache->bindings_in_sync(), 1u << 3);
  cache->RequestTextures(kUsed);
  EXPECT_THAT(cache->TakeChanges(), IsEmpty());

  // Another swizzle is another view of the same texture.
  EXPECT_EQ(Request({.base = other.base, .swizzle = MakeSwizzle(0, 6, 7, 2)}, 31).host_swizzle,
            MakeSwizzle(2, 4, 5, 0));
  EXPECT_FALSE(Request({.base = 0, .mips = 0}, 3).texture);
  // One mask for each of the two requests. Losing a texture counts as a change, too.
  EXPECT_THAT(cache->TakeChanges(), ElementsAre(1u << 31, 1u << 3));
  EXPECT_THAT(cache->TakeLoads(), IsEmpty());
}

TEST_F(TextureCacheTest, WhatTheGuestWritesIsLoadedAgain) {
  const GuestTexture texture{.levels = 3};
  Request(texture);
  // Drops older notes, makes the change and requests slot 0 again, so the result holds just the
  // loads which that change caused.
  const auto loads_after = [&](const std::function<void()>& change) {
    cache->TakeLoads();
    change();
    cache->RequestTextures(1);
    return cache->TakeLoads();
  };
  // One mebibyte past the base is outside the texture, so nothing is loaded.
  EXPECT_THAT(loads_after([&] { WriteByCpu(texture.base + 0x100000); }), IsEmpty());
  EXPECT_THAT(loads_after([&] { WriteByCpu(texture.mips); }),
              ElementsAre(Load{texture.base, kMips}));
  // The address is given in the 0xA0000000 view and still matches the texture's physical base.
  EXPECT_THAT(loads_after([&] { cache->MarkRangeAsResolved(0xA0000000 + texture.base, 4); }),
              ElementsAre(Load{texture.base, kBase}));

  // Also while it is being loaded.
  cache->during_load = [&] { return WriteByCpu(texture.base), true; };
  // The result is ignored: what counts is that the write during this load leaves the base level
  // out of date, which the next request shows.
  loads_after([&] { WriteByCpu(texture.base); });
  EXPECT_THAT(loads_after([&] { cache->during_load = [] { return false; }; }),
              ElementsAre(Load{texture.base, kBase}));

  // That load has failed: it is tried again with the next frame, not with every draw.
  EXPECT_THAT(loads_after([&] { cache->during_load = [] { return true; }; }), IsEmpty());
  EXPECT_THAT(loads_after([&] { cache->OnFrameBegin(); }), ElementsAre(Load{texture.base, kBase}));
  EXPECT_THAT(loads_after([&] { cache->OnFrameBegin(); }), IsEmpty());
}

TEST_F(TextureCacheTest, ATextureOutsideMemoryCostsTheOthersNothing) {
  // Only 0x1000 bytes lie between this base and the end of the 512 MiB of memory, far too few for
  // the texture.
  Set(0, GuestTexture{.width = 1024, .height = 1024, .base = 0x1FFFF000}.Fetch());
  Set(1, GuestTexture{}.Fetch());
  cache->RequestTextures(3);
  EXPECT_THAT(cache->TakeLoads(), ElementsAre(Load{0x01000000, kBase}));
}

TEST_F(TextureCacheTest, SignedCopiesAreMadeOnlyForSignedComponents) {
  // Each component has two bits of signs. 0x55 makes all four signed, 0x01 only the first, and
  // 0xFF none. The second step loads just the unsigned copy, because the signed one is left from
  // the first; the third finds everything loaded.
  const struct {
    uint8_t signs;
    bool has_unsigned;
    bool has_signed;
    size_t loads;
  } steps[] = {{0x55, false, true, 1}, {0x01, true, true, 1}, {0xFF, true, false, 0}};
  for (const auto& step : steps) {
    const auto& binding = Request({.format = k_10_11_11, .signs = step.signs});
    EXPECT_EQ(binding.texture != nullptr, step.has_unsigned);
    EXPECT_EQ(binding.texture_signed && binding.texture_signed->key().signed_separate,
              step.has_signed);
    EXPECT_EQ(cache->TakeLoads().size(), step.loads);
    EXPECT_THAT(cache->TakeChanges(), ElementsAre(1));
  }
  // The default format has no separate signed one, so its signed component needs no second
  // texture.
  EXPECT_FALSE(Request({.signs = 0x01}).texture_signed);
}

TEST_F(TextureCacheTest, TexturesThatAreTooLargeGiveUpTheirScaleAndThenTheirFirstLevel) {
  cache.emplace(registers, *shared, ResolutionScale{3, 3});
  // Scaling needs pages that were resolved to, so without this none of the textures below would be
  // scaled.
  cache->MarkRangeAsResolved(0x01000000, 4096);
  // At a scale of 3, a width of 5461 becomes 16383 and fits into 16384, but 5462 becomes 16386.
  EXPECT_TRUE(Request({k_8, 5461, 32}).is_resolution_scaled());
  EXPECT_FALSE(Request({k_8, 5462, 32}).is_resolution_scaled());
  EXPECT_FALSE(Request({.tiled = false}).is_resolution_scaled());

  // A width of 1100 exceeds the 1024 allowed for volumes. With one level there is nothing to fall
  // back on; with five, level 1 takes the place of the base: 550 by 1 by 2, read from the address
  // of the mips.
  GuestTexture volume{k_8, 1100, 1, 4, DataDimension::k3D, false};
  EXPECT_FALSE(Request(volume).texture);
  volume.levels = 5;
  const TextureKey key = Request(volume).texture->key();
  EXPECT_EQ(std::tuple(key.width(), key.height(), key.depth(), key.base_address()),
            std::tuple(550u, 1u, 2u, volume.mips));
  EXPECT_EQ(key.pitch_div_32, 1024u / 32);
  // The sum is 0 only if both are: the replacement has a single level.
  EXPECT_EQ(key.mip_max_level + key.mip_page, 0);
  // A depth of 33 is over the limit of 32, and here a second level does not help.
  EXPECT_FALSE(Request({.depth = 33, .levels = 2}).texture);
}

TEST_F(TextureCacheTest, PagesAreScaledFromAResolveToTheNextWriteOfTheCpu) {
  cache.emplace(registers, *shared, ResolutionScale{2, 1});
  constexpr uint32_t kGroup = 8 * kMebibyte;
  for (const bool pre_masks : {true, false}) {
    FLAGS(pre_mask_resolve_l2_block) = pre_masks;
    // Covers two groups, of which the CPU then writes to one page in the first.
    cache->MarkRangeAsResolved(kGroup, 2 * kGroup);
    shared->RangeWrittenByGpu(kGroup, kGroup);
    WriteByCpu(kGroup + 0x45000);
    EXPECT_FALSE(cache->IsRangeScaledResolved(kGroup + 0x45000, 0x1000));
    // One byte more reaches the next page, which is still scaled: a single scaled page is enough
    // for a range.
    EXPECT_TRUE(cache->IsRangeScaledResolved(kGroup + 0x45000, 0x1001));
    EXPECT_TRUE(cache->IsRangeScaledResolved(kGroup + 0x44FFF, 1));
    // The written page, 0x45, lies among the 32 pages from 0x40 to 0x5F. Without the flag the
    // write also clears the pages of its group outside those 32; with it they stay scaled.
    EXPECT_EQ(cache->IsRangeScaledResolved(kGroup, 0x40000), pre_masks);
    EXPECT_EQ(cache->IsRangeScaledResolved(kGroup + 0x60000, kGroup - 0x60000), pre_masks);
    EXPECT_TRUE(cache->IsRangeScaledResolved(2 * kGroup, 1));
  }
  // Starts at the last byte of memory with a length that would wrap. The range ends with memory,
  // so the last page is marked and nothing beyond it.
  cache->MarkRangeAsResolved(0x1FFFFFFF, 0xFFFFFFFF);
  EXPECT_TRUE(cache->IsRangeScaledResolved(0x1FFFF000, 0xFFFFFFFF));
  EXPECT_FALSE(cache->IsRangeScaledResolved(0x20000000, 1));
}

TEST_F(TextureCacheTest, TheLongestUnusedGoWhenMemoryIsShort) {
  cache.emplace(registers, *shared, ResolutionScale{2, 2});
  // 456 MiB, the soft limit at this scale of 2 by 2.
  constexpr uint64_t kSoftLimit = (384 + 3 * 24) * uint64_t{kMebibyte};
  // The size matters only when the base is new; a known one is just marked as used in this
  // submission.
  const auto use = [&](uint64_t submission, uint32_t base, uint64_t size) {
    cache->OnSubmissionBegin(submission);
    cache->host_size = size;
    Request({.base = base}).texture->MarkAsUsed();
  };
  use(1, 0x1000, kSoftLimit / 2);
  use(2, 0x2000, kSoftLimit / 2);
  // Makes 0x2000 the one unused for longest. Both textures together reach the limit but don't
  // exceed it, so both stay.
  use(3, 0x1000, 0);
  FLAGS(texture_cache_memory_limit_soft_lifetime) = 0;
  cache->OnSubmissionCompleted(3);
  EXPECT_EQ(cache->living.size(), 2u);

  // Above the soft limit only those go whose time is over.
  use(4, 0x3000, 1);
  FLAGS(texture_cache_memory_limit_soft_lifetime) = 3600;
  cache->OnSubmissionCompleted(4);
  EXPECT_EQ(cache->living.size(), 3u);
  FLAGS(texture_cache_memory_limit_soft_lifetime) = 0;
  cache->OnSubmissionCompleted(4);
  // 0x2000 was used last in submission 2 and goes first; that brings the total below the limit, so
  // 0x1000 stays.
  EXPECT_THAT(cache->living, ElementsAre(0x1000, 0x3000));
  // Slot 0 held 0x3000, which lives on: giving up one texture clears bindings of others, too, and
  // they must be requested again.
  EXPECT_FALSE(cache->binding(0).texture);

  // Above the hard one all that the GPU is done with.
  FLAGS(texture_cache_memory_limit_soft_lifetime) = 3600;
  use(5, 0x4000, 2 * kSoftLimit);
  // Submission 5 is not complete, so 0x4000 stays despite its size, while the other two go before
  // their time is over.
  cache->OnSubmissionCompleted(4);
  EXPECT_THAT(cache->living, ElementsAre(0x4000));
  WriteByCpu(0x1000);  // nobody watches it any more
}

TEST_F(TextureCacheTest, AnAxisFollowsTheCommonScaleUnlessItHasItsOwn) {
  // An own scale of 1 counts as unset, so {3, 1, 2} gives 3 by 2. A common scale of 8 is cut to 7,
  // and the false beside it tells that a value was altered.
  const struct {
    int32_t both, x, y;
    std::tuple<uint32_t, uint32_t, bool> expected;
  } cases[] = {{1, 1, 1, {1, 1, true}},
               {3, 1, 1, {3, 3, true}},
               {3, 1, 2, {3, 2, true}},
               {1, 2, 1, {2, 1, true}},
               {8, 2, 1, {2, 7, false}}};
  for (const auto& [both, own_x, own_y, expected] : cases) {
    FLAGS(resolution_scale) = both;
    FLAGS(draw_resolution_scale_x) = own_x;
    FLAGS(draw_resolution_scale_y) = own_y;
    ResolutionScale scale;
    const bool is_unchanged = TextureCache::ReadDrawResolutionScaleFlags(scale);
    EXPECT_EQ(std::tuple(scale.x, scale.y, is_unchanged), expected);
  }
}

}  // namespace
