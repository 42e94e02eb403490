// Assembles Direct3D 9's shaders of model 3 from their documented text:
//
//   ps_3_0
//   def c8, 1, 0, -1, 0.5
//   dcl_texcoord1 v0.xy
//   dcl_2d s0
//   texld r0, v0, s0
//   setp_gt p0, r0, c8.w               // a comment
//   (!p0.x) mad_sat r0.rgb, -r0_abs, c2[aL], c8.x
//   mov oC0, r0
//
// A short swizzle repeats its last letter. Whether the program makes sense is the device's to say:
// this checks only names and the number of operands.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace model3 {

// Tells the line, and what is wrong with it.
struct Error : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// From the version to the end token. Throws Error.
std::vector<uint32_t> Assemble(std::string_view text);

}  // namespace model3
