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
// search goes on, one that is too old is answered all the same, and a new one is asked for. A
// player who is in a session asks for none. After it, or after a pause, another search begins.
std::shared_ptr<const SessionList> GetBroadcastBridgeSessions();

// For who has just got no list: calls `action` as soon as there is one.
void WhenSessionsAreListed(std::function<void(const SessionList&)> action);

}  // namespace zub::system
