// The overlay's windows, worked with the mouse and the keys.

#include "platform/virtual_keys.h"
#include "scene_fixture.h"

namespace zub::test {
namespace {

struct Place {
  int32_t x, y;
};

// In a window of 1280 x 800. The settings are where they are with the diagnostics folded away.
constexpr Place kScene = {1000, 600};
constexpr Place kAddressField = {90, 212}, kFirstFlashCandidate = {345, 231};
constexpr Place kDiagnosticsHeader = {100, 78}, kSettingsHeader = {100, 101};
constexpr Place kSearchField = {120, 124}, kClearSearch = {275, 124}, kFirstEditor = {222, 155};
constexpr Place kHoverBox = {37, 623}, kSoloButton = {592, 735}, kIgnoreButton = {545, 735};
constexpr Place kLogWindow = {500, 300}, kLogCloseBox = {948, 69};

class Overlay : public SceneFixture {
 protected:
  // The tests draw into a cleared scene with depth testing on, so the picker has something under
  // the mouse to find at kScene.
  void SetUp() override {
    ASSERT_TRUE(Start());
    window.Resize(1280, 800);
    device->depth_control = reg::DepthControl{.depth_test_enable = 1,
                                              .depth_write_enable = 1,
                                              .depth_function = xenos::CompareFunction::kLessEqual};
    renderer.SetDepthStencilSurface(MakeSurface(kSize, 100).address);
    Clear({}, 0x10);
  }

  // ImGui takes its input bit by bit.
  void Settle(int frames = 3) {
    while (frames--) DrawnColor();
  }
  // The answer is taken from the window at once, and only then are frames drawn, so that a test
  // finds the key's effects already applied.
  bool Press(uint16_t key) {
    const bool is_taken = window.Press(key);
    Settle();
    return is_taken;
  }
  // The mouse is moved and one frame drawn before the button goes down, as ImGui decides what is
  // hovered while it builds a frame.
  bool Click(Place place) {
    window.Move(place.x, place.y);
    Settle(1);
    const bool is_taken = window.Click(place.x, place.y);
    Settle();
    return is_taken;
  }
  // VK_END puts the caret behind what the field already holds, so the text is appended and not
  // substituted. VK_RETURN then commits it.
  void Enter(Place field, std::string_view text) {
    Click(field);
    Press(VK_END);
    EXPECT_TRUE(window.Type(text));
    Settle(1);
    Press(VK_RETURN);
  }
};

TEST_F(Overlay, TracksTheAddressThatIsTypedOrChosen) {
  Press(VK_F4);
  Enter(kAddressField, "1fb0f000");
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_track_addr), 0x1FB0F000u);
  EXPECT_FALSE(Press('W')) << "the keys are the game's again";
  Click(kFirstFlashCandidate);
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_track_addr), 0x0EE3E000u);
}

TEST_F(Overlay, EditsTheSettingThatTheSearchFinds) {
  Press(VK_F4);
  Click(kDiagnosticsHeader);
  Click(kSettingsHeader);
  Enter(kSearchField, "D3D9_BASEMAP");
  Click(kFirstEditor);
  EXPECT_FALSE(FLAGS(qx4_d3d9_basemap));

  // The search field still holds the first search, and Enter would append to it.
  Click(kClearSearch);
  Enter(kSearchField, "refuse mips above this");
  Enter(kFirstEditor, "7");
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_mipclamp_level), 7u);
  // The field holds 7, so the text becomes 79999999999. That is above 4294967295, the largest
  // value of 32 bits, and the flag stays at 7.
  Enter(kFirstEditor, "9999999999");
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_mipclamp_level), 7u);
  EXPECT_EQ(Count("overlay rejected '79999999999' for cvar qx4_d3d9_dbg_mipclamp_level"), 1u);
}

TEST_F(Overlay, HoversAndOffersTheAidsForWhatItFinds) {
  Press(VK_F3);
  Click(kHoverBox);
  Settle(8);
  EXPECT_EQ(Count("PICK armed"), 0u) << "the mouse is on the picker's window";
  window.Move(kScene.x, kScene.y);
  Settle(3);
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_highlight_ps), device->pixel_shader);

  Click(kSoloButton);
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_solo_ps), device->pixel_shader);
  // The click leaves the mouse on the button, so it has to go back to the scene. The same shader
  // is under it there, but is no longer highlighted.
  Click(kIgnoreButton);
  window.Move(kScene.x, kScene.y);
  Settle(10);
  EXPECT_EQ(FLAGS(qx4_d3d9_dbg_highlight_ps), 0u);
}

TEST_F(Overlay, TheLogTakesOnlyTheClicksOnItUntilItIsClosed) {
  Press(VK_F2);
  EXPECT_FALSE(Click(kScene));
  // This goes to the window directly, without the move and the frame that the fixture's Click puts
  // first. The mouse was last at kScene.
  EXPECT_TRUE(window.Click(kLogWindow.x, kLogWindow.y)) << "before the next frame";
  Click(kLogCloseBox);
  EXPECT_FALSE(Click(kLogWindow));
}

TEST_F(Overlay, ItsWindowsCanBeReachedOnASmallDisplay) {
  window.Resize(320, 200);
  Press(VK_F2);
  Click({308, 9});
  EXPECT_FALSE(Click({160, 100})) << "the close box was in the display's corner";
}

}  // namespace
}  // namespace zub::test
