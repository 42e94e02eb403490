// The console's one user. Who that is comes from the flags, and stays until the next start.
//
// Of the user's settings only a title's own outlive the process, each in a file.
#pragma once

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

#include "platform/ranked_mutex.h"
#include "zub/filesystem/saved_folder.h"

namespace zub::system {
class KernelState;
}

namespace zub::system::xam {

enum class SettingType : uint8_t {
  kUntyped = 0,
  kInt32 = 1,
  kUnicode = 4,
  kFloat = 5,
  kBinary = 6,
  kNone = 0xFF,
};

// A setting's id describes it: its type, the most bytes that it has, and whose it is.
constexpr SettingType TypeOfSetting(uint32_t id) { return static_cast<SettingType>(id >> 28); }
constexpr uint32_t SizeOfSetting(uint32_t id) { return id >> 16 & 0xFFF; }
constexpr bool IsTitleSpecificSetting(uint32_t id) { return (id & 0x3F00) == 0x3F00; }

class UserProfile {
 public:
  static constexpr char kDefaultGamertag[] = "User";
  static constexpr uint64_t kDefaultXuid = 0xB13EBABEBABEBABE;
  static constexpr uint32_t kLargestSetting = 0x10000;  // bytes

  using NotSet = std::monostate;
  using Int32Setting = int32_t;
  using FloatSetting = float;
  using UnicodeSetting = std::u16string;
  using BinarySetting = std::vector<uint8_t>;
  using Setting = std::variant<NotSet, Int32Setting, FloatSetting, UnicodeSetting, BinarySetting>;
  using Settings = std::vector<std::pair<uint32_t, Setting>>;  // with their ids

  UserProfile(KernelState* kernel_state, const std::filesystem::path& content_root);

  uint64_t xuid() const { return xuid_; }
  const std::string& gamertag() const { return gamertag_; }  // 1 to 15 bytes

  // Before anything is saved for the player. False when the next start would have another id, and
  // not find it.
  bool KeepXuid() const;

  // After a crash, those of one call are all there or none. False when they had to be saved and
  // could not be. They hold for this run all the same.
  bool PutSettings(const Settings& settings);
  // Nothing for an id that the profile does not know.
  std::optional<Setting> FindSetting(uint32_t id);

 private:
  struct Entry {
    Setting setting;
    uint32_t loaded_title_id = 0;  // whose value it is, for a title's own setting
  };

  filesystem::SavedFolder::Places SettingsPlaces() const;

  KernelState* const kernel_state_;
  const std::filesystem::path content_root_;
  const std::string gamertag_;
  const std::optional<uint64_t> configured_xuid_;
  const uint64_t xuid_;
  platform::RankedMutex<std::mutex> mutex_{51, "the profile's settings'"};
  std::unordered_map<uint32_t, Entry> settings_;
};

}  // namespace zub::system::xam
