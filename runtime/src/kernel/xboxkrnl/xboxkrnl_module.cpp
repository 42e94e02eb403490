/*
 * Sets up the kernel library's export table and gives its exported variables their guest
 * addresses. The base class is constructed first and receives the freshly built table; the
 * constructor then maps ordinals to addresses in that same shared set. Some variables lie inside
 * the kernel state's block and are mapped by offset, while others get kernel memory of their own.
 */
#include "xboxkrnl/xboxkrnl_module.h"

#include <cstddef>

#include "exports/export_tables.h"
#include "zub/core/text.h"
#include "zub/memory/memory.h"
#include "zub/system/kernel_state.h"
#include "zub/system/title_variables.h"

namespace zub::kernel::xboxkrnl {
namespace {

// Variables that are parts of the kernel state's block.
constexpr struct {
  // The ordinal is the number that guests import by. An offset is stored because the block's
  // address is known only at run time.
  uint16_t ordinal;
  uint32_t offset;
} kBlockVariables[] = {
    {27, offsetof(GuestKernelBlock, thread_type)},
    {14, offsetof(GuestKernelBlock, event_type)},
    {18, offsetof(GuestKernelBlock, mutant_type)},
    {23, offsetof(GuestKernelBlock, semaphore_type)},
    {28, offsetof(GuestKernelBlock, timer_type)},
    {54, offsetof(GuestKernelBlock, io_completion_type)},
    {58, offsetof(GuestKernelBlock, io_device_type)},
    {62, offsetof(GuestKernelBlock, io_file_type)},
    {262, offsetof(GuestKernelBlock, directory_type)},
    {274, offsetof(GuestKernelBlock, symbolic_link_type)},
    {731, offsetof(GuestKernelBlock, usb_enumeration_done)},
};

}  // namespace

XboxkrnlModule::XboxkrnlModule(system::KernelState* kernel_state)
    : KernelModule(kernel_state, "yv:\\xboxkrnl.exe",
                   BuildXboxkrnlExportTable(kernel_state->services().export_tables)) {
  runtime::ExportTableSet* tables = kernel_state->services().export_tables;
  memory::Memory* memory = kernel_state->memory();

  for (const auto& variable : kBlockVariables) {
    tables->MapVariable(kLibraryName, variable.ordinal,
                        kernel_state->kernel_block_address() + variable.offset);
  }

  // Returns the guest address so that the caller can fill the variable in; the mapping itself
  // writes no contents.
  const auto allocate = [&](const system::TitleVariable& variable) {
    const uint32_t address = memory->AllocKernelMemory(variable.size);
    tables->MapVariable(kLibraryName, variable.ordinal, address);
    return address;
  };
  allocate(system::kExecutableModuleHandle);
  allocate(system::kLoadedImageName);
  const uint32_t command_line = allocate(system::kLoadedCommandLine);
  // The guest address must be translated before the host can write there, and the variable's own
  // size bounds the copy.
  CopyStringBounded(memory->TranslateVirtual<char>(command_line), system::kLoadedCommandLine.size,
                    system::TitleCommandLine("").c_str(), 0);

  InitializeVideoVariables(tables, kernel_state);
}

}  // namespace zub::kernel::xboxkrnl
