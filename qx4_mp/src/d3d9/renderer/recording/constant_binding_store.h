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
  // Any thread may call this. The store itself belongs to the thread that draws with the device.
  static ConstantBindingStore& Find(uint32_t device);
  // Whether Find was called for this address: then the guest's library has drawn with the device,
  // or set its constants.
  static bool IsKnownDevice(uint32_t address);

  void RecordBinding(Stage stage, uint32_t first, uint32_t count, uint32_t address);
  void ClearDirty(Stage stage, uint64_t dirty_mask);

  // Where the guest has bound the constant. 0 when the value is in the device's own copy.
  uint32_t address(Stage stage, uint32_t constant) const { return addresses_[stage][constant]; }
  uint64_t change_count() const { return change_count_; }

 private:
  PerStage<std::array<uint32_t, kConstantCount>> addresses_{};
  uint64_t change_count_ = 0;
};

}  // namespace qx4::d3d9
