/*
 * Gives four of the kernel's exported video variables their guest memory and first values. Each is
 * allocated, mapped to its ordinal and then set through the returned pointer: both device slots to
 * 0, the GPU clock to 500, the calibration lock to an initialized critical section. The kernel
 * state must have its memory before this runs.
 */
#include "xboxkrnl/critical_section.h"
#include "xboxkrnl/xboxkrnl_module.h"
#include "zub/core/endian.h"
#include "zub/memory/memory.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xboxkrnl {
namespace {

constexpr uint16_t kGlobalDevice = 446;
constexpr uint16_t kGlobalXamDevice = 447;
constexpr uint16_t kGpuClockInMHz = 448;
constexpr uint16_t kHsioCalibrationLock = 449;

constexpr uint32_t kGpuClock = 500;
constexpr uint32_t kCalibrationSpinCount = 10000;

}  // namespace

void InitializeVideoVariables(runtime::ExportTableSet* export_tables,
                              system::KernelState* kernel_state) {
  memory::Memory* memory = kernel_state->memory();
  // The type_identity argument only carries T, so that the lambda can deduce it.
  const auto allocate = [&]<class T>(uint16_t ordinal, std::type_identity<T>) {
    const uint32_t address =
        memory->AllocKernelMemory(sizeof(T), 32, memory::kKernelMemoryPhysical);
    export_tables->MapVariable(kLibraryName, ordinal, address);
    return memory->TranslateVirtual<T>(address);
  };
  *allocate(kGlobalDevice, std::type_identity<be_u32>()) = 0;
  *allocate(kGlobalXamDevice, std::type_identity<be_u32>()) = 0;
  *allocate(kGpuClockInMHz, std::type_identity<be_u32>()) = kGpuClock;
  InitializeCriticalSection(
      allocate(kHsioCalibrationLock, std::type_identity<GuestCriticalSection>()),
      SpinUnits(kCalibrationSpinCount));
}

}  // namespace zub::kernel::xboxkrnl
