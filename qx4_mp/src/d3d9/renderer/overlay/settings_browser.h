// Every flag of the program, by category, with an editor for each.
#pragma once

#include <array>
#include <string>

#include "zub/core/flags.h"

namespace qx4::d3d9 {

class SettingsBrowser {
 public:
  void Draw();

 private:
  void DrawCategories();
  bool Shows(const zub::cvar::FlagEntry& flag) const;

  std::array<char, 128> search_{};
  std::string category_;  // empty: all
  bool is_save_refused_ = false;
};

}  // namespace qx4::d3d9
