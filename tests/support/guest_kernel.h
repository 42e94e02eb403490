// A kernel without a title, for tests and benchmarks. Their bodies run on its guest threads and
// call its exports as guest code does, by name and with guest addresses.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/guest_code.h"
#include "zub/core/clock.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/image/export_tables.h"
#include "zub/kernel/export_registry.h"
#include "zub/kernel/mapped_ptr.h"
#include "zub/kernel/system_modules.h"
#include "zub/memory/memory.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"

namespace zub::test {

// Ends the process unless the condition holds.
inline void Require(bool condition, const char* what) {
  if (condition) return;
  std::fprintf(stderr, "The guest kernel failed: %s\n", what);
  std::abort();
}

// A null pointer among the arguments of a call.
constexpr uint32_t kNull = 0;

class GuestKernel {
 public:
  static constexpr uint32_t kImageBase = 0x82000000;
  static constexpr uint32_t kImageSize = 0x20000;
  static constexpr uint32_t kCodeBase = 0x82010000;
  static constexpr uint32_t kCodeSize = 0x10000;
  // The guest function that runs the body with the number in r3.
  static constexpr uint32_t kRunBody = kCodeBase;

  explicit GuestKernel(system::IRuntime* runtime = nullptr) {
    GuestClock::SetGuestTicksPerSecond(50'000'000);
    GuestClock::SetFileTimeBase(thread::QuerySystemFileTime());
    Require(memory.Initialize(), "memory");
    Require(dispatcher.InitializeFunctionTable(kCodeBase, kCodeSize, kImageBase, kImageSize, true),
            "function table");
    Require(dispatcher.SetFunction(kRunBody, RunBody), "function");
    kernel_state = std::make_unique<system::KernelState>(
        system::KernelServices{.runtime = runtime,
                               .memory = &memory,
                               .function_dispatcher = &dispatcher,
                               .export_tables = &export_tables,
                               .file_system = &file_system,
                               .image_loader = [this](auto path, auto* out_image) {
                                 return load_image(path, out_image);
                               }});
    InstallSystemModules(nullptr, kernel_state.get());
  }
  ~GuestKernel() { kernel_state.reset(); }

  // Shows a new folder of the host as "game:".
  void MountGame(const std::filesystem::path& folder, bool read_only) {
    std::filesystem::create_directory(folder);
    using filesystem::HostPathDevice, filesystem::SavedFolder;
    auto device = read_only
                      ? std::make_unique<HostPathDevice>("\\Device\\Disk", folder)
                      : std::make_unique<HostPathDevice>(
                            "\\Device\\Disk", std::make_shared<SavedFolder>(SavedFolder::Places{
                                                  folder, "saves header", "saves backup"}));
    Require(device->Initialize(), "game folder");
    file_system.AddDevice(std::move(device));
    file_system.RegisterSymbolicLink("game:", "\\Device\\Disk");
  }

  // The context argument of a thread, or of a call, that runs `body` at kRunBody.
  static uint32_t AddBody(std::function<void()> body) {
    const GlobalLock lock = AcquireGlobalMutex();
    bodies_.push_back(std::make_unique<std::function<void()>>(std::move(body)));
    return static_cast<uint32_t>(bodies_.size() - 1);
  }

  system::object_ref<system::XThread> Start(std::function<void()> body) {
    auto thread = system::NewObject<system::XThread>(
        kernel_state.get(),
        system::XThread::StartOptions{.start_address = kRunBody,
                                      .start_context = AddBody(std::move(body))});
    Require(XSucceeded(thread->Create()), "thread");
    return thread;
  }
  static void Join(const system::object_ref<system::XThread>& thread) {
    Require(thread->WaitForSignal(0, 0, false, nullptr) == X_STATUS_SUCCESS, "wait for a thread");
  }
  void Run(std::function<void()> body) { Join(Start(std::move(body))); }

  // A zeroed record in guest memory, for as long as the kernel lives.
  template <class T>
  MappedPtr<T> New(uint32_t size = sizeof(T)) {
    return At<T>(memory.AllocKernelMemory(size));
  }
  template <class T>
  MappedPtr<T> At(uint32_t address) {
    return MappedPtr<T>::At(memory.virtual_membase(), address);
  }
  MappedPtr<ANSI_STRING> NewString(std::string_view text) {
    const auto string = New<ANSI_STRING>(static_cast<uint32_t>(sizeof(ANSI_STRING) + text.size()));
    string->length = static_cast<uint16_t>(text.size());
    string->maximum_length = string->length;
    string->buffer = string.guest_address() + sizeof(ANSI_STRING);
    text.copy(reinterpret_cast<char*>(string.get() + 1), text.size());
    return string;
  }
  MappedPtr<OBJECT_ATTRIBUTES> NewAttributes(std::string_view name) {
    const auto attributes = New<OBJECT_ATTRIBUTES>();
    attributes->name = NewString(name).guest_address();
    return attributes;
  }

  static RecompiledFunction FindExport(std::string_view name) {
    const std::string handler_name = "__imp__" + std::string(name);
    const RecompiledFunction handler = kernel::GetExportRegistry().Find(handler_name);
    Require(handler, handler_name.c_str());
    return handler;
  }

  // Calls an export on the calling guest thread and answers r3. Arguments are numbers and
  // MappedPtrs; those after the eighth go to the stack.
  template <class... Arguments>
  uint32_t Call(std::string_view name, Arguments... arguments) {
    return Call(FindExport(name), arguments...);
  }
  template <class... Arguments>
  uint32_t Call(RecompiledFunction handler, Arguments... arguments) {
    return static_cast<uint32_t>(CallForWholeResult(handler, arguments...));
  }
  // Answers all of r3, whose upper half guests compare too.
  template <class... Arguments>
  uint64_t CallForWholeResult(RecompiledFunction handler, Arguments... arguments) {
    PPCContext& context = *system::GuestThreadState::Current()->context();
    const PPCContext saved = context;
    const std::vector<uint32_t> words = {Word(arguments)...};
    context.r1.u64 -= 0x100;
    for (size_t i = 0; i < words.size(); ++i) {
      if (i < std::size(kArgumentRegisters)) {
        (context.*kArgumentRegisters[i]).u64 = words[i];
      } else {
        const auto slot = static_cast<uint32_t>(context.r1.u32 + 0x50 + 8 * (i - 8));
        StoreBig<uint64_t>(memory.TranslateVirtual(slot), words[i]);
      }
    }
    handler(context, memory.virtual_membase());
    const uint64_t result = context.r3.u64;
    context = saved;
    return result;
  }

  // Calls an export that needs no guest thread. Any thread may do it.
  template <class... Arguments>
  uint32_t CallHere(std::string_view name, Arguments... arguments) {
    PPCContext context = {};
    size_t index = 0;
    (((context.*kArgumentRegisters[index++]).u64 = Word(arguments)), ...);
    FindExport(name)(context, memory.virtual_membase());
    return context.r3.u32;
  }

  memory::Memory memory;
  runtime::ExportTableSet export_tables;
  runtime::FunctionDispatcher dispatcher{&memory, &export_tables};
  filesystem::VirtualFileSystem file_system;
  runtime::GuestImageLoader load_image;  // for tests that load one
  std::unique_ptr<system::KernelState> kernel_state;

 private:
  static uint32_t Word(uint32_t value) { return value; }
  template <class T>
  static uint32_t Word(MappedPtr<T> pointer) {
    return pointer.guest_address();
  }

  static void RunBody(PPCContext& context, uint8_t*) {
    const platform::HostScope host;
    std::function<void()>* body;
    {
      const GlobalLock lock = AcquireGlobalMutex();
      body = bodies_[context.r3.u32].get();
    }
    (*body)();
  }

  static inline std::vector<std::unique_ptr<std::function<void()>>> bodies_;
};

}  // namespace zub::test
