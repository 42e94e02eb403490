/*
 * Loads a guest executable and answers questions about its header, exports and sections.
 * LoadFromFile resolves the path, has the loader service build the image, and copies the image's
 * header into guest memory. From then on header fields can be looked up in two ways: in the host's
 * image, which yields host pointers, or in the guest copy, which yields values and guest
 * addresses. Both ways share the same linear search. Restore repeats the load from a path its
 * caller supplies, and registers the module only when that worked.
 */
#include "zub/system/user_module.h"

#include <algorithm>
#include <cstring>

#include "zub/filesystem/virtual_file_system.h"
#include "zub/system/kernel_state.h"

namespace zub::system {
namespace {

constexpr uint32_t kDefaultStackSize = 0x100000;
// Upper bound for what a header may ask for: a request of 0x800000 is cut to 0x400000.
constexpr uint32_t kLargestStackSize = 0x400000;

struct ImageHeaderField {
  be_u32 key;
  be_u32 value;

  // The lowest byte of the key tells what the value is: itself, or an offset in the header.
  bool is_offset() const { return (key & 0xFF) > 1; }
  // Only guest lookups treat this case apart: they answer with the address of the value field
  // instead of its content.
  bool is_addressed() const { return (key & 0xFF) == 1; }
};

struct ImageHeader {
  uint8_t unused_00[20];
  be_u32 field_count;
  // The fields follow the fixed part directly, eight bytes each, so field i starts at 24 + 8 * i.
  ImageHeaderField fields[];
};
static_assert(offsetof(ImageHeader, fields) == 24);

// Only the first field of a key counts.
const ImageHeaderField* FindField(const ImageHeader& header, uint32_t key) {
  for (uint32_t i = 0; i < header.field_count; ++i) {
    if (header.fields[i].key == key) return &header.fields[i];
  }
  return nullptr;
}

struct ExecutionInformation {
  uint8_t unused_00[12];
  be_u32 title_id;
};

}  // namespace

UserModule::UserModule(KernelState* kernel_state) : XModule(kernel_state, ModuleType::kUser) {}

// The guest copy of the header goes with the module, and so do the guest addresses into it that
// lookups have handed out.
UserModule::~UserModule() { GuestMemory()->FreeKernelMemory(guest_header_); }

X_STATUS UserModule::LoadFromFile(std::string_view path) {
  const KernelServices& services = OwnerKernelState()->services();
  const std::shared_ptr<filesystem::Entry> entry =
      services.file_system ? services.file_system->ResolvePath(path) : nullptr;
  if (!entry) return X_STATUS_NO_SUCH_FILE;
  if (!services.image_loader) return X_STATUS_NOT_IMPLEMENTED;
  const X_STATUS status = services.image_loader(path, &loaded_image_);
  if (XFailed(status)) return status;
  // The base class gets a plain pointer, so loaded_image_ has to hold the image for as long as it
  // is set there.
  SetImage(loaded_image_.get());

  path_ = path;
  file_path_ = entry->absolute_path();
  // Without a backslash find_last_of gives npos, and npos + 1 wraps to 0, so the whole path
  // becomes the name.
  name_ = path_.substr(path_.find_last_of('\\') + 1);
  // Only the last extension goes: "main.v2.bin" becomes "main.v2". A dot in first place stays, or
  // ".bin" would leave an empty name.
  if (const size_t dot = name_.rfind('.'); dot != std::string::npos && dot) name_.resize(dot);

  // Guests read the header too, for as long as the module is loaded.
  const std::span<const uint8_t> header = loaded_image_->header();
  if (!header.empty()) {
    guest_header_ = GuestMemory()->AllocKernelMemory(static_cast<uint32_t>(header.size()));
    if (!guest_header_) return X_STATUS_NO_MEMORY;
    std::memcpy(GuestMemory()->TranslateVirtual(guest_header_), header.data(), header.size());
  }
  // This reads the guest copy, so it has to follow the memcpy. A missing field and a stored zero
  // both arrive as 0 and give the default.
  const uint32_t stack_size = LookupGuestHeaderField(kImageDefaultStackSize);
  stack_size_ = std::min(stack_size ? stack_size : kDefaultStackSize, kLargestStackSize);
  return X_STATUS_SUCCESS;
}

// Zero means that the image has no such information.
uint32_t UserModule::ReadTitleId() const {
  const auto* information = FindHeaderField<ExecutionInformation>(kImageExecutionInformation);
  return information ? information->title_id.value() : 0;
}

// The result points into the image's header and is good only while the image lives. A plain value
// is pointed at where it stands, in the header's big-endian order, so it must be read as be_u32.
X_STATUS UserModule::LookupHeaderField(uint32_t key, const void** out_data) const {
  *out_data = nullptr;
  const std::span<const uint8_t> header = image() ? image()->header() : std::span<const uint8_t>();
  // No image gives an empty span, which ends here too.
  if (header.size() < sizeof(ImageHeader)) return X_STATUS_NOT_FOUND;
  const ImageHeaderField* field =
      FindField(*reinterpret_cast<const ImageHeader*>(header.data()), key);
  if (!field) return X_STATUS_NOT_FOUND;
  if (field->is_offset() && field->value >= header.size()) return X_STATUS_INVALID_IMAGE_FORMAT;
  *out_data = field->is_offset() ? static_cast<const void*>(header.data() + field->value)
                                 : static_cast<const void*>(&field->value);
  return X_STATUS_SUCCESS;
}

X_STATUS UserModule::LookupGuestHeaderField(uint32_t key, uint32_t* out_value) const {
  *out_value = 0;
  if (!guest_header_) return X_STATUS_NOT_FOUND;
  return LookupGuestHeaderFieldIn(*GuestMemory(), GuestMemory()->TranslateVirtual(guest_header_),
                                  key, out_value);
}

// The other overload clears its output before it can fail, so value is set on every path. A caller
// cannot tell a missing field from one that holds 0.
uint32_t UserModule::LookupGuestHeaderField(uint32_t key) const {
  uint32_t value;
  LookupGuestHeaderField(key, &value);
  return value;
}

// The header must lie in guest memory, since the answers are computed from its guest address. With
// a header at 0x30000000, an offset of 0x400 gives 0x30000400, and an addressed first field gives
// 0x3000001C: 24 bytes of fixed part plus 4 for the key.
X_STATUS UserModule::LookupGuestHeaderFieldIn(const memory::Memory& memory, const void* header,
                                              uint32_t key, uint32_t* out_value) {
  *out_value = 0;
  const ImageHeaderField* field = FindField(*static_cast<const ImageHeader*>(header), key);
  if (!field) return X_STATUS_NOT_FOUND;
  if (field->is_offset()) {
    *out_value = memory.GuestAddressOf(header) + field->value;
  } else if (field->is_addressed()) {
    *out_value = memory.GuestAddressOf(&field->value);
  } else {
    *out_value = field->value;
  }
  return X_STATUS_SUCCESS;
}

// Both export lookups give 0 while there is no image, and ignore their last argument.
uint32_t UserModule::GetProcAddressByOrdinal(uint16_t ordinal, uint32_t) {
  return image() ? image()->FindExport(ordinal) : 0;
}

uint32_t UserModule::GetProcAddressByName(std::string_view name, uint32_t) {
  return image() ? image()->FindExport(name) : 0;
}

// Without an image the outputs are left untouched.
X_STATUS UserModule::FindSection(std::string_view name, uint32_t* out_address, uint32_t* out_size) {
  return image() && image()->FindResource(name, out_address, out_size) ? X_STATUS_SUCCESS
                                                                       : X_STATUS_NOT_FOUND;
}

object_ref<UserModule> UserModule::Restore(KernelState* kernel_state, stream::ByteStream* stream,
                                           std::string_view path) {
  auto module = MakeObject<UserModule>(kernel_state);
  // The module goes by its saved handles alone.
  module->RemoveFromTable();
  // The common state comes first in the stream; if it cannot be read, the file is not loaded at
  // all.
  if (!module->RestoreCommonState(stream) || XFailed(module->LoadFromFile(path))) return nullptr;
  kernel_state->AddUserModule(module);
  return module;
}

}  // namespace zub::system
