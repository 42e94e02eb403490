// What stands around the kernel: the console's other systems, the host's window and folders.
#pragma once

#include <filesystem>

namespace zub::ui {
class ImGuiDrawer;
class Window;
class WindowedAppContext;
}  // namespace zub::ui

namespace zub::system {

class IAudioSystem;
class IGraphicsSystem;
class IInputSystem;

// The host's side of the console, as far as there is one. Guest threads ask for it: their dialogs
// appear there.
struct HostInterface {
  ui::WindowedAppContext* app_context = nullptr;
  ui::Window* window = nullptr;
  ui::ImGuiDrawer* imgui_drawer = nullptr;
};

class IRuntime {
 public:
  // Null until the set-up has made it, when it could not be started, and when the application
  // brought none.
  virtual IInputSystem* input_system() const = 0;
  virtual IAudioSystem* audio_system() const = 0;
  virtual IGraphicsSystem* graphics_system() const = 0;

  // Set by the application before the set-up, and emptied before the host's side goes.
  virtual HostInterface& host() = 0;

  virtual const std::filesystem::path& content_root() const = 0;
  virtual const std::filesystem::path& cache_root() const = 0;

 protected:
  ~IRuntime() = default;
};

}  // namespace zub::system
