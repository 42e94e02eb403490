// One line of a shader's text, taken from left to right.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace microcode {

class Line {
 public:
  Line(int number, std::string_view text) : number_(number), text_(text), rest_(text) {}

  // All of these skip the blanks in front.
  bool AtEnd();
  bool StartsWith(std::string_view text);
  bool Take(std::string_view text);
  void Expect(std::string_view text);
  void ExpectEnd();
  std::string_view Word();  // letters, digits and underscores
  std::string_view Through(std::string_view end);
  int32_t Integer(int32_t min, int32_t max);
  double Real();
  bool Boolean();
  // The position of the next word among the names, or the number that stands there instead.
  uint32_t Choice(std::span<const std::string_view> names);
  // "(p0)" or "(!p0)": the value that the predicate must have.
  std::optional<bool> Predicate();

  [[noreturn]] void Fail(const std::string& what) const;

 private:
  void SkipBlanks();

  int number_;
  std::string_view text_;
  std::string_view rest_;
};

std::optional<uint32_t> IndexOf(std::span<const std::string_view> names, std::string_view name);

}  // namespace microcode
