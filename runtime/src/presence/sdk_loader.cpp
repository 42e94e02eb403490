/*
 * Writes the embedded library to a private temporary folder, loads it from there and binds its
 * exported functions into one table of pointers. When the embedded copy cannot be written or
 * loaded, the host's own library search is tried by name. The outcome is kept for the life of the
 * process, so a failure is not tried again.
 */
#include "sdk_loader.h"

#include <fstream>
#include <iterator>
#include <optional>
#include <string>

#include "platform/error.h"
#include "platform/modules.h"
#include "platform/names.h"
#include "platform/private_folder.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"

extern const std::string_view DISCORD_PARTNER_SDK_DLL;

namespace zub::system {
namespace {

// The library is about to run within this program, so a file from an earlier start is used only if
// it has the very same bytes.
std::optional<std::filesystem::path> Extract(std::string_view bytes) {
  const auto folder = platform::PrivateTemporaryFolder("QX4DiscordSdk");
  if (!folder) return std::nullopt;
  // The size is part of the name, so libraries of different sizes do not replace each other: 1000
  // bytes give discord_partner_sdk_1000.dll.
  const std::filesystem::path path =
      *folder / fmt::format("discord_partner_sdk_{}.dll", bytes.size());
  std::error_code error;
  // The status is that of a link itself, not of its target, so a link counts as not regular and is
  // removed before the write.
  if (!std::filesystem::is_regular_file(std::filesystem::symlink_status(path, error))) {
    std::filesystem::remove(path, error);
  }
  std::ifstream file(path, std::ios::binary);
  // A file that cannot be opened reads as empty, so it differs from the library and is written
  // anew.
  const bool is_there = std::string(std::istreambuf_iterator<char>(file), {}) == bytes;
  return is_there || filesystem::ReplaceFile(path, bytes) ? std::optional(path) : std::nullopt;
}

HMODULE LoadEmbeddedDiscordSdk() {
  const std::optional<std::filesystem::path> path = Extract(DISCORD_PARTNER_SDK_DLL);
  if (!path) {
    ZUB_WARN(Sys, "Discord presence could not extract embedded Social SDK DLL");
    return nullptr;
  }
  const HMODULE library = LoadLibraryW(platform::WideName(filesystem::PathToUtf8(*path)).c_str());
  if (library) {
    ZUB_INFO(Sys, "Discord presence loaded embedded Social SDK DLL");
  } else {
    ZUB_WARN(Sys, "Discord presence could not load embedded Social SDK DLL ({})", GetLastError());
  }
  return library;
}

std::optional<DiscordSdk> LoadDiscordSdk() {
  HMODULE library = LoadEmbeddedDiscordSdk();
  if (!library) library = LoadLibraryW(u"discord_partner_sdk.dll");
  if (!library) return std::nullopt;
  DiscordSdk sdk;
  // One missing export rejects the whole table, so callers need not test single pointers.
  bool is_whole = true;
#define BIND(result, name, parameters)                                                        \
  sdk.name = reinterpret_cast<decltype(sdk.name)>(GetProcAddress(library, "Discord_" #name)); \
  is_whole &= sdk.name != nullptr;
  DISCORD_SDK_FUNCTIONS(BIND)
#undef BIND
  return is_whole ? std::optional(sdk) : std::nullopt;
}

}  // namespace

const DiscordSdk* GetDiscordSdk() {
  static const std::optional<DiscordSdk> sdk = LoadDiscordSdk();
  return sdk ? &*sdk : nullptr;
}

}  // namespace zub::system
