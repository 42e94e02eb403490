/*
 * Gathers the sections of a SPIR-V module as separate word lists and joins them in the order that
 * the format demands. Types and constants pass through one map keyed by their content, so asking
 * again gives the id handed out before. The code of a function collects in body_ and its variables
 * in locals_ until EndFunction moves both to functions_, so one function is built at a time.
 * Assemble comes last, because the id bound and the entry point's interface are taken from what
 * has been gathered by then.
 */
#include "shader/spirv_builder.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace platform::shader {
namespace {

constexpr uint32_t kVersion = 0x00010600;

// The zeros that resize adds end the string and fill up its last word. One word more than size / 4
// is needed even when the length divides evenly: "main" takes two words, the second of them all
// zero.
void AppendString(Words& words, std::string_view text) {
  const size_t start = words.size();
  words.resize(start + text.size() / 4 + 1);
  std::memcpy(words.data() + start, text.data(), text.size());
}

}  // namespace

void SpirvBuilder::Append(Words& section, spv::Op op, std::span<const uint32_t> operands) {
  // The high half counts the words of the instruction including this one, the low half is the
  // opcode. Two operands give a count of 3.
  section.push_back(static_cast<uint32_t>(operands.size() + 1) << 16 | static_cast<uint32_t>(op));
  section.insert(section.end(), operands.begin(), operands.end());
}

void SpirvBuilder::Capability(spv::Capability capability) {
  const auto value = static_cast<uint32_t>(capability);
  // A capability is kept once, so code may ask for it wherever it uses the feature.
  if (std::find(capabilities_.begin(), capabilities_.end(), value) == capabilities_.end()) {
    capabilities_.push_back(value);
  }
}

void SpirvBuilder::Extension(std::string_view name) {
  Words words;
  AppendString(words, name);
  Append(extensions_, spv::Op::OpExtension, words);
}

void SpirvBuilder::ExecutionMode(spv::ExecutionMode mode, std::initializer_list<uint32_t> values) {
  // The 0 keeps the place of the entry point's id, which Assemble writes at index 1 of the
  // instruction.
  Words words{0, static_cast<uint32_t>(mode)};
  words.insert(words.end(), values);
  Append(execution_modes_, spv::Op::OpExecutionMode, words);
}

void SpirvBuilder::Decorate(Id target, spv::Decoration decoration,
                            std::initializer_list<uint32_t> values) {
  Words words{target, static_cast<uint32_t>(decoration)};
  words.insert(words.end(), values);
  Append(decorations_, spv::Op::OpDecorate, words);
}

void SpirvBuilder::DecorateMember(Id type, uint32_t member, spv::Decoration decoration,
                                  std::initializer_list<uint32_t> values) {
  Words words{type, member, static_cast<uint32_t>(decoration)};
  words.insert(words.end(), values);
  Append(decorations_, spv::Op::OpMemberDecorate, words);
}

Id SpirvBuilder::Type(spv::Op op, std::initializer_list<uint32_t> operands) {
  // The opcode leads the key, so types with equal operands but different opcodes stay apart, and
  // constants can share the map.
  Words content{static_cast<uint32_t>(op)};
  content.insert(content.end(), operands);
  // A key not seen before gets an entry of 0. Ids start at 1, so 0 can stand for not yet declared.
  Id& id = globals_by_content_[content];
  if (!id) id = NewType(op, std::span(operands.begin(), operands.size()));
  return id;
}

Id SpirvBuilder::NewType(spv::Op op, std::span<const uint32_t> operands) {
  const Id id = NewId();
  // A type instruction has no result type, so its own id is the first operand.
  Words words{id};
  words.insert(words.end(), operands.begin(), operands.end());
  Append(globals_, op, words);
  return id;
}

Id SpirvBuilder::Vector(Id scalar, uint32_t components) {
  return components == 1 ? scalar : Type(spv::Op::OpTypeVector, {scalar, components});
}

Id SpirvBuilder::Array(Id element, uint32_t length) {
  // The length is the id of a constant, not a number. Constant has to run before the array is
  // appended, so that its declaration comes first in globals_.
  return Type(spv::Op::OpTypeArray, {element, Constant(length)});
}

Id SpirvBuilder::Pointer(spv::StorageClass storage, Id type) {
  return Type(spv::Op::OpTypePointer, {static_cast<uint32_t>(storage), type});
}

Id SpirvBuilder::NewConstant(spv::Op op, Id type, const Words& values) {
  // The type is part of the key: an integer 0 and a float 0 have the same bits but need two
  // constants.
  Words content{static_cast<uint32_t>(op), type};
  content.insert(content.end(), values.begin(), values.end());
  Id& id = globals_by_content_[content];
  if (!id) {
    id = NewId();
    // The map holds its own copy of the key, so these words can be reused. The instruction wants
    // the type and then the id: {OpConstant, uint, 7} becomes {uint, id, 7}.
    content[0] = type;
    content[1] = id;
    Append(globals_, op, content);
  }
  return id;
}

Id SpirvBuilder::ConstantBool(bool value) {
  return NewConstant(value ? spv::Op::OpConstantTrue : spv::Op::OpConstantFalse, Bool(), {});
}

Id SpirvBuilder::Splat(Id type, Id scalar_type, uint32_t bits, uint32_t components) {
  const Id scalar = NewConstant(spv::Op::OpConstant, scalar_type, {bits});
  // With one component this is the scalar itself, which matches Vector giving the scalar type in
  // that case.
  return ConstantComposite(type, Words(components, scalar));
}

Id SpirvBuilder::Constant(uint32_t value, uint32_t components) {
  return Splat(Uint(components), Uint(), value, components);
}

Id SpirvBuilder::Constant(int32_t value, uint32_t components) {
  return Splat(Int(components), Int(), std::bit_cast<uint32_t>(value), components);
}

Id SpirvBuilder::Constant(float value, uint32_t components) {
  // Constants are told apart by their bits, not by comparing values, so 0.0f and -0.0f are two of
  // them.
  return Splat(Float(components), Float(), std::bit_cast<uint32_t>(value), components);
}

Id SpirvBuilder::ConstantVector(std::span<const uint32_t> values) {
  Words parts;
  for (uint32_t value : values) parts.push_back(Constant(value));
  return ConstantComposite(Uint(values.size()), parts);
}

Id SpirvBuilder::Global(spv::StorageClass storage, Id type) {
  const Id pointer = Pointer(storage, type);
  const Id id = NewId();
  const uint32_t words[] = {pointer, id, static_cast<uint32_t>(storage)};
  Append(globals_, spv::Op::OpVariable, words);
  // Private variables join the interface too, since a module of this version must list the globals
  // that its entry point uses, whatever their storage class.
  interface_.push_back(id);
  return id;
}

Id SpirvBuilder::Local(Id type) {
  const Id pointer = Pointer(spv::StorageClass::Function, type);
  const Id id = NewId();
  const uint32_t words[] = {pointer, id, static_cast<uint32_t>(spv::StorageClass::Function)};
  // SPIR-V wants a function's variables at the start of its first block. Kept apart from body_,
  // they can be asked for at any point of the code.
  Append(locals_, spv::Op::OpVariable, words);
  return id;
}

Id SpirvBuilder::Emit(spv::Op op, Id type, std::span<const uint32_t> operands) {
  const Id id = NewId();
  // The three words besides the operands are this one, the type and the result's id.
  body_.push_back(static_cast<uint32_t>(operands.size() + 3) << 16 | static_cast<uint32_t>(op));
  body_.push_back(type);
  body_.push_back(id);
  body_.insert(body_.end(), operands.begin(), operands.end());
  return id;
}

Id SpirvBuilder::Glsl(uint32_t instruction, Id type, std::initializer_list<uint32_t> operands) {
  Words words{glsl_, instruction};
  words.insert(words.end(), operands);
  return Emit(spv::Op::OpExtInst, type, words);
}

void SpirvBuilder::BeginBlock(Id label) {
  // This does not end the block before it. The caller jumps first, as When does with Branch.
  EmitVoid(spv::Op::OpLabel, {label});
  is_block_open_ = true;
}

void SpirvBuilder::Jump(spv::Op op, std::initializer_list<uint32_t> operands) {
  // A block must end with exactly one jump. When the body of a When has returned already, the
  // Branch that follows it finds no open block and writes nothing.
  if (is_block_open_) EmitVoid(op, operands);
  is_block_open_ = false;
}

void SpirvBuilder::BeginFunction(Id function) {
  current_function_ = function;
  // The first block counts as open although no label is in body_: EndFunction writes that label.
  is_block_open_ = true;
}

void SpirvBuilder::EndFunction() {
  // Ends the last block if the code has left it open, and writes nothing otherwise.
  Return();
  const Id type = Type(spv::Op::OpTypeFunction, {Void()});
  const uint32_t head[] = {Void(), current_function_, 0, type};
  Append(functions_, spv::Op::OpFunction, head);
  const uint32_t label[] = {NewId()};
  Append(functions_, spv::Op::OpLabel, label);
  // The variables go between the first label and the code.
  functions_.insert(functions_.end(), locals_.begin(), locals_.end());
  functions_.insert(functions_.end(), body_.begin(), body_.end());
  Append(functions_, spv::Op::OpFunctionEnd, {});
  locals_.clear();
  body_.clear();
}

Words SpirvBuilder::Assemble(spv::ExecutionModel model, Id entry_point) {
  // The fourth word is the bound, which is greater than each id in the module. Ids taken after
  // this would lie outside it.
  Words module{spv::MagicNumber, kVersion, 0, next_id_, 0};
  for (uint32_t capability : capabilities_) {
    Append(module, spv::Op::OpCapability, {&capability, 1});
  }
  module.insert(module.end(), extensions_.begin(), extensions_.end());

  Words import{glsl_};
  AppendString(import, "GLSL.std.450");
  Append(module, spv::Op::OpExtInstImport, import);

  const auto physical = static_cast<uint32_t>(spv::Capability::PhysicalStorageBufferAddresses);
  // The addressing model has to agree with the capability, so it follows from whether the code
  // asked for addresses.
  const bool uses_addresses =
      std::find(capabilities_.begin(), capabilities_.end(), physical) != capabilities_.end();
  const uint32_t memory_model[] = {
      static_cast<uint32_t>(uses_addresses ? spv::AddressingModel::PhysicalStorageBuffer64
                                           : spv::AddressingModel::Logical),
      static_cast<uint32_t>(spv::MemoryModel::GLSL450)};
  Append(module, spv::Op::OpMemoryModel, memory_model);

  Words entry{static_cast<uint32_t>(model), entry_point};
  AppendString(entry, "main");
  entry.insert(entry.end(), interface_.begin(), interface_.end());
  Append(module, spv::Op::OpEntryPoint, entry);
  // Each instruction's first word holds its length, which leads to the next one. A mode without
  // values takes three words, so a second one starts at 3 and its entry point goes to 4.
  for (size_t i = 0; i < execution_modes_.size(); i += execution_modes_[i] >> 16) {
    execution_modes_[i + 1] = entry_point;
  }

  // The format fixes this order: modes, decorations, types with constants and variables, then
  // functions.
  for (const Words* section : {&execution_modes_, &decorations_, &globals_, &functions_}) {
    module.insert(module.end(), section->begin(), section->end());
  }
  return module;
}

}  // namespace platform::shader
