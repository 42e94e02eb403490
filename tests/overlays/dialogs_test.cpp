/*
 * Drives the console and the settings dialog with simulated keys and mouse, then checks the text
 * they draw and what became of the flags. Both fixtures work on the trial flags declared below:
 * the console changes them by typed commands, the settings dialog through their editors. The
 * dialogs live on the stack inside the body given to RunWithDrawer, so they are gone before that
 * body ends. Settings gestures go in a fixed order: search for a flag, point at its editor, then
 * click or type.
 */
#include <gmock/gmock.h>

#include "captured_log.h"
#include "overlay_fixture.h"
#include "text_files.h"
#include "zub/ui/developer_dialogs.h"
#include "zub/ui/key_bindings.h"

namespace {
// Nothing sets this back to zero, and two tests expect exactly 1, so each of them has to begin in
// a fresh process.
int runs = 0;
}

ZUB_FLAG_BOOL(trial_switch, false, "Trial", "A lever");
// The console takes 5 and refuses 65, while the settings editor pulls 100 down to 64.
ZUB_FLAG_INT32(trial_number, 8, "Trial/Numbers", "").range(4, 64);
ZUB_FLAG_UINT32(trial_large, 4000000000, "Trial/Numbers", "");
ZUB_FLAG_DOUBLE(trial_fraction, 1, "Trial/Numbers", "");
ZUB_FLAG_STRING(trial_text, std::string(300, 'x'), "Trials", "");
ZUB_FLAG_STRING(trial_choice, "one", "Trials", "").allowed({"one", "two"});
ZUB_FLAG_BOOL(trial_fixed, false, "Trials", "Set once").lifecycle(zub::cvar::Lifecycle::kInitOnly);
ZUB_FLAG_COMMAND(
    trial_command, [] { ++runs; }, "Trials", "");
ZUB_FLAG_STRING(trial_pad_key, "", "Input/Keybinds/Controller", "Trial pad");

namespace zub::ui {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class Console : public test::OverlayFixture {
 protected:
  void Enter(std::string_view line) {
    Type(line);
    Press(VK_RETURN);
  }
  // Reads ImGui's own edit buffer, which also holds text not yet sent with Return. It tells
  // something only while the console's line is being edited.
  static std::string CommandLine() { return GImGui->InputTextState.TextA.Data; }
};

TEST_F(Console, AnswersCommands) {
  // The order counts: the first case stores 5, and the refused 65 must leave that in place for the
  // check after the loop.
  const std::pair<const char*, const char*> cases[] = {
      {"  trial_number   5  ", "[console] trial_number = 5"},
      {"trial_switch", "[console] trial_switch = false"},
      {"trial_number 65", "[console] unknown cvar: trial_number"},
      {"nothing", "[console] unknown cvar: nothing"},
      {"trial_command", "[console] executed trial_command"},
      {"?", "  trial_switch = false  (A lever)"},
  };
  RunWithDrawer([&] {
    ConsoleDialog console(drawer.get(), nullptr);
    for (const auto& [line, answer] : cases) {
      Enter(line);
      EXPECT_THAT(Text(), HasSubstr(answer));
    }
    PointAt({0, 0});
    EXPECT_TRUE(drawer->wants_input());
  });
  EXPECT_EQ(FLAGS(trial_number), 5);
  EXPECT_EQ(runs, 1);
}

TEST_F(Console, RemembersTheLatestCommands) {
  RunWithDrawer([&] {
    ConsoleDialog console(drawer.get(), nullptr);
    const auto browse = [&](uint16_t key) {
      Press(key);
      return CommandLine();
    };
    Type("kept");
    EXPECT_EQ(browse(VK_UP), "kept");
    Press('A', VK_CONTROL);
    // The repeated "two" is stored once and the blank line not at all. Up then stops at the oldest
    // entry, and Down past the newest gives an empty line.
    for (const char* line : {"one", "two", "two", "  "}) Enter(line);
    EXPECT_THAT((std::vector{browse(VK_UP), browse(VK_UP), browse(VK_UP), browse(VK_DOWN),
                             browse(VK_DOWN)}),
                ElementsAre("two", "one", "one", "two", ""));

    // The history has now been given one, two and 31 numbers, 33 in all. It keeps 32, so "one"
    // drops out and 40 presses of Up end at "two".
    for (int i = 0; i < 31; ++i) console.ExecuteCommand(std::to_string(i));
    for (int i = 0; i < 40; ++i) Press(VK_UP);
    EXPECT_EQ(CommandLine(), "two");
  });
}

TEST_F(Console, TakesAShortcutWhoseModifierIsReleasedFirst) {
  RunWithDrawer([&] {
    ConsoleDialog console(drawer.get(), nullptr);
    Type("old");
    host().Send({.kind = Kind::kKeyDown, .key = VK_CONTROL});
    Settle();
    // Ctrl goes up before A does, with no Settle between. If the shortcut were lost, the line
    // would end up as "oldnew".
    host().Send({.kind = Kind::kKeyDown, .key = 'A'});
    host().Send({.kind = Kind::kKeyUp, .key = VK_CONTROL});
    host().Send({.kind = Kind::kKeyUp, .key = 'A'});
    Type("new");
    EXPECT_EQ(CommandLine(), "new");
  });
}

TEST_F(Console, FiltersTheLog) {
  RunWithDrawer([&] {
    test::CapturedLog log;
    ConsoleDialog console(drawer.get(), log.sink);
    ZUB_INFO(Core, "a note");
    ZUB_ERROR(Gpu, "a fault");
    // An error outside Gpu must survive both filters: first the one that hides Gpu, then the one
    // that hides lower levels.
    ZUB_ERROR(Core, "a mishap");
    EXPECT_THAT(Text(), AllOf(HasSubstr("a note"), HasSubstr("a fault")));
    PointAt("Console", {"gpu"});
    Click();
    EXPECT_THAT(Text(), AllOf(HasSubstr("a note"), Not(HasSubstr("a fault"))));
    PointAt("Console", {"##lvl"});
    Click();
    PointAt({pointer.x, pointer.y + 90});  // warn or error
    Click();
    EXPECT_THAT(Text(), AllOf(HasSubstr("a mishap"), Not(HasSubstr("a note"))));
  });
}

class Settings : public test::OverlayFixture {
 protected:
  void RunWithSettings(const std::function<void()>& body) {
    RunWithDrawer([&] {
      SettingsDialog dialog(drawer.get(), "game.toml");
      body();
    });
  }

  // Expects the pointer on a text field. Typing replaces the selection, and no Return follows, so
  // the number editors must apply their text without one.
  void Overwrite(std::string_view text) {
    Click();
    Press('A', VK_CONTROL);
    Type(text);
  }
  void Search(std::string_view text) {
    PointAt("Settings", {"##search"});
    Overwrite(text);
  }
  void PointAtEditor(const char* flag, const char* label = "##v") {
    Search(flag);
    PointAt("##cvars", {flag, label});
  }
};

TEST_F(Settings, ShowsACategoryOrWhatIsSearched) {
  RunWithSettings([&] {
    EXPECT_THAT(Text(), AllOf(HasSubstr("trial_text"), HasSubstr("present_dither")));
    PointAt("##cats", {"##all", "Trial"});
    PointAt({pointer.x + 40, pointer.y});
    Click();
    // trial_number shows because Trial/Numbers lies below Trial; trial_text must not, as Trials
    // merely begins with the same letters.
    EXPECT_THAT(Text(), AllOf(HasSubstr("trial_switch"), HasSubstr("trial_number"),
                              Not(HasSubstr("trial_text"))));
    // Matches the description "Set once" regardless of case, and finds it in Trials although Trial
    // was the category chosen.
    Search("SET ONCE");
    EXPECT_THAT(Text(), AllOf(HasSubstr("trial_fixed"), Not(HasSubstr("trial_switch"))));
  });
}

TEST_F(Settings, EditsEveryTypeAndSaves) {
  RunWithSettings([&] {
    PointAtEditor("trial_switch");
    Click();
    EXPECT_TRUE(FLAGS(trial_switch));
    PointAtEditor("trial_number");
    Overwrite("100");
    EXPECT_EQ(FLAGS(trial_number), 64);
    Search("trial_large");
    PointAt("##cvars", {"trial_large", "##v", "+"});
    Click();
    EXPECT_EQ(FLAGS(trial_large), 4000000001);
    PointAtEditor("trial_fraction");
    Overwrite("1.5");
    EXPECT_EQ(FLAGS(trial_fraction), 1.5);

    PointAtEditor("trial_text");
    Click();
    Press(VK_END);
    Type("yz");
    Press(VK_RETURN);
    EXPECT_EQ(FLAGS(trial_text), std::string(300, 'x') + "yz");
    PointAtEditor("trial_choice");
    Click();
    // The last entry of the list, "two", lies 14 pixels above the popup's lower edge.
    PointAt(
        {pointer.x + 20, static_cast<LONG>(GImGui->OpenPopupStack[0].Window->Rect().Max.y) - 14});
    Click();
    EXPECT_EQ(FLAGS(trial_choice), "two");
    PointAtEditor("trial_command", "trial_command##v");
    Click();
    EXPECT_EQ(runs, 1);

    PointAtEditor("trial_fixed");
    Click();
    EXPECT_FALSE(FLAGS(trial_fixed));
    PointAt({pointer.x - 200, pointer.y});
    EXPECT_THAT(Text(), HasSubstr("[Read-only - set at initialization only]"));

    PointAt("Settings", {"Save to config"});
    Click();
    EXPECT_THAT(test::ReadText("game.toml"), HasSubstr("trial_number = 64"));
    // The pointer still rests on the save button, so the next click saves again, now to a file
    // that may only be read.
    std::filesystem::permissions("game.toml", std::filesystem::perms::owner_read);
    Click();
    EXPECT_THAT(Text(), HasSubstr("game.toml could not be written"));
  });
}

TEST_F(Settings, FitsIntoASmallWindow) {
  RunWithDrawer([&] {
    Resize({400, 300});
    SettingsDialog dialog(drawer.get(), "game.toml");
    Settle();
    const ImRect& shown = ImGui::FindWindowByName("Settings##zub")->Rect();
    EXPECT_TRUE(ImRect(0, 0, 400, 300).Contains(shown));
    Resize({200, 100});
    Settle();
    Resize({1280, 720});
    Settle();
    EXPECT_GE(ImGui::FindWindowByName("Settings##zub")->Size.x, 310);
  });
}

TEST_F(Settings, RebindsKeys) {
  DeclareBind("bind_trial", "F1", "Trial");
  DeclareBind("bind_other", "Numpad3", "Other");
  RunWithSettings([&] {
    // Returns the bind's value after one capture. The prompt must open on the click and vanish
    // after the input, even when nothing gets bound.
    const auto rebind = [&](const std::function<void()>& input) {
      PointAtEditor("bind_trial", "Rebind##v");
      Click();
      EXPECT_THAT(Text(), HasSubstr("Press any key..."));
      input();
      EXPECT_THAT(Text(), Not(HasSubstr("Press any key...")));
      return cvar::GetFlagValue("bind_trial");
    };
    EXPECT_EQ(rebind([&] { Press(VK_ESCAPE); }), "F1");
    EXPECT_EQ(rebind([&] { Press(VK_LWIN); }), "F1");
    EXPECT_EQ(rebind([&] { Press(VK_SHIFT); }), KeyNameFromCode(VK_SHIFT));
    EXPECT_EQ(rebind([&] { Click(2); }), "RMB");
    EXPECT_EQ(rebind([&] { Click(3); }), "MMB");
    EXPECT_THAT(Text(), Not(HasSubstr("(!)")));
    // This is the key of bind_other, so the conflict mark "(!)", absent until now, must appear.
    EXPECT_EQ(rebind([&] { Press(VK_NUMPAD0 + 3); }), "Numpad3");
    EXPECT_THAT(Text(), HasSubstr("(!)"));
    PointAtEditor("bind_trial", "Reset##v");
    Click();
    EXPECT_EQ(cvar::GetFlagValue("bind_trial"), "F1");

    // Nothing here turns the mode for mouse and keyboard on.
    PointAtEditor("trial_pad_key", "Rebind##v");
    Click();
    EXPECT_THAT(Text(), Not(HasSubstr("Press any key...")));
  });
}

}  // namespace
}  // namespace zub::ui
