// How the title finds games on the local network: it broadcasts a probe, and hosts answer with keys
// and values, each behind a backslash.
#pragma once

#include <string_view>

namespace zub::title::lan {

inline constexpr int kProtocol = 147;

inline constexpr std::string_view kProbe = "getinfo";
inline constexpr std::string_view kAnswer = "infoResponse";
inline constexpr std::string_view kAnswerHeader = "\xFF\xFF\xFF\xFFinfoResponse\n";

// The keys that the runtime reads or changes.
inline constexpr std::string_view kSessionId = "xnkid";
inline constexpr std::string_view kHostAddress = "xnaddr";
inline constexpr std::string_view kHostName = "hostname";
inline constexpr std::string_view kMap = "mapname";
inline constexpr std::string_view kGameType = "gametype";
inline constexpr std::string_view kClients = "clients";
inline constexpr std::string_view kMaxClients = "sv_maxclients";

}  // namespace zub::title::lan
