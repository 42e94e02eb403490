/*
 * Keeps the state of a music player and answers the messages that control it. DispatchMessageSync
 * slows down pollers, takes the global mutex and lets DispatchLocked pick the handler for the
 * message. Creating a playlist copies it out of guest memory and leaves its handle in the title's
 * storage, where playing and deleting look it up again. Play, pause, stop and skip just change the
 * state, the active playlist and the song index, then broadcast the state to listeners. The active
 * playlist is a pointer into playlists_, so it has to be dropped before its entry is erased.
 */
#include "xam/apps/xmp_app.h"

#include <algorithm>
#include <bit>

#include "xam/apps/messages.h"
#include "xam/notifications.h"
#include "zub/core/global_mutex.h"
#include "zub/kernel/guest_text.h"

namespace zub::kernel::xam::apps {

// Every message begins with the number of its sender. A playlist is named by the address of the
// title's storage for it, where its handle lies.
namespace xmp {

// What value means depends on the message: the bits of the volume when it is set, the address for
// the answer when status or volume is asked for, the address of a playlist's storage when it is
// deleted.
struct Argument {
  be_u32 client;
  be_u32 value;
};

// As with Argument, the handler decides what these are. For the storage size, first is a number of
// songs and second the address for the answer; for playing, first is the address of the playlist's
// storage.
struct Arguments {
  be_u32 client;
  be_u32 first;
  be_u32 second;
};

// With the values when they are set, with addresses for them when they are asked for.
struct Behavior {
  be_u32 client;
  be_u32 playback_mode;
  be_u32 repeat_mode;
  be_u32 flags;
};

struct CreatePlaylist {
  be_u32 client;
  be_u32 storage;
  be_u32 storage_size;
  be_u32 songs;
  be_u32 song_count;
  be_u32 name;
  be_u32 flags;
  be_u32 out_song_handles;
  be_u32 out_playlist;
};

// One entry of the title's array. The path and the five texts are guest addresses of wide strings,
// the rest plain numbers: nine words, so entries lie 36 bytes apart.
struct SongDescriptor {
  be_u32 file_path;
  be_u32 texts[5];
  be_u32 track_number;
  be_u32 duration;
  be_u32 format;
};
static_assert(sizeof(SongDescriptor) == 36);

struct SongInfo {
  be_u32 handle;
  uint8_t unused_004[572];
  be_u16 texts[5][20];  // without terminators
  be_u32 track_number;
  be_u32 duration;
  be_u32 format;
};
// The handle and the gap end at 4 + 572 = 576. The texts take 5 * 20 * 2 = 200 bytes up to 776,
// and three words more make 788.
static_assert(offsetof(SongInfo, texts) == 576 && sizeof(SongInfo) == 788);

}  // namespace xmp

namespace {

constexpr uint32_t kGetStatus = 0x00070009;
constexpr uint32_t kGetPlaybackController = 0x0007001B;
// Inclusive: a playlist of exactly 65536 songs is still accepted.
constexpr uint32_t kMostSongs = 0x10000;

void Broadcast(uint32_t id, uint32_t data) {
  system::KernelState::Shared()->BroadcastNotification(id, data);
}

// Titles poll the player from threads that do nothing else.
void SlowDownPolling(int64_t microseconds) {
  // The main thread goes on without a wait. A caller that is no XThread sleeps like any other
  // poller.
  const system::XThread* const caller = system::XThread::Current();
  if (!caller || !caller->is_main_thread()) thread::SleepMicros(microseconds);
}

std::u16string TextAt(uint32_t address) {
  return ReadWideUnits(GuestPointer<const be_u16>(address));
}

// Whoever has control, the title is told 0.
X_HRESULT XMPGetPlaybackController(const xmp::Arguments& message) {
  ZUB_DEBUG(Krnl, "XMPGetPlaybackController({:08X}, {:08X}, {:08X})", message.client, message.first,
            message.second);
  WriteWord(message.first, 0);
  WriteWord(message.second, 0);
  return X_S_OK;
}

// One word for the handle and 128 bytes for each song: 10 songs ask for 4 + 10 * 128 = 1284 bytes.
// Of this, creating the playlist writes just the first word.
X_HRESULT GetPlaylistStorageSize(const xmp::Arguments& message) {
  constexpr uint32_t kSongSize = 128;
  WriteWord(message.second, sizeof(be_u32) + message.first * kSongSize);
  return X_S_OK;
}

}  // namespace

X_HRESULT XmpApp::DispatchMessageSync(uint32_t message, uint32_t buffer, uint32_t length) {
  // Both sleeps come before the lock. A poller that slept while holding the global mutex would
  // hold up every other thread that needs it.
  if (message == kGetStatus) SlowDownPolling(1'000);
  if (message == kGetPlaybackController) SlowDownPolling(10'000);
  const GlobalLock lock = AcquireGlobalMutex();
  return DispatchLocked(message, buffer, length);
}

// Needs the global mutex, since the handlers change the player's members without locking. Their
// broadcasts go out under it too.
X_HRESULT XmpApp::DispatchLocked(uint32_t message, uint32_t buffer, uint32_t length) {
  switch (message) {
    case 0x00070002:
      return Handle(buffer, *this, &XmpApp::XMPPlayTitlePlaylist);
    case 0x00070003:
      return XMPContinue();
    case 0x00070004:
      // Read by hand, because XMPStop takes a plain number: XMPDeleteTitlePlaylist calls it as
      // well, without a message.
      return XMPStop(ReadWord(buffer + offsetof(xmp::Argument, value)));
    case 0x00070005:
      return XMPPause();
    case 0x00070006:
      ZUB_DEBUG(Krnl, "XMPNext()");
      return Skip(1);
    case 0x00070007:
      ZUB_DEBUG(Krnl, "XMPPrevious()");
      return Skip(-1);
    case 0x00070008:
      return Handle(buffer, *this, &XmpApp::XMPSetPlaybackBehavior);
    case kGetStatus:
      return Handle(buffer, *this, &XmpApp::XMPGetStatus);
    case 0x0007000B:
      return Handle(buffer, *this, &XmpApp::XMPGetVolume);
    case 0x0007000C:
      return Handle(buffer, *this, &XmpApp::XMPSetVolume);
    case 0x0007000D:
      return Handle(buffer, *this, &XmpApp::XMPCreateTitlePlaylist);
    case 0x0007000E:
      return Handle(buffer, *this, &XmpApp::XMPGetInfo);
    case 0x00070013:
      return Handle(buffer, *this, &XmpApp::XMPDeleteTitlePlaylist);
    case 0x0007001A:
      return Handle(buffer, *this, &XmpApp::XMPSetPlaybackController);
    case kGetPlaybackController:
      return Handle(buffer, XMPGetPlaybackController);
    case 0x00070029:
      return Handle(buffer, *this, &XmpApp::XMPGetPlaybackBehavior);
    case 0x0007002E:
      return Handle(buffer, GetPlaylistStorageSize);
    case 0x0007003D:
      ZUB_DEBUG(Krnl, "XMPCaptureOutput(...)");
      return X_E_FAIL;
  }
  return RefuseUnknownMessage("XMP", app_id(), message, buffer, length);
}

// Playlists

X_HRESULT XmpApp::XMPCreateTitlePlaylist(const xmp::CreatePlaylist& message) {
  ZUB_DEBUG(Krnl, "XMPCreateTitlePlaylist({:08X}, {:08X}, {:08X}({}), {:08X}, {:08X}, {:08X})",
            message.songs, message.song_count, message.name,
            ReadWideText(GuestPointer<const be_u16>(message.name)), message.flags,
            message.out_song_handles, message.storage);
  // Without an array the playlist is empty, whatever count the title gives.
  const uint32_t count = message.songs ? message.song_count.value() : 0;
  const auto descriptors = GuestArray<const xmp::SongDescriptor>(message.songs, count);
  // Refused before a handle is used up or guest memory written, so a failed call leaves no trace.
  if (count > kMostSongs || descriptors.size() != count) return X_E_INVALID_ARGUMENT;

  // The title gets back the address of its own storage as the playlist. The handle itself goes
  // into that storage once the songs are in.
  WriteWord(message.out_playlist, message.storage);
  // New entries don't move the others in a std::map, so active_playlist_ stays valid while
  // playlists are added.
  Playlist& playlist = playlists_[++last_playlist_handle_];
  playlist = {TextAt(message.name), message.flags};
  const auto song_handles = GuestArray<be_u32>(message.out_song_handles, count);
  for (uint32_t i = 0; i < count; ++i) {
    playlist.songs.push_back(MakeSong(descriptors[i]));
    // Song handles are reported only if there is an array for them; the songs are made either way.
    if (!song_handles.empty()) song_handles[i] = playlist.songs.back().handle;
  }
  WriteWord(message.storage, last_playlist_handle_);
  return X_S_OK;
}

// Copies all strings, so the title may reuse its descriptors and texts after the call.
XmpApp::Song XmpApp::MakeSong(const xmp::SongDescriptor& descriptor) {
  Song song = {.handle = ++last_song_handle_,
               .file_path = TextAt(descriptor.file_path),
               .track_number = descriptor.track_number,
               .duration = descriptor.duration,
               .format = descriptor.format};
  // Turns the five guest addresses into strings in the same order, which XMPGetInfo relies on when
  // it copies them back.
  std::ranges::transform(descriptor.texts, song.texts, TextAt);
  return song;
}

X_HRESULT XmpApp::XMPDeleteTitlePlaylist(const xmp::Argument& message) {
  const uint32_t handle = ReadWord(message.value);
  ZUB_DEBUG(Krnl, "XMPDeleteTitlePlaylist({:08X})", handle);
  const Playlist* const playlist = FindPlaylist(handle);
  if (!playlist) return X_E_NOT_FOUND;
  // Has to come before the erase, which would leave active_playlist_ pointing to a destroyed
  // entry. It also tells listeners that the player has stopped.
  if (playlist == active_playlist_) XMPStop(0);
  playlists_.erase(handle);
  return X_S_OK;
}

// The pointer is good until this playlist is erased. A miss is logged here, so callers just return
// their error.
const XmpApp::Playlist* XmpApp::FindPlaylist(uint32_t handle) const {
  const auto found = playlists_.find(handle);
  if (found != playlists_.end()) return &found->second;
  ZUB_ERROR(Krnl, "Playlist {:08X} not found", handle);
  return nullptr;
}

// Playing

// Plays from the first song, whichever the title asks for.
X_HRESULT XmpApp::XMPPlayTitlePlaylist(const xmp::Arguments& message) {
  const uint32_t handle = ReadWord(message.first);
  ZUB_DEBUG(Krnl, "XMPPlayTitlePlaylist({:08X}, {:08X})", handle, message.second);
  const Playlist* const playlist = FindPlaylist(handle);
  if (!playlist) return X_E_NOT_FOUND;
  // The title is told that it worked, but nothing changes and no notification goes out.
  if (is_system_in_control_) {
    ZUB_WARN(Krnl, "XMPPlayTitlePlaylist: System playback is enabled!");
    return X_S_OK;
  }
  ZUB_WARN(Krnl, "Playlist playback not supported");
  active_playlist_ = playlist;
  active_song_ = 0;
  state_ = kPlaying;
  BroadcastPlayerState();
  Broadcast(XN_XMP_BEHAVIOR_CHANGED, 1);
  return X_S_OK;
}

X_HRESULT XmpApp::XMPContinue() {
  ZUB_DEBUG(Krnl, "XMPContinue()");
  // Only a paused player resumes; a stopped one stays stopped. Listeners hear the state even if it
  // is the same as before.
  if (state_ == kPaused) state_ = kPlaying;
  return BroadcastPlayerState();
}

X_HRESULT XmpApp::XMPPause() {
  ZUB_DEBUG(Krnl, "XMPPause()");
  if (state_ == kPlaying) state_ = kPaused;
  return BroadcastPlayerState();
}

// Forgets the playlist too, so that XMPContinue can't bring it back, and skipping or asking for
// the song fails until another is played.
X_HRESULT XmpApp::XMPStop(uint32_t argument) {
  ZUB_DEBUG(Krnl, "XMPStop({:08X})", argument);
  active_playlist_ = nullptr;
  active_song_ = 0;
  state_ = kStopped;
  return BroadcastPlayerState();
}

X_HRESULT XmpApp::Skip(int32_t songs) {
  if (!active_playlist_ || active_playlist_->songs.empty()) return X_E_NOT_FOUND;
  const size_t count = active_playlist_->songs.size();
  // Adding count first keeps the unsigned sum from dropping below zero. With 3 songs, going back
  // from song 0 gives (0 + 3 - 1) % 3 = 2, and going on from song 2 gives (2 + 3 + 1) % 3 = 0.
  active_song_ = (active_song_ + count + songs) % count;
  // Skipping also starts a paused player again.
  state_ = kPlaying;
  return BroadcastPlayerState();
}

X_HRESULT XmpApp::BroadcastPlayerState() {
  Broadcast(XN_XMP_STATE_CHANGED, state_);
  return X_S_OK;
}

// Questions and settings

X_HRESULT XmpApp::XMPGetStatus(const xmp::Argument& message) {
  ZUB_TRACE(Krnl, "XMPGetStatus({:08X})", message.value);
  WriteWord(message.value, state_);
  return X_S_OK;
}

X_HRESULT XmpApp::XMPGetInfo(const xmp::Arguments& message) {
  ZUB_ERROR(Krnl, "XMPGetInfo?({:08X}, {:08X})", message.second, message.first);
  if (!active_playlist_ || active_playlist_->songs.empty()) return X_E_FAIL;
  auto* const info = GuestPointer<xmp::SongInfo>(message.second);
  if (!info) return X_E_INVALID_ARGUMENT;
  // The index is in range: playing sets it to 0, Skip reduces it by the number of songs, and a
  // playlist's songs don't change once it is made.
  const Song& song = active_playlist_->songs[active_song_];
  info->handle = song.handle;
  for (size_t i = 0; i < std::size(song.texts); ++i) {
    // Cut to 20 units, or a longer text would run into the next one.
    std::ranges::copy(song.texts[i].substr(0, std::size(info->texts[i])), info->texts[i]);
  }
  info->track_number = song.track_number;
  info->duration = song.duration;
  info->format = song.format;
  return X_S_OK;
}

X_HRESULT XmpApp::XMPSetPlaybackBehavior(const xmp::Behavior& message) {
  ZUB_DEBUG(Krnl, "XMPSetPlaybackBehavior({:08X}, {:08X}, {:08X})", message.playback_mode,
            message.repeat_mode, message.flags);
  // Kept just to be read back by XMPGetPlaybackBehavior; Skip wraps around in every repeat mode.
  playback_mode_ = message.playback_mode;
  repeat_mode_ = message.repeat_mode;
  playback_flags_ = message.flags;
  Broadcast(XN_XMP_BEHAVIOR_CHANGED, 0);
  return X_S_OK;
}

X_HRESULT XmpApp::XMPGetPlaybackBehavior(const xmp::Behavior& message) {
  ZUB_DEBUG(Krnl, "XMPGetPlaybackBehavior({:08X}, {:08X}, {:08X})", message.playback_mode,
            message.repeat_mode, message.flags);
  WriteWord(message.playback_mode, playback_mode_);
  WriteWord(message.repeat_mode, repeat_mode_);
  WriteWord(message.flags, playback_flags_);
  return X_S_OK;
}

X_HRESULT XmpApp::XMPSetVolume(const xmp::Argument& message) {
  // The word holds the bits of a float, not a whole number: 0x3F800000 is a volume of 1.
  volume_ = std::bit_cast<float>(message.value.value());
  ZUB_DEBUG(Krnl, "XMPSetVolume({:g})", volume_);
  return X_S_OK;
}

X_HRESULT XmpApp::XMPGetVolume(const xmp::Argument& message) {
  ZUB_DEBUG(Krnl, "XMPGetVolume({:08X})", message.value);
  WriteWord(message.value, std::bit_cast<uint32_t>(volume_));
  return X_S_OK;
}

X_HRESULT XmpApp::XMPSetPlaybackController(const xmp::Arguments& message) {
  ZUB_DEBUG(Krnl, "XMPSetPlaybackController({:08X}, {:08X})", message.first, message.second);
  // Zero in second hands control to the system, anything else to the title. The broadcast carries
  // the opposite of what the title sent: 0 for a second of 1.
  is_system_in_control_ = !message.second;
  Broadcast(XN_XMP_CONTROLLER_CHANGED, is_system_in_control_);
  return X_S_OK;
}

}  // namespace zub::kernel::xam::apps
