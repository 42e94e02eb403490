// Where a content package lies on the host.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "zub/filesystem/saved_folder.h"
#include "zub/system/content_packages.h"

namespace zub::system::xam {

inline constexpr uint64_t kCallersXuid = ~uint64_t{0};  // in a record

// One that names something in a folder, and nothing above or below that.
bool IsPlainName(std::string_view name);

// What follows the record in the file is ignored.
std::optional<XCONTENT_RECORD> ReadRecordFile(const std::filesystem::path& file);

struct PackagePlace {
  static constexpr char kThumbnail[] = "__thumbnail.png";

  std::filesystem::path content_root;
  uint64_t xuid;
  uint32_t title_id;
  uint32_t content_type;
  std::string name;

  // The first two hold all packages of the type.
  std::filesystem::path PackageTypeFolder() const;
  std::filesystem::path HeadersFolder() const;
  std::filesystem::path PackageFolder() const { return PackageTypeFolder() / name; }
  std::filesystem::path HeaderFilePath() const { return HeadersFolder() / HeaderName(name); }
  static std::string HeaderName(const std::string& name) { return name + ".header"; }

  bool HasFolder() const;
  bool HasHeader() const;
  // A thumbnail may be there before its package, in the folder.
  bool HasPackage() const;
  std::filesystem::path ThumbnailPath() const { return PackageFolder() / kThumbnail; }

  // With a backup in "<content root>/Unfinished", under a name that tells which package it is.
  filesystem::SavedFolder::Places SavePlaces() const;
  static std::filesystem::path BackupsFolder(const std::filesystem::path& content_root);
  static std::optional<PackagePlace> OfBackup(const std::filesystem::path& backup);

  bool operator==(const PackagePlace&) const = default;
};

// The bytes of its header file.
std::string HeaderOf(const PackagePlace& place, XCONTENT_RECORD record);

}  // namespace zub::system::xam
