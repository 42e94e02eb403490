/*
 * The UI thread handles one desktop event at a time until the loop is quit; a failed wait quits it
 * with exit code 1.
 */
#include "host_app_context.h"

namespace zub::ui {

int HostAppContext::RunMessagePump() {
  using Outcome = platform::Desktop::Outcome;
  while (!quitting()) {
    switch (desktop_->WaitEvent()) {
      case Outcome::kDelivered:
        break;
      case Outcome::kWoken:
        RunPendingUIFunctions(false);
        break;
      case Outcome::kQuit:
        QuitUILoop();
        break;
      case Outcome::kFailed:
        QuitUILoop(1);
        break;
    }
  }
  return exit_code();
}

}  // namespace zub::ui
