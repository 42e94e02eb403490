// The title's online layer: its sessions, what it says of its user, and its searches.
//
// Whatever concerns other players goes to the web service too, on the calling thread. That the
// service fails is no failure of a message.
#pragma once

#include "xam/apps/app_ids.h"
#include "xam/apps/xgi_searches.h"
#include "zub/system/message_apps.h"

namespace zub::kernel::xam::apps {

class XgiApp final : public system::xam::App {
 public:
  XgiApp() : App(kXgiAppId) {}

  X_HRESULT DispatchMessageSync(uint32_t message, uint32_t buffer, uint32_t length) override;

 private:
  xgi::SessionSearches searches_;
};

}  // namespace zub::kernel::xam::apps
