// Messages, notifications and tasks; the music player and the small apps.

#include "eventually.h"
#include "xam_fixture.h"
#include "zub/core/log.h"

namespace zub::test {
namespace {

constexpr uint32_t kXmp = 0xFA, kXgi = 0xFB, kLiveBase = 0xFC, kXam = 0xFE;

// Here, where the dialogs are linked too.
TEST(ExportRegistry, HasAHandlerForEveryExport) {
  for (const kernel::ExportRegistryEntry& entry : kernel::GetExportRegistry().entries()) {
    EXPECT_TRUE(entry.handler) << entry.name;
  }
}

XAM_TEST(Messages, AreAnsweredDirectlyOrThroughARequest) {
  const struct {
    uint32_t app, message, direct, started;
  } kCases[] = {
      {0x12345678, 1, 0x80070490, 0x80070057},
      {kLiveBase, 0x58046, 0, 0},
      {kLiveBase, 0x58007, 0x80151802, 0x80151802},
      {kLiveBase, 0x58005, 0x80004005, 0x80004005},
      {kXam, 0x22005, 0, 0},
      {kXgi, 0xB0025, 0, 0},
      {kXgi, 0xB0036, 0x80004005, 0x80004005},
      {kXgi, 0xB0099, 0x80004005, 0x80004005},
      {kXgi, 0xB0010, 0x80070057, 0x80070057},  // needs a buffer
      {kXmp, 0x7003D, 0x80004005, 0x80004005},
  };
  SetCategoryLevel(KrnlLogCategory(), spdlog::level::debug);
  for (const auto& [app, message, direct, started] : kCases) {
    SCOPED_TRACE(message);
    EXPECT_EQ(Call("XMsgInProcessCall", app, message, kNull, 0), direct);
    EXPECT_EQ(Call("XMsgSystemProcessCall", app, message, kNull, 0), direct);
    system::XThread::SetCurrentLastError(77);
    EXPECT_EQ(Call("XMsgStartIORequest", app, message, kNull, kNull, 0), started);
    EXPECT_EQ(system::XThread::CurrentLastError(), direct == 0x80070490 ? 1168 : direct ? 77 : 0);
    const auto request = NewRequest();
    EXPECT_EQ(Call("XMsgStartIORequestEx", app, message, request, kNull, 0), 997);
    EXPECT_THAT(Outcome(request), ElementsAre(started, started, started ? ~0u : 0));
    EXPECT_EQ(system::XThread::CurrentLastError(), 0);
  }
}

XAM_TEST(Messages, WriteTheirAnswers) {
  const uint32_t context = NewWords({0x8001, 0});
  const uint32_t answer = context + 4;
  Words query(19);
  query[17] = answer;
  const struct {
    uint32_t app, message, buffer, result, written;
  } kCases[] = {
      {kLiveBase, 0x58004, answer, 0, 1},
      {kLiveBase, 0x58006, answer, 0, 1},
      {kXam, 0x20021, NewWords(query), 0, 0},
      {kXgi, 0xB0041, NewWords({0, 0, 0, 0, context}), 0x80004005, 0},
      {kXgi, 0xB0025, answer, 0, 7},
  };
  SetCategoryLevel(KrnlLogCategory(), spdlog::level::debug);
  for (const auto& [app, message, buffer, result, written] : kCases) {
    *At<be_u32>(answer) = 7;
    EXPECT_EQ(Call("XMsgInProcessCall", app, message, buffer, 0), result) << message;
    EXPECT_EQ(WordAt(answer), written) << message;
  }
}

XAM_TEST(Requests, AreWaitedForOnlyWhileTheyArePending) {
  const uint32_t length = NewWords({7});
  const auto request = NewRequest();
  EXPECT_EQ(Call("XMsgCancelIORequest", request, 1), 0);  // its event is not set

  request->result = 997;
  EXPECT_EQ(Call("XMsgCancelIORequest", request, 0), 0);
  const auto completer = Start([&] { Call("XMsgCompleteIORequest", request, 1627, 5, 16); });
  EXPECT_EQ(Call("XamGetOverlappedResult", request, length), 1627);
  EXPECT_EQ(WordAt(length), 16);
  Join(completer);

  *request = {.result = 0x80070057};
  EXPECT_EQ(Call("XamGetOverlappedResult", request, length), 0x80070057);
  EXPECT_EQ(WordAt(length), 16);
  *request = {.result = 997};
  EXPECT_EQ(Call("XamGetOverlappedResult", request, kNull), 996);
  request->event = system::XThread::CurrentHandle();
  EXPECT_EQ(Call("XamGetOverlappedResult", request, kNull), 6);
}

XAM_TEST(Notifications, ReachListenersOfTheirAreaAndVersion) {
  const uint32_t music = Call("XamNotifyCreateListener", 0x20, 25);
  const uint32_t other = Call("XamNotifyCreateListenerInternal", 0x200, 1, 10);
  kernel_state->BroadcastNotification(0x0A000001, 1);
  kernel_state->BroadcastNotification(0x0A0B0001, 9);  // of version 11
  kernel_state->BroadcastNotification(0x0A0A0002, 2);
  const uint32_t out = NewWords({5, 5});
  EXPECT_EQ(Call("XNotifyGetNext", music, 0, kNull, out + 4), 0);
  EXPECT_EQ(Call("XNotifyGetNext", music, 0x0A0A0002, out, out + 4), 1);
  EXPECT_THAT(WordsAt(out, 2), ElementsAre(0x0A0A0002, 2));
  EXPECT_EQ(Call("XNotifyGetNext", music, 0x0A0A0002, out, out + 4), 0);
  EXPECT_THAT(WordsAt(out, 2), ElementsAre(0, 0));
  EXPECT_THAT(TakeNotifications(music), ElementsAre(0x0A000001, 1));
  EXPECT_THAT(TakeNotifications(other), IsEmpty());
  EXPECT_THAT(TakeNotifications(system::XThread::CurrentHandle()), IsEmpty());
}

XAM_TEST(Tasks, RunOnAThreadThatLeavesNothingBehind) {
  std::atomic<uint32_t> stack_size = 0, handle = 0;
  const uint32_t task = AddBody([&] {
    stack_size =
        system::XThread::Current()->stack_base() - system::XThread::Current()->stack_limit();
    handle = system::XThread::CurrentHandle();
  });
  const uint32_t out = NewWords({0});
  EXPECT_EQ(Call("XamTaskSchedule", kRunBody, task, 0, out), 0);
  EXPECT_EQ(WordAt(out), 12345);
  EXPECT_TRUE(Eventually(
      [&] { return handle && !kernel_state->object_table()->ObjectRefForHandle(handle); }));
  EXPECT_GE(stack_size, 0x11000);
}

struct Player : ConsoleWithTitle {
  uint32_t Send(uint32_t message, Words arguments = {}) {
    arguments.insert(arguments.begin(), 2);
    return Call("XMsgInProcessCall", kXmp, message, NewWords(arguments), 0);
  }
  // Answers its storage. The songs' titles are 25 letters long, and they have no other texts.
  uint32_t MakePlaylist(uint32_t count, uint32_t song_handles = kNull) {
    Words songs;
    for (uint32_t i = 0; i < count; ++i) {
      const uint32_t title = NewWideText(std::u16string(25, u'a' + i)).guest_address();
      songs.insert(songs.end(), {0, title, 0, 0, 0, 0, 10 + i, 20, 30});
    }
    const uint32_t storage = NewWords({0}), out = NewWords({0});
    EXPECT_EQ(Send(0x7000D, {storage, 4, NewWords(songs), count, 0, 0, song_handles, out}), 0);
    EXPECT_EQ(WordAt(out), storage);
    return storage;
  }
  uint32_t CurrentSong() { return Send(0x7000E, {0, info}) ? 0 : WordAt(info); }

  const uint32_t listener = CallHere("XamNotifyCreateListener", 0x20, 10);
  const uint32_t info = New<uint8_t>(788).guest_address();
};

XAM_TEST_ON(Player, Music, StepsThroughAPlaylist) {
  EXPECT_EQ(Send(0x70006), 0x80070490);
  EXPECT_EQ(WordAt(MakePlaylist(1)), 2);
  const uint32_t handles = NewWords({0, 0, 0});
  const uint32_t playlist = MakePlaylist(3, handles);
  EXPECT_THAT(WordsAt(handles, 3), ElementsAre(3, 4, 5));

  const struct {
    uint32_t message, song;
    Words notifications;
  } kSteps[] = {
      {0x70003, 0, {0x0A000001, 0}},                 // continue
      {0x70002, 3, {0x0A000001, 1, 0x0A000002, 1}},  // play
      {0x70005, 3, {0x0A000001, 2}},                 // pause
      {0x70007, 5, {0x0A000001, 1}},                 // previous
      {0x70006, 3, {0x0A000001, 1}},                 // next
      {0x70013, 0, {0x0A000001, 0}},                 // delete
  };
  for (const auto& [message, song, notifications] : kSteps) {
    EXPECT_EQ(Send(message, {playlist, 0}), 0) << message;
    EXPECT_EQ(CurrentSong(), song) << message;
    EXPECT_EQ(TakeNotifications(listener), notifications) << message;
  }
  EXPECT_EQ(WideTextAt(info + 576), std::string(20, 'a'));
  EXPECT_THAT(WordsAt(info + 776, 3), ElementsAre(10, 20, 30));
  EXPECT_EQ(Send(0x70002, {playlist, 0}), 0x80070490);

  EXPECT_EQ(Send(0x70002, {MakePlaylist(0), 0}), 0);
  EXPECT_EQ(Send(0x70006), 0x80070490);
  EXPECT_EQ(CurrentSong(), 0);
  EXPECT_EQ(Send(0x7000D, {0, 4, handles, ~0u, 0, 0, 0, 0}), 0x80070057);
}

XAM_TEST_ON(Player, Music, KeepsItsSettings) {
  const uint32_t out = NewWords({9, 9, 9});
  Send(0x70008, {1, 2, 3});
  Send(0x70029, {out, kNull, out + 8});
  EXPECT_THAT(WordsAt(out, 3), ElementsAre(1, 9, 3));
  Send(0x7000C, {0x3F000000});
  Send(0x7000B, {out});
  Send(0x7002E, {3, out + 4});
  EXPECT_THAT(WordsAt(out, 2), ElementsAre(0x3F000000, 0x184));

  Send(0x7001A, {0, 0});
  EXPECT_EQ(Send(0x70002, {MakePlaylist(1), 0}), 0);
  Send(0x70009, {out});
  Send(0x7001B, {out + 4, out + 8});
  EXPECT_THAT(WordsAt(out, 3), ElementsAre(0, 0, 0));
  EXPECT_THAT(TakeNotifications(listener), ElementsAre(0x0A000002, 0, 0x0A000003, 1));
}

XAM_TEST(XamApp, EnumeratesWithinTheBuffer) {
  const uint32_t record = NewWords({0, 0}), count = NewWords({0});
  Call("XamContentCreateDeviceEnumerator", 0, 0, 2, kNull, record + 4);
  const uint32_t buffer = NewWords(Words(40, 7));
  const uint32_t message = NewWords({0, 0, record, buffer, 84, 0, count, 0});
  for (const uint32_t device : {1, 2}) {
    EXPECT_EQ(Call("XMsgInProcessCall", kXam, 0x2000E, message, 0), 0);
    EXPECT_EQ(WordAt(buffer), device);
    EXPECT_THAT(WordsAt(buffer + 80, 2), ElementsAre(0, 7));
    EXPECT_EQ(WordAt(count), 1);
  }
  EXPECT_EQ(Call("XMsgInProcessCall", kXam, 0x2000E, message, 0), 0x80070012);
  *At<be_u32>(record + 4) = NewRequest()->event;
  EXPECT_EQ(Call("XMsgInProcessCall", kXam, 0x2000E, message, 0), 0x80070057);
}

}  // namespace
}  // namespace zub::test
