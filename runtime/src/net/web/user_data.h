// User-data records: properties and contexts as they travel to and from the service, in base64.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "zub/net/web_client.h"

namespace zub::system::web {

inline constexpr uint32_t kPropertyGamerName = 0x40008109;
inline constexpr uint32_t kPropertyMap = 0x40009001;
inline constexpr uint32_t kPropertyHostName = 0x40009002;
inline constexpr uint32_t kPropertyGameType = 0x40009003;
inline constexpr uint32_t kPropertyClients = 0x10009004;
inline constexpr uint32_t kPropertyMaxClients = 0x10009005;

// `value` is in the guest's byte order, and null for zeros. Payloads are cut to 1,000 bytes.
std::string EncodeUserDataRecord(uint32_t id, UserDataType type, const uint8_t* value,
                                 uint32_t size);
std::string EncodeWordUserData(uint32_t id, UserDataType type, uint32_t value);
// Each byte becomes one character.
std::string EncodeUnicodeUserData(uint32_t id, std::string_view text);

std::optional<XLiveWebSessionProperty> DecodeUserDataRecord(std::string_view text);
// The text with a question mark for each control character: strangers have written it, and it must
// stay on its line in the log.
std::string Printable(std::string text);
// The text up to its terminator, printable, with a question mark for each character that is not
// ASCII.
std::string Utf16BeToAscii(std::span<const uint8_t> bytes);

}  // namespace zub::system::web
