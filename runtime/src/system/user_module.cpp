/*
 * Loads an executable image for the guest and answers questions about its header, exports and
 * resources. LoadFromFile() gets the image from the loader service, checks its header and copies
 * it into guest memory. From then on there are two views of the same fields: LookupHeaderField()
 * gives host pointers into the image's own header, while the guest lookups read the copy and give
 * values or guest addresses. Restore() builds a module from a saved state by reading its common
 * state and then loading the file again.
 */
#include "zub/system/user_module.h"

#include <algorithm>
#include <cstring>

#include "zub/filesystem/virtual_file_system.h"
#include "zub/system/kernel_state.h"

namespace zub::system {
namespace {

using namespace runtime::executable;

// Taken when the header names no stack size, or zero. Larger requests are cut to
// kLargestStackSize.
constexpr uint32_t kUsualStackSize = 0x100000;
constexpr uint32_t kLargestStackSize = 0x400000;

// Only the first field of a key counts.
const Field* FindField(const Header& header, uint32_t key) {
  // The fields lie directly behind the header. field_count is used as it stands, so it must have
  // been checked against the header's size, as LoadFromFile() does.
  const auto* const fields = reinterpret_cast<const Field*>(&header + 1);
  const auto* const end = fields + header.field_count;
  const auto* const field =
      std::find_if(fields, end, [&](const Field& each) { return each.key == key; });
  return field == end ? nullptr : field;
}

}  // namespace

UserModule::UserModule(KernelState* kernel_state) : XModule(kernel_state, ModuleType::kUser) {}

UserModule::~UserModule() { GuestMemory()->FreeKernelMemory(guest_header_); }

// The file must exist before the loader is asked, so a wrong path gives X_STATUS_NO_SUCH_FILE even
// if there is no loader.
X_STATUS UserModule::LoadFromFile(std::string_view path) {
  const KernelServices& services = OwnerKernelState()->services();
  const std::shared_ptr<filesystem::Entry> entry =
      services.file_system ? services.file_system->ResolvePath(path) : nullptr;
  if (!entry) return X_STATUS_NO_SUCH_FILE;
  if (!services.image_loader) return X_STATUS_NOT_IMPLEMENTED;
  const X_STATUS status = services.image_loader(path, &loaded_image_);
  if (XFailed(status)) return status;
  SetImage(loaded_image_.get());

  SetPath(path);
  file_path_ = entry->absolute_path();

  // Guests read the header too, for as long as the module is loaded.
  const std::span<const uint8_t> header = loaded_image_->header();
  if (!header.empty()) {
    // The size is tested first, so the subtraction cannot go below zero. Dividing the room that is
    // left, and not multiplying the count, keeps a huge count from overflowing: were a Field 8
    // bytes, 100 bytes would admit 12.
    const auto* const start = reinterpret_cast<const Header*>(header.data());
    if (header.size() < sizeof(Header) ||
        start->field_count > (header.size() - sizeof(Header)) / sizeof(Field)) {
      return X_STATUS_INVALID_IMAGE_FORMAT;
    }
    guest_header_ = GuestMemory()->AllocKernelMemory(static_cast<uint32_t>(header.size()));
    if (!guest_header_) return X_STATUS_NO_MEMORY;
    std::memcpy(GuestMemory()->TranslateVirtual(guest_header_), header.data(), header.size());
  }
  // Reads the guest's copy, so it must come after the copying. A missing field reads as zero and
  // gives 0x100000; a request for 0x800000 is cut to 0x400000.
  const uint32_t stack_size = LookupGuestHeaderField(kDefaultStackSize);
  stack_size_ = std::min(stack_size ? stack_size : kUsualStackSize, kLargestStackSize);
  return X_STATUS_SUCCESS;
}

uint32_t UserModule::ReadTitleId() const {
  const auto* information = FindHeaderField<ExecutionInformation>(kExecutionInformation);
  return information ? information->title_id.value() : 0;
}

// The pointer leads into the image's header, so it is good only as long as the image is.
X_STATUS UserModule::LookupHeaderField(uint32_t key, const void** out_data) const {
  *out_data = nullptr;
  const std::span<const uint8_t> header = image() ? image()->header() : std::span<const uint8_t>();
  if (header.size() < sizeof(Header)) return X_STATUS_NOT_FOUND;
  const Field* field = FindField(*reinterpret_cast<const Header*>(header.data()), key);
  if (!field) return X_STATUS_NOT_FOUND;
  // Such a field carries its data in place of an offset, so the result points at the value itself.
  if (field->is_itself()) {
    *out_data = &field->value;
    return X_STATUS_SUCCESS;
  }
  // The value is an offset from the header's start; one equal to the header's size is already
  // outside.
  if (field->value >= header.size()) return X_STATUS_INVALID_IMAGE_FORMAT;
  *out_data = header.data() + field->value;
  return X_STATUS_SUCCESS;
}

X_STATUS UserModule::LookupGuestHeaderField(uint32_t key, uint32_t* out_value) const {
  *out_value = 0;
  if (!guest_header_) return X_STATUS_NOT_FOUND;
  return LookupGuestHeaderFieldIn(*GuestMemory(), GuestMemory()->TranslateVirtual(guest_header_),
                                  key, out_value);
}

// Zero stands both for a missing field and for one whose value is zero. Callers that must tell
// them apart need the status of the other overload.
uint32_t UserModule::LookupGuestHeaderField(uint32_t key) const {
  uint32_t value;
  LookupGuestHeaderField(key, &value);
  return value;
}

// The header must lie in guest memory, since the results are guest addresses made from host
// pointers. For a header at 0x30001000, an offset of 0x200 gives 0x30001200.
X_STATUS UserModule::LookupGuestHeaderFieldIn(const memory::Memory& memory, const void* header,
                                              uint32_t key, uint32_t* out_value) {
  *out_value = 0;
  const Field* field = FindField(*static_cast<const Header*>(header), key);
  if (!field) return X_STATUS_NOT_FOUND;
  // The lowest byte of the key tells whether the guest wants the value or its place.
  if (!field->is_itself()) {
    *out_value = memory.GuestAddressOf(header) + field->value;
  } else if (field->key & 0xFF) {
    *out_value = memory.GuestAddressOf(&field->value);
  } else {
    *out_value = field->value;
  }
  return X_STATUS_SUCCESS;
}

uint32_t UserModule::GetProcAddressByOrdinal(uint16_t ordinal, uint32_t) {
  return image() ? image()->FindExport(ordinal) : 0;
}

uint32_t UserModule::GetProcAddressByName(std::string_view name, uint32_t) {
  return image() ? image()->FindExport(name) : 0;
}

X_STATUS UserModule::FindSection(std::string_view name, uint32_t* out_address, uint32_t* out_size) {
  return image() && image()->FindResource(name, out_address, out_size) ? X_STATUS_SUCCESS
                                                                       : X_STATUS_NOT_FOUND;
}

object_ref<UserModule> UserModule::Restore(KernelState* kernel_state, stream::ByteStream* stream,
                                           std::string_view path) {
  auto module = MakeObject<UserModule>(kernel_state);
  // A restored module has its saved handles, and not the one that it was made with.
  module->RemoveFromTable();
  if (!module->RestoreCommonState(stream) || XFailed(module->LoadFromFile(path))) {
    // Also takes away the handles that RestoreCommonState() may have brought back, so none is left
    // for a module that failed to load.
    module->RemoveAllHandles();
    return nullptr;
  }
  kernel_state->AddUserModule(module);
  return module;
}

}  // namespace zub::system
