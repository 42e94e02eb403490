/*
 * Writes random microcode by recursive descent. Blocks draw loops, jumps and execs; loops and
 * jumps open deeper blocks, while execs end the descent with instructions, each a vector operation
 * and sometimes a scalar one beside it. The parts append to one string as they draw from the
 * caller's generator, so adding or moving a draw changes the text that follows for a given seed.
 */
#include "random_programs.h"

#include <fmt/format.h>

#include "zub/graphics/pipeline/shader/ucode.h"

namespace guest_shaders {
namespace {

using namespace zub::graphics;

class Writer {
 public:
  explicit Writer(std::mt19937& random) : random_(random), relative_registers_(OneIn(4)) {}

  void Block(uint32_t depth) {
    for (uint32_t count = 1 + Below(3); count--;) {
      // From depth 3 on, only Exec is left, which ends the recursion; above that, four draws in
      // six are execs too.
      const uint32_t kind = depth < 3 ? Below(6) : 5;
      kind == 0 ? Loop(depth) : kind == 1 ? Jump(depth) : Exec();
    }
  }

  std::string text;

 private:
  uint32_t Below(uint32_t count) { return random_() % count; }
  bool OneIn(uint32_t count) { return Below(count) == 0; }
  const char* Not() { return OneIn(2) ? "!" : ""; }
  std::string Predicate(uint32_t one_in) {
    return OneIn(one_in) ? fmt::format("({}p0) ", Not()) : "";
  }

  void Loop(uint32_t depth) {
    const uint32_t constant = Below(4);
    const uint32_t label = labels_++;
    text += fmt::format("loop i{}, after{}\nlabel body{}\n", constant, label, label);
    Block(depth + 1);
    text +=
        fmt::format("{}endloop i{}, body{}\nlabel after{}\n", Predicate(3), constant, label, label);
  }

  void Jump(uint32_t depth) {
    const uint32_t label = labels_++;
    // The target lies after the block, so a jump only goes forward and can't make a program
    // endless.
    text +=
        OneIn(2) ? fmt::format("cjmp {}b{}, ", Not(), Below(8)) : fmt::format("({}p0) jmp ", Not());
    text += fmt::format("after{}\n", label);
    Block(depth + 1);
    text += fmt::format("label after{}\n", label);
  }

  void Exec() {
    text += OneIn(4) ? fmt::format("cexec {}b{}\n", Not(), Below(8)) : Predicate(3) + "exec\n";
    for (uint32_t count = 1 + Below(5); count--;) Instruction();
  }

  std::string Register() {
    const uint32_t number = 1 + Below(7);
    return relative_registers_ && OneIn(8) ? fmt::format("[{}+aL]", number)
                                           : std::to_string(number);
  }

  std::string Result() {
    std::string result = fmt::format("{} r{}.", OneIn(5) ? "_sat" : "", Register());
    for (const char component : {'x', 'y', 'z', 'w'}) result += OneIn(3) ? '_' : component;
    return result;
  }

  // An instruction has room for few kinds of constants, so it gets one constant at most.
  std::string Operand(uint32_t components, bool may_be_constant) {
    const bool is_constant = may_be_constant && OneIn(2);
    std::string index = Register();
    if (is_constant && OneIn(4)) index = fmt::format("[{}+{}]", Below(200), OneIn(2) ? "a0" : "aL");
    if (is_constant && !index.ends_with(']')) index = std::to_string(Below(200));
    if (OneIn(6)) index = index.ends_with(']') ? "_abs" + index : "_abs[" + index + "]";
    std::string operand =
        fmt::format(", {}{}{}.", OneIn(4) ? "-" : "", is_constant ? 'c' : 'r', index);
    while (components--) operand += "xyzw"[Below(4)];
    return operand;
  }

  // Leans on the enum's order: kExp to kRsq and everything from kSqrt on are left out.
  static bool IsExact(AluScalarOpcode opcode) {
    using enum AluScalarOpcode;
    return opcode < kExp || (opcode > kRsq && opcode < kSqrt);
  }

  void Instruction() {
    const std::string predicate = Predicate(4);
    const auto& vector = GetAluOpcodeInfo(AluVectorOpcode{Below(30)});
    const uint32_t sources = std::ranges::count_if(vector.source_masks, std::identity());
    // Source 0, 1 or 2 of the vector operation may be a constant. A scalar operation only follows
    // fewer than three sources, so 2 is then free to mean the scalar's operand, and the pair still
    // has one constant at most.
    const uint32_t constant = Below(3);
    text += predicate + vector.name + Result();
    for (uint32_t i = 0; i < sources; ++i) text += Operand(4, i == constant);
    text += '\n';

    const AluScalarOpcode opcode{Below(41)};
    if (sources == 3 || !IsExact(opcode)) return;
    const auto& scalar = GetAluOpcodeInfo(opcode);
    text += "+ " + predicate + scalar.name + Result();
    if (scalar.component_count) text += Operand(scalar.component_count, constant == 2);
    text += '\n';
  }

  // Has to be declared before relative_registers_, whose initializer already draws from it.
  std::mt19937& random_;
  const bool relative_registers_;
  uint32_t labels_ = 0;
};

}  // namespace

std::string RandomProgramBody(std::mt19937& random) {
  // One writer for both blocks, so that label numbers go on counting and stay unique.
  Writer writer(random);
  writer.Block(0);
  writer.Block(0);
  return writer.text;
}

}  // namespace guest_shaders
