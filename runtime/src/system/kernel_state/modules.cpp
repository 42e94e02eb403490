// The title's executable and the guest libraries that it loads.

#include <algorithm>
#include <cstring>

#include "zub/core/bits.h"
#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/image/export_tables.h"
#include "zub/system/kernel_state.h"
#include "zub/system/title_variables.h"

// Loads a title's guest modules, ties them to recompiled host code and starts the title.
// RegisterRecompiledModule fills a table keyed by normalized guest path. LoadUserModule reads a
// library, and if that table names a host library for it, loads this and registers its functions
// with the dispatcher before the guest entry point runs. UnloadUserModule undoes these steps.
// SetExecutableModule fills the guest process record and kernel variables from the image, which
// must happen before the main thread is made. The module lists and library tables are guarded by
// the global mutex, which is taken again while held and so must be re-entrant.
ZUB_FLAG_STRING(cl, "", "Kernel", "Specify additional command-line provided to guest")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::system {
namespace {

constexpr uint32_t kPageSize = 0x1000;

enum EntryPointReason : uint32_t { kProcessDetach = 0, kProcessAttach = 1 };

// Both the registered guest paths and the paths looked up pass through here, so that they compare
// equal by plain string comparison. Text that is not valid UTF-8 is kept byte for byte and then
// matches only itself.
std::string NormalizedPath(std::string_view path) {
  return ::utf8::is_valid(path.begin(), path.end()) ? utf8::NormalizePathForLookup(path)
                                                    : std::string(path);
}

// Calls a library's entry point. False when it answered with a failure.
bool CallEntryPoint(UserModule& module, EntryPointReason reason) {
  // A module without an entry point has nothing that could fail, so it counts as success and the
  // load goes on.
  if (!module.is_library() || !module.entry_point()) return true;
  const XThread* const thread = XThread::Current();
  if (!thread) {
    ZUB_WARN(Sys, "DllMain({}) skipped for '{}': not on a guest thread",
             reason == kProcessAttach ? "DLL_PROCESS_ATTACH" : "DLL_PROCESS_DETACH",
             module.ModuleName());
    // Guest code needs a guest thread's state to run on. Without one the call is left out and
    // reported as success, so a load from a host thread is not rolled back.
    return true;
  }
  // The three arguments of DllMain: the module's handle, the reason, and a reserved value of zero.
  const uint64_t arguments[] = {module.record_address(), reason, 0};
  // The result is cut to 32 bits before it becomes a bool, so bits in the upper half of the guest
  // register do not count as success.
  return static_cast<uint32_t>(module.OwnerKernelState()->function_dispatcher()->ExecuteWithArgs(
      thread->thread_state(), module.entry_point(), arguments, std::size(arguments)));
}

// Loads the host library and enters its functions where the module's code lies.
bool LoadFunctions(const UserModule& module, const RecompiledModuleRecord& record,
                   SharedLibrary* library) {
  if (!library->Load(record.library_path)) {
    ZUB_ERROR(Sys, "Failed to load shared library for module '{}'", record.image_path);
    return false;
  }
  // The host library exports this one function by name. It is handed to the dispatcher below,
  // together with the place of the guest code.
  const auto function = reinterpret_cast<runtime::FunctionDispatcher::RegistrationFunction>(
      library->LookupSymbol("ZubModule_Register"));
  if (!function) {
    ZUB_ERROR(Sys, "ZubModule_Register not found in '{}'", record.library_path);
    return false;
  }
  const runtime::PeSection* text = module.image()->FindPeSection(".text");
  if (!text) {
    ZUB_ERROR(Sys, "Module '{}' has no .text section", record.image_path);
    return false;
  }
  runtime::FunctionDispatcher& dispatcher = *module.OwnerKernelState()->function_dispatcher();
  // The table for the module's address range has to exist before RegisterModule is called. The
  // functions are looked up by guest address, and only the .text section holds code.
  if (!dispatcher.InitializeFunctionTable(text->address, text->size, module.image()->base_address(),
                                          module.image()->image_size(), false)) {
    ZUB_ERROR(Sys, "InitializeFunctionTable failed for module '{}'", record.image_path);
    return false;
  }
  dispatcher.RegisterModule(record.guest_path, text->address, function);
  return true;
}

}  // namespace

// The executable's name only chooses between two fixed, quoted names and does not itself appear in
// the line. Directories do not count, and neither does case: "game:\Default_MP.xex" gives
// "default_mp.xex" in quotes. With the flag set to "-a", that is followed by a space and -a.
std::string TitleCommandLine(std::string_view executable_path) {
  std::string file_name(FileNameOf(executable_path));
  std::ranges::transform(file_name, file_name.begin(), LowerAscii);
  const bool is_multiplayer = file_name.find("mp") != std::string::npos;
  std::string line = is_multiplayer ? "\"default_mp.xex\"" : "\"default.xex\"";
  const std::string arguments = cvar::GetFlagString("cl");
  if (!arguments.empty()) line += ' ' + arguments;
  return line;
}

uint32_t KernelState::GetTitleId() {
  const object_ref<UserModule> module = ExecutableModule();
  return module ? module->ReadTitleId() : 0;
}

XdbfReader KernelState::OpenTitleXdbf() { return OpenModuleXdbf(ExecutableModule()); }

// It is the resource that is named after the title's id.
XdbfReader KernelState::OpenModuleXdbf(object_ref<UserModule> module) {
  // Both are set by FindSection and are read only when it succeeds. The section name is the id as
  // eight upper-case hex digits with leading zeros, so an id of 0x1A2B looks for "00001A2B".
  // Without a module or such a section the reader is empty.
  uint32_t address;
  uint32_t size;
  if (!module ||
      XFailed(module->FindSection(fmt::format("{:08X}", module->ReadTitleId()), &address, &size))) {
    return {};
  }
  return {memory()->HostAddressOf(address), size};
}

// The reference is copied under the lock, so the caller's module stays alive even if another
// thread replaces the executable meanwhile.
object_ref<UserModule> KernelState::ExecutableModule() {
  const GlobalLock lock = AcquireGlobalMutex();
  return executable_module_;
}

void KernelState::SetExecutableModule(object_ref<UserModule> module) {
  object_ref<UserModule> previous = module;  // let go after the lock
  {
    const GlobalLock lock = AcquireGlobalMutex();
    std::swap(previous, executable_module_);
  }
  // After the swap, `previous` holds the former executable. A null module only clears the field,
  // and setting the same module again leaves the process record as it is.
  if (!module || module == previous) return;

  KPROCESS& process = kernel_block()->title_process;
  // The record is written through a host pointer here, but SetupProcessTlsSlots takes a guest
  // address, so the same place is also worked out as an offset from the block's guest base.
  const uint32_t process_address =
      kernel_block_address_ + offsetof(GuestKernelBlock, title_process);
  std::memcpy(process.bytes_18, "\x0A\x0D\x11", 3);
  // A size of zero or a missing header field keeps the default already in the record. Otherwise
  // the size goes up to whole pages, 0x12345 becoming 0x13000, and then to the minimum if it is
  // still below that.
  if (const uint32_t stack_size =
          module->LookupGuestHeaderField(runtime::executable::kDefaultStackSize)) {
    process.default_stack_size =
        std::max(static_cast<uint32_t>(RoundUp(stack_size, kPageSize)), XThread::kMinimumStackSize);
  }
  const auto* tls =
      module->FindHeaderField<runtime::executable::TlsDescription>(runtime::executable::kTls);
  if (tls) {
    process.tls_data_size = tls->data_size;
    process.tls_raw_data_size = tls->raw_data_size;
  }
  // Threads have all slots when the image asks for none.
  SetupProcessTlsSlots(process_address,
                       tls && tls->slot_count ? tls->slot_count.value() : KPROCESS::kTlsSlots,
                       tls ? tls->raw_data_address.value() : 0);
  // Must follow the swap of the executable and come before the main thread exists, since guest
  // code may read these variables from its first instruction on.
  SetKernelVariables(*module);
  // Starts the worker for deferred completions. Later calls for another executable find it running
  // and return at once.
  StartDispatchThread();
}

void KernelState::SetKernelVariables(UserModule& module) {
  // Finds the guest memory behind an exported kernel variable. Null when there are no export
  // tables, the ordinal is unknown or the export has no mapped address; each variable is then
  // skipped on its own.
  const auto place_of = [&](const TitleVariable& variable) -> char* {
    const runtime::ExportRecord* record =
        services_.export_tables
            ? services_.export_tables->FindByOrdinal("xboxkrnl.exe", variable.ordinal)
            : nullptr;
    return record && record->is_mapped()
               ? memory()->TranslateVirtual<char>(static_cast<uint32_t>(record->value))
               : nullptr;
  };
  // Guest memory is big-endian, so the address is stored with StoreBig and not by plain
  // assignment.
  if (char* const handle = place_of(kExecutableModuleHandle)) {
    StoreBig<uint32_t>(handle, module.record_address());
  }
  if (char* const name = place_of(kLoadedImageName)) {
    CopyStringBounded(name, kLoadedImageName.size, module.ModulePath().c_str(), 0);
  }
  if (char* const command_line = place_of(kLoadedCommandLine)) {
    const std::string line = TitleCommandLine(module.ModulePath());
    // The whole buffer is cleared first, so that nothing of a longer earlier line stays behind the
    // new one.
    std::memset(command_line, 0, kLoadedCommandLine.size);
    CopyStringBounded(command_line, kLoadedCommandLine.size, line.c_str(), 0);
    ZUB_INFO(Sys, "ExLoadedCommandLine: {}", line);
  }
}

// Makes the main thread but does not let it run. The caller gets it suspended and can finish its
// own setup before calling Resume, as StartModule does at once. Null when the image is missing or
// not an executable, or when the thread cannot be created.
object_ref<XThread> KernelState::PrepareModuleLaunch(object_ref<UserModule> module) {
  if (!module->image() || !module->image()->IsExecutable()) return nullptr;
  SetExecutableModule(module);
  ZUB_INFO(Sys, "KernelState: Preparing module launch...");
  auto thread =
      NewObject<XThread>(this, XThread::StartOptions{.stack_size = module->stack_size(),
                                                     .start_address = module->entry_point(),
                                                     .creation_flags = kCreateSuspended,
                                                     .is_main_thread = true});
  thread->AssignName("Main XThread");
  const X_STATUS status = thread->Create();
  if (XSucceeded(status)) return thread;
  ZUB_ERROR(Sys, "Could not create launch thread: {:08X}", status);
  return nullptr;
}

object_ref<XThread> KernelState::StartModule(object_ref<UserModule> module) {
  object_ref<XThread> thread = PrepareModuleLaunch(std::move(module));
  if (thread) thread->Resume();
  return thread;
}

void KernelState::AddKernelModule(object_ref<KernelModule> module) {
  const GlobalLock lock = AcquireGlobalMutex();
  kernel_modules_.push_back(std::move(module));
}

object_ref<KernelModule> KernelState::FindKernelModule(std::string_view name) {
  const GlobalLock lock = AcquireGlobalMutex();
  for (const object_ref<KernelModule>& module : kernel_modules_) {
    if (module->MatchesPath(name)) return module;
  }
  return nullptr;
}

bool KernelState::IsKernelModuleLoaded(std::string_view name) {
  // The empty name is ruled out first, because FindModule gives it a meaning of its own, the
  // executable.
  return !name.empty() && FindKernelModule(name);
}

// The order of the checks decides: an empty name means the executable, kernel32.dll is never
// found, kernel modules come before user modules, and `user_only` skips the kernel modules.
object_ref<XModule> KernelState::FindModule(std::string_view name, bool user_only) {
  if (name.empty()) return ExecutableModule();
  if (EqualsIgnoringCase(name, "kernel32.dll")) return nullptr;
  if (!user_only) {
    if (object_ref<KernelModule> module = FindKernelModule(name)) return module;
  }
  // Resolving the name lets a module be found under another spelling of its path. It is done
  // before the lock is taken, and when nothing is found only MatchesPath decides.
  const std::shared_ptr<filesystem::Entry> file =
      file_system() ? file_system()->ResolvePath(name) : nullptr;
  const GlobalLock lock = AcquireGlobalMutex();
  for (const object_ref<UserModule>& module : user_modules_) {
    if (module->MatchesPath(name) ||
        (file && EqualsIgnoringCase(file->absolute_path(), module->file_path()))) {
      return module;
    }
  }
  return nullptr;
}

// Returns the module already loaded from the same path, without calling its entry point again, or
// loads it. Null when loading fails, when the entry point refuses, or while another load of this
// path is under way.
object_ref<UserModule> KernelState::LoadUserModule(std::string_view path, bool invoke_entry) {
  std::string full_path(path);
  // A bare name is looked for beside the executable: with "game:\bin\default.xex" loaded, "a.dll"
  // becomes "game:\bin\a.dll". If the executable's path has no backslash, rfind gives npos, npos +
  // 1 wraps to 0, and nothing is put in front.
  if (const object_ref<UserModule> executable = ExecutableModule();
      executable && path.find('\\') == std::string_view::npos) {
    const std::string& executable_path = executable->ModulePath();
    full_path.insert(0, executable_path, 0, executable_path.rfind('\\') + 1);
  }
  {
    // Both checks are made under one lock, so no other thread can start or finish loading this
    // path between them. The path is then reserved, and the slow loading runs without the lock.
    const GlobalLock lock = AcquireGlobalMutex();
    for (const object_ref<UserModule>& module : user_modules_) {
      if (module->ModulePath() == full_path) return module;
    }
    if (!loading_paths_.insert(full_path).second) {
      ZUB_WARN(Sys, "LoadUserModule: '{}' already being loaded by another thread", full_path);
      return nullptr;
    }
  }

  auto module = MakeObject<UserModule>(this);
  if (XFailed(module->LoadFromFile(full_path)) || !LoadRecompiledLibrary(*module, full_path)) {
    module->DropHandleReference();
    module.reset();
  } else {
    {
      const GlobalLock lock = AcquireGlobalMutex();
      // Listed before the entry point runs, so that guest code called from there already finds its
      // own module.
      user_modules_.push_back(module);
    }
    if (invoke_entry && !CallEntryPoint(*module, kProcessAttach)) {
      ZUB_ERROR(Sys, "DllMain(DLL_PROCESS_ATTACH) returned FALSE for '{}'; rolling back load",
                module->ModuleName());
      // The module is fully registered at this point, so it takes the whole unload to undo it. The
      // detach call is left out because attaching did not succeed.
      UnloadUserModule(module, false);
      module.reset();
    }
  }
  // The reservation ends on success and failure alike. By now a loaded module is in the list, so
  // another thread finds either the module or the reservation, and after a failure it may try
  // again.
  const GlobalLock lock = AcquireGlobalMutex();
  loading_paths_.erase(full_path);
  return module;
}

// The host functions of a recompiled guest library. True when the module has none.
bool KernelState::LoadRecompiledLibrary(UserModule& module, std::string_view path) {
  const std::optional<RecompiledModuleRecord> record = FindRecompiledModule(path);
  if (!record || record->library_path.empty()) return true;
  {
    const GlobalLock lock = AcquireGlobalMutex();
    // An empty library is entered as a placeholder, so that a second load with the same guest path
    // is refused while the first works without the lock.
    if (!loaded_libraries_.try_emplace(record->guest_path).second) {
      ZUB_ERROR(Sys, "Recompiled module '{}' already loaded; refusing duplicate load",
                record->guest_path);
      return false;
    }
  }

  SharedLibrary library;
  const bool registered = LoadFunctions(module, *record, &library);
  // The placeholder is replaced by the loaded library, or removed so that a later attempt is not
  // taken for a duplicate.
  const GlobalLock lock = AcquireGlobalMutex();
  if (registered) {
    loaded_libraries_[record->guest_path] = std::move(library);
  } else {
    loaded_libraries_.erase(record->guest_path);
  }
  return registered;
}

// The detach call comes first, while the module's functions are still registered and before the
// lock is taken, as guest code runs for an unknown time. Its answer is ignored, since unloading
// cannot be refused.
void KernelState::UnloadUserModule(object_ref<UserModule> module, bool invoke_entry) {
  if (invoke_entry) CallEntryPoint(*module, kProcessDetach);
  const GlobalLock lock = AcquireGlobalMutex();
  if (const auto record = FindRecompiledModule(module->ModulePath())) {
    if (const auto range = function_dispatcher()->UnregisterModule(record->guest_path)) {
      // Kernel modules may keep thunks that point into the range just unregistered. They must
      // forget them before other code can take those addresses.
      for (const object_ref<KernelModule>& kernel_module : kernel_modules_) {
        kernel_module->ForgetThunksInRange(range->first, range->second);
      }
    }
    // Its code may still be on some thread's stack.
    if (auto library = loaded_libraries_.extract(record->guest_path)) {
      retired_libraries_.push_back(std::move(library.mapped()));
    }
  }
  if (RemoveUserModule(module.get())) {
    module->DropHandleReference();
  } else {
    ZUB_ERROR(Sys, "UnloadUserModule: module '{}' not found in user_modules_",
              module->ModulePath());
  }
}

// Paths are compared exactly, including case. False leaves the list unchanged.
bool KernelState::AddUserModule(object_ref<UserModule> module) {
  const GlobalLock lock = AcquireGlobalMutex();
  for (const object_ref<UserModule>& other : user_modules_) {
    if (other->ModulePath() == module->ModulePath()) return false;
  }
  user_modules_.push_back(std::move(module));
  return true;
}

bool KernelState::RemoveUserModule(UserModule* module) {
  object_ref<UserModule> removed;  // let go after the lock
  const GlobalLock lock = AcquireGlobalMutex();
  // The entry is found by its path and not by the object's address.
  const auto entry =
      std::ranges::find(user_modules_, module->ModulePath(), &UserModule::ModulePath);
  if (entry == user_modules_.end()) return false;
  removed = std::move(*entry);
  user_modules_.erase(entry);
  return true;
}

void KernelState::RegisterRecompiledModule(const char* image_path, const char* guest_path,
                                           const char* library_path) {
  // Null strings become empty ones. An empty library path marks a module without host functions,
  // for which LoadRecompiledLibrary succeeds without doing anything.
  RecompiledModuleRecord record = {image_path ? image_path : "",
                                   guest_path ? NormalizedPath(guest_path) : "",
                                   library_path ? library_path : ""};
  const GlobalLock lock = AcquireGlobalMutex();
  for (const RecompiledModuleRecord& other : recompiled_modules_) {
    // The guest path is the key of the table. The first registration stays and a later one with
    // the same key is dropped.
    if (other.guest_path != record.guest_path) continue;
    ZUB_ERROR(Sys,
              "RegisterRecompiledModule: duplicate guest_path '{}' (existing pe='{}', new pe='{}')",
              record.guest_path, other.image_path, record.image_path);
    return;
  }
  ZUB_INFO(Sys, "Registered recompiled module: pe='{}' guest='{}' lib='{}'", record.image_path,
           record.guest_path, record.library_path);
  recompiled_modules_.push_back(std::move(record));
}

// Returns a copy, so the caller can go on using the record after the lock is released, even if the
// table grows.
std::optional<RecompiledModuleRecord> KernelState::FindRecompiledModule(std::string_view path) {
  const GlobalLock lock = AcquireGlobalMutex();
  const std::string guest_path = NormalizedPath(path);
  for (const RecompiledModuleRecord& record : recompiled_modules_) {
    if (record.guest_path == guest_path) return record;
  }
  return std::nullopt;
}

void KernelState::NoteModuleLoaded(XModule*) {}
void KernelState::NoteModuleUnloaded(XModule*) {}

}  // namespace zub::system
