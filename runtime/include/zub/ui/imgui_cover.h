// What Dear ImGui's windows have covered in their last frame: the pointer may come there before the
// next one.
#pragma once

#include <imgui.h>

#include <vector>

namespace zub::ui {

class ImGuiCover {
 public:
  // Called after each frame of the current context.
  void NoteFrame();

  bool Includes(ImVec2 place) const;

 private:
  bool is_everywhere_ = false;
  std::vector<ImVec4> areas_;
};

}  // namespace zub::ui
