// Assembles shaders for the console's GPU, from the text that the runtime's disassembly writes:
//
//   exec
//     vfetch_full r1.xyz1, r0.x, vf95, DataFormat=FMT_32_32_32_FLOAT, Stride=5
//     vfetch_mini r0.xy__, Offset=3, DataFormat=FMT_32_32_FLOAT
//   alloc position
//   exec
//     mul oPos, r1, c0
//   alloc interpolators
//   exece
//     max o0.xy__, r0, r0
//     + rcp o0.__z_, r1.z
//
// `vfN` is vertex fetch constant 95 - N. Comments mean nothing, but for "// PredicateClean=false"
// behind an exec. For those who write by hand:
//  - a label may have any name;
//  - an exec may hold any number of instructions, and becomes as many execs as that takes;
//  - an operand's swizzle may be short, and repeats its last letter: `c0.x`;
//  - a result's mask may name only what is written: `r0.xz`, and for fetches `r0.xy`;
//  - vertex fetches take `SignedConversionMode=1`, and any named value may be given by its number.
//
// It shares nothing with the runtime's reader of microcode, so that each is a check of the other.
#pragma once

#include <cstdint>
#include <span>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace microcode {

// Tells the line, and what is wrong with it.
struct Error : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// The program's words, in the host's byte order. Throws Error.
std::vector<uint32_t> Assemble(std::string_view text);

// The same words as they lie in guest memory.
std::vector<uint8_t> GuestBytes(std::span<const uint32_t> words);

}  // namespace microcode
