// A cursor over a caller's buffer, for saving and restoring state.
//
// Fields are stored in host byte order without padding. An access that would pass the end fails,
// reads give zeros, and every later access fails too: callers test ok() once at the end.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

namespace zub::stream {

class ByteStream {
 public:
  ByteStream(uint8_t* data, uint64_t data_length, uint64_t offset = 0)
      : data_(data), data_length_(data_length), offset_(offset) {}

  uint8_t* data() const { return data_; }
  uint64_t data_length() const { return data_length_; }
  uint64_t offset() const { return offset_; }
  bool ok() const { return ok_; }

  void Advance(uint64_t count);
  void Read(std::span<uint8_t> destination);
  void Write(std::span<const uint8_t> source);

  template <class T>
  requires std::is_arithmetic_v<T> || std::is_enum_v<T> T Read() {
    T value{};
    Read({reinterpret_cast<uint8_t*>(&value), sizeof(T)});
    return value;
  }

  template <class T>
  requires std::is_arithmetic_v<T> || std::is_enum_v<T>
  void Write(T value) { Write({reinterpret_cast<const uint8_t*>(&value), sizeof(T)}); }

  std::string ReadLengthPrefixedString();
  std::u16string ReadLengthPrefixedU16String();
  void WriteLengthPrefixedString(std::string_view text);
  void WriteLengthPrefixedString(std::u16string_view text);

 private:
  bool Reserve(uint64_t count);
  template <class Text>
  Text ReadText();
  template <class Text>
  void WriteText(Text text);

  uint8_t* data_;
  uint64_t data_length_;
  uint64_t offset_;
  bool ok_ = true;
};

}  // namespace zub::stream
