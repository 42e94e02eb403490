/*
 * Drives the texture debugging aids by setting flags, then binding, writing and resolving small
 * textures, and checks the log lines, dump files and counters that follow. The fixture binds at
 * sampler 0, counts texts in the log and lists the dump directory. Order matters within a test,
 * since a message depends on the current frame and on what the tracker has already cached. The
 * classifier test stands apart and passes byte buffers straight in.
 */
#include <filesystem>

#include "d3d9/resources/diagnostics/source_bytes.h"
#include "tracker_test.h"

namespace qx4::d3d9 {
namespace {

using testing::HasSubstr;

class DiagnosticsTest : public TrackerTest {
 protected:
  IDirect3DBaseTexture9* Bind(const Texture& guest) { return tracker.GetTexture(DescOf(guest), 0); }
  // Wants exactly one occurrence per text, so a message repeated by later binds fails just like a
  // missing one.
  void ExpectOnce(std::initializer_list<std::string_view> texts) {
    for (const std::string_view text : texts) EXPECT_EQ(log.Count(text), 1u) << text;
  }
  // directory_iterator gives the files in no fixed order, so callers compare without order.
  static std::vector<std::string> Dumps() {
    std::vector<std::string> names;
    for (const auto& file : std::filesystem::directory_iterator("texdump")) {
      names.push_back(file.path().filename());
    }
    return names;
  }
};

TEST(SourceBytesTest, TellsPlaceholdersFromGarbage) {
  Bytes bytes = Noise(0x10000, 1);
  EXPECT_TRUE(ClassifySource(bytes).is_high_entropy());
  EXPECT_FALSE(ClassifySource(std::span(bytes).first(4095)).is_high_entropy());
  // Copying from 256 bytes back turns the noise into its first 256 bytes repeated, hence the
  // period.
  for (size_t i = 256; i < bytes.size(); ++i) bytes[i] = bytes[i - 256];
  EXPECT_EQ(ClassifySource(bytes).period, 256u);
  // Zeroes bytes 4095 to 12286. Page 1 (4096 to 8191) becomes empty, while page 2 keeps its last
  // byte, 12287, so the count is 1. Cut at 8193 bytes, page 2 is a single zero byte and counts as
  // well, giving 2.
  std::fill_n(&bytes[4095], 8192, 0);
  EXPECT_EQ(CountEmptyPages(bytes), 1u);
  EXPECT_EQ(CountEmptyPages(std::span(bytes).first(8193)), 2u);
}

TEST_F(DiagnosticsTest, FollowsTheTrackedAddress) {
  const Texture texture{.width = 64, .tiled = false};
  FLAGS(qx4_d3d9_dbg_track_addr) = texture.base;
  FLAGS(qx4_d3d9_dbg_partial_src) = 1;
  FLAGS(qx4_d3d9_dbg_classify) = 1;
  // The window is 64 x 32 texels of 4 bytes, 8192 in all, and this lands behind it at 12288. The
  // source stays empty, and the sweep has something to find.
  Write(texture.base + 0x3000, Bytes(64, 1));
  EXPECT_EQ(Bind(texture), tracker.white_texture());
  Bind(texture);
  Bind(texture);
  ExpectOnce({"TRACK 01000000 BIND frame=0", "bytes=8192 nonzero=0/8192 emptypages=2/2",
              "SWEEP nearest populated page at offset 12288 (01003000)",
              "CACHED frame=0 dirty=false", "mip_source=2 (driver auto)",
              "PARTIALSRC 01000000 fmt=6 64x32 EMPTY 2/2",
              "REPEATING (placeholder-like) (period=64 distinct=1/256)"});

  // Fills the second of the two pages, hence 4096 of 8192 bytes nonzero when the texture is
  // decoded again in frame 1.
  Write(texture.base + 0x1000, Bytes(0x1000, 7));
  tracker.AdvanceFrame();
  Bind(texture);
  // The same address at another width is what raises LAYOUT CHANGED.
  Bind({.width = 16});
  ResolveColor(DescOf(texture), {}, false);
  Bind(texture);
  ExpectOnce({"POLL frame=0 nonzero=4096/8192 (was 0)",
              "WRITE frame=1 range=01001000+4096 (+4096 into a 8192 byte window, the entry's",
              "DIRTIED frame=1 by write 01001000+4096 (watch 16777216+8192)",
              "DECODECHANGE 01000000 64x32 fmt=6 frame 0 -> 1", "page writes 0 -> 1", "PARTIALSRC",
              "LAYOUT CHANGED frame=1", "RESOLVE dest=01000000 64x32", "SERVED FROM RESOLVE MAP"});
}

TEST_F(DiagnosticsTest, RanksWhatIsNewSinceTheBaseline) {
  // Frames 0 and 1 form the baseline and bind only 0x1000. 0x2000 is bound in frames 2 to 14, 13
  // in all; 0x3000 in 10, 11 and 14, which the gap splits into two appearances. Appearances rank
  // above frames bound, so 0x3000 is listed first.
  tracker.LearnTextureBaseline(2);
  for (uint32_t frame = 0; frame < 15; ++frame, tracker.AdvanceFrame()) {
    Bind({.base = 0x1000});
    if (frame >= 2) Bind({.base = 0x2000});
    if (frame == 10 || frame == 11 || frame == 14) Bind({.base = 0x3000});
  }
  ExpectOnce({"NEWTEX baseline is 1 addresses"});
  log.Take();
  tracker.ReportEffectCandidates();
  EXPECT_THAT(log.Take(),
              testing::ElementsAre(
                  HasSubstr("EFFECTS 2 newcomers"),
                  HasSubstr("00003000 32x32 fmt=6 sampler=0 appearances=2 frames_bound=3"),
                  HasSubstr("00002000 32x32 fmt=6 sampler=0 appearances=1 frames_bound=13")));
}

TEST_F(DiagnosticsTest, DumpsTheChosenMaterialsTextures) {
  const Texture texture{.format = k_DXT1, .width = 16, .height = 16, .levels = 2};
  Bind(texture);
  FLAGS(qx4_d3d9_dbg_texdump) = 1;
  FLAGS(qx4_d3d9_dbg_mipdump) = 1;
  // With the filter on and the material not chosen, the bind of 0x1000 must leave no file, so its
  // address is absent from the list below.
  tracker.SetMaterialFilter(true, false);
  Bind({.base = 0x1000});
  tracker.SetMaterialFilter(true, true);
  Bind(texture);
  EXPECT_THAT(Dumps(),
              testing::UnorderedElementsAre(
                  "tex_01000000_16x16_f18.bmp", "mip1_02000000_8x8_f18.bmp", "raw_01000000_f0.bin",
                  "mip_01000000_f0_L0.bmp", "mip_01000000_f0_L1.bmp", "mip_01000000_f0_L2.bmp",
                  "mip_01000000_ENC1.bmp", "mip_01000000_ENC2.bmp", "mip_01000000_GUEST1.bmp",
                  "mip_01000000_LIVE.bmp"));
  ExpectOnce({"MATERIAL-FILTERED", "decodes=2 changes=0", "2 never written | per-page: 0,0",
              "LAYOUTCMP 01000000 AGREE", "MIRRORDIFF 01000000 0 of 2", "ENCTRIP 01000000 L1 8x8"});

  std::filesystem::remove_all("texdump");
  FLAGS(qx4_d3d9_guest_mips) = true;
  FLAGS(qx4_d3d9_dbg_mipdump) = 1;
  Bind(texture);
  EXPECT_THAT(Dumps(),
              testing::UnorderedElementsAre("gmip_01000000_L0.bmp", "gmip_01000000_L1.bmp"));
}

TEST_F(DiagnosticsTest, PaintsMipsAndCountsWhatItDoes) {
  tracker.SetProfiling(true);
  EXPECT_TRUE(tracker.SetDefaultPixelsAddress(kView + kMemory));
  EXPECT_FALSE(tracker.SetDefaultPixelsAddress(kView));
  const Texture texture{.format = k_DXT1};
  FLAGS(qx4_d3d9_dbg_mipfill) = 1;
  EXPECT_EQ(Sample(Bind(texture), texture, {2}).front(), (Color{0, 1, 0, 1}));
  FLAGS(qx4_d3d9_dbg_mipsrc) = 1;
  EXPECT_EQ(Bind(texture), tracker.white_texture());

  const ResourceProfile::Textures profile = tracker.TakeProfile().textures;
  EXPECT_EQ(profile.because_new, 1u);
  EXPECT_EQ(profile.decoded_bytes, 8192u);
  // Decoding, mip generation and commit are timed within the upload, so their sum cannot exceed
  // it.
  EXPECT_GE(profile.upload_ns, profile.decode_ns + profile.mipgen_ns + profile.commit_ns);
  // 2^40 ns is about 18 minutes; a time difference that wrapped below zero would be far larger.
  EXPECT_LT(profile.lookup_ns, uint64_t{1} << 40);
  EXPECT_EQ(Statistic("PLACEHOLDER", "binds="), 2u);
  EXPECT_EQ(Statistic("mipgen", "built="), 1u);
}

TEST_F(DiagnosticsTest, DumpsThatNothingUsesUpExpire) {
  FLAGS(qx4_d3d9_dbg_mipdump) = 3;
  FLAGS(qx4_d3d9_dbg_texdump_force) = true;
  AdvanceFrames(240);
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_mipdump), 3u);
  // Unused flags survive 240 frames, and the next one clears both.
  AdvanceFrames(1);
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_mipdump), 0u);
  EXPECT_FALSE(FLAGS(qx4_d3d9_dbg_texdump_force));
}

}  // namespace
}  // namespace qx4::d3d9
