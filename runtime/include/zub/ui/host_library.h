// One reference to a library that is loaded by name.
#pragma once

#include <utility>

#include "platform/modules.h"

namespace zub::ui {

class HostLibrary {
 public:
  HostLibrary() = default;
  HostLibrary(HostLibrary&& other) noexcept : module_(std::exchange(other.module_, nullptr)) {}
  ~HostLibrary() { Close(); }

  bool Load(LPCWSTR name) {
    Close();
    module_ = LoadLibraryW(name);
    return module_ != nullptr;
  }

  // Null without a library, or when it has no such function.
  template <class FunctionPointer>
  FunctionPointer GetProc(const char* name) const {
    return module_ ? reinterpret_cast<FunctionPointer>(GetProcAddress(module_, name)) : nullptr;
  }

  void Close() {
    if (module_) FreeLibrary(std::exchange(module_, nullptr));
  }

 private:
  HMODULE module_ = nullptr;
};

}  // namespace zub::ui
