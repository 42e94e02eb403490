/*
 * Writes and reads the text with which a host describes its game: a header, then keys and values,
 * each behind a backslash, with byte fields as hex digits. The reader searches all pairs for each
 * key, so their order does not matter. An answer is refused unless all three session fields have
 * exactly the right length, while a missing name or player count just stays empty or 0.
 */
#include "engine/net_info.h"

#include <algorithm>
#include <charconv>

namespace sample {
namespace {

constexpr std::string_view kAnswerHeader = "\xFF\xFF\xFF\xFFinfoResponse\n";

// Writes an answer. What does not fit into the buffer is left out.
class AnswerWriter {
 public:
  explicit AnswerWriter(std::span<char> buffer) : buffer_(buffer) {
    for (const char letter : kAnswerHeader) Put(letter);
  }

  void Text(std::string_view key, std::string_view value) {
    for (const std::string_view text : {key, value}) {
      Put('\\');
      // A backslash within a text would be read as the start of the next word.
      for (const char letter : text) Put(letter == '\\' ? '/' : letter);
    }
  }
  void Count(std::string_view key, uint32_t count) {
    // Ten digits hold the largest count, 4294967295, so the conversion cannot run out of room.
    char digits[10];
    Text(key, {digits, std::to_chars(digits, std::end(digits), count).ptr});
  }
  void Bytes(std::string_view key, std::span<const uint8_t> bytes) {
    Text(key, "");
    for (const uint8_t byte : bytes) {
      for (const int digit : {byte >> 4, byte & 15}) Put("0123456789abcdef"[digit]);
    }
  }
  uint32_t End() {
    Put('\n');
    return size_;
  }

 private:
  void Put(char letter) {
    // size_ never passes the buffer's end, so End returns what was really written, even for an
    // answer cut short.
    if (size_ < buffer_.size()) buffer_[size_++] = letter;
  }

  const std::span<char> buffer_;
  uint32_t size_ = 0;
};

// Takes the word behind the first backslash off the text.
std::string_view TakeWord(std::string_view& text) {
  // The search starts behind the leading backslash. From "\clients\3" it finds 8, returns
  // "clients" and leaves "\3". Text that is not empty always loses at least one character, which
  // ends the loop in ValueOf.
  const size_t end = std::min(text.find_first_of("\\\n", 1), text.size());
  const std::string_view word = text.substr(0, end).substr(end != 0);
  text.remove_prefix(end);
  return word;
}

std::string_view ValueOf(std::string_view pairs, std::string_view key) {
  while (!pairs.empty()) {
    const bool is_wanted = TakeWord(pairs) == key;
    // The value is taken off for unwanted keys too, or it would be read as the next key.
    const std::string_view value = TakeWord(pairs);
    if (is_wanted) return value;
  }
  return "";
}

bool ReadBytes(std::string_view digits, std::span<uint8_t> bytes) {
  if (digits.size() != 2 * bytes.size()) return false;
  const char* next = digits.data();
  return std::ranges::all_of(bytes, [&](uint8_t& byte) {
    next += 2;
    // Both digits must be used up: "4g" stops after one and fails.
    return std::from_chars(next - 2, next, byte, 16).ptr == next;
  });
}

}  // namespace

uint32_t Info_WriteAnswer(std::span<char> buffer, const GameInfo& info, const char* map) {
  AnswerWriter answer(buffer);
  answer.Text("hostname", info.game.host);
  answer.Text("mapname", map);
  answer.Count("clients", info.game.player_count);
  answer.Count("sv_maxclients", kMaxPlayers);
  answer.Bytes("xnaddr", info.session.host);
  answer.Bytes("xnkey", info.session.key);
  answer.Bytes("xnkid", info.session.id);
  return answer.End();
}

std::optional<GameInfo> Info_ReadAnswer(std::string_view packet) {
  if (!packet.starts_with(kAnswerHeader)) return std::nullopt;
  const std::string_view pairs = packet.substr(kAnswerHeader.size());
  GameInfo info = {};
  if (!ReadBytes(ValueOf(pairs, "xnaddr"), info.session.host) ||
      !ReadBytes(ValueOf(pairs, "xnkey"), info.session.key) ||
      !ReadBytes(ValueOf(pairs, "xnkid"), info.session.id)) {
    return std::nullopt;
  }
  // The copy adds no terminator. It leaves the last byte of the zeroed name alone, which ends even
  // the longest one.
  ValueOf(pairs, "hostname").copy(info.game.host, kNameSize - 1);
  const std::string_view clients = ValueOf(pairs, "clients");
  uint32_t count = 0;
  std::from_chars(clients.begin(), clients.end(), count);
  info.game.player_count = count;
  return info;
}

}  // namespace sample
