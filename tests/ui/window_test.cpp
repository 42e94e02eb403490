/*
 * Checks a window's life, input routing, painting, cursor and size against a host whose fields the
 * tests set and read directly. Bodies run through Run, send host events and compare what listeners
 * and the presenter wrote into one shared log, which therefore shows their order relative to each
 * other. Listener can also react to a call, which is how changes, closing and destruction in the
 * middle of a dispatch are brought about. The last two tests cover sizes taken from flags and the
 * parsing of resolution texts.
 */
#include "zub/ui/window.h"

#include <gmock/gmock.h>

#include <functional>
#include <map>

#include "recording_presenter.h"
#include "set_flag.h"
#include "window_fixture.h"

namespace zub::ui {
namespace {

using platform::WindowEvent;
using test::RecordingPresenter;
using Kind = WindowEvent::Kind;
using Log = std::vector<std::string>;
using testing::ElementsAre;
using testing::IsEmpty;

// Writes down what it is told, and does more where a test wants it.
class Listener : public WindowListener, public WindowInputListener {
 public:
  // The log is held by reference and must outlive the listener; the name goes before each entry,
  // to tell several listeners apart.
  Listener(Log& log, std::string name = {}) : log_(log), name_(std::move(name)) {}

  // Keyed by the first word of the entry without the name: "resized 1280" looks up "resized", and
  // "key 65" looks up "key".
  std::map<std::string, std::function<void()>> reactions;
  bool handles = false;
  bool takes_keys = false;

  void OnWindowOpened(UISetupEvent& event) override { Note("opened", event); }
  void OnDpiChanged(UISetupEvent& event) override { Note("dpi", event); }
  void OnResized(UISetupEvent& event) override {
    Note("resized " + std::to_string(event.target->actual_width()), event);
  }
  void OnFocusGained(UISetupEvent& event) override { Note("focus", event); }
  void OnFocusLost(UISetupEvent& event) override { Note("no focus", event); }
  void OnClosing(UIEvent&) override { Note("closing"); }
  void OnFileDropped(FileDropEvent& event) override { Note("drop " + event.path.string()); }
  void OnKeyDown(KeyEvent& event) override {
    event.handled = handles;
    Note("key " + std::to_string(event.key_code));
  }
  void OnKeyChar(KeyEvent&) override { Note("character"); }
  bool TakesKeys() const override { return takes_keys; }
  void OnMouseUp(MouseEvent&) override { Note("button up"); }
  void OnMouseMove(MouseEvent&) override { Note("move"); }
  void OnMouseWheel(MouseEvent& event) override { Note("wheel " + std::to_string(event.scroll_y)); }

 private:
  void Note(const std::string& what, const UISetupEvent& event) {
    Note(event.opening ? what + " (opening)" : what);
  }
  void Note(const std::string& what) {
    // Logged before the reaction runs, so whatever the reaction causes comes later in the log. An
    // entry without a space is looked up whole, since substr then takes the full length.
    log_.push_back(name_ + what);
    const auto reaction = reactions.find(what.substr(0, what.find(' ')));
    if (reaction != reactions.end()) reaction->second();
  }

  Log& log_;
  const std::string name_;
};

class UiWindow : public test::WindowFixture {
 protected:
  Log TakeLog() { return std::exchange(log, {}); }

  Log log;
  Listener listener{log};
};

// Attaching the same listener twice still brings one call per event. On opening, the listener
// hears its state first and the presenter gets the surface last; on closing, the surface is
// withdrawn after the listener was told.
TEST_F(UiWindow, TellsItsStateWhenItOpensAndItsEndWhenItCloses) {
  Run([&] {
    RecordingPresenter presenter([&](std::string what) { log.push_back(what); });
    window->AttachListener(&listener);
    window->AttachListener(&listener);
    window->AttachPresenter(&presenter);
    EXPECT_THAT(TakeLog(), ElementsAre("no surface"));
    EXPECT_TRUE(window->Open());
    EXPECT_THAT(TakeLog(), ElementsAre("opened (opening)", "dpi (opening)",
                                       "resized 1280 (opening)", "focus (opening)", "surface"));

    host().size = {800, 600};
    host().Send(Kind::kResized);
    // With the size unchanged, this second event yields "moved" and no resize.
    host().Send(Kind::kResized);
    host().Send(Kind::kPaint);
    host().Send(Kind::kDisplaysChanged);
    host().Send({.kind = Kind::kFileDropped, .path = "/a"});
    EXPECT_THAT(TakeLog(), ElementsAre("moved", "surface resized", "resized 800", "moved", "paint",
                                       "monitors changed", "drop /a"));
    EXPECT_EQ(window->desired_width(), 800u);

    host().Send(Kind::kCloseRequested);
    EXPECT_THAT(TakeLog(), ElementsAre("no focus", "closing", "no surface"));
    EXPECT_EQ(desktop->window, nullptr);
    EXPECT_EQ(window->phase(), Window::Phase::kClosed);
    EXPECT_EQ(window->actual_width(), 0u);

    EXPECT_TRUE(window->Open());
    TakeLog();
    window->AttachPresenter(nullptr);
    EXPECT_THAT(TakeLog(), ElementsAre("detached"));
  });
}

TEST_F(UiWindow, PaintsBlackWithoutAPresenterAndNeverWithinAPaint) {
  Run([&] {
    RecordingPresenter presenter([&](std::string what) { log.push_back(what); });
    // The nested paint event must be dropped, or this hook would call itself without end. A single
    // "paint" in the log proves it.
    presenter.during_paint = [&] { host().Send(Kind::kPaint); };
    window->Open();
    EXPECT_EQ(host().black_paints, 1);
    host().Send(Kind::kPaint);
    EXPECT_EQ(host().black_paints, 2);
    window->AttachPresenter(&presenter);
    host().Send(Kind::kPaint);
    EXPECT_THAT(log, ElementsAre("surface", "paint"));
    window->AttachPresenter(nullptr);
  });
}

TEST_F(UiWindow, KeepsWishesUntilItOpens) {
  Run([&] {
    // An end without a request must not count. Were it kept as -1, the two requests below would
    // add up to 1, and the first EndMouseCapture after opening would already release the mouse.
    window->EndMouseCapture();
    window->ChangeTitle("Title");
    window->ChangeFullscreen(true);
    window->RequestMouseCapture();
    window->RequestMouseCapture();
    window->ChangeCursorVisibility(CursorVisibility::kHidden);
    const uint8_t icon = 0;
    window->ChangeIcon(&icon, 1);
    window->Open();
    EXPECT_EQ(host().title, "Title");
    EXPECT_TRUE(host().fullscreen && host().mouse_captured && host().has_icon);
    EXPECT_FALSE(host().cursor_shown);
    EXPECT_EQ(window->actual_width(), 1920u);

    window->EndMouseCapture();
    EXPECT_TRUE(host().mouse_captured);
    window->EndMouseCapture();
    EXPECT_FALSE(host().mouse_captured);
    host().Send(Kind::kFocusLost);
    EXPECT_TRUE(host().cursor_shown);

    window->ChangeFullscreen(false);
    EXPECT_EQ(window->actual_width(), 1280u);
    host().refuses_fullscreen = true;
    // The host refuses, and fullscreen() must report the actual state, not the wish.
    window->ChangeFullscreen(true);
    EXPECT_FALSE(window->fullscreen());
  });
}

// Higher z-order goes first, and among equals the one attached last: newer comes before overlay at
// 64. A listener that sets handled is the last to hear of the event.
TEST_F(UiWindow, OffersInputFromTheTopDown) {
  Run([&] {
    Listener game(log, "game "), overlay(log, "overlay "), newer(log, "newer ");
    window->AttachInputListener(&overlay, 64);
    window->AttachInputListener(&newer, 64);
    window->AttachInputListener(&game, 0);
    window->Open();
    const WindowEvent key{.kind = Kind::kKeyDown, .key = 65};
    host().Send(key);
    EXPECT_THAT(TakeLog(), ElementsAre("newer key 65", "overlay key 65", "game key 65"));
    overlay.handles = true;
    host().Send(key);
    EXPECT_THAT(TakeLog(), ElementsAre("newer key 65", "overlay key 65"));
  });
}

// A key held while the receiver changes is dead to the new one: its repeats and their characters
// are swallowed until it is released. A character with no key down is still delivered. Focus
// changes leave no entry, because overlay is attached for input alone.
TEST_F(UiWindow, WhatWentDownForOneReceiverMeansNothingToTheNext) {
  Run([&] {
    Listener overlay(log);
    window->AttachInputListener(&overlay, kOverlayZOrder);
    window->Open();
    const auto press = [&](bool repeats) {
      host().Send({.kind = Kind::kKeyDown, .key = 65, .was_down = repeats});
      host().Send({.kind = Kind::kCharacter, .key = 'a'});
    };
    const std::function<void()> changes[] = {
        [&] { overlay.takes_keys = !overlay.takes_keys; },
        [&] { window->ForgetHeldKeys(); },
        [&] {
          host().Send(Kind::kFocusLost);
          host().Send(Kind::kFocusGained);
        },
    };
    for (const auto& change : changes) {
      press(false);
      press(true);
      EXPECT_THAT(TakeLog(), ElementsAre("key 65", "character", "key 65", "character"));
      change();
      press(true);
      EXPECT_THAT(TakeLog(), IsEmpty());
      host().Send({.kind = Kind::kKeyUp, .key = 65});
      host().Send({.kind = Kind::kCharacter, .key = 'a'});
      EXPECT_THAT(TakeLog(), ElementsAre("character")) << "an input method's, without a key";
    }

    host().Send({.kind = Kind::kMouseDown, .button = 1});
    TakeLog();
    // The button is still down, so the listener gets a release it would otherwise miss.
    host().Send(Kind::kFocusLost);
    EXPECT_THAT(TakeLog(), ElementsAre("button up"));
  });
}

// A dispatch goes on with whoever is left below, calls nobody twice, and takes newcomers only
// there.
TEST_F(UiWindow, LetsListenersChangeWhileTheyAreCalled) {
  Run([&] {
    Listener a(log, "a "), b(log, "b "), c(log, "c "), late(log, "late ");
    const WindowEvent key{.kind = Kind::kKeyDown, .key = 1};
    // In these cases a is at 3, b at 2 and c at 0. A newcomer at 1 is still ahead of the dispatch
    // and gets the key; one at 2 would sit above b, as the newest among equals, and is passed
    // over, even when b has left its place.
    struct {
      std::function<void()> in_b;
      Log expected;
    } cases[] = {
        {[&] { window->DetachInputListener(&b); }, {"a key 1", "b key 1", "c key 1"}},
        {[&] { window->DetachInputListener(&c); }, {"a key 1", "b key 1"}},
        {[&] { window->DetachInputListener(&a); }, {"a key 1", "b key 1", "c key 1"}},
        {[&] { window->AttachInputListener(&late, 1); },
         {"a key 1", "b key 1", "late key 1", "c key 1"}},
        {[&] { window->AttachInputListener(&late, 2); }, {"a key 1", "b key 1", "c key 1"}},
        {[&] {
           window->DetachInputListener(&b);
           window->AttachInputListener(&late, 2);
         },
         {"a key 1", "b key 1", "c key 1"}},
    };
    window->Open();
    for (auto& test : cases) {
      window->AttachInputListener(&a, 3);
      window->AttachInputListener(&b, 2);
      window->AttachInputListener(&c, 0);
      b.reactions["key"] = test.in_b;
      host().Send(key);
      EXPECT_EQ(TakeLog(), test.expected);
      // Some of the four may not be attached by now, so detaching must do nothing for a listener
      // that is not there.
      for (Listener* listener : {&a, &b, &c, &late}) window->DetachInputListener(listener);
    }

    for (Listener* listener : {&a, &b, &c}) window->AttachListener(listener);
    // Asking to close again from within the closing round must not start a second round, and c
    // must still be reached although b has left.
    b.reactions["closing"] = [&] {
      window->DetachListener(&b);
      window->ApplyCloseRequest();
    };
    host().focused = false;
    host().Send(Kind::kFocusLost);
    TakeLog();
    window->ApplyCloseRequest();
    EXPECT_THAT(TakeLog(), ElementsAre("a closing", "b closing", "c closing"));
  });
}

TEST_F(UiWindow, MayBeClosedOrDestroyedByWhomItCalls) {
  Run([&] {
    Listener second(log, "second ");
    window->AttachListener(&listener);
    window->AttachListener(&second);
    window->AttachInputListener(&listener, 0);
    window->Open();
    listener.reactions["key"] = [&] {
      // The key dispatch is still on the stack here, hence the intermediate phase; kClosed is
      // reached once it has unwound.
      window->ApplyCloseRequest();
      EXPECT_EQ(window->phase(), Window::Phase::kClosedWithDispatchesRunning);
    };
    host().Send({.kind = Kind::kKeyDown});
    EXPECT_EQ(window->phase(), Window::Phase::kClosed);

    TakeLog();
    // The window is destroyed inside its own Open. Nothing may touch it afterwards: second is not
    // called, no further state is told, and Open still returns true.
    listener.reactions["opened"] = [&] { window.reset(); };
    EXPECT_TRUE(window->Open());
    EXPECT_THAT(TakeLog(), ElementsAre("opened (opening)"));
  });
}

// Sizes scale by dpi / 96: 1280 at 144 is 1920 and at 192 it is 2560, while desired_width stays at
// the unscaled 1280.
TEST_F(UiWindow, FollowsTheDensityOfItsDisplay) {
  prepare = [&] {
    desktop->window_dpi = 144;
    desktop->work_areas = {{0, 0, 2560, 1400}};
  };
  Run([&] {
    window->AttachListener(&listener);
    window->Open();
    EXPECT_EQ(window->actual_width(), 1920u);
    EXPECT_EQ(window->desired_width(), 1280u);

    window->ChangeFullscreen(true);
    host().dpi = 96;  // the user took it to another display meanwhile
    window->ChangeFullscreen(false);
    EXPECT_EQ(window->actual_width(), 1280u);

    TakeLog();
    host().dpi = 192;
    host().Send(Kind::kDpiChanged);
    EXPECT_THAT(log, ElementsAre("dpi"));
    EXPECT_EQ(host().size.cx, 2560);
  });
}

TEST_F(UiWindow, OpensInTheMiddleOfTheChosenMonitor) {
  // The second area is 1282 wide, so a window of 1280 starts at exactly 1920 only if a frame of 2
  // counts too. There is no monitor 3, and the left edge stays 0 instead of the 319 that centring
  // in the first area would give.
  prepare = [&] { desktop->work_areas = {{0, 0, 1920, 1040}, {1920, 0, 3202, 742}}; };
  Run([&] {
    for (const auto& [monitor, left] : std::map<int, LONG>{{2, 1920}, {3, 0}}) {
      FLAGS(monitor) = monitor;
      window->Open();
      EXPECT_EQ(host().left_top.x, left);
      window->ApplyCloseRequest();
    }
  });
}

TEST_F(UiWindow, IsNoLargerThanItsDisplay) {
  // Both areas are 802 wide, which leaves 800 beside the frame. The height keeps the ratio: 720 *
  // 800 / 1280 = 450.
  prepare = [&] { desktop->work_areas = {{0, 0, 802, 622}, {802, 30, 1604, 622}}; };
  Run([&] {
    for (const int monitor : {1, 2}) {
      FLAGS(monitor) = monitor;
      window->Open();
      EXPECT_EQ(std::pair(host().size.cx, host().size.cy), std::pair(800, 450));
      EXPECT_EQ(host().left_top.x, monitor == 1 ? 0 : 802);
      window->ApplyCloseRequest();
    }
  });
}

// With kAutoHide the cursor starts out hidden. A move event counts only if the cursor's position
// on the desktop has changed; a button press counts by itself.
TEST_F(UiWindow, HidesTheCursorAfterAPause) {
  Run([&] {
    window->ChangeCursorVisibility(CursorVisibility::kAutoHide);
    window->Open();
    EXPECT_FALSE(host().cursor_shown);
    host().Send(Kind::kMouseMoved);  // where it was
    EXPECT_FALSE(host().cursor_shown);
    desktop->cursor = {5, 5};
    host().Send(Kind::kMouseMoved);
    EXPECT_TRUE(host().cursor_shown);
    EXPECT_EQ(host().timer, 3333u);
    host().Send(Kind::kTimer);
    EXPECT_FALSE(host().cursor_shown);
    host().Send(Kind::kMouseDown);
    EXPECT_TRUE(host().cursor_shown);
    window->ChangeCursorVisibility(CursorVisibility::kVisible);
    EXPECT_FALSE(host().timer);
  });
}

// Width and height are settled separately, window_width before video_mode_width before resolution.
// Where one is left open it follows the 1280 by 720 ratio: 800 gives 450, and 900 gives 1600. The
// oversized case is cut to 8192 on both sides.
TEST_F(UiWindow, TakesItsSizeFromTheFirstFlagThatIsSet) {
  struct {
    std::map<std::string, std::string> flags;
    uint32_t width, height;
  } const cases[] = {
      {{}, 1280, 720},
      {{{"resolution", "1440p"}}, 2560, 1440},
      {{{"resolution", "1440p"}, {"video_mode_width", "1920"}}, 1920, 1440},
      {{{"video_mode_width", "1920"}, {"window_width", "800"}}, 800, 450},
      {{{"video_mode_height", "900"}}, 1600, 900},
      {{{"resolution", "99999x99999"}}, 8192, 8192},
  };
  Run([&] {
    for (const auto& test : cases) {
      cvar::ResetAllFlags();
      for (const auto& [name, value] : test.flags) test::SetFlag(name, value);
      const auto sized = Window::Make(window->app_context(), "", 1280, 720);
      EXPECT_EQ(sized->desired_width(), test.width);
      EXPECT_EQ(sized->desired_height(), test.height);
    }
  });
}

// Case is ignored and spaces around the x are allowed, but a size with a trailing p is refused, as
// are zero, a missing side and a number too large for int32_t. The outputs are 0 after a refusal.
TEST(UiResolutionPreset, ReadsNamesAndSizes) {
  struct {
    const char* text;
    int32_t width, height;  // 0: refused
  } const cases[] = {
      {"1920 x 1080", 1920, 1080},
      {"1920X1080", 1920, 1080},
      {"4K", 3840, 2160},
      {"2160P", 3840, 2160},
      {"-720p", 1280, 720},
      {"", 0, 0},
      {"x720", 0, 0},
      {"1280x", 0, 0},
      {"0x720", 0, 0},
      {"1280x720p", 0, 0},
      {"99999999999x1", 0, 0},
      {"8k", 0, 0},
  };
  for (const auto& test : cases) {
    int32_t width = 0, height = 0;
    EXPECT_EQ(ParseResolutionPreset(test.text, &width, &height), test.width != 0) << test.text;
    EXPECT_EQ(width, test.width) << test.text;
    EXPECT_EQ(height, test.height) << test.text;
  }
}

}  // namespace
}  // namespace zub::ui
