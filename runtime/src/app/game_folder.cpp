/*
 * Turns guest file names into host paths and looks on the host for the folder that holds a given
 * file. The search first gathers candidates, the current folder and its parents before the
 * program's, then tests each one and its direct subfolders. The order of that list therefore
 * decides which of several matches wins.
 */
#include "game_folder.h"

#include <algorithm>
#include <string_view>
#include <system_error>
#include <vector>

#include "zub/core/host_files.h"

namespace zub {
namespace {

using std::filesystem::path;

constexpr int kMaxFoldersUp = 8;

// From /a/b/c this adds /a/b/c, /a/b, /a and /, the start counting towards the limit. An empty
// folder, as a failed current_path gives, adds nothing.
void AddFolderAndItsParents(path folder, std::vector<path>& folders) {
  for (int i = 0; i < kMaxFoldersUp && !folder.empty(); ++i) {
    std::error_code error;
    path canonical = std::filesystem::weakly_canonical(folder, error);
    if (error) canonical = std::filesystem::absolute(folder, error);
    if (!error && std::find(folders.begin(), folders.end(), canonical) == folders.end()) {
      folders.push_back(std::move(canonical));
    }
    path parent = folder.parent_path();
    // The root is its own parent.
    if (parent == folder) return;
    folder = std::move(parent);
  }
}

}  // namespace

// "game:\media\a.bin" becomes "media/a.bin". At most one prefix goes, and only in lower case;
// other paths keep their whole text.
path PathInGameFolder(std::string guest_path) {
  for (const std::string_view device : {"game:\\", "d:\\"}) {
    if (!guest_path.starts_with(device)) continue;
    guest_path.erase(0, device.size());
    break;
  }
  std::replace(guest_path.begin(), guest_path.end(), '\\', '/');
  return filesystem::PathFromUtf8(guest_path);
}

// The console's file names have no case, so these functions look for a file without regard to it.

bool IsHostFile(const path& path) {
  filesystem::HostFileInfo info;
  return filesystem::GetHostFileInfo(path, &info) && info.kind == filesystem::HostFileKind::kFile;
}

bool IsHostFolder(const path& path) {
  filesystem::HostFileInfo info;
  return filesystem::GetHostFileInfo(path, &info) && info.kind == filesystem::HostFileKind::kFolder;
}

std::optional<path> FindGameFolder(const path& marker) {
  if (marker.empty()) return std::nullopt;
  std::vector<path> folders;
  std::error_code error;
  AddFolderAndItsParents(std::filesystem::current_path(error), folders);
  AddFolderAndItsParents(filesystem::GetExecutableFolder(), folders);

  for (const path& folder : folders) {
    if (IsHostFile(folder / marker)) return folder;
    for (const filesystem::HostFileInfo& entry : filesystem::ListHostFolder(folder)) {
      if (entry.kind != filesystem::HostFileKind::kFolder) continue;
      // A subfolder is tried only after its parent.
      if (path inner = folder / entry.name; IsHostFile(inner / marker)) return inner;
    }
  }
  return std::nullopt;
}

}  // namespace zub
