// What the guest is told of the console's display and stored configuration.

#include <gtest/gtest.h>

#include <cmath>

#include "guest_kernel.h"
#include "hex.h"
#include "text_files.h"
#include "zub/core/display_settings.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/guest/ppc_context.h"
#include "zub/kernel/video_mode.h"
#include "zub/kernel/xconfig.h"

// Declared by hand because the firmware test calls the handler directly with registers of its own.
extern "C" void __imp__HalReturnToFirmware(PPCContext& context, uint8_t* base);

ZUB_DECLARE_UINT32(user_country);

namespace {

using namespace zub::kernel::xboxkrnl;

// One set of display flags together with the mode expected from it. A window side of 0 or an empty
// resolution counts as not set.
struct DisplaySettings {
  const char* name;
  int32_t video_width, video_height, window_width, window_height;
  const char* resolution;
  double refresh_rate;
  // What the guest is told.
  uint32_t width, height;
  bool widescreen, high_definition;
  float rate;
};

// GoogleTest finds this by argument type and uses the text as the name of the case, so names must
// be unique and contain only letters, digits and underscores.
void PrintTo(const DisplaySettings& settings, std::ostream* out) { *out << settings.name; }

class VideoMode : public testing::TestWithParam<DisplaySettings> {};

TEST_P(VideoMode, FollowsTheFirstSettingThatIsMade) {
  const DisplaySettings& settings = GetParam();
  // All six flags are set for each case, because they are global and would otherwise keep the
  // values of the case before.
  FLAGS(video_mode_width) = settings.video_width;
  FLAGS(video_mode_height) = settings.video_height;
  FLAGS(window_width) = settings.window_width;
  FLAGS(window_height) = settings.window_height;
  FLAGS(resolution) = settings.resolution;
  FLAGS(video_mode_refresh_rate) = settings.refresh_rate;
  GuestVideoMode mode;
  FillVideoMode(&mode);
  EXPECT_EQ(mode.width, settings.width);
  EXPECT_EQ(mode.height, settings.height);
  EXPECT_EQ(mode.is_widescreen, settings.widescreen);
  EXPECT_EQ(mode.is_high_definition, settings.high_definition);
  EXPECT_EQ(mode.refresh_rate, settings.rate);
}

// Width and height are settled separately. A video mode side that differs from 1280 or 720 wins,
// then the window, then the preset: "Mode" takes 1600 from the first and 600 from the second. A
// lone side gets its partner at 16:9, so 1600 gives 900. In "SmallWindow", 800 would give 450
// lines, but 480 are expected, with 480 * 16 / 9 = 853 across. The last two cases show the limits:
// 640 by 480 and 4095 by 4095, with rates from 24 to 240.
INSTANTIATE_TEST_SUITE_P(
    , VideoMode,
    testing::Values(
        DisplaySettings{"Preset", 1280, 720, 0, 0, "1080p", 60, 1920, 1080, true, true, 60},
        DisplaySettings{"Nonsense", 1280, 720, 0, 0, "nonsense", 60, 1280, 720, true, true, 60},
        DisplaySettings{"Window", 1280, 720, 800, 0, "1080p", 60, 800, 1080, false, true, 60},
        DisplaySettings{"OneSide", 1600, 720, 0, 0, "", 60, 1600, 900, true, true, 60},
        DisplaySettings{"SmallWindow", 1280, 720, 800, 0, "", 60, 853, 480, true, false, 60},
        DisplaySettings{"Mode", 1600, 720, 800, 600, "1080p", 60, 1600, 600, true, true, 60},
        DisplaySettings{"TooLittle", 320, 200, 0, 0, "", std::nan(""), 640, 480, true, false, 24},
        DisplaySettings{"TooMuch", 5000, 5000, 0, 0, "", 300, 4095, 4095, false, true, 240}),
    testing::PrintToStringParamName());

// Fills the record again after the width flag has changed and expects the same bytes. They are
// big-endian: 0x500 by 0x2d0 is 1280 by 720, and 0x42700000 is the float 60.
TEST(VideoModeRecord, StaysAsTheGuestHasMetIt) {
  GuestVideoMode mode;
  for (const int32_t width : {1280, 1920}) {
    FLAGS(video_mode_width) = width;
    FillVideoMode(&mode);
    const auto* bytes = reinterpret_cast<const uint8_t*>(&mode);
    EXPECT_EQ(zub::test::ToHex(std::vector(bytes, bytes + sizeof(mode))),
              "00000500000002d0000000000000000100000001427000000000000100000"
              "04a00000001000000000000000000000000");
  }
}

TEST(Configuration, AnswersAFixedSetOfSettings) {
  // Wider than the one byte that the guest gets: setting 14 below must answer with the low byte,
  // ff.
  FLAGS(user_country) = 0x1FF;
  // Where room exceeds the value, size still reports the value's own length: 4 for a room of 9.
  // 0xC0000023 means that the buffer is too small. 0xC00000EF and 0xC00000F0 reject the first and
  // second parameter, the category and the setting.
  const struct {
    uint16_t category, setting, room;
    uint32_t status;
    const char* bytes;
    uint16_t size;
  } cases[] = {
      {3, 9, 4, 0, "00000001", 4},          {3, 10, 9, 0, "00040000", 4},
      {3, 14, 1, 0, "ffcccccc", 1},         {3, 25, 4, 0, "03cccccc", 1},
      {2, 2, 4, 0, "00001000", 4},          {3, 14, 0, 0xC0000023, "cccccccc", 0},
      {3, 8, 4, 0xC00000F0, "cccccccc", 0}, {2, 1, 4, 0xC00000F0, "cccccccc", 0},
      {1, 1, 4, 0xC00000EF, "cccccccc", 0},
  };
  for (const auto& c : cases) {
    // The 0xCC fill shows which bytes were written: one for a one-byte setting, none after a
    // failure.
    std::vector<uint8_t> buffer(4, 0xCC);
    uint16_t size = 0;
    EXPECT_EQ(yvExGetXConfigSetting(c.category, c.setting, buffer.data(), c.room, &size), c.status)
        << c.setting;
    EXPECT_EQ(zub::test::ToHex(buffer), c.bytes) << c.setting;
    EXPECT_EQ(size, c.size) << c.setting;
  }
  uint16_t size = 0;
  // Without a buffer and with no room, the call only asks for the size. A null buffer with room
  // claimed is rejected as the third parameter.
  EXPECT_EQ(yvExGetXConfigSetting(3, 9, nullptr, 0, &size), 0u);
  EXPECT_EQ(size, 4);
  EXPECT_EQ(yvExGetXConfigSetting(3, 9, nullptr, 4, &size), 0xC00000F1);
}

TEST(Firmware, ReturningToItEndsTheProcessAndKeepsWhatWasSaved) {
  using zub::filesystem::SavedFolder;
  std::filesystem::create_directory("saves");
  zub::test::WriteText("saves/progress", "old");
  // The statement runs in a child process, since the export ends the process it is called in. The
  // file is still open at that moment, so the new text has to reach the folder during the exit.
  // The message is matched against the child's stderr.
  EXPECT_EXIT(
      {
        const zub::test::GuestKernel guest;
        zub::filesystem::HostPathDevice device(
            "", std::make_shared<SavedFolder>(SavedFolder::Places{"saves", "header", "backup"}));
        std::unique_ptr<zub::filesystem::File> file;
        uint32_t written;
        device.ResolvePath("progress")->Open(zub::filesystem::FileAccess::kGenericWrite, &file);
        file->Write("new", 3, 0, &written);
        PPCContext context = {};
        __imp__HalReturnToFirmware(context, nullptr);
      },
      testing::ExitedWithCode(0), "Game requested shutdown via HalReturnToFirmware");
  // Back in the parent, the folder on disk is all that is left of the child's work.
  EXPECT_EQ(zub::test::ReadText("saves/progress"), "new");
}

TEST(Configuration, IsReadByTheGuest) {
  zub::test::GuestKernel guest;
  const auto language = guest.New<zub::be_u32>();
  const auto size = guest.New<zub::be_u16>();
  // The same look-up through the export, with guest addresses for buffer and size and the value
  // stored big-endian.
  EXPECT_EQ(guest.CallHere("ExGetXConfigSetting", 3, 9, language, 4, size), 0u);
  EXPECT_EQ(*language, 1u);
  EXPECT_EQ(*size, 4);
}

}  // namespace
