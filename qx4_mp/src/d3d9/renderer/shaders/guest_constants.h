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

// Where a shader object has the constants that it brings itself.
class ShaderLiterals {
 public:
  ShaderLiterals() = default;
  ShaderLiterals(uint32_t shader_object, Stage stage);

  // The value of a constant, null when it is no literal.
  const GuestVector* Find(uint32_t constant) const;

  uint32_t shader_object() const { return shader_object_; }
  uint32_t range_count() const { return range_count_; }

 private:
  struct Range {
    uint32_t first;  // in this stage; a literal of the other one wraps to a large number
    uint32_t count;
    const GuestVector* values;
  };

  uint32_t shader_object_ = 0;
  uint32_t range_count_ = 0;
  std::array<Range, 16> ranges_;
};

class GuestConstants {
 public:
  GuestConstants(const GuestDevice& device, const ConstantBindingStore& bindings,
                 const ShaderLiterals& literals, Stage stage)
      : device_(device), bindings_(bindings), literals_(literals), stage_(stage) {}

  Vector Read(uint32_t constant);
  const ShaderLiterals& literals() const { return literals_; }

 private:
  const GuestVector* FindBound(uint32_t constant);

  const GuestDevice& device_;
  const ConstantBindingStore& bindings_;
  const ShaderLiterals& literals_;
  const Stage stage_;
  // The page that holds the last bound constant. Bound constants lie together, and looking up an
  // address takes a lock.
  uint32_t page_ = 0;
  const uint8_t* page_bytes_ = nullptr;
};

}  // namespace qx4::d3d9
