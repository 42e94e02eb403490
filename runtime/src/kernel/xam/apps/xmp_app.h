// The console's music player, as far as a title sees it: state, playlists and notifications. It
// makes no sound. GlobalMutex guards all of it.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "xam/apps/app_ids.h"
#include "zub/system/message_apps.h"

namespace zub::kernel::xam::apps {

namespace xmp {
struct Argument;
struct Arguments;
struct Behavior;
struct CreatePlaylist;
struct SongDescriptor;
}  // namespace xmp

class XmpApp final : public system::xam::App {
 public:
  XmpApp() : App(kXmpAppId) {}

  X_HRESULT DispatchMessageSync(uint32_t message, uint32_t buffer, uint32_t length) override;

 private:
  // The title sees these numbers, 0 to 2, in the answer to XMPGetStatus and in the state
  // notification, so their order must stay.
  enum State : uint32_t { kStopped, kPlaying, kPaused };

  struct Song {
    uint32_t handle;
    std::u16string file_path;
    std::u16string texts[5];  // title, artist, album, the album's artist, genre
    uint32_t track_number;
    uint32_t duration;
    uint32_t format;
  };

  // Not changed after XMPCreateTitlePlaylist has filled it, which keeps active_song_ valid.
  struct Playlist {
    std::u16string name;
    uint32_t flags;
    std::vector<Song> songs;
  };

  // Call it with GlobalMutex held, as DispatchMessageSync does.
  X_HRESULT DispatchLocked(uint32_t message, uint32_t buffer, uint32_t length);

  X_HRESULT XMPCreateTitlePlaylist(const xmp::CreatePlaylist& message);
  Song MakeSong(const xmp::SongDescriptor& descriptor);
  X_HRESULT XMPDeleteTitlePlaylist(const xmp::Argument& message);
  const Playlist* FindPlaylist(uint32_t handle) const;

  X_HRESULT XMPPlayTitlePlaylist(const xmp::Arguments& message);
  X_HRESULT XMPContinue();
  X_HRESULT XMPPause();
  X_HRESULT XMPStop(uint32_t argument);
  X_HRESULT Skip(int32_t songs);
  X_HRESULT BroadcastPlayerState();

  X_HRESULT XMPGetStatus(const xmp::Argument& message);
  X_HRESULT XMPGetInfo(const xmp::Arguments& message);
  X_HRESULT XMPSetPlaybackBehavior(const xmp::Behavior& message);
  X_HRESULT XMPGetPlaybackBehavior(const xmp::Behavior& message);
  X_HRESULT XMPSetVolume(const xmp::Argument& message);
  X_HRESULT XMPGetVolume(const xmp::Argument& message);
  X_HRESULT XMPSetPlaybackController(const xmp::Arguments& message);

  State state_ = kStopped;
  // While set, XMPPlayTitlePlaylist reports success without playing. Pausing, continuing, stopping
  // and skipping don't look at it.
  bool is_system_in_control_ = false;
  uint32_t playback_mode_ = 0;
  uint32_t repeat_mode_ = 0;
  uint32_t playback_flags_ = 0;
  float volume_ = 1;
  std::map<uint32_t, Playlist> playlists_;  // by handle
  // Points into playlists_ and owns nothing. Null when stopped; a paused playlist stays here.
  const Playlist* active_playlist_ = nullptr;
  // An index into the active playlist's songs, meaningful only while there is one with songs in
  // it.
  size_t active_song_ = 0;
  // Raised before use, so the first playlist gets handle 2. Numbers aren't given back when a
  // playlist is deleted, which keeps an old handle from naming a new playlist.
  uint32_t last_playlist_handle_ = 1;
  uint32_t last_song_handle_ = 1;
};

}  // namespace zub::kernel::xam::apps
