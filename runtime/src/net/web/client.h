// What the operations of the web-service client share: what it knows, and its line to the service.
//
// Each request is a turn, and one thread at a time has it. What the title's threads note and read
// in passing is kept apart, under a lock that nobody holds while a request runs.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "advertised_session.h"
#include "json.h"
#include "platform/http.h"
#include "worker.h"
#include "zub/core/threading.h"
#include "zub/net/web_client.h"

namespace zub::system::web {

using Clock = Worker::Clock;
using platform::HttpResponse;

// What the service should know.
struct TitleNotes {
  std::mutex mutex;
  UserData user_data;  // goes with each session that is hosted here
  std::string loaded_map;
  AdvertisedSessions sessions;  // an own one that has ended may begin anew, with all its players
  std::set<uint64_t> own_sessions;
  std::map<uint64_t, uint64_t> session_hosts;  // xuids, by the ids of sessions that were found
};

// Who asks the service.
struct Player {
  // The one who is signed in. Takes zub::GlobalMutex, which comes before the line.
  Player();

  uint32_t title_id;
  uint64_t xuid;
  std::string gamertag;

  bool operator==(const Player&) const = default;
};

// What became of the last request, also for those who ask while the next one runs.
class LastOutcome {
 public:
  struct Outcome {
    uint32_t http_status = 0;
    std::string error;
  };

  void Store(uint32_t http_status, std::string error) {
    const std::lock_guard lock(mutex_);
    outcome_ = {http_status, std::move(error)};
  }
  Outcome Load() const {
    const std::lock_guard lock(mutex_);
    return outcome_;
  }

 private:
  mutable std::mutex mutex_;
  Outcome outcome_;
};

struct XLiveWebClientState {
  TitleNotes notes;
  LastOutcome last;
  // Read and written without a lock.
  std::atomic<uint32_t> known_public_address{0};
  std::atomic<uint64_t> advertised_session_id{0};  // the last that was hosted or joined
  std::atomic<Clock::time_point> left_session_at{};
  std::atomic<bool> is_away{false};  // the service, from a failure until it registers the player
  std::atomic<bool> is_newly_registered{false};  // the player, until he is joined again
  std::atomic<Clock::time_point> looked_at{};    // at what the service has
  std::atomic<Clock::time_point> deadline{Clock::time_point::max()};  // of every request

  // These belong to the thread whose turn it is. Not a plain mutex: a thread that waits for its
  // turn can be ended.
  const std::unique_ptr<thread::Mutant> turn = thread::Mutant::Create(false);
  platform::HttpClient http{"Quorvyn XLive/0.1"};
  std::optional<Player> registered;
  Clock::time_point doubted_at;  // whether the service still knows him
  uint32_t local_address = 0;
  std::string public_address;
  bool is_outage_logged = false;
  std::map<std::string, uint32_t> refusals;  // in the log: the last status, by what was asked
  std::set<std::pair<uint32_t, uint64_t>> pruned_profiles;  // title id and xuid

  // What the service knows. This belongs to the client's own thread, and after its end to the one
  // that takes everything back.
  AdvertisedSessions standing;
  // When the service's not finding the player last counted. The first time always does.
  Clock::time_point missed_at{std::chrono::hours(-1)};

  Worker worker;  // the last, since it uses all of this

  XLiveWebClientState();
};

XLiveWebClientState& State();

// The right to ask the service, which one thread at a time has, for one request: others may ask
// between two of its requests. A thread may take a second turn within its own. A thread that has to
// end gets none.
class Turn {
 public:
  Turn();
  ~Turn();
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

  explicit operator bool() const { return is_given_; }

 private:
  const bool is_given_;
};

// Requests in the name of one player.
class Line {
 public:
  const Player& player() const { return player_; }

  // Registers the player, unless the service has done that. Fails at once while the service is
  // away: then the client's own thread is sent to look whether it is back.
  bool Connect() const;
  // The same, but asks for the public address in any case: it may be another by now, and a service
  // that was away may be back.
  bool Probe() const;
  // The next Connect registers the player anew.
  void ForgetRegistration() const;
  // The same, but once a minute: for signs that may mean something else, and then stay.
  void DoubtRegistration() const;

  // The path is relative to the service's address. Records what becomes of the request: one that
  // gets no answer means that the service is away. While it is, no request is sent.
  HttpResponse Ask(std::string_view label, const char* method, std::string_view path,
                   std::string_view body = "",
                   std::string_view content_type = "application/json") const;
  HttpResponse Post(std::string_view label, std::string_view path, const Json& body) const;

  std::string TitlePath(std::string_view rest) const;
  std::string SessionPath(uint64_t session_id, std::string_view rest = "") const;
  // Only the paths for connection data have the session's id in lower case.
  std::string QosPath(uint64_t session_id) const;

 private:
  bool AskPublicAddress() const;
  bool Register() const;

  const Player player_;
};

inline constexpr uint32_t kHttpNotFound = 404;

// Made from the player's id, in place of the address of a network adapter.
MacAddress DerivedHardwareAddress(uint64_t xuid);
inline constexpr MacAddress kAnonymousHardwareAddress = {0x02, 'Q', 'X', '4', 0x00, 0x01};

inline int32_t AtLeastOnePlayer(uint32_t public_slots, uint32_t private_slots) {
  const uint32_t sum = public_slots + private_slots;
  return sum ? static_cast<int32_t>(sum) : 1;
}

// advertising.cpp
// The routine of the client's own thread: makes the service know what it should.
std::optional<Clock::duration> Advertise();
bool DeleteStaleSessions(const Line& line, bool all_of_public_address, std::string_view label);

// title_notes.cpp
void ClearGameplayPresence(std::string_view reason, bool was_in_session);

}  // namespace zub::system::web
