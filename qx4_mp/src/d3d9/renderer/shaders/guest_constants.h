// The values of a stage's constants, as the guest's GPU would have them for the next draw.
//
// A constant is one of the bound shader's literals, or lies where the guest has bound it, or in the
// device's copy.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "d3d9/guest_shader.h"
#include "recording/constant_binding_store.h"

namespace qx4::d3d9 {

class GuestConstants {
 public:
  GuestConstants(const GuestDevice& device, const ConstantBindingStore& bindings, Stage stage);

  Vector Read(uint32_t constant);
  // Null when it is none.
  const GuestVector* FindLiteral(uint32_t constant) const;

  uint32_t shader_object() const { return shader_object_; }
  uint32_t literal_range_count() const { return literal_range_count_; }

 private:
  struct LiteralRange {
    uint32_t first;  // counted across both stages
    uint32_t count;
    const GuestVector* values;
  };

  void ReadShaderLiteralRanges();
  const GuestVector* FindBound(uint32_t constant);

  const GuestDevice& device_;
  const ConstantBindingStore& bindings_;
  const Stage stage_;
  const uint32_t shader_object_;
  std::array<LiteralRange, 16> literal_ranges_;
  uint32_t literal_range_count_ = 0;
  uint32_t readable_page_ = UINT32_MAX;  // bindings come in runs, and asking takes a lock
};

}  // namespace qx4::d3d9
