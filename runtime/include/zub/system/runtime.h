// The emulated console, assembled: one object owns every system and their order.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string_view>

#include "zub/system/image_info.h"
#include "zub/system/status.h"

namespace zub {

namespace filesystem {
class VirtualFileSystem;
}
namespace graphics {
class GraphicsSystem;
}
namespace memory {
class Memory;
}
namespace runtime {
class ExportTableSet;
class FunctionDispatcher;
}  // namespace runtime
namespace system {
class IAudioSystem;
class IInputSystem;
class KernelState;
}  // namespace system
namespace ui {
class ImGuiDrawer;
class Window;
class WindowedAppContext;
}  // namespace ui

class Runtime;

// What the application brings to the runtime.
struct RuntimeConfig {
  RuntimeConfig();
  RuntimeConfig(RuntimeConfig&&) noexcept;
  RuntimeConfig& operator=(RuntimeConfig&&) noexcept;
  ~RuntimeConfig();

  std::unique_ptr<graphics::GraphicsSystem> graphics_system;
  std::function<std::unique_ptr<system::IAudioSystem>(runtime::FunctionDispatcher*)>
      audio_system_factory;
  std::function<std::unique_ptr<system::IInputSystem>(bool tool_mode)> input_system_factory;
  std::function<void(Runtime*, system::KernelState*)> post_init_hook;
  bool tool_mode = false;         // without a GPU and with a null input driver
  bool native_rendering = false;  // the title presents by itself
};

class Runtime {
 public:
  Runtime(std::filesystem::path game_data_root, std::filesystem::path user_data_root,
          std::filesystem::path update_data_root, std::filesystem::path cache_root);
  ~Runtime();
  Runtime(const Runtime&) = delete;
  Runtime& operator=(const Runtime&) = delete;

  // Null before the runtime is constructed and after its shutdown.
  static Runtime* instance() { return instance_; }

  X_STATUS Setup(const PPCImageInfo& image_info, RuntimeConfig config);
  void Shutdown();

  // Each is null until the set-up has made it.
  memory::Memory* memory() const { return memory_.get(); }
  runtime::ExportTableSet* export_tables() const { return export_tables_.get(); }
  runtime::FunctionDispatcher* function_dispatcher() const { return function_dispatcher_.get(); }

 private:
  static inline Runtime* instance_ = nullptr;

  std::filesystem::path game_data_root_;
  std::filesystem::path user_data_root_;
  std::filesystem::path update_data_root_;
  std::filesystem::path cache_root_;
  std::unique_ptr<memory::Memory> memory_;
  std::unique_ptr<runtime::ExportTableSet> export_tables_;
  std::unique_ptr<runtime::FunctionDispatcher> function_dispatcher_;
};

}  // namespace zub
