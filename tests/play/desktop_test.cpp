// The platform's window on a real window server, with somebody at its keys and its mouse.

#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <deque>
#include <thread>

#include "eventually.h"
#include "platform/window.h"
#include "x_server.h"

namespace zub::test {
namespace {

using platform::WindowEvent;
using Kind = WindowEvent::Kind;
using testing::FieldsAre;

// Opens a 640 by 480 window at 100, 50 on a display of its own and collects the window's events.
// Tests act through the display and then wait, since the window server answers in its own time.
class RealDesktop : public testing::Test, protected platform::WindowEventHandler {
 protected:
  RealDesktop() {
    setenv("DISPLAY", display_.name().c_str(), 1);
    std::string error;
    desktop_ = platform::Desktop::Open(&error);
    window_ = desktop_->MakeWindow("test", {640, 480}, this);
    window_->Show();
    window_->MoveFrame({100, 50});
    window_->TakeFocus();
    EXPECT_TRUE(
        Await([&] { return window_->HasFocus() && window_->FrameRectangle().left == 100; }));
    // What showing, moving and focusing the window caused must not be taken for the answer to a
    // test's own action.
    events_.clear();
  }

  // Wake makes sure that WaitEvent has something to return, so the loop handles what is queued and
  // stops instead of blocking. Then the condition is tried, again and again until it holds or time
  // runs out.
  bool Await(auto condition) {
    return Eventually([&] {
      desktop_->Wake();
      while (desktop_->WaitEvent() != platform::Desktop::Outcome::kWoken) {
      }
      return condition();
    });
  }
  // Events before it are dropped.
  WindowEvent Next(Kind kind) {
    EXPECT_TRUE(Await([&] {
      // When no such event has come yet, this empties the queue and the wait goes on. Later events
      // stay for the next call.
      events_.erase(events_.begin(), std::ranges::find(events_, kind, &WindowEvent::kind));
      return !events_.empty();
    }));
    if (events_.empty()) return {};
    const WindowEvent event = events_.front();
    events_.pop_front();
    return event;
  }
  POINT Cursor() {
    POINT position;
    EXPECT_TRUE(desktop_->GetCursorPosition(&position));
    return position;
  }

  XServer display_{"display.log", XServer::Place::kMachine};
  std::unique_ptr<platform::Desktop> desktop_;
  std::unique_ptr<platform::Window> window_;

 private:
  void HandleWindowEvent(const WindowEvent& event) override { events_.push_back(event); }

  std::deque<WindowEvent> events_;
};

TEST_F(RealDesktop, DeliversKeysAndClicks) {
  window_->AcceptText(true);
  display_.Act("key shift+a mousemove 130 90 click 3 click 4");
  EXPECT_EQ(Next(Kind::kCharacter).key, 'A');
  const WindowEvent click = Next(Kind::kMouseDown);
  // The window's corner is at 100, 50, so 130, 90 on the screen is 30, 40 inside it.
  EXPECT_THAT(std::tuple(click.button, click.x, click.y), FieldsAre(2, 30, 40));
  EXPECT_EQ(Next(Kind::kMouseWheel).wheel, 120);
}

// Its repeats go to the window that has the focus.
TEST_F(RealDesktop, TellsAKeyThatWentDownElsewhereFromAPress) {
  const auto other = desktop_->MakeWindow("other", {100, 100}, this);
  other->Show();
  other->TakeFocus();
  EXPECT_TRUE(Await([&] { return other->HasFocus(); }));
  display_.Act("keydown b keydown a");
  EXPECT_FALSE(Next(Kind::kKeyDown).was_down);
  display_.Act("search --name test windowfocus");
  // This drops the key events that the other window got, so the next key down is a repeat in this
  // window, which never saw the press.
  Next(Kind::kFocusGained);
  EXPECT_TRUE(Next(Kind::kKeyDown).was_down);
  display_.Act("keyup a");
  Next(Kind::kKeyUp);
  display_.Act("key a");
  EXPECT_FALSE(Next(Kind::kKeyDown).was_down);
  display_.Act("keyup b key b");
  EXPECT_FALSE(Next(Kind::kKeyDown).was_down) << "it has gone up without a repeat";
}

// What looking around with the mouse stands on.
TEST_F(RealDesktop, TellsOfAllMotionOfAConfinedMouseAndOfNoneOfItsOwn) {
  window_->ConfineCursor(true);
  window_->MoveCursor({320, 240});
  EXPECT_TRUE(Await([&] { return Cursor().x == 420 && Cursor().y == 290; }));

  // The first motion already takes the cursor to the edge, 100 + 640 - 1 = 739, yet the second
  // must still tell of the full 500. Down the screen both count: 290 - 7 - 7 = 276. A raw event
  // caused by MoveCursor would come first here and fail the comparison.
  for (int i = 0; i < 2; ++i) {
    display_.Act("mousemove_relative -- 500 -7");
    const WindowEvent motion = Next(Kind::kRawMouseMoved);
    EXPECT_THAT(std::tuple(motion.x, motion.y), FieldsAre(500, -7));
  }
  EXPECT_THAT(Cursor(), FieldsAre(739, 276));

  window_->ConfineCursor(false);
  display_.Act("mousemove_relative 100 0");
  Next(Kind::kMouseLeft);
}

TEST_F(RealDesktop, FollowsADragOutOfTheWindow) {
  display_.Act("mousemove 130 90 mousedown 1");
  Next(Kind::kMouseDown);
  // Without the capture, the release outside the window would not be sent to it. It is at 90 - 100
  // and 20 - 50, hence the negative position.
  window_->CaptureMouse(true);
  display_.Act("mousemove 90 20 mouseup 1");
  const WindowEvent release = Next(Kind::kMouseUp);
  EXPECT_THAT(std::tuple(release.x, release.y), FieldsAre(-10, -30));
}

TEST_F(RealDesktop, ChangesItsWindowsSize) {
  window_->SetClientSize({800, 600});
  Next(Kind::kResized);
  EXPECT_THAT(window_->NormalClientSize(), FieldsAre(800, 600));
  EXPECT_THAT(window_->FrameRectangle(), FieldsAre(100, 50, 900, 650));
}

// Nobody may be there to click.
TEST_F(RealDesktop, MessageBoxesEndWithARequestToEnd) {
  std::thread asker([] {
    std::this_thread::sleep_for(std::chrono::seconds(1));
    kill(getpid(), SIGTERM);
  });
  // The signal comes while the first box is open and ends it. The second opens after the request
  // and has to return as well, or the test would hang. The window still hears of the request
  // afterwards.
  for (const char* text : {"open by then", "not yet"}) {
    platform::ShowMessageBox(platform::MessageBoxKind::kError, "test", text);
  }
  asker.join();
  Next(Kind::kCloseRequested);
}

TEST_F(RealDesktop, KeepsCopiedText) {
  platform::SetClipboardText("größer");
  EXPECT_EQ(platform::GetClipboardText(), "größer");
}

}  // namespace
}  // namespace zub::test
