// The emulated console, assembled: one object owns every system and their order.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string_view>

#include "zub/core/status.h"
#include "zub/image/image_info.h"
#include "zub/system/object.h"
#include "zub/system/runtime_interface.h"

namespace zub {

namespace filesystem {
class VirtualFileSystem;
}
namespace runtime {
class ExportTableSet;
class FunctionDispatcher;
}  // namespace runtime
namespace system {
class KernelState;
class XThread;
}  // namespace system

class Runtime;

// What the application brings to the runtime.
struct RuntimeConfig {
  RuntimeConfig();
  RuntimeConfig(RuntimeConfig&&) noexcept;
  RuntimeConfig& operator=(RuntimeConfig&&) noexcept;
  ~RuntimeConfig();

  std::unique_ptr<system::IGraphicsSystem> graphics_system;
  std::function<std::unique_ptr<system::IAudioSystem>(runtime::FunctionDispatcher*)>
      audio_system_factory;
  std::function<std::unique_ptr<system::IInputSystem>(bool tool_mode)> input_system_factory;
  std::function<void(Runtime*, system::KernelState*)> post_init_hook;
  bool tool_mode = false;         // without a GPU and with a null input driver
  bool native_rendering = false;  // the title presents by itself
};

class Runtime final : public system::IRuntime {
 public:
  Runtime(std::filesystem::path game_data_root, std::filesystem::path user_data_root,
          std::filesystem::path update_data_root, std::filesystem::path cache_root);
  ~Runtime();
  Runtime(const Runtime&) = delete;
  Runtime& operator=(const Runtime&) = delete;

  // Null before the set-up and after the shutdown.
  static Runtime* instance() { return instance_; }

  X_STATUS Setup(const PPCImageInfo& image_info, RuntimeConfig config);
  // Loads the title's executable, with its patch when there is one.
  X_STATUS LoadXexImage(std::string_view guest_path);
  // The title's main thread, suspended. Null on failure.
  system::object_ref<system::XThread> PrepareModuleLaunch();
  // The first step of Shutdown: takes sessions back from the web service, and port mappings from
  // the router. Any thread.
  void LeaveNetwork();
  void Shutdown();

  // Each system is null until the set-up has made it.
  memory::Memory* memory() const { return memory_.get(); }
  runtime::ExportTableSet* export_tables() const { return export_tables_.get(); }
  runtime::FunctionDispatcher* function_dispatcher() const { return function_dispatcher_.get(); }
  filesystem::VirtualFileSystem* file_system() const { return file_system_.get(); }
  system::KernelState* kernel_state() const { return kernel_state_.get(); }

  system::IInputSystem* input_system() const override { return input_system_.get(); }
  system::IAudioSystem* audio_system() const override { return audio_system_.get(); }
  system::IGraphicsSystem* graphics_system() const override { return graphics_system_.get(); }
  system::HostInterface& host() override { return host_; }
  const std::filesystem::path& content_root() const override { return user_data_root_; }
  const std::filesystem::path& cache_root() const override { return cache_root_; }

 private:
  bool SetupSystems(const RuntimeConfig& config);
  void SetupInput(const RuntimeConfig& config);
  void SetupAudio(const RuntimeConfig& config);
  bool MountFolders();
  bool SetupGraphics(const RuntimeConfig& config);
  bool RegisterFunctions();

  static inline Runtime* instance_ = nullptr;

  const std::filesystem::path game_data_root_;
  const std::filesystem::path user_data_root_;
  const std::filesystem::path update_data_root_;
  const std::filesystem::path cache_root_;
  system::HostInterface host_;
  PPCImageInfo image_info_{};
  std::once_flag has_left_network_;
  std::unique_ptr<memory::Memory> memory_;
  std::unique_ptr<runtime::ExportTableSet> export_tables_;
  std::unique_ptr<runtime::FunctionDispatcher> function_dispatcher_;
  std::unique_ptr<filesystem::VirtualFileSystem> file_system_;
  std::unique_ptr<system::KernelState> kernel_state_;
  std::unique_ptr<system::IInputSystem> input_system_;
  std::unique_ptr<system::IAudioSystem> audio_system_;
  std::unique_ptr<system::IGraphicsSystem> graphics_system_;
};

}  // namespace zub
