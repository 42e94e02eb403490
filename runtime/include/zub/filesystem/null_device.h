// The raw partitions that nothing else serves: they read as zeros and take every write.
#pragma once

#include "zub/filesystem/device.h"

namespace zub::filesystem {

class NullDevice : public Device {
 public:
  using Device::Device;

  bool Initialize() override { return true; }
  std::shared_ptr<Entry> ResolvePath(std::string_view path) override;
};

}  // namespace zub::filesystem
