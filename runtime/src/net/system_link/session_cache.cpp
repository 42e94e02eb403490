/*
 * Holds one shared list of remote sessions for the bridge and renews it on the web client's
 * background worker, so that a sending title does not wait for a web request.
 * GetBroadcastBridgeSessions returns the list it has and starts a refresh when needed;
 * WhenSessionsAreListed queues work behind that refresh. A mutex guards the cache, but the lists
 * themselves are constant and shared, so a reader can keep one after it has been replaced.
 */
#include "session_cache.h"

#include <chrono>
#include <mutex>
#include <utility>

#include "platform/guest_code.h"
#include "settings.h"
#include "zub/net/system_link.h"

namespace zub::system {
namespace {

using Clock = std::chrono::steady_clock;

// Whoever asks for the list after a longer pause than this begins another search.
constexpr auto kLongestPause = std::chrono::seconds(1);

struct BroadcastBridgeCache {
  std::mutex mutex;
  std::shared_ptr<const SessionList> sessions;
  Clock::time_point stored_at;
  // Set when a refresh is queued and cleared when its list is stored, so that refreshes do not
  // pile up.
  bool refreshing = false;
};

BroadcastBridgeCache& Cache() {
  static BroadcastBridgeCache cache;
  return cache;
}

SessionList FetchBroadcastBridgeSessions() {
  XLiveWebClient& client = XLiveWebClient::Get();
  SessionList sessions =
      client.SearchSessions(0, FLAGS(xlive_web_bridge_broadcast_max_hosts), 1, false);
  // Sessions made by this process are taken out, or the bridge would send the title's broadcasts
  // back to it.
  const size_t own = std::erase_if(
      sessions, [&](const XLiveWebSession& each) { return client.IsCreatedSession(each.id()); });
  if (own) ZUB_PACKET_LOG("XLive web bridge filtered {} local-process System Link session(s)", own);
  if (sessions.empty()) {
    ZUB_PACKET_LOG("XLive web bridge found no remote System Link sessions");
  } else {
    ZUB_PACKET_LOG("XLive web bridge cached {} System Link session(s)", sessions.size());
  }
  return sessions;
}

void RefreshBroadcastBridgeSessions(bool is_first) {
  ZUB_PACKET_LOG("XLive web bridge refreshing System Link session cache{}",
                 is_first ? "" : " (background)");
  // The search runs before the lock is taken, so senders can read the old list meanwhile.
  auto sessions = std::make_shared<const SessionList>(FetchBroadcastBridgeSessions());
  if (platform::IsEnding()) return;
  BroadcastBridgeCache& cache = Cache();
  const std::lock_guard lock(cache.mutex);
  cache.sessions = std::move(sessions);
  cache.stored_at = Clock::now();
  cache.refreshing = false;
}

}  // namespace

std::shared_ptr<const SessionList> GetBroadcastBridgeSessions() {
  const auto lifetime = std::chrono::milliseconds(FLAGS(xlive_web_bridge_broadcast_cache_ms));
  XLiveWebClient& client = XLiveWebClient::Get();
  BroadcastBridgeCache& cache = Cache();
  std::unique_lock lock(cache.mutex);
  const Clock::duration age = Clock::now() - cache.stored_at;
  // A list from before the player last left a session is out of date, however young it is.
  const bool is_from_before = cache.stored_at < client.LeftSessionAt();
  if (cache.sessions && age < lifetime && !is_from_before) {
    const std::shared_ptr<const SessionList> sessions = cache.sessions;
    lock.unlock();
    ZUB_PACKET_LOG("XLive web bridge using cached {} System Link session(s)", sessions->size());
    return sessions;
  }
  // During a session the old list is good enough, and no search is started.
  if (cache.sessions && client.IsInSession()) return cache.sessions;
  if (is_from_before) cache.sessions = nullptr;
  if (cache.refreshing) return cache.sessions;
  // With a lifetime of 5000 ms, a list 5.5 seconds old is still returned while a new one is
  // fetched. At 6.5 seconds it is dropped, and the caller gets null and waits for the new one.
  if (age >= lifetime + kLongestPause) cache.sessions = nullptr;
  // If the worker does not take the job, the flag stays false and the next call tries again.
  cache.refreshing = client.RunInBackground(
      [is_first = !cache.sessions] { RefreshBroadcastBridgeSessions(is_first); });
  return cache.sessions;
}

// The search for the first list stands in the worker's queue before this job.
void WhenSessionsAreListed(std::function<void(const SessionList&)> action) {
  XLiveWebClient::Get().RunInBackground([action = std::move(action)] {
    BroadcastBridgeCache& cache = Cache();
    std::unique_lock lock(cache.mutex);
    const std::shared_ptr<const SessionList> sessions = cache.sessions;
    lock.unlock();
    // The action runs without the lock, as it may send to many hosts. If no list was stored, it is
    // dropped.
    if (sessions) action(*sessions);
  });
}

void ShutdownBroadcastBridge() { XLiveWebClient::Get().StopBackground(); }

}  // namespace zub::system
