/*
 * Gives the player of a content root an id that lasts, kept as 16 hex digits in a file there, and
 * moves folders with former names over to it. KeptXuid finds or draws the id, while KeepXuid tries
 * to set a given one. Both leave the writing to KeepFirstXuid, which settles under a file lock
 * which id counts, and rename folders only once that id is on disk.
 */
#include "user_identity.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>
#include <random>
#include <string>

#include "package_place.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/text.h"

namespace zub::system::xam {
namespace {

namespace fs = std::filesystem;

constexpr uint64_t kLocalPlayer = 0xB100000000000000;
// The low 54 bits are the player's own; the ten above them must equal those of kLocalPlayer.
constexpr uint64_t kPlayerBits = 0x003FFFFFFFFFFFFF;

fs::path IdFile(const fs::path& content_root) { return content_root / "xuid"; }

std::string IdText(uint64_t xuid) { return fmt::format("{:016X}", xuid); }

std::optional<uint64_t> ReadXuid(const fs::path& file) {
  const auto text = filesystem::ReadFileStart(file, IdText(0).size());
  const uint64_t xuid = text ? ParseHexId(*text).value_or(0) : 0;
  // 0xB13F... passes and 0xB140... does not. A missing or unreadable id has become 0 by now and
  // fails here as well.
  if ((xuid & ~kPlayerBits) != kLocalPlayer) return std::nullopt;
  return xuid;
}

uint64_t DrawXuid() {
  std::random_device device;
  // Starts at 1, so the player's own bits are never all zero.
  return kLocalPlayer | std::uniform_int_distribution<uint64_t>(1, kPlayerBits)(device);
}

// Of copies that start at once, the first keeps its own for all. Nothing when the file cannot be
// written.
std::optional<uint64_t> KeepFirstXuid(const fs::path& file, uint64_t xuid) {
  std::error_code error;
  fs::create_directories(file.parent_path(), error);
  // Append mode creates the file when needed but does not empty it, so an id that another copy has
  // just written survives the opening.
  const std::unique_ptr<FILE, int (*)(FILE*)> stream(filesystem::OpenStdioFile(file, "ab"),
                                                     std::fclose);
  if (!stream) return std::nullopt;
  const filesystem::StdioFileLock lock(stream.get());
  // The caller looked without the lock, so another copy may have written since. The id returned
  // can thus differ from the one passed in, and callers have to go by the result.
  if (const auto kept = ReadXuid(file)) return kept;
  return filesystem::ReplaceFile(file, IdText(xuid)) ? std::optional(xuid) : std::nullopt;
}

// From the 64-bit FNV-1a hash of the bytes.
uint64_t FormerXuid(std::string_view gamertag, std::string_view machine_name) {
  uint64_t hash = 0xCBF29CE484222325;
  for (const uint8_t byte : fmt::format("{}@{}", gamertag, machine_name)) {
    // Folders on disk bear names made from this value, so any change to the calculation would
    // leave them unfound.
    hash = (hash ^ byte) * 0x100000001B3;
  }
  return kLocalPlayer | (hash & kPlayerBits);
}

void TakeOverSaves(const fs::path& content_root, std::string_view gamertag, uint64_t xuid) {
  const fs::path own = content_root / IdText(xuid);
  std::error_code error;
  const char* const machine_names[] = {std::getenv("COMPUTERNAME"), std::getenv("HOSTNAME"),
                                       "local"};
  for (const char* const machine_name : machine_names) {
    // Checked before each name: once a rename has worked, or if the player has saves already, the
    // others are left alone. After a failed rename the next name gets its turn.
    if (fs::exists(own, error)) return;
    const uint64_t former = FormerXuid(gamertag, machine_name ? machine_name : "");
    const fs::path saves = content_root / IdText(former);
    if (!fs::exists(saves, error)) continue;
    fs::rename(saves, own, error);
    if (!error) ZUB_INFO(Sys, "The saves of {:016X} belong to {:016X} now", former, xuid);
  }
}

std::string FormerProfileName(std::string gamertag) {
  if (IsPlainName(gamertag)) return gamertag;
  // Tests each letter as a name of its own, so a dot counts as special here: "a.b/c" becomes
  // "a_b_c", though "a.b" alone is returned unchanged above.
  const auto is_special = [](char letter) { return !IsPlainName({&letter, 1}); };
  std::ranges::replace_if(gamertag, is_special, '_');
  return gamertag;
}

}  // namespace

fs::path ProfileFolder(const fs::path& title_folder, uint64_t xuid) {
  return title_folder / "profile" / IdText(xuid);
}

void TakeOverProfiles(const fs::path& content_root, std::string_view gamertag, uint64_t xuid) {
  const std::string former_name = FormerProfileName(std::string(gamertag));
  // Two codes, because a title whose profile cannot be moved must not end the walk: only error
  // stops the loop.
  std::error_code error, failure;
  for (fs::directory_iterator title(content_root, error), end; !error && title != end;
       title.increment(error)) {
    const fs::path own = ProfileFolder(*title, xuid);
    if (!fs::exists(own.parent_path(), failure) || fs::exists(own, failure)) continue;
    // If there is no folder of the former name, an empty one is made for this id. The check above
    // then skips the title from now on, whatever the gamertag is.
    fs::rename(own.parent_path() / former_name, own, failure);
    // The next name may be another player's.
    if (failure == std::errc::no_such_file_or_directory) fs::create_directory(own, failure);
  }
}

uint64_t KeptXuid(const fs::path& content_root, std::string_view gamertag) {
  const fs::path file = IdFile(content_root);
  const uint64_t drawn = DrawXuid();
  std::optional<uint64_t> xuid = ReadXuid(file);
  if (!xuid) xuid = KeepFirstXuid(file, drawn);
  if (!xuid) {
    ZUB_ERROR(Sys, "The player's id could not be kept in {}: nothing can be saved before it is",
              filesystem::PathToUtf8(file));
    // Nothing is taken over: this id is not on disk, and the next start would draw another and not
    // find the folders again.
    return drawn;
  }
  TakeOverSaves(content_root, gamertag, *xuid);
  TakeOverProfiles(content_root, gamertag, *xuid);
  return *xuid;
}

bool KeepXuid(const fs::path& content_root, std::string_view gamertag, uint64_t xuid) {
  const fs::path file = IdFile(content_root);
  // xuid must carry the kLocalPlayer bits, since ReadXuid accepts no other and would not find it
  // again.
  if (ReadXuid(file) == xuid) return true;
  // False both when another id was there first and when the file cannot be written; no folder has
  // been moved then.
  if (KeepFirstXuid(file, xuid) != xuid) return false;
  TakeOverSaves(content_root, gamertag, xuid);
  TakeOverProfiles(content_root, gamertag, xuid);
  return true;
}

}  // namespace zub::system::xam
