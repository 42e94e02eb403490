// A guest executable or library, loaded from the virtual file system.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "zub/system/guest_image.h"
#include "zub/system/module.h"

namespace zub::system {

// Optional header fields of an image.
enum ImageHeaderKey : uint32_t {
  kImageTlsDescription = 0x00020104,  // TlsDescription
  kImageDefaultStackSize = 0x00020200,
  kImageSystemFlags = 0x00030000,           // one bit for each privilege
  kImageExecutionInformation = 0x00040006,  // the title id is its fourth word
};

struct TlsDescription {
  be_u32 slot_count;
  be_u32 raw_data_address;
  be_u32 data_size;
  be_u32 raw_data_size;
};
static_assert(sizeof(TlsDescription) == 16);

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

  // In the host's copy of the header: the field's data, big-endian. NOT_FOUND when absent.
  X_STATUS LookupHeaderField(uint32_t key, const void** out_data) const;
  template <class T>
  const T* FindHeaderField(uint32_t key) const {
    const void* data = nullptr;
    return XSucceeded(LookupHeaderField(key, &data)) ? static_cast<const T*>(data) : nullptr;
  }

  // In the guest's copy: the value, or the guest address of the data.
  X_STATUS LookupGuestHeaderField(uint32_t key, uint32_t* out_value) const;
  uint32_t LookupGuestHeaderField(uint32_t key) const;  // 0 when absent
  static X_STATUS LookupGuestHeaderFieldIn(const memory::Memory& memory, const void* header,
                                           uint32_t key, uint32_t* out_value);

  const std::string& ModulePath() const override { return path_; }
  const std::string& ModuleName() const override { return name_; }
  uint32_t GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) override;
  uint32_t GetProcAddressByName(std::string_view name, uint32_t caller_address) override;
  X_STATUS FindSection(std::string_view name, uint32_t* out_address, uint32_t* out_size) override;

  static object_ref<UserModule> Restore(KernelState* kernel_state, stream::ByteStream* stream,
                                        std::string_view path);

  // The guest's loads that it has not taken back.
  std::atomic<uint32_t> load_count{0};

 protected:
  ~UserModule() override;

 private:
  std::string path_;
  std::string name_;
  std::string file_path_;
  std::unique_ptr<runtime::GuestImage> loaded_image_;
  uint32_t guest_header_ = 0;
  uint32_t stack_size_ = 0;
};

}  // namespace zub::system
