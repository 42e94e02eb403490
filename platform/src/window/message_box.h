#pragma once

#include <string>
#include <string_view>

namespace platform {

// SDL makes a box as wide as its longest line. Lines end at a gap or within a path where they can.
std::string BreakLines(std::string_view text);

// Any thread, when the program is asked to end. Whoever shows a box, or is about to, goes on as if
// the user had closed it.
void EndMessageBoxes();

}  // namespace platform
