/*
 * Gives a loaded module its object in the kernel state, tied to a ModuleRecord in guest kernel
 * memory that carries the handle, so that guest code holding the record can be led back to the
 * host object. The constructor allocates the record, and the destructor frees it after telling the
 * kernel state of the unload. Save and Restore move a module through a stream and keep the record
 * at the address it had.
 */
#include "zub/system/module.h"

#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/system/kernel_state.h"

namespace zub::system {
namespace {

constexpr uint32_t kSaveMagic = 0x584D4F44;

}  // namespace

XModule::XModule(KernelState* kernel_state, ModuleType module_type)
    : XObject(kernel_state, kKind),
      module_type_(module_type),
      record_address_(GuestMemory()->AllocKernelMemory(sizeof(ModuleRecord))) {
  if (module_type == ModuleType::kKernel) MarkHostObject();
  if (record_address_) {
    GuestMemory()->TranslateVirtual<ModuleRecord>(record_address_)->handle = handle();
  }
}

XModule::~XModule() {
  AnnounceUnload();
  GuestMemory()->FreeKernelMemory(record_address_);
}

void XModule::SetPath(std::string_view path) {
  path_ = path;
  name_ = WithoutExtension(FileNameOf(path));
}

X_STATUS XModule::FindSection(std::string_view, uint32_t*, uint32_t*) {
  return X_STATUS_UNSUCCESSFUL;
}

bool XModule::MatchesPath(std::string_view path) const {
  // A file main.bin is found as main.bin, as main and by its full path, in upper or lower case.
  return EqualsIgnoringCase(path, FileNameOf(path_)) || EqualsIgnoringCase(path, name_) ||
         EqualsIgnoringCase(path, path_);
}

object_ref<XModule> XModule::FromGuestModuleHandle(KernelState* kernel_state,
                                                   const ModuleRecord* record) {
  if (!record) return nullptr;
  return kernel_state->object_table()->ObjectRefForHandle<XModule>(record->handle);
}

void XModule::AnnounceLoad() { OwnerKernelState()->NoteModuleLoaded(this); }
void XModule::AnnounceUnload() { OwnerKernelState()->NoteModuleUnloaded(this); }

bool XModule::Save(stream::ByteStream* stream) {
  ZUB_DEBUG(Sys, "XModule {:08X} ({})", handle(), path_);
  stream->Write(kSaveMagic);
  stream->WriteLengthPrefixedString(path_);
  stream->Write(record_address_);
  return SaveCommonState(stream);
}

object_ref<XModule> XModule::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  if (stream->Read<uint32_t>() != kSaveMagic) return nullptr;
  const std::string path = stream->ReadLengthPrefixedString();
  const uint32_t record_address = stream->Read<uint32_t>();
  object_ref<UserModule> module = UserModule::Restore(kernel_state, stream, path);
  if (!module) return nullptr;
  ZUB_DEBUG(Sys, "XModule {:08X} ({})", module->handle(), path);
  XModule& base = *module;
  // The constructor has allocated a fresh record. It is freed and the saved address put in its
  // place, so that the destructor frees the right one.
  kernel_state->memory()->FreeKernelMemory(std::exchange(base.record_address_, record_address));
  return module;
}

}  // namespace zub::system
