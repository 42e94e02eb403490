/*
 * Takes a line of text apart from the front. The remaining text shrinks with each successful step,
 * while the full text and the line's number stay for the message that Fail throws. Lookups such as
 * Take report a mismatch and consume no more than blanks, whereas Expect and the number readers
 * throw.
 */
#include "line.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <charconv>

#include "microcode_assembler/microcode_assembler.h"

namespace microcode {

void Line::SkipBlanks() {
  rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r"), rest_.size()));
}

// StartsWith has to run first: it drops the blanks, without which the test for emptiness would
// miss a line that ends in them.
bool Line::AtEnd() { return StartsWith("//") || rest_.empty(); }

bool Line::StartsWith(std::string_view text) {
  SkipBlanks();
  return rest_.starts_with(text);
}

// This compares a prefix, not a whole word, so a caller with names that begin alike must try the
// longer one first.
bool Line::Take(std::string_view text) {
  if (!StartsWith(text)) return false;
  rest_.remove_prefix(text.size());
  return true;
}

void Line::Expect(std::string_view text) {
  if (!Take(text)) Fail(fmt::format("'{}' is missing", text));
}

void Line::ExpectEnd() {
  if (!AtEnd()) Fail(fmt::format("'{}' is too much", rest_));
}

std::string_view Line::Word() {
  SkipBlanks();
  const auto end =
      std::ranges::find_if_not(rest_, [](unsigned char c) { return std::isalnum(c) || c == '_'; });
  const std::string_view word(rest_.begin(), end);
  rest_.remove_prefix(word.size());
  return word;
}

std::string_view Line::Through(std::string_view end) {
  // If the end is not found, this takes all that is left, and Expect then fails.
  const std::string_view text = rest_.substr(0, rest_.find(end));
  rest_.remove_prefix(text.size());
  Expect(end);
  return text;
}

int32_t Line::Integer(int32_t min, int32_t max) {
  SkipBlanks();
  int32_t value = 0;
  const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value);
  if (error != std::errc() || value < min || value > max) {
    Fail(fmt::format("a number from {} to {} is missing", min, max));
  }
  rest_.remove_prefix(end - rest_.data());
  return value;
}

double Line::Real() {
  SkipBlanks();
  double value = 0;
  const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value);
  if (error != std::errc()) Fail("a number is missing");
  rest_.remove_prefix(end - rest_.data());
  return value;
}

bool Line::Boolean() {
  static constexpr std::string_view kNames[] = {"false", "true"};
  return Choice(kNames);
}

uint32_t Line::Choice(std::span<const std::string_view> names) {
  // A digit is read as the position itself, so a name that starts with one cannot be found through
  // here.
  if (!AtEnd() && std::isdigit(static_cast<unsigned char>(rest_.front()))) {
    return Integer(0, names.size() - 1);
  }
  const std::string_view word = Word();
  const std::optional<uint32_t> index = IndexOf(names, word);
  if (!index) Fail(fmt::format("'{}' is unknown", word));
  return *index;
}

std::optional<bool> Line::Predicate() {
  if (Take("(p0)")) return true;
  if (Take("(!p0)")) return false;
  return std::nullopt;
}

void Line::Fail(const std::string& what) const {
  throw Error(fmt::format("line {}: {}: {}", number_, what, text_));
}

std::optional<uint32_t> IndexOf(std::span<const std::string_view> names, std::string_view name) {
  const auto found = std::ranges::find(names, name);
  if (found == names.end()) return std::nullopt;
  return found - names.begin();
}

}  // namespace microcode
