#include "session_cache.h"

#include <chrono>
#include <deque>
#include <map>
#include <mutex>
#include <utility>

#include "platform/guest_code.h"
#include "settings.h"
#include "worker.h"
#include "zub/net/system_link.h"

namespace zub::system {
namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t kMostWaitingActions = 64;

struct BroadcastBridgeCache {
  std::mutex mutex;
  std::shared_ptr<const SessionList> sessions;
  Clock::time_point stored_at;
  bool refreshing = false;
  std::deque<std::function<void(const SessionList&)>> waiting_actions;
  std::map<uint64_t, SessionAdvert> waiting_adverts;

  const std::unique_ptr<thread::Event> settled = thread::Event::CreateManualResetEvent(false);
  Worker worker{"System Link Bridge"};
};

BroadcastBridgeCache& Cache() {
  static BroadcastBridgeCache cache;
  return cache;
}

SessionList FetchBroadcastBridgeSessions(KernelState* kernel_state) {
  XLiveWebClient& client = XLiveWebClient::Get();
  SessionList sessions =
      client.SearchSessions(kernel_state, 0, FLAGS(xlive_web_bridge_broadcast_max_hosts), 1, false);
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

void StoreBroadcastBridgeSessions(SessionList list) {
  const auto sessions = std::make_shared<const SessionList>(std::move(list));
  BroadcastBridgeCache& cache = Cache();
  std::unique_lock lock(cache.mutex);
  cache.sessions = sessions;
  cache.stored_at = Clock::now();
  cache.refreshing = false;
  const auto actions = std::exchange(cache.waiting_actions, {});
  lock.unlock();
  for (const auto& action : actions) action(*sessions);
  cache.settled->Set();
}

void RefreshBroadcastBridgeSessions(KernelState* kernel_state, bool is_first) {
  ZUB_PACKET_LOG("XLive web bridge refreshing System Link session cache{}",
                 is_first ? "" : " (background)");
  SessionList sessions = FetchBroadcastBridgeSessions(kernel_state);
  if (!platform::IsEnding()) StoreBroadcastBridgeSessions(std::move(sessions));
}

}  // namespace

std::shared_ptr<const SessionList> GetBroadcastBridgeSessions(KernelState* kernel_state) {
  const auto lifetime = std::chrono::milliseconds(FLAGS(xlive_web_bridge_broadcast_cache_ms));
  BroadcastBridgeCache& cache = Cache();
  std::unique_lock lock(cache.mutex);
  std::shared_ptr<const SessionList> sessions = cache.sessions;
  const bool is_first = !sessions;
  if (!is_first && Clock::now() - cache.stored_at < lifetime) {
    lock.unlock();
    ZUB_PACKET_LOG("XLive web bridge using cached {} System Link session(s)", sessions->size());
  } else if (!cache.refreshing && (is_first || !XLiveWebClient::Get().IsInSession())) {
    cache.refreshing =
        cache.worker.Post([=] { RefreshBroadcastBridgeSessions(kernel_state, is_first); });
    if (!cache.refreshing) cache.settled->Set();
  }
  return sessions;
}

void WhenSessionsAreListed(std::function<void(const SessionList&)> action) {
  BroadcastBridgeCache& cache = Cache();
  std::function<void(const SessionList&)> dropped;  // after the lock: it may hold a socket
  std::unique_lock lock(cache.mutex);
  if (const std::shared_ptr<const SessionList> sessions = cache.sessions) {
    lock.unlock();
    action(*sessions);
  } else if (cache.refreshing) {
    cache.waiting_actions.push_back(std::move(action));
    if (cache.waiting_actions.size() <= kMostWaitingActions) return;
    dropped = std::move(cache.waiting_actions.front());
    cache.waiting_actions.pop_front();
  }
}

void AwaitBroadcastBridgeSessions(KernelState* kernel_state) {
  if (!GetBroadcastBridgeSessions(kernel_state)) thread::Wait(Cache().settled.get(), false);
}

void PublishAdvert(KernelState* kernel_state, SessionAdvert advert) {
  BroadcastBridgeCache& cache = Cache();
  const uint64_t id = advert.session_id;
  const std::lock_guard lock(cache.mutex);
  if (!cache.waiting_adverts.insert_or_assign(id, std::move(advert)).second) return;
  const bool is_posted = cache.worker.Post([kernel_state, id, &cache] {
    std::unique_lock lock(cache.mutex);
    const auto newest = cache.waiting_adverts.extract(id);
    lock.unlock();
    XLiveWebClient::Get().UpdateAdvertisedSessionInfo(kernel_state, newest.mapped());
  });
  if (!is_posted) cache.waiting_adverts.erase(id);
}

void ShutdownBroadcastBridge() {
  BroadcastBridgeCache& cache = Cache();
  cache.worker.Stop(0);
  cache.settled->Set();
  std::unique_lock lock(cache.mutex);
  cache.refreshing = false;
  const auto dropped = std::exchange(cache.waiting_actions, {});
  lock.unlock();
}

}  // namespace zub::system
