// Text that is put together from many pieces, in a block that is kept from one text to the next.
#pragma once

#include <fmt/format.h>

#include <cstdarg>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zub {

class TextBuffer {
 public:
  explicit TextBuffer(size_t initial_capacity = 0);

  // Always followed by a NUL.
  const char* buffer() const { return block_.data(); }
  size_t length() const { return length_; }
  size_t capacity() const { return block_.size(); }

  void Reset();
  // Makes room for `count` more bytes.
  void Reserve(size_t count);

  void Append(char character, size_t count = 1);
  void Append(std::string_view text);
  void AppendBytes(const void* bytes, size_t count);
  // `format` is printf's.
  void AppendFormatV(const char* format, va_list arguments);

  template <class... Args>
  void AppendFormat(fmt::format_string<Args...> format, Args&&... arguments) {
    AppendFormatted(format, fmt::make_format_args(arguments...));
  }

  std::string to_string() const { return std::string(to_string_view()); }
  std::string_view to_string_view() const { return {buffer(), length_}; }
  std::vector<uint8_t> to_bytes() const { return {buffer(), buffer() + length_}; }

 private:
  void AppendFormatted(fmt::string_view format, fmt::format_args arguments);
  // Lengthens the text by `count` bytes, which the caller fills.
  char* Extend(size_t count);

  std::vector<char> block_;
  size_t length_ = 0;
};

}  // namespace zub
