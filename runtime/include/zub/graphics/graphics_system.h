// The console's GPU, as the rest of the console meets it: a window of registers, a ring of commands
// and an interrupt.
//
// A back end derives from it and makes the host's device and the command processor.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "zub/graphics/register_file.h"
#include "zub/system/graphics_system.h"

namespace zub::memory {
class Memory;
}
namespace zub::stream {
class ByteStream;
}
namespace zub::system {
class XThread;
}

namespace zub::graphics {

class CommandProcessor;
class GpuThread;

inline constexpr uint32_t kGpuRegisterWindowBase = 0x7FC80000;

enum class InterruptSource : uint32_t { kVerticalBlank, kCommand };

class GraphicsSystem : public system::IGraphicsSystem {
 public:
  // The processor of an interrupt that names none.
  static constexpr uint32_t kDefaultCpu = UINT32_MAX;

  ~GraphicsSystem() override;

  // The graphics system that was made last, while it lives.
  static GraphicsSystem* GetCurrent();

  X_STATUS SetupPresentation(ui::WindowedAppContext* app_context) override;
  X_STATUS SetupGuestGpu(runtime::FunctionDispatcher* function_dispatcher,
                         system::KernelState* kernel_state) override;
  void Shutdown() override;

  virtual std::string DescribeBackend() const = 0;

  ui::GraphicsProvider* provider() const override { return provider_.get(); }
  ui::Presenter* presenter() const override { return presenter_.get(); }
  bool HasPresenter() const { return presenter_ != nullptr; }
  RegisterFile& register_file() { return register_file_; }
  // Null before SetupGuestGpu.
  memory::Memory* memory() const { return memory_; }
  system::KernelState* kernel_state() const { return kernel_state_; }
  CommandProcessor* command_processor() const { return command_processor_.get(); }

  void InitializeShaderStorage(const std::filesystem::path& cache_root, uint32_t title_id,
                               bool blocking) override;
  void ConfigureRingBuffer(uint32_t guest_address, uint32_t size_log2) override;
  void ConfigureReadPointerWriteBack(uint32_t guest_address, uint32_t block_size_log2) override;
  void SetInterruptCallback(uint32_t callback, uint32_t user_data) override;

  // The register window.
  uint32_t ReadRegister(uint32_t guest_address);
  void WriteRegister(uint32_t guest_address, uint32_t value);

  // Runs the guest's callback on the calling thread, which has a guest context.
  void RaiseGuestInterrupt(InterruptSource source, uint32_t cpu);
  void OnVblank();

  void ClearCaches();
  void InvalidateGpuMemory();
  // Ends the process at the first report.
  void ReportHostGpuLoss();

  void Pause();
  void Resume();
  bool SaveState(stream::ByteStream* stream);
  bool RestoreState(stream::ByteStream* stream);

  // Traces go into the folder `trace_gpu_prefix`.
  void RequestFrameTrace();
  void BeginTracing();
  void StopTracing();

 protected:
  GraphicsSystem();

  // Null on failure.
  virtual std::unique_ptr<ui::GraphicsProvider> MakeProvider(bool for_presentation) = 0;
  virtual std::unique_ptr<CommandProcessor> MakeCommandProcessor() = 0;

 private:
  // Address and data are one value, so that a callback never runs with the data of another.
  struct alignas(8) InterruptCallback {
    uint32_t address;  // 0: none
    uint32_t user_data;
  };

  void CallInUIThread(const std::function<void()>& function);
  bool MapRegisterWindow();

  // interrupts.cpp
  bool AwaitInterruptCallback(uint64_t longest_millis);
  void EndGuestInterrupts();
  bool StartVblanks();
  void StopVblanks();
  void RunVblankLoop();

  memory::Memory* memory_ = nullptr;
  runtime::FunctionDispatcher* function_dispatcher_ = nullptr;
  system::KernelState* kernel_state_ = nullptr;
  ui::WindowedAppContext* app_context_ = nullptr;
  std::unique_ptr<ui::GraphicsProvider> provider_;
  bool provider_is_for_presentation_ = false;
  std::atomic<InterruptCallback> interrupt_callback_;
  std::mutex interrupt_mutex_;  // held while the guest's callback runs
  std::atomic<system::XThread*> interrupted_thread_{nullptr};  // the one in that callback
  std::atomic<bool> vblanks_running_{false};
  std::unique_ptr<GpuThread> vblank_thread_;
  RegisterFile register_file_;
  std::unique_ptr<CommandProcessor> command_processor_;
  std::unique_ptr<ui::Presenter> presenter_;
  std::atomic<bool> host_gpu_lost_{false};
};

std::unique_ptr<system::IGraphicsSystem> MakeGraphicsSystem();

}  // namespace zub::graphics
