// The tokens of Direct3D 9's shaders: a version, instructions and comments, an end.
//
// An instruction is its own token, a destination if it has one, a predicate if it is predicated,
// and its sources. A relative operand is followed by the token of its address register.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace platform::tokens {

inline constexpr uint32_t kVertexShader3 = 0xFFFE0300;
inline constexpr uint32_t kPixelShader3 = 0xFFFF0300;
inline constexpr uint32_t kPixelShader2 = 0xFFFF0200;
inline constexpr uint32_t kEnd = 0x0000FFFF;

enum class Opcode : uint32_t {
  kNop = 0,
  kMov = 1,
  kAdd = 2,
  kSub = 3,
  kMad = 4,
  kMul = 5,
  kRcp = 6,
  kRsq = 7,
  kDp3 = 8,
  kDp4 = 9,
  kMin = 10,
  kMax = 11,
  kSlt = 12,
  kSge = 13,
  kExp = 14,
  kLog = 15,
  kLit = 16,
  kDst = 17,
  kLrp = 18,
  kFrc = 19,
  kM4x4 = 20,
  kM4x3 = 21,
  kM3x4 = 22,
  kM3x3 = 23,
  kM3x2 = 24,
  kCall = 25,
  kCallnz = 26,
  kLoop = 27,
  kRet = 28,
  kEndloop = 29,
  kLabel = 30,
  kDcl = 31,
  kPow = 32,
  kCrs = 33,
  kSgn = 34,
  kAbs = 35,
  kNrm = 36,
  kSincos = 37,
  kRep = 38,
  kEndrep = 39,
  kIf = 40,
  kIfc = 41,
  kElse = 42,
  kEndif = 43,
  kBreak = 44,
  kBreakc = 45,
  kMova = 46,
  kDefb = 47,
  kDefi = 48,
  kTexkill = 65,
  kTexld = 66,
  kExpp = 78,
  kLogp = 79,
  kDef = 81,
  kCmp = 88,
  kDp2add = 90,
  kDsx = 91,
  kDsy = 92,
  kTexldd = 93,
  kSetp = 94,
  kTexldl = 95,
  kBreakp = 96,
  kComment = 0xFFFE,
};

// An instruction's control: of those that compare, and of texld.
enum class Comparison : uint32_t { kGt = 1, kEq, kGe, kLt, kNe, kLe };
inline constexpr uint32_t kProjected = 1;
inline constexpr uint32_t kBiased = 2;

enum class Stages : uint8_t { kBoth, kVertex, kPixel };

// An instruction that runs, unlike `dcl` and the `def`s. Its operands, a letter for each:
//
//   destinations  D: of floats   A: the address register   P: the predicate   K: one that is read
//   sources       f: floats   s: sampler   i: integers   c: condition   l: label   n: loop counter
struct InstructionForm {
  std::string_view name;
  Opcode opcode;
  std::string_view operands;
  Stages stages = Stages::kBoth;
  bool compares = false;  // its name ends with a Comparison
};

inline constexpr InstructionForm kInstructionForms[] = {
    {"abs", Opcode::kAbs, "Df"},
    {"add", Opcode::kAdd, "Dff"},
    {"break", Opcode::kBreak, ""},
    {"break", Opcode::kBreakc, "ff", Stages::kBoth, true},
    {"breakp", Opcode::kBreakp, "c"},
    {"call", Opcode::kCall, "l"},
    {"callnz", Opcode::kCallnz, "lc"},
    {"cmp", Opcode::kCmp, "Dfff", Stages::kPixel},
    {"crs", Opcode::kCrs, "Dff"},
    {"dp2add", Opcode::kDp2add, "Dfff", Stages::kPixel},
    {"dp3", Opcode::kDp3, "Dff"},
    {"dp4", Opcode::kDp4, "Dff"},
    {"dst", Opcode::kDst, "Dff", Stages::kVertex},
    {"dsx", Opcode::kDsx, "Df", Stages::kPixel},
    {"dsy", Opcode::kDsy, "Df", Stages::kPixel},
    {"else", Opcode::kElse, ""},
    {"endif", Opcode::kEndif, ""},
    {"endloop", Opcode::kEndloop, ""},
    {"endrep", Opcode::kEndrep, ""},
    {"exp", Opcode::kExp, "Df"},
    {"expp", Opcode::kExpp, "Df", Stages::kVertex},
    {"frc", Opcode::kFrc, "Df"},
    {"if", Opcode::kIf, "c"},
    {"if", Opcode::kIfc, "ff", Stages::kBoth, true},
    {"label", Opcode::kLabel, "l"},
    {"lit", Opcode::kLit, "Df", Stages::kVertex},
    {"log", Opcode::kLog, "Df"},
    {"logp", Opcode::kLogp, "Df", Stages::kVertex},
    {"loop", Opcode::kLoop, "ni"},
    {"lrp", Opcode::kLrp, "Dfff"},
    {"m3x2", Opcode::kM3x2, "Dff"},
    {"m3x3", Opcode::kM3x3, "Dff"},
    {"m3x4", Opcode::kM3x4, "Dff"},
    {"m4x3", Opcode::kM4x3, "Dff"},
    {"m4x4", Opcode::kM4x4, "Dff"},
    {"mad", Opcode::kMad, "Dfff"},
    {"max", Opcode::kMax, "Dff"},
    {"min", Opcode::kMin, "Dff"},
    {"mov", Opcode::kMov, "Df"},
    {"mova", Opcode::kMova, "Af", Stages::kVertex},
    {"mul", Opcode::kMul, "Dff"},
    {"nop", Opcode::kNop, ""},
    {"nrm", Opcode::kNrm, "Df"},
    {"pow", Opcode::kPow, "Dff"},
    {"rcp", Opcode::kRcp, "Df"},
    {"rep", Opcode::kRep, "i"},
    {"ret", Opcode::kRet, ""},
    {"rsq", Opcode::kRsq, "Df"},
    {"setp", Opcode::kSetp, "Pff", Stages::kBoth, true},
    {"sge", Opcode::kSge, "Dff"},
    {"sgn", Opcode::kSgn, "Dfff", Stages::kVertex},
    {"sincos", Opcode::kSincos, "Df"},
    {"slt", Opcode::kSlt, "Dff"},
    {"sub", Opcode::kSub, "Dff"},
    {"texkill", Opcode::kTexkill, "K", Stages::kPixel},
    {"texld", Opcode::kTexld, "Dfs", Stages::kPixel},
    {"texldd", Opcode::kTexldd, "Dfsff", Stages::kPixel},
    {"texldl", Opcode::kTexldl, "Dfs"},
};

constexpr bool IsDestination(char operand) { return operand >= 'A' && operand <= 'Z'; }

enum class RegisterType : uint32_t {
  kTemporary = 0,
  kInput = 1,
  kConstant = 2,
  kAddress = 3,  // in a ps_2_0 shader: texture coordinates
  kOutput = 6,
  kInteger = 7,
  kColorOutput = 8,
  kDepthOutput = 9,
  kSampler = 10,
  kBoolean = 14,
  kLoopCounter = 15,
  kMiscellaneous = 17,  // 0: the pixel's position, 1: the face
  kLabel = 18,
  kPredicate = 19,
};

enum class SourceModifier : uint32_t {
  kNone = 0,
  kNegate = 1,
  kAbsolute = 11,
  kNegatedAbsolute = 12,
  kNot = 13,
};

enum class TextureType : uint32_t { kNone = 0, k2D = 2, kCube = 3, kVolume = 4 };

struct InstructionToken {
  Opcode opcode : 16;
  uint32_t control : 8 = 0;
  uint32_t length : 4 = 0;  // the tokens that follow
  uint32_t predicated : 1 = 0;
  uint32_t reserved : 3 = 0;
};

struct CommentToken {
  Opcode opcode : 16 = Opcode::kComment;
  uint32_t length : 15 = 0;
  uint32_t zero : 1 = 0;
};

// What follows `dcl`, ahead of the register.
struct DeclarationToken {
  uint32_t usage : 5 = 0;
  uint32_t reserved_low : 11 = 0;
  uint32_t usage_index : 4 = 0;
  uint32_t reserved_high : 7 = 0;
  TextureType texture_type : 4 = TextureType::kNone;
  uint32_t one : 1 = 1;
};

inline constexpr uint32_t kAllComponents = 0xF;
inline constexpr uint32_t kNoSwizzle = 0xE4;  // two bits a component, x lowest

// Sources and destinations differ in what they do with the register.
struct OperandToken {
  uint32_t number : 11 = 0;
  uint32_t type_high : 2 = 0;
  uint32_t relative : 1 = 0;
  uint32_t reserved : 2 = 0;
  uint32_t use : 12 = 0;
  uint32_t type_low : 3 = 0;
  uint32_t one : 1 = 1;

  static constexpr uint32_t kSaturate = 0x10;
  static constexpr uint32_t kPartialPrecision = 0x20;
  static constexpr uint32_t kCentroid = 0x40;

  static constexpr OperandToken Of(RegisterType type, uint32_t number, uint32_t use) {
    const auto bits = static_cast<uint32_t>(type);
    return {.number = number, .type_high = bits >> 3, .use = use, .type_low = bits & 7};
  }
  static constexpr OperandToken Source(RegisterType type, uint32_t number,
                                       uint32_t swizzle = kNoSwizzle,
                                       SourceModifier modifier = SourceModifier::kNone) {
    return Of(type, number, swizzle | static_cast<uint32_t>(modifier) << 8);
  }
  static constexpr OperandToken Destination(RegisterType type, uint32_t number,
                                            uint32_t mask = kAllComponents) {
    return Of(type, number, mask);
  }

  constexpr RegisterType type() const { return RegisterType(type_high << 3 | type_low); }
  constexpr uint32_t swizzle() const { return use & 0xFF; }
  constexpr SourceModifier modifier() const { return SourceModifier(use >> 8); }
  constexpr uint32_t mask() const { return use & kAllComponents; }
  constexpr bool saturates() const { return use & kSaturate; }
  constexpr uint32_t shift() const { return use >> 8; }  // of model 1 only
};

template <class Token>
Token Decode(uint32_t word) {
  return std::bit_cast<Token>(word);
}

template <class Token>
uint32_t Encode(Token token) {
  return std::bit_cast<uint32_t>(token);
}

// The tokens of the instruction or comment that begins with `first`, itself included.
inline size_t LengthOf(uint32_t first) {
  const auto instruction = Decode<InstructionToken>(first);
  return 1 + (instruction.opcode == Opcode::kComment ? Decode<CommentToken>(first).length
                                                     : instruction.length);
}

// The device is given no size. Whether it would meet the end token inside of these words.
inline bool IsTerminated(std::span<const uint32_t> words) {
  size_t at = 1;
  while (at < words.size() && words[at] != kEnd) at += LengthOf(words[at]);
  return at < words.size();
}

}  // namespace platform::tokens
