// A content package as it was before a change that is not complete yet.
//
// Nothing writes into the files of a package: they are replaced by new ones. So a backup is made of
// hard links, where the disk has those, and takes no room. Backups are folders in
// "<content root>/Unfinished", named "<process>-<number>":
//
//   files/   what the package's folder held; empty when there was no package
//   header   its header file, when it had one
//   package  an XCONTENT_RECORD that says which it is. Written last: without it nothing counts.
#pragma once

#include <filesystem>
#include <optional>
#include <vector>

#include "package_place.h"

namespace zub::system::xam {

class PackageBackup {
 public:
  // Nothing when the host has no room for it.
  static std::optional<PackageBackup> Take(const PackagePlace& place);
  // The package counts as it is now: none of its backups may come back, whoever has made them.
  static void DiscardAllOf(const PackagePlace& place);
  // Restores those of runs that have ended.
  static void Recover(const std::filesystem::path& content_root);

  // Uses the backup up. When that is cut short, the next start does it again.
  void Restore() const;

 private:
  PackageBackup(std::filesystem::path folder, std::optional<PackagePlace> place)
      : folder_(std::move(folder)), place_(std::move(place)) {}

  static std::vector<PackageBackup> List(const std::filesystem::path& content_root);
  bool Fill() const;
  bool PutBack() const;
  void Discard() const;

  std::filesystem::path folder_;
  std::optional<PackagePlace> place_;  // none when the backup is not whole
};

}  // namespace zub::system::xam
