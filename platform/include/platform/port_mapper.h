// UDP ports that the network's router forwards to this machine, through UPnP.
//
// The first call searches the local network for the router, which takes a second, and as long as
// what answers takes to describe itself. Calls last as long as the router takes, but fail at once
// when the calling thread has to end.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/http.h"

namespace platform {

// For one thread at a time.
class PortMapper {
 public:
  struct Outcome {
    bool succeeded = false;
    uint32_t error = 0;  // the router's, or its HTTP status when it gave none; 0 without an answer
  };
  static constexpr uint32_t kPortIsTaken = 718;

  // To the same port of `client`, a dotted address. The router forgets it after the lease, unless
  // it knows only endless ones. Adding it again begins another.
  Outcome Add(uint16_t port, const std::string& client, const std::string& description,
              std::chrono::seconds lease);
  Outcome Remove(uint16_t port);
  // Whom the port leads to: a dotted address, or nothing when the router does not say.
  std::string FindClient(uint16_t port);

 private:
  // Where a router takes requests about mappings.
  struct Service {
    std::string address;
    std::string url;
    std::string type;
  };
  using Arguments = std::vector<std::pair<const char*, std::string>>;

  static Arguments PortArguments(uint16_t port);
  std::optional<Service> Search();
  std::vector<Service> ReadDescription(const std::string& address, const std::string& url);
  HttpResponse Send(const Service& service, const char* action, const Arguments& arguments);
  HttpResponse Ask(const char* action, const Arguments& arguments);

  HttpClient http_{"UPnP/1.1"};
  std::optional<Service> service_;
  std::chrono::steady_clock::time_point next_search_;
};

}  // namespace platform
