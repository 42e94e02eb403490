#include "zub/image/export_tables.h"

#include "zub/core/text.h"

namespace zub::runtime {

void ExportTableSet::AddModuleTable(std::string_view path,
                                    const std::vector<ExportRecord*>* exports_by_ordinal) {
  tables_.push_back({utf8::BaseNameFromPath(path, U'\\'), exports_by_ordinal});
}

ExportRecord* ExportTableSet::FindByOrdinal(std::string_view module_name, uint16_t ordinal) const {
  for (const ModuleExportTable& table : tables_) {
    if (!utf8::StartsWithIgnoringAsciiCase(module_name, table.name)) continue;
    // The first table of that name is the only one that counts.
    const std::vector<ExportRecord*>& exports = *table.exports_by_ordinal;
    return ordinal < exports.size() ? exports[ordinal] : nullptr;
  }
  return nullptr;
}

void ExportTableSet::MapVariable(std::string_view module_name, uint16_t ordinal,
                                 uint32_t guest_address) {
  ExportRecord* record = FindByOrdinal(module_name, ordinal);
  if (!record) return;
  record->flags |= ExportRecord::kMapped;
  record->value = guest_address;
}

}  // namespace zub::runtime
