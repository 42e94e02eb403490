// What a shader says of its registers, its resources and its stage before its code.
#pragma once

#include "shader/reader/token_stream.h"

namespace platform::shader {

// Reads the rest of the instruction that begins with `token`. False when that declares nothing.
bool ReadDeclaration(uint32_t token, TokenStream& tokens, Program& program);

}  // namespace platform::shader
