/*
 * Checks how one drawer shares a window between ImGui dialogs and the game behind them. Dialog
 * draws through a callback, so each test writes its own window inline, while Behind counts the
 * input that gets past the dialogs. MakeButton gives a target of known size whose clicks can be
 * compared with the game's. Dialogs react to input when a frame is painted, so tests call Settle
 * or DeliverPaint before they look at the outcome. The last tests feed a frame rate meter with
 * invented times.
 */
#include <gmock/gmock.h>

#include "overlay_fixture.h"
#include "zub/ui/developer_dialogs.h"

namespace zub::ui {
namespace {

using testing::HasSubstr;

// Takes drawing and dismissal as callbacks, so a test can record an order, or destroy and create
// dialogs in the middle of a frame.
class Dialog final : public ImGuiDialog {
 public:
  explicit Dialog(
      ImGuiDrawer* drawer, std::function<void()> draw = [] {})
      : ImGuiDialog(drawer), draw_(std::move(draw)) {}

  std::function<void()> dismissed = [] {};

 private:
  void OnDraw(ImGuiIO&) override { draw_(); }
  void OnDismissed() override { dismissed(); }

  const std::function<void()> draw_;
};

// The game, behind the overlays.
struct Behind final : WindowInputListener {
  void OnKeyChar(KeyEvent& event) override { characters += static_cast<char>(event.key_code); }
  void OnMouseDown(MouseEvent&) override { ++clicks; }

  std::string characters;
  int clicks = 0;
};

class Drawer : public test::OverlayFixture {
 protected:
  // The top left 200 by 200 are one button.
  std::unique_ptr<Dialog> MakeButton() {
    auto dialog = std::make_unique<Dialog>(drawer.get(), [this] {
      ImGui::SetNextWindowPos({0, 0});
      ImGui::SetNextWindowSize({200, 200});
      ImGui::Begin("window", nullptr, ImGuiWindowFlags_NoDecoration);
      // Button gives true in the frame of its release, so the sum counts full clicks. The negative
      // size stretches it towards the window's far edges.
      clicks += ImGui::Button("button", {-1, -1});
      wheel += ImGui::GetIO().MouseWheel;
      ImGui::End();
    });
    Settle();
    return dialog;
  }

  int clicks = 0;
  float wheel = 0;
};

TEST_F(Drawer, DrawsEveryDialogOnceWhileTheyComeAndGo) {
  RunWithDrawer([&] {
    std::string order;
    auto first = std::make_unique<Dialog>(drawer.get(), [&] { order += 'a'; });
    std::unique_ptr<Dialog> late;
    // Held by no smart pointer, since RequestClose ends its life, here after one drawing. That
    // drawing also destroys a dialog before it and adds one behind it, while the drawer is going
    // through them.
    auto* const closing = new Dialog(drawer.get(), [&] {
      order += 'b';
      first.reset();
      late = std::make_unique<Dialog>(drawer.get(), [&] { order += 'd'; });
    });
    closing->dismissed = [&] { order += '-'; };
    closing->RequestClose();
    auto last = std::make_unique<Dialog>(drawer.get(), [&] { order += 'c'; });
    // The constructor has registered it already; a second time must not draw it twice.
    drawer->RegisterDialog(last.get());
    DeliverPaint();
    DeliverPaint();
    // The first paint gives "ab-cd": the closing dialog is still drawn, then dismissed, and the
    // new one joins at the end. The second gives "cd".
    EXPECT_EQ(order, "ab-cdcd");

    late.reset();
    last.release()->RequestClose();
    DeliverPaint();
    DeliverPaint();
    // With no dialog left, nothing asks for another paint.
    EXPECT_FALSE(DeliverPaint());
  });
}

TEST_F(Drawer, FontTextureFollowsTheImmediateDrawer) {
  test::CountingDrawer other;
  RunWithDrawer([&] {
    const auto dialog = MakeButton();
    drawer->AttachImmediateDrawer(&other);
    Settle();
    EXPECT_EQ(std::pair(immediate_drawer.textures, other.textures), std::pair(0, 1));
    EXPECT_GT(std::exchange(other.draws, 0), 0);
    drawer->AttachImmediateDrawer(nullptr);
    Settle();
    EXPECT_EQ(std::pair(other.textures, other.draws), std::pair(0, 0));
  });
}

TEST_F(Drawer, TakesTheMouseOnlyOverADialog) {
  prepare = [&] {
    // 144 dpi is a scale of 1.5. The display keeps its 1280 logical units, and positions are
    // divided: 330 becomes 220, outside the button, while 270 becomes 180, inside it.
    desktop->dpi = desktop->window_dpi = 144;
    desktop->work_areas = {{0, 0, 2560, 1400}};
  };
  RunWithDrawer([&] {
    const auto dialog = MakeButton();
    const ImGuiIO& io = drawer->AcquireIo();
    EXPECT_EQ(io.DisplaySize.x, 1280);
    const auto use_mouse_at = [&](POINT place) {
      PointAt(place);
      Click();
      Click(3);
      host().Send({.kind = Kind::kMouseWheel, .x = place.x, .y = place.y, .wheel = 120});
      Settle();
    };
    use_mouse_at({330, 150});
    EXPECT_FALSE(drawer->wants_input());
    use_mouse_at({270, 150});
    EXPECT_TRUE(drawer->wants_input());
    EXPECT_EQ(std::pair(io.MousePos.x, io.MousePos.y), std::pair(180.0f, 100.0f));
    EXPECT_EQ(clicks, 1);
    EXPECT_EQ(wheel, 1);
  });
}

TEST_F(Drawer, TakesTheFirstClickWhereThePointerIsOverADialog) {
  RunWithDrawer([&] {
    PointAt({50, 50});
    const auto dialog = MakeButton();
    EXPECT_TRUE(drawer->wants_input()) << "it has opened under the pointer";
    Click();
    EXPECT_EQ(clicks, 1);

    // Each click comes before the next frame.
    Behind game;
    window->AttachInputListener(&game, kGameZOrder);
    // Sets the pointer directly instead of through PointAt, so the press itself must tell whose
    // click it is.
    const auto click_at = [&](POINT place) {
      pointer = place;
      Mouse(Kind::kMouseDown, 1);
      const bool is_dialogs = drawer->wants_input();
      Mouse(Kind::kMouseUp, 1);
      return is_dialogs;
    };
    EXPECT_FALSE(click_at({500, 500}));
    EXPECT_TRUE(click_at({50, 50}));
    Settle();
    EXPECT_EQ(std::pair(clicks, game.clicks), std::pair(2, 1));
  });
}

TEST_F(Drawer, HasNoPointerWhileThatIsHidden) {
  RunWithDrawer([&] {
    Behind game;
    window->AttachInputListener(&game, kGameZOrder);
    PointAt({50, 50});
    const auto dialog = MakeButton();
    ASSERT_TRUE(drawer->wants_input());
    window->ChangeCursorVisibility(CursorVisibility::kHidden);
    EXPECT_FALSE(drawer->wants_input());
    // Moves and clicks with a hidden pointer belong to the game, though they land where the button
    // is.
    PointAt({60, 60});
    Click();
    EXPECT_FALSE(drawer->wants_input());
    EXPECT_EQ(std::pair(clicks, game.clicks), std::pair(0, 1));
    window->ChangeCursorVisibility(CursorVisibility::kVisible);
    EXPECT_TRUE(drawer->wants_input());
  });
}

TEST_F(Drawer, ADragStaysWithWhomItBeganOn) {
  RunWithDrawer([&] {
    const auto dialog = MakeButton();
    // A press outside stays the game's when moved onto the dialog, and one begun on the dialog
    // stays the dialog's when moved out. At release the pointer's place decides again, so the
    // expected value flips.
    for (const bool begins_on_dialog : {false, true}) {
      const POINT places[] = {{50, 50}, {500, 500}};
      PointAt(places[!begins_on_dialog]);
      Mouse(Kind::kMouseDown, 1);
      PointAt(places[begins_on_dialog]);
      EXPECT_EQ(drawer->wants_input(), begins_on_dialog);
      Mouse(Kind::kMouseUp, 1);
      EXPECT_EQ(drawer->wants_input(), !begins_on_dialog);
    }
    // The button may go up over another window.
    PointAt({50, 50});
    Mouse(Kind::kMouseDown, 1);
    Settle();
    // Losing focus ends the drag without a release event: the capture goes, ImGui sees the button
    // up, and no click counts.
    host().Send({.kind = Kind::kFocusLost});
    Settle();
    EXPECT_TRUE(drawer->wants_input());
    EXPECT_FALSE(host().mouse_captured || ImGui::IsAnyMouseDown());
    EXPECT_EQ(clicks, 0);
    Click();
    EXPECT_EQ(clicks, 1);
  });
}

TEST_F(Drawer, DrawsMoreVerticesThanAnIndexCanCount) {
  RunWithDrawer([&] {
    // Four vertices each make 200,000, while a 16-bit index reaches 65,536 of them, so one batch
    // cannot hold them all.
    constexpr int kSquares = 50'000;
    Dialog dialog(drawer.get(), [] {
      ImDrawList& list = *ImGui::GetForegroundDrawList();
      for (int i = 0; i < kSquares; ++i) list.AddRectFilled({1, 1}, {9, 9}, 0xFFFFFFFF);
    });
    DeliverPaint();
    EXPECT_GT(immediate_drawer.draws, 2);
    EXPECT_LE(immediate_drawer.largest_batch, 65536u);
  });
}

TEST_F(Drawer, KeepsDialogsInSightWhenTheWindowShrinks) {
  RunWithDrawer([&] {
    const Dialog dialog(drawer.get(), [] {
      ImGui::SetNextWindowPos({1000, 600}, ImGuiCond_FirstUseEver);
      ImGui::SetNextWindowSize({200, 100}, ImGuiCond_FirstUseEver);
      ImGui::Begin("dialog");
      ImGui::End();
    });
    Settle();
    Resize({640, 360});
    Settle();
    const ImGuiWindow& shown = *ImGui::FindWindowByName("dialog");
    // 640 - 200 = 440 and 360 - 100 = 260, which is just far enough for the whole dialog to fit.
    EXPECT_EQ(std::pair(shown.Pos.x, shown.Pos.y), std::pair(440.0f, 260.0f));
  });
}

TEST_F(Drawer, CentresADialogThatOpensWhileTheWindowShrinks) {
  RunWithDrawer([&] {
    const Dialog dialog(drawer.get(), [] {
      ImGui::OpenPopup("question");
      if (!ImGui::BeginPopupModal("question", nullptr, ImGuiWindowFlags_AlwaysAutoResize)) return;
      ImGui::Dummy({200, 100});
      ImGui::EndPopup();
    });
    // A single paint, so the popup is still finding its size when the window shrinks.
    DeliverPaint();
    Resize({640, 360});
    Settle();
    const ImVec2 centre = ImGui::FindWindowByName("question")->Rect().GetCenter();
    EXPECT_NEAR(centre.x, 320, 1);
    EXPECT_NEAR(centre.y, 180, 1);
  });
}

TEST_F(Drawer, FollowsTheLatestFinger) {
  // The desktop turns fingers into the mouse, so they are given to the window itself.
  struct TouchScreen : Window {
    // Naming OnTouchEvent through a derived class gives a member pointer that works on a plain
    // Window, although the method itself is not open to callers.
    static void Send(Window& window, TouchEvent::Action action, int32_t finger, float place) {
      TouchEvent event(&window);
      event.action = action, event.pointer_id = finger, event.x = event.y = place;
      (window.*&TouchScreen::OnTouchEvent)(event);
    }
  };
  RunWithDrawer([&] {
    using enum TouchEvent::Action;
    const auto dialog = MakeButton();
    const auto touch = [&](TouchEvent::Action action, int32_t finger, float place) {
      TouchScreen::Send(*window, action, finger, place);
      Settle();
    };
    touch(kDown, 1, 100);
    // Finger 2 was never down, so its lift must not release what finger 1 holds.
    touch(kUp, 2, 100);
    EXPECT_EQ(clicks, 0);
    touch(kUp, 1, 100);
    EXPECT_EQ(clicks, 1);
    touch(kDown, 1, 100);
    touch(kMove, 1, 300);
    touch(kUp, 1, 300);
    EXPECT_EQ(clicks, 1);
    EXPECT_FALSE(drawer->wants_input());
  });
}

TEST_F(Drawer, LeavesNothingHeldWhenTheLastDialogGoes) {
  RunWithDrawer([&] {
    auto dialog = MakeButton();
    PointAt({50, 50});
    Mouse(Kind::kMouseDown, 1);
    host().Send({.kind = Kind::kKeyDown, .key = VK_CONTROL});
    Settle();
    // Sent without a frame after it, so this key is still waiting when the dialog goes. The next
    // dialog must not get it.
    host().Send({.kind = Kind::kKeyDown, .key = 'A'});
    EXPECT_TRUE(host().mouse_captured && ImGui::GetIO().KeyCtrl);
    dialog.reset();
    EXPECT_FALSE(host().mouse_captured || drawer->wants_input());

    dialog = MakeButton();
    EXPECT_FALSE(ImGui::IsAnyMouseDown() || ImGui::GetIO().KeyCtrl || ImGui::IsKeyDown(ImGuiKey_A));
    EXPECT_EQ(clicks, 0);
  });
}

TEST_F(Drawer, ADialogHearsNothingOfAKeyThatHasOpenedIt) {
  RunWithDrawer([&] {
    std::string text(8, 0);
    int answers = 0;
    const auto ask = [&] {
      ImGui::Begin("question");
      if (!ImGui::IsAnyItemActive()) ImGui::SetKeyboardFocusHere();
      answers += ImGui::InputText("##text", text.data(), text.size(),
                                  ImGuiInputTextFlags_EnterReturnsTrue);
      ImGui::End();
    };
    // Sends a fresh press and two repeats, each with its character; the three together may give
    // one answer.
    const auto hold = [&](uint16_t key, char16_t character) {
      for (const bool repeats : {false, true, true}) {
        host().Send({.kind = Kind::kKeyDown, .key = key, .was_down = repeats});
        host().Send({.kind = Kind::kCharacter, .key = character});
        Settle();
      }
    };
    auto first = std::make_unique<Dialog>(drawer.get(), ask);
    Settle();
    hold(VK_RETURN, 13);
    EXPECT_EQ(std::exchange(answers, 0), 1);
    // The next one is there before the first has gone.
    auto second = std::make_unique<Dialog>(drawer.get(), ask);
    first.reset();
    // Return is still held from the first dialog. Neither the passing time nor the repeat that
    // follows may answer the second question.
    for (int i = 0; i < 60; ++i) DeliverPaint();
    host().Send({.kind = Kind::kKeyDown, .key = VK_RETURN, .was_down = true});
    Settle();
    EXPECT_EQ(answers, 0);
    // A repeat whose first press this dialog never saw is ignored along with its character, until
    // the key goes up.
    host().Send({.kind = Kind::kKeyDown, .key = VK_SPACE, .was_down = true});
    Type(" ");
    EXPECT_STREQ(text.c_str(), "");
    host().Send({.kind = Kind::kKeyUp, .key = VK_SPACE});
    Type("a");
    EXPECT_STREQ(text.c_str(), "a");
  });
}

TEST_F(Drawer, KeepsCharactersOnlyWhileADialogTakesText) {
  Behind game;
  RunWithDrawer([&] {
    window->AttachInputListener(&game, 0);
    const auto dialog = MakeButton();
    Type("a");
    EXPECT_FALSE(host().accepts_text);
    {
      ConsoleDialog console(drawer.get(), nullptr);
      Type("b");
      EXPECT_TRUE(host().accepts_text);
    }
    Settle();
    EXPECT_FALSE(host().accepts_text);
    EXPECT_EQ(game.characters, "a");
  });
}

TEST_F(Drawer, MessageBoxWakesItsWaiterHoweverItEnds) {
  // Three endings: the button, a popup closed behind the dialog's back, and the end of the drawer,
  // which comes last because the others need it.
  const std::function<void()> ends[] = {
      [&] {
        PointAt("Title", {"OK"});
        Click();
      },
      [&] {
        ImGui::ClosePopupToLevel(0, true);
        Settle();
      },
      [&] { drawer.reset(); },
  };
  RunWithDrawer([&] {
    for (const auto& end : ends) {
      DialogCloseWaiter waiter;
      MessageBoxDialog::ShowMessageBox(drawer.get(), "Title", "Body")->RegisterCloseWaiter(waiter);
      EXPECT_THAT(Text(), HasSubstr("OK"));
      PointAt({0, 0});
      EXPECT_TRUE(drawer->wants_input());
      end();
      EXPECT_TRUE(waiter.Wait());
    }
  });
}

TEST_F(Drawer, FrameRateIsMeasuredOverHalfASecond) {
  using std::chrono::milliseconds;
  FrameRateMeter meter;
  const FrameRateMeter::Clock::time_point start;
  EXPECT_FALSE(meter.Measure(100, start));
  EXPECT_FALSE(meter.Measure(110, start + milliseconds(499)));
  RunWithDrawer([&] {
    DebugOverlayDialog dialog(drawer.get(), nullptr);
    EXPECT_THAT(Text(), testing::AllOf(HasSubstr("build: "), testing::Not(HasSubstr("Guest"))));
    // 20 frames in 500 ms make 40 per second, or 25 ms each. Count and time are the same at each
    // paint, so measuring again must not disturb the result.
    dialog.ChangeStatsSource([&] { return meter.Measure(120, start + milliseconds(500)); });
    EXPECT_THAT(Text(), HasSubstr("Guest: 40.0 FPS (25.00 ms)"));
  });
  EXPECT_EQ(meter.Measure(120, start + milliseconds(2500))->frames_per_second, 0);
}

TEST(FrameRateMeter, IsSteadyWhenFramesAreSlowerThanPaints) {
  FrameRateMeter meter;
  // Eight paints fall on each frame of 160 ms. Half a second is no multiple of that, so merely
  // counting the frames within it would swing between 3 and 4; the result must stay at 160.
  for (int millis = 0; millis < 5000; millis += 20) {
    const FrameRateMeter::Clock::time_point now{std::chrono::milliseconds(millis)};
    const std::optional<FrameStats> stats = meter.Measure(millis / 160, now);
    if (millis < 1000) continue;
    ASSERT_DOUBLE_EQ(stats.value().frame_milliseconds, 160) << millis;
  }
}

}  // namespace
}  // namespace zub::ui
