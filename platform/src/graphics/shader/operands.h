// What instructions read and write: registers and constants, as the bits or numbers that they see.
#pragma once

#include <vector>

#include "shader/program.h"
#include "shader/resources.h"
#include "shader/spirv_builder.h"
#include "shader/stage_interface.h"

namespace platform::shader {

enum class Kind : uint8_t { kBits, kFloat, kInt, kUint, kBool };

class Operands {
 public:
  Operands(SpirvBuilder& builder, const Program& program, Resources& resources,
           const StageInterface& interface);

  // The components that `mask` names, with the operand's modifiers.
  Id Read(const Operand& operand, uint8_t mask, Kind kind);
  // `value` has a component for each that the destination writes.
  void Write(const Operand& destination, Id value, Kind kind, bool saturate = false);

  Id IndexValue(const Index& index);
  Id TypeOf(Kind kind, uint32_t components);
  Id Cast(Id value, Kind from, Kind to, uint32_t components);

 private:
  Id ArrayElement(Id array, const Index& index, uint32_t length);
  Id Variable(const Operand& operand);
  Id Modify(const Operand& operand, Id value, Kind kind, uint32_t count);

  SpirvBuilder& b_;
  const Program& program_;
  Resources& resources_;
  const StageInterface& interface_;
  std::vector<Id> temps_;
  std::vector<Id> indexable_temps_;
};

}  // namespace platform::shader
