/*
 * Turns a token stream into a Program and stops at the first thing the model does not allow.
 * ReadProgram checks the version, then hands Reader one instruction at a time; declarations and
 * definitions fill tables, while other instructions pass through ReadOperand, NoteUse and Nest
 * into the current routine. NoteUse judges by what the Program holds so far, so declarations and
 * definitions must precede their uses. Finish comes last, for the rules that need the whole
 * shader. The steps share rest_, which shrinks as tokens are taken.
 */
#include "shader/model3/program.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <span>

#include "platform/d3d9.h"

namespace platform::shader::model3 {
namespace {

using tokens::Decode;
using tokens::OperandToken;
using tokens::SourceModifier;
using tokens::TextureType;

constexpr size_t kMostInstructions = 32768;
constexpr size_t kDeepestBlocks = 28;  // 24 conditions and 4 loops
constexpr uint32_t kDeepestCalls = 4;
constexpr int32_t kMostRounds = 255;
constexpr uint32_t kLabels = 2048;
constexpr uint32_t kModel2Colors = 2;  // the inputs ahead of a ps_2_0 shader's coordinates

// The two counts are exclusive limits on register numbers; 0 means that the stage lacks the file.
struct RegisterFile {
  RegisterType type;
  uint32_t in_vertex_shader;
  uint32_t in_pixel_shader;
  std::string_view operands;  // the letters of those that it can be
  bool can_be_indexed = false;
};

// An operand passes if its letter in the instruction's form is among its file's letters. Constants
// have just "f", for example, so an instruction cannot write them.
constexpr RegisterFile kRegisterFiles[] = {
    {RegisterType::kTemporary, kTemporaries, kTemporaries, "DKf"},
    {RegisterType::kInput, kVertexInputs, kPixelInputs, "Kf", true},
    {RegisterType::kConstant, kVertexConstants, kPixelConstants, "f", true},
    {RegisterType::kAddress, 1, 0, "A"},
    {RegisterType::kOutput, kVertexOutputs, 0, "D", true},
    {RegisterType::kInteger, kFlowConstants, kFlowConstants, "i"},
    {RegisterType::kColorOutput, 0, kColorOutputs, "D"},
    {RegisterType::kDepthOutput, 0, 1, "D"},
    {RegisterType::kSampler, kVertexSamplers, kPixelSamplers, "s"},
    {RegisterType::kBoolean, kFlowConstants, kFlowConstants, "c"},
    {RegisterType::kLoopCounter, 1, 1, "n"},
    {RegisterType::kMiscellaneous, 0, 2, "f"},
    {RegisterType::kLabel, kLabels, kLabels, "l"},
    {RegisterType::kPredicate, 1, 1, "Pc"},
};

// Null for a type outside the table; CountOf turns that into 0 registers, so range checks refuse
// it.
const RegisterFile* FindFile(RegisterType type) {
  const auto* file = std::ranges::find(kRegisterFiles, type, &RegisterFile::type);
  return file == std::end(kRegisterFiles) ? nullptr : file;
}

// Negation and absolute value fit only "f" operands, and `not` fits only "c" ones. Modifiers
// without a case fall through to false.
bool CanModify(SourceModifier modifier, char letter) {
  switch (modifier) {
    case SourceModifier::kNone:
      return true;
    case SourceModifier::kNegate:
    case SourceModifier::kAbsolute:
    case SourceModifier::kNegatedAbsolute:
      return letter == 'f';
    case SourceModifier::kNot:
      return letter == 'c';
  }
  return false;
}

// Arithmetic::Compare subtracts kGt from the control to index a table, so the range tested here
// also bounds that index. Apart from comparisons and kTexld, an instruction must have control 0.
bool HasValidControl(const tokens::InstructionForm& form, uint32_t control) {
  if (form.compares) {
    return control >= static_cast<uint32_t>(tokens::Comparison::kGt) &&
           control <= static_cast<uint32_t>(tokens::Comparison::kLe);
  }
  return control <= (form.opcode == Opcode::kTexld ? tokens::kBiased : 0);
}

// Each step says what is wrong, or answers null.
class Reader {
 public:
  Reader(Program& program, bool is_model2) : program_(program), is_model2_(is_model2) {
    // The shader's main code has no label to open it, and Nest appends to the last routine, so one
    // has to exist from the start.
    program_.routines.emplace_back();
  }

  const char* Read(std::span<const uint32_t> words);
  const char* Finish();

 private:
  const char* Declare();
  const char* Define(Opcode opcode, RegisterType type, size_t value_count);
  const char* ReadInstruction(tokens::InstructionToken token);
  const char* ReadOperand(char letter, uint32_t registers, Operand& operand);
  const char* NoteUse(const Operand& operand, uint32_t registers);
  const char* Nest(const Instruction& instruction);
  const char* CheckCalls() const;

  OperandToken TakeRegister();
  uint32_t CountOf(RegisterType type) const;

  Program& program_;
  const bool is_model2_;
  std::span<const uint32_t> rest_;  // of the instruction
  std::vector<Opcode> blocks_;      // those that are open, by what opened them
  // True from a `ret` until the next label.
  bool has_returned_ = false;
  size_t instruction_count_ = 0;
};

// The span covers exactly one instruction, its own token first. Comments, declarations and
// definitions do not count towards the instruction limit.
const char* Reader::Read(std::span<const uint32_t> words) {
  const auto token = Decode<tokens::InstructionToken>(words[0]);
  rest_ = words.subspan(1);
  switch (token.opcode) {
    case Opcode::kComment:
      return nullptr;
    case Opcode::kDcl:
      return Declare();
    case Opcode::kDef:
      return Define(token.opcode, RegisterType::kConstant, 4);
    case Opcode::kDefi:
      return Define(token.opcode, RegisterType::kInteger, 4);
    case Opcode::kDefb:
      return Define(token.opcode, RegisterType::kBoolean, 1);
    default:
      return ReadInstruction(token);
  }
}

// The caller must have checked that a token is left.
OperandToken Reader::TakeRegister() {
  const auto token = Decode<OperandToken>(rest_.front());
  rest_ = rest_.subspan(1);
  if (!is_model2_ || token.type() != RegisterType::kAddress) return token;
  // In ps_2_0 this register type holds texture coordinates, which go behind the two colors: number
  // 3 becomes input 5, and 7 becomes input 9, the last. From 8 on the result is kPixelInputs,
  // which the range checks refuse.
  return OperandToken::Of(RegisterType::kInput,
                          std::min<uint32_t>(kModel2Colors + token.number, kPixelInputs),
                          token.use);
}

// Covers the stage being read, so program_.is_pixel_shader must be set before the first
// instruction.
uint32_t Reader::CountOf(RegisterType type) const {
  const RegisterFile* file = FindFile(type);
  if (!file) return 0;
  return program_.is_pixel_shader ? file->in_pixel_shader : file->in_vertex_shader;
}

const char* Reader::Declare() {
  if (rest_.size() != 2) return "a declaration has the wrong length";
  const auto declaration = Decode<tokens::DeclarationToken>(rest_.front());
  rest_ = rest_.subspan(1);
  const OperandToken target = TakeRegister();
  if (target.number >= CountOf(target.type())) return "a declared register does not exist";

  Semantic semantic{static_cast<uint8_t>(declaration.usage),
                    static_cast<uint8_t>(declaration.usage_index)};
  // For ps_2_0 the register number decides the semantic in place of the token's usage: input 1 is
  // color 1, input 5 is texture coordinate 3.
  if (is_model2_) {
    const auto number = static_cast<uint8_t>(target.number);
    semantic = number < kModel2Colors
                   ? Semantic{D3DDECLUSAGE_COLOR, number}
                   : Semantic{D3DDECLUSAGE_TEXCOORD, static_cast<uint8_t>(number - kModel2Colors)};
  }
  switch (target.type()) {
    case RegisterType::kInput:
      program_.inputs.push_back({semantic, target.number, target.mask()});
      return nullptr;
    case RegisterType::kOutput:
      program_.outputs.push_back({semantic, target.number, target.mask()});
      return nullptr;
    // Register 0 is the position and 1 the face; CountOf has already refused higher numbers.
    // NoteUse later demands the flag set here.
    case RegisterType::kMiscellaneous:
      (target.number ? program_.reads_face : program_.reads_position) = true;
      return nullptr;
    case RegisterType::kSampler:
      if (declaration.texture_type < TextureType::k2D ||
          declaration.texture_type > TextureType::kVolume) {
        return "a sampler has no known type";
      }
      // Inputs and outputs may repeat a register number, but a sampler has one type and so one
      // declaration.
      if (std::ranges::count(program_.samplers, target.number, &Sampler::number)) {
        return "a sampler is declared twice";
      }
      program_.samplers.push_back({target.number, declaration.texture_type});
      return nullptr;
    default:
      return "such a register cannot be declared";
  }
}

const char* Reader::Define(Opcode opcode, RegisterType type, size_t value_count) {
  // Checked before anything is taken: afterwards rest_ holds exactly value_count words, so the
  // copy below cannot run past the four floats.
  if (rest_.size() != 1 + value_count) return "a definition has the wrong length";
  const OperandToken target = TakeRegister();
  if (target.type() != type || target.number >= CountOf(type)) {
    return "a defined constant does not exist";
  }
  if (opcode == Opcode::kDef) {
    // The words are the bits of floats. Defining a register again replaces its earlier values.
    std::ranges::transform(rest_, program_.defined[target.number].begin(), Decode<float>);
  } else if (opcode == Opcode::kDefi) {
    // A count of 300 becomes 255 and -1 becomes 0, so no loop gets a negative or huge count. Start
    // and step stay as they are, and the fourth value is not used.
    program_.integers[target.number] = {std::clamp(Decode<int32_t>(rest_[0]), 0, kMostRounds),
                                        Decode<int32_t>(rest_[1]), Decode<int32_t>(rest_[2])};
  } else {
    program_.booleans[target.number] = rest_[0] != 0;
  }
  return nullptr;
}

const char* Reader::ReadInstruction(tokens::InstructionToken token) {
  const auto* form =
      std::ranges::find(tokens::kInstructionForms, token.opcode, &tokens::InstructionForm::opcode);
  if (form == std::end(tokens::kInstructionForms)) return "the instruction is not of model 3";
  // Compares with the opposite stage, so forms that belong to both pass.
  if (form->stages ==
      (program_.is_pixel_shader ? tokens::Stages::kVertex : tokens::Stages::kPixel)) {
    return "the instruction belongs to the other stage";
  }
  if (!HasValidControl(*form, token.control)) return "the instruction has no such variant";
  // Counts across all routines, labels and flow control included; the 32768th still passes.
  if (++instruction_count_ > kMostInstructions) return "there are too many instructions";

  Instruction instruction{token.opcode, token.control, token.predicated != 0};
  std::string_view letters = form->operands;
  // Tokens come in a fixed order: destination, predicate if there is one, then sources. Reading in
  // another order would take one operand for another.
  if (!letters.empty() && tokens::IsDestination(letters[0])) {
    if (const char* problem = ReadOperand(letters[0], 1, instruction.destination)) return problem;
    letters.remove_prefix(1);
    if (instruction.is_predicated) {
      if (const char* problem = ReadOperand('c', 1, instruction.predicate)) return problem;
    }
  } else if (instruction.is_predicated) {
    return "flow control cannot be predicated";
  }
  for (size_t i = 0; i < letters.size(); ++i) {
    // A matrix instruction's second source stands for several consecutive registers, so the whole
    // run is checked and noted: kM4x3 takes 3. For other instructions RowsOf gives 0, which is
    // raised to 1.
    const uint32_t registers = i == 1 ? std::max(RowsOf(token.opcode), 1u) : 1;
    if (const char* problem = ReadOperand(letters[i], registers, instruction.sources[i])) {
      return problem;
    }
  }
  // Nest comes after the operands because a label's number is read from the first source.
  return rest_.empty() ? Nest(instruction) : "the instruction has too many operands";
}

const char* Reader::ReadOperand(char letter, uint32_t registers, Operand& operand) {
  if (rest_.empty()) return "an operand is missing";
  const OperandToken token = operand.token = TakeRegister();
  // Checks the end of the run: in a vertex shader with 256 constants, four rows from 252 fit
  // (256), but from 253 they do not (257).
  if (token.number + registers > CountOf(token.type())) return "a register does not exist";
  // The pointer cannot be null here: an unlisted type has 0 registers, and registers is at least
  // 1, so the check above has refused it.
  const RegisterFile& file = *FindFile(token.type());
  if (file.operands.find(letter) == std::string_view::npos) {
    return "a register is of the wrong type";
  }
  const bool is_modifier_known =
      tokens::IsDestination(letter) ? token.shift() == 0 : CanModify(token.modifier(), letter);
  if (!is_modifier_known) return "an operand's modifier is not of model 3";

  if (token.relative) {
    if (!file.can_be_indexed || rest_.empty()) return "a register cannot be indexed";
    // A relative operand brings a second token that names the index register. In a pixel shader
    // only the loop counter passes: ps_3_0 has 0 address registers, and for ps_2_0 TakeRegister
    // turns that type into an input.
    operand.address = TakeRegister();
    const RegisterType by = operand.address.type();
    if ((by != RegisterType::kAddress && by != RegisterType::kLoopCounter) ||
        operand.address.number >= CountOf(by)) {
      return "an index is neither an address nor the loop counter";
    }
  }
  return NoteUse(operand, registers);
}

const char* Reader::NoteUse(const Operand& operand, uint32_t registers) {
  const OperandToken token = operand.token;
  const uint32_t number = token.number;
  bool is_declared = true;
  switch (token.type()) {
    case RegisterType::kConstant:
      program_.indexes_constants |= token.relative;
      // The index is known only when the shader runs, so the whole file counts as read: 256
      // constants for a vertex shader, 224 for a pixel shader.
      if (token.relative) program_.constant_count = CountOf(RegisterType::kConstant);
      for (uint32_t each = number; each < number + registers; ++each) {
        // Defined constants do not come from the device, so they do not raise the count. Otherwise
        // it is the highest number plus 1: kM4x4 from register 10 gives 14.
        if (program_.defined.contains(each)) continue;
        program_.constant_count = std::max(program_.constant_count, each + 1);
      }
      break;
    case RegisterType::kColorOutput:
      program_.written_colors |= 1u << number;
      break;
    case RegisterType::kDepthOutput:
      program_.writes_depth = true;
      break;
    case RegisterType::kInput:
      // With a relative operand the register actually read is unknown, so no declaration is
      // demanded.
      is_declared = token.relative || std::ranges::count(program_.inputs, number, &Varying::number);
      break;
    case RegisterType::kOutput:
      is_declared =
          token.relative || std::ranges::count(program_.outputs, number, &Varying::number);
      break;
    case RegisterType::kSampler:
      is_declared = std::ranges::count(program_.samplers, number, &Sampler::number);
      break;
    case RegisterType::kMiscellaneous:
      is_declared = number ? program_.reads_face : program_.reads_position;
      break;
    default:
      break;
  }
  return is_declared ? nullptr : "a register is not declared";
}

const char* Reader::Nest(const Instruction& instruction) {
  const Opcode opcode = instruction.opcode;
  // Refuses both a label without a `ret` before it and anything but a label after a `ret`.
  // Routines therefore follow each other without stray code between them.
  if (has_returned_ != (opcode == Opcode::kLabel)) return "a label and a `ret` need each other";
  // kNop stands for no open block; it matches none of the openers tested below.
  const Opcode innermost = blocks_.empty() ? Opcode::kNop : blocks_.back();
  switch (opcode) {
    case Opcode::kLabel:
      // Opens the routine that later instructions go to. Labels and `ret`s return early and are
      // not stored, so the end of a routine's list is its return.
      program_.routines.push_back({instruction.sources[0].token.number});
      has_returned_ = false;
      return nullptr;
    case Opcode::kRet:
      has_returned_ = true;
      return blocks_.empty() ? nullptr : "a `ret` is inside of a block";
    case Opcode::kIf:
    case Opcode::kIfc:
    case Opcode::kLoop:
    case Opcode::kRep:
      if (blocks_.size() == kDeepestBlocks) return "blocks are nested too deeply";
      // An `ifc` is kept as an `if`, so `else` and `endif` have one kind to look for.
      blocks_.push_back(opcode == Opcode::kIfc ? Opcode::kIf : opcode);
      break;
    case Opcode::kElse:
      if (innermost != Opcode::kIf) return "an `else` has no `if`";
      // Replaces the `if` instead of nesting, so a second `else` finds no `if` and is refused,
      // while `endif` accepts either.
      blocks_.back() = Opcode::kElse;
      break;
    case Opcode::kEndif:
      if (innermost != Opcode::kIf && innermost != Opcode::kElse) return "an `endif` has no `if`";
      blocks_.pop_back();
      break;
    case Opcode::kEndloop:
    case Opcode::kEndrep:
      if (innermost != (opcode == Opcode::kEndloop ? Opcode::kLoop : Opcode::kRep)) {
        return "a loop ends that has not begun";
      }
      blocks_.pop_back();
      break;
    case Opcode::kBreak:
    case Opcode::kBreakc:
    case Opcode::kBreakp:
      // Searches all open blocks, not just the innermost, because a `break` usually stands in an
      // `if` inside its loop.
      if (!std::ranges::count(blocks_, Opcode::kLoop) &&
          !std::ranges::count(blocks_, Opcode::kRep)) {
        return "a `break` is outside of loops";
      }
      break;
    default:
      break;
  }
  program_.routines.back().instructions.push_back(instruction);
  return nullptr;
}

// Calls lead forwards, so none comes back to its caller.
const char* Reader::CheckCalls() const {
  std::map<uint32_t, uint32_t> depths;  // of the calls that begin at a label
  // Goes from the last routine to the first, so depths knows only the labels behind the current
  // routine. A routine's own label is added after its calls are checked, which also refuses a call
  // to itself.
  for (size_t i = program_.routines.size(); i-- > 0;) {
    const Routine& routine = program_.routines[i];
    uint32_t depth = 0;
    for (const Instruction& instruction : routine.instructions) {
      if (instruction.opcode != Opcode::kCall && instruction.opcode != Opcode::kCallnz) continue;
      const auto called = depths.find(instruction.sources[0].token.number);
      if (called == depths.end()) return "a call has no label behind it";
      // If the main code calls A and A calls B, then B has depth 0, A has 1 and the main code 2. A
      // routine with several calls takes the deepest.
      depth = std::max(depth, called->second + 1);
    }
    if (depth > kDeepestCalls) return "calls are nested too deeply";
    // The first routine is the main code and has no label, so it is left out.
    if (i > 0 && !depths.emplace(routine.label, depth).second) return "a label is there twice";
  }
  return nullptr;
}

const char* Reader::Finish() {
  if (!blocks_.empty()) return "a block does not end";
  // Looks for a declared output with position index 0; whether the shader writes to it is not
  // examined.
  if (!program_.is_pixel_shader &&
      !std::ranges::count(program_.outputs, Semantic{D3DDECLUSAGE_POSITION, 0},
                          &Varying::semantic)) {
    return "a vertex shader has no position";
  }
  return CheckCalls();
}

}  // namespace

// The words must begin with the version and contain the end token, which is all that stops the
// loop. The program should be fresh, since the reader adds to its lists. After a complaint it is
// left partly filled.
std::string ReadProgram(const uint32_t* words, Program& program) {
  const uint32_t version = words[0];
  if (version != tokens::kVertexShader3 && version != tokens::kPixelShader3 &&
      version != tokens::kPixelShader2) {
    return fmt::format("version {:#x} is not supported", version);
  }
  program.is_pixel_shader = version != tokens::kVertexShader3;
  Reader reader(program, version == tokens::kPixelShader2);
  // Starts behind the version word and moves by whole instructions, so an operand or comment word
  // that equals the end token does not end the loop.
  for (size_t at = 1; words[at] != tokens::kEnd; at += tokens::LengthOf(words[at])) {
    if (const char* problem = reader.Read({words + at, tokens::LengthOf(words[at])})) {
      return fmt::format("token {} ({:#010x}): {}", at, words[at], problem);
    }
  }
  const char* problem = reader.Finish();
  return problem ? problem : "";
}

}  // namespace platform::shader::model3
