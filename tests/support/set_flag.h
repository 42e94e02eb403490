// Flags by name. A name or a value that is refused fails the test, which would test the default.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "zub/core/flags.h"

namespace zub::test {

using Flags = std::vector<std::pair<std::string, std::string>>;

inline void SetFlag(std::string_view name, std::string_view value) {
  EXPECT_TRUE(cvar::SetFlagByName(name, value)) << name << " = " << value;
}

inline void SetFlags(const Flags& flags) {
  for (const auto& [name, value] : flags) SetFlag(name, value);
}

}  // namespace zub::test
