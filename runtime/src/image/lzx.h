// The LZX decoder.
#pragma once

#include <cstdint>
#include <span>

namespace zub::runtime {

// Fills `output` from the compressed stream. `history` is what lies before the output as far as
// matches are concerned. False for a broken stream.
//
// The stream is the one of cabinet files: frames of 32 KiB, each beginning at a whole 16-bit word.
bool DecodeLzx(std::span<const uint8_t> input, uint32_t window_size,
               std::span<const uint8_t> history, std::span<uint8_t> output);

}  // namespace zub::runtime
