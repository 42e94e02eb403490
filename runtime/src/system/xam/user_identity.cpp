#include "user_identity.h"

#include <fmt/format.h>

#include <cstdlib>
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
constexpr uint64_t kPlayerBits = 0x003FFFFFFFFFFFFF;

std::string IdText(uint64_t xuid) { return fmt::format("{:016X}", xuid); }

std::optional<uint64_t> ReadXuid(const fs::path& file) {
  const auto text = filesystem::ReadFileStart(file, IdText(0).size());
  const uint64_t xuid = text ? ParseHexId(*text).value_or(0) : 0;
  if ((xuid & ~kPlayerBits) != kLocalPlayer) return std::nullopt;
  return xuid;
}

uint64_t DrawXuid(const fs::path& file) {
  std::random_device device;
  const uint64_t xuid =
      kLocalPlayer | std::uniform_int_distribution<uint64_t>(1, kPlayerBits)(device);
  std::error_code error;
  fs::create_directories(file.parent_path(), error);
  if (!filesystem::ReplaceFile(file, IdText(xuid))) {
    ZUB_ERROR(Sys,
              "The player's id could not be kept in {}: the next start has another, and no saves",
              filesystem::PathToUtf8(file));
  }
  return xuid;
}

// From the 64-bit FNV-1a hash of the bytes.
uint64_t FormerXuid(std::string_view gamertag, std::string_view machine_name) {
  uint64_t hash = 0xCBF29CE484222325;
  for (const uint8_t byte : fmt::format("{}@{}", gamertag, machine_name)) {
    hash = (hash ^ byte) * 0x100000001B3;
  }
  return kLocalPlayer | (hash & kPlayerBits);
}

// A header may name the owner of its package, or leave it to the folder.
void LeaveOwnerToFolder(const fs::path& saves, uint64_t owner) {
  std::error_code error;
  for (fs::recursive_directory_iterator entry(saves, error), end; !error && entry != end;
       entry.increment(error)) {
    if (entry->path().extension() != ".header") continue;
    std::optional<XCONTENT_RECORD> record = ReadRecordFile(entry->path());
    if (!record || record->xuid != owner) continue;
    record->xuid = 0;
    filesystem::ReplaceFile(entry->path(),
                            {reinterpret_cast<const char*>(&*record), sizeof(*record)});
  }
}

void TakeOverSaves(const fs::path& content_root, std::string_view gamertag, uint64_t xuid) {
  const fs::path own = content_root / IdText(xuid);
  std::error_code error;
  const char* const machine_names[] = {std::getenv("COMPUTERNAME"), std::getenv("HOSTNAME"),
                                       "local"};
  for (const char* const machine_name : machine_names) {
    if (fs::exists(own, error)) return;
    const uint64_t former = FormerXuid(gamertag, machine_name ? machine_name : "");
    const fs::path saves = content_root / IdText(former);
    if (!fs::exists(saves, error)) continue;
    LeaveOwnerToFolder(saves, former);
    fs::rename(saves, own, error);
    if (!error) ZUB_INFO(Sys, "The saves of {:016X} belong to {:016X} now", former, xuid);
  }
}

}  // namespace

uint64_t KeptXuid(const fs::path& content_root, std::string_view gamertag) {
  const fs::path file = content_root / "xuid";
  const std::optional<uint64_t> kept = ReadXuid(file);
  const uint64_t xuid = kept ? *kept : DrawXuid(file);
  TakeOverSaves(content_root, gamertag, xuid);
  return xuid;
}

}  // namespace zub::system::xam
