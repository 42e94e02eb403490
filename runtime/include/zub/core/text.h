// Text and guest paths: conversion, comparison, search and path arithmetic by code points.
//
// Guest paths are UTF-8 with backslashes. Case is folded for ASCII letters only. Malformed text
// throws utf8-cpp's exceptions; nothing that handles guest input lets them pass the export
// boundary.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <utf8.h>

#include <charconv>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zub {

std::string Utf16ToUtf8(std::u16string_view text);
std::u16string Utf8ToUtf16(std::string_view text);

inline constexpr std::string_view kWhitespace = " \t\n\v\f\r";

std::string_view TrimLeft(std::string_view text, std::string_view set);
std::string_view TrimRight(std::string_view text, std::string_view set);
std::string_view Trim(std::string_view text, std::string_view set);
std::string TrimCopy(std::string_view text, std::string_view set);
inline std::string_view TrimWhitespace(std::string_view text) { return Trim(text, kWhitespace); }

// Nothing for a text that is not all digits of the base, and for a number that does not fit.
template <class T>
std::optional<T> ParseNumber(std::string_view text, int base = 10) {
  T value;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value, base);
  return error == std::errc() && end == text.end() ? std::optional(value) : std::nullopt;
}
// The same for the digits that a text begins with.
template <class T>
std::optional<T> ParseLeadingNumber(std::string_view text, int base = 10) {
  T value;
  const std::errc error = std::from_chars(text.begin(), text.end(), value, base).ec;
  return error == std::errc() ? std::optional(value) : std::nullopt;
}
constexpr bool HasHexPrefix(std::string_view text) {
  return text.starts_with("0x") || text.starts_with("0X");
}
// With or without the prefix.
inline std::optional<uint64_t> ParseHexId(std::string_view text) {
  return ParseNumber<uint64_t>(text.substr(HasHexPrefix(text) ? 2 : 0), 16);
}

// For bytes that need not be UTF-8.
constexpr char LowerAscii(char letter) {
  return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 0x20) : letter;
}
bool EqualsIgnoringCase(std::string_view left, std::string_view right);
// The last component of a guest path.
constexpr std::string_view FileNameOf(std::string_view path) {
  return path.substr(path.rfind('\\') + 1);
}
// A name that begins with its only dot has no extension.
constexpr std::string_view WithoutExtension(std::string_view file_name) {
  const size_t dot = file_name.rfind('.');
  return dot ? file_name.substr(0, dot) : file_name;
}

int CompareIgnoreCase(const char* left, const char* right);
int CompareIgnoreCaseN(const char* left, const char* right, size_t count);
char* DuplicateString(const char* text);
void CopyStringBounded(char* destination, size_t size, const char* source, size_t count);

namespace utf8 {

inline constexpr size_t npos = static_cast<size_t>(-1);

using CodePointIterator = ::utf8::iterator<std::string_view::const_iterator>;

std::string EncodeCodePoint(char32_t code_point);
char32_t LowerAsciiCodePoint(char32_t code_point);
bool CodePointsEqualIgnoringAsciiCase(char32_t left, char32_t right);
size_t CountCodePoints(std::string_view text);
std::pair<CodePointIterator, CodePointIterator> MakeCodePointRange(std::string_view text);
std::pair<CodePointIterator, CodePointIterator> MakeCodePointRange(const char* begin,
                                                                   const char* end);
size_t ByteDistance(const CodePointIterator& from, const CodePointIterator& to);

std::string ToLowerAscii(std::string_view text);
uint64_t Hash(std::string_view text);
uint64_t HashIgnoringAsciiCase(std::string_view text);

// Stop at a NUL, for the padded name fields of executable images.
bool Equals(std::string_view left, std::string_view right);
bool EqualsUntilNulIgnoringAsciiCase(std::string_view left, std::string_view right);

bool EqualsIgnoringAsciiCase(std::string_view left, std::string_view right);
bool StartsWith(std::string_view text, std::string_view prefix);
bool StartsWithIgnoringAsciiCase(std::string_view text, std::string_view prefix);
bool EndsWith(std::string_view text, std::string_view suffix);
bool EndsWithIgnoringAsciiCase(std::string_view text, std::string_view suffix);
bool StartsWithCodePoint(std::string_view text, char32_t code_point);

size_t Find(std::string_view text, std::string_view needle);
size_t FindIgnoringAsciiCase(std::string_view text, std::string_view needle);
size_t FindFirstOf(std::string_view text, std::string_view set);
size_t FindFirstOfIgnoringAsciiCase(std::string_view text, std::string_view set);

std::vector<std::string_view> Split(std::string_view text, std::string_view delimiters,
                                    bool drop_empty);
std::vector<std::string_view> SplitPath(std::string_view path);
std::string JoinPath(std::string_view left, std::string_view right, char32_t separator);
std::string JoinPathParts(const std::vector<std::string_view>& parts, char32_t separator);
std::string JoinPathParts(const std::vector<std::string>& parts, char32_t separator);
std::string FixPathSeparators(std::string_view path, char32_t separator);
std::string NameFromPath(std::string_view path, char32_t separator);
std::string BaseNameFromPath(std::string_view path, char32_t separator);
std::string ParentPath(std::string_view path, char32_t separator);
std::string CanonicalizePath(std::string_view path, char32_t separator);
std::string NormalizePathForLookup(std::string_view path);

}  // namespace utf8
}  // namespace zub
