// Configuration flags: typed, named values that the command line, the environment, the
// configuration file and the overlays can set.
//
// The file that owns a flag defines it and reads it directly:
//
//   ZUB_FLAG_UINT32(frame_limit, 60, "GPU", "Frames per second").range(1, 1000);
//   ...
//   if (FLAGS(frame_limit) > 30) ...
//
// Other files name it with ZUB_DECLARE_UINT32(frame_limit). Text flags may change while they are
// read: take a copy with zub::cvar::GetFlagString.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zub::cvar {

enum class FlagType : uint32_t {
  kBool,
  kInt32,
  kInt64,
  kUint32,
  kUint64,
  kDouble,
  kString,
  kCommand,
};

enum class Lifecycle : uint32_t {
  kInitOnly,         // refused once initialisation is finalised
  kHotReload,        // takes effect at once; what a flag is that does not say otherwise
  kRequiresRestart,  // takes effect after a restart: read at the start, or for things that stay
};

std::string_view FlagTypeName(FlagType type);
std::string_view LifecycleName(Lifecycle lifecycle);

struct FlagEntry {
  std::string name;
  FlagType type = FlagType::kBool;
  std::string category;
  std::string description;
  std::function<bool(std::string_view)> parse;
  std::function<std::string()> format;
  std::function<void()> execute;
  Lifecycle lifecycle = Lifecycle::kHotReload;
  std::optional<double> min;
  std::optional<double> max;
  std::vector<std::string> allowed_values;
  std::function<bool(std::string_view)> validator;
  std::string default_value;
  bool debug_only = false;
};

using FlagChangeCallback = std::function<void(std::string_view name, std::string_view value)>;

// Registers a flag for the life of the static object that holds it.
class FlagRegistrar {
 public:
  explicit FlagRegistrar(FlagEntry&& entry);
  FlagRegistrar(FlagRegistrar&& other) noexcept : name_(std::exchange(other.name_, {})) {}
  ~FlagRegistrar();

  FlagRegistrar&& lifecycle(Lifecycle lifecycle) &&;
  FlagRegistrar&& range(double min, double max) &&;
  FlagRegistrar&& allowed(std::initializer_list<std::string> values) &&;
  FlagRegistrar&& debug_only() &&;

 private:
  std::string name_;
};

std::pair<size_t, bool> RegisterFlag(FlagEntry&& entry);
void UnregisterFlag(std::string_view name);
void UpdateFlag(const std::string& name, std::function<void(FlagEntry&)> edit);

std::vector<FlagEntry>& AllFlags();
FlagEntry* FindFlag(std::string_view name);
std::string GetFlagValue(std::string_view name);
std::string GetFlagString(std::string_view name);
bool GetFlagBool(std::string_view name);
int32_t GetFlagInt32(std::string_view name);
int64_t GetFlagInt64(std::string_view name);
uint32_t GetFlagUint32(std::string_view name);
uint64_t GetFlagUint64(std::string_view name);
double GetFlagDouble(std::string_view name);
bool IsFlagNonDefault(std::string_view name);
std::vector<std::string> ListFlagNames();
std::vector<std::string> ListFlagsInCategory(std::string_view category);
std::vector<std::string> ListFlagsWithLifecycle(Lifecycle lifecycle);
std::vector<std::string> ListNonDefaultFlags();

// The validated way to change a flag from text while the program runs.
bool SetFlagByName(std::string_view name, std::string_view value);
void ResetFlag(std::string_view name);
void ResetAllFlags();

// Grows whenever any flag gets a value, in whatever way: who keeps what he has made of text flags
// learns from it when to look again.
uint32_t FlagChangeCount();

void AddFlagChangeCallback(std::string_view name, FlagChangeCallback callback);
void RemoveFlagChangeCallbacks(std::string_view name);
std::vector<std::string> GetPendingRestartFlags();
void ClearPendingRestartFlags();

void FinalizeInit();
bool IsInitFinalized();
void ResetRegistryState();

// Lets init-only flags be set after FinalizeInit. Guards do not nest.
class ScopedInitOverride {
 public:
  ScopedInitOverride();
  ~ScopedInitOverride();
  ScopedInitOverride(const ScopedInitOverride&) = delete;
};

// Builds the entry of a flag that follows the definition pattern.
template <class Storage>
FlagRegistrar DefineFlag(const char* name, Storage& storage, const char* category,
                         const char* description);

}  // namespace zub::cvar

#define FLAGS(name) FLAGS_##name##_storage_()

#define ZUB_DECLARE_FLAG_(type, name) type& FLAGS_##name##_storage_()
#define ZUB_DECLARE_BOOL(name) ZUB_DECLARE_FLAG_(bool, name)
#define ZUB_DECLARE_INT32(name) ZUB_DECLARE_FLAG_(int32_t, name)
#define ZUB_DECLARE_INT64(name) ZUB_DECLARE_FLAG_(int64_t, name)
#define ZUB_DECLARE_UINT32(name) ZUB_DECLARE_FLAG_(uint32_t, name)
#define ZUB_DECLARE_UINT64(name) ZUB_DECLARE_FLAG_(uint64_t, name)
#define ZUB_DECLARE_DOUBLE(name) ZUB_DECLARE_FLAG_(double, name)
#define ZUB_DECLARE_STRING(name) ZUB_DECLARE_FLAG_(std::string, name)

// Modifiers may follow: ZUB_FLAG_INT32(...).range(0, 60);
#define ZUB_FLAG_(type, name, default_value, category, description) \
  type& FLAGS_##name##_storage_() {                                 \
    static type value = default_value;                              \
    return value;                                                   \
  }                                                                 \
  static const ::zub::cvar::FlagRegistrar flag_##name##_ =          \
      ::zub::cvar::DefineFlag(#name, FLAGS_##name##_storage_(), category, description)
#define ZUB_FLAG_BOOL(...) ZUB_FLAG_(bool, __VA_ARGS__)
#define ZUB_FLAG_INT32(...) ZUB_FLAG_(int32_t, __VA_ARGS__)
#define ZUB_FLAG_INT64(...) ZUB_FLAG_(int64_t, __VA_ARGS__)
#define ZUB_FLAG_UINT32(...) ZUB_FLAG_(uint32_t, __VA_ARGS__)
#define ZUB_FLAG_UINT64(...) ZUB_FLAG_(uint64_t, __VA_ARGS__)
#define ZUB_FLAG_DOUBLE(...) ZUB_FLAG_(double, __VA_ARGS__)
#define ZUB_FLAG_STRING(...) ZUB_FLAG_(std::string, __VA_ARGS__)
#define ZUB_FLAG_COMMAND(...) ZUB_FLAG_(std::function<void()>, __VA_ARGS__)
