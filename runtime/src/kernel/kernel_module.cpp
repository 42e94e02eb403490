/*
 * Turns an export's ordinal or name into a guest address that a title can use. Both lookups end in
 * AddressOfExport, which answers variables directly and gets functions a thunk from ThunkOf.
 * Thunks are allocated on first request and kept in thunks_ until ForgetThunksInRange drops them.
 */
#include "zub/system/kernel_module.h"

#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/kernel/export_registry.h"
#include "zub/system/kernel_state.h"

namespace zub::system {

KernelModule::KernelModule(KernelState* kernel_state, std::string_view path,
                           std::span<const runtime::ExportRecord> exports)
    : XModule(kernel_state, ModuleType::kKernel), exports_(exports) {
  SetPath(path);
}

KernelModule::~KernelModule() = default;

uint32_t KernelModule::GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) {
  const runtime::ExportRecord* record =
      OwnerKernelState()->services().export_tables->FindByOrdinal(ModuleName(), ordinal);
  if (!record) {
    ZUB_WARN(Sys, "GetProcAddressByOrdinal: ordinal {:04X} not found in {}", ordinal, ModuleName());
    return 0;
  }
  return AddressOfExport(*record, caller_address);
}

uint32_t KernelModule::GetProcAddressByName(std::string_view name, uint32_t caller_address) {
  // The first record with the name wins. Ordinals are looked up in the shared export tables
  // instead.
  for (const runtime::ExportRecord& record : exports_) {
    if (name == record.name) return AddressOfExport(record, caller_address);
  }
  ZUB_WARN(Sys, "GetProcAddressByName: '{}' not found in {}", name, ModuleName());
  return 0;
}

uint32_t KernelModule::AddressOfExport(const runtime::ExportRecord& record,
                                       uint32_t caller_address) {
  if (record.kind == runtime::ExportKind::kVariable) {
    // The record of a variable holds its guest address already, so no thunk is needed.
    const uint32_t address = static_cast<uint32_t>(record.value);
    ZUB_DEBUG(Sys, "GetProcAddressByOrdinal: {} ({:04X}) -> variable at {:08X}", record.name,
              record.ordinal, address);
    return address;
  }

  // With a null handler this only looks for an earlier thunk, which saves the search in the
  // registry.
  if (const uint32_t thunk = ThunkOf(record, nullptr, caller_address)) {
    ZUB_DEBUG(Sys, "GetProcAddressByOrdinal: {} ({:04X}) in {} -> cached thunk {:08X}", record.name,
              record.ordinal, ModuleName(), thunk);
    return thunk;
  }
  const std::string handler_name = std::string("__imp__") + record.name;
  ZUB_DEBUG(Sys, "GetProcAddressByOrdinal: searching registry for '{}'", handler_name);
  const RecompiledFunction handler = kernel::GetExportRegistry().Find(handler_name);
  // Without a handler nothing is allocated, and the 0 that comes back marks the export as not
  // implemented.
  const uint32_t thunk = ThunkOf(record, handler, caller_address);
  if (!thunk) {
    ZUB_WARN(Sys, "GetProcAddressByOrdinal: function {} ({:04X}) in {} - no native implementation",
             record.name, record.ordinal, ModuleName());
    return 0;
  }
  ZUB_INFO(Sys, "GetProcAddressByOrdinal: {} ({:04X}) in {} -> thunk at {:08X}", record.name,
           record.ordinal, ModuleName(), thunk);
  return thunk;
}

uint32_t KernelModule::ThunkOf(const runtime::ExportRecord& record, RecompiledFunction handler,
                               uint32_t caller_address) {
  runtime::FunctionDispatcher* dispatcher = OwnerKernelState()->function_dispatcher();
  // Held over lookup and allocation, so that two threads cannot both make a thunk for one key.
  const GlobalLock lock = AcquireGlobalMutex();
  // The key includes the code base of the caller's module, so each module gets a thunk of its own.
  // A miss leaves an entry of 0, which a later call with a handler fills.
  uint32_t& thunk = thunks_[{record.name, dispatcher->ModuleCodeBaseFor(caller_address)}];
  if (!thunk && handler) thunk = dispatcher->AllocateThunk(handler, caller_address);
  return thunk;
}

// The range is half open: a thunk at end itself stays.
void KernelModule::ForgetThunksInRange(uint32_t begin, uint32_t end) {
  std::erase_if(thunks_,
                [=](const auto& entry) { return entry.second >= begin && entry.second < end; });
}

}  // namespace zub::system
