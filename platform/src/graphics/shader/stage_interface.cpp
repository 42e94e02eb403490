/*
 * Connects the registers of a translated program with the SPIR-V variables through which its stage
 * exchanges values. The constructor makes a private variable for each register in use and turns
 * signature elements and special operands into links, kept in inputs_ and outputs_. LoadInputs
 * emits code that brings each input link's value into its register as raw bits, and StoreOutputs
 * emits the way back with the type that the output variable has. The code of LoadInputs therefore
 * has to run before the program reads its registers, and that of StoreOutputs once the results are
 * final.
 */
#include "shader/stage_interface.h"

#include <algorithm>
#include <bit>

#include "shader/registers.h"

namespace platform::shader {

using spv::BuiltIn;
using spv::Decoration;
using spv::Op;
using spv::StorageClass;

namespace {

// A swizzle that moves nothing, for StoreOutputs, where the mask alone chooses.
constexpr std::array<uint8_t, 4> kInOrder{0, 1, 2, 3};

// Distances are treated apart throughout: links of one kind share a single array variable, so they
// are declared after the other links and copied one float at a time.
constexpr bool IsDistance(BuiltIn built_in) {
  return built_in == BuiltIn::ClipDistance || built_in == BuiltIn::CullDistance;
}

constexpr uint32_t Number(auto value) { return static_cast<uint32_t>(value); }

// What every stage that makes vertices has for them; Max: nothing.
constexpr BuiltIn VertexBuiltIn(SystemValue value) {
  switch (value) {
    case SystemValue::kPosition:
      return BuiltIn::Position;
    case SystemValue::kClipDistance:
      return BuiltIn::ClipDistance;
    case SystemValue::kCullDistance:
      return BuiltIn::CullDistance;
    default:
      return BuiltIn::Max;
  }
}

// `masks`: the components that the code names, by register.
bool IsUsed(const SignatureElement& element, std::span<const uint8_t> masks) {
  // The range is tested first, so an element whose number is not that of a register counts as
  // unused. One common component is enough: mask 0b0011 is used by code that names 0b0010.
  return element.register_index < masks.size() && masks[element.register_index] & element.mask;
}

// The system values that DeclareInput knows how to provide, by stage. Others are refused, so a new
// case there needs one here as well.
constexpr bool CanRead(Stage stage, SystemValue value) {
  switch (value) {
    case SystemValue::kNone:
      return true;
    case SystemValue::kPosition:
    case SystemValue::kClipDistance:
    case SystemValue::kCullDistance:
      return stage != Stage::kVertex;
    case SystemValue::kVertexId:
      return stage == Stage::kVertex;
    case SystemValue::kIsFrontFace:
    case SystemValue::kSampleIndex:
      return stage == Stage::kPixel;
    default:
      return false;
  }
}

}  // namespace

// Returns an empty string if the interface can be built. The constructor of StageInterface makes
// no such test and has no way to report a failure, so this belongs before it.
std::string CheckInterface(const Container& container, const Program& program) {
  const auto declares_none = [](const auto& masks) {
    return std::all_of(masks.begin(), masks.end(), [](uint8_t mask) { return mask == 0; });
  };
  if (program.stage == Stage::kCompute) {
    // The thread's number does not count here, as it is a special operand and not a signature
    // register.
    const bool is_alone = declares_none(program.input_masks) && declares_none(program.output_masks);
    return is_alone ? "" : "a compute shader has registers of a stage";
  }
  const bool fits = std::all_of(container.inputs.begin(), container.inputs.end(),
                                [&](const SignatureElement& element) {
                                  // An element that the code never names may have a system value
                                  // that cannot be read, because no variable is declared for it.
                                  return !IsUsed(element, program.input_masks) ||
                                         CanRead(program.stage, element.system_value);
                                });
  return fits ? "" : "the stage has no such system value";
}

StageInterface::StageInterface(SpirvBuilder& builder, const Container& container,
                               const Program& program)
    : b_(builder), program_(program) {
  // The registers follow from what the code names, not from the signature. One that no element
  // fills still exists, so that Register finds it.
  for (uint32_t i = 0; i < kMostSignatureRegisters; ++i) {
    if (program.input_masks[i]) NeedRegister(OperandType::kInput, i);
    if (program.output_masks[i]) NeedRegister(OperandType::kOutput, i);
  }
  for (const SignatureElement& element : container.inputs) {
    if (IsUsed(element, program.input_masks)) DeclareInput(element);
  }
  for (const SignatureElement& element : container.outputs) {
    if (IsUsed(element, program.output_masks)) DeclareOutput(element);
  }
  // These need the complete lists, since the length of an array is the sum over its links.
  DeclareDistances(StorageClass::Input, inputs_);
  DeclareDistances(StorageClass::Output, outputs_);
  DeclareSpecialInputs();
  DeclareSpecialOutputs();
}

Id StageInterface::Register(OperandType type, uint32_t number) const {
  // Throws for a register that NeedRegister has not made.
  return registers_.at({type, number});
}

void StageInterface::NeedRegister(OperandType type, uint32_t number) {
  // Registers have no type of their own: they hold four unsigned words, and floats and signed
  // integers are kept as their bits.
  Id content = b_.Uint(4);
  if (type == OperandType::kInput && program_.HasInputVertices()) {
    // In a stage that reads several vertices, an input register has a copy for each of them, with
    // the vertex as the first index.
    content = b_.Array(content, program_.InputVertexCount());
  }
  registers_[{type, number}] = b_.Global(StorageClass::Private, content);
}

Id StageInterface::ComponentVector(ComponentType components, uint32_t count) {
  switch (components) {
    case ComponentType::kFloat:
      return b_.Float(count);
    case ComponentType::kSint:
      return b_.Int(count);
    default:
      return b_.Uint(count);
  }
}

Id StageInterface::NewVariable(StorageClass storage, Id type, BuiltIn built_in) {
  const Id variable = b_.Global(storage, type);
  // Max stands for a variable that is not built in. DeclareLink gives such a variable its location
  // instead.
  if (built_in != BuiltIn::Max) b_.Decorate(variable, Decoration::BuiltIn, {Number(built_in)});
  return variable;
}

// What is not built in travels in the location that has its register's number.
Id StageInterface::DeclareLink(StorageClass storage, Id type, const Link& link) {
  const Id variable = NewVariable(storage, type, link.built_in);
  if (link.built_in != BuiltIn::Max) return variable;
  b_.Decorate(variable, Decoration::Location, {link.register_index});
  // Lets several elements share a location. A mask of 0b1100 starts at component 2, while one that
  // starts at 0 needs no decoration. The mask is not empty, as IsUsed has found a component in it.
  if (const uint32_t first = std::countr_zero(link.mask)) {
    b_.Decorate(variable, Decoration::Component, {first});
  }
  return variable;
}

void StageInterface::DeclareInput(const SignatureElement& element) {
  Link link{OperandType::kInput, element.register_index, element.mask, element.components,
            VertexBuiltIn(element.system_value)};
  // As many components as the mask has bits. The cases below replace the type where the built-in
  // value has a fixed one.
  Id type = ComponentVector(element.components, std::popcount(element.mask));
  switch (element.system_value) {
    case SystemValue::kPosition:
      // The pixel stage reads its place on the target, while other stages read the position that
      // an earlier stage wrote.
      if (program_.stage == Stage::kPixel) link.built_in = BuiltIn::FragCoord;
      break;
    case SystemValue::kVertexId:
      link.built_in = BuiltIn::VertexIndex;
      type = b_.Uint();
      break;
    case SystemValue::kIsFrontFace:
      link.built_in = BuiltIn::FrontFacing;
      // A bool in SPIR-V, whatever the signature says. LoadBits turns it into a word.
      type = b_.Bool();
      break;
    case SystemValue::kSampleIndex:
      link.built_in = BuiltIn::SampleId;
      runs_per_sample_ = true;
      break;
    default:
      break;
  }
  // The array of a distance is not known yet. Its link goes into the list without a variable, and
  // DeclareDistances fills that in.
  if (!IsDistance(link.built_in)) {
    if (program_.HasInputVertices()) type = b_.Array(type, program_.InputVertexCount());
    link.variable = DeclareLink(StorageClass::Input, type, link);
    if (program_.stage == Stage::kPixel) Interpolate(link.variable, element);
  }
  inputs_.push_back(link);
}

void StageInterface::Interpolate(Id variable, const SignatureElement& element) {
  const Interpolation mode = program_.interpolation[element.register_index];
  const bool per_sample =
      mode == Interpolation::kLinearSample || mode == Interpolation::kLinearNoPerspectiveSample;
  // Noted before the returns below, so a position with such a mode also makes the shader run for
  // each sample.
  if (per_sample) runs_per_sample_ = true;
  if (element.system_value != SystemValue::kNone) {
    // Integer inputs of a pixel shader must be flat. Other system values get no decoration,
    // whatever their mode.
    if (element.components != ComponentType::kFloat) b_.Decorate(variable, Decoration::Flat);
    return;
  }
  if (mode == Interpolation::kConstant || element.components != ComponentType::kFloat) {
    b_.Decorate(variable, Decoration::Flat);
    return;
  }
  // Relies on the order of the enumeration: the modes from kLinearNoPerspective on have no
  // perspective, except kLinearSample, which stands among them.
  if (mode >= Interpolation::kLinearNoPerspective && mode != Interpolation::kLinearSample) {
    b_.Decorate(variable, Decoration::NoPerspective);
  }
  if (mode == Interpolation::kLinearCentroid ||
      mode == Interpolation::kLinearNoPerspectiveCentroid) {
    b_.Decorate(variable, Decoration::Centroid);
  }
  if (per_sample) b_.Decorate(variable, Decoration::Sample);
}

void StageInterface::DeclareOutput(const SignatureElement& element) {
  const bool is_pixel = program_.stage == Stage::kPixel;
  Link link{OperandType::kOutput, element.register_index, element.mask, element.components,
            is_pixel ? BuiltIn::Max : VertexBuiltIn(element.system_value)};
  if (!IsDistance(link.built_in)) {
    const Id type = ComponentVector(element.components, std::popcount(element.mask));
    link.variable = DeclareLink(StorageClass::Output, type, link);
    // Passes that draw the same again test their depths for being equal.
    if (link.built_in == BuiltIn::Position) b_.Decorate(link.variable, Decoration::Invariant);
  }
  outputs_.push_back(link);
}

// A stage has one array of clip distances and one of cull distances, in the order of its elements.
void StageInterface::DeclareDistances(StorageClass storage, std::vector<Link>& links) {
  for (const BuiltIn built_in : {BuiltIn::ClipDistance, BuiltIn::CullDistance}) {
    uint32_t count = 0;
    for (Link& link : links) {
      if (link.built_in != built_in) continue;
      // Each link gets the next free stretch of the array: masks 0b1111 and 0b0011 start at 0 and
      // 4, and the array has 6 floats.
      link.first_distance = count;
      count += std::popcount(link.mask);
    }
    // Without distances of this kind there is neither a variable nor a capability that the driver
    // would have to support.
    if (count == 0) continue;
    b_.Capability(built_in == BuiltIn::ClipDistance ? spv::Capability::ClipDistance
                                                    : spv::Capability::CullDistance);
    Id type = b_.Array(b_.Float(), count);
    if (storage == StorageClass::Input && program_.HasInputVertices()) {
      // The vertex is the outer index and the distance the inner one, which is the order in which
      // LoadBits builds its path.
      type = b_.Array(type, program_.InputVertexCount());
    }
    const Id variable = NewVariable(storage, type, built_in);
    for (Link& link : links) {
      if (link.built_in == built_in) link.variable = variable;
    }
  }
}

void StageInterface::DeclareSpecialInputs() {
  const auto declare = [&](OperandType type, ComponentType components, uint8_t mask,
                           BuiltIn built_in, Id value_type) {
    if (!program_.Declares(type)) return;
    // A special operand has no number, so its register goes by 0 together with its own operand
    // type.
    NeedRegister(type, 0);
    const Id variable = NewVariable(StorageClass::Input, value_type, built_in);
    if (program_.stage == Stage::kPixel) b_.Decorate(variable, Decoration::Flat);
    inputs_.push_back({type, 0, mask, components, built_in, variable, 0});
  };
  // Mask 7 takes x, y and z.
  declare(OperandType::kDomainLocation, ComponentType::kFloat, 7, BuiltIn::TessCoord, b_.Float(3));
  declare(OperandType::kThreadId, ComponentType::kUint, 7, BuiltIn::GlobalInvocationId, b_.Uint(3));
  // The host's mask is an array of words. One element is declared, and LoadBits and StoreBits use
  // index 0.
  declare(OperandType::kInputCoverage, ComponentType::kSint, 1, BuiltIn::SampleMask,
          b_.Array(b_.Int(), 1));
}

void StageInterface::DeclareSpecialOutputs() {
  const auto declare = [&](OperandType type, ComponentType components, BuiltIn built_in,
                           Id value_type) {
    if (!program_.Declares(type)) return;
    NeedRegister(type, 0);
    outputs_.push_back({type, 0, 1, components, built_in,
                        NewVariable(StorageClass::Output, value_type, built_in), 0});
  };
  for (const OperandType depth : {OperandType::kOutputDepth, OperandType::kOutputDepthLessEqual}) {
    declare(depth, ComponentType::kFloat, BuiltIn::FragDepth, b_.Float());
    // A shader that writes its depth must say so with this mode. Both operands lead to the same
    // built-in value.
    if (program_.Declares(depth)) b_.ExecutionMode(spv::ExecutionMode::DepthReplacing);
  }
  declare(OperandType::kOutputCoverage, ComponentType::kSint, BuiltIn::SampleMask,
          b_.Array(b_.Int(), 1));
  // Asked for only when the program writes a stencil value, so other shaders do not depend on the
  // extension.
  if (program_.Declares(OperandType::kOutputStencil)) {
    b_.Capability(spv::Capability::StencilExportEXT);
    b_.Extension("SPV_EXT_shader_stencil_export");
    b_.ExecutionMode(spv::ExecutionMode::StencilRefReplacingEXT);
  }
  declare(OperandType::kOutputStencil, ComponentType::kSint, BuiltIn::FragStencilRefEXT, b_.Int());
}

// Gives a pointer to a part of a variable. `type` is the type of what the path leads to, not that
// of the variable; with an empty path the variable already is that pointer.
Id StageInterface::At(StorageClass storage, Id variable, Id type, const Path& path) {
  if (path.empty()) return variable;
  Words operands{variable};
  // An access chain takes the ids of constants as its indices, not plain numbers.
  for (uint32_t index : path) operands.push_back(b_.Constant(index));
  return b_.Emit(Op::OpAccessChain, b_.Pointer(storage, type), operands);
}

// The link's value as one unsigned integer for each component of its mask.
Id StageInterface::LoadBits(const Link& link, Path path) {
  const uint32_t count = std::popcount(link.mask);
  // Holds `path` by reference, so a case below can lengthen it before loading. The path itself is
  // LoadBits's own copy, and the caller's stays as it was.
  const auto load = [&](Id type) {
    return b_.Emit(Op::OpLoad, type, {At(StorageClass::Input, link.variable, type, path)});
  };
  switch (link.built_in) {
    case BuiltIn::FrontFacing:
      // Registers know no bool: true becomes a word of ones and false becomes 0.
      return b_.Emit(Op::OpSelect, b_.Uint(),
                     {load(b_.Bool()), b_.Constant(kAllOnes), b_.Constant(0u)});
    case BuiltIn::VertexIndex: {
      // The documented number does not count what the draw begins with.
      b_.Capability(spv::Capability::DrawParameters);
      const Id base = NewVariable(StorageClass::Input, b_.Uint(), BuiltIn::BaseVertex);
      // In a draw that begins at vertex 100, the sixth vertex has index 105 here, and the register
      // gets 5.
      return b_.Emit(Op::OpISub, b_.Uint(),
                     {load(b_.Uint()), b_.Emit(Op::OpLoad, b_.Uint(), {base})});
    }
    case BuiltIn::FragCoord: {
      // The host gives 1 / w here, the documented value is w.
      const Id position = load(b_.Float(4));
      const Id w = b_.Emit(Op::OpCompositeExtract, b_.Float(), {position, 3});
      const Id inverse = b_.Emit(Op::OpFDiv, b_.Float(), {b_.Constant(1.0f), w});
      // x, y and z stay as they are, and just the fourth component is exchanged: 0.25 becomes 4.
      const Id fixed = b_.Emit(Op::OpCompositeInsert, b_.Float(4), {inverse, position, 3});
      return b_.Emit(Op::OpBitcast, b_.Uint(4), {fixed});
    }
    case BuiltIn::SampleMask:
      path.push_back(0);
      return b_.Emit(Op::OpBitcast, b_.Uint(), {load(b_.Int())});
    case BuiltIn::ClipDistance:
    case BuiltIn::CullDistance: {
      Words distances;
      for (uint32_t i = 0; i < count; ++i) {
        // The path may already hold a vertex, so the distance is added behind it and taken off
        // again for the next one. A link that starts at 4 with two components reads elements 4 and
        // 5.
        path.push_back(link.first_distance + i);
        distances.push_back(b_.Emit(Op::OpBitcast, b_.Uint(), {load(b_.Float())}));
        path.pop_back();
      }
      return b_.Construct(b_.Uint(count), distances);
    }
    default: {
      const Id value = load(ComponentVector(link.components, count));
      // Already in the type of the register, so no cast is needed.
      if (link.components == ComponentType::kUint) return value;
      return b_.Emit(Op::OpBitcast, b_.Uint(count), {value});
    }
  }
}

void StageInterface::LoadInputs() {
  for (const Link& link : inputs_) {
    const Id variable = Register(link.register_type, link.register_index);
    // Special inputs such as the domain location exist once, even in a stage whose input registers
    // are arrays of vertices.
    if (link.register_type != OperandType::kInput || !program_.HasInputVertices()) {
      WriteComponents(b_, variable, link.mask, LoadBits(link, {}));
      continue;
    }
    // The loop runs while the module is built, so the shader gets a separate copy of the code for
    // each vertex.
    for (uint32_t vertex = 0; vertex < program_.InputVertexCount(); ++vertex) {
      const Id element = At(StorageClass::Private, variable, b_.Uint(4), {vertex});
      WriteComponents(b_, element, link.mask, LoadBits(link, {vertex}));
    }
  }
}

// The code goes into the block that is open at the call. Each link loads the whole register and
// takes the components of its mask, so elements that share a register are stored separately.
void StageInterface::StoreOutputs() {
  for (const Link& link : outputs_) {
    const Id value =
        b_.Emit(Op::OpLoad, b_.Uint(4), {Register(link.register_type, link.register_index)});
    StoreBits(link, SelectComponents(b_, value, link.mask, kInOrder));
  }
}

void StageInterface::StoreBits(const Link& link, Id bits) {
  const uint32_t count = std::popcount(link.mask);
  if (IsDistance(link.built_in)) {
    // The array may also hold distances of other links, so this writes just the elements from
    // first_distance on.
    for (uint32_t i = 0; i < count; ++i) {
      const Id distance =
          b_.Emit(Op::OpBitcast, b_.Float(), {b_.Extract(b_.Uint(), bits, count, i)});
      b_.EmitVoid(Op::OpStore,
                  {At(StorageClass::Output, link.variable, b_.Float(), {link.first_distance + i}),
                   distance});
    }
    return;
  }
  const Id type = ComponentVector(link.components, count);
  const Path path = link.built_in == BuiltIn::SampleMask ? Path{0} : Path{};
  // The builder gives equal types the same id, so comparing ids tells whether the bits already
  // have the type of the variable.
  const Id value = type == b_.Uint(count) ? bits : b_.Emit(Op::OpBitcast, type, {bits});
  b_.EmitVoid(Op::OpStore, {At(StorageClass::Output, link.variable, type, path), value});
}

}  // namespace platform::shader
