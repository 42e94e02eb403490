// What the operations of the web-service client share: its state, its lock and its way to ask.
// Functions whose names end in Locked expect a ClientLock.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/http.h"
#include "zub/core/threading.h"
#include "zub/net/web_client.h"

namespace zub::system::web {

using Clock = std::chrono::steady_clock;
using platform::HttpResponse;

// The base64 texts of user-data records, by their ids.
using UserData = std::map<uint32_t, std::string>;
using Members = std::set<uint64_t>;

struct XLiveWebClientState {
  // Not a plain mutex: it is held across requests, and a thread that waits for it can be ended.
  const std::unique_ptr<thread::Mutant> mutex = thread::Mutant::Create(false);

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

  UserData user_data;
  std::string loaded_map;

  // By session id.
  std::map<uint64_t, Members> session_members;
  std::map<uint64_t, Members> session_prejoined;
  std::map<uint64_t, uint64_t> session_hosts;
  std::map<uint64_t, UserData> session_metadata;
  std::set<uint64_t> created_sessions;  // no session is in both
  std::set<uint64_t> deleted_sessions;

  // Written under the lock, read without it.
  std::atomic<uint32_t> known_public_address{0};
  std::atomic<uint64_t> advertised_session_id{0};  // the last that was created or joined
};

XLiveWebClientState& State();

// In whose name the service is asked.
struct Caller {
  // Takes zub::GlobalMutex, which comes before the client's lock.
  explicit Caller(KernelState* kernel_state);

  std::string TitlePath(std::string_view rest) const;
  std::string SessionPath(uint64_t session_id, std::string_view rest = "") const;

  uint32_t title_id;
  uint64_t xuid;
  std::string gamertag;
};

// False when the thread has to end instead of getting it.
class ClientLock {
 public:
  ClientLock();
  ~ClientLock();
  ClientLock(const ClientLock&) = delete;
  ClientLock& operator=(const ClientLock&) = delete;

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
void ClearGameplayPresenceLocked(std::string_view reason);

// properties.cpp
// True when that changes the session's record.
bool SetSessionMapPropertyLocked(uint64_t session_id, std::string_view map);
void PostSessionPropertiesLocked(const Caller& caller, uint64_t session_id, std::string_view label);

// deletion.cpp
bool DeleteStaleSessionsLocked(const Caller& caller, bool all_of_public_address,
                               std::string_view label);

}  // namespace zub::system::web
