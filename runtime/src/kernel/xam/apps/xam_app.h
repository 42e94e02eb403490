// The system library's own app. Titles enumerate content through it.
#pragma once

#include "xam/apps/app_ids.h"
#include "zub/system/message_apps.h"

namespace zub::kernel::xam::apps {

class XamApp final : public system::xam::App {
 public:
  XamApp() : App(kXamAppId) {}

  X_HRESULT DispatchMessageSync(uint32_t message, uint32_t buffer, uint32_t length) override;
};

}  // namespace zub::kernel::xam::apps
