// Guest paths as lists of names.
//
// Guests pass bytes that need not be UTF-8, so names are compared as bytes; only ASCII letters
// fold.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zub::filesystem {

using Names = std::vector<std::string_view>;

std::string FoldName(std::string_view name);

// Both separators part names; empty ones are left out.
Names SplitNames(std::string_view path);
std::string JoinNames(std::span<const std::string_view> names);

bool StartsWithNames(const Names& path, const Names& prefix);

// The names without "." and "..", which never lead above the first one.
Names ResolveDots(std::span<const std::string_view> names);

// `right` below `left`, where either may be empty.
std::string JoinPaths(std::string_view left, std::string_view right);

}  // namespace zub::filesystem
