// What a hot path makes of flags that are looked up by name. It is made anew only after a flag has
// changed, and belongs to one thread.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "zub/core/flags.h"

namespace zub::cvar {

template <class Value>
class FlagMemo {
 public:
  const Value& Get(auto make) {
    const uint32_t changes = FlagChangeCount();
    if (std::exchange(seen_changes_, changes) != changes) value_ = make();
    return value_;
  }

 private:
  std::optional<uint32_t> seen_changes_;
  Value value_{};
};

}  // namespace zub::cvar
