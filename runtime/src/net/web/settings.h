// The flags that only the web-service client reads.
#pragma once

#include "zub/core/flags.h"
#include "zub/core/log.h"

ZUB_DECLARE_BOOL(xlive_web_enabled);
ZUB_DECLARE_BOOL(xlive_web_log_requests);
ZUB_DECLARE_UINT32(xlive_web_timeout_ms);
ZUB_DECLARE_BOOL(xlive_web_advertise_systemlink);
ZUB_DECLARE_BOOL(xlive_web_delete_stale_on_startup);
ZUB_DECLARE_BOOL(xlive_web_delete_stale_for_public_ip);
ZUB_DECLARE_BOOL(xlive_web_delete_session_on_end);
ZUB_DECLARE_BOOL(xlive_web_prune_profile_on_session_end);
ZUB_DECLARE_BOOL(xlive_web_delete_created_sessions_on_shutdown);
ZUB_DECLARE_BOOL(xlive_web_prune_public_ip_on_shutdown);

namespace zub::system::web {

// A name that can never be anybody's: nothing leaves the machine until the player names a service.
inline constexpr char kDefaultApiAddress[] = "https://netplay.invalid/";

}  // namespace zub::system::web

#define ZUB_REQUEST_LOG(level, ...)                                   \
  do {                                                                \
    if (FLAGS(xlive_web_log_requests)) ZUB_##level(Sys, __VA_ARGS__); \
  } while (false)
