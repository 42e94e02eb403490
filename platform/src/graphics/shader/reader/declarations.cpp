/*
 * Records one declaration of a shader in its Program. ReadDeclaration gets the opcode token and a
 * stream from which the declaration's other tokens are taken, and offers the token to three groups
 * in turn: registers, resources and settings of the stage. The first group that knows the opcode
 * reads its tokens and ends the search; false means that none did. The reader keeps no state of
 * its own between calls, so checks for repeated declarations look at what the Program already
 * holds, and its stage has to be set beforehand.
 */
#include "shader/reader/declarations.h"

#include <algorithm>

#include "shader/reader/operand_rules.h"

namespace platform::shader {
namespace {

// Both limits are inclusive: 4096 passes and 4097 fails. They bound counts that are taken directly
// from the stream.
constexpr uint32_t kMostTemps = 4096;
constexpr uint32_t kMostConstantVectors = 4096;

constexpr uint32_t Control(uint32_t token) { return token >> 11 & 0x1F; }

// The topology is cast from six bits, so it can hold numbers without an enumerator.
constexpr bool IsKnown(OutputTopology topology) {
  return topology == OutputTopology::kPointList || topology == OutputTopology::kLineStrip ||
         topology == OutputTopology::kTriangleStrip;
}

class DeclarationReader {
 public:
  DeclarationReader(TokenStream& tokens, Program& program) : tokens_(tokens), program_(program) {}

  // A group that does not know the opcode returns false before it takes a token, so the next one
  // finds the stream unchanged.
  bool Read(uint32_t token) {
    return ReadRegisters(token) || ReadResources(token) || ReadStageSettings(token);
  }

 private:
  bool ReadRegisters(uint32_t token) {
    switch (OpcodeOf(token)) {
      case Opcode::kDclTemps:
        if (program_.temps) tokens_.Fail("the temporaries are declared twice");
        program_.temps = tokens_.Next();
        if (program_.temps > kMostTemps) tokens_.Fail("too many temporaries");
        return true;
      case Opcode::kDclIndexableTemp: {
        const uint32_t id = tokens_.Next();
        const uint32_t registers = tokens_.Next();
        if (registers == 0 || registers > kMostTemps) {
          tokens_.Fail("a temporary array of a wrong size");
        }
        program_.indexable_temps.push_back({id, registers});
        return true;
      }
      case Opcode::kDclInput:
      case Opcode::kDclInputSgv:
      case Opcode::kDclInputSiv:
        DeclareRegister(program_.input_masks, Interpolation::kConstant);
        return true;
      case Opcode::kDclInputPs:
      case Opcode::kDclInputPsSgv:
      case Opcode::kDclInputPsSiv:
        // The mode is the lowest three bits of the control field, and Interpolation has a value
        // for each of the eight results.
        DeclareRegister(program_.input_masks, static_cast<Interpolation>(Control(token) & 7));
        return true;
      case Opcode::kDclOutput:
      case Opcode::kDclOutputSiv:
        DeclareRegister(program_.output_masks, Interpolation::kUndefined);
        return true;
      default:
        return false;
    }
  }

  bool ReadResources(uint32_t token) {
    switch (OpcodeOf(token)) {
      case Opcode::kDclConstantBuffer:
        ReadResource({.registers = RegisterClass::kConstantBuffer});
        return true;
      case Opcode::kDclSampler:
        ReadResource({.registers = RegisterClass::kSampler});
        return true;
      case Opcode::kDclResourceRaw:
        ReadResource({.registers = RegisterClass::kResource, .raw = true});
        return true;
      case Opcode::kDclUavRaw:
        ReadResource({.registers = RegisterClass::kUnorderedAccess, .raw = true});
        return true;
      case Opcode::kDclResource:
        ReadResource({.registers = RegisterClass::kResource, .dimension = Dimension(token)});
        return true;
      case Opcode::kDclUavTyped: {
        constexpr uint32_t kRasterizerOrdered = 0x20000;
        const bool is_ordered = token & kRasterizerOrdered;
        if (is_ordered && program_.stage != Stage::kPixel) {
          tokens_.Fail("only pixels have an order");
        }
        // The dimension comes from bits 11 to 15 and the order flag from bit 17 of the same token,
        // so neither affects the other.
        ReadResource({.registers = RegisterClass::kUnorderedAccess,
                      .is_ordered = is_ordered,
                      .dimension = Dimension(token)});
        return true;
      }
      default:
        return false;
    }
  }

  bool ReadStageSettings(uint32_t token) {
    switch (OpcodeOf(token)) {
      case Opcode::kDclGlobalFlags:
        // Keeps bits 11 to 23 where they are, so that masks such as kForceEarlyDepthStencil apply
        // without a shift.
        program_.global_flags = token & 0x00FFF800;
        return true;
      case Opcode::kDclInputPrimitive:
        // Stored without a check; for a number that is no enumerator, InputVertexCount gives 0 in
        // a geometry shader.
        program_.input_primitive = static_cast<InputPrimitive>(token >> 11 & 0x3F);
        return true;
      case Opcode::kDclOutputTopology:
        program_.output_topology = static_cast<OutputTopology>(token >> 11 & 0x3F);
        if (!IsKnown(program_.output_topology)) tokens_.Fail("an unknown kind of output");
        return true;
      case Opcode::kDclMaxOutputVertexCount:
        program_.max_output_vertices = tokens_.Next();
        return true;
      case Opcode::kDclStream:
        // Counts as a declaration, but its operand is neither read nor kept.
        return true;
      case Opcode::kDclInputControlPointCount:
        program_.input_control_points = token >> 11 & 0x3F;
        return true;
      case Opcode::kDclTessellatorDomain:
        program_.domain = static_cast<TessellatorDomain>(token >> 11 & 3);
        return true;
      case Opcode::kDclThreadGroup:
        // Brings each size into 1 to 1024: 0 becomes 1 and 2000 becomes 1024.
        for (uint32_t& size : program_.thread_group) size = std::clamp(tokens_.Next(), 1u, 1024u);
        return true;
      default:
        return false;
    }
  }

  ViewDimension Dimension(uint32_t token) {
    switch (Control(token)) {
      case 1:
        return ViewDimension::kBuffer;
      case 3:
        return ViewDimension::k2D;
      case 4:
        return ViewDimension::k2DMultisampled;
      case 5:
        return ViewDimension::k3D;
      case 6:
        return ViewDimension::kCube;
      case 8:
        return ViewDimension::k2DArray;
      default:
        tokens_.Fail("an unknown kind of resource");
        return ViewDimension::kNone;
    }
  }

  // The caller fills in what the opcode token says. The remaining tokens have a fixed order, and
  // the component type and vector count are present for certain kinds only, so both conditions
  // below also keep the stream in step.
  void ReadResource(ResourceDeclaration resource) {
    const Operand range = tokens_.ReadOperand();
    if (range.dimensions != 3) return tokens_.Fail("a resource without a register range");
    resource.id = range.indices[0].value;
    resource.first_register = range.indices[1].value;
    resource.last_register = range.indices[2].value;
    if (resource.dimension != ViewDimension::kNone) resource.components = ReadComponentType();
    if (resource.registers == RegisterClass::kConstantBuffer) {
      resource.vectors = tokens_.Next();
      if (resource.vectors > kMostConstantVectors) tokens_.Fail("a constant buffer is too large");
    }
    resource.space = tokens_.Next();
    const auto& known = program_.resources;
    // Operands find a resource by class and id, so this pair must be unique; a sampler and a
    // texture may share an id.
    if (std::any_of(known.begin(), known.end(), [&](const ResourceDeclaration& other) {
          return other.registers == resource.registers && other.id == resource.id;
        })) {
      tokens_.Fail("a resource is declared twice");
    }
    const bool is_texture = resource.registers == RegisterClass::kResource && !resource.raw &&
                            resource.dimension != ViewDimension::kBuffer;
    // Registers 2 to 5 are a range, 2 to 2 is a single one. Constant buffers, raw views, typed
    // buffers and outputs have to be single.
    if (resource.is_range() && !is_texture && resource.registers != RegisterClass::kSampler) {
      tokens_.Fail("only textures and samplers come in ranges");
    }
    program_.resources.push_back(resource);
  }

  ComponentType ReadComponentType() {
    enum { kUnorm = 1, kSnorm = 2, kSint = 3, kUint = 4, kFloat = 5 };
    // Just the lowest four bits are looked at. Normalized values arrive in the shader as floats,
    // hence the shared result.
    switch (tokens_.Next() & 0xF) {
      case kUnorm:
      case kSnorm:
      case kFloat:
        return ComponentType::kFloat;
      case kSint:
        return ComponentType::kSint;
      case kUint:
        return ComponentType::kUint;
      default:
        tokens_.Fail("an unknown component type");
        return ComponentType::kNone;
    }
  }

  void DeclareRegister(std::array<uint8_t, kMostSignatureRegisters>& masks,
                       Interpolation interpolation) {
    const Operand operand = tokens_.ReadOperand();
    // Registers that belong to one stage are told apart first, since they have no number; each is
    // remembered as a bit at the position of its type.
    if (const std::optional<Stage> stage = StageOfSpecial(operand.type)) {
      if (stage != program_.stage) tokens_.Fail("a register of another stage is declared");
      program_.special_operands |= uint64_t{1} << static_cast<uint32_t>(operand.type);
      return;
    }
    if (operand.type != OperandType::kInput && operand.type != OperandType::kOutput) {
      return tokens_.Fail("a register of an unknown type is declared");
    }
    // With a vertex in front, as in v[3][2], the register is still the last index, here 2. An
    // operand without indices gets 32, the table's size, and fails the check below.
    const uint32_t number =
        operand.dimensions ? operand.indices[operand.dimensions - 1].value : masks.size();
    if (number >= masks.size()) return tokens_.Fail("a register number is too high");
    // Adds to the mask, because several declarations may each name some components of one
    // register: 0x1 and 0x6 make 0x7.
    masks[number] |= operand.mask;
    if (operand.type == OperandType::kInput) program_.interpolation[number] = interpolation;
  }

  TokenStream& tokens_;
  Program& program_;
};

}  // namespace

bool ReadDeclaration(uint32_t token, TokenStream& tokens, Program& program) {
  return DeclarationReader(tokens, program).Read(token);
}

}  // namespace platform::shader
