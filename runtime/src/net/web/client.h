// What the operations of the web-service client share: what it knows, and its line to the service.
//
// One thread at a time asks the service, and has the LineTurn meanwhile: functions whose names end
// in Locked expect it. What guest threads note and read in passing is kept apart, under a lock that
// nobody holds while a request runs.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/http.h"
#include "worker.h"
#include "zub/core/threading.h"
#include "zub/net/web_client.h"

namespace zub::system::web {

using Clock = std::chrono::steady_clock;
using platform::HttpResponse;

// The base64 texts of user-data records, by their ids.
using UserData = std::map<uint32_t, std::string>;
using Members = std::set<uint64_t>;

// What the service is to learn of the title, whenever there is time.
struct TitleNotes {
  std::set<uint64_t> CreatedSessions() {
    const std::lock_guard lock(mutex);
    return created_sessions;
  }

  std::mutex mutex;
  UserData user_data;
  std::string loaded_map;
  std::map<uint64_t, UserData> session_metadata;  // by session id
  std::set<uint64_t> created_sessions;
  // Of these sessions the properties have changed, by what the text says.
  std::map<uint64_t, const char*> changed_sessions;
  bool are_waiting = false;  // for the worker to take them
};

struct XLiveWebClientState {
  TitleNotes notes;
  // Read and written without a lock.
  std::atomic<uint32_t> known_public_address{0};
  std::atomic<uint64_t> advertised_session_id{0};  // the last that was created or joined

  // All else belongs to the thread that has its turn. Not a plain mutex: a thread that waits for it
  // can be ended.
  const std::unique_ptr<thread::Mutant> line = thread::Mutant::Create(false);

  platform::HttpClient http{"Quorvyn XLive/0.1"};
  Clock::time_point deadline = Clock::time_point::max();  // of every request

  bool ready = false;
  bool unavailable_logged = false;
  Clock::time_point retry_after = Clock::time_point::min();
  uint32_t ready_title_id = 0;
  uint64_t ready_xuid = 0;
  uint32_t last_http_status = 0;
  std::string last_error;
  std::string public_address;
  std::set<std::pair<uint32_t, uint64_t>> pruned_profiles;  // title id and xuid

  // By session id.
  std::map<uint64_t, Members> session_members;
  std::map<uint64_t, Members> session_prejoined;
  std::map<uint64_t, uint64_t> session_hosts;
  std::set<uint64_t> deleted_sessions;  // none of them is among the created ones

  Worker worker{"System Link Bridge"};  // the last, since it uses all of this
};

XLiveWebClientState& State();

// In whose name the service is asked.
struct Caller {
  // Takes zub::GlobalMutex, which comes before the turn.
  explicit Caller(KernelState* kernel_state);

  std::string TitlePath(std::string_view rest) const;
  std::string SessionPath(uint64_t session_id, std::string_view rest = "") const;

  uint32_t title_id;
  uint64_t xuid;
  std::string gamertag;
};

// False when the thread has to end instead of getting it.
class LineTurn {
 public:
  LineTurn();
  ~LineTurn();
  LineTurn(const LineTurn&) = delete;
  LineTurn& operator=(const LineTurn&) = delete;

  explicit operator bool() const { return is_held_; }

 private:
  const bool is_held_;
};

// True when the caller is registered with the service, if need be now.
bool EnsureReadyLocked(const Caller& caller, bool force = false);

// The path is relative to the service's address.
HttpResponse PerformHttpRequestLocked(const char* method, std::string_view path,
                                      std::string_view body = "",
                                      std::string_view content_type = "application/json");

void RecordSuccessLocked(uint32_t status);
// The service is away, or refuses the player. Both answer false, for their callers to do so.
bool MarkUnavailableLocked(std::string_view label, uint32_t status);
// Only this request has failed.
bool WarnRequestFailureLocked(std::string_view label, uint32_t status);

inline constexpr uint32_t kHttpNoContent = 204;
inline constexpr uint32_t kHttpNotFound = 404;

// Stands for the address of a network adapter.
MacAddress DerivedHardwareAddress(uint64_t xuid);
inline constexpr MacAddress kAnonymousHardwareAddress = {0x02, 'Q', 'X', '4', 0x00, 0x01};

// members.cpp
bool PostSessionJoinLocked(const Caller& caller, uint64_t session_id,
                           const std::vector<uint64_t>& xuids,
                           const std::vector<bool>& private_slots, std::string_view label);

inline int32_t AtLeastOnePlayer(uint32_t public_slots, uint32_t private_slots) {
  const uint32_t sum = public_slots + private_slots;
  return sum ? static_cast<int32_t>(sum) : 1;
}

// properties.cpp
// A session becomes one of this process's, with the map that is loaded.
void NoteCreatedSession(uint64_t session_id);
void ClearGameplayPresence(std::string_view reason, bool was_in_session);
// The local player leaves a session. If it was the advertised one, that ends the gameplay, whatever
// the service makes of it.
void LeaveGameplay(uint64_t session_id, std::string_view reason);
// False when the service does not answer.
bool PostSessionPropertiesLocked(const Caller& caller, uint64_t session_id, std::string_view label);

// deletion.cpp
bool DeleteStaleSessionsLocked(const Caller& caller, bool all_of_public_address,
                               std::string_view label);

}  // namespace zub::system::web
