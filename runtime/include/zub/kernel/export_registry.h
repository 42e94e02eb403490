// The host functions that answer the console libraries' exports, by name.
//
// It is filled by static initialisers from the export lists and only read afterwards, without a
// lock.
#pragma once

#include <string_view>
#include <vector>

#include "zub/guest/ppc_context.h"

namespace zub::kernel {

struct ExportRegistryEntry {
  const char* name;  // "__imp__" and the export's name
  RecompiledFunction handler;
};

class ExportRegistry {
 public:
  void Append(const ExportRegistryEntry& entry) { entries_.push_back(entry); }
  const std::vector<ExportRegistryEntry>& entries() const { return entries_; }

  // By the whole name, "__imp__" included. Null when nothing answers that export.
  RecompiledFunction Find(std::string_view name) const {
    for (const ExportRegistryEntry& entry : entries_) {
      if (name == entry.name) return entry.handler;
    }
    return nullptr;
  }

 private:
  std::vector<ExportRegistryEntry> entries_;
};

inline ExportRegistry& GetExportRegistry() {
  static ExportRegistry registry;
  return registry;
}

}  // namespace zub::kernel
