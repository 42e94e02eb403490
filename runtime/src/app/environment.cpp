// The first step of the start-up: folders, configuration file, logging.

#include "zub/app/zub_app.h"
#include "zub/core/config_file.h"
#include "zub/core/flags.h"
#include "zub/core/host_files.h"
#include "zub/core/log_config.h"
#include "zub/ui/message_box.h"

ZUB_FLAG_STRING(game_data_root, "", "Runtime", "Folder with the game (empty = search for it)")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_STRING(user_data_root, "", "Runtime",
                "Folder for saved games and profiles (empty = in the user's documents)")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_STRING(update_data_root, "", "Runtime", "Folder with update data (empty = none)")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_STRING(cache_path, "", "Runtime", "Folder for caches (empty = in the user data folder)")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

ZUB_DECLARE_BOOL(log_verbose);

namespace zub {

using filesystem::PathFromUtf8;
using filesystem::PathToUtf8;

namespace {

// A relative path on the command line starts at the user's current folder. The settings keep the
// path, and the next start may come from another folder.
void MakePathFlagsAbsolute() {
  for (const char* flag : {"game_data_root", "user_data_root", "update_data_root", "cache_path",
                           "image_key_file", "log_file"}) {
    const std::string path = cvar::GetFlagString(flag);
    if (path.empty() || PathFromUtf8(path).is_absolute()) continue;
    cvar::SetFlagByName(flag, PathToUtf8(std::filesystem::absolute(PathFromUtf8(path))));
  }
}

// The desktop may name another folder for documents than at the player's first start: the place
// that already holds the player's data wins.
std::filesystem::path FindUserDataRoot(const std::string& name) {
  std::vector<std::filesystem::path> places = filesystem::GetUserDocumentsFolders();
  // The last is the home folder.
  if (!places.empty()) places.push_back(places.back() / "Documents");
  std::error_code error;
  for (const std::filesystem::path& place : places) {
    for (const char* const own : {"xuid", "cache", "Unfinished"}) {
      if (std::filesystem::exists(place / name / own, error)) return place / name;
    }
  }
  // Where the program itself lies, a new player would go with the next cleaning of its sources.
  const std::filesystem::path program = filesystem::GetExecutablePath();
  for (const std::filesystem::path& place : places) {
    const auto way = std::filesystem::relative(program, place / name, error);
    if (way.native().starts_with("..")) return place / name;
  }
  return (places.empty() ? "" : places.front()) / name;
}

void ReplaceByFlag(std::string_view flag, std::filesystem::path& path) {
  const std::string value = cvar::GetFlagString(flag);
  if (!value.empty()) path = PathFromUtf8(value);
}

}  // namespace

void ZubApp::ApplyFolderFlags() {
  MakePathFlagsAbsolute();
  ReplaceByFlag("game_data_root", paths_.game_data_root);
  ReplaceByFlag("user_data_root", paths_.user_data_root);
  ReplaceByFlag("update_data_root", paths_.update_data_root);
  paths_.cache_root = paths_.user_data_root / "cache";
  ReplaceByFlag("cache_path", paths_.cache_root);
}

bool ZubApp::SetupEnvironment() {
  const std::filesystem::path executable_folder = filesystem::GetExecutableFolder();
  paths_.user_data_root = FindUserDataRoot(name());
  paths_.config_path = executable_folder / (name() + ".toml");
  ApplyFolderFlags();
  OnConfigurePaths(paths_);

  const bool has_config = std::filesystem::exists(paths_.config_path);
  if (has_config) {
    // The settings say who the player is. Without them he would be somebody else, who has no saves.
    if (const auto fault = cvar::LoadConfig(paths_.config_path)) {
      ui::ShowSimpleMessageBox(ui::MessageBoxKind::kError, *fault);
      return false;
    }
    ApplyFolderFlags();
  }
  SetupLogging();
  if (!has_config) cvar::SaveConfig(paths_.config_path);
  OnPostInitLogging();

  if (has_config) {
    ZUB_INFO(Core, "Loaded config: {}", PathToUtf8(paths_.config_path));
  } else if (std::filesystem::exists(paths_.config_path)) {
    ZUB_INFO(Core, "Created editable config: {}", PathToUtf8(paths_.config_path));
  }
  LogBanner();
  return true;
}

void ZubApp::SetupLogging() {
  const std::string log_file = cvar::GetFlagString("log_file");
  std::string level = cvar::GetFlagString("log_level");
  if (FLAGS(log_verbose) && level == "info") level = "trace";

  LogConfig config = MakeLogConfig(log_file.empty() ? std::nullopt : std::optional(log_file), level,
                                   ReadLogCategoryLevels(paths_.config_path));
  if (log_file.empty()) {
    config.app_name = name();
    config.log_dir = filesystem::GetExecutableFolder() / "logs";
  }
  log_capture_ = std::make_shared<LogCaptureSink>();
  config.sinks = {log_capture_};
  InitLogging(config);
  RegisterLogLevelCallback();
}

void ZubApp::LogBanner() const {
  ZUB_INFO(Core, "{} starting", name());
  if (!paths_.game_data_root.empty()) {
    ZUB_INFO(Core, "  Game directory: {}", PathToUtf8(paths_.game_data_root));
  }
  if (!paths_.user_data_root.empty()) {
    ZUB_INFO(Core, "  User data:      {}", PathToUtf8(paths_.user_data_root));
  }
  if (!paths_.update_data_root.empty()) {
    ZUB_INFO(Core, "  Update data:    {}", PathToUtf8(paths_.update_data_root));
  }
  ZUB_INFO(Core, "  Cache root:     {}", PathToUtf8(paths_.cache_root));
}

}  // namespace zub
