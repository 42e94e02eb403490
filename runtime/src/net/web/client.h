// What the operations of the web-service client share: what it knows, and its line to the service.
//
// One thread at a time has the line. What the title's threads note and read in passing is kept
// apart, under a lock that nobody holds while a request runs.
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
  std::map<uint64_t, uint64_t> listed_hosts;  // the last search's: xuids by session id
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

struct XLiveWebClientState {
  TitleNotes notes;
  // Read and written without a lock.
  std::atomic<uint32_t> known_public_address{0};
  std::atomic<uint64_t> advertised_session_id{0};  // the last that was hosted or joined
  std::atomic<bool> is_away{false};  // the service, from a failure until it registers the player

  // All else belongs to the thread that has the line. Not a plain mutex: a thread that waits for it
  // can be ended.
  const std::unique_ptr<thread::Mutant> line = thread::Mutant::Create(false);

  platform::HttpClient http{"Quorvyn XLive/0.1"};
  Clock::time_point deadline = Clock::time_point::max();  // of every request

  std::optional<Player> registered;
  Clock::time_point retry_after = Clock::time_point::min();
  uint32_t last_http_status = 0;
  std::string last_error;
  std::string last_refusal;  // in the log
  uint32_t local_address = 0;
  std::string public_address;
  std::set<std::pair<uint32_t, uint64_t>> pruned_profiles;  // title id and xuid
  AdvertisedSessions standing;                              // what the service knows
  Clock::time_point next_look = Clock::time_point::min();   // whether it still does

  Worker worker;  // the last, since it uses all of this

  XLiveWebClientState();
};

XLiveWebClientState& State();

// The right to ask the service, for one thread at a time and in the name of its player.
class Line {
 public:
  enum class Purpose {
    // Not given while the service is away, so that nobody waits for it: the client's own thread
    // looks whether it is back.
    kRequests,
    kProbe,
  };

  explicit Line(Purpose purpose = Purpose::kRequests);
  ~Line();
  Line(const Line&) = delete;
  Line& operator=(const Line&) = delete;

  // Never for a thread that has to end.
  explicit operator bool() const { return is_given_; }
  const Player& player() const { return player_; }

  // Whether the service is there and has registered the player, if need be now.
  bool IsReady() const;
  // The same, but asks for the public address in any case: it may be another by now.
  bool Probe() const;

  // The path is relative to the service's address. Records what becomes of the request: one that
  // gets no answer means that the service is away.
  HttpResponse Ask(std::string_view label, const char* method, std::string_view path,
                   std::string_view body = "",
                   std::string_view content_type = "application/json") const;
  HttpResponse Post(std::string_view label, std::string_view path, const Json& body) const;

  std::string TitlePath(std::string_view rest) const;
  std::string SessionPath(uint64_t session_id, std::string_view rest = "") const;
  // These alone have the session's id in lower case.
  std::string QosPath(uint64_t session_id) const;

 private:
  bool AskPublicAddress() const;
  bool Register() const;

  const Player player_;
  const bool has_turn_;
  const bool is_given_;
};

inline constexpr uint32_t kHttpNotFound = 404;

// Stands for the address of a network adapter.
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
