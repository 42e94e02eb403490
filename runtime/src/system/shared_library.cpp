/*
 * Holds at most one host library: Load closes the earlier one first, even if the new one then
 * fails, so symbols looked up before must not be used after it.
 */
#include "zub/system/shared_library.h"

#include "platform/error.h"
#include "platform/modules.h"
#include "platform/names.h"
#include "zub/core/log.h"

namespace zub::system {

bool SharedLibrary::Load(const std::string& path) {
  Close();
  handle_ = LoadLibraryW(platform::WideName(path).c_str());
  if (!handle_) ZUB_ERROR(Sys, "Failed to load shared library '{}': {}", path, GetLastError());
  return handle_ != nullptr;
}

void* SharedLibrary::LookupSymbol(const char* name) const {
  return handle_ ? reinterpret_cast<void*>(GetProcAddress(handle_, name)) : nullptr;
}

void SharedLibrary::Close() {
  // The handle is cleared before the library is freed, so closing twice is harmless.
  if (handle_) FreeLibrary(std::exchange(handle_, nullptr));
}

}  // namespace zub::system
