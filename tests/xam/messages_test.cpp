// Messages, notifications and tasks; the music player and the small apps.

#include "eventually.h"
#include "xam_fixture.h"
#include "zub/core/log.h"

namespace zub::test {
namespace {

// Calls the exports by name, as a title does, with buffers and request records in guest memory,
// and checks results, last error and written words. A message goes by several routes here: the
// direct calls return the handler's answer, while the request call stores it in the request and
// reports that it is pending. The music tests share the Player fixture, which sends commands, asks
// for the current song and collects what its listener was told. Fillers such as 7 and 77 are set
// beforehand, so that an untouched word can be told from a written one.
constexpr uint32_t kXmp = 0xFA, kXgi = 0xFB, kLiveBase = 0xFC, kXam = 0xFE;

// Here, where the dialogs are linked too.
TEST(ExportRegistry, HasAHandlerForEveryExport) {
  for (const kernel::ExportRegistryEntry& entry : kernel::GetExportRegistry().entries()) {
    EXPECT_TRUE(entry.handler) << entry.name;
  }
}

XAM_TEST(Messages, AreAnsweredDirectlyOrThroughARequest) {
  // The two results differ only in the first row: an app that does not exist is not found
  // directly, but an invalid argument for a request.
  const struct {
    uint32_t app, message, direct, started;
  } kCases[] = {
      {0x12345678, 1, X_E_NOT_FOUND, X_E_INVALID_ARGUMENT},
      {kLiveBase, 0x58046, 0, 0},
      {kLiveBase, 0x58007, 0x80151802, 0x80151802},
      {kLiveBase, 0x58005, X_E_FAIL, X_E_FAIL},
      {kXam, 0x22005, 0, 0},
      {kXgi, 0xB0025, 0, 0},
      {kXgi, 0xB0036, X_E_FAIL, X_E_FAIL},
      {kXgi, 0xB0099, X_E_FAIL, X_E_FAIL},
      {kXgi, 0xB0010, X_E_INVALID_ARGUMENT, X_E_INVALID_ARGUMENT},  // needs a buffer
      {kXmp, 0x7003D, X_E_FAIL, X_E_FAIL},
  };
  SetCategoryLevel(KrnlLogCategory(), spdlog::level::debug);
  for (const auto& [app, message, direct, started] : kCases) {
    SCOPED_TRACE(message);
    EXPECT_EQ(Call("XMsgInProcessCall", app, message, kNull, 0), direct);
    EXPECT_EQ(Call("XMsgSystemProcessCall", app, message, kNull, 0), direct);
    system::XThread::SetCurrentLastError(77);
    EXPECT_EQ(Call("XMsgStartIORequest", app, message, kNull, kNull, 0), started);
    // The 77 set above tells three outcomes apart: an unknown app writes its own error, a failing
    // handler such as 0xB0036 leaves 77 in place, and success clears it to 0.
    EXPECT_EQ(system::XThread::CurrentLastError(), direct == X_E_NOT_FOUND ? X_ERROR_NOT_FOUND
                                                   : direct                ? 77
                                                                           : 0);
    const auto request = NewRequest();
    EXPECT_EQ(Call("XMsgStartIORequestEx", app, message, request, kNull, 0), X_ERROR_IO_PENDING);
    // The Ex call is pending even when the handler fails. Its failure shows in the request alone,
    // as the code twice and a third word of all ones.
    EXPECT_THAT(Outcome(request), ElementsAre(started, started, started ? ~0u : 0));
    EXPECT_EQ(system::XThread::CurrentLastError(), 0);
  }
}

XAM_TEST(Messages, WriteTheirAnswers) {
  // An id and its value, side by side. The message that is given the whole context then writes the
  // same word that the others get by address.
  const uint32_t context = NewWords({0x8001, 0});
  const uint32_t answer = context + 4;
  Words query(19);
  query[17] = answer;
  // The word is reset to 7 before each call, so 7 under written means untouched: the last row
  // succeeds and writes nothing, while the one before it fails and still writes 0.
  const struct {
    uint32_t app, message, buffer, result, written;
  } kCases[] = {
      {kLiveBase, 0x58004, answer, 0, 1},
      {kLiveBase, 0x58006, answer, 0, 1},
      {kXam, 0x20021, NewWords(query), 0, 0},
      {kXgi, 0xB0041, NewWords({0, 0, 0, 0, context}), X_E_FAIL, 0},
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

  // Set before the thread starts, since setting it later could overwrite the completion and leave
  // the wait below without an end.
  request->result = X_ERROR_IO_PENDING;
  EXPECT_EQ(Call("XMsgCancelIORequest", request, 0), 0);
  const auto completer =
      Start([&] { Call("XMsgCompleteIORequest", request, X_ERROR_FUNCTION_FAILED, 5, 16); });
  EXPECT_EQ(Call("XamGetOverlappedResult", request, length), X_ERROR_FUNCTION_FAILED);
  EXPECT_EQ(WordAt(length), 16);
  // The completing call may still be using the request after the waiter has woken, so it has to
  // finish before the record is overwritten.
  Join(completer);

  *request = {.result = X_E_INVALID_ARGUMENT};
  EXPECT_EQ(Call("XamGetOverlappedResult", request, length), X_E_INVALID_ARGUMENT);
  // The 16 is left from the completed request: this record has only a result, and its failure does
  // not write the length.
  EXPECT_EQ(WordAt(length), 16);
  *request = {.result = X_ERROR_IO_PENDING};
  EXPECT_EQ(Call("XamGetOverlappedResult", request, kNull), X_ERROR_IO_INCOMPLETE);
  // A live handle of the wrong kind, a thread in place of an event, is refused instead of waited
  // on.
  request->event = system::XThread::CurrentHandle();
  EXPECT_EQ(Call("XamGetOverlappedResult", request, kNull), X_ERROR_INVALID_HANDLE);
}

XAM_TEST(Notifications, ReachListenersOfTheirAreaAndVersion) {
  // The id's bits from 25 up number the area: 0x0A000001 >> 25 is 5, and 1 << 5 is the 0x20 asked
  // for here. The version lies in the bits from 16 up. Although 25 is asked for, version 10
  // arrives and version 11 does not.
  const uint32_t music = Call("XamNotifyCreateListener", 0x20, 25);
  const uint32_t other = Call("XamNotifyCreateListenerInternal", 0x200, 1, 10);
  kernel_state->BroadcastNotification(0x0A000001, 1);
  kernel_state->BroadcastNotification(0x0A0B0001, 9);  // of version 11
  kernel_state->BroadcastNotification(0x0A0A0002, 2);
  const uint32_t out = NewWords({5, 5});
  // Without a place for the id nothing is taken from the queue: both notifications are still found
  // below.
  EXPECT_EQ(Call("XNotifyGetNext", music, 0, kNull, out + 4), 0);
  // An id picks its notification out of order, ahead of the older 0x0A000001. When it is asked for
  // again, both words are zeroed.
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
    // Stored after stack_size, so a handle other than zero tells the waiting test that the size is
    // known too.
    handle = system::XThread::CurrentHandle();
  });
  const uint32_t out = NewWords({0});
  EXPECT_EQ(Call("XamTaskSchedule", kRunBody, task, 0, out), 0);
  EXPECT_EQ(WordAt(out), 12345);
  // The handle is tested first because zero means that the task has not run yet, and looking up
  // zero could end the wait too early.
  EXPECT_TRUE(Eventually(
      [&] { return handle && !kernel_state->object_table()->ObjectRefForHandle(handle); }));
  EXPECT_GE(stack_size, 0x11000);
}

enum Music : uint32_t {
  kPlay = 0x70002,
  kContinue = 0x70003,
  kPause = 0x70005,
  kNext = 0x70006,
  kPrevious = 0x70007,
  kSetBehavior = 0x70008,
  kGetStatus = 0x70009,
  kGetVolume = 0x7000B,
  kSetVolume = 0x7000C,
  kCreatePlaylist = 0x7000D,
  kGetInfo = 0x7000E,
  kDeletePlaylist = 0x70013,
  kSetController = 0x7001A,
  kGetController = 0x7001B,
  kGetBehavior = 0x70029,
  kGetStorageSize = 0x7002E,
};
constexpr uint32_t kStateChanged = 0x0A000001, kStopped = 0, kPlaying = 1, kPaused = 2;
constexpr uint32_t kBehaviorChanged = 0x0A000002, kControllerChanged = 0x0A000003;

struct Song {
  be_u32 file_path;
  be_u32 title, artist, album, album_artist, genre;
  be_u32 track_number;
  be_u32 duration;
  be_u32 format;
};

// The texts lie within the record in places of 20 units, so the title starts at byte 576 and the
// track number at 776.
struct SongInfo {
  be_u32 handle;
  uint8_t unused_004[572];
  be_u16 title[20];
  be_u16 other_texts[4][20];
  be_u32 track_number;
  be_u32 duration;
  be_u32 format;
};

struct Player : ConsoleWithTitle {
  // Puts the client's number before the arguments: {playlist, 0} reaches the player as {2,
  // playlist, 0}.
  uint32_t Send(uint32_t message, Words arguments = {}) {
    constexpr uint32_t kClient = 2;
    arguments.insert(arguments.begin(), kClient);
    return Call("XMsgInProcessCall", kXmp, message, NewWords(arguments), 0);
  }
  // Answers its storage. The songs' titles are 25 letters long, and they have no other texts.
  uint32_t MakePlaylist(uint32_t count, uint32_t song_handles = kNull) {
    const auto songs = New<Song>(count * sizeof(Song));
    for (uint32_t i = 0; i < count; ++i) {
      songs.get()[i] = {.title = NewWideText(std::u16string(25, u'a' + i)).guest_address(),
                        .track_number = 10 + i,
                        .duration = 20,
                        .format = 30};
    }
    // A playlist is known by the address of the caller's own storage, which comes back through out
    // and is what kPlay and kDeletePlaylist are given.
    const uint32_t storage = NewWords({0}), out = NewWords({0});
    EXPECT_EQ(
        Send(kCreatePlaylist, {storage, 4, songs.guest_address(), count, 0, 0, song_handles, out}),
        0);
    EXPECT_EQ(WordAt(out), storage);
    return storage;
  }
  // A query that fails counts as no song, so a handle left in info by an earlier query is not
  // mistaken for the current one.
  uint32_t CurrentSong() {
    return Send(kGetInfo, {0, info.guest_address()}) ? 0 : info->handle.value();
  }

  const uint32_t listener = CallHere("XamNotifyCreateListener", 0x20, 10);
  const MappedPtr<SongInfo> info = New<SongInfo>();
};

XAM_TEST_ON(Player, Music, StepsThroughAPlaylist) {
  EXPECT_EQ(Send(kNext), X_E_NOT_FOUND);
  // Songs and playlists draw their numbers from one sequence: the lone song leaves 2 for its
  // playlist, and the next three songs get 3, 4 and 5.
  EXPECT_EQ(WordAt(MakePlaylist(1)), 2);
  const uint32_t handles = NewWords({0, 0, 0});
  const uint32_t playlist = MakePlaylist(3, handles);
  EXPECT_THAT(WordsAt(handles, 3), ElementsAre(3, 4, 5));

  // Each step starts from the state the last one left. kPrevious goes from the first song, 3,
  // round to the last, 5, and ends the pause; kNext goes round again to 3. The notifications are a
  // flat list of ids, each followed by its value.
  const struct {
    uint32_t message, song;
    Words notifications;
  } kSteps[] = {
      {kContinue, 0, {kStateChanged, kStopped}},
      {kPlay, 3, {kStateChanged, kPlaying, kBehaviorChanged, 1}},
      {kPause, 3, {kStateChanged, kPaused}},
      {kPrevious, 5, {kStateChanged, kPlaying}},
      {kNext, 3, {kStateChanged, kPlaying}},
      {kDeletePlaylist, 0, {kStateChanged, kStopped}},
  };
  for (const auto& [message, song, notifications] : kSteps) {
    EXPECT_EQ(Send(message, {playlist, 0}), 0) << message;
    EXPECT_EQ(CurrentSong(), song) << message;
    EXPECT_EQ(TakeNotifications(listener), notifications) << message;
  }
  // The playlist is gone, but info still holds the first song from the step before. Its title of
  // 25 letters is cut to the 20 that fit.
  EXPECT_EQ(kernel::ReadWideText(info->title, 20), std::string(20, 'a'));
  EXPECT_EQ(info->track_number, 10);
  EXPECT_EQ(info->duration, 20);
  EXPECT_EQ(info->format, 30);
  EXPECT_EQ(Send(kPlay, {playlist, 0}), X_E_NOT_FOUND);

  EXPECT_EQ(Send(kPlay, {MakePlaylist(0), 0}), 0);
  EXPECT_EQ(Send(kNext), X_E_NOT_FOUND);
  EXPECT_EQ(CurrentSong(), 0);
  // At 36 bytes a song, this count gives a size that does not fit 32 bits.
  EXPECT_EQ(Send(kCreatePlaylist, {0, 4, handles, ~0u, 0, 0, 0, 0}), X_E_INVALID_ARGUMENT);
}

XAM_TEST_ON(Player, Music, KeepsItsSettings) {
  constexpr uint32_t kHalf = 0x3F000000;
  const uint32_t out = NewWords({9, 9, 9});
  Send(kSetBehavior, {1, 2, 3});
  Send(kGetBehavior, {out, kNull, out + 8});
  EXPECT_THAT(WordsAt(out, 3), ElementsAre(1, 9, 3));
  Send(kSetVolume, {kHalf});
  Send(kGetVolume, {out});
  Send(kGetStorageSize, {3, out + 4});
  // Storage takes one word and 128 bytes for each song, 388 bytes for three.
  EXPECT_THAT(WordsAt(out, 2), ElementsAre(kHalf, 4 + 3 * 128));

  // With the controller set this way kPlay still answers success, but the status stays stopped and
  // no change of state is broadcast.
  Send(kSetController, {0, 0});
  EXPECT_EQ(Send(kPlay, {MakePlaylist(1), 0}), 0);
  Send(kGetStatus, {out});
  Send(kGetController, {out + 4, out + 8});
  EXPECT_THAT(WordsAt(out, 3), ElementsAre(kStopped, 0, 0));
  EXPECT_THAT(TakeNotifications(listener), ElementsAre(kBehaviorChanged, 0, kControllerChanged, 1));
}

// The unused words hold the others at their offsets: the handler finds out_count at byte 24 only
// if all eight words are there.
struct EnumerateMessage {
  be_u32 user_index;
  be_u32 unused_04;
  be_u32 enumerator;  // the address of a record whose second word is the handle
  be_u32 buffer;
  be_u32 buffer_size;
  be_u32 unused_14;
  be_u32 out_count;
  be_u32 unused_1c;
};

XAM_TEST(XamApp, EnumeratesWithinTheBuffer) {
  constexpr uint32_t kEnumerate = 0x2000E, kDeviceSize = 80;
  const uint32_t record = NewWords({0, 0}), count = NewWords({0});
  Call("XamContentCreateDeviceEnumerator", 0, 0, 2, kNull, record + 4);
  const uint32_t buffer = NewWords(Words(40, 7));
  const auto message = New<EnumerateMessage>();
  *message = {
      .enumerator = record, .buffer = buffer, .buffer_size = kDeviceSize + 4, .out_count = count};
  const auto enumerate = [&] { return Call("XMsgInProcessCall", kXam, kEnumerate, message, 0); };
  for (const uint32_t device : {1, 2}) {
    EXPECT_EQ(enumerate(), 0);
    EXPECT_EQ(WordAt(buffer), device);
    // The buffer is given as 84 bytes, so one device of 80 fits each time. The four bytes left
    // over are cleared, and the word behind them keeps its 7.
    EXPECT_THAT(WordsAt(buffer + kDeviceSize, 2), ElementsAre(0, 7));
    EXPECT_EQ(WordAt(count), 1);
  }
  EXPECT_EQ(enumerate(), X_E_NO_MORE_FILES);
  *At<be_u32>(record + 4) = NewRequest()->event;
  EXPECT_EQ(enumerate(), X_E_INVALID_ARGUMENT);
}

}  // namespace
}  // namespace zub::test
