/*
 * Takes a shader's token stream apart into a Program and refuses what does not fit. ReadProgram
 * copies the bytes into 32-bit tokens and hands them to a Reader, which goes from one instruction
 * to the next: what ReadDeclaration does not know goes to ReadCode. Declarations fill the register
 * masks, temporaries and resources against which operands are checked, so a declaration has to
 * stand before the code that uses it. The first problem is kept as the error text, which ends the
 * walk and becomes the result.
 */
#include "shader/program.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <set>
#include <string_view>

namespace platform::shader {
namespace {

constexpr uint32_t kMostTemps = 4096;
constexpr uint32_t kMostConstantVectors = 4096;

// What an operand is for.
enum : char {
  kResult = 'd',
  kValue = 'v',
  kSampledTexture = 't',
  kFetchedTexture = 'f',
  kMultisampledTexture = 'm',
  kTypedOutput = 'u',
  // Loads accept a raw view of either class, so kRawBuffer is wider than kRawOutput, which needs
  // an unordered access view.
  kRawBuffer = 'r',
  kRawOutput = 'w',
  kSamplerState = 's',
  kOutputStream = 'o',
};

struct OpcodeInfo {
  Opcode opcode;
  std::string_view operands;
};

// Each string has one letter per operand, in the order of the stream, and its length becomes
// operand_count. No string may be longer than kMostOperands, which kSampleD just reaches with six.
// Opcode numbers listed here have to stay below 256, the size of FindOpcode's index.
constexpr OpcodeInfo kOpcodes[] = {
    {Opcode::kAdd, "dvv"},
    {Opcode::kBreak, ""},
    {Opcode::kCase, "v"},
    {Opcode::kContinue, ""},
    {Opcode::kDefault, ""},
    {Opcode::kDiscard, "v"},
    {Opcode::kDiv, "dvv"},
    {Opcode::kDp2, "dvv"},
    {Opcode::kDp4, "dvv"},
    {Opcode::kElse, ""},
    {Opcode::kEndIf, ""},
    {Opcode::kEndLoop, ""},
    {Opcode::kEndSwitch, ""},
    {Opcode::kEq, "dvv"},
    {Opcode::kExp, "dv"},
    {Opcode::kFrc, "dv"},
    {Opcode::kFtoI, "dv"},
    {Opcode::kFtoU, "dv"},
    {Opcode::kGe, "dvv"},
    {Opcode::kIAdd, "dvv"},
    {Opcode::kIf, "v"},
    {Opcode::kIEq, "dvv"},
    {Opcode::kILt, "dvv"},
    {Opcode::kIMad, "dvvv"},
    {Opcode::kIMax, "dvv"},
    {Opcode::kIMin, "dvv"},
    {Opcode::kINe, "dvv"},
    {Opcode::kIShl, "dvv"},
    {Opcode::kIShr, "dvv"},
    {Opcode::kItoF, "dv"},
    {Opcode::kLd, "dvf"},
    {Opcode::kLdMs, "dvmv"},
    {Opcode::kLog, "dv"},
    {Opcode::kLoop, ""},
    {Opcode::kLt, "dvv"},
    {Opcode::kMad, "dvvv"},
    {Opcode::kMin, "dvv"},
    {Opcode::kMax, "dvv"},
    {Opcode::kMov, "dv"},
    {Opcode::kMovc, "dvvv"},
    {Opcode::kMul, "dvv"},
    {Opcode::kNe, "dvv"},
    {Opcode::kNot, "dv"},
    {Opcode::kOr, "dvv"},
    {Opcode::kAnd, "dvv"},
    {Opcode::kRet, ""},
    {Opcode::kRetc, "v"},
    {Opcode::kRoundNe, "dv"},
    {Opcode::kRoundNi, "dv"},
    {Opcode::kRoundZ, "dv"},
    {Opcode::kRsq, "dv"},
    {Opcode::kSampleL, "dvtsv"},
    {Opcode::kSampleD, "dvtsvv"},
    {Opcode::kSqrt, "dv"},
    {Opcode::kSwitch, "v"},
    {Opcode::kSinCos, "ddv"},
    {Opcode::kUDiv, "ddvv"},
    {Opcode::kULt, "dvv"},
    {Opcode::kUGe, "dvv"},
    {Opcode::kUMul, "ddvv"},
    {Opcode::kUMad, "dvvv"},
    {Opcode::kUMax, "dvv"},
    {Opcode::kUMin, "dvv"},
    {Opcode::kUShr, "dvv"},
    {Opcode::kUtoF, "dv"},
    {Opcode::kXor, "dvv"},
    {Opcode::kLod, "dvts"},
    {Opcode::kEmitStream, "o"},
    {Opcode::kCutStream, "o"},
    {Opcode::kDerivRtxCoarse, "dv"},
    {Opcode::kDerivRtxFine, "dv"},
    {Opcode::kDerivRtyCoarse, "dv"},
    {Opcode::kRcp, "dv"},
    {Opcode::kF32toF16, "dv"},
    {Opcode::kF16toF32, "dv"},
    {Opcode::kFirstBitHi, "dv"},
    {Opcode::kFirstBitLo, "dv"},
    {Opcode::kUBfe, "dvvv"},
    {Opcode::kIBfe, "dvvv"},
    {Opcode::kBfi, "dvvvv"},
    {Opcode::kBfRev, "dv"},
    {Opcode::kLdUavTyped, "dvu"},
    {Opcode::kStoreUavTyped, "uvv"},
    {Opcode::kLdRaw, "dvr"},
    {Opcode::kStoreRaw, "wvv"},
    {Opcode::kAtomicAnd, "wvv"},
    {Opcode::kAtomicOr, "wvv"},
};

// Looks the opcode up by number in an array that the first call fills from kOpcodes. Gaps in the
// table give null, and so do numbers from 256 on, which the eleven bits of the opcode field can
// hold.
const OpcodeInfo* FindOpcode(Opcode opcode) {
  static const auto index = [] {
    std::array<const OpcodeInfo*, 256> found{};
    for (const OpcodeInfo& info : kOpcodes) found[static_cast<size_t>(info.opcode)] = &info;
    return found;
  }();
  const size_t number = static_cast<size_t>(opcode);
  return number < index.size() ? index[number] : nullptr;
}

// The fields of an opcode token.
constexpr uint32_t Opcode11(uint32_t token) { return token & 0x7FF; }
constexpr uint32_t Length(uint32_t token) { return token >> 24 & 0x7F; }
constexpr uint32_t Control(uint32_t token) { return token >> 11 & 0x1F; }
// Opcode tokens, operand tokens and their extensions all use the top bit to say that another
// extension follows.
constexpr bool IsExtended(uint32_t token) { return token >> 31; }

// Moves the lowest four bits to the top and back, so that the signed shift copies their sign: 7
// stays 7, 0xF becomes -1, 8 becomes -8. Higher bits fall out on the way, so callers need not mask
// them.
constexpr int8_t SignedNibble(uint32_t value) {
  return static_cast<int8_t>(static_cast<int32_t>(value << 28) >> 28);
}

// Types without a class of their own come out as kResource too, so callers have to look at the
// type before they rely on the class.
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

// Registers without a number belong to one stage.
std::optional<Stage> StageOfSpecial(OperandType type) {
  switch (type) {
    case OperandType::kOutputDepth:
    case OperandType::kOutputDepthLessEqual:
    case OperandType::kOutputCoverage:
    case OperandType::kOutputStencil:
    case OperandType::kInputCoverage:
      return Stage::kPixel;
    case OperandType::kDomainLocation:
      return Stage::kDomain;
    case OperandType::kThreadId:
      return Stage::kCompute;
    default:
      return std::nullopt;
  }
}

constexpr bool IsKnown(OutputTopology topology) {
  return topology == OutputTopology::kPointList || topology == OutputTopology::kLineStrip ||
         topology == OutputTopology::kTriangleStrip;
}

// Walks the tokens once. Next reads at `position_` and stops at `end_`, so an instruction cannot
// take tokens from the one after it. Many steps carry on after Fail with placeholder values, so
// the Program counts only while `error_` is empty.
class Reader {
 public:
  Reader(std::span<const uint32_t> tokens, Program& program) : tokens_(tokens), program_(program) {}

  // The upper half of the first token is the stage. The second token is the length in tokens,
  // these two included; whatever lies beyond that length is cut off.
  std::string Run() {
    if (tokens_.size() < 2 || tokens_[1] > tokens_.size()) {
      return "the code is shorter than it says";
    }
    const uint32_t stage = tokens_[0] >> 16;
    if (stage > static_cast<uint32_t>(Stage::kCompute)) return "unknown kind of shader";
    program_.stage = static_cast<Stage>(stage);
    if (program_.stage == Stage::kHull) return "hull shaders are taken as SPIR-V only";
    tokens_ = tokens_.first(tokens_[1]);
    position_ = 2;
    while (position_ < tokens_.size() && error_.empty()) ReadInstruction();
    if (!open_.empty()) Fail("the code ends inside a structure");
    // Has to wait for the end of the walk, because the count comes from a declaration: the control
    // points in a domain shader, the input primitive in a geometry shader. 0 means that it was
    // missing or unknown.
    if (program_.HasInputVertices() && program_.InputVertexCount() == 0) {
      Fail("an unknown kind of input primitive");
    }
    return error_;
  }

 private:
  void Fail(std::string_view reason) {
    if (error_.empty()) error_ = reason;
  }

  // The next token of the current instruction; 0 after its end.
  uint32_t Next() {
    // The 0 after the end lets callers read several tokens in a row without a check after each.
    // Its top bit is clear, so it also ends a chain of extensions.
    if (position_ < end_) return tokens_[position_++];
    Fail("an instruction is shorter than its operands");
    return 0;
  }

  void ReadInstruction() {
    const uint32_t token = tokens_[position_];
    const auto opcode = static_cast<Opcode>(Opcode11(token));
    uint32_t length = Length(token);
    // Custom data can be longer than the seven length bits allow, so its length stands in the
    // token after the opcode. If the code ends before that token, the length is 0 and fails below.
    if (opcode == Opcode::kCustomData) {
      length = position_ + 1 < tokens_.size() ? tokens_[position_ + 1] : 0;
    }
    // A length of 0 would leave the walk on the same token for good. Comparing with what is left,
    // rather than adding to `position_` first, cannot overflow.
    if (length == 0 || length > tokens_.size() - position_) return Fail("wrong instruction length");
    end_ = position_ + length;
    ++position_;
    // ReadDeclaration takes no token when it returns false, so ReadCode still starts right behind
    // the opcode token.
    if (opcode != Opcode::kCustomData && !ReadDeclaration(opcode, token)) ReadCode(opcode, token);
    // Goes to the stated end even when fewer tokens were read; this is how the content of custom
    // data is skipped.
    position_ = end_;
  }

  void ReadCode(Opcode opcode, uint32_t token) {
    const OpcodeInfo* info = FindOpcode(opcode);
    if (!info) return Fail(fmt::format("unknown instruction {:#x}", Opcode11(token)));
    // Fields not named here start as zero, so an instruction without sample controls has a texel
    // offset of 0, 0, 0.
    Instruction instruction{
        .opcode = opcode,
        .saturate = (token >> 13 & 1) != 0,
        .when_nonzero = (token >> 18 & 1) != 0,
        .operand_count = static_cast<uint8_t>(info->operands.size()),
    };
    for (bool extended = IsExtended(token); extended;) {
      constexpr uint32_t kSampleControls = 1;
      const uint32_t extension = Next();
      // The lowest six bits are the kind of extension, and other kinds are passed over. The
      // offsets are three signed nibbles from bit 9 on: 0x1E01 is kind 1 with the offset -1, 0, 0.
      if ((extension & 0x3F) == kSampleControls) {
        instruction.texel_offset = {SignedNibble(extension >> 9), SignedNibble(extension >> 13),
                                    SignedNibble(extension >> 17)};
      }
      extended = IsExtended(extension);
    }
    for (size_t i = 0; i < instruction.operand_count; ++i) {
      Operand& operand = instruction.operands[i];
      operand = ReadOperand();
      // First whether the register exists, then whether it suits this place. Since the first error
      // is kept, an undeclared register is reported as such.
      CheckOperand(operand);
      if (!Serves(operand, info->operands[i])) Fail("an operand of a wrong kind");
    }
    // CheckLabels needs the state from before this instruction, namely the last one stored and the
    // innermost open structure, so it has to run ahead of Nest and push_back.
    CheckLabels(instruction);
    Nest(opcode);
    program_.instructions.push_back(instruction);
  }

  // Compares an operand with its letter from kOpcodes. Temporaries, outputs and samplers are
  // settled by type alone, while resources need their declaration, since one operand type covers
  // raw views, typed buffers and textures. Inputs, immediates and constant buffers end in the
  // default as plain values.
  bool Serves(const Operand& operand, char purpose) const {
    switch (operand.type) {
      case OperandType::kTemp:
      case OperandType::kIndexableTemp:
        return purpose == kResult || purpose == kValue;
      case OperandType::kOutput:
      case OperandType::kOutputDepth:
      case OperandType::kOutputDepthLessEqual:
      case OperandType::kOutputCoverage:
      case OperandType::kOutputStencil:
      case OperandType::kNull:
        return purpose == kResult;
      case OperandType::kStream:
        return purpose == kOutputStream;
      case OperandType::kSampler:
        return purpose == kSamplerState;
      case OperandType::kResource:
      case OperandType::kUnorderedAccess:
        break;
      default:
        return purpose == kValue;
    }
    const ResourceDeclaration* resource = program_.FindResource(operand);
    if (!resource) return false;
    const bool is_output = resource->registers == RegisterClass::kUnorderedAccess;
    switch (purpose) {
      case kRawBuffer:
        return resource->raw;
      case kRawOutput:
        return resource->raw && is_output;
      case kTypedOutput:
        return !resource->raw && is_output;
      default:
        break;
    }
    // The letters that are left do not accept a raw view or an output; what remains is a typed
    // view for reading, and its dimension decides.
    if (resource->raw || is_output) return false;
    switch (resource->dimension) {
      case ViewDimension::k2DMultisampled:
        return purpose == kMultisampledTexture;
      case ViewDimension::kBuffer:
        return purpose == kFetchedTexture;
      case ViewDimension::kCube:
        return purpose == kSampledTexture;
      default:
        return purpose == kSampledTexture || purpose == kFetchedTexture;
    }
  }

  // A switch begins with a label, and labels are different numbers.
  void CheckLabels(const Instruction& instruction) {
    const bool is_case = instruction.opcode == Opcode::kCase;
    const bool is_default = instruction.opcode == Opcode::kDefault;
    const auto& before = program_.instructions;
    // `before.back()` is the previous instruction, as declarations are not stored there. Right
    // after kSwitch come a label or the end of the switch; code ahead of the first label would
    // belong to no case.
    if ((!before.empty() && before.back().opcode == Opcode::kSwitch && !is_case && !is_default &&
         instruction.opcode != Opcode::kEndSwitch) ||
        (is_case && instruction.operands[0].type != OperandType::kImmediate)) {
      return Fail("a switch without labels");
    }
    // A label outside of all structures is left to Nest, which refuses it. So is one directly
    // inside an if or a loop, although its number is first put into that structure's set.
    if (open_.empty() || (!is_case && !is_default)) return;
    // The default is stored as nullopt, so a second default collides in the set just as a second
    // case 3 does.
    const auto label = is_case ? std::optional(instruction.operands[0].immediate[0]) : std::nullopt;
    if (!open_.back().labels.insert(label).second) Fail("a switch has a label twice");
  }

  // Structures have to be closed in the order in which they were opened.
  void Nest(Opcode opcode) {
    // kRet stands for nothing being open. It equals no structure, so the comparisons below fail
    // without a separate test.
    const Opcode inner = open_.empty() ? Opcode::kRet : open_.back().opcode;
    // Looks through all open structures and not just the innermost, because a break or continue
    // may stand in an if inside its loop.
    const auto holds = [&](Opcode structure) {
      return std::any_of(open_.begin(), open_.end(),
                         [&](const Structure& each) { return each.opcode == structure; });
    };
    bool fits = true;
    switch (opcode) {
      case Opcode::kIf:
      case Opcode::kLoop:
      case Opcode::kSwitch:
        open_.push_back({opcode, {}});
        break;
      case Opcode::kElse:
        fits = inner == Opcode::kIf;
        // The structure stays open under another opcode, so a second else no longer finds kIf and
        // fails, while kEndIf accepts both.
        if (fits) open_.back().opcode = Opcode::kElse;
        break;
      case Opcode::kEndIf:
        fits = Close(inner == Opcode::kIf || inner == Opcode::kElse);
        break;
      case Opcode::kEndLoop:
        fits = Close(inner == Opcode::kLoop);
        break;
      case Opcode::kEndSwitch:
        fits = Close(inner == Opcode::kSwitch);
        break;
      case Opcode::kCase:
      case Opcode::kDefault:
        fits = inner == Opcode::kSwitch;
        break;
      case Opcode::kBreak:
        fits = holds(Opcode::kLoop) || holds(Opcode::kSwitch);
        break;
      case Opcode::kContinue:
        fits = holds(Opcode::kLoop);
        break;
      default:
        break;
    }
    if (!fits) Fail("the structures are not balanced");
    // 200 open structures pass, 201 fail. Code that recurses into structures can count on this
    // bound.
    if (open_.size() > kDeepestNesting) Fail("the structures are nested too deeply");
  }

  // Pops on a match alone, so an end without a beginning does not touch an empty stack.
  bool Close(bool matches) {
    if (matches) open_.pop_back();
    return matches;
  }

  struct Structure {
    Opcode opcode;
    std::set<std::optional<uint32_t>> labels;  // of a switch; none for its default
  };

  // Takes an operand and all that belongs to it in the order of the stream: the token, its
  // extensions, the immediate values, then the indices. Each part moves `position_`, so these
  // steps cannot change places.
  Operand ReadOperand() {
    const uint32_t token = Next();
    Operand operand{
        .type = static_cast<OperandType>(token >> 12 & 0xFF),
        .dimensions = static_cast<uint8_t>(token >> 20 & 3),
    };
    // A domain shader has no other inputs.
    if (operand.type == OperandType::kInputControlPoint) operand.type = OperandType::kInput;
    // A code rather than a count: 0 is none, 1 is one component, 2 is four.
    const uint32_t component_count = token & 3;
    if (component_count == 3) Fail("an operand has more than four components");
    if (component_count == 2) {
      const uint32_t selection = token >> 4;
      switch (token >> 2 & 3) {
        case 0:
          operand.mask = selection & 0xF;
          break;
        case 1:
          // Two bits for each component, the first one lowest: 0xE4 gives 0, 1, 2, 3 and 0x1B
          // gives 3, 2, 1, 0.
          for (size_t i = 0; i < 4; ++i) operand.swizzle[i] = selection >> 2 * i & 3;
          break;
        default:
          operand.swizzle.fill(selection & 3);
          break;
      }
    } else if (component_count == 1) {
      operand.mask = 1;
      operand.swizzle.fill(0);
    }
    if (operand.type == OperandType::kNull) operand.mask = 0;
    for (bool extended = IsExtended(token); extended;) {
      constexpr uint32_t kModifier = 1;
      const uint32_t extension = Next();
      if ((extension & 0x3F) == kModifier) {
        operand.negate = (extension >> 6 & 1) != 0;
        operand.absolute = (extension >> 7 & 1) != 0;
      }
      extended = IsExtended(extension);
    }
    if (operand.type == OperandType::kImmediate) {
      const size_t count = component_count == 2 ? 4 : component_count;
      for (size_t i = 0; i < count; ++i) operand.immediate[i] = Next();
    }
    // Two bits allow at most 3 dimensions, the size of `indices`. The forms of the indices take
    // three bits each from bits 22, 25 and 28, which ends just below the extension bit.
    for (size_t i = 0; i < operand.dimensions; ++i) {
      operand.indices[i] = ReadIndex(token >> (22 + 3 * i) & 7);
    }
    return operand;
  }

  // When an index has both parts, the number comes first in the stream and the temporary after it.
  Index ReadIndex(uint32_t representation) {
    enum { kImmediate32 = 0, kRelative = 2, kImmediate32PlusRelative = 3 };
    Index index;
    if (representation == kImmediate32 || representation == kImmediate32PlusRelative) {
      index.value = Next();
    }
    if (representation == kRelative || representation == kImmediate32PlusRelative) {
      // A relative index that is relative again has no end on damaged input.
      constexpr uint32_t kSelectedTempComponent = 0x0010000A;
      const uint32_t token = Next();
      if ((token & ~0x30u) != kSelectedTempComponent) {
        Fail("an index is neither a number nor a temporary");
        return index;
      }
      index.component = token >> 4 & 3;
      // A negative `temp` means that the index has no temporary, so the top bit is cleared to keep
      // a large number from looking like that.
      index.temp = static_cast<int32_t>(Next() & 0x7FFFFFFF);
      if (static_cast<uint32_t>(index.temp) >= program_.temps) Fail("an undeclared temporary");
    } else if (representation != kImmediate32) {
      Fail("an index has an unknown form");
    }
    return index;
  }

  void CheckOperand(const Operand& operand) {
    // Inputs and outputs need a plain number as their register. A mask of 0 means that no
    // declaration has given the register a component.
    const auto in_masks = [&](const auto& masks, const Index& index) {
      return index.temp < 0 && index.value < masks.size() && masks[index.value] != 0;
    };
    bool known = false;
    switch (operand.type) {
      case OperandType::kTemp:
        known = operand.dimensions == 1 && operand.indices[0].temp < 0 &&
                operand.indices[0].value < program_.temps;
        break;
      case OperandType::kIndexableTemp:
        // The first index names the array by its id and has to be a plain number; the second, the
        // element, may be relative.
        known = operand.dimensions == 2 && operand.indices[0].temp < 0 &&
                std::any_of(program_.indexable_temps.begin(), program_.indexable_temps.end(),
                            [&](const auto& t) { return t.id == operand.indices[0].value; });
        break;
      case OperandType::kInput:
        // Geometry and domain shaders put the vertex in front: v[2][5] has two dimensions, and its
        // register, 5, is the last index.
        known = operand.dimensions == (program_.HasInputVertices() ? 2 : 1) &&
                in_masks(program_.input_masks, operand.indices[operand.dimensions - 1]);
        break;
      case OperandType::kOutput:
        known = operand.dimensions == 1 && in_masks(program_.output_masks, operand.indices[0]);
        break;
      case OperandType::kConstantBuffer:
        known = operand.dimensions == 3 && program_.FindResource(operand);
        break;
      case OperandType::kResource:
      case OperandType::kUnorderedAccess:
      case OperandType::kSampler:
        known = program_.FindResource(operand);
        break;
      case OperandType::kImmediate:
      case OperandType::kNull:
      case OperandType::kStream:
        known = true;
        break;
      default:
        // StageOfSpecial has to come first. The type can be a number up to 255, and Declares
        // shifts a 64-bit word by it, which is undefined from 64 on.
        known = StageOfSpecial(operand.type) && program_.Declares(operand.type);
        break;
    }
    if (!known) {
      Fail(fmt::format("an undeclared register of type {}", static_cast<uint32_t>(operand.type)));
    }
  }

  // False when `opcode` declares nothing.
  bool ReadDeclaration(Opcode opcode, uint32_t token) {
    switch (opcode) {
      case Opcode::kDclGlobalFlags:
        // The flags keep their places in the token, bits 11 to 23, so kForceEarlyDepthStencil can
        // be tested on the result directly.
        program_.global_flags = token & 0x00FFF800;
        return true;
      case Opcode::kDclTemps:
        if (program_.temps) Fail("the temporaries are declared twice");
        program_.temps = Next();
        if (program_.temps > kMostTemps) Fail("too many temporaries");
        return true;
      case Opcode::kDclIndexableTemp: {
        const uint32_t id = Next();
        const uint32_t registers = Next();
        if (registers == 0 || registers > kMostTemps) Fail("a temporary array of a wrong size");
        program_.indexable_temps.push_back({id, registers});
        return true;
      }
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
        // Bit 17 lies above the five bits that Control takes out, so this flag does not disturb
        // the dimension.
        const bool is_ordered = token & kRasterizerOrdered;
        if (is_ordered && program_.stage != Stage::kPixel) Fail("only pixels have an order");
        ReadResource({.registers = RegisterClass::kUnorderedAccess,
                      .is_ordered = is_ordered,
                      .dimension = Dimension(token)});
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
        // Three bits give 0 to 7, which are exactly the values of Interpolation.
        DeclareRegister(program_.input_masks, static_cast<Interpolation>(Control(token) & 7));
        return true;
      case Opcode::kDclOutput:
      case Opcode::kDclOutputSiv:
        DeclareRegister(program_.output_masks, Interpolation::kUndefined);
        return true;
      case Opcode::kDclInputPrimitive:
        program_.input_primitive = static_cast<InputPrimitive>(token >> 11 & 0x3F);
        return true;
      case Opcode::kDclOutputTopology:
        program_.output_topology = static_cast<OutputTopology>(token >> 11 & 0x3F);
        if (!IsKnown(program_.output_topology)) Fail("an unknown kind of output");
        return true;
      case Opcode::kDclMaxOutputVertexCount:
        program_.max_output_vertices = Next();
        return true;
      case Opcode::kDclStream:
        // Nothing of it is kept, and ReadInstruction steps over the unread operand.
        return true;
      case Opcode::kDclInputControlPointCount:
        program_.input_control_points = token >> 11 & 0x3F;
        return true;
      case Opcode::kDclTessellatorDomain:
        program_.domain = static_cast<TessellatorDomain>(token >> 11 & 3);
        return true;
      case Opcode::kDclThreadGroup:
        for (uint32_t& size : program_.thread_group) size = std::clamp(Next(), 1u, 1024u);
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
        Fail("an unknown kind of resource");
        return ViewDimension::kNone;
    }
  }

  // `resource` brings what the opcode told; the rest follows in stream order: range, component
  // type, vector count, space. The two in the middle are there just for some kinds, and reading
  // one too many would shift what comes after.
  void ReadResource(ResourceDeclaration resource) {
    const Operand range = ReadOperand();
    if (range.dimensions != 3) return Fail("a resource without a register range");
    resource.id = range.indices[0].value;
    resource.first_register = range.indices[1].value;
    resource.last_register = range.indices[2].value;
    if (resource.dimension != ViewDimension::kNone) resource.components = ReadComponentType();
    if (resource.registers == RegisterClass::kConstantBuffer) {
      resource.vectors = Next();
      if (resource.vectors > kMostConstantVectors) Fail("a constant buffer is too large");
    }
    resource.space = Next();
    const auto& known = program_.resources;
    // One id may be used in different classes, but within a class it has to be unique, since
    // FindResource returns the first match.
    if (std::any_of(known.begin(), known.end(), [&](const ResourceDeclaration& other) {
          return other.registers == resource.registers && other.id == resource.id;
        })) {
      Fail("a resource is declared twice");
    }
    const bool is_texture = resource.registers == RegisterClass::kResource && !resource.raw &&
                            resource.dimension != ViewDimension::kBuffer;
    if (resource.is_range() && !is_texture && resource.registers != RegisterClass::kSampler) {
      Fail("only textures and samplers come in ranges");
    }
    program_.resources.push_back(resource);
  }

  ComponentType ReadComponentType() {
    enum { kUnorm = 1, kSnorm = 2, kSint = 3, kUint = 4, kFloat = 5 };
    // The lowest four bits decide, and the rest of the token is ignored. Normalized formats are
    // read as floats, so they share kFloat.
    switch (Next() & 0xF) {
      case kUnorm:
      case kSnorm:
      case kFloat:
        return ComponentType::kFloat;
      case kSint:
        return ComponentType::kSint;
      case kUint:
        return ComponentType::kUint;
      default:
        Fail("an unknown component type");
        return ComponentType::kNone;
    }
  }

  void DeclareRegister(std::array<uint8_t, kMostSignatureRegisters>& masks,
                       Interpolation interpolation) {
    const Operand operand = ReadOperand();
    // Special registers have no number and no mask. They get a bit in `special_operands`, which
    // Declares tests when code names them.
    if (const std::optional<Stage> stage = StageOfSpecial(operand.type)) {
      if (stage != program_.stage) Fail("a register of another stage is declared");
      program_.special_operands |= uint64_t{1} << static_cast<uint32_t>(operand.type);
      return;
    }
    if (operand.type != OperandType::kInput && operand.type != OperandType::kOutput) {
      return Fail("a register of an unknown type is declared");
    }
    // The register is the last index, whether or not a vertex stands in front. Without an index
    // the table's size stands in, which the next check refuses.
    const uint32_t number =
        operand.dimensions ? operand.indices[operand.dimensions - 1].value : masks.size();
    if (number >= masks.size()) return Fail("a register number is too high");
    // A register may be declared in parts, which add up: 0x3 and then 0x4 give 0x7. Interpolation
    // is kept once per register, so the latest input declaration sets it.
    masks[number] |= operand.mask;
    if (operand.type == OperandType::kInput) program_.interpolation[number] = interpolation;
  }

  std::span<const uint32_t> tokens_;
  Program& program_;
  size_t position_ = 0;
  size_t end_ = 0;  // of the current instruction
  // The innermost structure is last; whatever is still here after the last token was not closed.
  std::vector<Structure> open_;
  std::string error_;
};

}  // namespace

uint32_t Program::InputVertexCount() const {
  if (stage == Stage::kDomain) return input_control_points;
  // The primitive is cast from token bits and may be none of these. It then reaches the 0 below,
  // which Run reports.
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

// Matches class and id; the register numbers play no part. A relative first index gives null, as
// the resource must be known without running the shader. The pointer goes into `resources` and is
// invalid once that vector reallocates.
const ResourceDeclaration* Program::FindResource(const Operand& operand) const {
  if (operand.dimensions < 2 || operand.indices[0].temp >= 0) return nullptr;
  const auto found = std::find_if(resources.begin(), resources.end(), [&](const auto& resource) {
    return resource.registers == ClassOf(operand.type) && resource.id == operand.indices[0].value;
  });
  return found == resources.end() ? nullptr : &*found;
}

// `program` should be fresh, because the reader appends to its lists without clearing them. After
// a failure it holds what was read up to then.
std::string ReadProgram(std::span<const uint8_t> code, Program& program) {
  std::vector<uint32_t> tokens(code.size() / sizeof(uint32_t));
  // Copying avoids 32-bit reads from bytes that may not be aligned. Bytes that do not fill a token
  // are dropped, so 10 bytes give 2 tokens. The test keeps a null pointer of an empty vector away
  // from memcpy.
  if (!tokens.empty()) std::memcpy(tokens.data(), code.data(), tokens.size() * sizeof(uint32_t));
  return Reader(tokens, program).Run();
}

}  // namespace platform::shader
