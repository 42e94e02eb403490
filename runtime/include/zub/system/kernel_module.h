// One of the console's own libraries. Its functions are host functions that guest code reaches
// through the address of a thunk, made when the guest first asks for them.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string_view>
#include <utility>

#include "zub/image/export_tables.h"
#include "zub/system/module.h"

namespace zub::system {

class KernelModule : public XModule {
 public:
  // `path` is the guest's, such as "yv:\xam.xex". The exports outlive the module.
  KernelModule(KernelState* kernel_state, std::string_view path,
               std::span<const runtime::ExportRecord> exports);

  uint32_t GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) override;
  uint32_t GetProcAddressByName(std::string_view name, uint32_t caller_address) override;

  // Called under zub::GlobalMutex when the code that the thunks were made for is unloaded.
  void ForgetThunksInRange(uint32_t begin, uint32_t end);

 protected:
  ~KernelModule() override;

 private:
  uint32_t AddressOfExport(const runtime::ExportRecord& record, uint32_t caller_address);
  // Makes the thunk when there is none yet and a handler is given. 0 when there is still none.
  uint32_t ThunkOf(const runtime::ExportRecord& record, RecompiledFunction handler,
                   uint32_t caller_address);

  const std::span<const runtime::ExportRecord> exports_;
  // By export name and code base of the calling module, guarded by GlobalMutex.
  std::map<std::pair<std::string_view, uint32_t>, uint32_t> thunks_;
};

}  // namespace zub::system
