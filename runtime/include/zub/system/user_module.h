// A guest executable or library, loaded from the virtual file system.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "zub/image/executable_format.h"
#include "zub/image/guest_image.h"
#include "zub/system/module.h"

namespace zub::system {

class UserModule : public XModule {
 public:
  explicit UserModule(KernelState* kernel_state);

  X_STATUS LoadFromFile(std::string_view path);

  // The file's own path, whatever links the module's path goes through.
  const std::string& file_path() const { return file_path_; }

  bool is_library() const { return image() && image()->IsLibrary(); }
  uint32_t entry_point() const { return image() ? image()->entry_point() : 0; }
  uint32_t stack_size() const { return stack_size_; }
  uint32_t ReadTitleId() const;  // 0 when the image has none

  // In the host's copy of the header: the field's data, big-endian. NOT_FOUND when absent. Keys are
  // those of runtime::executable.
  X_STATUS LookupHeaderField(uint32_t key, const void** out_data) const;
  // Null also when the header ends within the record.
  template <class T>
  const T* FindHeaderField(uint32_t key) const {
    const void* data = nullptr;
    if (XFailed(LookupHeaderField(key, &data))) return nullptr;
    const std::span<const uint8_t> header = image()->header();
    const size_t offset = static_cast<const uint8_t*>(data) - header.data();
    return sizeof(T) <= header.size() - offset ? static_cast<const T*>(data) : nullptr;
  }

  // In the guest's copy: the value, or the guest address of the data.
  X_STATUS LookupGuestHeaderField(uint32_t key, uint32_t* out_value) const;
  uint32_t LookupGuestHeaderField(uint32_t key) const;  // 0 when absent
  static X_STATUS LookupGuestHeaderFieldIn(const memory::Memory& memory, const void* header,
                                           uint32_t key, uint32_t* out_value);

  uint32_t GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) override;
  uint32_t GetProcAddressByName(std::string_view name, uint32_t caller_address) override;
  X_STATUS FindSection(std::string_view name, uint32_t* out_address, uint32_t* out_size) override;

  static object_ref<UserModule> Restore(KernelState* kernel_state, stream::ByteStream* stream,
                                        std::string_view path);

  // How often the guest has loaded the module and not unloaded it.
  std::atomic<uint32_t> load_count{0};

 protected:
  ~UserModule() override;

 private:
  std::string file_path_;
  std::unique_ptr<runtime::GuestImage> loaded_image_;
  uint32_t guest_header_ = 0;
  uint32_t stack_size_ = 0;
};

}  // namespace zub::system
