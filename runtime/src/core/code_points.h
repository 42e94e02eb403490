// Walking through UTF-8 text. ASCII, which is nearly everything, takes no call into the decoder.
#pragma once

#include <utf8.h>

#include <cstdint>
#include <string_view>

namespace zub::utf8 {

class Cursor {
 public:
  explicit Cursor(std::string_view text)
      : begin_(text.data()), position_(begin_), end_(begin_ + text.size()) {}

  bool AtEnd() const { return position_ == end_; }
  size_t Offset() const { return position_ - begin_; }
  std::string_view Rest() const { return {position_, end_}; }

  char32_t Next() {
    if (static_cast<uint8_t>(*position_) < 0x80) return *position_++;
    return ::utf8::next(position_, end_);
  }

 private:
  const char* begin_;
  const char* position_;
  const char* end_;
};

class ReverseCursor {
 public:
  explicit ReverseCursor(std::string_view text)
      : begin_(text.data()), position_(begin_ + text.size()) {}

  bool AtStart() const { return position_ == begin_; }
  std::string_view Rest() const { return {begin_, position_}; }

  char32_t Previous() {
    if (static_cast<uint8_t>(position_[-1]) < 0x80) return *--position_;
    return ::utf8::prior(position_, begin_);
  }

 private:
  const char* begin_;
  const char* position_;
};

// Each comparison exists once and is told how to fold a code point.
using Fold = char32_t (*)(char32_t);

inline char32_t Exact(char32_t code_point) { return code_point; }

template <Fold fold>
bool Contains(std::string_view set, char32_t code_point) {
  for (Cursor cursor(set); !cursor.AtEnd();) {
    if (fold(cursor.Next()) == fold(code_point)) return true;
  }
  return false;
}

}  // namespace zub::utf8
