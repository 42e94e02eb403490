// What the bridge knows of the web service, and what it tells it. A thread of its own does the
// talking: nothing here waits, unless it says so.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "zub/net/web_client.h"

namespace zub::system {

using SessionList = std::vector<XLiveWebSession>;

// The sessions that other processes host; null until the first list has come. One that is too old
// is answered all the same, and a new one is asked for unless the player is in a session.
std::shared_ptr<const SessionList> GetBroadcastBridgeSessions(KernelState* kernel_state);

// Calls `action` as soon as there is a list. Of too many that wait for it, the oldest go.
void WhenSessionsAreListed(std::function<void(const SessionList&)> action);
// Waits until there is one, or never will be.
void AwaitBroadcastBridgeSessions(KernelState* kernel_state);

// While the service is slow, a session's newest advert replaces the one that waits.
void PublishAdvert(KernelState* kernel_state, SessionAdvert advert);

}  // namespace zub::system
