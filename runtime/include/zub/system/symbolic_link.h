// A symbolic link that the guest has opened. It cannot be waited on.
#pragma once

#include <string>
#include <string_view>

#include "zub/system/object.h"

namespace zub::system {

class XSymbolicLink : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kSymbolicLink;

  explicit XSymbolicLink(KernelState* kernel_state);

  void SetupNew(std::string_view path, std::string_view target);
  const std::string& path() const { return path_; }
  const std::string& target() const { return target_; }

  bool Save(stream::ByteStream* stream) override;

 private:
  friend class XObject;  // restores it
  XSymbolicLink();
  bool Restore(stream::ByteStream* stream);

  std::string path_;
  std::string target_;
};

}  // namespace zub::system
