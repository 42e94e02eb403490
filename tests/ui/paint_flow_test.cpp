/*
 * Checks where a guest frame is placed on the output, which bars around it are cleared and which
 * effect paints it. The placement cases state their result as one line of text, made by Describe,
 * so that position, size and bars are compared together. The other two tests look at the pass
 * alone.
 */
#include "zub/ui/paint_flow.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "set_flag.h"

namespace zub::ui {
namespace {

// Gives the size and place of the frame, then each cleared area as [left top right bottom], in the
// order the flow lists them.
std::string Describe(const GuestOutputPaintFlow& flow) {
  std::string text = !flow.pass ? "nothing"
                                : fmt::format("{}x{} at {},{}", flow.pass->size.width,
                                              flow.pass->size.height, flow.pass->x, flow.pass->y);
  for (uint32_t i = 0; i < flow.clear_rectangle_count; ++i) {
    const RECT& area = flow.clear_rectangles[i];
    text += fmt::format(" [{} {} {} {}]", area.left, area.top, area.right, area.bottom);
  }
  return text;
}

TEST(UiPaintFlow, PlacesTheFrame) {
  // A 4:3 frame on 1920x1080 is 1080 * 4 / 3 = 1440 wide and starts at (1920 - 1440) / 2 = 240. A
  // safe area of 90 lets it grow to 1080 / 0.9 = 1200 high, so 60 lines are lost above and below.
  // At 70 the full width of 1920 is reached first, with a height of 1440. A 4000:1 frame comes out
  // less than half a pixel high on 100x100, so nothing is painted.
  const struct {
    PixelSize display, surface;
    const char* expected;
    int safe_area = 0;  // with cutting off allowed
    bool letterbox = true;
    // Must stay below surface, whose value it takes when a case gives no target.
    PixelSize target = surface;
  } cases[] = {
      {{1280, 720}, {1920, 1080}, "1920x1080 at 0,0"},
      {{640, 480}, {1920, 1080}, "1440x1080 at 240,0 [0 0 240 1080] [1680 0 1920 1080]"},
      {{640, 480}, {1920, 1080}, "1600x1200 at 160,-60 [0 0 160 1080] [1760 0 1920 1080]", 90},
      {{640, 480}, {1920, 1080}, "1920x1440 at 0,-180", 70},
      {{640, 480}, {1920, 1080}, "1920x1080 at 0,0", 0, false},
      {{1280, 720}, {1000, 1000}, "1000x563 at 0,218 [0 0 1000 218] [0 781 1000 1000]"},
      {{1280, 720}, {1000, 1000}, "1111x625 at -55,187 [0 0 1000 187] [0 812 1000 1000]", 90},
      {{640, 480},
       {1920, 1080},
       "720x540 at 120,0 [0 0 120 540] [840 0 960 540]",
       0,
       true,
       {960, 540}},
      {{1280, 720}, {1281, 720}, "1280x720 at 0,0 [1280 0 1281 720]"},
      {{4000, 1}, {100, 100}, "nothing [0 0 100 100]"},
      {{0, 720}, {100, 100}, "nothing [0 0 100 100]"},
      {{1280, 720}, {0, 100}, "nothing [0 0 50 50]", 0, true, {50, 50}},
  };
  for (const auto& test : cases) {
    // Set in every case, defaults included, so that no case inherits the flags of the one before.
    test::SetFlag("present_letterbox", test.letterbox ? "true" : "false");
    test::SetFlag("present_safe_area_x", std::to_string(test.safe_area));
    test::SetFlag("present_safe_area_y", std::to_string(test.safe_area));
    EXPECT_EQ(Describe(ComputeGuestOutputPaintFlow({8, 8, test.display.width, test.display.height},
                                                   test.surface, test.target,
                                                   {.allow_overscan_cutoff = true})),
              test.expected);
  }
}

TEST(UiPaintFlow, CutsNothingOffUnlessAllowed) {
  // Without the permission the 4:3 frame keeps to the height: 90 * 4 / 3 = 120.
  EXPECT_EQ(ComputeGuestOutputPaintFlow({8, 8, 4, 3}, {160, 90}, {160, 90}, {}).pass->size,
            (PixelSize{120, 90}));
}

TEST(UiPaintFlow, DithersAllButAnExactCopyOfEightBits) {
  const auto effect = [](bool is_8bpc, uint32_t size) {
    return ComputeGuestOutputPaintFlow({8, 8, 1, 1, is_8bpc}, {size, size}, {size, size},
                                       {.dither = true})
        .pass->effect;
  };
  // The frame is 8x8, so size 8 copies it pixel for pixel and size 9 has to scale it.
  EXPECT_EQ(effect(true, 8), GuestOutputPaintEffect::kBilinear);
  EXPECT_EQ(effect(true, 9), GuestOutputPaintEffect::kBilinearDither);
  EXPECT_EQ(effect(false, 8), GuestOutputPaintEffect::kBilinearDither);
}

}  // namespace
}  // namespace zub::ui
