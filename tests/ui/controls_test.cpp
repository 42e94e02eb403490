// The small things of the UI layer: menus, key bindings, the drawer's scissor.

#include <gmock/gmock.h>

#include "scripted_presenter.h"
#include "set_flag.h"
#include "zub/ui/immediate_drawer.h"
#include "zub/ui/key_bindings.h"
#include "zub/ui/menu_item.h"

namespace zub::ui {
namespace {

using testing::ElementsAre;

TEST(UiMenu, ShowsItsChildrenAndRunsTheChosenOne) {
  using Type = MenuItem::Type;
  int chosen = 0;
  const auto bar = MenuItem::Make(Type::kMenuBar);
  // Kept by the test, which hands the bar a plain pointer; the other children are given away to
  // it.
  const auto borrowed = MenuItem::Make(Type::kCommand, "Idle");
  bar->AppendChild(MenuItem::Make(Type::kSubmenu, "File"));
  bar->AppendChild(MenuItem::Make(Type::kSeparator));
  bar->AppendChild(MenuItem::Make(Type::kCommand, "Save", "Ctrl+S", [&] { ++chosen; }));
  bar->AppendChild(borrowed.get());
  const auto labels = [&] {
    std::vector<std::string> texts;
    for (const MenuItem::Entry& entry : bar->entries()) texts.push_back(entry.label);
    return texts;
  };
  // A separator has an empty label, and a shortcut follows its text after a tab.
  EXPECT_THAT(labels(), ElementsAre("File", "", "Save\tCtrl+S", "Idle"));
  bar->Choose(2);
  // Idle has no action, so choosing it must change nothing and the count stays at 1.
  bar->Choose(3);
  EXPECT_EQ(chosen, 1);
  bar->ChangeEnabled(false);
  EXPECT_FALSE(bar->entries()[3].enabled);
  bar->DropChild(bar->GetChild(1));
  EXPECT_THAT(labels(), ElementsAre("File", "Save\tCtrl+S", "Idle"));
}

TEST(UiKeys, HaveNames) {
  // The way back has its own column because names can share a code: NumpadEnter gives 13, and 13
  // gives Return. Names are matched by case, so "f10" gives 0, which has no name.
  struct {
    const char* name;
    uint16_t code;
    const char* name_of_code;
  } const cases[] = {
      {"F10", 121, "F10"},
      {"F24", 135, "F24"},
      {"A", 65, "A"},
      {"9", 57, "9"},
      {"Numpad0", 96, "Numpad0"},
      {"Backtick", 192, "Backtick"},
      {"NumpadEnter", 13, "Return"},
      {"MMB", 4, "MMB"},
      {"f10", 0, ""},
      {"", 0, ""},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(KeyCodeFromName(test.name), test.code) << test.name;
    EXPECT_EQ(KeyNameFromCode(test.code), test.name_of_code) << test.name;
  }
  EXPECT_EQ(KeyNameFromCode(255), "");
}

TEST(UiKeys, FollowTheFlagOfTheirBinding) {
  // Codes count up from F1 at 112, so 116 is F5 and 117 is F6. The event's handled mark must agree
  // with the answer.
  const auto press = [](uint16_t code) {
    KeyEvent event(nullptr);
    event.key_code = code;
    const bool taken = HandleBindKey(event);
    EXPECT_EQ(event.handled, taken);
    return taken;
  };
  int runs = 0;
  DeclareBind("bind_test", "F5", "A test");
  // The user's key is read before anybody has an action for it.
  test::SetFlag("bind_test", "F6");
  EXPECT_FALSE(press(117));
  // The default of F5 must not replace the F6 that the user has set, so 116 stays free and 117
  // runs the action.
  RegisterBind("bind_test", "F5", "A test", [&] { ++runs; });
  // Shares F6 with the first binding. The one registered first takes the key, and this one gets it
  // after the other is gone: 1 + 100 = 101.
  RegisterBind("bind_other", "F6", "Behind it", [&] { runs += 100; });
  EXPECT_FALSE(press(116));
  EXPECT_TRUE(press(117));
  EXPECT_EQ(runs, 1);
  UnregisterBind("bind_test");
  EXPECT_TRUE(press(117));
  EXPECT_EQ(runs, 101);
  // A name that is no key leaves the binding without one.
  test::SetFlag("bind_other", "no key");
  EXPECT_FALSE(press(117));
}

// Opens the scissor and drawing calls to the test and records the order of the presenter hooks.
class TestDrawer : public test::CountingDrawer {
 public:
  using ImmediateDrawer::ComputeScissorPixels;
  using ImmediateDrawer::StartDraw;
  std::string hooks;

 private:
  void DetachFromPresenter() override { hooks += "detach "; }
  void AttachToPresenter() override { hooks += "attach "; }
};

TEST(UiImmediateDrawer, TurnsScissorsIntoPixels) {
  const auto scissor = [](float left, float top, float right, float bottom) {
    return ImmediateDrawerCall{.scissor = true,
                               .scissor_left = left,
                               .scissor_top = top,
                               .scissor_right = right,
                               .scissor_bottom = bottom};
  };
  // The pixels are left, top, width and height. A 1280 wide space on 2560 pixels doubles
  // everything: left 10.25 becomes 20.5 and is cut to 20, right 20 becomes 40, so the width is 20.
  // A size of 0 by 0 takes the units as pixels. Edges in the wrong order give width 0 and nothing
  // visible, and edges outside are held to the target.
  struct {
    float width, height;
    ImmediateDrawerCall draw;
    std::vector<int32_t> pixels;
    bool visible;
  } const cases[] = {
      {1280, 720, scissor(10.25f, 0, 20, 720), {20, 0, 20, 1440}, true},
      {1280, 720, {}, {0, 0, 2560, 1440}, true},
      {0, 0, scissor(1, 2, 3, 5), {1, 2, 2, 3}, true},
      {1280, 720, scissor(20, 0, 10, 720), {40, 0, 0, 1440}, false},
      {1280, 720, scissor(-5, -5, 9999, 9999), {0, 0, 2560, 1440}, true},
  };
  test::ScriptedPresenter presenter;
  UIDrawContext context(presenter, 2560, 1440);
  TestDrawer drawer;
  for (const auto& test : cases) {
    // Sets the size of the space that the next scissor is converted from, so it must come first.
    drawer.StartDraw(&context, test.width, test.height);
    std::vector<int32_t> pixels(4);
    EXPECT_EQ(
        drawer.ComputeScissorPixels(test.draw, &pixels[0], &pixels[1], &pixels[2], &pixels[3]),
        test.visible);
    EXPECT_EQ(pixels, test.pixels);
  }

  drawer.SetPresenter(&presenter);
  // Setting the same presenter again must not attach a second time.
  drawer.SetPresenter(&presenter);
  drawer.SetPresenter(nullptr);
  EXPECT_EQ(drawer.hooks, "attach detach ");
}

}  // namespace
}  // namespace zub::ui
