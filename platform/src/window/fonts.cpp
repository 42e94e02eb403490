#include <unistd.h>

#include "platform/window.h"

namespace platform {

std::string FindJapaneseFont() {
  // Where distributions put the usual ones. The first is a link to the user's choice.
  constexpr const char* kPaths[] = {
      "/usr/share/fonts/truetype/fonts-japanese-gothic.ttf",
      "/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc",
      "/usr/share/fonts/noto-cjk/NotoSansCJK-Regular.ttc",
      "/usr/share/fonts/google-noto-sans-cjk-fonts/NotoSansCJK-Regular.ttc",
  };
  for (const char* path : kPaths) {
    if (access(path, R_OK) == 0) return path;
  }
  return {};
}

}  // namespace platform
