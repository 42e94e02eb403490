#include "shader/program.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "shader/reader/declarations.h"
#include "shader/reader/nesting.h"
#include "shader/reader/operand_rules.h"
#include "shader/reader/token_stream.h"

namespace platform::shader {
namespace {

constexpr int8_t SignedNibble(uint32_t value) {
  return static_cast<int8_t>(static_cast<int32_t>(value << 28) >> 28);
}

constexpr RegisterClass ClassOf(OperandType type) {
  switch (type) {
    case OperandType::kConstantBuffer:
      return RegisterClass::kConstantBuffer;
    case OperandType::kUnorderedAccess:
      return RegisterClass::kUnorderedAccess;
    case OperandType::kSampler:
      return RegisterClass::kSampler;
    default:
      return RegisterClass::kResource;
  }
}

class Reader {
 public:
  Reader(std::span<const uint32_t> instructions, Program& program)
      : tokens_(instructions, program), program_(program) {}

  std::string Run() {
    while (tokens_.NextInstruction()) {
      const uint32_t token = tokens_.Next();
      if (OpcodeOf(token) == Opcode::kCustomData) continue;
      if (!ReadDeclaration(token, tokens_, program_)) ReadCode(token);
    }
    if (!nesting_.is_closed()) tokens_.Fail("the code ends inside a structure");
    if (program_.HasInputVertices() && program_.InputVertexCount() == 0) {
      tokens_.Fail("an unknown kind of input primitive");
    }
    return tokens_.error();
  }

 private:
  void ReadCode(uint32_t token) {
    const Opcode opcode = OpcodeOf(token);
    const std::optional<std::string_view> purposes = PurposesOf(opcode);
    if (!purposes) {
      return tokens_.Fail(fmt::format("unknown instruction {:#x}", static_cast<uint32_t>(opcode)));
    }
    Instruction instruction{
        .opcode = opcode,
        .saturate = (token >> 13 & 1) != 0,
        .when_nonzero = (token >> 18 & 1) != 0,
        .operand_count = static_cast<uint8_t>(purposes->size()),
    };
    for (bool extended = IsExtended(token); extended;) {
      constexpr uint32_t kSampleControls = 1;
      const uint32_t extension = tokens_.Next();
      if ((extension & 0x3F) == kSampleControls) {
        instruction.texel_offset = {SignedNibble(extension >> 9), SignedNibble(extension >> 13),
                                    SignedNibble(extension >> 17)};
      }
      extended = IsExtended(extension);
    }
    for (size_t i = 0; i < purposes->size(); ++i) {
      instruction.operands[i] = ReadOperandFor((*purposes)[i]);
    }
    nesting_.Follow(instruction);
    program_.instructions.push_back(instruction);
  }

  Operand ReadOperandFor(char purpose) {
    const Operand operand = tokens_.ReadOperand();
    if (!IsDeclared(program_, operand)) {
      tokens_.Fail(
          fmt::format("an undeclared register of type {}", static_cast<uint32_t>(operand.type)));
    }
    if (!Serves(program_, operand, purpose)) tokens_.Fail("an operand of a wrong kind");
    return operand;
  }

  TokenStream tokens_;
  Nesting nesting_{tokens_};
  Program& program_;
};

}  // namespace

uint32_t Program::InputVertexCount() const {
  if (stage == Stage::kDomain) return input_control_points;
  switch (input_primitive) {
    case InputPrimitive::kPoint:
      return 1;
    case InputPrimitive::kLine:
      return 2;
    case InputPrimitive::kTriangle:
      return 3;
    case InputPrimitive::kLineAdjacent:
      return 4;
  }
  return 0;
}

const ResourceDeclaration* Program::FindResource(const Operand& operand) const {
  if (operand.dimensions < 2 || operand.indices[0].temp >= 0) return nullptr;
  const auto found = std::find_if(resources.begin(), resources.end(), [&](const auto& resource) {
    return resource.registers == ClassOf(operand.type) && resource.id == operand.indices[0].value;
  });
  return found == resources.end() ? nullptr : &*found;
}

std::string ReadProgram(std::span<const uint8_t> code, Program& program) {
  std::vector<uint32_t> tokens(code.size() / sizeof(uint32_t));
  if (!tokens.empty()) std::memcpy(tokens.data(), code.data(), tokens.size() * sizeof(uint32_t));
  if (tokens.size() < 2 || tokens[1] > tokens.size()) return "the code is shorter than it says";
  const uint32_t stage = tokens[0] >> 16;
  if (stage > static_cast<uint32_t>(Stage::kCompute)) return "unknown kind of shader";
  program.stage = static_cast<Stage>(stage);
  if (program.stage == Stage::kHull) return "hull shaders are taken as SPIR-V only";
  const uint32_t length = std::max(tokens[1], 2u);
  return Reader(std::span(tokens).first(length).subspan(2), program).Run();
}

}  // namespace platform::shader
