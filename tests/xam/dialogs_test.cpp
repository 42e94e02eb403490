// The system's dialogs, with a user who reads and answers them, and without any.

#include "eventually.h"
#include "overlay_fixture.h"
#include "xam_fixture.h"
#include "zub/ui/developer_dialogs.h"

namespace zub::test {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

constexpr uint32_t kSystemInterface = 9;

XAM_TEST(Headless, GivesTheDefaultAnswersBetweenTwoNotifications) {
  const uint32_t listener = Call("XamNotifyCreateListener", 1, 10);
  // Discards what the listener has already received, so that the list below holds the dialog's
  // notifications alone.
  TakeNotifications(listener);
  const uint32_t out = NewWords({7, 7, 7});
  EXPECT_EQ(Call("XamShowMessageBoxUI", 0, 0, 0, 2, NewWords({0, 0}), 1, 0, out, kNull), 0);
  EXPECT_EQ(WordAt(out), 1);
  // Pairs of notification and value: the system's interface appears (1) and goes away (0), even
  // though no dialog is shown.
  EXPECT_THAT(TakeNotifications(listener), ElementsAre(kSystemInterface, 1, kSystemInterface, 0));

  const auto request = NewRequest();
  EXPECT_EQ(Call("XamShowKeyboardUI", 0, 0, NewWideText(u"abcdef"), 0, 0, out, 4, request),
            X_ERROR_IO_PENDING);
  EXPECT_THAT(Outcome(request), ElementsAre(0, 0, 0));
  // The buffer has room for four characters, so "abcdef" is cut to "abc" and a closing zero. The
  // third word still holds its 7, so nothing was written past the end.
  EXPECT_THAT(WordsAt(out, 3), ElementsAre(0x00610062, 0x00630000, 7));
  EXPECT_EQ(Call("XamShowDeviceSelectorUI", 0, 1, 0, 0, out, kNull), 0);
  EXPECT_EQ(WordAt(out), 1);

  EXPECT_EQ(Call("XamShowKeyboardUI", 0, 0, 0, 0, 0, kNull, 4, kNull), X_ERROR_INVALID_PARAMETER);
  // Twice ~0u bytes don't fit into 32 bits, so a size in bytes would wrap around.
  EXPECT_EQ(Call("XamShowKeyboardUI", 0, 0, 0, 0, 0, out, ~0u, kNull), X_ERROR_INVALID_PARAMETER);
  for (const uint32_t buttons : {0u, ~0u}) {
    EXPECT_EQ(Call("XamShowMessageBoxUI", 0, 0, 0, buttons, out, 0, 0, out, kNull),
              X_ERROR_INVALID_PARAMETER);
  }
}

TEST(Headless, DiscErrorEndsTheProcess) {
  // The call doesn't return, so it runs in a child process, which is checked for its exit code and
  // message.
  EXPECT_EXIT(ConsoleWithTitle().CallHere("XamShowDirtyDiscErrorUI", 0), testing::ExitedWithCode(1),
              "FATAL: Disc Read Error");
}

class Dialogs : public OverlayFixture {
 protected:
  // Hands the title the window and the drawer before the body runs, so that its calls have
  // somewhere to show their dialogs.
  void RunWithTitle(const std::function<void()>& body) {
    RunWithDrawer([&] {
      title.surroundings.host_interface = {window->app_context(), window.get(), drawer.get()};
      body();
    });
  }
  template <class Condition>
  void PumpUntil(Condition condition) {
    // This thread plays the part of the UI thread: a title's thread that opens a dialog gets
    // nowhere until the pending functions run here. A failed ASSERT leaves this method alone, not
    // the test that called it.
    ASSERT_TRUE(Eventually([&] {
      window->app_context()->RunPendingUIFunctions(false);
      return condition();
    }));
  }
  void AwaitText(std::string_view text) {
    PumpUntil([&] { return IsActive() && Text().find(text) != text.npos; });
  }
  bool IsActive() { return title.CallHere("XamIsUIActive"); }

  // A message box with three buttons that no label tells apart.
  auto StartMessageBox(std::u16string_view text, uint32_t out, uint32_t request = kNull) {
    // Dear ImGui hides what follows ## in a label and uses it for the identity, so such a label
    // has to be altered before it is drawn.
    const uint32_t label = title.NewWideText(u"a##b").guest_address();
    // Without a request the call blocks until someone answers, so it gets a thread of its own
    // while this one keeps pumping. The text is copied into guest memory before the thread starts,
    // because the view may not live that long.
    return title.Start([=, this, text = title.NewWideText(text)] {
      title.Call("XamShowMessageBoxUI", 0, kNull, text, 3, title.NewWords({0, label, label}), 0, 0,
                 out, request);
    });
  }
  // With a request the call returns at once, so the title's thread can finish before anyone
  // answers. The buffer takes eight characters.
  MappedPtr<XOVERLAPPED> AskForText(std::u16string_view default_text, uint32_t buffer) {
    MappedPtr<XOVERLAPPED> request;
    title.Run([&] {
      request = title.NewRequest();
      title.Call("XamShowKeyboardUI", 0, 0, title.NewWideText(default_text), kNull,
                 title.NewWideText(u"Your name"), buffer, 8, request);
    });
    AwaitText("Cancel");
    return request;
  }
  Words Outcome(MappedPtr<XOVERLAPPED> request) {
    Words outcome;
    title.Run([&] { outcome = title.Outcome(request); });
    return outcome;
  }

  ConsoleWithTitle title;
};

TEST_F(Dialogs, MessageBoxesTakeTurns) {
  RunWithTitle([&] {
    const uint32_t out = title.NewWords({7, 7});
    const auto first = StartMessageBox(u"First \xD800 100%s", out);
    // The lone surrogate becomes U+FFFD, and the percent sign must not be taken for a format.
    AwaitText("First \ufffd 100%s");
    const auto second = StartMessageBox(u"Second", out + 4);
    // Pumps for at least 50 ms, which gives the second box time to appear if it didn't wait for
    // its turn.
    for (int i = 0; i < 10; ++i) PumpUntil([&] { return thread::SleepMicros(5000), true; });
    EXPECT_THAT(Text(), AllOf(HasSubstr("a# #b"), Not(HasSubstr("Second"))));
    EXPECT_TRUE(drawer->wants_input());

    // The buttons are found by their index, as all the labels look alike here; the same index is
    // the answer.
    PointAt("Message Box", {"###1"});
    Click();
    title.Join(first);
    AwaitText("Second");
    PointAt("Message Box", {"###2"});
    Click();
    title.Join(second);
    EXPECT_THAT(title.WordsAt(out, 2), ElementsAre(1, 2));
    EXPECT_FALSE(IsActive());
  });
}

TEST_F(Dialogs, OverlaysThatComeAndGoAnswerNothing) {
  RunWithTitle([&] {
    const uint32_t out = title.NewWords({7});
    const auto asker = StartMessageBox(u"Question", out);
    AwaitText("Question");
    // Another dialog comes and goes above the question, which must neither vanish nor be answered.
    auto console = std::make_unique<ui::ConsoleDialog>(drawer.get(), nullptr);
    EXPECT_THAT(Text(), HasSubstr("Question"));
    console.reset();
    // What Dear ImGui does when a window behind all popups gets the focus.
    ImGui::ClosePopupsOverWindow(nullptr, false);
    EXPECT_THAT(Text(), HasSubstr("Question"));
    Press(VK_RIGHT);
    Press(VK_RETURN);
    title.Join(asker);
    // The keys alone give the answer: the focus starts at button 0 and moves one to the right.
    EXPECT_EQ(title.WordAt(out), 1);
  });
}

TEST_F(Dialogs, KeysAnswerAMessageBox) {
  RunWithTitle([&] {
    const uint32_t out = title.NewWords({7});
    const auto asker = StartMessageBox(u"Question", out);
    AwaitText("Question");
    Press(VK_RIGHT);
    Press(VK_RETURN);
    title.Join(asker);
    EXPECT_EQ(title.WordAt(out), 1);
  });
}

TEST_F(Dialogs, KeyboardGivesWhatIsTypedUnlessItIsCancelled) {
  RunWithTitle([&] {
    // Five words hold ten characters, but the keyboard is told of eight, so the last word has to
    // keep its ~0u.
    const uint32_t buffer = title.NewWords(Words(5, ~0u));
    auto request = AskForText(u"old", buffer);
    Type("hi");
    Press(VK_RETURN);
    EXPECT_THAT(Outcome(request), ElementsAre(0, 0, 0));
    // "hi" replaces the default text instead of being added to it, and zeros fill the rest of the
    // eight characters.
    EXPECT_THAT(title.WordsAt(buffer, 5), ElementsAre(0x00680069, 0, 0, 0, ~0u));

    const std::function<void()> ways_out[] = {
        [&] {
          PointAt("Your name", {"Cancel"});
          Click();
        },
        [&] { Press(VK_ESCAPE); },
    };
    for (const auto& cancel : ways_out) {
      request = AskForText(u"other", buffer);
      cancel();
      // The reason is in the second word while the first stays 0. The buffer keeps "hi" from the
      // round before.
      EXPECT_THAT(Outcome(request), ElementsAre(0, X_ERROR_CANCELLED, 0));
      EXPECT_EQ(title.WideTextAt(buffer), "hi");
    }

    request = AskForText(u"\u65e5\u672c\u8a9e", buffer);  // nine bytes
    PointAt("Your name", {"OK"});
    Click();
    EXPECT_THAT(Outcome(request), ElementsAre(0, 0, 0));
    // The size of eight limits the UTF-8 text as well. Nine bytes don't fit, so the text is cut
    // after the second character, at six bytes, and not in the middle of the third.
    EXPECT_EQ(title.WideTextAt(buffer), "\u65e5\u672c");
  });
}

TEST_F(Dialogs, NobodyWaitsForThemWhenTheProgramEnds) {
  const uint32_t out = title.NewWords({7, 7, 7, 7});
  MappedPtr<XOVERLAPPED> request;
  RunWithTitle([&] {
    request = AskForText(u"", out);
    const auto waiter = StartMessageBox(u"Question", out);
    // Ends the title while the keyboard is open and a message box has been asked for. Both have to
    // fail without an answer, or the join would wait forever.
    title.kernel_state->TerminateTitle();
    title.Join(waiter);
  });
  EXPECT_THAT(Outcome(request), ElementsAre(X_ERROR_FUNCTION_FAILED, X_ERROR_FUNCTION_FAILED, 0));
  // Both dialogs were given this buffer, and neither has written to it.
  EXPECT_EQ(title.WordAt(out), 7);
  EXPECT_FALSE(IsActive());
}

}  // namespace
}  // namespace zub::test
