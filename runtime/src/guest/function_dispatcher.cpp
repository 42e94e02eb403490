#include "zub/guest/function_dispatcher.h"

#include <algorithm>

#include "platform/guest_code.h"
#include "zub/core/endian.h"
#include "zub/core/log.h"
#include "zub/core/log_config.h"
#include "zub/guest/guest_records.h"
#include "zub/guest/guest_thread_state.h"
#include "zub/memory/function_table.h"
#include "zub/memory/memory.h"

namespace zub::runtime {
namespace {

constexpr uint64_t kHostReturnAddress = 0xBCBCBCBC;
constexpr uint32_t kHostCallFrameSize = 176;
constexpr uint32_t kReturnInstruction = 0x4E800020;

// Where the executables of this console hold their code, for the diagnostics of a bad call.
constexpr uint32_t kLikelyCodeBegin = 0x82000000;
constexpr uint32_t kLikelyCodeEnd = 0x82600000;

struct Range {
  uint32_t begin;
  uint32_t end;

  bool Overlaps(const Range& other) const { return begin < other.end && other.begin < end; }
};

// Guest instructions, and so the thunks that stand for one, lie at multiples of 4.
uint32_t FirstThunk(uint32_t code_base, uint32_t code_size) {
  return (code_base + code_size + 3) & ~3u;
}

bool ReadGuestWord(memory::Memory& memory, uint32_t address, uint32_t* value) {
  if (memory.AccessOfRange(address, sizeof(*value)) == memory::PageAccess::kNone) return false;
  *value = LoadBig<uint32_t>(memory.TranslateVirtual(address));
  return true;
}

void UnregisteredBlrNoOp(PPCContext&, uint8_t*) {}

}  // namespace

FunctionDispatcher::FunctionDispatcher(memory::Memory* memory, ExportTableSet* export_tables)
    : memory_(memory), export_tables_(export_tables) {
  shared_ = this;
}

FunctionDispatcher::~FunctionDispatcher() {
  if (shared_ == this) shared_ = nullptr;
}

bool FunctionDispatcher::InitializeFunctionTable(uint32_t code_base, uint32_t code_size,
                                                 uint32_t image_base, uint32_t image_size,
                                                 bool is_entry_point) {
  std::lock_guard lock(mutex_);
  if (is_entry_point && entrypoint_code_base_) {
    ZUB_ERROR(Core, "InitializeFunctionTable: entrypoint already registered at {:08X}",
              entrypoint_code_base_);
    return false;
  }

  // Each module's table lies behind its image, its thunks behind its code.
  const auto image_range = [](uint32_t base, uint32_t size, uint32_t code) {
    return Range{base, base + size + FunctionTableSize(code)};
  };
  const auto code_range = [](uint32_t base, uint32_t size) {
    return Range{base, base + size + kThunkReserve};
  };
  const Range image = image_range(image_base, image_size, code_size);
  const Range code = code_range(code_base, code_size);
  for (const ModuleTableEntry& module : module_tables_) {
    const Range other_image = image_range(module.image_base, module.image_size, module.code_size);
    const Range other_code = code_range(module.code_base, module.code_size);
    if (image.Overlaps(other_image)) {
      ZUB_ERROR(Core, "Module image range [{:08X}, {:08X}) overlaps existing [{:08X}, {:08X})",
                image.begin, image.end, other_image.begin, other_image.end);
      return false;
    }
    if (code.Overlaps(other_code)) {
      ZUB_ERROR(Core, "Module code range [{:08X}, {:08X}) overlaps existing [{:08X}, {:08X})",
                code.begin, code.end, other_code.begin, other_code.end);
      return false;
    }
  }

  if (!memory_->InitializeFunctionTable(code_base, code_size, image_base, image_size)) {
    ZUB_ERROR(Core, "Failed to initialize guest memory function table");
    return false;
  }
  module_tables_.push_back({code_base, code_size, image_base, image_size,
                            FirstThunk(code_base, code_size),
                            code_base + code_size + kThunkReserve});
  if (is_entry_point) entrypoint_code_base_ = code_base;
  ZUB_INFO(Core, "Function table initialized for module: code={:08X}-{:08X}, image={:08X}-{:08X}",
           code_base, code_base + code_size, image_base, image_base + image_size);
  return true;
}

FunctionDispatcher::ModuleTableEntry* FunctionDispatcher::FindModule(uint32_t address) {
  const auto module = std::find_if(
      module_tables_.begin(), module_tables_.end(), [address](const ModuleTableEntry& entry) {
        return entry.code_base <= address && address < entry.thunk_limit;
      });
  return module == module_tables_.end() ? nullptr : &*module;
}

bool FunctionDispatcher::SetFunction(uint32_t guest_address, RecompiledFunction function) {
  std::lock_guard lock(mutex_);
  if (!FindModule(guest_address)) {
    ZUB_ERROR(Core, "SetFunction: address {:08X} outside all registered module ranges",
              guest_address);
    return false;
  }
  // The map first: guest code that still reads the old table entry asks the map.
  function_map_[guest_address] = function;
  if (!memory_->SetFunctionTableEntry(guest_address, function)) {
    ZUB_ERROR(Core, "SetFunction: dispatcher / Memory module-table state out of sync at {:08X}",
              guest_address);
    function_map_.erase(guest_address);
    return false;
  }
  if (recording_) current_batch_.push_back(guest_address);
  return true;
}

RecompiledFunction FunctionDispatcher::FindHostFunction(uint32_t guest_address) {
  std::lock_guard lock(mutex_);
  const auto entry = function_map_.find(guest_address);
  return entry == function_map_.end() ? nullptr : entry->second;
}

uint32_t FunctionDispatcher::ModuleCodeBaseFor(uint32_t address) {
  std::lock_guard lock(mutex_);
  const ModuleTableEntry* module = FindModule(address);
  return module ? module->code_base : 0;
}

uint32_t FunctionDispatcher::AllocateThunk(RecompiledFunction function, uint32_t caller_address) {
  std::lock_guard lock(mutex_);
  ModuleTableEntry* module = FindModule(caller_address);
  if (!module && caller_address) {
    ZUB_ERROR(Core, "AllocateThunk: caller_address {:08X} not in any registered module",
              caller_address);
    return 0;
  }
  if (!module) {
    if (!entrypoint_code_base_) {
      ZUB_ERROR(Core, "AllocateThunk: caller_address=0 but no entrypoint registered");
      return 0;
    }
    module = FindModule(entrypoint_code_base_);
    if (!module) {
      ZUB_ERROR(Core, "AllocateThunk: entrypoint code_base {:08X} not in module_tables_",
                entrypoint_code_base_);
      return 0;
    }
  }
  if (module->next_thunk >= module->thunk_limit) {
    ZUB_ERROR(Core, "Thunk address space exhausted for module at {:08X}", module->code_base);
    return 0;
  }
  const uint32_t thunk = module->next_thunk;
  if (!SetFunction(thunk, function)) return 0;
  module->next_thunk += 4;
  return thunk;
}

void FunctionDispatcher::RegisterModule(const std::string& name, uint32_t code_base,
                                        RegistrationFunction function) {
  std::lock_guard lock(mutex_);
  if (recording_) {
    ZUB_CRITICAL(Core, "[FATAL] RegisterModule called while already recording (re-entrancy)");
    FlushLogAndAbort();
  }
  if (module_batches_.contains(name)) {
    ZUB_WARN(Core, "RegisterModule: '{}' is already registered; cleaning up prior batch", name);
    UnregisterModule(name);
  }
  ZUB_INFO(Core, "Registering module: {} (code_base={:08X})", name, code_base);

  struct Recording {
    explicit Recording(FunctionDispatcher& dispatcher) : dispatcher(dispatcher) {
      dispatcher.current_batch_.clear();
      dispatcher.recording_ = true;
    }
    ~Recording() {
      dispatcher.recording_ = false;
      dispatcher.current_batch_.clear();
    }
    FunctionDispatcher& dispatcher;
  } recording(*this);
  function(this);
  ModuleBatch& batch = module_batches_[name];
  batch = {code_base, std::move(current_batch_)};
  ZUB_INFO(Core, "Module '{}' registered {} functions", name, batch.addresses.size());
}

std::optional<std::pair<uint32_t, uint32_t>> FunctionDispatcher::UnregisterModule(
    const std::string& name) {
  std::lock_guard lock(mutex_);
  const auto batch = module_batches_.find(name);
  if (batch == module_batches_.end()) {
    ZUB_WARN(Core, "UnregisterModule: module '{}' not found", name);
    return std::nullopt;
  }
  ZUB_INFO(Core, "Unregistering module: {} ({} functions)", name, batch->second.addresses.size());

  const auto forget = [this](uint32_t address) {
    function_map_.erase(address);
    memory_->SetFunctionTableEntry(address, nullptr);
  };
  std::ranges::for_each(batch->second.addresses, forget);

  std::optional<std::pair<uint32_t, uint32_t>> thunks;
  const auto module =
      std::ranges::find(module_tables_, batch->second.code_base, &ModuleTableEntry::code_base);
  if (module != module_tables_.end()) {
    thunks = {FirstThunk(module->code_base, module->code_size), module->next_thunk};
    for (uint32_t thunk = thunks->first; thunk < thunks->second; thunk += 4) forget(thunk);
    if (module->code_base == entrypoint_code_base_) entrypoint_code_base_ = 0;
    memory_->DestroyFunctionTable(module->code_base);
    module_tables_.erase(module);
  }
  module_batches_.erase(batch);
  return thunks;
}

bool FunctionDispatcher::Execute(system::GuestThreadState* thread_state, uint32_t guest_address) {
  const RecompiledFunction function = FindHostFunction(guest_address);
  if (!function) {
    ZUB_ERROR(Cpu, "Execute({:08X}): function not in function table", guest_address);
    return false;
  }
  system::GuestThreadState* const previous_state = system::GuestThreadState::Current();
  system::GuestThreadState::BindToCurrentThread(thread_state);
  PPCContext& context = *thread_state->context();
  const uint64_t stack_pointer = context.r1.u64;
  const uint64_t return_address = context.lr;
  context.r1.u64 -= kHostCallFrameSize;
  context.lr = kHostReturnAddress;

  uint8_t* const base = memory_->virtual_membase();
  const bool finished = platform::RunGuestCode([&] { function(context, base); });

  context.lr = return_address;
  context.r1.u64 = stack_pointer;
  system::GuestThreadState::BindToCurrentThread(previous_state);
  return finished;
}

uint64_t FunctionDispatcher::ExecuteWithArgs(system::GuestThreadState* thread_state,
                                             uint32_t guest_address, const uint64_t* arguments,
                                             size_t count) {
  PPCContext& context = *thread_state->context();
  const size_t register_count = std::min(count, std::size(kArgumentRegisters));
  for (size_t i = 0; i < register_count; ++i) {
    (context.*kArgumentRegisters[i]).u64 = arguments[i];
  }
  if (count > register_count) {
    // The callee finds the low words of its stack slots from 0x54 above its own r1 on.
    uint8_t* const slots = memory_->TranslateVirtual(context.r1.u32 - kHostCallFrameSize + 0x54);
    for (size_t i = register_count; i < count; ++i) {
      StoreBig<uint32_t>(slots + 8 * (i - register_count), static_cast<uint32_t>(arguments[i]));
    }
  }
  return Execute(thread_state, guest_address) ? context.r3.u64 : kNotRegistered;
}

uint64_t FunctionDispatcher::ExecuteInterrupt(system::GuestThreadState* thread_state,
                                              uint32_t guest_address, const uint64_t* arguments,
                                              size_t count) {
  PPCContext& context = *thread_state->context();
  // The callback must not take the interrupted thread's local storage for its own.
  auto& tls_block = memory_->TranslateVirtual<KPCR>(context.r13.u32)->tls_block;
  const auto saved_tls_block = tls_block;
  tls_block = 0;
  const uint64_t result =
      ExecuteWithArgs(thread_state, guest_address, arguments, std::min<size_t>(count, 5));
  tls_block = saved_tls_block;
  return result;
}

RecompiledFunction ResolveIndirectFunction(uint32_t target) {
  platform::HostScope host;
  FunctionDispatcher* const dispatcher = FunctionDispatcher::Shared();
  if (!dispatcher) return InvalidFunctionTrap;
  if (RecompiledFunction function = dispatcher->FindHostFunction(target)) {
    return function;
  }
  uint32_t instruction;
  if (!ReadGuestWord(*dispatcher->memory(), target, &instruction) ||
      instruction != kReturnInstruction) {
    return InvalidFunctionTrap;
  }
  ZUB_TRACE(Cpu, "ResolveIndirectFunction({:08X}): treating unregistered blr as no-op", target);
  return UnregisteredBlrNoOp;
}

void InvalidFunctionTrap(PPCContext& context, uint8_t*) {
  platform::HostScope host;
  FunctionDispatcher* const dispatcher = FunctionDispatcher::Shared();
  // Bad targets mostly come from a table of functions, whose neighbours tell which one.
  if (const uint32_t table = context.r30.u32;
      dispatcher && table >= 0x30000000 && table <= 0x8FFFFFFF) {
    for (uint32_t address = table - 64; address <= table + 64; address += 4) {
      uint32_t value;
      if (!ReadGuestWord(*dispatcher->memory(), address, &value)) continue;
      if (value < kLikelyCodeBegin || value >= kLikelyCodeEnd) continue;
      ZUB_ERROR(Core, "InvalidFunctionTrap: table[0x{:08X}] = 0x{:08X} ({})", address, value,
                dispatcher->FindHostFunction(value) ? "registered" : "unregistered");
    }
  }
  ZUB_CRITICAL(Core,
               "[FATAL] Call to invalid or unregistered function at guest address 0x{:08X} "
               "(lr=0x{:08X}, ctr=0x{:08X}, r11=0x{:08X}, r12=0x{:08X}, r29=0x{:08X}, "
               "r30=0x{:08X}, r31=0x{:08X})",
               context.indirect_target, static_cast<uint32_t>(context.lr), context.ctr.u32,
               context.r11.u32, context.r12.u32, context.r29.u32, context.r30.u32, context.r31.u32);
  FlushLogAndAbort();
}

}  // namespace zub::runtime
