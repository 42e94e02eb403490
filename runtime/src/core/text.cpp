#include "zub/core/text.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "code_points.h"

namespace zub {
namespace {

// Which byte values a set of bytes holds.
class ByteSet {
 public:
  explicit ByteSet(std::string_view bytes) {
    for (const char byte : bytes) members_[static_cast<uint8_t>(byte)] = true;
  }
  bool Has(char byte) const { return members_[static_cast<uint8_t>(byte)]; }

 private:
  std::array<bool, 256> members_{};
};

}  // namespace

std::string Utf16ToUtf8(std::u16string_view text) { return ::utf8::utf16to8(text); }

std::u16string Utf8ToUtf16(std::string_view text) { return ::utf8::utf8to16(text); }

std::string_view TrimLeft(std::string_view text, std::string_view set) {
  const ByteSet bytes(set);
  const auto first =
      std::find_if_not(text.begin(), text.end(), [&](char b) { return bytes.Has(b); });
  if (first == text.end()) return {};
  return text.substr(first - text.begin());
}

std::string_view TrimRight(std::string_view text, std::string_view set) {
  const ByteSet bytes(set);
  const auto last =
      std::find_if_not(text.rbegin(), text.rend(), [&](char b) { return bytes.Has(b); });
  if (last == text.rend()) return {};
  return text.substr(0, text.rend() - last);
}

std::string_view Trim(std::string_view text, std::string_view set) {
  return TrimRight(TrimLeft(text, set), set);
}

std::string TrimCopy(std::string_view text, std::string_view set) {
  return std::string(Trim(text, set));
}

bool EqualsIgnoringCase(std::string_view left, std::string_view right) {
  return std::ranges::equal(left, right, {}, LowerAscii, LowerAscii);
}

int CompareIgnoreCase(const char* left, const char* right) {
  return CompareIgnoreCaseN(left, right, static_cast<size_t>(-1));
}

int CompareIgnoreCaseN(const char* left, const char* right, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    const int difference =
        static_cast<uint8_t>(LowerAscii(left[i])) - static_cast<uint8_t>(LowerAscii(right[i]));
    if (difference || !left[i]) return difference;
  }
  return 0;
}

char* DuplicateString(const char* text) { return strdup(text); }

void CopyStringBounded(char* destination, size_t size, const char* source, size_t count) {
  if (!size) return;
  const size_t limit = count ? std::min(count, size - 1) : size - 1;
  const size_t length = strnlen(source, limit);
  std::memcpy(destination, source, length);
  destination[length] = 0;
}

namespace utf8 {
namespace {

template <Fold fold>
uint64_t HashCodePoints(std::string_view text) {
  uint64_t hash = 0xCBF29CE484222325;
  for (Cursor cursor(text); !cursor.AtEnd();) {
    const uint32_t code_point = fold(cursor.Next());
    for (int shift = 0; shift < 32; shift += 8) {
      hash = (hash ^ ((code_point >> shift) & 0xFF)) * 0x100000001B3;
    }
  }
  return hash;
}

template <Fold fold>
bool EqualsUntilNul(std::string_view left, std::string_view right) {
  if (left.empty() || right.empty()) return left.empty() && right.empty();
  Cursor left_cursor(left);
  Cursor right_cursor(right);
  while (true) {
    const char32_t a = left_cursor.AtEnd() ? 0 : left_cursor.Next();
    const char32_t b = right_cursor.AtEnd() ? 0 : right_cursor.Next();
    if (fold(a) != fold(b)) return false;
    if (!a) return true;
  }
}

template <Fold fold>
bool HasPrefix(std::string_view text, std::string_view prefix) {
  Cursor text_cursor(text);
  for (Cursor prefix_cursor(prefix); !prefix_cursor.AtEnd();) {
    if (text_cursor.AtEnd() || fold(text_cursor.Next()) != fold(prefix_cursor.Next())) return false;
  }
  return true;
}

template <Fold fold>
bool HasSuffix(std::string_view text, std::string_view suffix) {
  ReverseCursor text_cursor(text);
  for (ReverseCursor suffix_cursor(suffix); !suffix_cursor.AtStart();) {
    if (text_cursor.AtStart() || fold(text_cursor.Previous()) != fold(suffix_cursor.Previous())) {
      return false;
    }
  }
  return true;
}

template <Fold fold>
size_t FindText(std::string_view text, std::string_view needle) {
  if (needle.empty()) return 0;
  for (Cursor cursor(text); !cursor.AtEnd(); cursor.Next()) {
    if (HasPrefix<fold>(cursor.Rest(), needle)) return cursor.Offset();
  }
  return npos;
}

template <Fold fold>
size_t FindAnyOf(std::string_view text, std::string_view set) {
  if (set.empty()) return 0;
  for (Cursor cursor(text); !cursor.AtEnd();) {
    const size_t offset = cursor.Offset();
    if (Contains<fold>(set, cursor.Next())) return offset;
  }
  return npos;
}

}  // namespace

std::string EncodeCodePoint(char32_t code_point) {
  std::string text;
  ::utf8::append(code_point, text);
  return text;
}

char32_t LowerAsciiCodePoint(char32_t code_point) {
  return code_point >= 'A' && code_point <= 'Z' ? code_point + 0x20 : code_point;
}

bool CodePointsEqualIgnoringAsciiCase(char32_t left, char32_t right) {
  return LowerAsciiCodePoint(left) == LowerAsciiCodePoint(right);
}

size_t CountCodePoints(std::string_view text) { return ::utf8::distance(text.begin(), text.end()); }

std::pair<CodePointIterator, CodePointIterator> MakeCodePointRange(std::string_view text) {
  return MakeCodePointRange(text.begin(), text.end());
}

std::pair<CodePointIterator, CodePointIterator> MakeCodePointRange(const char* begin,
                                                                   const char* end) {
  return {CodePointIterator(begin, begin, end), CodePointIterator(end, begin, end)};
}

size_t ByteDistance(const CodePointIterator& from, const CodePointIterator& to) {
  return to.base() - from.base();
}

std::string ToLowerAscii(std::string_view text) {
  std::string lowered;
  lowered.reserve(text.size());
  for (Cursor cursor(text); !cursor.AtEnd();) {
    ::utf8::append(LowerAsciiCodePoint(cursor.Next()), lowered);
  }
  return lowered;
}

uint64_t Hash(std::string_view text) { return HashCodePoints<Exact>(text); }

uint64_t HashIgnoringAsciiCase(std::string_view text) {
  return HashCodePoints<LowerAsciiCodePoint>(text);
}

bool Equals(std::string_view left, std::string_view right) {
  return EqualsUntilNul<Exact>(left, right);
}

bool EqualsUntilNulIgnoringAsciiCase(std::string_view left, std::string_view right) {
  return EqualsUntilNul<LowerAsciiCodePoint>(left, right);
}

bool EqualsIgnoringAsciiCase(std::string_view left, std::string_view right) {
  return left.size() == right.size() && HasPrefix<LowerAsciiCodePoint>(left, right);
}

bool StartsWith(std::string_view text, std::string_view prefix) {
  return HasPrefix<Exact>(text, prefix);
}

bool StartsWithIgnoringAsciiCase(std::string_view text, std::string_view prefix) {
  return HasPrefix<LowerAsciiCodePoint>(text, prefix);
}

bool EndsWith(std::string_view text, std::string_view suffix) {
  return HasSuffix<Exact>(text, suffix);
}

bool EndsWithIgnoringAsciiCase(std::string_view text, std::string_view suffix) {
  return HasSuffix<LowerAsciiCodePoint>(text, suffix);
}

bool StartsWithCodePoint(std::string_view text, char32_t code_point) {
  return !text.empty() && Cursor(text).Next() == code_point;
}

size_t Find(std::string_view text, std::string_view needle) {
  return FindText<Exact>(text, needle);
}

size_t FindIgnoringAsciiCase(std::string_view text, std::string_view needle) {
  return FindText<LowerAsciiCodePoint>(text, needle);
}

size_t FindFirstOf(std::string_view text, std::string_view set) {
  return FindAnyOf<Exact>(text, set);
}

size_t FindFirstOfIgnoringAsciiCase(std::string_view text, std::string_view set) {
  return FindAnyOf<LowerAsciiCodePoint>(text, set);
}

}  // namespace utf8
}  // namespace zub
