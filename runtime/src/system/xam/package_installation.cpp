// From a container file to a package of the store.

#include <algorithm>
#include <deque>

#include "mounted_package.h"
#include "platform/names.h"
#include "zub/core/host_files.h"
#include "zub/filesystem/stfs_container_device.h"
#include "zub/system/content_packages.h"

namespace zub::system::xam {
namespace {

// 4 MiB, the most that is held in memory at a time: a file of 10 MiB takes at least three reads.
constexpr uint64_t kCopyStep = 4 << 20;

XCONTENT_RECORD RecordOf(const std::filesystem::path& file, std::u16string_view display_name) {
  XCONTENT_RECORD record = {
      .data = {.device_id = kHardDiskDeviceId, .content_type = kMarketplaceContent},
      .title_id = kRunningTitle};
  const std::string name = filesystem::PathToUtf8(file.filename());
  // The package takes the name of the container file, extension included.
  record.data.SetFileName(name);
  const std::u16string wide_name = platform::WideName(name);
  // The view may now point into wide_name, which must live until the copy below is done.
  if (display_name.empty()) display_name = wide_name;
  // A long name is cut so that the last element of the array is never written and stays as it was
  // initialised, as the terminator.
  std::ranges::copy(display_name.substr(0, std::size(record.data.display_name) - 1),
                    record.data.display_name);
  return record;
}

bool UnpackFile(filesystem::Entry& entry, const std::filesystem::path& path) {
  using filesystem::FileAccess;
  std::unique_ptr<filesystem::File> source;
  if (XFailed(entry.Open(FileAccess::kGenericRead, &source))) return false;
  if (!filesystem::CreateEmptyFile(path)) return false;
  const auto target = filesystem::FileHandle::OpenExisting(path, FileAccess::kGenericWrite);
  if (!target) return false;

  const uint64_t size = entry.GetInfo().size;
  // A file smaller than a step gets a buffer of its own size. For an empty one the loop does not
  // run, and the file created above is the whole result.
  std::vector<uint8_t> buffer(std::min(size, kCopyStep));
  uint32_t read = 0;
  for (uint64_t offset = 0, written; offset < size; offset += read) {
    // The offset moves on by what was really read, so short reads are fine. A read of nothing
    // before the end counts as a failure; otherwise the loop would never finish.
    if (XFailed(source->Read(buffer.data(), buffer.size(), offset, &read)) || !read) return false;
    if (!target->Write(offset, buffer.data(), read, &written) || written != read) return false;
  }
  return true;
}

// Goes through the container level by level, with a queue of folders that exist on the host but
// are not filled yet. On failure, what has been written so far stays in package_folder for the
// caller to deal with.
bool Unpack(filesystem::Device& container, const std::filesystem::path& package_folder) {
  const std::shared_ptr<filesystem::Entry> root = container.ResolvePath("");
  if (!root) return false;
  std::deque folders = {std::pair(root, package_folder)};
  for (; !folders.empty(); folders.pop_front()) {
    // These refer into the queue while emplace_back adds to it. A deque keeps references to its
    // elements valid then; a vector would not.
    const auto& [folder, host_folder] = folders.front();
    for (const std::shared_ptr<filesystem::Entry>& entry : folder->ListChildren()) {
      // Names come from the container and are joined to a host path, so one like ".." or "a/b"
      // ends the unpacking.
      if (!IsPlainName(entry->name())) return false;
      const std::filesystem::path path = host_folder / entry->name();
      if (entry->IsDirectory()) {
        std::error_code error;
        std::filesystem::create_directory(path, error);
        // A folder that exists already sets no error, and is filled like a new one.
        if (error) return false;
        folders.emplace_back(entry, path);
      } else if (!UnpackFile(*entry, path)) {
        return false;
      }
    }
  }
  return true;
}

}  // namespace

X_RESULT ContentPackageStore::InstallPackageFile(const std::filesystem::path& container_file) {
  std::error_code error;
  if (!std::filesystem::exists(container_file, error)) return X_ERROR_FILE_NOT_FOUND;
  filesystem::StfsContainerDevice container("", container_file);
  if (!container.Initialize()) return X_ERROR_ACCESS_DENIED;
  const XCONTENT_RECORD record = RecordOf(container_file, container.display_name());

  using filesystem::SavedFolder;
  const std::lock_guard lock(mutex_);
  const std::optional<PackagePlace> place = PlaceOf(0, record);
  // The lock is held from here to the end, so the title cannot open the package through the store
  // between this check and the commit.
  if (!place || FindOpenPackageLocked(record) != open_packages_.end()) return X_ERROR_ACCESS_DENIED;
  const auto saves = SavesOfLocked(*place);
  if (!saves) return X_ERROR_ACCESS_DENIED;
  const auto unpack = [&](const std::filesystem::path& folder) {
    return Unpack(container, folder);
  };
  SavedFolder::Writer installer;
  // Each step runs only if the one before it succeeded, so a container that unpacks halfway is
  // never committed. End is called either way.
  const bool is_installed = XSucceeded(saves->MakeAnew(installer, HeaderOf(*place, record))) &&
                            XSucceeded(saves->Fill(installer, unpack)) &&
                            saves->Commit(SavedFolder::When::kAsked);
  saves->End();
  return is_installed ? X_ERROR_SUCCESS : X_ERROR_ACCESS_DENIED;
}

}  // namespace zub::system::xam
