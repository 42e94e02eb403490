// The console libraries' exports by ordinal, which is how guest modules import them.
//
// The tables are filled while the runtime is set up, before any guest thread exists, and read
// without a lock afterwards.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zub::runtime {

enum class ExportKind : uint32_t { kFunction = 0, kVariable = 1 };

struct ExportRecord {
  static constexpr uint32_t kMapped = 1;  // the variable has been placed in guest memory

  uint16_t ordinal;
  ExportKind kind;
  const char* name;
  uint32_t flags = 0;
  uint64_t value = 0;  // the variable's guest address once it is mapped

  bool is_mapped() const { return flags & kMapped; }
};

class ExportTableSet {
 public:
  // Slot n holds the record of ordinal n or null. The vector and its records outlive the set.
  void AddModuleTable(std::string_view path, const std::vector<ExportRecord*>* exports_by_ordinal);

  // A module is asked for by a text that begins with its name, in any ASCII case: "xam" and
  // "xam.xex" are one.
  ExportRecord* FindByOrdinal(std::string_view module_name, uint16_t ordinal) const;
  void MapVariable(std::string_view module_name, uint16_t ordinal, uint32_t guest_address);

 private:
  struct ModuleExportTable {
    std::string name;
    const std::vector<ExportRecord*>* exports_by_ordinal;
  };

  std::vector<ModuleExportTable> tables_;
};

}  // namespace zub::runtime
