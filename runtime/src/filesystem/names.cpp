/*
 * Takes guest paths apart into names, and compares, resolves and joins them. The lists hold views
 * into the caller's bytes, so the path must outlive them; joining and folding make strings of
 * their own.
 */
#include "names.h"

#include <algorithm>
#include <cstdint>

#include "zub/core/text.h"

namespace zub::filesystem {

std::string FoldName(std::string_view name) {
  std::string folded(name);
  std::ranges::transform(folded, folded.begin(), LowerAscii);
  return folded;
}

Names SplitNames(std::string_view path) {
  Names names;
  while (!path.empty()) {
    // Without a separator the search gives `npos`, which is cut to the rest's length. "a//b" gives
    // "a", then an empty name that is skipped, then "b".
    const size_t end = std::min(path.find_first_of("\\/"), path.size());
    if (end) names.push_back(path.substr(0, end));
    path.remove_prefix(std::min(end + 1, path.size()));
  }
  return names;
}

std::string JoinNames(std::span<const std::string_view> names) {
  std::string path;
  for (const std::string_view name : names) {
    if (!path.empty()) path += '\\';
    path += name;
  }
  return path;
}

bool StartsWithNames(const Names& path, const Names& prefix) {
  // The size is checked first because `std::equal` reads as many names from `path` as `prefix`
  // has.
  return path.size() >= prefix.size() &&
         std::equal(prefix.begin(), prefix.end(), path.begin(), EqualsIgnoringCase);
}

Names ResolveDots(std::span<const std::string_view> names) {
  Names resolved;
  for (const std::string_view name : names) {
    if (name == ".") continue;
    if (name != "..") {
      resolved.push_back(name);
    } else if (!resolved.empty()) {
      // "a", "..", "..", "b" gives "b": the second ".." finds nothing to take away.
      resolved.pop_back();
    }
  }
  return resolved;
}

std::string JoinPaths(std::string_view left, std::string_view right) {
  std::string path(left);
  if (!left.empty() && !right.empty() && !left.ends_with('\\')) path += '\\';
  return path.append(right);
}

}  // namespace zub::filesystem
