// The input system behind its exports, with a window on a scripted desktop. Whoever makes it is the
// UI thread.
#pragma once

#include <memory>

#include "bare_runtime.h"
#include "guest_kernel.h"
#include "host_app_context.h"
#include "scripted_desktop.h"
#include "zub/input/input_system.h"
#include "zub/ui/window.h"

namespace zub::test {

struct ConsoleWithInput {
  ConsoleWithInput() {
    Require(window->Open(), "window");
    runtime.input = input.get();
    input->AttachWindow(window.get());
    input->SetInputActiveCallback([this] { return input_is_active.load(); });
  }

  ScriptedDesktop* const desktop = new ScriptedDesktop;
  ui::HostAppContext app_context{std::unique_ptr<platform::Desktop>(desktop)};
  const std::unique_ptr<ui::Window> window = ui::Window::Make(&app_context, "test", 1280, 720);
  std::atomic<bool> input_is_active = true;
  const std::unique_ptr<input::InputSystem> input = input::InputSystem::Create(false);
  BareRuntime runtime;
  GuestKernel kernel{&runtime};
};

}  // namespace zub::test
