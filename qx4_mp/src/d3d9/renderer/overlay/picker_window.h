// Asks the picker for the draws under the mouse, and offers the debugging aids for each of them.
#pragma once

#include <imgui.h>

#include <optional>
#include <vector>

#include "diagnostics/picker.h"

namespace qx4::d3d9 {

class PickerWindow {
 public:
  // False when the user has closed it.
  bool Draw(Picker& picker, std::optional<ImVec2> scene_click);

 private:
  void Update(Picker& picker, std::optional<ImVec2> place);
  void DrawOptions(Picker& picker);
  void DrawHits(Picker& picker);
  std::vector<const PickHit*> NearestFirst(const Picker& picker) const;

  bool is_pending_ = false;
  bool hovers_ = false;
  int frames_since_hover_ = 0;
  bool shows_all_depths_ = false;
  bool includes_other_passes_ = false;
};

}  // namespace qx4::d3d9
