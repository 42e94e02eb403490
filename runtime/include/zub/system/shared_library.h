// A library of host code, open for as long as the object lives.
#pragma once

#include <string>
#include <utility>

namespace zub::system {

class SharedLibrary {
 public:
  SharedLibrary() = default;
  SharedLibrary(SharedLibrary&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  SharedLibrary& operator=(SharedLibrary&& other) noexcept {
    std::swap(handle_, other.handle_);
    other.Close();
    return *this;
  }
  ~SharedLibrary() { Close(); }

  bool Load(const std::string& path);
  void* LookupSymbol(const char* name) const;  // null when there is none

 private:
  void Close();

  void* handle_ = nullptr;
};

}  // namespace zub::system
