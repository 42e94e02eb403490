/*
 * Reads, builds and patches the text packets by which titles find each other's games. SplitInfo
 * cuts a packet into keys and values for ParseInfoResponse, BuildInfoResponse writes a packet from
 * a web session, and CorrectHostAddress overwrites the address digits in a received one. The views
 * used inside point into the packet and last only as long as its bytes, so results are copied into
 * strings. No state is kept between calls.
 */
#include "info_packets.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <string>
#include <string_view>

#include "web/user_data.h"
#include "zub/core/text.h"
#include "zub/title/lan_protocol.h"
#include "zub/title/names.h"

namespace zub::system {
namespace {

using namespace std::string_view_literals;
namespace lan = title::lan;

using InfoValues = std::map<std::string_view, std::string_view>;

// An answer holds three texts, and stays below a kilobyte with them.
constexpr size_t kLongestText = 128;

std::string_view TextOf(std::span<const uint8_t> payload) {
  return {reinterpret_cast<const char*>(payload.data()), payload.size()};
}

bool Contains(std::span<const uint8_t> payload, std::string_view word) {
  // The word may stand anywhere in the datagram, so a header in front of it does no harm.
  return TextOf(payload).find(word) != std::string_view::npos;
}

// Of a key that comes twice, the first value counts.
InfoValues SplitInfo(std::string_view text) {
  InfoValues values;
  // `separator` is the backslash before a key. In "\map\x\clients\3" the first pass reads "map" as
  // "x" and stops at the backslash before "clients". The second reads "3" and moves to the end of
  // the text, which ends the loop. When no backslash is found at all, npos is larger than the size
  // and ends it too.
  for (size_t separator = text.find('\\'); separator < text.size();) {
    const size_t key = separator + 1;
    const size_t key_end = text.find('\\', key);
    // An empty key, or one without a value, ends the reading. The pairs found before it are kept.
    if (key_end == text.npos || key_end == key) break;
    const size_t value = key_end + 1;
    separator = text.find('\\', value);
    // The last value has no backslash behind it and ends at the newline, or at the end of the
    // text.
    if (separator == text.npos) separator = std::min(text.find('\n', value), text.size());
    values.emplace(text.substr(key, key_end - key),
                   TrimRight(text.substr(value, separator - value), "\n\r\0"sv));
  }
  return values;
}

std::string_view LookupInfoValue(const InfoValues& values, std::string_view key) {
  const auto found = values.find(key);
  return found != values.end() ? found->second : "";
}

// The value for a key of an answer. The text comes from a stranger, who could put further keys into
// it by a backslash.
std::string InfoText(const std::string& text, std::string fallback) {
  if (text.empty()) return fallback;
  std::string safe = web::Printable(text.substr(0, kLongestText));
  std::ranges::replace(safe, '\\', '?');
  return safe;
}

template <class Record>
std::string HexEncodeWords(const Record& record) {
  const std::span bytes(reinterpret_cast<const uint8_t*>(&record), sizeof(record));
  // The bytes are written in memory order with two digits each, so 0A 01 becomes "0a01".
  return fmt::format("{:02x}", fmt::join(bytes, ""));
}

// A count of 0 means that the host told none. Then the slots stand in, with at least one player:
// (3, 5) gives 3, (0, 5) gives 5 and (0, 0) gives 1.
uint32_t PlayerCount(uint32_t told, uint32_t slots) { return told ? told : std::max(slots, 1u); }
// More open slots than there are in all give 0 instead of wrapping around.
uint32_t UsedSlots(uint32_t all, uint32_t open) { return all - std::min(all, open); }

}  // namespace

bool IsProbe(std::span<const uint8_t> payload) { return Contains(payload, lan::kProbe); }

std::optional<SessionAdvert> ParseInfoResponse(std::span<const uint8_t> payload) {
  if (!Contains(payload, lan::kAnswer)) return std::nullopt;
  const InfoValues values = SplitInfo(TextOf(payload));
  const std::optional<uint64_t> session_id = ParseHexId(LookupInfoValue(values, lan::kSessionId));
  // Without an id the answer cannot be matched to a session. Other missing keys only leave empty
  // texts and zero counts.
  if (!session_id) return std::nullopt;
  const auto text = [&](std::string_view key) { return std::string(LookupInfoValue(values, key)); };
  const auto count = [&](std::string_view key) {
    return ParseLeadingNumber<uint32_t>(LookupInfoValue(values, key)).value_or(0);
  };
  return SessionAdvert{.session_id = *session_id,
                       .map = text(lan::kMap),
                       .host_name = text(lan::kHostName),
                       .game_type = text(lan::kGameType),
                       .clients = count(lan::kClients),
                       .max_clients = count(lan::kMaxClients)};
}

std::vector<uint8_t> BuildInfoResponse(const XLiveWebSession& session, const SocketAddress& host) {
  // Works on a copy of the record. Both of its addresses become the one in `host`, so whichever
  // the title picks leads to the same place.
  XnAddr address = session.session_info.host;
  address.ip = host.address;
  address.online_ip = host.address;
  address.port = host.port;
  const uint32_t slots = session.public_slots_count + session.private_slots_count;
  const uint32_t filled = session.filled_public_slots_count + session.filled_private_slots_count;

  std::string packet(lan::kAnswerHeader);
  const auto add = [&](std::string_view key, const auto& value) {
    fmt::format_to(std::back_inserter(packet), "\\{}\\{}", key, value);
  };
  add("protocol", lan::kProtocol);
  add(lan::kHostName,
      InfoText(session.host_name,
               fmt::format("{} Netplay {:04X}", title::kShortName, session.id() & 0xFFFF)));
  add(lan::kMap, InfoText(session.map, std::string(title::kUnknownMap)));
  add(lan::kClients, PlayerCount(session.clients, filled));
  add(lan::kMaxClients, PlayerCount(session.max_clients, slots));
  add(lan::kGameType, InfoText(session.game_type, std::string(title::kDefaultGameType)));
  // An empty value puts two backslashes in a row, which SplitInfo reads back as an empty text.
  add("game", "");
  add("nettype", 1);
  add("minping", 0);
  add("maxping", 999);
  add(lan::kHostAddress, HexEncodeWords(address));
  add("xnkey", HexEncodeWords(session.session_info.key));
  add(lan::kSessionId, fmt::format("{:016x}", session.id()));
  add("pslots", session.public_slots_count);
  add("pused", UsedSlots(session.public_slots_count, session.open_public_slots_count));
  add("prslots", session.private_slots_count);
  add("prused", UsedSlots(session.private_slots_count, session.open_private_slots_count));
  add("nonce", fmt::format("{:016x}", SessionNonce(session.id())));
  add("mod", 0);
  add("hw", 1);
  add("st", 0);
  add("kc", 0);
  add("ff", 0);
  packet += '\n';
  return {packet.begin(), packet.end()};
}

void CorrectHostAddress(std::span<uint8_t> payload, uint32_t sender) {
  const std::string_view text = TextOf(payload);
  if (!text.starts_with(lan::kAnswerHeader)) return;
  const std::string label = fmt::format("\\{}\\", lan::kHostAddress);
  const std::string address = fmt::format("{0:08x}{0:08x}", sender);  // a record has two addresses
  const size_t key = text.find(label);
  // A packet that ends before all the digits is left alone. The new digits replace the same number
  // of old ones, so the packet keeps its length.
  if (key == text.npos || text.size() - key < label.size() + address.size()) return;
  std::ranges::copy(address, payload.begin() + key + label.size());
}

}  // namespace zub::system
