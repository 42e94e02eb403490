// The console libraries' export tables: which names they have, and the ordinals that are known.
//
// An export without a known ordinal can be found by its name only.
#pragma once

#include <span>

#include "zub/image/export_tables.h"

namespace zub::kernel {

// Each adds the library's table to the set and answers all of its exports.
std::span<const runtime::ExportRecord> BuildXboxkrnlExportTable(runtime::ExportTableSet* tables);
std::span<const runtime::ExportRecord> BuildXamExportTable(runtime::ExportTableSet* tables);
std::span<const runtime::ExportRecord> BuildXbdmExportTable(runtime::ExportTableSet* tables);

}  // namespace zub::kernel
