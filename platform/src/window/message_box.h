#pragma once

namespace platform {

// Any thread. The one who shows a box goes on as if the user had closed it.
void CloseMessageBox();

}  // namespace platform
