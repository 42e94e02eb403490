#pragma once

namespace platform {

// Any thread, when the program is asked to end. Whoever shows a box, or is about to, goes on as if
// the user had closed it.
void EndMessageBoxes();

}  // namespace platform
