// Guest memory with the sample program in it, without a kernel.
#pragma once

#include <initializer_list>

#include "qx4_mp_init.h"
#include "sample/data.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/guest/guest_records.h"
#include "zub/guest/guest_thread_state.h"
#include "zub/memory/memory.h"

namespace zub::test {

// Maps the sample image at its own guest address and enters its functions in the dispatcher. A
// step that fails leaves loaded() false, so ask it before running guest code.
class GuestProgram {
 public:
  GuestProgram() {
    // The chain stops at the first failure, and the return below then skips the image data and the
    // functions, which need the committed range and the function table.
    loaded_ = memory.Initialize() &&
              memory.HeapForAddress(kImage.image_base)
                  ->AllocFixed(kImage.image_base, kImage.image_size, 0x10000,
                               memory::kMemoryAllocationReserve | memory::kMemoryAllocationCommit,
                               memory::kMemoryProtectReadWrite) &&
              dispatcher.InitializeFunctionTable(kImage.code_base, kImage.code_size,
                                                 kImage.image_base, kImage.image_size, true);
    if (!loaded_) return;
    sample::WriteImageData(memory.TranslateVirtual(kImage.image_base));
    // The list ends at an entry with guest address 0. A function that is refused doesn't end the
    // loop, but `&=` keeps loaded_ false from then on.
    for (auto* entry = image_info.func_mappings; entry->guest_address; ++entry) {
      loaded_ &=
          dispatcher.SetFunction(static_cast<uint32_t>(entry->guest_address), entry->host_function);
    }
  }

  bool loaded() const { return loaded_; }

  // Declared before the dispatcher, which takes its address.
  memory::Memory memory;
  runtime::FunctionDispatcher dispatcher{&memory, nullptr};

 private:
  bool loaded_;
};

// What a host thread needs to run guest code.
class GuestThread {
 public:
  // The stack grows downwards, so the state gets the address just past its block: a block at
  // 0x30000 gives 0x40000. The dispatcher is kept by reference and has to outlive the thread.
  GuestThread(memory::Memory& memory, runtime::FunctionDispatcher& dispatcher)
      : dispatcher_(dispatcher),
        state_(0xFFFFFFFF, memory.AllocKernelMemory(kStackSize) + kStackSize,
               memory.AllocKernelMemory(sizeof(KPCR)), &memory) {
    state_.InitializeFloatingPoint();
  }
  explicit GuestThread(GuestProgram& program) : GuestThread(program.memory, program.dispatcher) {}

  // The result as the guest leaves it in r3.
  uint64_t Call(uint32_t address, std::initializer_list<uint64_t> arguments = {}) {
    return dispatcher_.ExecuteWithArgs(&state_, address, arguments.begin(), arguments.size());
  }

  system::GuestThreadState* state() { return &state_; }
  PPCContext& context() { return *state_.context(); }

 private:
  static constexpr uint32_t kStackSize = 0x10000;

  runtime::FunctionDispatcher& dispatcher_;
  system::GuestThreadState state_;
};

}  // namespace zub::test
