// The partner SDK's library travels inside the program, and is loaded when it is first needed.
#pragma once

#include "platform/discord_sdk.h"

namespace zub::system {

struct DiscordSdk {
#define ZUB_FUNCTION_POINTER(result, name, parameters) result(*name) parameters;
  DISCORD_SDK_FUNCTIONS(ZUB_FUNCTION_POINTER)
#undef ZUB_FUNCTION_POINTER
};

// The embedded library's functions, else those of one that the host has. Null when neither is to
// be had. The first call decides, and says why.
const DiscordSdk* GetDiscordSdk();

}  // namespace zub::system
