// The sample game as a program of its own, without picture and sound, for tests that need several
// copies. It takes the program's flags, and ends on SIGTERM as the program does.

#include <spdlog/sinks/stdout_sinks.h>

#include <atomic>
#include <csignal>

#include "qx4_mp_init.h"
#include "zub/app/runtime.h"
#include "zub/core/command_line.h"
#include "zub/core/log_config.h"
#include "zub/kernel/system_modules.h"
#include "zub/net/web_client.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"

int main(int argc, char** argv) {
  using namespace zub;
  static std::atomic<bool> is_closing = false;
  std::signal(SIGTERM, [](int) { is_closing = true; });
  cvar::Init(argc, argv);
  InitLogging({.sinks = {std::make_shared<spdlog::sinks::stdout_sink_mt>()}});

  Runtime runtime(SAMPLE_GAME, "user", "", "");
  RuntimeConfig config;
  config.post_init_hook = InstallSystemModules;
  if (XFailed(runtime.Setup(image_info, std::move(config)))) return EXIT_FAILURE;
  image_info.post_setup_hook(runtime.kernel_state());
  if (XFailed(runtime.LoadXexImage(kImagePath))) return EXIT_FAILURE;
  system::XLiveWebClient::Get().LogStatus(true);

  const auto main_thread = runtime.PrepareModuleLaunch();
  main_thread->Resume();
  while (!is_closing &&
         thread::Wait(main_thread->HostWaitHandle(), false, 10) == thread::WaitOutcome::kTimedOut) {
  }
  runtime.kernel_state()->TerminateTitle();
  return EXIT_SUCCESS;
}
