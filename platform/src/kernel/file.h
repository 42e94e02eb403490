// An open host file.
#pragma once

#include <string>
#include <string_view>

#include "object.h"

namespace platform {

class FileObject : public KernelObject {
 public:
  explicit FileObject(int descriptor) : descriptor_(descriptor) {}
  ~FileObject() override;

  int descriptor() const { return descriptor_; }

 private:
  const int descriptor_;
};

// The path under which the host knows a file, whatever the case of the letters asked for.
// Components that do not exist stay as they are.
std::string FindHostPath(std::string_view path);
std::string FindHostPath(std::u16string_view path);

}  // namespace platform
