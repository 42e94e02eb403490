/*
 * Holds the rules by which operands are judged. PurposesOf gives an opcode's signature as letters,
 * Serves says whether a register type can play the part of one letter, and IsDeclared says whether
 * the program has declared that very register. The last two are separate questions and an operand
 * has to pass both: Serves accepts a temporary by its type alone, whatever its number. Nothing is
 * stored between calls.
 */
#include "shader/reader/operand_rules.h"

#include <algorithm>

namespace platform::shader {
namespace {

// What an operand is for.
enum : char {
  kResult = 'd',
  kValue = 'v',
  kSampledTexture = 't',
  kFetchedTexture = 'f',
  kMultisampledTexture = 'm',
  kTypedOutput = 'u',
  kRawBuffer = 'r',
  kRawOutput = 'w',
  kSamplerState = 's',
  kOutputStream = 'o',
};

// The letters stand in operand order, one for each. "dvtsv" of kSampleL is a result, a value, a
// sampled texture, a sampler and a last value; "ddvv" of kUDiv is two results before two values.
struct OpcodeInfo {
  Opcode opcode;
  std::string_view operands;
};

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

// Decides for declared resources only. The raw purposes and the typed output are settled first, so
// what follows the first switch concerns textures and typed buffers that are only read.
bool ResourceServes(const ResourceDeclaration& resource, char purpose) {
  const bool is_output = resource.registers == RegisterClass::kUnorderedAccess;
  switch (purpose) {
    case kRawBuffer:
      // A raw buffer can be read through either register class, but written only through an
      // unordered access register.
      return resource.raw;
    case kRawOutput:
      return resource.raw && is_output;
    case kTypedOutput:
      return !resource.raw && is_output;
    default:
      break;
  }
  // A purpose that is no texture, such as kValue, also gets past this line and then matches none
  // of the cases below.
  if (resource.raw || is_output) return false;
  switch (resource.dimension) {
    case ViewDimension::k2DMultisampled:
      return purpose == kMultisampledTexture;
    // Typed buffers are fetched by position and cannot be sampled, cubes are the reverse, and the
    // remaining dimensions allow both.
    case ViewDimension::kBuffer:
      return purpose == kFetchedTexture;
    case ViewDimension::kCube:
      return purpose == kSampledTexture;
    default:
      return purpose == kSampledTexture || purpose == kFetchedTexture;
  }
}

}  // namespace

// Tells an opcode without operands from an unknown one: kLoop gives an empty string, an opcode
// that is not in the table gives nullopt. Callers have to test the optional and not the string's
// length.
std::optional<std::string_view> PurposesOf(Opcode opcode) {
  // Built at compile time, so a lookup is one array access. A table entry whose opcode is 256 or
  // more would not compile, as a constant expression cannot write outside the array.
  static constexpr auto kIndex = [] {
    std::array<std::optional<std::string_view>, 256> index{};
    for (const OpcodeInfo& info : kOpcodes) index[static_cast<size_t>(info.opcode)] = info.operands;
    return index;
  }();
  const size_t number = static_cast<size_t>(opcode);
  // OpcodeOf keeps eleven bits, so a damaged token can give numbers up to 2047, far beyond the
  // index.
  return number < kIndex.size() ? kIndex[number] : std::nullopt;
}

// Settles most types without looking at the program; only resources and unordered access registers
// need their declaration, because its dimension and rawness decide.
bool Serves(const Program& program, const Operand& operand, char purpose) {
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
      // Inputs, immediates and constant buffers can only be read. Unknown types land here too and
      // are refused by IsDeclared.
      return purpose == kValue;
  }
  const ResourceDeclaration* resource = program.FindResource(operand);
  // A resource that was not declared serves no purpose.
  return resource && ResourceServes(*resource, purpose);
}

bool IsDeclared(const Program& program, const Operand& operand) {
  // A mask of zero means that the register was not declared. A negative `temp` means that the
  // index has no relative part, so its number is known and can be checked now.
  const auto in_masks = [&](const auto& masks, const Index& index) {
    return index.temp < 0 && index.value < masks.size() && masks[index.value] != 0;
  };
  switch (operand.type) {
    case OperandType::kTemp:
      // With four temporaries, numbers 0 to 3 pass and 4 does not.
      return operand.dimensions == 1 && operand.indices[0].temp < 0 &&
             operand.indices[0].value < program.temps;
    case OperandType::kIndexableTemp:
      // The first index names the array by its id and has to be a plain number.
      return operand.dimensions == 2 && operand.indices[0].temp < 0 &&
             std::any_of(program.indexable_temps.begin(), program.indexable_temps.end(),
                         [&](const auto& t) { return t.id == operand.indices[0].value; });
    case OperandType::kInput:
      // With input vertices there are two indices and the register's number is the last. The count
      // is compared first, so that an operand without indices never reaches `dimensions - 1`.
      return operand.dimensions == (program.HasInputVertices() ? 2 : 1) &&
             in_masks(program.input_masks, operand.indices[operand.dimensions - 1]);
    case OperandType::kOutput:
      return operand.dimensions == 1 && in_masks(program.output_masks, operand.indices[0]);
    case OperandType::kConstantBuffer:
      return operand.dimensions == 3 && program.FindResource(operand);
    case OperandType::kResource:
    case OperandType::kUnorderedAccess:
    case OperandType::kSampler:
      return program.FindResource(operand);
    case OperandType::kImmediate:
    case OperandType::kNull:
    case OperandType::kStream:
      return true;
    default:
      // A type that StageOfSpecial does not know ends here as undeclared.
      return StageOfSpecial(operand.type) && program.Declares(operand.type);
  }
}

// Also serves as the list of special registers for IsDeclared, so a new one has to be added here
// or it will count as undeclared.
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

}  // namespace platform::shader
