/*
 * Brings up and tears down the emulated GPU: a host graphics provider, a presenter if one is
 * wanted, a command processor with its worker, the guest's register window and the vertical
 * blanks. SetupPresentation has to come before SetupGuestGpu, since whichever runs first decides
 * what kind of provider is made. From then on the guest's accesses to the window land in
 * ReadRegister and WriteRegister, and a new ring write pointer goes on to the command processor.
 * The methods for the ring, caches, traces, pausing and saved state also hand their work to that
 * processor, so they need SetupGuestGpu to have run.
 */
#include "zub/graphics/graphics_system.h"

#include <cctype>

#include "gpu_thread.h"
#include "zub/core/byte_stream.h"
#include "zub/core/display_settings.h"
#include "zub/core/log.h"
#include "zub/graphics/command_processor.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/memory/memory.h"
#include "zub/title/renderer.h"
#include "zub/ui/app_context.h"
#include "zub/ui/graphics_provider.h"
#include "zub/ui/presenter.h"

ZUB_FLAG_STRING(trace_gpu_prefix, "", "GPU", "GPU trace file prefix");
// Read once, at the end of SetupGuestGpu.
ZUB_FLAG_BOOL(trace_gpu_stream, false, "GPU", "Enable GPU trace streaming")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_STRING(swap_post_effect, "none", "GPU", "Swap post effect: none, fxaa, fxaa_extreme")
    .allowed({"none", "fxaa", "fxaa_extreme"})
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(store_shaders, true, "GPU",
              "Store shaders persistently and load them when loading games to avoid runtime spikes "
              "and freezes when playing the game not for the first time.")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::graphics {
namespace {

// Has to stay a power of two, because MapRegisterWindow makes an address mask from it.
constexpr uint32_t kWindowSize = 0x10000;

// What the guest's library expects of the memory that render targets lie in.
constexpr uint32_t kEdramTimingRegister = 0x0F00;
constexpr uint32_t kEdramTiming = 0x08100748;
constexpr uint32_t kBackendControl = 0x0000200E;

std::atomic<GraphicsSystem*> current_graphics_system{nullptr};

// Turns a byte address into the index of a 32-bit register: offset 0x3C00 in the window gives
// 0x0F00.
uint32_t RegisterIndexOf(uint32_t address) { return address % kWindowSize / sizeof(uint32_t); }

CommandProcessor::SwapPostEffect ParseSwapPostEffect(std::string text) {
  using enum CommandProcessor::SwapPostEffect;
  // The cast matters because std::tolower is undefined for negative values other than EOF, which a
  // plain char can hold. "FXAA-Extreme" becomes "fxaa_extreme" here.
  for (char& c : text) c = c == '-' ? '_' : std::tolower(static_cast<unsigned char>(c));
  if (text == "fxaa_extreme" || text == "extreme") return kFxaaExtreme;
  return text == "fxaa" ? kFxaa : kNone;
}

}  // namespace

// The system constructed last is the current one.
GraphicsSystem::GraphicsSystem() { current_graphics_system = this; }

GraphicsSystem::~GraphicsSystem() {
  // Named with its class because a destructor no longer reaches overrides in derived classes.
  // Running after an earlier Shutdown does no harm, since the members that it released are null by
  // then.
  GraphicsSystem::Shutdown();
  GraphicsSystem* self = this;
  // Clears the pointer only if it still points here, so that a system constructed later stays
  // current.
  current_graphics_system.compare_exchange_strong(self, nullptr);
}

GraphicsSystem* GraphicsSystem::GetCurrent() { return current_graphics_system; }

X_STATUS GraphicsSystem::SetupPresentation(ui::WindowedAppContext* app_context) {
  // A repeated call succeeds and keeps the first presenter and app context.
  if (presenter_) return X_STATUS_SUCCESS;
  if (!provider_) {
    provider_ = MakeProvider(true);
    provider_is_for_presentation_ = true;
  }
  if (!provider_) {
    ZUB_ERROR(Gpu, "Unable to create graphics provider");
    return X_STATUS_UNSUCCESSFUL;
  }
  if (!provider_is_for_presentation_) {
    ZUB_ERROR(Gpu, "SetupPresentation called after headless SetupGuestGpu; call order is reversed");
    return X_STATUS_UNSUCCESSFUL;
  }

  // Has to be set before the call below, which picks the thread by it.
  app_context_ = app_context;
  CallInUIThread([this] {
    presenter_ = provider_->BuildPresenter([this](bool, bool) { ReportHostGpuLoss(); });
  });
  if (!presenter_) {
    ZUB_ERROR(Gpu, "Unable to create presenter");
    return X_STATUS_UNSUCCESSFUL;
  }
  return X_STATUS_SUCCESS;
}

X_STATUS GraphicsSystem::SetupGuestGpu(runtime::FunctionDispatcher* function_dispatcher,
                                       system::KernelState* kernel_state) {
  memory_ = function_dispatcher->memory();
  function_dispatcher_ = function_dispatcher;
  kernel_state_ = kernel_state;
  if (!provider_) {
    provider_ = MakeProvider(false);
    provider_is_for_presentation_ = false;
  }

  // Has to exist before the register window is mapped and the blanks start, because WriteRegister
  // and OnVblank use it without a check.
  command_processor_ = MakeCommandProcessor();
  if (!command_processor_->Initialize()) {
    ZUB_ERROR(Gpu, "Unable to initialize command processor");
    return X_STATUS_UNSUCCESSFUL;
  }
  command_processor_->SetDesiredSwapPostEffect(
      ParseSwapPostEffect(cvar::GetFlagString("swap_post_effect")));
  if (title::OwnsWindow()) {
    command_processor_->SuppressPresent();
    ZUB_INFO(Gpu, "qx4_d3d9 enabled: Yarvik present suppressed (ring still executes)");
  }

  // The blanks come last and are not started when the mapping fails.
  if (!MapRegisterWindow() || !StartVblanks()) {
    ZUB_ERROR(Gpu, "Unable to give the guest its GPU registers and vertical blanks");
    return X_STATUS_UNSUCCESSFUL;
  }
  if (FLAGS(trace_gpu_stream)) BeginTracing();
  return X_STATUS_SUCCESS;
}

// Releases things in the reverse order of their use: interrupts, blanks, worker, command
// processor, presenter, provider.
void GraphicsSystem::Shutdown() {
  // Takes the callback away and ends one that hangs; otherwise StopVblanks could wait for ever for
  // a blank thread that is stuck in guest code.
  EndGuestInterrupts();
  // The blanks stop first, because they are counted in the command processor.
  StopVblanks();
  if (command_processor_) command_processor_->StopWorker();
  command_processor_.reset();
  // The presenter goes on the thread that it was built on, and before the provider that built it.
  if (presenter_) CallInUIThread([this] { presenter_.reset(); });
  presenter_.reset();  // when the UI thread has stopped taking calls
  provider_.reset();
}

// Returns only after the function has run, so callers may use its results at once. Without an app
// context it runs on the calling thread.
void GraphicsSystem::CallInUIThread(const std::function<void()>& function) {
  if (app_context_) {
    app_context_->CallInUIThreadSynchronous(function);
  } else {
    function();
  }
}

void GraphicsSystem::InitializeShaderStorage(const std::filesystem::path& cache_root,
                                             uint32_t title_id, bool blocking) {
  if (!FLAGS(store_shaders)) return;
  // Captures copies, since a posted call may run after this method has returned and the caller's
  // path is gone.
  const auto open = [=, this] {
    command_processor_->OpenShaderStorage(cache_root, title_id, blocking);
  };
  if (blocking) {
    command_processor_->CallOnWorker(open);
  } else {
    command_processor_->PostToWorker(open);
  }
}

void GraphicsSystem::ConfigureRingBuffer(uint32_t guest_address, uint32_t size_log2) {
  command_processor_->ConfigureRingBuffer(guest_address, size_log2);
}

void GraphicsSystem::ConfigureReadPointerWriteBack(uint32_t guest_address,
                                                   uint32_t block_size_log2) {
  command_processor_->ConfigureReadPointerWriteBack(guest_address, block_size_log2);
}

bool GraphicsSystem::MapRegisterWindow() {
  // The mask comes to 0xFFFF0000, so the upper half of an address selects the window and the lower
  // half the register.
  return memory_->AddVirtualMappedRange(
      kGpuRegisterWindowBase, ~(kWindowSize - 1), kWindowSize - 1, this,
      [](void*, void* self, uint32_t address) {
        return static_cast<GraphicsSystem*>(self)->ReadRegister(address);
      },
      [](void*, void* self, uint32_t address, uint32_t value) {
        static_cast<GraphicsSystem*>(self)->WriteRegister(address, value);
      });
}

// Some registers are computed here, whatever was written to them. The others come from the
// register file, with an index of at most 0x3FFF.
uint32_t GraphicsSystem::ReadRegister(uint32_t guest_address) {
  const uint32_t index = RegisterIndexOf(guest_address);
  switch (index) {
    case kEdramTimingRegister:
      return kEdramTiming;
    case reg::RB_BC_CONTROL:
      return kBackendControl;
    // The display is always in its vertical blank, so nobody waits for one.
    case reg::D1MODE_V_COUNTER:
      // Lines of the picture count from 0, so the height is the first line below it.
      return ui::CurrentVideoMode().height;
    case reg::D1MODE_VBLANK_VLINE_STATUS:
      return 1;
    case reg::AVIVO_D1MODE_VIEWPORT_SIZE: {
      const ui::VideoMode mode = ui::CurrentVideoMode();
      // A mode of 1280 by 720 gives 0x050002D0.
      return mode.width << 16 | mode.height;
    }
  }
  // Only the log depends on this; the register is read from the file all the same.
  if (!RegisterFile::GetRegisterInfo(index)) {
    ZUB_DEBUG(Gpu, "GPU: Read from unknown register ({:04X})", index);
  }
  return register_file_[index];
}

// These writes have none of the effects that those of packets have.
void GraphicsSystem::WriteRegister(uint32_t guest_address, uint32_t value) {
  const uint32_t index = RegisterIndexOf(guest_address);
  register_file_.Set(index, value);
  // The worker learns of new commands in the ring through this pointer. Writes to the remaining
  // registers are only stored, and logged unless they set the primary surface address.
  if (index == reg::CP_RB_WPTR) {
    command_processor_->SetRingWritePointer(value);
  } else if (index != reg::D1GRPH_PRIMARY_SURFACE_ADDRESS) {
    ZUB_WARN(Gpu, "Unknown GPU register {:04X} write: {:08X}", index, value);
  }
}

void GraphicsSystem::ClearCaches() {
  // Posted, so this returns before the caches are reset.
  command_processor_->PostToWorker([this] { command_processor_->ResetCachedState(); });
}

void GraphicsSystem::InvalidateGpuMemory() {
  command_processor_->PostToWorker([this] { command_processor_->InvalidateSharedMemory(); });
}

void GraphicsSystem::ReportHostGpuLoss() {
  // Reports may come more than once; the exchange lets only the first one go on to the fatal
  // error.
  if (host_gpu_lost_.exchange(true)) return;
  AbortWithFatalError("Graphics device lost (probably due to an internal error)");
}

void GraphicsSystem::Pause() { command_processor_->Pause(); }

void GraphicsSystem::Resume() { command_processor_->Resume(); }

bool GraphicsSystem::SaveState(stream::ByteStream* stream) {
  // Loaded once, so that the address and the user data belong to the same callback even if the
  // guest sets another meanwhile.
  const InterruptCallback callback = interrupt_callback_;
  stream->Write(callback.address);
  stream->Write(callback.user_data);
  return command_processor_->SaveRingState(stream);
}

bool GraphicsSystem::RestoreState(stream::ByteStream* stream) {
  // Braces evaluate their elements from left to right, which keeps the order of SaveState:
  // address, then user data. As arguments in parentheses the two reads could be swapped.
  interrupt_callback_ = InterruptCallback{stream->Read<uint32_t>(), stream->Read<uint32_t>()};
  return command_processor_->RestoreRingState(stream);
}

void GraphicsSystem::RequestFrameTrace() {
  command_processor_->RequestFrameTrace(cvar::GetFlagString("trace_gpu_prefix"));
}

void GraphicsSystem::BeginTracing() {
  command_processor_->BeginTracing(cvar::GetFlagString("trace_gpu_prefix"));
}

void GraphicsSystem::StopTracing() { command_processor_->StopTracing(); }

}  // namespace zub::graphics
