/*
 * Builds one table for each console library by joining the records that have ordinals with the
 * names from the export lists. Each table is built on the first call and kept for the rest of the
 * program, because the table set and the returned spans refer to its storage. Later calls only add
 * the same table to another set.
 */
#include "exports/export_tables.h"

#include <algorithm>
#include <string_view>
#include <vector>

namespace zub::kernel {
namespace {

using runtime::ExportKind;
using runtime::ExportRecord;
using runtime::ExportTableSet;

#define FUNCTION(ordinal, name) {ordinal, ExportKind::kFunction, #name},
#define VARIABLE(ordinal, name) {ordinal, ExportKind::kVariable, #name},
const std::vector<ExportRecord> xboxkrnl_ordinals = {
#include "exports/xboxkrnl_ordinals.inc"
};
const std::vector<ExportRecord> xam_ordinals = {
#include "exports/xam_ordinals.inc"
};
#undef FUNCTION
#undef VARIABLE

#define EXPORT(name) #name,
// How an export is answered does not matter here, so each kind of entry shrinks to its name as a
// string.
#define ZERO EXPORT
#define ONE EXPORT
#define NOTHING EXPORT
#define STUB EXPORT
#define RESULT(name, value) #name,
#define STUB_RESULT(name, value) #name,
constexpr const char* kXboxkrnlNames[] = {
#include "exports/xboxkrnl.inc"
};
constexpr const char* kXamNames[] = {
#include "exports/xam.inc"
};
constexpr const char* kXbdmNames[] = {
#include "exports/xbdm.inc"
};

class LibraryExports {
 public:
  LibraryExports(const std::vector<ExportRecord>& with_ordinals, std::span<const char* const> names)
      : records_(with_ordinals) {
    records_.reserve(with_ordinals.size() + names.size());
    for (const char* name : names) {
      const bool has_ordinal = std::ranges::any_of(
          with_ordinals,
          [name](const ExportRecord& known) { return std::string_view(known.name) == name; });
      if (!has_ordinal) records_.push_back({0, ExportKind::kFunction, name});
    }
    // Pointers are taken only now that records_ has its final length; a later push_back could
    // leave them dangling.
    for (ExportRecord& record : records_) {
      if (!record.ordinal) continue;
      // Ordinals 1 and 5 give six entries, with null at 0, 2, 3 and 4. If two records share an
      // ordinal, the first one keeps it.
      if (record.ordinal >= by_ordinal_.size()) by_ordinal_.resize(record.ordinal + 1);
      if (!by_ordinal_[record.ordinal]) by_ordinal_[record.ordinal] = &record;
    }
  }
  // A copy's by_ordinal_ would still point into the records of the original.
  LibraryExports(const LibraryExports&) = delete;

  std::span<const ExportRecord> AddTo(ExportTableSet* tables, std::string_view path) const {
    tables->AddModuleTable(path, &by_ordinal_);
    return records_;
  }

 private:
  std::vector<ExportRecord> records_;
  std::vector<ExportRecord*> by_ordinal_;
};

}  // namespace

std::span<const ExportRecord> BuildXboxkrnlExportTable(ExportTableSet* tables) {
  static const LibraryExports exports(xboxkrnl_ordinals, kXboxkrnlNames);
  return exports.AddTo(tables, "xboxkrnl.exe");
}

std::span<const ExportRecord> BuildXamExportTable(ExportTableSet* tables) {
  static const LibraryExports exports(xam_ordinals, kXamNames);
  return exports.AddTo(tables, "xam.xex");
}

std::span<const ExportRecord> BuildXbdmExportTable(ExportTableSet* tables) {
  // Without known ordinals the table by ordinal stays empty, and all names get ordinal 0.
  static const LibraryExports exports({}, kXbdmNames);
  return exports.AddTo(tables, "xbdm.xex");
}

}  // namespace zub::kernel
