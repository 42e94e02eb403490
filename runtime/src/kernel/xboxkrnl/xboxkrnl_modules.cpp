// Modules: the guest finds, loads and unloads its own libraries, and binds exports at run time.

#include <algorithm>
#include <memory>
#include <string_view>
#include <vector>

#include "guest_memory.h"
#include "xboxkrnl/ansi_string.h"
#include "zub/core/status.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/image/executable_format.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xboxkrnl {
namespace {

using system::KernelState;
using system::ModuleType;
using system::object_ref;
using system::UserModule;
using system::XModule;

constexpr uint32_t kMaximumOrdinal = 0xFFFF;  // above it stands the address of a name

// A registration as the guest passes it, with both fields in guest byte order. The routine's
// address also identifies the entry: removal looks at nothing else, so the priority matters only
// when the notification is added.
struct TerminateNotification {
  be_u32 routine;
  be_u32 priority;
};

// Turns the record address that the guest uses as a module handle into a counted reference, so the
// module stays alive while an export works on it. A null record gives null, which the exports
// below answer with X_STATUS_INVALID_HANDLE.
object_ref<XModule> ModuleOfRecord(MappedPtr<ModuleRecord> record) {
  if (!record) return nullptr;
  return XModule::FromGuestModuleHandle(KernelState::Shared(), record.get());
}

// Null for the console's own libraries.
UserModule* AsUserModule(XModule* module) {
  // The cast is valid only because the module's type was tested first.
  return module->module_type() == ModuleType::kUser ? static_cast<UserModule*>(module) : nullptr;
}

}  // namespace

// Without a name it is the executable.
X_STATUS XexGetModuleHandle_entry(MappedPtr<const char> name, MappedPtr<be_u32> out_module) {
  if (!out_module) return X_STATUS_INVALID_PARAMETER;
  const std::string_view text = name ? name.get() : "";
  // Text that fails the check is never looked up. It ends like an unknown name: 0 is written to
  // the output and the status is X_STATUS_NOT_FOUND.
  const auto module = IsValidText(text) ? KernelState::Shared()->FindModule(text) : nullptr;
  *out_module = module ? module->record_address() : 0;
  return module ? X_STATUS_SUCCESS : X_STATUS_NOT_FOUND;
}
ZUB_EXPORT(XexGetModuleHandle);

// Both outputs are required, and they are written only after the section was found. On any failure
// the guest's variables keep what they held.
X_STATUS XexGetModuleSection_entry(MappedPtr<ModuleRecord> record, MappedPtr<const char> name,
                                   MappedPtr<be_u32> out_address, MappedPtr<be_u32> out_size) {
  const auto module = ModuleOfRecord(record);
  if (!module) return X_STATUS_INVALID_HANDLE;
  if (!name || !IsValidText(name.get()) || !out_address || !out_size) {
    return X_STATUS_INVALID_PARAMETER;
  }
  uint32_t address = 0;
  uint32_t size = 0;
  const X_STATUS status = module->FindSection(name.get(), &address, &size);
  if (XFailed(status)) return status;
  *out_address = address;
  *out_size = size;
  return status;
}
ZUB_EXPORT(XexGetModuleSection);

// Loads a module, or finds it when it is loaded already, and counts the call either way. Each
// successful load of a user module therefore needs its own XexUnloadImage.
X_STATUS XexLoadImage_entry(MappedPtr<const char> name, uint32_t, uint32_t,
                            MappedPtr<be_u32> out_module) {
  // Cleared before the first check, so that every failure below leaves a null module behind.
  if (out_module) *out_module = 0;
  if (!name || !IsValidText(name.get())) return X_STATUS_NO_SUCH_FILE;
  KernelState* kernel_state = KernelState::Shared();
  object_ref<XModule> module = kernel_state->FindModule(name.get());
  if (!module) module = kernel_state->LoadUserModule(name.get(), true);
  if (!module) return X_STATUS_NO_SUCH_FILE;
  // Only user modules carry a count. For the console's own libraries the guest just gets the
  // record's address.
  if (UserModule* user_module = AsUserModule(module.get())) ++user_module->load_count;
  if (out_module) *out_module = module->record_address();
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XexLoadImage);

// The executable and the console's own libraries stay.
X_STATUS XexUnloadImage_entry(MappedPtr<ModuleRecord> record) {
  const auto module = ModuleOfRecord(record);
  if (!module) return X_STATUS_INVALID_HANDLE;
  KernelState* kernel_state = KernelState::Shared();
  UserModule* user_module = AsUserModule(module.get());
  // These answer success though nothing happens, so a guest that pairs each load with an unload
  // sees no error.
  if (!user_module || kernel_state->ExecutableModule().get() == user_module) {
    return X_STATUS_SUCCESS;
  }
  // Zero is tested first, so the count is never taken below it. With two loads the first unload
  // goes from 2 to 1 and keeps the module; the second reaches 0 and unloads it. A module that was
  // never counted is unloaded at once.
  if (user_module->load_count == 0 || --user_module->load_count == 0) {
    kernel_state->UnloadUserModule(system::RetainObject(user_module), true);
  }
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XexUnloadImage);

X_STATUS XexGetProcedureAddress_entry(PPCContext& context, MappedPtr<ModuleRecord> record,
                                      uint32_t ordinal_or_name, MappedPtr<be_u32> out_address) {
  if (!out_address) return X_STATUS_INVALID_PARAMETER;
  *out_address = 0;
  const auto module = ModuleOfRecord(record);
  if (!module) return X_STATUS_INVALID_HANDLE;
  // By the PowerPC calling convention the link register holds the return address, which here tells
  // the look-up which guest code asked.
  const uint32_t caller = static_cast<uint32_t>(context.lr);
  // One argument serves both forms: 0x0005 is ordinal 5, while 0x82001234 is the address of a
  // name. As 0 counts as an ordinal, a null name pointer is never translated.
  const uint32_t address =
      ordinal_or_name <= kMaximumOrdinal
          ? module->GetProcAddressByOrdinal(static_cast<uint16_t>(ordinal_or_name), caller)
          : module->GetProcAddressByName(GuestMemory().TranslateVirtual<char>(ordinal_or_name),
                                         caller);
  *out_address = address;
  return address ? X_STATUS_SUCCESS : X_STATUS_NOT_FOUND;
}
ZUB_EXPORT(XexGetProcedureAddress);

bool XexCheckExecutablePrivilege_entry(uint32_t privilege) {
  const auto module = KernelState::Shared()->ExecutableModule();
  // A shift by 32 or more is undefined for a 32-bit value, so such numbers are refused before the
  // shift below.
  if (!module || privilege >= 32) return false;
  // The shift binds tighter than the mask, so this picks one bit. With flags 0x6, privilege 1
  // gives 0x3 & 1, which is true, and privilege 3 gives 0.
  return module->LookupGuestHeaderField(runtime::executable::kSystemFlags) >> privilege & 1;
}
ZUB_EXPORT(XexCheckExecutablePrivilege);

// The header of an image file, as much of it as the buffer takes.
X_STATUS XexLoadImageHeaders_entry(MappedPtr<ANSI_STRING> path, MappedPtr<uint8_t> buffer,
                                   uint32_t size) {
  if (!buffer) return X_STATUS_INVALID_PARAMETER;
  std::unique_ptr<filesystem::File> file;
  const X_STATUS opened = KernelState::Shared()->file_system()->OpenFile(
      nullptr, ReadTrimmedAnsiString(&GuestMemory(), path.get()),
      filesystem::FileDisposition::kOpen, filesystem::FileAccess::kGenericRead, false, true, &file,
      nullptr);
  if (XFailed(opened)) return opened;

  runtime::executable::Header start;
  uint32_t bytes_read = 0;
  file->Read(&start, sizeof(start), 0, &bytes_read);
  // The number of bytes decides here, not the read's status: a file shorter than the fixed part of
  // the header has no usable header size.
  if (bytes_read != sizeof(start)) return X_STATUS_INVALID_IMAGE_FORMAT;
  // Both sizes come from outside; no file gives more than it holds.
  const uint64_t length =
      std::min<uint64_t>({size, start.header_size.value(), file->entry()->GetInfo().size});
  std::vector<uint8_t> header(length);
  // Reads from offset 0 again, so the output begins with the fixed part too. The cast loses
  // nothing, because the length is at most the 32-bit buffer size.
  const X_STATUS status = file->Read(header.data(), static_cast<uint32_t>(length), 0, &bytes_read);
  // Copies what was really read, which may be less than the length asked for. After a failed read
  // the guest's buffer stays as it was.
  if (XSucceeded(status)) std::copy_n(header.data(), bytes_read, buffer.get());
  return status;
}
ZUB_EXPORT(XexLoadImageHeaders);

void ExRegisterTitleTerminateNotification_entry(MappedPtr<TerminateNotification> notification,
                                                uint32_t create) {
  if (!notification) return;
  if (create) {
    KernelState::Shared()->AddTitleTerminateNotification(notification->routine,
                                                         notification->priority);
  } else {
    KernelState::Shared()->RemoveTitleTerminateNotification(notification->routine);
  }
}
ZUB_EXPORT(ExRegisterTitleTerminateNotification);

}  // namespace zub::kernel::xboxkrnl
