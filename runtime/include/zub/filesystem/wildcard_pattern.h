// A file name with '*' for any run of characters and '?' for one. ASCII case does not matter.
#pragma once

#include <string>
#include <string_view>

namespace zub::filesystem {

class WildcardPattern {
 public:
  // A pattern without a text matches every name.
  WildcardPattern() { SetPattern("*"); }
  explicit WildcardPattern(std::string_view text) { SetPattern(text); }

  // "*.*" stands for every name, with a dot or without.
  void SetPattern(std::string_view text);
  bool Matches(std::string_view name) const;

 private:
  std::string pattern_;  // lower case
};

}  // namespace zub::filesystem
