/*
 * Packs a property or context into a base64 record and reads such a record back.
 * EncodeUserDataRecord lays out a fixed 20-byte header and, for types with a payload, the payload
 * after it; the word and text encoders first turn their input into big-endian bytes and then go
 * through it. DecodeUserDataRecord takes the same layout apart. The last two functions make
 * received text fit to print.
 */
#include "user_data.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "zub/core/endian.h"
#include "zub/core/text.h"

namespace zub::system::web {
namespace {

struct RecordHeader {
  uint32_t id;  // little-endian, unlike the value
  UserDataType type;
  uint8_t reserved[7];
  std::array<uint8_t, 8> value;  // the first bytes of a payload
};
static_assert(sizeof(RecordHeader) == 20);

constexpr uint32_t kLongestPayload = 1000;

constexpr std::string_view kBase64Digits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Only the low `count` bits still wait for output, so older bits may run off the top of `bits`.
// The single byte 0xFF gives digit 63, leaves two bits that become digit 48, and ends as "/w==".
std::string EncodeBase64(std::span<const uint8_t> bytes) {
  std::string text;
  uint32_t bits = 0;
  int count = 0;
  for (const uint8_t byte : bytes) {
    bits = bits << 8 | byte;
    for (count += 8; count >= 6; count -= 6) text += kBase64Digits[bits >> (count - 6) & 63];
  }
  if (count) text += kBase64Digits[bits << (6 - count) & 63];
  // The unsigned negation wraps, so this is the distance to the next multiple of four: 2 for two
  // digits, 1 for three, 0 for four.
  return text.append(-text.size() % 4, '=');
}

std::optional<std::vector<uint8_t>> DecodeBase64(std::string_view text) {
  std::vector<uint8_t> bytes;
  uint32_t bits = 0;
  int count = 0;
  for (const char letter : text.substr(0, text.find('='))) {
    if (kWhitespace.find(letter) != text.npos) continue;
    const size_t digit = kBase64Digits.find(letter);
    if (digit == text.npos) return std::nullopt;
    bits = bits << 6 | digit;
    // Bits left over at the end, fewer than eight, are dropped.
    for (count += 6; count >= 8; count -= 8) bytes.push_back(bits >> (count - 8));
  }
  return bytes;
}

// Sizes other than 4 and 8 give way to the width of the type when there is no payload.
uint32_t ValueSize(UserDataType type, uint32_t size) {
  if (HasPayload(type)) return std::min(size, kLongestPayload);
  if (size == 4 || size == 8) return size;
  using enum UserDataType;
  return type == kContext || type == kInt32 || type == kFloat ? 4 : 8;
}

}  // namespace

std::string EncodeUserDataRecord(uint32_t id, UserDataType type, const uint8_t* value,
                                 uint32_t size) {
  std::vector<uint8_t> data(ValueSize(type, size));
  if (value) std::copy_n(value, data.size(), data.begin());
  RecordHeader header{.id = id, .type = type};
  // Shorter data leaves the rest of the field zero, and a payload's first eight bytes appear both
  // here and after the header.
  std::copy_n(data.begin(), std::min(data.size(), header.value.size()), header.value.begin());

  std::vector<uint8_t> record(sizeof(header) + (HasPayload(type) ? data.size() : 0));
  std::memcpy(record.data(), &header, sizeof(header));
  if (HasPayload(type)) std::ranges::copy(data, record.begin() + sizeof(header));
  return EncodeBase64(record);
}

std::string EncodeWordUserData(uint32_t id, UserDataType type, uint32_t value) {
  uint8_t bytes[sizeof(value)];
  StoreBig<uint32_t>(bytes, value);
  return EncodeUserDataRecord(id, type, bytes, sizeof(bytes));
}

std::string EncodeUnicodeUserData(uint32_t id, std::string_view text) {
  std::vector<uint8_t> bytes(2 * text.size() + 2);
  // The high byte of each unit stays zero, as do the last two bytes, the terminator: "Hi" becomes
  // 00 48 00 69 00 00.
  for (size_t i = 0; i < text.size(); ++i) bytes[2 * i + 1] = text[i];
  return EncodeUserDataRecord(id, UserDataType::kText, bytes.data(), bytes.size());
}

std::optional<XLiveWebSessionProperty> DecodeUserDataRecord(std::string_view text) {
  const std::optional<std::vector<uint8_t>> record = DecodeBase64(text);
  RecordHeader header;
  if (!record || record->size() < sizeof(header)) return std::nullopt;
  std::memcpy(&header, record->data(), sizeof(header));
  XLiveWebSessionProperty property{header.id, header.type, header.value};
  if (HasPayload(header.type)) {
    property.data.assign(record->begin() + sizeof(header), record->end());
  }
  return property;
}

std::string Printable(std::string text) {
  // The bytes are compared unsigned, since a signed char from 0x80 up would be negative and count
  // as a control character.
  std::ranges::replace_if(
      text, [](uint8_t byte) { return byte < ' ' || byte == 0x7F; }, '?');
  return text;
}

std::string Utf16BeToAscii(std::span<const uint8_t> bytes) {
  std::string text;
  // An odd last byte is ignored.
  for (; bytes.size() >= 2; bytes = bytes.subspan(2)) {
    const auto unit = LoadBig<uint16_t>(bytes.data());
    if (unit == 0) break;
    text += unit < 0x80 ? static_cast<char>(unit) : '?';
  }
  return Printable(std::move(text));
}

}  // namespace zub::system::web
