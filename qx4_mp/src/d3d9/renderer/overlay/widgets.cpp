/*
 * Fits windows and tooltips to the current display, so that the sizes asked for by callers are
 * upper wishes rather than demands.
 */
#include "overlay/widgets.h"

#include <algorithm>

namespace qx4::d3d9 {
namespace {

constexpr float kWidestTooltip = 600;

}  // namespace

bool BeginWindow(const char* title, ImVec2 place, ImVec2 size, bool* is_open) {
  const ImVec2 display = ImGui::GetIO().DisplaySize;
  // The room left beside the window is clamped between 0 and the wished place. For a width of 620
  // and a place of 20, a display of 800 gives 20, one of 630 gives 10 and one of 500 gives 0. The
  // place must not be negative.
  ImGui::SetNextWindowPos({std::clamp(display.x - size.x, 0.0f, place.x),
                           std::clamp(display.y - size.y, 0.0f, place.y)},
                          ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowSize(size, ImGuiCond_FirstUseEver);
  // The least size makes the window usable again when a display that was tiny grows.
  ImGui::SetNextWindowSizeConstraints(
      {std::min(size.x / 2, display.x), std::min(size.y / 2, display.y)}, display);
  return ImGui::Begin(title, is_open);
}

void SetWrappedTooltip(const std::string& text) {
  if (!ImGui::BeginItemTooltip()) return;
  const float room = ImGui::GetIO().DisplaySize.x - 2 * ImGui::GetStyle().WindowPadding.x;
  ImGui::PushTextWrapPos(std::min(kWidestTooltip, room));
  ImGui::TextUnformatted(text.c_str());
  ImGui::PopTextWrapPos();
  ImGui::EndTooltip();
}

}  // namespace qx4::d3d9
