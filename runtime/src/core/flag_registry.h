// What the flag registry, its sources and its file share.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ranked_mutex.h"
#include "zub/core/flags.h"

namespace zub::cvar {

// Values by flag name, as text.
using OverrideMap = std::map<std::string, std::string, std::less<>>;

struct FlagRegistry {
  // Recursive, because change callbacks run under it and may read other flags.
  platform::RankedMutex<std::recursive_mutex> mutex{13, "the flag registry's"};
  std::vector<FlagEntry> flags;
  std::map<std::string, size_t, std::less<>> positions;
  std::map<std::string, std::vector<FlagChangeCallback>, std::less<>> change_callbacks;
  std::vector<std::string> pending_restart;

  // What the environment and the command line set, to be put over a configuration file again.
  OverrideMap environment;
  OverrideMap command_line;

  // What the user has set, where the title's own value stands over it in this run.
  OverrideMap users_values;

  std::atomic<bool> init_finalized{false};
  std::atomic<bool> init_only_override{false};
};

FlagRegistry& GetFlagRegistry();

// Whether the text keeps to the flag's range, allowed values and validator; logs why not.
bool MeetsConstraints(const FlagEntry& flag, std::string_view value);

// Sets what one of the two maps holds, over the values of a configuration file.
void ApplyStoredOverrides(const OverrideMap& overrides, std::string_view source);

}  // namespace zub::cvar
