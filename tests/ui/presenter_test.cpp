/*
 * Checks how guest frames and overlay drawers reach the screen. A mailbox hands frames across
 * threads, a list paints drawers by z-order, and a scripted presenter ties both to a window and
 * logs its connects and paints as text. Most UiPresenter tests start from RunAttached, then
 * refresh, resize or deliver paints and compare the log. Reading the log empties it, so an
 * expectation covers what came after the previous reading.
 */
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "eventually.h"
#include "scripted_presenter.h"
#include "set_flag.h"
#include "window_fixture.h"

namespace zub::ui {
namespace {

using test::ScriptedPresenter;
using testing::ElementsAre;
using testing::IsEmpty;
using ConnectResult = ScriptedPresenter::ConnectResult;
using PaintResult = ScriptedPresenter::PaintResult;

// Frame numbers double as publish counts, because the producer publishes once per frame starting
// at 1. That lets the consumer compare a width with a count.
TEST(UiMailbox, NeverWritesWhatIsReadAndHandsOutTheNewest) {
  constexpr uint32_t kFrames = 100000;
  GuestOutputMailbox mailbox;
  std::array<std::atomic<uint32_t>, GuestOutputMailbox::kSlotCount> images{};
  std::thread producer([&] {
    for (uint32_t frame = 1; frame <= kFrames; ++frame) {
      images[mailbox.refresh_slot()] = frame;
      mailbox.Publish({.frontbuffer_width = frame});
    }
  });
  for (uint64_t published = 0; published < kFrames && !testing::Test::HasFailure();) {
    // Read before Consume. If the count says 7, frame 7 is already out and Consume must return 7
    // or newer; read afterwards, the count could be ahead of a correct result.
    published = mailbox.publish_count();
    const auto consumed = mailbox.Consume();
    EXPECT_GE(consumed.info.frontbuffer_width, published);
    EXPECT_EQ(images[consumed.slot], consumed.info.frontbuffer_width);
  }
  producer.join();
}

struct Drawer final : UIDrawer {
  void PaintUI(UIDrawContext&) override {
    if (during_paint) during_paint();
  }

  std::function<void()> during_paint;
};

// Painting goes up in z-order and, among equals, in order of attachment: drawer 3 put at 20
// follows drawer 1. Put at 15, it is below the point already reached and is left out of this
// paint. Moving drawer 0 to 40 does not paint it twice.
TEST(UiDrawerList, PaintsEachOnceWhateverTheyDoToIt) {
  using Change = std::function<void(UIDrawerList&, std::array<Drawer, 4>&)>;
  // Drawers 0, 1 and 2 are at 10, 20 and 30, and drawer 1 makes the change.
  const std::pair<Change, std::string> cases[] = {
      {[](auto& list, auto& drawers) { list.Detach(&drawers[1]); }, "012"},
      {[](auto& list, auto& drawers) { list.Detach(&drawers[2]); }, "01"},
      {[](auto& list, auto& drawers) { list.Attach(&drawers[0], 40); }, "012"},
      {[](auto& list, auto& drawers) { list.Attach(&drawers[2], 25); }, "012"},
      {[](auto& list, auto& drawers) { list.Attach(&drawers[3], 20); }, "0132"},
      {[](auto& list, auto& drawers) { list.Attach(&drawers[3], 30); }, "0123"},
      {[](auto& list, auto& drawers) { list.Attach(&drawers[3], 15); }, "012"},
  };
  ScriptedPresenter presenter;
  UIDrawContext context(presenter, 1, 1);
  for (const auto& test : cases) {
    UIDrawerList list;
    std::array<Drawer, 4> drawers;
    std::string order;
    for (int i = 0; i < 4; ++i) {
      drawers[i].during_paint = [&, i] {
        order += '0' + i;
        if (i == 1) test.first(list, drawers);
      };
    }
    for (const int i : {2, 0, 1}) list.Attach(&drawers[i], 10 + 10 * i);
    list.Paint(context);
    EXPECT_EQ(order, test.second);
  }
}

class UiPresenter : public test::WindowFixture {
 protected:
  // Frame 0 means no guest output yet. Checking the first connect and paint also takes them out of
  // the log before body runs.
  void RunAttached(const std::function<void()>& body) {
    Run([&] {
      window->Open();
      window->AttachPresenter(&presenter);
      DeliverPaint();
      EXPECT_THAT(Calls(), ElementsAre("connect 1280", "paint 0"));
      body();
    });
  }

  // Paints name the frame by its width.
  bool Refresh(uint32_t width, bool succeeds = true) {
    return presenter.RefreshGuestOutput(width, 1, 1, 1, [=](auto&) { return succeeds; });
  }
  std::vector<std::string> Calls() { return presenter.TakeCalls(); }

  // Declared before presenter, so it outlives the callback that appends to it.
  std::vector<std::pair<bool, bool>> losses;
  ScriptedPresenter presenter{
      [this](bool own_fault, bool on_ui_thread) { losses.emplace_back(own_fault, on_ui_thread); }};
  Drawer drawer;
};

// Width 0 stands for no output. Refresh returns false for it even after frame 5, where the first
// blank is painted and the second changes nothing. The two publishes counted are frame 5 and that
// blank; the failed frame 6 adds none.
TEST_F(UiPresenter, PaintsOnlyWhatIsNew) {
  RunAttached([&] {
    EXPECT_FALSE(Refresh(0));
    EXPECT_TRUE(Refresh(5));
    EXPECT_FALSE(Refresh(6, false));
    host().Send(platform::WindowEvent::Kind::kPaint);
    presenter.PaintOnUIThread(true);
    EXPECT_FALSE(Refresh(0));
    EXPECT_FALSE(Refresh(0));
    EXPECT_THAT(Calls(), ElementsAre("paint 5", "paint 5", "paint 0"));
    EXPECT_EQ(presenter.publish_count(), 2u);
    EXPECT_FALSE(DeliverPaint());
  });
}

TEST_F(UiPresenter, LeavesPaintingToTheUIThreadWhenItHasTo) {
  const std::function<void(bool)> reasons[] = {
      [&](bool on) {
        on ? presenter.AttachUIDrawerFromUIThread(&drawer, 0)
           : presenter.DetachUIDrawerFromUIThread(&drawer);
      },
      [&](bool on) {
        presenter.is_host_paced = on;
        Resize({on ? 640 : 1280, 720});
      },
      [&](bool on) {
        test::SetFlag("host_present_from_non_ui_thread", on ? "false" : "true");
        presenter.PaintOnUIThread(false);
      },
  };
  RunAttached([&] {
    for (const auto& set_reason : reasons) {
      set_reason(true);
      DeliverPaint();
      Calls();
      // Neither refresh paints on the spot. The next UI paint shows frame 2 alone, so frame 1 is
      // skipped, not queued.
      Refresh(1);
      Refresh(2);
      EXPECT_THAT(Calls(), IsEmpty());
      DeliverPaint();
      EXPECT_THAT(Calls(), ElementsAre(testing::StartsWith("paint 2")));

      set_reason(false);
      DeliverPaint();
      Calls();
      Refresh(3);
      EXPECT_THAT(Calls(), ElementsAre("paint 3"));
    }
  });
}

// A paint must follow the last detach, or the drawer's picture would stay on screen. That holds as
// well when the drawer detaches itself during its own paint.
TEST_F(UiPresenter, PaintsOverTheLastDrawer) {
  RunAttached([&] {
    presenter.AttachUIDrawerFromUIThread(&drawer, 0);
    DeliverPaint();
    presenter.DetachUIDrawerFromUIThread(&drawer);
    DeliverPaint();
    drawer.during_paint = [&] { presenter.DetachUIDrawerFromUIThread(&drawer); };
    presenter.AttachUIDrawerFromUIThread(&drawer, 0);
    while (DeliverPaint()) {
    }
    EXPECT_THAT(Calls(), ElementsAre("paint 0 ui", "paint 0", "paint 0 ui", "paint 0"));
  });
}

// A drawer that asks for a repaint in each paint is held back: ten rounds take over 100 ms. Once
// guest frames arrive they drive the painting, and the drawer's request adds no paint between
// them.
TEST_F(UiPresenter, DrawersRepaintAtThePaceOfTheMonitorOrOfTheGame) {
  using Clock = std::chrono::steady_clock;
  RunAttached([&] {
    drawer.during_paint = [&] { presenter.RequestUIPaintFromUIThread(); };
    presenter.AttachUIDrawerFromUIThread(&drawer, 0);
    const Clock::time_point start = Clock::now();
    for (int i = 0; i < 10; ++i) EXPECT_TRUE(test::Eventually([&] { return DeliverPaint(); }));
    EXPECT_GT(Clock::now() - start, std::chrono::milliseconds(100));

    // Three blanks pass at least. A busy machine gets several tries.
    const auto game_sets_the_pace = [&] {
      bool does = true;
      for (int frame = 1; frame <= 10; ++frame) {
        Refresh(frame);
        EXPECT_TRUE(DeliverPaint());
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        // The &= evaluates DeliverPaint even after does has become false, so a stray paint does
        // not spill into the next frame.
        does &= !DeliverPaint();
      }
      return does;
    };
    EXPECT_TRUE(test::Eventually(game_sets_the_pace));
  });
}

TEST_F(UiPresenter, PaintsNothingWithoutASizeOrAConnection) {
  RunAttached([&] {
    presenter.AttachUIDrawerFromUIThread(&drawer, 0);
    Resize({0, 0});
    Refresh(1);
    DeliverPaint();
    EXPECT_FALSE(DeliverPaint());
    for (const auto result :
         {ConnectResult::kRetryLater, ConnectResult::kUnusable, ConnectResult::kConnected}) {
      presenter.connect_result = result;
      // The width tells the attempts apart: 102 is kRetryLater, which lets the next resize try
      // again, and 103 is kUnusable, after which the resize to 100 tries nothing.
      Resize({100 + static_cast<LONG>(result), 100});
      presenter.PaintOnUIThread(true);
    }
    EXPECT_THAT(Calls(), ElementsAre("disconnect", "connect 102", "connect 103"));

    // Another surface is tried again.
    window->AttachPresenter(nullptr);
    window->AttachPresenter(&presenter);
    DeliverPaint();
    EXPECT_THAT(Calls(), ElementsAre("connect 100", "paint 1 ui"));
  });
}

// Results are used up in order, one per paint. Frame 1 is shown but outdated, so a connect
// follows; frame 2 is not presented, so it is painted again after another connect.
TEST_F(UiPresenter, ConnectsAnewWhenAPresentSaysSo) {
  RunAttached([&] {
    presenter.paint_results = {PaintResult::kPresentedOutdated, PaintResult::kNotPresentedReconnect,
                               PaintResult::kPresentedOutdated};
    Refresh(1);
    Refresh(2);
    while (DeliverPaint()) {
    }
    // The last one is outdated from the start, which no further connection would mend.
    EXPECT_THAT(Calls(),
                ElementsAre("paint 1", "connect 1280", "paint 2", "connect 1280", "paint 2"));
  });
}

// The second flag names the path taken, not the thread: Refresh reports false although it runs on
// the same thread as PaintOnUIThread here.
TEST_F(UiPresenter, ReportsALostDevice) {
  RunAttached([&] {
    presenter.paint_results = {PaintResult::kDeviceRemoved, PaintResult::kDeviceReset};
    Refresh(1);
    presenter.PaintOnUIThread(true);
    EXPECT_THAT(losses, ElementsAre(std::pair(false, false), std::pair(true, true)));
  });
}

TEST_F(UiPresenter, LeavesItsWindowWhenItGoes) {
  Run([&] {
    window->Open();
    // The temporary presenter dies at the end of this statement, so its destructor has to clear
    // the window's pointer.
    window->AttachPresenter(std::make_unique<ScriptedPresenter>().get());
    EXPECT_EQ(window->presenter(), nullptr);
  });
}

}  // namespace
}  // namespace zub::ui
