#include "zub/filesystem/wildcard_pattern.h"

#include "names.h"

namespace zub::filesystem {

void WildcardPattern::SetPattern(std::string_view text) {
  pattern_ = text == "*.*" ? "*" : FoldName(text);
}

// Only the last '*' is ever tried again, so no pattern takes more than size x size steps.
bool WildcardPattern::Matches(std::string_view name) const {
  const std::string folded = FoldName(name);
  constexpr size_t kNone = std::string::npos;
  size_t at = 0;
  size_t star = kNone;
  size_t star_end = 0;  // how far the name's text goes that the star stands for
  for (size_t i = 0; i < folded.size();) {
    if (at < pattern_.size() && pattern_[at] == '*') {
      star = at++;
      star_end = i;
    } else if (at < pattern_.size() && (pattern_[at] == '?' || pattern_[at] == folded[i])) {
      ++at;
      ++i;
    } else if (star != kNone) {
      at = star + 1;
      i = ++star_end;
    } else {
      return false;
    }
  }
  return pattern_.find_first_not_of('*', at) == kNone;
}

}  // namespace zub::filesystem
