// A kernel that knows a web service, and what its tests have in common.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <nlohmann/json.hpp>
#include <string>

#include "await_background.h"
#include "captured_log.h"
#include "guest_kernel.h"
#include "netplay_service.h"
#include "set_flag.h"
#include "zub/core/flags.h"
#include "zub/net/session.h"
#include "zub/net/system_link.h"
#include "zub/net/web_client.h"

namespace zub::test {

using Json = nlohmann::json;

inline std::span<const uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

template <class Action>
double SecondsOf(Action action) {
  const auto start = std::chrono::steady_clock::now();
  action();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

class OnlineConsole {
 public:
  static constexpr uint64_t kXuid = 0xB100001122334455;

  OnlineConsole() {
    SetFlag("xlive_web_api_address", service.url());
    SetFlag("xlive_web_timeout_ms", "10000");
    SetFlag("xlive_web_bridge_broadcast_cache_ms", "30000");
  }
  ~OnlineConsole() {
    system::ShutdownBroadcastBridge();
    guest.kernel_state.reset();
    system::ShutdownUpnpMappings();
  }

  // It has four public slots and two private ones, and is not advertised yet.
  system::object_ref<system::XSession> NewSession(uint32_t flags = 0x21) {
    auto session = system::MakeObject<system::XSession>(kernel_state);
    session->CreateHostSession(flags, 4, 2, nullptr, nullptr);
    return session;
  }

  // Lets the service say that this is the machine's public address, and registers there.
  void GoOnline(const std::string& address = "203.0.113.7") {
    service.Script("GET whoami", 200, Json{{"address", address}}.dump());
    EXPECT_TRUE(client.GetStatus(true).connected);
    service.TakeRequests();
  }

  CapturedLog log;
  NetplayService service;
  GuestKernel guest = SignIn();
  system::KernelState* const kernel_state = guest.kernel_state.get();
  system::XLiveWebClient& client = system::XLiveWebClient::Get();

 private:
  static GuestKernel SignIn() {
    SetFlag("user_gamertag", "Ada");
    SetFlag("user_xuid", std::to_string(kXuid));
    return GuestKernel();
  }
};

}  // namespace zub::test
