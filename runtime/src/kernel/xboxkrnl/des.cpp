/*
 * Runs DES with its bit permutations as tables, some of them derived at compile time. ExpandDesKey
 * turns a key into sixteen round keys, which RunDes takes in order to encrypt and in reverse to
 * decrypt. RunTripleDes chains three such runs. Blocks and keys are plain numbers here, so callers
 * settle the byte order when they load and store them.
 */
#include "xboxkrnl/des.h"

#include <bit>
#include <cstddef>
#include <utility>

namespace zub::kernel::xboxkrnl {
namespace {

// For each bit of the result, from the highest: the input's bit, counted from 1.
template <size_t kCount>
using Permutation = std::array<uint8_t, kCount>;

constexpr Permutation<64> kInitial = {
    58, 50, 42, 34, 26, 18, 10, 2,  60, 52, 44, 36, 28, 20, 12, 4,  62, 54, 46, 38, 30, 22,
    14, 6,  64, 56, 48, 40, 32, 24, 16, 8,  57, 49, 41, 33, 25, 17, 9,  1,  59, 51, 43, 35,
    27, 19, 11, 3,  61, 53, 45, 37, 29, 21, 13, 5,  63, 55, 47, 39, 31, 23, 15, 7,
};

constexpr Permutation<32> kRound = {
    16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
    2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25,
};

// Multiples of 8 do not occur, so the lowest bit of each key byte has no effect.
constexpr Permutation<56> kKeyChoice = {
    57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18, 10, 2,  59, 51, 43,
    35, 27, 19, 11, 3,  60, 52, 44, 36, 63, 55, 47, 39, 31, 23, 15, 7,  62, 54,
    46, 38, 30, 22, 14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4,
};

// The first 24 entries draw on the left key half alone (1 to 28), the last 24 on the right.
constexpr Permutation<48> kRoundKeyChoice = {
    14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,  26, 8,  16, 7,  27, 20, 13, 2,
    41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32,
};

// By box, then by the outer two bits and the inner four bits of a group.
constexpr uint8_t kBoxes[8][4][16] = {
    {{14, 4, 13, 1, 2, 15, 11, 8, 3, 10, 6, 12, 5, 9, 0, 7},
     {0, 15, 7, 4, 14, 2, 13, 1, 10, 6, 12, 11, 9, 5, 3, 8},
     {4, 1, 14, 8, 13, 6, 2, 11, 15, 12, 9, 7, 3, 10, 5, 0},
     {15, 12, 8, 2, 4, 9, 1, 7, 5, 11, 3, 14, 10, 0, 6, 13}},
    {{15, 1, 8, 14, 6, 11, 3, 4, 9, 7, 2, 13, 12, 0, 5, 10},
     {3, 13, 4, 7, 15, 2, 8, 14, 12, 0, 1, 10, 6, 9, 11, 5},
     {0, 14, 7, 11, 10, 4, 13, 1, 5, 8, 12, 6, 9, 3, 2, 15},
     {13, 8, 10, 1, 3, 15, 4, 2, 11, 6, 7, 12, 0, 5, 14, 9}},
    {{10, 0, 9, 14, 6, 3, 15, 5, 1, 13, 12, 7, 11, 4, 2, 8},
     {13, 7, 0, 9, 3, 4, 6, 10, 2, 8, 5, 14, 12, 11, 15, 1},
     {13, 6, 4, 9, 8, 15, 3, 0, 11, 1, 2, 12, 5, 10, 14, 7},
     {1, 10, 13, 0, 6, 9, 8, 7, 4, 15, 14, 3, 11, 5, 2, 12}},
    {{7, 13, 14, 3, 0, 6, 9, 10, 1, 2, 8, 5, 11, 12, 4, 15},
     {13, 8, 11, 5, 6, 15, 0, 3, 4, 7, 2, 12, 1, 10, 14, 9},
     {10, 6, 9, 0, 12, 11, 7, 13, 15, 1, 3, 14, 5, 2, 8, 4},
     {3, 15, 0, 6, 10, 1, 13, 8, 9, 4, 5, 11, 12, 7, 2, 14}},
    {{2, 12, 4, 1, 7, 10, 11, 6, 8, 5, 3, 15, 13, 0, 14, 9},
     {14, 11, 2, 12, 4, 7, 13, 1, 5, 0, 15, 10, 3, 9, 8, 6},
     {4, 2, 1, 11, 10, 13, 7, 8, 15, 9, 12, 5, 6, 3, 0, 14},
     {11, 8, 12, 7, 1, 14, 2, 13, 6, 15, 0, 9, 10, 4, 5, 3}},
    {{12, 1, 10, 15, 9, 2, 6, 8, 0, 13, 3, 4, 14, 7, 5, 11},
     {10, 15, 4, 2, 7, 12, 9, 5, 6, 1, 13, 14, 0, 11, 3, 8},
     {9, 14, 15, 5, 2, 8, 12, 3, 7, 0, 4, 10, 1, 13, 11, 6},
     {4, 3, 2, 12, 9, 5, 15, 10, 11, 14, 1, 7, 6, 0, 8, 13}},
    {{4, 11, 2, 14, 15, 0, 8, 13, 3, 12, 9, 7, 5, 10, 6, 1},
     {13, 0, 11, 7, 4, 9, 1, 10, 14, 3, 5, 12, 2, 15, 8, 6},
     {1, 4, 11, 13, 12, 3, 7, 14, 10, 15, 6, 8, 0, 5, 9, 2},
     {6, 11, 13, 8, 1, 4, 10, 7, 9, 5, 0, 15, 14, 2, 3, 12}},
    {{13, 2, 8, 4, 6, 15, 11, 1, 10, 9, 3, 14, 5, 0, 12, 7},
     {1, 15, 13, 8, 10, 3, 7, 4, 12, 5, 6, 11, 0, 14, 9, 2},
     {7, 11, 4, 1, 9, 12, 14, 2, 0, 6, 10, 13, 15, 3, 5, 8},
     {2, 1, 14, 7, 4, 10, 8, 13, 15, 12, 9, 0, 3, 5, 6, 11}},
};

// `bits` is the width of the input: source 1 of a 64-bit value is reached by a shift of 63. Each
// step pushes the result up by one, so the first entry ends as the highest of kCount bits.
template <size_t kCount>
constexpr uint64_t Permute(const Permutation<kCount>& permutation, uint64_t value, int bits) {
  uint64_t result = 0;
  for (const uint8_t source : permutation) result = result << 1 | (value >> (bits - source) & 1);
  return result;
}

// Inverts kInitial, which sends input bit 58 to place 1; entry 58 here is therefore 1.
constexpr Permutation<64> kFinal = [] {
  Permutation<64> inverse{};
  for (int i = 0; i < 64; ++i) inverse[kInitial[i] - 1] = i + 1;
  return inverse;
}();

// A box and the permutation after it in one look-up.
constexpr auto kPermutedBoxes = [] {
  std::array<std::array<uint32_t, 64>, 8> boxes{};
  for (int box = 0; box < 8; ++box) {
    for (int group = 0; group < 64; ++group) {
      // The outer two bits choose the row and the inner four the column: for box 0, group 27
      // (011011) gives row 1, column 13 and so 5. The output is then moved to the box's own four
      // bits, the highest for box 0, before it is permuted.
      const uint32_t output = kBoxes[box][(group >> 4 & 2) | (group & 1)][group >> 1 & 15];
      boxes[box][group] = Permute(kRound, output << (28 - 4 * box), 32);
    }
  }
  return boxes;
}();

uint32_t MixHalf(uint32_t half, uint64_t round_key) {
  uint32_t mixed = 0;
  for (int box = 0; box < 8; ++box) {
    // Groups of six bits, each sharing its outer ones with its neighbours.
    const uint32_t group = std::rotl(half, 4 * box + 5) & 0x3F;
    // The key's highest six bits belong to box 0, hence the shift of 42 that falls by 6. The
    // boxes' outputs lie in separate bits even after the permutation, so XOR merely joins them.
    mixed ^= kPermutedBoxes[box][group ^ (round_key >> (42 - 6 * box) & 0x3F)];
  }
  return mixed;
}

uint64_t RunDes(const DesKeySchedule& keys, uint64_t block, bool encrypt) {
  block = Permute(kInitial, block, 64);
  uint32_t left = block >> 32;
  uint32_t right = static_cast<uint32_t>(block);
  for (int round = 0; round < 16; ++round) {
    // A round changes one half by a function of the other, so the same step with the same key
    // undoes it. Decryption therefore needs only the reverse order of keys, not an inverse of
    // MixHalf.
    left ^= MixHalf(right, keys[encrypt ? round : 15 - round]);
    std::swap(left, right);
  }
  // The loop swaps after its last round too; putting the right half on top takes that swap back,
  // without which decryption would not mirror encryption.
  return Permute(kFinal, uint64_t(right) << 32 | left, 64);
}

}  // namespace

DesKeySchedule ExpandDesKey(uint64_t key) {
  constexpr uint32_t kHalf = 0x0FFFFFFF;
  const uint64_t chosen = Permute(kKeyChoice, key, 64);
  uint32_t left = chosen >> 28;
  uint32_t right = chosen & kHalf;
  DesKeySchedule schedule;
  for (int round = 0; round < 16; ++round) {
    // Shifts of 1 in four rounds and 2 in twelve add up to 28, one full turn of each half.
    const int shift = round == 0 || round == 1 || round == 8 || round == 15 ? 1 : 2;
    // Rotates within 28 bits; the mask drops what the left shift pushes above them, which would
    // otherwise leak into the other half below.
    left = (left << shift | left >> (28 - shift)) & kHalf;
    right = (right << shift | right >> (28 - shift)) & kHalf;
    schedule[round] = Permute(kRoundKeyChoice, uint64_t(left) << 28 | right, 56);
  }
  return schedule;
}

// The middle run goes the opposite way, so when the first two keys are equal they cancel out and a
// single DES with the third remains. Undoing starts from the third key.
uint64_t RunTripleDes(const std::array<DesKeySchedule, 3>& keys, uint64_t block, bool encrypt) {
  block = RunDes(keys[encrypt ? 0 : 2], block, encrypt);
  block = RunDes(keys[1], block, !encrypt);
  return RunDes(keys[encrypt ? 2 : 0], block, encrypt);
}

}  // namespace zub::kernel::xboxkrnl
