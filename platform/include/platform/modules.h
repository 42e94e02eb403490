// Libraries that are loaded by name.
//
// Most of those that callers ask for are part of the program: they register themselves under their
// names. Everything else is a shared library of the host's.
#pragma once

#include <cstdint>
#include <span>

#include "platform/types.h"

using FARPROC = void (*)();

// The name without its ".dll", in any ASCII case, or the path of a host library.
HMODULE LoadLibraryW(LPCWSTR name);
FARPROC GetProcAddress(HMODULE module, LPCSTR name);
// An ordinal in place of a function's name.
inline LPCSTR MAKEINTRESOURCEA(uint16_t ordinal) {
  return reinterpret_cast<LPCSTR>(uintptr_t{ordinal});
}
BOOL FreeLibrary(HMODULE module);

// Null stands for the program. Answers the length, or `size` when the path was cut.
DWORD GetModuleFileNameW(HMODULE module, LPWSTR path, DWORD size);

namespace platform {

// The graphics debugger's library, under its name on this host.
inline constexpr LPCWSTR kRenderDocLibrary = u"librenderdoc.so";

struct ModuleFunction {
  const char* name;
  FARPROC address;
  uint16_t ordinal = 0;
};

// A library that is part of the program. Define it once, as a static object.
class BuiltInModule {
 public:
  BuiltInModule(const char* name, std::span<const ModuleFunction> functions);
  BuiltInModule(const BuiltInModule&) = delete;
  BuiltInModule& operator=(const BuiltInModule&) = delete;

  FARPROC Find(const char* function) const;

 private:
  friend HMODULE(::LoadLibraryW)(LPCWSTR);
  friend const BuiltInModule* FindBuiltIn(HMODULE module);

  const char* const name_;
  const std::span<const ModuleFunction> functions_;
  const BuiltInModule* const next_;
};

}  // namespace platform
