#include "zub/core/config_file.h"

#include <fmt/format.h>
#include <toml++/toml.h>
#include <utf8.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <limits>
#include <tuple>

#include "flag_registry.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"

namespace zub::cvar {
namespace {

using Path = std::filesystem::path;

constexpr std::string_view kHeader =
    "# Quorvyn runtime configuration\n"
    "# Edit this file while the game is closed, then restart to apply init-only and\n"
    "# restart-required options. Hot-reload options can also be changed in-game.\n"
    "\n";

// Text as TOML can hold it: malformed UTF-8 would make the whole file unreadable.
std::string FormatTomlString(std::string_view text) {
  std::string valid;
  utf8::replace_invalid(text.begin(), text.end(), std::back_inserter(valid));
  std::string quoted = "\"";
  for (const char c : valid) {
    switch (c) {
      case '\b':
        quoted += "\\b";
        break;
      case '\t':
        quoted += "\\t";
        break;
      case '\n':
        quoted += "\\n";
        break;
      case '\f':
        quoted += "\\f";
        break;
      case '\r':
        quoted += "\\r";
        break;
      case '"':
      case '\\':
        quoted += '\\';
        quoted += c;
        break;
      default:
        if (static_cast<uint8_t>(c) < 0x20 || c == 0x7F) {
          quoted += fmt::format("\\u{:04X}", static_cast<uint8_t>(c));
        } else {
          quoted += c;
        }
    }
  }
  return quoted += '"';
}

std::string FormatTomlValue(const FlagEntry& flag, const std::string& value) {
  // TOML's integers end where the signed ones do. Numbers are read from texts as well.
  const bool too_large =
      flag.type == FlagType::kUint64 &&
      std::strtoull(value.c_str(), nullptr, 10) > uint64_t(std::numeric_limits<int64_t>::max());
  return flag.type == FlagType::kString || too_large ? FormatTomlString(value) : value;
}

std::string FormatComment(std::string_view text) {
  std::string comment = "# ";
  for (const char c : text) {
    if (c != '\r') comment += c;
    if (c == '\n') comment += "# ";
  }
  return comment += '\n';
}

std::string FormatBound(const std::optional<double>& bound, const char* unbounded) {
  return bound ? fmt::format("{:g}", *bound) : unbounded;
}

void WriteBanner(std::string& text, const std::string& category) {
  const std::string line = fmt::format("# {:=<77}\n", "");
  if (!text.empty()) text += '\n';
  text += line + "# " + (category.empty() ? "Uncategorized" : category) + "\n" + line + "\n";
}

void WriteAnnotations(std::string& text, const FlagEntry& flag) {
  if (!flag.description.empty()) text += FormatComment(flag.description);
  text += fmt::format("# Type: {}; Default: {}; Lifecycle: {}\n", FlagTypeName(flag.type),
                      FormatTomlValue(flag, flag.default_value), LifecycleName(flag.lifecycle));
  if (flag.min || flag.max) {
    text += fmt::format("# Range: {}..{}\n", FormatBound(flag.min, "-inf"),
                        FormatBound(flag.max, "+inf"));
  }
  if (!flag.allowed_values.empty()) {
    std::vector<std::string> allowed;
    for (const std::string& value : flag.allowed_values) allowed.push_back(FormatTomlString(value));
    text += fmt::format("# Allowed: {}\n", fmt::join(allowed, ", "));
  }
  if (flag.debug_only) text += "# Debug-only: true\n";
}

std::string UsersValue(const FlagEntry& flag) {
  const OverrideMap& users_values = GetFlagRegistry().users_values;
  const auto found = users_values.find(flag.name);
  return found == users_values.end() ? flag.format() : found->second;
}

struct Listing {
  std::optional<std::string_view> category;  // only this one
  bool with_defaults = false;
  bool for_file = false;  // the user's values, in groups and with comments
};

std::string WriteFlagsText(const Listing& listing) {
  FlagRegistry& registry = GetFlagRegistry();
  std::lock_guard lock(registry.mutex);
  std::vector<const FlagEntry*> flags;
  for (const FlagEntry& flag : registry.flags) {
    if (flag.type == FlagType::kCommand) continue;
    if (listing.category && flag.category != *listing.category) continue;
    if (!listing.with_defaults && flag.format() == flag.default_value) continue;
    flags.push_back(&flag);
  }
  if (listing.for_file) {
    std::sort(flags.begin(), flags.end(), [](const FlagEntry* left, const FlagEntry* right) {
      return std::tie(left->category, left->name) < std::tie(right->category, right->name);
    });
  }

  std::string text;
  const std::string* group = nullptr;
  for (const FlagEntry* flag : flags) {
    if (listing.for_file) {
      if (!group || *group != flag->category) WriteBanner(text, flag->category);
      group = &flag->category;
      WriteAnnotations(text, *flag);
    }
    const std::string value = listing.for_file ? UsersValue(*flag) : flag->format();
    text += fmt::format("{} = {}\n", flag->name, FormatTomlValue(*flag, value));
    if (listing.for_file) text += '\n';
  }
  return text;
}

void ApplyValue(const std::string& name, const toml::node& node) {
  std::string value;
  if (const auto* boolean = node.as_boolean()) {
    value = boolean->get() ? "true" : "false";
  } else if (const auto* integer = node.as_integer()) {
    value = fmt::format("{}", integer->get());
  } else if (const auto* number = node.as_floating_point()) {
    value = fmt::format("{:f}", number->get());
  } else if (const auto* text = node.as_string()) {
    value = text->get();
  } else {
    ZUB_WARN(Core, "Config: unsupported type for key '{}'", name);
    return;
  }
  if (SetFlagByName(name, value)) {
    ZUB_DEBUG(Core, "Config: {} = {}", name, value);
  } else if (FindFlag(name)) {
    ZUB_WARN(Core, "Config: '{}' is no value for '{}'", value, name);
  } else {
    ZUB_WARN(Core, "Config: unknown cvar '{}'", name);
  }
}

void ApplyTomlTable(const toml::table& table, const std::string& prefix) {
  for (const auto& [key, node] : table) {
    const std::string name = prefix.empty() ? std::string(key) : prefix + "_" + std::string(key);
    if (const toml::table* inner = node.as_table()) {
      // The levels of single log categories are no flags.
      if (name != "log_levels") ApplyTomlTable(*inner, name);
    } else {
      ApplyValue(name, node);
    }
  }
}

bool Exists(const Path& path) {
  std::error_code error;
  return std::filesystem::exists(path, error);
}

std::map<std::string, std::string> FindLogLevels(const toml::table& root) {
  std::map<std::string, std::string> levels;
  if (const toml::table* table = root["log"]["levels"].as_table()) {
    for (const auto& [category, level] : *table) {
      if (const auto* word = level.as_string()) levels.emplace(category, word->get());
    }
  }
  return levels;
}

// What the new file keeps of the one that it replaces: the levels of single log categories, which
// are no flags. A file that cannot be read is set aside, since its author will want to mend it.
std::string TakeOver(const Path& path) {
  if (!Exists(path)) return {};
  std::string text;
  try {
    for (const auto& [category, level] : FindLogLevels(toml::parse_file(path.string()))) {
      if (text.empty()) text = "\n[log.levels]\n";
      text += fmt::format("{} = {}\n", FormatTomlString(category), FormatTomlString(level));
    }
  } catch (const toml::parse_error&) {
    Path aside = path;
    aside += ".broken";
    std::filesystem::rename(path, aside);
    ZUB_WARN(Core, "SaveConfig: the unreadable file is now {}", aside.string());
  }
  return text;
}

}  // namespace

std::optional<std::string> LoadConfig(const std::filesystem::path& path) {
  if (!Exists(path)) {
    ZUB_DEBUG(Core, "Config file not found: {}", path.string());
    return std::nullopt;
  }
  toml::table root;
  try {
    root = toml::parse_file(path.string());
  } catch (const toml::parse_error& error) {
    const toml::source_position place = error.source().begin;
    std::string fault = fmt::format("Failed to parse config {}: {} (line {}, column {})",
                                    path.string(), error.description(), place.line, place.column);
    ZUB_ERROR(Core, "{}", fault);
    return fault;
  }
  ApplyTomlTable(root, "");
  ApplyStoredOverrides(GetFlagRegistry().environment, "environment");
  ApplyStoredOverrides(GetFlagRegistry().command_line, "command-line");
  ZUB_INFO(Core, "Loaded config from {}", path.string());
  return std::nullopt;
}

bool SaveConfig(const std::filesystem::path& path) {
  const std::string body = GenerateConfigText();
  if (body.empty()) {
    ZUB_DEBUG(Core, "SaveConfig: no flags to save");
    return true;
  }
  if (filesystem::IsWriteProtected(path)) {
    ZUB_ERROR(Core, "SaveConfig: failed to open {}", path.string());
    return false;
  }
  try {
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
    const std::string kept = TakeOver(path);
    if (filesystem::ReplaceFile(path, std::string(kHeader) + body + kept)) {
      ZUB_INFO(Core, "Saved config to {}", path.string());
      return true;
    }
    ZUB_ERROR(Core, "SaveConfig: failed to open {}", path.string());
  } catch (const std::exception& error) {
    ZUB_ERROR(Core, "SaveConfig: {}", error.what());
  }
  return false;
}

bool SetFlagForThisRun(std::string_view name, std::string_view value) {
  FlagRegistry& registry = GetFlagRegistry();
  std::lock_guard lock(registry.mutex);
  const FlagEntry* flag = FindFlag(name);
  if (!flag) return false;
  std::string users_value = UsersValue(*flag);
  if (!SetFlagByName(name, value)) return false;
  registry.users_values.insert_or_assign(std::string(name), std::move(users_value));
  return true;
}

std::string GenerateConfigText() {
  return WriteFlagsText({.with_defaults = true, .for_file = true});
}

std::string DumpNonDefaultFlags() { return WriteFlagsText({}); }

std::string DumpCategoryFlags(std::string_view category) {
  return WriteFlagsText({.category = category});
}

}  // namespace zub::cvar

namespace zub {

std::map<std::string, std::string> ReadLogCategoryLevels(const std::filesystem::path& path) {
  if (!cvar::Exists(path)) return {};
  try {
    return cvar::FindLogLevels(toml::parse_file(path.string()));
  } catch (const toml::parse_error&) {
    return {};  // the configuration's loader has reported it
  }
}

}  // namespace zub
