/*
 * Builds the console that the title runs on, loads the title into it and takes it down again.
 * Setup takes over the graphics system and claims the process's single instance. It then builds
 * memory, dispatcher, file system and kernel state, adds input, audio, folders and graphics, and
 * last enters the title's host functions in the dispatcher. LoadXexImage and PrepareModuleLaunch
 * work through the kernel state, so they need a Setup that succeeded. Shutdown releases the parts
 * roughly in reverse and also serves a Setup that stopped halfway.
 */
#include "zub/app/runtime.h"

#include <utility>

#include "zub/core/clock.h"
#include "zub/core/log.h"
#include "zub/core/threading.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/null_device.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/guest/override.h"
#include "zub/image/export_tables.h"
#include "zub/image/image_loader.h"
#include "zub/memory/memory.h"
#include "zub/net/system_link.h"
#include "zub/net/web_client.h"
#include "zub/presence/presence_client.h"
#include "zub/system/audio_system.h"
#include "zub/system/graphics_system.h"
#include "zub/system/input_system.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"
#include "zub/system/user_module.h"

namespace zub {
namespace {

constexpr uint64_t kGuestTicksPerSecond = 50'000'000;

constexpr char kHardDisk[] = "\\Device\\Harddisk0";
constexpr char kGamePartition[] = "\\Device\\Harddisk0\\Partition1";
constexpr char kUpdatePartition[] = "\\Device\\Harddisk0\\PartitionUpdate";

}  // namespace

// These are defined here, where graphics_system.h is included, because destroying the owned
// graphics system needs its complete type.
RuntimeConfig::RuntimeConfig() = default;
RuntimeConfig::RuntimeConfig(RuntimeConfig&&) noexcept = default;
RuntimeConfig& RuntimeConfig::operator=(RuntimeConfig&&) noexcept = default;
RuntimeConfig::~RuntimeConfig() = default;

// An empty user folder falls back to the game folder. The fallback reads the member, as the
// parameter has been moved from by then, so game_data_root_ has to be declared before
// user_data_root_.
Runtime::Runtime(std::filesystem::path game_data_root, std::filesystem::path user_data_root,
                 std::filesystem::path update_data_root, std::filesystem::path cache_root)
    : game_data_root_(std::move(game_data_root)),
      user_data_root_(user_data_root.empty() ? game_data_root_ : std::move(user_data_root)),
      update_data_root_(std::move(update_data_root)),
      cache_root_(std::move(cache_root)) {}

Runtime::~Runtime() { Shutdown(); }

// A failure in the later steps leaves the parts built so far in place, and instance_ claimed,
// until Shutdown or the destructor releases them.
X_STATUS Runtime::Setup(const PPCImageInfo& image_info, RuntimeConfig config) {
  // The graphics system belongs to the runtime from here on, also when the set-up fails: the
  // application's window shows its frames until the application ends both.
  graphics_system_ = std::move(config.graphics_system);
  if (instance_) {
    ZUB_ERROR(Sys, "The process has a runtime already");
    return X_STATUS_UNSUCCESSFUL;
  }
  instance_ = this;
  // The copy has to come before SetupSystems, which hands the image loader a pointer to this
  // member. RegisterFunctions reads it too.
  image_info_ = image_info;
  if (!SetupSystems(config) || !RegisterFunctions()) return X_STATUS_UNSUCCESSFUL;
  ZUB_DEBUG(Sys, "Runtime setup complete (code: {:08X}-{:08X}, image: {:08X}-{:08X})",
            image_info.code_base, image_info.code_base + image_info.code_size,
            image_info.image_base, image_info.image_base + image_info.image_size);
  system::DiscordPresenceClient::Get().ResetToMenus();
  return X_STATUS_SUCCESS;
}

bool Runtime::SetupSystems(const RuntimeConfig& config) {
  thread::EnableAllProcessorAffinity();
  thread::SetGuestExceptionCaptureEnabled(true);
  GuestClock::SetGuestTicksPerSecond(kGuestTicksPerSecond);
  GuestClock::SetFileTimeBase(thread::QuerySystemFileTime());
  GuestClock::SetTimeScale(1.0);

  memory_ = std::make_unique<memory::Memory>();
  if (!memory_->Initialize()) {
    ZUB_ERROR(Sys, "Failed to initialize guest memory");
    return false;
  }
  export_tables_ = std::make_unique<runtime::ExportTableSet>();
  function_dispatcher_ =
      std::make_unique<runtime::FunctionDispatcher>(memory_.get(), export_tables_.get());
  file_system_ = std::make_unique<filesystem::VirtualFileSystem>();
  // The kernel state receives raw pointers to the parts above, so they must exist first and
  // outlive it. Shutdown keeps to that order.
  kernel_state_ = std::make_unique<system::KernelState>(system::KernelServices{
      .runtime = this,
      .memory = memory_.get(),
      .function_dispatcher = function_dispatcher_.get(),
      .export_tables = export_tables_.get(),
      .file_system = file_system_.get(),
      .image_loader = runtime::MakeGuestImageLoader(
          {memory_.get(), file_system_.get(), export_tables_.get(), &image_info_})});

  // A console without sound or controllers still runs.
  if (config.input_system_factory) SetupInput(config);
  // The hook gets a finished kernel state, and input has been tried, but audio, the game folders
  // and the guest's GPU are still to come.
  if (config.post_init_hook) config.post_init_hook(this, kernel_state_.get());
  if (config.audio_system_factory) SetupAudio(config);
  // Unlike input and audio, these two end the set-up when they fail, and graphics is not tried
  // without the folders.
  return MountFolders() && SetupGraphics(config);
}

// A factory that returns null counts as a failed Setup. Either way the member ends up null, which
// is why ConstructRuntime tests the input system before using it.
void Runtime::SetupInput(const RuntimeConfig& config) {
  input_system_ = config.input_system_factory(config.tool_mode);
  const X_STATUS status = input_system_ ? input_system_->Setup() : X_STATUS_UNSUCCESSFUL;
  if (XSucceeded(status)) {
    ZUB_INFO(Sys, "Input system initialized");
    return;
  }
  ZUB_ERROR(Sys, "Failed to initialize input system (status {:08X}) - input disabled", status);
  input_system_.reset();
}

void Runtime::SetupAudio(const RuntimeConfig& config) {
  // The audio system gets raw pointers to the dispatcher and the kernel state, so Shutdown
  // destroys it before both.
  audio_system_ = config.audio_system_factory(function_dispatcher_.get());
  const X_STATUS status =
      audio_system_ ? audio_system_->Setup(kernel_state_.get()) : X_STATUS_UNSUCCESSFUL;
  if (XSucceeded(status)) {
    ZUB_INFO(Sys, "Audio system initialized");
    return;
  }
  ZUB_ERROR(Sys, "Failed to initialize audio system (status {:08X}) - audio disabled", status);
  audio_system_.reset();
}

// Both folders are read-only, so that no guest can damage them.
bool Runtime::MountFolders() {
  const auto mount = [&](const char* path, const std::filesystem::path& folder) {
    auto device = std::make_unique<filesystem::HostPathDevice>(path, folder);
    // A device that fails to initialise is not added, and MountFolders gives up.
    if (!device->Initialize()) return false;
    file_system_->AddDevice(std::move(device));
    return true;
  };
  if (!mount(kGamePartition, game_data_root_)) return false;
  // Both names lead to one partition, so game:\default.xex and d:\default.xex are the same file.
  // PathInGameFolder strips the same two prefixes.
  file_system_->RegisterSymbolicLink("game:", kGamePartition);
  file_system_->RegisterSymbolicLink("d:", kGamePartition);
  if (!update_data_root_.empty()) {
    if (!mount(kUpdatePartition, update_data_root_)) return false;
    file_system_->RegisterSymbolicLink("update:", kUpdatePartition);
  }
  // The first device that fits a path serves it, so the null device gets what is left of the disk.
  file_system_->AddDevice(std::make_unique<filesystem::NullDevice>(kHardDisk));
  return true;
}

bool Runtime::SetupGraphics(const RuntimeConfig& config) {
  // Having nothing to set up counts as success.
  if (config.tool_mode || !graphics_system_) return true;
  // The application normally sets the presentation up before it opens its window; a presenter that
  // exists is left alone. With native rendering only the guest's GPU is set up.
  if (!config.native_rendering && !graphics_system_->presenter() &&
      XFailed(graphics_system_->SetupPresentation(host_.app_context))) {
    ZUB_ERROR(Sys, "GPU setup failed");
    return false;
  }
  if (XFailed(graphics_system_->SetupGuestGpu(function_dispatcher_.get(), kernel_state_.get()))) {
    ZUB_ERROR(Sys, "GPU setup failed");
    return false;
  }
  ZUB_INFO(Sys, "GPU system initialized (presentation={})", !config.native_rendering);
  return true;
}

bool Runtime::RegisterFunctions() {
  if (!function_dispatcher_->InitializeFunctionTable(image_info_.code_base, image_info_.code_size,
                                                     image_info_.image_base, image_info_.image_size,
                                                     true)) {
    ZUB_ERROR(Sys, "Failed to initialize function table");
    return false;
  }
  uint32_t registered = 0, duplicates = 0, rejected = 0;
  // The list ends at the first entry with guest address 0, and a null list counts as empty. An
  // entry without a host function is skipped and not counted.
  for (const GuestFunctionMapping* mapping = image_info_.func_mappings;
       mapping && mapping->guest_address; ++mapping) {
    if (!mapping->host_function) continue;
    // The range check on this address subtracts without sign, so one comparison covers both ends.
    // With a base of 0x82000000 and a size of 0x1000, 0x82000FFC gives 0xFFC and passes,
    // 0x82001000 gives 0x1000 and is rejected, and 0x81FFFFFC wraps to a huge value and is
    // rejected too.
    const auto address = static_cast<uint32_t>(mapping->guest_address);
    // Behind the title's code lie the runtime's own thunks, which no mapping may replace.
    if (address - image_info_.code_base >= image_info_.code_size) {
      ZUB_ERROR(Sys, "func_mappings: {:08X} lies outside the code", address);
      ++rejected;
      continue;
    }
    const auto overridden = guest::OverriddenFunctions().find(mapping->host_function);
    if (overridden != guest::OverriddenFunctions().end()) {
      // This is only logged; the mapping is still registered below.
      ZUB_ERROR(Sys, "func_mappings: {:08X} has to name {}, not __imp__{}: calls miss its override",
                address, overridden->second, overridden->second);
    }
    if (function_dispatcher_->FindHostFunction(address)) {
      ZUB_WARN(Sys, "func_mappings: duplicate guest address {:08X}", address);
      // A duplicate still goes on to SetFunction, so it is also counted as registered or rejected.
      ++duplicates;
    }
    // The conditional picks one of the two counters itself, and the increment acts on that one.
    ++(function_dispatcher_->SetFunction(address, mapping->host_function) ? registered : rejected);
  }
  ZUB_DEBUG(Sys, "Registered {} recompiled functions ({} duplicates, {} rejected)", registered,
            duplicates, rejected);
  if (rejected) {
    ZUB_ERROR(Sys, "PPCImageInfo registration: {} func_mappings entries rejected", rejected);
  }
  // One rejected entry fails the whole Setup, but only after the loop, so that the log names the
  // others as well.
  return !rejected;
}

X_STATUS Runtime::LoadXexImage(std::string_view guest_path) {
  auto module = system::MakeObject<system::UserModule>(kernel_state_.get());
  const X_STATUS status = module->LoadFromFile(guest_path);
  if (XFailed(status)) return status;
  // The module is handed over only once it has loaded, so a failed load leaves the kernel state's
  // executable module as it was.
  kernel_state_->SetExecutableModule(std::move(module));
  return X_STATUS_SUCCESS;
}

// The result may be null, which LaunchTitle reports as a failed launch. Otherwise LaunchTitle
// resumes the thread itself, after the shader storage is open and its hook has run.
system::object_ref<system::XThread> Runtime::PrepareModuleLaunch() {
  return kernel_state_->PrepareModuleLaunch(kernel_state_->ExecutableModule());
}

void Runtime::LeaveNetwork() {
  // Shutdown calls this too, so an earlier call must not make the services stop twice. A second
  // caller on another thread waits here until the first is done.
  std::call_once(has_left_network_, [this] {
    if (!kernel_state_) return;
    system::ShutdownBroadcastBridge();
    system::XLiveWebClient::Get().Shutdown();
    system::DiscordPresenceClient::Get().Shutdown();
    system::ShutdownUpnpMappings();
  });
}

// The network goes first, while the kernel state that LeaveNetwork tests still exists. Graphics,
// audio and input are all stopped before the first of them is destroyed, and the kernel state goes
// before the parts it points to. A repeated call, as from the destructor, finds only null
// pointers.
void Runtime::Shutdown() {
  LeaveNetwork();
  if (graphics_system_) graphics_system_->Shutdown();
  if (audio_system_) audio_system_->Shutdown();
  if (input_system_) input_system_->Shutdown();
  graphics_system_.reset();
  audio_system_.reset();
  input_system_.reset();
  kernel_state_.reset();
  function_dispatcher_.reset();
  export_tables_.reset();
  file_system_.reset();
  memory_.reset();
  // A runtime that Setup refused must not give up the claim of the one that holds it.
  if (instance_ == this) instance_ = nullptr;
}

}  // namespace zub
