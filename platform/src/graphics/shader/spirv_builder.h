// Writes a SPIR-V module: its sections side by side, each type and constant once.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <span>
#include <spirv/unified1/spirv.hpp11>
#include <string_view>
#include <vector>

namespace platform::shader {

using Id = uint32_t;
using Words = std::vector<uint32_t>;

class SpirvBuilder {
 public:
  Id NewId() { return next_id_++; }

  void Capability(spv::Capability capability);
  void Extension(std::string_view name);
  void ExecutionMode(spv::ExecutionMode mode, std::initializer_list<uint32_t> values = {});
  void Decorate(Id target, spv::Decoration decoration, std::initializer_list<uint32_t> values = {});
  void DecorateMember(Id type, uint32_t member, spv::Decoration decoration,
                      std::initializer_list<uint32_t> values = {});

  Id Void() { return Type(spv::Op::OpTypeVoid, {}); }
  Id Bool(uint32_t components = 1) { return Vector(Type(spv::Op::OpTypeBool, {}), components); }
  Id Uint(uint32_t components = 1) { return Vector(Type(spv::Op::OpTypeInt, {32, 0}), components); }
  Id Int(uint32_t components = 1) { return Vector(Type(spv::Op::OpTypeInt, {32, 1}), components); }
  Id Float(uint32_t components = 1) { return Vector(Type(spv::Op::OpTypeFloat, {32}), components); }
  Id Array(Id element, uint32_t length);
  Id Pointer(spv::StorageClass storage, Id type);

  // The same type each time for the same operands.
  Id Type(spv::Op op, std::initializer_list<uint32_t> operands);
  // A type of its own each time, to be decorated.
  Id NewType(spv::Op op, std::span<const uint32_t> operands);

  Id ConstantBool(bool value);
  Id Constant(uint32_t value, uint32_t components = 1);
  Id Constant(int32_t value, uint32_t components = 1);
  Id Constant(float value, uint32_t components = 1);
  Id ConstantVector(std::span<const uint32_t> values);  // of uint
  Id ConstantComposite(Id type, const Words& parts) {
    return parts.size() == 1 ? parts[0] : NewConstant(spv::Op::OpConstantComposite, type, parts);
  }

  // A variable of the module. Inputs and outputs join the entry point's interface by themselves.
  Id Global(spv::StorageClass storage, Id type);
  // A variable of the current function.
  Id Local(Id type);

  // Instructions of the current function.
  Id Emit(spv::Op op, Id type, std::span<const uint32_t> operands);
  Id Emit(spv::Op op, Id type, std::initializer_list<uint32_t> operands) {
    return Emit(op, type, std::span(operands.begin(), operands.size()));
  }
  void EmitVoid(spv::Op op, std::initializer_list<uint32_t> operands) {
    Append(body_, op, std::span(operands.begin(), operands.size()));
  }
  void EmitVoid(spv::Op op, std::span<const uint32_t> operands) { Append(body_, op, operands); }
  // The set that OpExtInst instructions name.
  Id glsl() const { return glsl_; }
  Id Glsl(uint32_t instruction, Id type, std::initializer_list<uint32_t> operands);

  // A vector's part and a vector of parts; a vector of one component is the component itself.
  Id Extract(Id type, Id vector, uint32_t components, uint32_t index) {
    return components == 1 ? vector : Emit(spv::Op::OpCompositeExtract, type, {vector, index});
  }
  Id Construct(Id type, const Words& parts) {
    return parts.size() == 1 ? parts[0] : Emit(spv::Op::OpCompositeConstruct, type, parts);
  }

  // Blocks. A jump ends the one that is open; without one nothing is reached, and there is no jump.
  void BeginBlock(Id label);
  void Branch(Id target) { Jump(spv::Op::OpBranch, {target}); }
  void Return() { Jump(spv::Op::OpReturn, {}); }
  void Unreachable() { Jump(spv::Op::OpUnreachable, {}); }
  bool is_block_open() const { return is_block_open_; }

  // What `body` emits happens when the condition is true.
  template <class Body>
  void When(Id condition, Body&& body) {
    const Id inside = NewId();
    const Id after = NewId();
    EmitVoid(spv::Op::OpSelectionMerge, {after, 0});
    EmitVoid(spv::Op::OpBranchConditional, {condition, inside, after});
    BeginBlock(inside);
    body();
    Branch(after);
    BeginBlock(after);
  }

  // Functions without parameters and results.
  void BeginFunction(Id function);
  void EndFunction();

  Words Assemble(spv::ExecutionModel model, Id entry_point);

 private:
  static void Append(Words& section, spv::Op op, std::span<const uint32_t> operands);
  void Jump(spv::Op op, std::initializer_list<uint32_t> operands);
  Id Vector(Id scalar, uint32_t components);
  Id NewConstant(spv::Op op, Id type, const Words& values);
  Id Splat(Id type, Id scalar_type, uint32_t bits, uint32_t components);

  Id next_id_ = 1;
  Id glsl_ = NewId();
  std::map<Words, Id> globals_by_content_;
  std::vector<uint32_t> capabilities_;
  Words extensions_;
  Words execution_modes_;  // without the entry point, which is filled in at the end
  Words decorations_;
  Words globals_;
  Words interface_;
  Words functions_;
  Words body_;  // of the current function, after its variables
  Words locals_;
  Id current_function_ = 0;
  bool is_block_open_ = false;
};

}  // namespace platform::shader
