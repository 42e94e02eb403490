// The title finds games with a text exchange: it broadcasts a probe that says "getinfo", and hosts
// answer "infoResponse" with keys and values, each behind a backslash.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "zub/net/socket.h"
#include "zub/net/web_client.h"

namespace zub::system {

bool IsProbe(std::span<const uint8_t> payload);

// Nothing for a datagram that is no answer or names no session.
std::optional<SessionAdvert> ParseInfoResponse(std::span<const uint8_t> payload);

// The answer that the session's host would give from `host`.
std::vector<uint8_t> BuildInfoResponse(const XLiveWebSession& session, const SocketAddress& host);

// An answer names the address that its host had when the match began. The host's address may have
// changed since: `sender`, where the answer comes from, takes its place.
void CorrectHostAddress(std::span<uint8_t> payload, uint32_t sender);

}  // namespace zub::system
