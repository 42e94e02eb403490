// The base of kernel modules and of the guest's own modules.
//
// The guest holds a module by the address of its record in guest memory.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "zub/system/object.h"

namespace zub::runtime {
class GuestImage;
}

namespace zub::system {

enum class ModuleType : uint32_t { kKernel = 0, kUser = 1 };

class XModule : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kModule;

  XModule(KernelState* kernel_state, ModuleType module_type);

  ModuleType module_type() const { return module_type_; }
  // The loaded image of a user module, else null.
  runtime::GuestImage* image() const { return image_; }
  // The ModuleRecord: the handle that the guest sees.
  uint32_t record_address() const { return record_address_; }

  const std::string& ModulePath() const { return path_; }
  // The path's last component without its extension.
  const std::string& ModuleName() const { return name_; }
  // Guest addresses, 0 when there is no such export. `caller_address` lies in the caller's code.
  virtual uint32_t GetProcAddressByOrdinal(uint16_t ordinal, uint32_t caller_address) = 0;
  virtual uint32_t GetProcAddressByName(std::string_view name, uint32_t caller_address) = 0;
  virtual X_STATUS FindSection(std::string_view name, uint32_t* out_address, uint32_t* out_size);

  // Whether the text is the module's file name, its name or its path, in any ASCII case.
  bool MatchesPath(std::string_view path) const;

  static object_ref<XModule> FromGuestModuleHandle(KernelState* kernel_state,
                                                   const ModuleRecord* record);

  void AnnounceLoad();
  void AnnounceUnload();

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XModule> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 protected:
  ~XModule() override;

  void SetPath(std::string_view path);
  void SetImage(runtime::GuestImage* image) { image_ = image; }

 private:
  const ModuleType module_type_;
  std::string path_;
  std::string name_;
  runtime::GuestImage* image_ = nullptr;
  uint32_t record_address_ = 0;
};

}  // namespace zub::system
