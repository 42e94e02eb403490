/*
 * Settles who the local player is and holds the player's settings. The constructor takes the name
 * and the id from the flags, or else the id that is kept with the saves, and fills memory with
 * default settings. PutSettings changes memory and writes a title's own binary settings to files;
 * FindSetting answers from memory and first tries the file when the entry was loaded under another
 * title. Both use settings_ under mutex_, and ask the kernel state for title and folder before
 * they lock it.
 */
#include "zub/system/user_profile.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string_view>

#include "package_place.h"
#include "user_identity.h"
#include "zub/core/flags.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/system/content_packages.h"
#include "zub/system/kernel_state.h"

ZUB_FLAG_STRING(user_gamertag, zub::system::xam::UserProfile::kDefaultGamertag, "XLive",
                "Gamertag for the local profile and XLive web registration")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_STRING(user_xuid, "", "XLive",
                "Local profile XUID. Empty takes the one that is kept with the saves")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::system::xam {

using filesystem::SavedFolder;

namespace {

constexpr size_t kLongestGamertag = 15;
constexpr uint64_t kReservedXuidBits = 0x00C0000000000000;

std::string ConfiguredGamertag() {
  const std::string gamertag = cvar::GetFlagString("user_gamertag");
  if (gamertag.empty()) return UserProfile::kDefaultGamertag;
  if (gamertag.size() > kLongestGamertag) {
    ZUB_WARN(Sys, "user_gamertag '{}' is longer than 15 bytes; truncating for XLive", gamertag);
  }
  return gamertag.substr(0, kLongestGamertag);
}

std::optional<uint64_t> ConfiguredXuid() {
  const std::string text = TrimCopy(cvar::GetFlagString("user_xuid"), kWhitespace);
  // A prefix or a single hex letter makes the whole text hexadecimal: 1A goes to ParseHexId, while
  // 10 is read as ten. An id that the log shows with decimal digits alone therefore needs the
  // prefix here.
  const bool is_hex = HasHexPrefix(text) || text.find_first_of("ABCDEFabcdef") != text.npos;
  // Text that cannot be parsed becomes 0, and 0 counts as no setting, so that both lead to the
  // kept id.
  const uint64_t value = (is_hex ? ParseHexId(text) : ParseNumber<uint64_t>(text)).value_or(0);
  if (!value) return std::nullopt;
  // Bits 54 and 55 are cleared: 0x00C0000000000005 becomes 5. A value that has no other bits would
  // end as 0, and gets the default id instead.
  return value & ~kReservedXuidBits ? value & ~kReservedXuidBits : UserProfile::kDefaultXuid;
}

uint64_t FindXuid(const std::filesystem::path& content_root, std::string_view gamertag,
                  std::optional<uint64_t> configured) {
  if (!configured) return KeptXuid(content_root, gamertag);
  TakeOverProfiles(content_root, gamertag, *configured);
  return *configured;
}

// A setting's file holds its bytes and nothing else.
std::string SettingFile(uint32_t id) { return fmt::format("{:08X}", id); }

std::optional<UserProfile::BinarySetting> LoadSetting(const SavedFolder::Places& places,
                                                      uint32_t id) {
  SavedFolder(places).Recover();
  const auto bytes =
      filesystem::ReadFileStart(places.folder / SettingFile(id), UserProfile::kLargestSetting);
  if (!bytes) return std::nullopt;
  return UserProfile::BinarySetting(bytes->begin(), bytes->end());
}

// The type of each value picks the variant's alternative, so 0 and 0.0f are not interchangeable.
// The literals 0xFFFF0000 and 0xFF00FF00 are unsigned, and need the cast to be stored as int32_t.
UserProfile::Settings DefaultSettings() {
  return {
      {0x10040002, 0},
      {0x10040003, 3},
      {0x10040004, 0},
      {0x10040005, 0},
      {0x10040006, 250},
      {0x5004000B, 0.0f},
      {0x1004000C, 0},
      {0x1004000D, 0},
      {0x1004000E, 100},
      {0x402C0011, u""},
      {0x10040012, 1},
      {0x10040013, 0},
      {0x10040015, 0},
      {0x10040018, 0},
      {0x1004001D, static_cast<int32_t>(0xFFFF0000)},
      {0x1004001E, static_cast<int32_t>(0xFF00FF00)},
      {0x10040022, 1},
      {0x10040023, 0},
      {0x10040024, 0},
      {0x10040026, 0},
      {0x10040027, 0},
      {0x10040028, 0},
      {0x10040029, 0},
      {0x10040038, 0},
      {0x10040039, 0},
      {0x4064000F, u"gamercard_picture_key"},
      {0x63E83FFF, UserProfile::NotSet()},
      {0x63E83FFE, UserProfile::NotSet()},
      {0x63E83FFD, UserProfile::NotSet()},
  };
}

}  // namespace

// FindXuid reads gamertag_ and configured_xuid_, so the class has to declare both ahead of xuid_:
// members are initialized in the order of their declaration.
UserProfile::UserProfile(KernelState* kernel_state, const std::filesystem::path& content_root)
    : kernel_state_(kernel_state),
      content_root_(content_root),
      gamertag_(ConfiguredGamertag()),
      configured_xuid_(ConfiguredXuid()),
      xuid_(FindXuid(content_root, gamertag_, configured_xuid_)) {
  ZUB_INFO(Sys, "User profile: gamertag='{}' xuid={:016X}", gamertag_, xuid_);
  for (auto& [id, setting] : DefaultSettings()) settings_[id] = {std::move(setting)};
}

bool UserProfile::KeepXuid() const {
  return configured_xuid_ || xam::KeepXuid(content_root_, gamertag_, xuid_);
}

bool UserProfile::PutSettings(const Settings& settings) {
  const uint32_t title_id = kernel_state_->GetTitleId();
  const SavedFolder::Places places = SettingsPlaces();
  const std::lock_guard lock(mutex_);
  std::map<std::string, std::string> files;
  for (const auto& [id, setting] : settings) {
    // The title's id marks the entry as current, so that FindSetting does not replace it with an
    // older file. Memory keeps the new value even when saving fails below.
    settings_[id] = {setting, title_id};
    const auto* const bytes = std::get_if<BinarySetting>(&setting);
    if (bytes && IsTitleSpecificSetting(id))
      files[SettingFile(id)].assign(bytes->begin(), bytes->end());
  }
  if (files.empty()) return true;

  SavedFolder saves(places);
  SavedFolder::Writer writer;
  const auto write = [&](const std::filesystem::path& folder) {
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    return std::ranges::all_of(files, [&](const auto& file) {
      return filesystem::ReplaceFile(folder / file.first, file.second, false);
    });
  };
  // The id comes first: the saved settings belong to it, and would be lost to the player if the
  // next start drew another. Each step runs only if the one before it succeeded, so a partly
  // written folder is not committed.
  const bool are_saved = KeepXuid() && XSucceeded(saves.Fill(writer, write)) &&
                         saves.Commit(SavedFolder::When::kAsked);
  saves.End();
  if (!are_saved) {
    ZUB_ERROR(Sys, "The profile's settings in {} could not be saved",
              filesystem::PathToUtf8(places.folder));
  }
  return are_saved;
}

std::optional<UserProfile::Setting> UserProfile::FindSetting(uint32_t id) {
  const uint32_t title_id = kernel_state_->GetTitleId();
  const SavedFolder::Places places = SettingsPlaces();
  const std::lock_guard lock(mutex_);
  const auto found = settings_.find(id);
  if (found == settings_.end()) return std::nullopt;
  Entry& entry = found->second;
  // An entry that was loaded or put under another title is looked up again. Without a file it
  // stays as it is, and the next call tries once more.
  if (IsTitleSpecificSetting(id) && entry.loaded_title_id != title_id) {
    if (const auto bytes = LoadSetting(places, id)) entry = {*bytes, title_id};
  }
  return entry.setting;
}

// It has no header.
SavedFolder::Places UserProfile::SettingsPlaces() const {
  const std::filesystem::path folder = kernel_state_->content_packages()->ProfileFolderPath();
  // Title and player are both in the name, since the backups share one folder. Title 0x1234 and id
  // 0xAB give profile-00001234-00000000000000AB.
  const std::string backup =
      fmt::format("profile-{:08X}-{:016X}", kernel_state_->GetTitleId(), xuid_);
  return {folder, folder.string() + ".header", PackagePlace::BackupsFolder(content_root_) / backup};
}

}  // namespace zub::system::xam
