// UDP ports that the network's router forwards to this machine, through UPnP.
//
// The first call searches the local network for the router, which takes a second or two. Calls last
// as long as the router takes, but fail at once when the calling thread has to end.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace platform {

// For one thread at a time.
class PortMapper {
 public:
  struct Outcome {
    bool succeeded = false;
    uint32_t error = 0;  // the router's error number, negative when it gave none, 0 without router
  };
  static constexpr uint32_t kPortIsTaken = 718;

  PortMapper();

  // To the same port of `client`, a dotted address.
  Outcome Add(uint16_t port, const std::string& client, const std::string& description);
  Outcome Remove(uint16_t port);
  // Whom the port leads to: a dotted address, or nothing when the router does not say.
  std::string FindClient(uint16_t port);

 private:
  class Router;

  template <class Action>
  Outcome Ask(Action action);

  std::shared_ptr<Router> router_;
};

}  // namespace platform
