// The tokens of a shader's instructions, and the first thing that was wrong with them.
//
// Reading goes on after a fault, with zeros, so that only the loop over instructions has to ask.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "shader/program.h"

namespace platform::shader {

// The fields of an opcode token.
constexpr Opcode OpcodeOf(uint32_t token) { return static_cast<Opcode>(token & 0x7FF); }
constexpr bool IsExtended(uint32_t token) { return token >> 31; }

class TokenStream {
 public:
  // Relative indices are held against the temporaries that `program` has by then.
  TokenStream(std::span<const uint32_t> tokens, const Program& program)
      : rest_(tokens), program_(program) {}

  // Goes to the next instruction, whose first token is its opcode. False at the end or after a
  // fault.
  bool NextInstruction();

  // The next token of the current instruction; 0 after its end.
  uint32_t Next();
  Operand ReadOperand();

  void Fail(std::string_view reason);
  const std::string& error() const { return error_; }

 private:
  Index ReadIndex(uint32_t representation);

  std::span<const uint32_t> instruction_;  // what is left of it
  std::span<const uint32_t> rest_;
  const Program& program_;
  std::string error_;
};

}  // namespace platform::shader
