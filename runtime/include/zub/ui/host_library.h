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

  // False, and null, without a library or when it has no such function.
  template <class Function>
  bool GetProc(const char* name, Function*& function) const {
    function = module_ ? reinterpret_cast<Function*>(GetProcAddress(module_, name)) : nullptr;
    return function != nullptr;
  }

  void Close() {
    if (module_) FreeLibrary(std::exchange(module_, nullptr));
  }

 private:
  HMODULE module_ = nullptr;
};

}  // namespace zub::ui
