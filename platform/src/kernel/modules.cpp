/*
 * Finds modules and their functions, first among those built into the program and then among the
 * host's shared libraries. BuiltInModule objects link themselves into a list, and a built-in
 * module's handle is simply its address. Each call that takes a handle can therefore tell the two
 * kinds apart by searching the list, and passes the rest to dlsym or dlclose.
 */
#include "platform/modules.h"

#include <dlfcn.h>
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

#include "file.h"
#include "platform/error.h"
#include "platform/names.h"

namespace platform {
namespace {

// Filled by static objects alone, before the program's first call.
constinit const BuiltInModule* first_built_in = nullptr;

// An ordinal travels as a small number in place of the pointer, so such a name must not be read as
// a string. Null counts as one too.
bool IsOrdinal(LPCSTR name) { return reinterpret_cast<uintptr_t>(name) <= UINT16_MAX; }

}  // namespace

BuiltInModule::BuiltInModule(const char* name, std::span<const ModuleFunction> functions)
    : name_(name), functions_(functions), next_(first_built_in) {
  // The list keeps this address, so the object has to stay where it is.
  first_built_in = this;
}

FARPROC BuiltInModule::Find(const char* function) const {
  const auto found = std::ranges::find_if(functions_, [&](const ModuleFunction& each) {
    // Ordinal 0 marks a function without one and is never matched.
    return IsOrdinal(function) ? each.ordinal && MAKEINTRESOURCEA(each.ordinal) == function
                               : !std::strcmp(each.name, function);
  });
  return found == functions_.end() ? nullptr : found->address;
}

const BuiltInModule* FindBuiltIn(HMODULE module) {
  // Compares addresses without reading through `module`, so a dlopen handle can be passed. Null
  // finds nothing.
  const BuiltInModule* built_in = first_built_in;
  while (built_in && built_in != module) built_in = built_in->next_;
  return built_in;
}

}  // namespace platform

using namespace platform;

HMODULE LoadLibraryW(LPCWSTR name) {
  const std::string host_name = HostName(name);
  std::string plain = host_name;
  // The ending is dropped only for the built-in names: "Foo.DLL" matches "foo", while dlopen gets
  // the full name.
  if (plain.size() > 4 && !strcasecmp(plain.c_str() + plain.size() - 4, ".dll")) {
    plain.resize(plain.size() - 4);
  }
  for (const BuiltInModule* built_in = first_built_in; built_in; built_in = built_in->next_) {
    if (!strcasecmp(built_in->name_, plain.c_str())) return const_cast<BuiltInModule*>(built_in);
  }
  // A name without a folder is looked for where the host keeps its libraries.
  const bool is_path = host_name.find('/') != std::string::npos;
  void* library = dlopen((is_path ? FindHostPath(host_name) : host_name).c_str(), RTLD_NOW);
  if (!library) SetLastError(ERROR_MOD_NOT_FOUND);
  return library;
}

FARPROC GetProcAddress(HMODULE module, LPCSTR name) {
  const BuiltInModule* built_in = FindBuiltIn(module);
  const FARPROC address = built_in          ? built_in->Find(name)
                          : IsOrdinal(name) ? nullptr
                                            : reinterpret_cast<FARPROC>(dlsym(module, name));
  if (!address) SetLastError(ERROR_PROC_NOT_FOUND);
  return address;
}

BOOL FreeLibrary(HMODULE module) {
  // Built-in modules are not counted, so freeing one just succeeds.
  if (FindBuiltIn(module) || (module && dlclose(module) == 0)) return TRUE;
  SetLastError(ERROR_INVALID_HANDLE);
  return FALSE;
}

DWORD GetModuleFileNameW(HMODULE module, LPWSTR path, DWORD size) {
  std::error_code error;
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", error);
  if (module || error || !size) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return 0;
  }
  const std::u16string wide = WideName(program.native());
  // Leaves room for the final zero. A path of 20 units with size 10 is cut to 9, and the answer is
  // 10, which tells the caller that it was cut.
  const size_t length = std::min<size_t>(wide.size(), size - 1);
  std::copy_n(wide.begin(), length, path);
  path[length] = 0;
  return static_cast<DWORD>(length < wide.size() ? size : length);
}
