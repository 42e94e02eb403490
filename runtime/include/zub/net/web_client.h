// The client of the netplay web service, through which copies of the program advertise and find
// their sessions across the internet.
//
// What the title says of its own sessions is noted and told in the background, until the service
// knows it. Questions run on the calling thread, request by request, and last as long as the
// service takes; a thread that has to end gives up at once. They are answered with false or nothing
// when they fail, and so at once while the service is away.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "zub/core/flags.h"
#include "zub/net/addresses.h"

ZUB_DECLARE_BOOL(xlive_web_probe_on_startup);

namespace zub::system {

class XSession;

struct XLiveWebStatus {
  bool enabled = false;
  bool connected = false;
  bool registered = false;
  uint32_t http_status = 0;
  uint32_t title_id = 0;
  uint64_t xuid = 0;
  std::string gamertag;
  std::string public_address;
  std::string api_address;
  std::string reason;
};

// A property has its type in the top four bits of its id.
enum class UserDataType : uint8_t {
  kContext,
  kInt32,
  kInt64,
  kDouble,
  kText,  // UTF-16, big-endian
  kFloat,
  kBinary,
  kDateTime,
};

constexpr bool HasPayload(UserDataType type) {
  return type == UserDataType::kText || type == UserDataType::kBinary;
}

struct XLiveWebSessionContext {
  uint32_t id;
  uint32_t value;
};

struct XLiveWebSessionProperty {
  uint32_t id;
  UserDataType type;
  std::array<uint8_t, 8> value;  // in the guest's byte order
  std::vector<uint8_t> data;     // of the types that have a payload
};

struct XLiveWebSession {
  XSessionInfo session_info{};
  uint64_t xuid = 0;  // the host's
  uint32_t flags = 0;
  uint32_t public_slots_count = 0;
  uint32_t private_slots_count = 0;
  uint32_t open_public_slots_count = 0;
  uint32_t open_private_slots_count = 0;
  uint32_t filled_public_slots_count = 0;
  uint32_t filled_private_slots_count = 0;
  // What the host's game says of itself. Each is among the properties as well.
  std::string host_name;
  std::string map;
  std::string game_type;
  uint32_t clients = 0;
  uint32_t max_clients = 0;
  std::vector<XLiveWebSessionContext> contexts;
  std::vector<XLiveWebSessionProperty> properties;

  uint64_t id() const { return session_info.id.value(); }
};

struct XLiveWebPlayer {
  uint64_t xuid = 0;
  uint64_t machine_id = 0;
  uint64_t session_id = 0;
  uint32_t host_address = 0;
  uint16_t port = 0;
  MacAddress mac_address{};
  std::string gamertag;
};

// What a hosting title tells those who search. Empty texts and zeros say nothing.
struct SessionAdvert {
  uint64_t session_id = 0;
  std::string map;
  std::string host_name;
  std::string game_type;
  uint32_t clients = 0;
  uint32_t max_clients = 0;
};

class XLiveWebClient {
 public:
  static XLiveWebClient& Get();

  // With `force` the service is asked anew, even while it counts as away.
  XLiveWebStatus GetStatus(bool force);
  // In the background: the program's start does not wait for the service.
  void LogStatus(bool force);

  // These never wait, so that datagrams can ask. The address is 0 until the service has told it.
  uint32_t KnownPublicAddress() const;
  bool IsInSession() const;
  // Sessions that were found before this time may be over.
  std::chrono::steady_clock::time_point LeftSessionAt() const;
  // Whether this process has made the session, which may have ended since.
  bool IsCreatedSession(uint64_t session_id);

  // For what no guest may wait for: the client's own thread runs these jobs, in order. False when
  // this one will never run.
  bool RunInBackground(std::function<void()> job);
  // Ends the client's own thread for good. Jobs that still wait are dropped.
  void StopBackground();

  // Notes: none of them waits. Nobody is announced twice to a service that has not forgotten him,
  // and a session that has ended may be created again.
  void CreateSession(const XSession& session);
  void ModifySession(const XSession& session);
  void DeleteCreatedSession(uint64_t session_id);
  // Deletes the session from the service, unless a setting keeps it there.
  void EndSession(uint64_t session_id);
  void PreJoinSession(uint64_t session_id, const std::vector<uint64_t>& xuids);
  void JoinSession(uint64_t session_id, const std::vector<uint64_t>& xuids,
                   const std::vector<bool>& private_slots);
  void LeaveSession(uint64_t session_id, const std::vector<uint64_t>& xuids);
  // The title's own data for those who measure their connection to a host.
  void PostQos(uint64_t session_id, std::span<const uint8_t> data);
  // Contexts and properties are told with every session that this process hosts. A value of fixed
  // size is read whole, whatever `size` says.
  void SetUserContext(uint32_t context_id, uint32_t value);
  void SetUserProperty(uint32_t property_id, const uint8_t* value, uint32_t size);
  // Zones that are no multiplayer maps are ignored.
  void NoteLoadedMap(std::string_view zone_name);
  void NoteMapShutdown();
  void UpdateAdvertisedSessionInfo(const SessionAdvert& advert);

  // Questions. Sessions come with their properties.
  std::vector<XLiveWebSession> SearchSessions(uint32_t search_index, uint32_t results_count,
                                              uint32_t user_count, bool include_searcher_xuid);
  std::optional<XLiveWebSession> GetSession(uint64_t session_id);
  std::optional<XLiveWebPlayer> FindPlayerByAddress(uint32_t address);
  std::vector<uint8_t> GetQos(uint64_t session_id);

  // Deletes the sessions that earlier runs have left at the service.
  bool PruneStaleSessions(bool all_of_public_address);
  // Takes all sessions of this run back from the service, in two seconds at most.
  bool Shutdown();

 private:
  XLiveWebClient() = default;
};

}  // namespace zub::system
