// The sessions that the web service has listed last. A search for new ones runs in the background:
// nothing here waits.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "zub/net/web_client.h"

namespace zub::system {

using SessionList = std::vector<XLiveWebSession>;

// The sessions that other processes host; null until the first list of a search has come. While the
// search goes on, a list that is too old is answered all the same, and a new one is fetched. For a
// player who is in a session none is fetched. After the session, or after a pause, another search
// begins.
std::shared_ptr<const SessionList> GetBroadcastBridgeSessions();

// For a caller that has just got null: calls `action` as soon as there is a list.
void WhenSessionsAreListed(std::function<void(const SessionList&)> action);

}  // namespace zub::system
