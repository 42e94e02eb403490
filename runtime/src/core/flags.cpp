/*
 * Keeps named settings whose values live in variables elsewhere, and reads, writes and checks them
 * as text. DefineFlag wraps a variable in an entry with functions that parse and format it; the
 * registrar adds the entry to the one registry and can refine it afterwards. Readers by name
 * format the variable and parse the text again, while SetFlagByName checks, parses and then tells
 * the callbacks. Functions here call each other with the registry's mutex held, which works
 * because it is recursive.
 */
#include "zub/core/flags.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdlib>
#include <type_traits>

#include "flag_registry.h"
#include "zub/core/log.h"

namespace zub::cvar {
namespace {

using RegistryLock = std::lock_guard<decltype(FlagRegistry::mutex)>;
using Command = std::function<void()>;

// constinit gives it its 0 before any flag is defined during start-up.
constinit std::atomic<uint32_t> change_count = 0;

template <class Storage>
constexpr FlagType kTypeOf = FlagType::kCommand;
template <>
constexpr FlagType kTypeOf<bool> = FlagType::kBool;
template <>
constexpr FlagType kTypeOf<int32_t> = FlagType::kInt32;
template <>
constexpr FlagType kTypeOf<int64_t> = FlagType::kInt64;
template <>
constexpr FlagType kTypeOf<uint32_t> = FlagType::kUint32;
template <>
constexpr FlagType kTypeOf<uint64_t> = FlagType::kUint64;
template <>
constexpr FlagType kTypeOf<double> = FlagType::kDouble;
template <>
constexpr FlagType kTypeOf<std::string> = FlagType::kString;

// Text to value. What follows the digits of an integer is ignored.

bool ParseValue(std::string_view text, bool* value) {
  *value = text == "1" || text == "yes" || text == "true";
  // Other texts, "on" and "TRUE" among them, mean false and are no error.
  return true;
}

template <class Integer>
bool ParseValue(std::string_view text, Integer* value) {
  // Leaves the value as it was when there is no leading number or it does not fit the type.
  return std::from_chars(text.data(), text.data() + text.size(), *value).ec == std::errc();
}

bool ParseValue(std::string_view text, double* value) {
  const std::string terminated(text);
  char* end;
  const double number = std::strtod(terminated.c_str(), &end);
  // The whole text must be a number. Empty text needs its own test, because strtod then stops at
  // the end, too.
  if (text.empty() || end != terminated.c_str() + terminated.size()) return false;
  *value = number;
  return true;
}

bool ParseValue(std::string_view text, std::string* value) {
  *value = text;
  return true;
}

bool ParseValue(std::string_view, Command*) { return false; }

// Six decimals, so 60 becomes "60.000000", and a smaller difference does not count as a change
// from the default.
std::string FormatValue(double value) { return fmt::format("{:f}", value); }
std::string FormatValue(const std::string& value) { return value; }
std::string FormatValue(const Command&) { return "<command>"; }
template <class Value>
std::string FormatValue(Value value) {
  return fmt::format("{}", value);
}

template <class Integer>
Integer GetFlagInteger(std::string_view name) {
  // Stays 0 for an unknown flag, whose text is empty, and for any text without a leading number.
  Integer value = 0;
  ParseValue(GetFlagValue(name), &value);
  return value;
}

template <class Predicate>
std::vector<std::string> ListNamesWhere(Predicate predicate) {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  std::vector<std::string> names;
  for (const FlagEntry& flag : registry.flags) {
    if (predicate(flag)) names.push_back(flag.name);
  }
  return names;
}

std::vector<std::string> Sorted(std::vector<std::string> names) {
  std::sort(names.begin(), names.end());
  return names;
}

bool DiffersFromDefault(const FlagEntry& flag) { return flag.format() != flag.default_value; }

// The number that a flag's range applies to. Texts and booleans count as 0.
bool ReadRangedNumber(const FlagEntry& flag, std::string_view value, double* number) {
  switch (flag.type) {
    case FlagType::kBool:
    case FlagType::kString:
      *number = 0;
      return true;
    case FlagType::kDouble:
      return ParseValue(value, number);
    default: {
      // Integers of all types pass through int64_t, so with a range set a uint64_t above
      // 9223372036854775807 is refused.
      int64_t integer;
      if (!ParseValue(value, &integer)) return false;
      *number = static_cast<double>(integer);
      return true;
    }
  }
}

}  // namespace

FlagRegistry& GetFlagRegistry() {
  // Built on first use, because flags in different source files register during start-up in no
  // fixed order. It also outlives their registrars, which unregister on destruction.
  static FlagRegistry registry;
  return registry;
}

std::string_view FlagTypeName(FlagType type) {
  switch (type) {
    case FlagType::kBool:
      return "bool";
    case FlagType::kInt32:
      return "int32";
    case FlagType::kInt64:
      return "int64";
    case FlagType::kUint32:
      return "uint32";
    case FlagType::kUint64:
      return "uint64";
    case FlagType::kDouble:
      return "double";
    case FlagType::kString:
      return "string";
    case FlagType::kCommand:
      return "command";
  }
  return "unknown";
}

std::string_view LifecycleName(Lifecycle lifecycle) {
  switch (lifecycle) {
    case Lifecycle::kInitOnly:
      return "init-only";
    case Lifecycle::kHotReload:
      return "hot-reload";
    case Lifecycle::kRequiresRestart:
      return "requires-restart";
  }
  return "unknown";
}

FlagRegistrar::FlagRegistrar(FlagEntry&& entry) {
  // Copied before the entry is moved away. A duplicate leaves name_ empty, so its registrar does
  // not remove the flag that was there first.
  std::string name = entry.name;
  if (RegisterFlag(std::move(entry)).second) name_ = std::move(name);
}

FlagRegistrar::~FlagRegistrar() {
  if (!name_.empty()) UnregisterFlag(name_);
}

FlagRegistrar&& FlagRegistrar::lifecycle(Lifecycle lifecycle) && {
  UpdateFlag(name_, [&](FlagEntry& flag) { flag.lifecycle = lifecycle; });
  return std::move(*this);
}

FlagRegistrar&& FlagRegistrar::range(double min, double max) && {
  UpdateFlag(name_, [&](FlagEntry& flag) {
    flag.min = min;
    flag.max = max;
  });
  return std::move(*this);
}

FlagRegistrar&& FlagRegistrar::allowed(std::initializer_list<std::string> values) && {
  UpdateFlag(name_, [&](FlagEntry& flag) { flag.allowed_values = values; });
  return std::move(*this);
}

FlagRegistrar&& FlagRegistrar::debug_only() && {
  UpdateFlag(name_, [](FlagEntry& flag) { flag.debug_only = true; });
  return std::move(*this);
}

std::pair<size_t, bool> RegisterFlag(FlagEntry&& entry) {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  // The new flag's position is the size before it is appended. If the name is taken, try_emplace
  // changes nothing.
  const auto [position, added] = registry.positions.try_emplace(entry.name, registry.flags.size());
  if (!added) {
    ZUB_ERROR(Core, "cvar: duplicate registration of '{}'; second registration ignored",
              entry.name);
    return {position->second, false};
  }
  registry.flags.push_back(std::move(entry));
  return {position->second, true};
}

void UnregisterFlag(std::string_view name) {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  const auto found = registry.positions.find(name);
  if (found == registry.positions.end()) return;

  RemoveFlagChangeCallbacks(name);
  std::erase(registry.pending_restart, name);
  const size_t removed = found->second;
  registry.positions.erase(found);
  // Subtracts 1 only from positions behind the gap: with 2 removed, 5 becomes 4 and 1 stays.
  for (auto& [other, position] : registry.positions) position -= position > removed;
  registry.flags.erase(registry.flags.begin() + removed);
}

void UpdateFlag(const std::string& name, std::function<void(FlagEntry&)> edit) {
  RegistryLock lock(GetFlagRegistry().mutex);
  if (FlagEntry* flag = FindFlag(name)) edit(*flag);
}

std::vector<FlagEntry>& AllFlags() { return GetFlagRegistry().flags; }

// The pointer holds until a flag is added or removed, since either may move the entries. Callers
// here keep the lock while they use it.
FlagEntry* FindFlag(std::string_view name) {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  const auto found = registry.positions.find(name);
  return found == registry.positions.end() ? nullptr : &registry.flags[found->second];
}

std::string GetFlagValue(std::string_view name) {
  RegistryLock lock(GetFlagRegistry().mutex);
  const FlagEntry* flag = FindFlag(name);
  return flag ? flag->format() : std::string();
}

std::string GetFlagString(std::string_view name) { return GetFlagValue(name); }

bool GetFlagBool(std::string_view name) {
  // Parsing a bool always succeeds and sets the value, so an unknown flag gives false.
  bool value;
  return ParseValue(GetFlagValue(name), &value) && value;
}

int32_t GetFlagInt32(std::string_view name) { return GetFlagInteger<int32_t>(name); }
int64_t GetFlagInt64(std::string_view name) { return GetFlagInteger<int64_t>(name); }
uint32_t GetFlagUint32(std::string_view name) { return GetFlagInteger<uint32_t>(name); }
uint64_t GetFlagUint64(std::string_view name) { return GetFlagInteger<uint64_t>(name); }

double GetFlagDouble(std::string_view name) {
  return std::strtod(GetFlagValue(name).c_str(), nullptr);
}

bool IsFlagNonDefault(std::string_view name) {
  RegistryLock lock(GetFlagRegistry().mutex);
  const FlagEntry* flag = FindFlag(name);
  return flag && DiffersFromDefault(*flag);
}

std::vector<std::string> ListFlagNames() {
  return Sorted(ListNamesWhere([](const FlagEntry&) { return true; }));
}

std::vector<std::string> ListFlagsInCategory(std::string_view category) {
  return Sorted(ListNamesWhere([&](const FlagEntry& flag) { return flag.category == category; }));
}

std::vector<std::string> ListFlagsWithLifecycle(Lifecycle lifecycle) {
  return Sorted(ListNamesWhere([&](const FlagEntry& flag) { return flag.lifecycle == lifecycle; }));
}

// In the order of registration, unlike the lists above.
std::vector<std::string> ListNonDefaultFlags() { return ListNamesWhere(DiffersFromDefault); }

bool MeetsConstraints(const FlagEntry& flag, std::string_view value) {
  if (flag.min || flag.max) {
    double number;
    if (!ReadRangedNumber(flag, value, &number)) return false;
    // Written so that "not a number" fails both.
    if (flag.min && !(number >= *flag.min)) {
      ZUB_WARN(Core, "Flag '{}': value {} below min ({})", flag.name, value, *flag.min);
      return false;
    }
    if (flag.max && !(number <= *flag.max)) {
      ZUB_WARN(Core, "Flag '{}': value {} exceeds max ({})", flag.name, value, *flag.max);
      return false;
    }
  }
  const std::vector<std::string>& allowed = flag.allowed_values;
  // Texts are compared as they are: if only "1" is allowed, "01" is not.
  if (!allowed.empty() && std::find(allowed.begin(), allowed.end(), value) == allowed.end()) {
    ZUB_WARN(Core, "Flag '{}': '{}' not in allowed values", flag.name, value);
    return false;
  }
  if (flag.validator && !flag.validator(value)) {
    ZUB_WARN(Core, "Flag '{}': custom validation failed for '{}'", flag.name, value);
    return false;
  }
  return true;
}

// Returns false, with the value unchanged, for an unknown or locked flag and for text that fails
// the checks or the parse.
bool SetFlagByName(std::string_view name, std::string_view value) {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  FlagEntry* flag = FindFlag(name);
  if (!flag) return false;
  // Init-only flags are locked from FinalizeInit on, except during a ScopedInitOverride.
  if (flag->lifecycle == Lifecycle::kInitOnly && registry.init_finalized &&
      !registry.init_only_override) {
    ZUB_WARN(Core, "Cannot modify init-only flag '{}' after initialization", name);
    return false;
  }
  // The checks must come first, since parse writes straight to the variable.
  if (!MeetsConstraints(*flag, value) || !flag->parse(value)) return false;
  registry.users_values.erase(flag->name);

  std::vector<std::string>& pending = registry.pending_restart;
  // Listed once however often it is set, and even if the value is the same as before.
  if (flag->lifecycle == Lifecycle::kRequiresRestart &&
      std::find(pending.begin(), pending.end(), name) == pending.end()) {
    pending.emplace_back(name);
  }
  // Callbacks run last, with the new value in place and the lock held. They get the text as it was
  // given, such as "yes" where the flag now reads "true".
  const auto callbacks = registry.change_callbacks.find(name);
  if (callbacks != registry.change_callbacks.end()) {
    // A copy: callbacks may add and remove callbacks.
    for (const FlagChangeCallback& callback : std::vector(callbacks->second)) callback(name, value);
  }
  return true;
}

// Passes by the checks, the init-only lock, the pending list and the callbacks, though parse still
// raises change_count.
void ResetFlag(std::string_view name) {
  RegistryLock lock(GetFlagRegistry().mutex);
  FlagEntry* flag = FindFlag(name);
  if (!flag) return;
  flag->parse(flag->default_value);
  GetFlagRegistry().users_values.erase(flag->name);
}

void ResetAllFlags() {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  for (FlagEntry& flag : registry.flags) flag.parse(flag.default_value);
  registry.users_values.clear();
}

// Rises on every parse through an entry, failed ones and resets included, so a reader can compare
// it with an earlier count to see whether to read again.
uint32_t FlagChangeCount() { return change_count; }

// The flag need not be registered yet, since the list is kept by name. UnregisterFlag drops it
// with the flag.
void AddFlagChangeCallback(std::string_view name, FlagChangeCallback callback) {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  registry.change_callbacks[std::string(name)].push_back(std::move(callback));
}

void RemoveFlagChangeCallbacks(std::string_view name) {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  const auto found = registry.change_callbacks.find(name);
  if (found != registry.change_callbacks.end()) registry.change_callbacks.erase(found);
}

std::vector<std::string> GetPendingRestartFlags() {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  return registry.pending_restart;
}

void ClearPendingRestartFlags() {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  registry.pending_restart.clear();
}

void FinalizeInit() {
  GetFlagRegistry().init_finalized = true;
  ZUB_DEBUG(Core, "cvar: initialization finalized");
}

bool IsInitFinalized() { return GetFlagRegistry().init_finalized; }

void ResetRegistryState() {
  FlagRegistry& registry = GetFlagRegistry();
  RegistryLock lock(registry.mutex);
  // This also clears users_values. Flags and their callbacks stay registered.
  ResetAllFlags();
  registry.pending_restart.clear();
  registry.command_line.clear();
  registry.environment.clear();
  registry.init_finalized = false;
}

// One switch for all threads and not a count, so scopes must not overlap: the first to end locks
// the flags again.
ScopedInitOverride::ScopedInitOverride() { GetFlagRegistry().init_only_override = true; }
ScopedInitOverride::~ScopedInitOverride() { GetFlagRegistry().init_only_override = false; }

template <class Storage>
FlagRegistrar DefineFlag(const char* name, Storage& storage, const char* category,
                         const char* description) {
  FlagEntry flag;
  flag.name = name;
  flag.type = kTypeOf<Storage>;
  flag.category = category;
  flag.description = description;
  // The variable is held by reference here and below, so it must outlive the flag.
  flag.parse = [&storage](std::string_view text) {
    const bool parsed = ParseValue(text, &storage);
    ++change_count;
    return parsed;
  };
  flag.format = [&storage] { return FormatValue(storage); };
  flag.execute = [&storage] {
    // Other types have nothing to run, so execute does nothing for them.
    if constexpr (std::is_same_v<Storage, Command>) storage();
  };
  // The default is what the variable holds at this moment, so it must have its initial value by
  // now.
  flag.default_value = FormatValue(storage);
  return FlagRegistrar(std::move(flag));
}

// Callers elsewhere link against these. A further type needs a line here and one for kTypeOf,
// without which it would count as a command.
template FlagRegistrar DefineFlag(const char*, bool&, const char*, const char*);
template FlagRegistrar DefineFlag(const char*, int32_t&, const char*, const char*);
template FlagRegistrar DefineFlag(const char*, int64_t&, const char*, const char*);
template FlagRegistrar DefineFlag(const char*, uint32_t&, const char*, const char*);
template FlagRegistrar DefineFlag(const char*, uint64_t&, const char*, const char*);
template FlagRegistrar DefineFlag(const char*, double&, const char*, const char*);
template FlagRegistrar DefineFlag(const char*, std::string&, const char*, const char*);
template FlagRegistrar DefineFlag(const char*, Command&, const char*, const char*);

}  // namespace zub::cvar
