/*
 * Turns the service's JSON into the client's session and player structures and fills in what a
 * record leaves out. A session or player without a usable id or address yields nothing, while
 * ports, hardware addresses and slot counts are brought into range or replaced by fallbacks.
 * Properties come in a second step: AddSessionProperties decodes an array of encoded records into
 * a session that has already been parsed, up to a fixed total size. Nothing here keeps state or
 * sends requests, so the order of records within that array is the only order that matters.
 */
#include "records.h"

#include <algorithm>

#include "client.h"
#include "user_data.h"

namespace zub::system::web {
namespace {

// A stranger's session may bring any amount of properties, and the title gets them in the console's
// memory.
constexpr size_t kMostPropertyBytes = 8 << 10;
// Added to the data of each record when it is measured. Records with 40 bytes of data count 64
// each, so 128 of them fill the 8192 bytes exactly and the next one is refused.
constexpr size_t kPropertyHeaderBytes = 24;

// A record without a hardware address gets the one that is derived from the xuid.
std::optional<MacAddress> MacAddressField(const Json& record, uint64_t xuid) {
  // The derived address covers only a missing text. One that is there but does not parse gives no
  // value, which is why both callers add a fallback.
  return ParseMacAddressText(
      JsonTextField(record, "macAddress", FormatMacAddress(DerivedHardwareAddress(xuid))));
}

// The service reports a session as empty until somebody has joined it.
void CountHostAsPlayer(XLiveWebSession& session) {
  // With 8 public slots and all other counts 0, open becomes 8 and then 7, and filled becomes 1.
  // The test for public slots also guards the subtraction: open is at least 1 by then, so the
  // unsigned count cannot wrap.
  if (!session.xuid || !session.public_slots_count || session.filled_public_slots_count ||
      session.filled_private_slots_count) {
    return;
  }
  if (!session.open_public_slots_count) {
    session.open_public_slots_count = session.public_slots_count;
  }
  --session.open_public_slots_count;
  session.filled_public_slots_count = 1;
}

}  // namespace

std::optional<XLiveWebSession> ParseSessionRecord(const Json& record) {
  const std::optional<uint64_t> id = JsonIdField(record, "id");
  const std::optional<uint32_t> address = ParseDottedIpv4(JsonTextField(record, "hostAddress"));
  if (!id || !address) return std::nullopt;

  XLiveWebSession session{
      .xuid = JsonIdField(record, "xuid").value_or(0),
      .flags = JsonCountField(record, "flags"),
      .public_slots_count = JsonCountField(record, "publicSlotsCount"),
      .private_slots_count = JsonCountField(record, "privateSlotsCount"),
      .open_public_slots_count = JsonCountField(record, "openPublicSlotsCount"),
      .open_private_slots_count = JsonCountField(record, "openPrivateSlotsCount"),
      .filled_public_slots_count = JsonCountField(record, "filledPublicSlotsCount"),
      .filled_private_slots_count = JsonCountField(record, "filledPrivateSlotsCount")};
  // Limited while still 32 bits wide: 70000 becomes 65535, where plain narrowing would give 4464.
  // A port of 0 becomes 1, and a missing one kOnlinePort.
  const uint16_t port =
      std::clamp<uint32_t>(JsonCountField(record, "port", kOnlinePort), 1, UINT16_MAX);
  const MacAddress mac = MacAddressField(record, 0).value_or(kAnonymousHardwareAddress);
  session.session_info.id = *id;
  session.session_info.host = XnAddr::At(*address, port, mac);
  session.session_info.key = kSessionKey;
  CountHostAsPlayer(session);
  return session;
}

std::optional<XLiveWebPlayer> ParsePlayerRecord(const Json& record) {
  const uint64_t xuid = JsonIdField(record, "xuid").value_or(0);
  const uint32_t address = ParseDottedIpv4(JsonTextField(record, "hostAddress")).value_or(0);
  if (!xuid || !address) return std::nullopt;
  // Here 0 is allowed, so a player without a known port is still found.
  const uint16_t port = std::min<uint32_t>(JsonCountField(record, "port"), UINT16_MAX);
  return XLiveWebPlayer{
      .xuid = xuid,
      .machine_id = JsonIdField(record, "machineId").value_or(0),
      .session_id = JsonIdField(record, "sessionId").value_or(0),
      .host_address = address,
      .port = port,
      .mac_address = MacAddressField(record, xuid).value_or(DerivedHardwareAddress(xuid)),
      .gamertag = JsonTextField(record, "gamertag")};
}

void AddSessionProperties(XLiveWebSession& session, const Json& records) {
  size_t size = 0;
  for (const Json& text : records) {
    if (!text.is_string()) continue;
    auto record = DecodeUserDataRecord(text.get_ref<const std::string&>());
    if (!record) continue;
    size += kPropertyHeaderBytes + record->data.size();
    // Ends the reading for good: the record that crosses the limit is dropped, and so are smaller
    // ones after it. What was added before stays.
    if (size > kMostPropertyBytes) return;
    // Read for every record, but used only for counts and contexts; texts come from the data. If
    // an id occurs twice, the later record sets the named field.
    const auto word = LoadBig<uint32_t>(record->value.data());
    if (record->id == kPropertyClients) session.clients = word;
    if (record->id == kPropertyMaxClients) session.max_clients = word;
    if (record->id == kPropertyMap) session.map = Utf16BeToAscii(record->data);
    if (record->id == kPropertyHostName) session.host_name = Utf16BeToAscii(record->data);
    if (record->id == kPropertyGameType) session.game_type = Utf16BeToAscii(record->data);
    if (record->type == UserDataType::kContext) {
      session.contexts.push_back({record->id, word});
    } else {
      // The record is moved away, so the named fields have to be filled before this.
      session.properties.push_back(std::move(*record));
    }
  }
}

}  // namespace zub::system::web
