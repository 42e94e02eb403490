// Host names as wide text and back.
//
// The host's names are bytes and usually UTF-8. A byte that is none becomes the lone surrogate
// 0xDC00 + byte, which no valid name has, so that every file that is listed can be opened.
#pragma once

#include <string>
#include <string_view>

namespace platform {

std::u16string WideName(std::string_view name);
std::string HostName(std::u16string_view name);

}  // namespace platform
