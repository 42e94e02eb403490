/*
 * Turns what identifies a package into its paths on the host, and the name of a backup into a
 * package again. Paths are worked out from the fields at each call and the Has methods ask the
 * disk each time, so nothing here goes stale. SavePlaces writes the backup name that OfBackup
 * takes apart, so the two must change together.
 */
#include "package_place.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "zub/core/host_files.h"
#include "zub/core/text.h"

namespace zub::system::xam {

bool IsPlainName(std::string_view name) {
  // The byte has to be unsigned: as a signed char, the bytes of non-ASCII UTF-8 letters would be
  // negative and count as control characters.
  const auto is_special = [](uint8_t byte) {
    return byte < ' ' || byte == '/' || byte == '\\' || byte == ':';
  };
  return !name.empty() && name != "." && name != ".." && std::ranges::none_of(name, is_special);
}

std::optional<XCONTENT_RECORD> ReadRecordFile(const std::filesystem::path& file) {
  XCONTENT_RECORD record;
  const auto bytes = filesystem::ReadFileStart(file, sizeof(record));
  // A file that is too short gives nothing, not a half-filled record. The fields are not checked,
  // so a caller that builds a path from the name must test it first, as ReadPlace does.
  if (!bytes || bytes->size() < sizeof(record)) return std::nullopt;
  std::memcpy(&record, bytes->data(), sizeof(record));
  return record;
}

std::string HeaderOf(const PackagePlace& place, XCONTENT_RECORD record) {
  record.title_id = place.title_id;
  if (record.xuid == kCallersXuid) record.xuid = place.xuid;
  return {reinterpret_cast<const char*>(&record), sizeof(record)};
}

std::filesystem::path PackagePlace::PackageTypeFolder() const {
  // Title 0x1234 and type 2 with xuid 0 give "0000000000000000/00001234/00000002".
  return content_root / fmt::format("{:016X}/{:08X}/{:08X}", xuid, title_id, content_type);
}

std::filesystem::path PackagePlace::HeadersFolder() const {
  return content_root / fmt::format("{:016X}/{:08X}/Headers/{:08X}", xuid, title_id, content_type);
}

bool PackagePlace::HasFolder() const {
  std::error_code error;
  return std::filesystem::is_directory(PackageFolder(), error);
}

bool PackagePlace::HasHeader() const {
  std::error_code error;
  return std::filesystem::is_regular_file(HeaderFilePath(), error);
}

bool PackagePlace::HasPackage() const {
  // With a header, the folder only has to exist and may be empty. Without one, it must hold
  // something besides the thumbnail; a missing folder sets the error and counts as no package.
  if (HasHeader()) return HasFolder();
  std::error_code error;
  std::filesystem::directory_iterator entry(PackageFolder(), error), end;
  while (!error && entry != end && entry->path().filename() == kThumbnail) entry.increment(error);
  return !error && entry != end;
}

filesystem::SavedFolder::Places PackagePlace::SavePlaces() const {
  const std::string backup =
      fmt::format("{:016X}-{:08X}-{:08X}-{}", xuid, title_id, content_type, name);
  return {PackageFolder(), HeaderFilePath(), BackupsFolder(content_root) / backup};
}

std::filesystem::path PackagePlace::BackupsFolder(const std::filesystem::path& content_root) {
  return content_root / "Unfinished";
}

std::optional<PackagePlace> PackagePlace::OfBackup(const std::filesystem::path& backup) {
  // 16, 8 and 8 digits, with a dash behind each. A dot in front marks a backup that is incomplete,
  // and never put back.
  std::string text = backup.filename();
  if (text.starts_with('.')) text.erase(0, 1);
  // 16 + 1 + 8 + 1 + 8 + 1 = 35, so anything up to that length has no room for a name.
  if (text.size() <= 35) return std::nullopt;
  const auto number = [&](size_t start, size_t digits) {
    return ParseNumber<uint64_t>(text.substr(start, digits), 16).value_or(0);
  };
  const PackagePlace place = {backup.parent_path().parent_path(), number(0, 16),
                              static_cast<uint32_t>(number(17, 8)),
                              static_cast<uint32_t>(number(26, 8)), text.substr(35)};
  // Builds the name anew and compares. A part that is no number was read as 0 and now differs, and
  // so do lower-case digits or a wrong character where a dash belongs.
  return place.SavePlaces().backup.filename() == text ? std::optional(place) : std::nullopt;
}

}  // namespace zub::system::xam
