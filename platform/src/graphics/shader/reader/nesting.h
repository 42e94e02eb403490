// The structures that are open while a shader's instructions are read.
#pragma once

#include <optional>
#include <set>
#include <vector>

#include "shader/reader/token_stream.h"

namespace platform::shader {

class Nesting {
 public:
  explicit Nesting(TokenStream& tokens) : tokens_(tokens) {}

  // Fails the stream if the instruction cannot stand here.
  void Follow(const Instruction& instruction);
  bool is_closed() const { return open_.empty(); }

 private:
  struct Structure {
    Opcode opcode;
    std::set<std::optional<uint32_t>> labels;  // of a switch; none for its default
  };

  void CheckLabels(const Instruction& instruction);
  void Nest(Opcode opcode);
  bool Close(bool matches);

  TokenStream& tokens_;
  std::vector<Structure> open_;
  bool awaits_label_ = false;
};

}  // namespace platform::shader
