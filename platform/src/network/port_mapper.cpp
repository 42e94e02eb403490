#include "platform/port_mapper.h"

#include <miniupnpc/miniupnpc.h>
#include <miniupnpc/upnpcommands.h>
#include <pthread.h>

#include <array>
#include <chrono>
#include <future>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

#include "platform/guest_code.h"

namespace platform {
namespace {

using Clock = std::chrono::steady_clock;

// Routers of the second version answer to it too. Every further kind would take another second.
constexpr char kGateway[] = "urn:schemas-upnp-org:device:InternetGatewayDevice:1";
constexpr int kSearchMillis = 1000;
constexpr unsigned char kSearchHops = 2;
constexpr auto kSearchPause = std::chrono::seconds(30);  // after one that found nothing
constexpr auto kEndingCheckPeriod = std::chrono::milliseconds(10);
constexpr char kProtocol[] = "UDP";
constexpr char kEndlessLease[] = "0";

// Where a router takes requests about mappings.
struct Service {
  std::string url;
  std::string type;
};

// A gateway counts even if it is not connected or stands behind another.
bool FindGateway(UPNPDev* devices, UPNPUrls& urls, IGDdatas& data) {
#if MINIUPNPC_API_VERSION >= 18
  constexpr int kLastKindOfGateway = 3;
  const int kind = UPNP_GetValidIGD(devices, &urls, &data, nullptr, 0, nullptr, 0);
#else
  constexpr int kLastKindOfGateway = 2;
  const int kind = UPNP_GetValidIGD(devices, &urls, &data, nullptr, 0);
#endif
  return kind >= 1 && kind <= kLastKindOfGateway && urls.controlURL;
}

std::optional<Service> SearchRouter() {
  int error;
  UPNPDev* const devices = upnpDiscoverDevice(kGateway, kSearchMillis, nullptr, nullptr,
                                              UPNP_LOCAL_PORT_ANY, 0, kSearchHops, &error);
  UPNPUrls urls{};
  IGDdatas data{};
  std::optional<Service> service;
  if (FindGateway(devices, urls, data)) service = Service{urls.controlURL, data.first.servicetype};
  FreeUPNPUrls(&urls);
  freeUPNPDevlist(devices);
  return service;
}

// The library puts texts into its requests as they are.
std::string EscapeForXml(const std::string& text) {
  std::string escaped;
  for (const char letter : text) {
    const bool is_markup = letter == '&' || letter == '<' || letter == '>';
    escaped += is_markup ? "&#" + std::to_string(letter) + ";" : std::string(1, letter);
  }
  return escaped;
}

}  // namespace

class PortMapper::Router {
 public:
  template <class Action>
  Outcome Ask(const Action& action) {
    const std::lock_guard lock(mutex_);
    if (!service_ && Clock::now() >= next_search_) {
      // The question is one datagram, and may get lost.
      for (int i = 0; i < 2 && !service_; ++i) service_ = SearchRouter();
      if (!service_) next_search_ = Clock::now() + kSearchPause;
    }
    if (!service_) return {};
    const int result = action(*service_);
    // A router that was restarted listens elsewhere.
    if (result < 0) service_.reset();
    return {result == UPNPCOMMAND_SUCCESS, static_cast<uint32_t>(result)};
  }

 private:
  std::mutex mutex_;
  std::optional<Service> service_;
  Clock::time_point next_search_;
};

PortMapper::PortMapper() : router_(std::make_shared<Router>()) {}

// Nothing interrupts the library. So it gets a thread that owns all it uses, and can be left
// behind.
template <class Action>
PortMapper::Outcome PortMapper::Ask(Action action) {
  if (IsEnding()) return {};
  std::packaged_task task(
      [router = router_, action = std::move(action)] { return router->Ask(action); });
  std::future<Outcome> outcome = task.get_future();
  std::thread([task = std::move(task)]() mutable {
    pthread_setname_np(pthread_self(), "Port mapper");
    task();
  }).detach();
  while (outcome.wait_for(kEndingCheckPeriod) != std::future_status::ready) {
    if (IsEnding()) return {};
  }
  return outcome.get();
}

PortMapper::Outcome PortMapper::Add(uint16_t port, const std::string& client,
                                    const std::string& description) {
  return Ask([port = std::to_string(port), client,
              description = EscapeForXml(description)](const Service& service) {
    return UPNP_AddPortMapping(service.url.c_str(), service.type.c_str(), port.c_str(),
                               port.c_str(), client.c_str(), description.c_str(), kProtocol,
                               nullptr, kEndlessLease);
  });
}

PortMapper::Outcome PortMapper::Remove(uint16_t port) {
  return Ask([port = std::to_string(port)](const Service& service) {
    return UPNP_DeletePortMapping(service.url.c_str(), service.type.c_str(), port.c_str(),
                                  kProtocol, nullptr);
  });
}

std::string PortMapper::FindClient(uint16_t port) {
  // The thread that asks may be left behind.
  const auto client = std::make_shared<std::array<char, 16>>();
  const Outcome outcome = Ask([port = std::to_string(port), client](const Service& service) {
    char client_port[6], description[80], is_enabled[4], lease[16];
    return UPNP_GetSpecificPortMappingEntry(service.url.c_str(), service.type.c_str(), port.c_str(),
                                            kProtocol, nullptr, client->data(), client_port,
                                            description, is_enabled, lease);
  });
  return outcome.succeeded ? client->data() : "";
}

}  // namespace platform
