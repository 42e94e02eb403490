// The input system behind its exports, with a window on a scripted desktop. Whoever makes it is the
// UI thread.
#pragma once

#include <memory>

#include "guest_kernel.h"
#include "host_app_context.h"
#include "scripted_desktop.h"
#include "zub/input/input_system.h"
#include "zub/ui/window.h"

namespace zub::test {

class ConsoleWithInput : private system::IRuntime {
 public:
  ConsoleWithInput() {
    Require(window->Open(), "window");
    input->AttachWindow(window.get());
    input->SetInputActiveCallback([this] { return input_is_active.load(); });
  }
  virtual ~ConsoleWithInput() = default;

  // Exports that never block need no guest thread.
  template <class... Arguments>
  uint32_t Call(std::string_view name, Arguments... arguments) {
    PPCContext context = {};
    size_t index = 0;
    (((context.*kArgumentRegisters[index++]).u64 = GuestKernel::Word(arguments)), ...);
    GuestKernel::FindExport(name)(context, kernel.memory.virtual_membase());
    return context.r3.u32;
  }

  ScriptedDesktop* const desktop = new ScriptedDesktop;
  ui::HostAppContext app_context{std::unique_ptr<platform::Desktop>(desktop)};
  const std::unique_ptr<ui::Window> window = ui::Window::Make(&app_context, "test", 1280, 720);
  std::atomic<bool> input_is_active = true;
  const std::unique_ptr<input::InputSystem> input = input::InputSystem::Create(false);
  GuestKernel kernel{this};

 private:
  system::IInputSystem* input_system() const override { return input.get(); }
  system::IAudioSystem* audio_system() const override { return nullptr; }
  system::IGraphicsSystem* graphics_system() const override { return nullptr; }
  system::HostInterface& host() override { return host_; }
  const std::filesystem::path& content_root() const override { return no_folder_; }
  const std::filesystem::path& cache_root() const override { return no_folder_; }

  system::HostInterface host_;
  std::filesystem::path no_folder_;
};

}  // namespace zub::test
