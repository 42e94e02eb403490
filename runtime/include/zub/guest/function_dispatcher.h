// Host functions at guest addresses, and calls from the host into guest code.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/ranked_mutex.h"
#include "zub/guest/ppc_context.h"

namespace zub::memory {
class Memory;
}
namespace zub::system {
class GuestThreadState;
}

namespace zub::runtime {

class ExportTableSet;

// What a module's registration function is given.
class IModuleRegistrar {
 public:
  virtual bool SetFunction(uint32_t guest_address, RecompiledFunction function) = 0;

 protected:
  ~IModuleRegistrar() = default;
};

class FunctionDispatcher final : public IModuleRegistrar {
 public:
  using RegistrationFunction = void (*)(IModuleRegistrar* registrar);

  // The result of a call to an address where nothing is registered.
  static constexpr uint64_t kNotRegistered = 0xDEADBABE;

  FunctionDispatcher(memory::Memory* memory, ExportTableSet* export_tables);
  ~FunctionDispatcher();

  // The one of the process, for guest code, which is handed none. Null while there is none.
  static FunctionDispatcher* Shared() { return shared_; }

  memory::Memory* memory() const { return memory_; }

  bool InitializeFunctionTable(uint32_t code_base, uint32_t code_size, uint32_t image_base,
                               uint32_t image_size, bool is_entry_point);
  bool SetFunction(uint32_t guest_address, RecompiledFunction function) override;
  RecompiledFunction FindHostFunction(uint32_t guest_address);
  uint32_t ModuleCodeBaseFor(uint32_t address);

  // A guest address that leads to `function`, from the reserve of the caller's module; 0 on
  // failure.
  uint32_t AllocateThunk(RecompiledFunction function, uint32_t caller_address);

  void RegisterModule(const std::string& name, uint32_t code_base, RegistrationFunction function);
  // The range of thunk addresses that went with the module.
  std::optional<std::pair<uint32_t, uint32_t>> UnregisterModule(const std::string& name);

  // False when nothing is registered there, or when the thread was ended in the call.
  bool Execute(system::GuestThreadState* thread_state, uint32_t guest_address);
  uint64_t ExecuteWithArgs(system::GuestThreadState* thread_state, uint32_t guest_address,
                           const uint64_t* arguments, size_t count);
  // Runs a guest interrupt callback. The caller holds no lock that other guest code may need: the
  // callback may spin until a guest thread lets a lock of its own go.
  uint64_t ExecuteInterrupt(system::GuestThreadState* thread_state, uint32_t guest_address,
                            const uint64_t* arguments, size_t count);

 private:
  struct ModuleTableEntry {
    uint32_t code_base;
    uint32_t code_size;
    uint32_t image_base;
    uint32_t image_size;
    uint32_t next_thunk;
    uint32_t thunk_limit;
  };
  struct ModuleBatch {
    uint32_t code_base;
    std::vector<uint32_t> addresses;
  };

  ModuleTableEntry* FindModule(uint32_t address);

  static inline FunctionDispatcher* shared_ = nullptr;

  memory::Memory* memory_;
  ExportTableSet* export_tables_;
  std::unordered_map<uint32_t, RecompiledFunction> function_map_;
  std::vector<ModuleTableEntry> module_tables_;
  uint32_t entrypoint_code_base_ = 0;
  bool recording_ = false;
  std::vector<uint32_t> current_batch_;
  std::unordered_map<std::string, ModuleBatch> module_batches_;
  platform::RankedMutex<std::recursive_mutex> mutex_{31, "the function dispatcher's"};
};

// The slow path of an indirect call: never null.
RecompiledFunction ResolveIndirectFunction(uint32_t target);

[[noreturn]] void InvalidFunctionTrap(PPCContext& context, uint8_t* base);

}  // namespace zub::runtime
