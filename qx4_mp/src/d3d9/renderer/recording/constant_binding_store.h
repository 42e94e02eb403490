// Where the guest has last written each shader constant of a device.
//
// Its library can hand out a place in the ring for constants, and these never pass through the
// device's own copy. Such a binding holds until the constant is set the ordinary way again.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/guest_library.h"

namespace qx4::d3d9 {

class ConstantBindingStore {
 public:
  // Any thread. The store itself belongs to the one that draws with the device.
  static ConstantBindingStore& Find(uint32_t device);
  // Whether a store was asked for. Its library has then drawn with it, or set constants.
  static bool IsKnownDevice(uint32_t address);

  void RecordBinding(Stage stage, uint32_t first, uint32_t count, uint32_t address);
  void ClearDirty(Stage stage, uint64_t dirty_mask);

  // 0: the value is in the device's copy.
  uint32_t address(Stage stage, uint32_t constant) const { return addresses_[stage][constant]; }
  uint64_t change_count() const { return change_count_; }

 private:
  PerStage<std::array<uint32_t, kConstantCount>> addresses_{};
  uint64_t change_count_ = 0;
};

}  // namespace qx4::d3d9
