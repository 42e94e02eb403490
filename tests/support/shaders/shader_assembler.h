// Assembles shaders in containers from text, for tests of whatever takes compiled shaders.
//
// One declaration or instruction a line, in the usual notation:
//
//   dcl_constantbuffer cb0[4]
//   dcl_resource t1 2darray float       also buffer, 2d, 2dms, 3d, cube; uint, sint
//   dcl_input_ps v0.xyzw linear         a signature element comes with each register
//   dcl_output_siv o1.xyzw position
//   dcl_temps 2
//   add_sat r0.xy, -|v0.zwzz|, l(1.0, 2.0, 0, 0)
//   if_nz r0.x
//
// A register's number is its place and its operand id at once, and it lies in space 0, unless:
//
//   dcl_resource t1[4:*] 3d float space=2     id 1 is t4 and all behind it; t1[r0.x+4] chooses
//   dcl_uav_typed u1 buffer uint ordered
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace shader_assembler {

// `profile` is ps, vs, gs, ds or cs. A text that is not understood ends the test.
std::vector<uint8_t> Assemble(std::string_view profile, std::string_view text);

// Writes the checksum that belongs to the container's bytes.
void Seal(std::vector<uint8_t>& container);

}  // namespace shader_assembler
