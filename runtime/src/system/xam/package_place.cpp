#include "package_place.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "zub/core/host_files.h"

namespace zub::system::xam {

bool IsPlainName(std::string_view name) {
  const auto is_special = [](uint8_t byte) {
    return byte < ' ' || byte == '/' || byte == '\\' || byte == ':';
  };
  return !name.empty() && name != "." && name != ".." && std::ranges::none_of(name, is_special);
}

std::optional<XCONTENT_RECORD> ReadRecordFile(const std::filesystem::path& file) {
  XCONTENT_RECORD record;
  const auto bytes = filesystem::ReadFileStart(file, sizeof(record));
  if (!bytes || bytes->size() < sizeof(record)) return std::nullopt;
  std::memcpy(&record, bytes->data(), sizeof(record));
  return record;
}

bool WriteRecordFile(const std::filesystem::path& file, const XCONTENT_RECORD& record) {
  return filesystem::ReplaceFile(file, {reinterpret_cast<const char*>(&record), sizeof(record)});
}

std::filesystem::path PackagePlace::PackageTypeFolder() const {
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

bool PackagePlace::Remove() const {
  std::error_code error;
  std::filesystem::remove_all(PackageFolder(), error);
  if (HasFolder()) return false;
  std::filesystem::remove(HeaderFilePath(), error);
  return true;
}

bool PackagePlace::MakeAnew() const {
  std::error_code error;
  return Remove() && std::filesystem::create_directories(PackageFolder(), error);
}

}  // namespace zub::system::xam
