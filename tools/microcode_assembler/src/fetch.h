// Fetch instructions: from vertex buffers and from textures.
#pragma once

#include <optional>

#include "instruction.h"

namespace microcode {

class FetchAssembler {
 public:
  // Nothing if the line is no fetch.
  std::optional<Instruction> Assemble(Line line);

 private:
  Instruction AssembleVertexFetch(Line& line, bool is_mini);

  Instruction last_full_fetch_;
};

}  // namespace microcode
