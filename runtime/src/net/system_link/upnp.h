// A socket's share in the router's mapping of a UDP port. In the background the router is kept
// forwarding every port that has a share.
#pragma once

#include <cstdint>

namespace zub::system {

class UpnpMapping {
 public:
  explicit UpnpMapping(uint16_t host_port);
  ~UpnpMapping();
  UpnpMapping(const UpnpMapping&) = delete;
  UpnpMapping& operator=(const UpnpMapping&) = delete;

 private:
  const uint16_t port_;
};

}  // namespace zub::system
