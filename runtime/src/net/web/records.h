// Sessions and players as the service describes them.
#pragma once

#include <optional>

#include "json.h"
#include "zub/net/web_client.h"

namespace zub::system::web {

// Nothing for a record that lacks an id or an address.
std::optional<XLiveWebSession> ParseSessionRecord(const Json& record);
std::optional<XLiveWebPlayer> ParsePlayerRecord(const Json& record);

// From an array of user-data records. Those that are damaged are left out, and the rest behind 8
// KiB.
void AddSessionProperties(XLiveWebSession& session, const Json& records);

}  // namespace zub::system::web
