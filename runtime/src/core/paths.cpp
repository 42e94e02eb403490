// Path arithmetic. Only SplitPath, CanonicalizePath and FixPathSeparators know both separators; to
// everything else the other one is an ordinary character.

#include "code_points.h"
#include "zub/core/text.h"

namespace zub::utf8 {
namespace {

// Rest is taken before Previous steps back, so it still holds the code point that turns out not to
// be a separator. A path of separators alone comes out empty.
std::string_view WithoutTrailingSeparators(std::string_view path, char32_t separator) {
  for (ReverseCursor cursor(path); !cursor.AtStart();) {
    const std::string_view rest = cursor.Rest();
    if (cursor.Previous() != separator) return rest;
  }
  return {};
}

// Keeps the separator that stands before the component.
std::string_view WithoutLastComponent(std::string_view path, char32_t separator) {
  // Here rest ends with the separator just found: a/b gives a/, while b alone gives nothing.
  for (ReverseCursor cursor(path); !cursor.AtStart();) {
    const std::string_view rest = cursor.Rest();
    if (cursor.Previous() == separator) return rest;
  }
  return {};
}

template <class Part>
std::string JoinParts(const std::vector<Part>& parts, char32_t separator) {
  std::string joined;
  for (const Part& part : parts) joined = JoinPath(joined, part, separator);
  return joined;
}

}  // namespace

// The parts are views into text, which must outlive them. A delimiter at the very end adds no
// empty part, even when empty ones are kept: splitting a,,b, at commas gives a, an empty part and
// b.
std::vector<std::string_view> Split(std::string_view text, std::string_view delimiters,
                                    bool drop_empty) {
  std::vector<std::string_view> parts;
  size_t start = 0;
  for (Cursor cursor(text); !cursor.AtEnd();) {
    const size_t end = cursor.Offset();
    if (!Contains<Exact>(delimiters, cursor.Next())) continue;
    if (end > start || !drop_empty) parts.push_back(text.substr(start, end - start));
    start = cursor.Offset();
  }
  if (start < text.size()) parts.push_back(text.substr(start));
  return parts;
}

// Dropping empty parts makes doubled separators vanish, but a leading one as well, which
// CanonicalizePath has to put back.
std::vector<std::string_view> SplitPath(std::string_view path) { return Split(path, "\\/", true); }

std::string JoinPath(std::string_view left, std::string_view right, char32_t separator) {
  if (left.empty()) return std::string(right);
  if (right.empty()) return std::string(left);
  std::string joined(left);
  // Looks at the left side alone: a/ and b give a/b, but a/ and /b give a//b.
  if (ReverseCursor(left).Previous() != separator) ::utf8::append(separator, joined);
  return joined.append(right);
}

std::string JoinPathParts(const std::vector<std::string_view>& parts, char32_t separator) {
  return JoinParts(parts, separator);
}

std::string JoinPathParts(const std::vector<std::string>& parts, char32_t separator) {
  return JoinParts(parts, separator);
}

// A run of separators of either kind becomes one, also at the start: with / as separator, \\a\/b
// becomes /a/b.
std::string FixPathSeparators(std::string_view path, char32_t separator) {
  const char32_t other = separator == U'\\' ? U'/' : U'\\';
  std::string fixed;
  bool after_separator = false;
  for (Cursor cursor(path); !cursor.AtEnd();) {
    const char32_t code_point = cursor.Next();
    const bool is_separator = code_point == separator || code_point == other;
    if (is_separator && after_separator) continue;
    ::utf8::append(is_separator ? separator : code_point, fixed);
    after_separator = is_separator;
  }
  return fixed;
}

std::string NameFromPath(std::string_view path, char32_t separator) {
  const std::string_view trimmed = WithoutTrailingSeparators(path, separator);
  // The name is what WithoutLastComponent cuts off: a/b/ is trimmed to a/b, the part kept is a/,
  // and b remains.
  return std::string(trimmed.substr(WithoutLastComponent(trimmed, separator).size()));
}

std::string BaseNameFromPath(std::string_view path, char32_t separator) {
  return std::string(WithoutExtension(NameFromPath(path, separator)));
}

std::string ParentPath(std::string_view path, char32_t separator) {
  const std::string_view folder =
      WithoutLastComponent(WithoutTrailingSeparators(path, separator), separator);
  // For a/b/c/ the folder is a/b/ and the parent a/b. For game:/x the folder is game:/ and the
  // parent game:, so the folder is returned instead. A single component has an empty parent.
  const std::string_view parent = WithoutTrailingSeparators(folder, separator);
  // A device root keeps its separator.
  return std::string(parent.ends_with(':') ? folder : parent);
}

// A .. removes the part before it, but not a device name, and is itself dropped:
// game:/../a/./b/../c becomes game:/a/c.
std::string CanonicalizePath(std::string_view path, char32_t separator) {
  std::vector<std::string_view> parts = SplitPath(path);
  size_t kept = 0;
  // The parts are compacted in place. At most one is kept for each one read, so no part is
  // overwritten before its turn.
  for (const std::string_view part : parts) {
    if (part == ".") continue;
    if (part != "..") {
      parts[kept++] = part;
    } else if (kept && !parts[kept - 1].ends_with(':')) {
      --kept;
    }
  }
  parts.resize(kept);

  const std::string joined = JoinPathParts(parts, separator);
  return StartsWithCodePoint(path, separator) ? EncodeCodePoint(separator) + joined : joined;
}

// Makes one key for the spellings of a path: Game:\Data\..\A.txt loses its device, then the Data
// step, and ends as a.txt. A colon without a separator after it is left alone. Trimming the front
// gives /a and a the same key.
std::string NormalizePathForLookup(std::string_view path) {
  std::string fixed = FixPathSeparators(path, U'/');
  const size_t colon = fixed.find(':');
  if (colon != std::string::npos && fixed.compare(colon, 2, ":/") == 0) fixed.erase(0, colon + 2);
  const std::string canonical = CanonicalizePath(fixed, U'/');
  return ToLowerAscii(TrimLeft(canonical, "/"));
}

}  // namespace zub::utf8
