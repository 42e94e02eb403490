/*
 * Finds or makes a folder below the temporary directory that belongs to the effective user and is
 * closed to group and others.
 */
#include "platform/private_folder.h"

#include <sys/stat.h>
#include <unistd.h>

#include <string>

namespace platform {

std::optional<std::filesystem::path> PrivateTemporaryFolder(std::string_view name) {
  std::error_code error;
  const std::filesystem::path folder = std::filesystem::temp_directory_path(error) /
                                       (std::string(name) + '_' + std::to_string(geteuid()));
  if (error) return std::nullopt;
  // The result doesn't matter: the folder may exist already, and the checks below decide.
  mkdir(folder.c_str(), S_IRWXU);
  struct stat status;
  // lstat does not follow a symbolic link, so a link to a folder is refused.
  const bool is_ours = lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
                       status.st_uid == geteuid() && !(status.st_mode & (S_IRWXG | S_IRWXO));
  return is_ours ? std::optional(folder) : std::nullopt;
}

}  // namespace platform
