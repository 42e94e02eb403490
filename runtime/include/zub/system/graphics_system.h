// The console's GPU, as the runtime, the application and the kernel's video exports see it.
#pragma once

#include <cstdint>
#include <filesystem>

#include "zub/core/status.h"

namespace zub::runtime {
class FunctionDispatcher;
}
namespace zub::ui {
class GraphicsProvider;
class Presenter;
class WindowedAppContext;
}  // namespace zub::ui

namespace zub::system {

class KernelState;

class IGraphicsSystem {
 public:
  virtual ~IGraphicsSystem() = default;

  // The host's side: the device and what presents in the window. Nothing when it is there already.
  virtual X_STATUS SetupPresentation(ui::WindowedAppContext* app_context) = 0;
  virtual X_STATUS SetupGuestGpu(runtime::FunctionDispatcher* function_dispatcher,
                                 KernelState* kernel_state) = 0;
  virtual void Shutdown() = 0;

  // Null without presentation.
  virtual ui::GraphicsProvider* provider() const = 0;
  virtual ui::Presenter* presenter() const = 0;

  // `blocking` waits until the title's stored shaders are loaded.
  virtual void InitializeShaderStorage(const std::filesystem::path& cache_root, uint32_t title_id,
                                       bool blocking) = 0;

  // The ring that the guest writes commands to: 8 << `size_log2` bytes.
  virtual void ConfigureRingBuffer(uint32_t guest_address, uint32_t size_log2) = 0;
  virtual void ConfigureReadPointerWriteBack(uint32_t guest_address, uint32_t block_size_log2) = 0;
  // Called for every vertical blank and for interrupts in the ring.
  virtual void SetInterruptCallback(uint32_t callback, uint32_t user_data) = 0;
};

}  // namespace zub::system
