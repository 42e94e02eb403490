// The three words of an instruction, and the operands that its kinds have in common.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "line.h"

namespace microcode {

struct Field {
  uint8_t word;
  uint8_t first_bit;
  uint8_t width = 1;

  // One of the equal parts that the field is made of, the lowest first.
  constexpr Field Part(uint32_t index, uint8_t part_width) const {
    return {word, static_cast<uint8_t>(first_bit + index * part_width), part_width};
  }
  constexpr uint32_t mask() const { return ((1u << width) - 1) << first_bit; }
};

// The two halves of an ALU instruction share many bits. So it remembers which ones have been given
// a value, and refuses to give them another.
class Instruction {
 public:
  void Require(const Line& line, Field field, uint32_t value) {
    if ((words_[field.word] ^ value << field.first_bit) & field.mask() & given_[field.word]) {
      line.Fail("one instruction cannot hold all of these operands");
    }
    Set(field, value);
  }
  void Set(Field field, uint32_t value) {
    uint32_t& word = words_[field.word];
    word = (word & ~field.mask()) | (value << field.first_bit & field.mask());
    given_[field.word] |= field.mask();
  }
  void SetUnlessGiven(Field field, uint32_t value) {
    if (!(given_[field.word] & field.mask())) Set(field, value);
  }
  uint32_t Get(Field field) const { return (words_[field.word] & field.mask()) >> field.first_bit; }

  const std::array<uint32_t, 3>& words() const { return words_; }

 private:
  std::array<uint32_t, 3> words_{};
  std::array<uint32_t, 3> given_{};
};

enum class Addressing { kAbsolute, kAddressRegister, kLoopIndex };

// "3", "[3]", "[3+a0]" or "[3+aL]".
struct Index {
  uint32_t number;
  Addressing addressing;
};
Index ReadIndex(Line& line, int32_t max);
// Temporary registers are never relative to a0.
Index ReadRegisterIndex(Line& line);

// The channel that each of the four components reads.
using Swizzle = std::array<uint32_t, 4>;
Swizzle ReadSwizzle(Line& line);

// Up to four of the characters "xyzw01_".
std::string_view ReadWriteMask(Line& line);

}  // namespace microcode
