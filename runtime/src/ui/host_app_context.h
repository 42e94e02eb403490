// The UI thread's context on the host's desktop: its loop delivers window events and queued calls.
#pragma once

#include <memory>

#include "platform/window.h"
#include "zub/ui/app_context.h"

namespace zub::ui {

class HostAppContext final : public WindowedAppContext {
 public:
  explicit HostAppContext(std::unique_ptr<platform::Desktop> desktop)
      : desktop_(std::move(desktop)) {}
  ~HostAppContext() override { QuitUILoop(); }

  platform::Desktop& desktop() { return *desktop_; }

  // Until the loop is quit. The program's exit code.
  int RunMessagePump();

 protected:
  void WakeUILoop() override { desktop_->Wake(); }
  void QuitPlatformLoop() override { desktop_->Quit(); }

 private:
  const std::unique_ptr<platform::Desktop> desktop_;
};

}  // namespace zub::ui
