// The online service's base: signed on, behind an open router, without friends or invitations.
#pragma once

#include "xam/apps/app_ids.h"
#include "zub/system/message_apps.h"

namespace zub::kernel::xam::apps {

class XLiveBaseApp final : public system::xam::App {
 public:
  XLiveBaseApp() : App(kXLiveBaseAppId) {}

  X_HRESULT DispatchMessageSync(uint32_t message, uint32_t buffer, uint32_t length) override;
};

}  // namespace zub::kernel::xam::apps
