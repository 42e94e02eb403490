/*
 * Encrypts and decrypts AES blocks in two ways: with look-up tables built at compile time, for all
 * three key sizes, and with the processor's AES instructions, for CBC with 128-bit keys. A key is
 * first expanded into a schedule, which is passed to the later calls; decryption by table needs it
 * inverted. The 128-bit functions keep the schedule as bytes that both ways can read. Single
 * 128-bit blocks go through the CBC functions too, and feed carries the chain from one call to the
 * next.
 */
#include "zub/core/aes.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "zub/core/endian.h"
#include "zub/core/processor.h"

namespace zub {
namespace {

constexpr int kRounds128 = 10;

// A round of one direction: substitution, row shift and column mix in one look-up for each byte.
struct RoundTables {
  std::array<uint8_t, 256> substitute;
  std::array<std::array<uint32_t, 256>, 4> mixed;  // by the byte's row
};

// Adds up shifted copies of left, one for each bit set in right, where adding is XOR. A bit
// shifted out at the top is folded back as 0x1B: 0x80 times 2 gives 0x1B.
constexpr uint8_t MultiplyInField(uint8_t left, uint8_t right) {
  uint8_t product = 0;
  for (; right; right >>= 1) {
    if (right & 1) product ^= left;
    left = (left << 1) ^ (left & 0x80 ? 0x1B : 0);
  }
  return product;
}

constexpr std::array<uint8_t, 256> MakeSubstitution() {
  // 3 generates all numbers but 0, and 0xF6 is its inverse.
  std::array<uint8_t, 256> box{};
  // The two step through the powers of 3 and of its inverse, so their product stays 1. The first
  // step sets box[1] to 0x1F ^ 0x63, which is 0x7C.
  uint8_t number = 1;
  uint8_t inverse = 1;
  do {
    box[number] = inverse ^ std::rotl(inverse, 1) ^ std::rotl(inverse, 2) ^ std::rotl(inverse, 3) ^
                  std::rotl(inverse, 4) ^ 0x63;
    number = MultiplyInField(number, 3);
    inverse = MultiplyInField(inverse, 0xF6);
  } while (number != 1);
  // The loop never reaches 0, which has no inverse and counts as its own.
  box[0] = 0x63;
  return box;
}

constexpr std::array<uint8_t, 256> Invert(const std::array<uint8_t, 256>& box) {
  std::array<uint8_t, 256> inverted{};
  for (int i = 0; i < 256; ++i) inverted[box[i]] = i;
  return inverted;
}

// Each entry is a byte's whole share of the mixed column, row 0 in the top byte. For encryption
// and i = 0, box gives 0x63 and mixed becomes 0xC66363A5; row 1 takes it turned by a byte,
// 0xA5C66363.
constexpr RoundTables MakeTables(const std::array<uint8_t, 256>& box,
                                 const std::array<uint8_t, 4>& column) {
  RoundTables tables{box, {}};
  for (int i = 0; i < 256; ++i) {
    uint32_t mixed = 0;
    for (const uint8_t factor : column) mixed = mixed << 8 | MultiplyInField(factor, box[i]);
    for (int row = 0; row < 4; ++row) tables.mixed[row][i] = std::rotr(mixed, 8 * row);
  }
  return tables;
}

constexpr std::array<uint8_t, 256> kSubstitution = MakeSubstitution();
constexpr RoundTables kEncryption = MakeTables(kSubstitution, {2, 1, 1, 3});
constexpr RoundTables kDecryption = MakeTables(Invert(kSubstitution), {14, 9, 13, 11});

constexpr uint8_t RowOf(uint32_t column, int row) { return column >> (24 - 8 * row); }

uint32_t SubstituteWord(uint32_t word) {
  uint32_t result = 0;
  for (int row = 0; row < 4; ++row) result = result << 8 | kSubstitution[RowOf(word, row)];
  return result;
}

// The decryption tables undo the substitution before they mix. Substituting first cancels that,
// which leaves the bare inverse mix.
uint32_t InvertMixedColumn(uint32_t column) {
  uint32_t result = 0;
  for (int row = 0; row < 4; ++row) {
    result ^= kDecryption.mixed[row][kSubstitution[RowOf(column, row)]];
  }
  return result;
}

// kStep: how many columns further a row takes its byte than the row above it.
template <int kStep>
void RunRounds(const RoundTables& tables, const uint32_t* keys, int rounds, const uint8_t* input,
               uint8_t* output) {
  // The whole input is in state before any output is written, so both may be the same block.
  uint32_t state[4];
  for (int i = 0; i < 4; ++i) state[i] = LoadBig<uint32_t>(input + 4 * i) ^ keys[i];
  for (int round = 1; round < rounds; ++round) {
    keys += 4;
    // Every new column draws on all four old ones, so state must stay whole until next is
    // complete.
    uint32_t next[4];
    for (int i = 0; i < 4; ++i) {
      next[i] = tables.mixed[0][RowOf(state[i], 0)] ^
                tables.mixed[1][RowOf(state[(i + kStep) % 4], 1)] ^
                tables.mixed[2][RowOf(state[(i + 2) % 4], 2)] ^
                tables.mixed[3][RowOf(state[(i + 3 * kStep) % 4], 3)] ^ keys[i];
    }
    std::copy_n(next, 4, state);
  }
  keys += 4;
  // The last round has no column mix, hence the plain substitution.
  for (int i = 0; i < 4; ++i) {
    uint32_t column = 0;
    for (int row = 0; row < 4; ++row) {
      column = column << 8 | tables.substitute[RowOf(state[(i + row * kStep) % 4], row)];
    }
    StoreBig<uint32_t>(output + 4 * i, column ^ keys[i]);
  }
}

AesKeySchedule ReadSchedule(const uint8_t* bytes) {
  AesKeySchedule schedule;
  for (size_t i = 0; i < kAes128ScheduleSize / 4; ++i) {
    schedule[i] = LoadBig<uint32_t>(bytes + 4 * i);
  }
  return schedule;
}

// Reverses the order of the round keys but not of the words in each. With 10 rounds, words 0 to 3
// change places with 40 to 43, and the middle key at 20 stays.
void InvertSchedule(AesKeySchedule& schedule, int rounds) {
  for (int low = 0, high = 4 * rounds; low < high; low += 4, high -= 4) {
    std::swap_ranges(&schedule[low], &schedule[low] + 4, &schedule[high]);
  }
  // Decryption mixes a column before it adds the key, so the keys in between must be mixed alike.
  // The first and last keys meet no mix.
  for (int i = 4; i < 4 * rounds; ++i) schedule[i] = InvertMixedColumn(schedule[i]);
}

void Xor(uint8_t* block, const uint8_t* other) {
  for (size_t i = 0; i < kAesBlockSize; ++i) block[i] ^= other[i];
}

// The processor's own instructions.

#define ZUB_AES_TARGET [[gnu::target("aes,sse4.1")]]

struct RoundKeys {
  __m128i keys[kRounds128 + 1];
};

__m128i LoadBlock(const uint8_t* block) {
  return _mm_loadu_si128(reinterpret_cast<const __m128i*>(block));
}

void StoreBlock(uint8_t* block, __m128i value) {
  _mm_storeu_si128(reinterpret_cast<__m128i*>(block), value);
}

RoundKeys LoadKeys(const uint8_t* schedule) {
  RoundKeys round;
  for (int i = 0; i <= kRounds128; ++i) round.keys[i] = LoadBlock(schedule + 16 * i);
  return round;
}

// Does for the instructions what InvertSchedule does for the tables: key 1 is round 9's with its
// columns inversely mixed, while the two outer keys only change places.
ZUB_AES_TARGET RoundKeys LoadInvertedKeys(const uint8_t* schedule) {
  RoundKeys round;
  round.keys[0] = LoadBlock(schedule + 16 * kRounds128);
  for (int i = 1; i < kRounds128; ++i) {
    round.keys[i] = _mm_aesimc_si128(LoadBlock(schedule + 16 * (kRounds128 - i)));
  }
  round.keys[kRounds128] = LoadBlock(schedule);
  return round;
}

ZUB_AES_TARGET inline __m128i Encrypt(const RoundKeys& round, __m128i block) {
  block = _mm_xor_si128(block, round.keys[0]);
#pragma GCC unroll 9
  for (int i = 1; i < kRounds128; ++i) block = _mm_aesenc_si128(block, round.keys[i]);
  return _mm_aesenclast_si128(block, round.keys[kRounds128]);
}

// Several blocks at a time, since a block's rounds wait for each other.
template <int kBlocks>
ZUB_AES_TARGET inline void Decrypt(const RoundKeys& round, __m128i (&blocks)[kBlocks]) {
  for (__m128i& block : blocks) block = _mm_xor_si128(block, round.keys[0]);
#pragma GCC unroll 9
  for (int i = 1; i < kRounds128; ++i) {
    for (__m128i& block : blocks) block = _mm_aesdec_si128(block, round.keys[i]);
  }
  for (__m128i& block : blocks) block = _mm_aesdeclast_si128(block, round.keys[kRounds128]);
}

// Runs one block at a time, because each needs the ciphertext before it. The last ciphertext goes
// back to feed, so a further call carries on the same chain.
ZUB_AES_TARGET void CbcEncryptWithInstructions(const uint8_t* schedule, const uint8_t* input,
                                               size_t blocks, uint8_t* output, uint8_t* feed) {
  const RoundKeys round = LoadKeys(schedule);
  __m128i chain = LoadBlock(feed);
  for (; blocks; --blocks, input += kAesBlockSize, output += kAesBlockSize) {
    chain = Encrypt(round, _mm_xor_si128(chain, LoadBlock(input)));
    StoreBlock(output, chain);
  }
  StoreBlock(feed, chain);
}

template <int kBlocks>
ZUB_AES_TARGET inline __m128i CbcDecryptGroup(const RoundKeys& round, const uint8_t* input,
                                              uint8_t* output, __m128i chain) {
  __m128i blocks[kBlocks];
  for (int i = 0; i < kBlocks; ++i) blocks[i] = LoadBlock(input + kAesBlockSize * i);
  // Kept now, because Decrypt works in place and output may lie over input.
  const __m128i last = blocks[kBlocks - 1];
  Decrypt(round, blocks);
  // From the end, so that no ciphertext is overwritten before it has been used.
  for (int i = kBlocks - 1; i > 0; --i) {
    const __m128i previous = LoadBlock(input + kAesBlockSize * (i - 1));
    StoreBlock(output + kAesBlockSize * i, _mm_xor_si128(blocks[i], previous));
  }
  StoreBlock(output, _mm_xor_si128(blocks[0], chain));
  return last;
}

ZUB_AES_TARGET void CbcDecryptWithInstructions(const uint8_t* schedule, const uint8_t* input,
                                               size_t blocks, uint8_t* output, uint8_t* feed) {
  constexpr int kGroup = 8;
  const RoundKeys round = LoadInvertedKeys(schedule);
  __m128i chain = LoadBlock(feed);
  // 19 blocks make two groups of eight and three single ones.
  for (; blocks >= kGroup; blocks -= kGroup) {
    chain = CbcDecryptGroup<kGroup>(round, input, output, chain);
    input += kGroup * kAesBlockSize;
    output += kGroup * kAesBlockSize;
  }
  for (; blocks; --blocks, input += kAesBlockSize, output += kAesBlockSize) {
    chain = CbcDecryptGroup<1>(round, input, output, chain);
  }
  StoreBlock(feed, chain);
}

}  // namespace

// Returns the number of rounds, or 0 for another key size, with the schedule untouched. 128, 192
// and 256 bits give 10, 12 and 14 rounds and fill 44, 52 and 60 words.
int AesKeySetupEncrypt(AesKeySchedule& schedule, const uint8_t* key, int key_bits) {
  if (key_bits != 128 && key_bits != 192 && key_bits != 256) return 0;
  const int key_words = key_bits / 32;
  const int rounds = key_words + 6;
  uint8_t constant = 1;
  for (int i = 0; i < key_words; ++i) schedule[i] = LoadBig<uint32_t>(key + 4 * i);
  for (int i = key_words; i < 4 * (rounds + 1); ++i) {
    uint32_t word = schedule[i - 1];
    if (i % key_words == 0) {
      // The rotation moves the top byte to the bottom, and the constant goes into the top one. For
      // 128 bits its ten values double from 1 to 0x80 and go on with 0x1B and 0x36.
      word = SubstituteWord(std::rotl(word, 8)) ^ uint32_t(constant) << 24;
      constant = MultiplyInField(constant, 2);
    } else if (key_words == 8 && i % 8 == 4) {
      // Only 256-bit keys have this extra substitution, halfway between two of the steps above: at
      // words 12, 20 and so on.
      word = SubstituteWord(word);
    }
    schedule[i] = schedule[i - key_words] ^ word;
  }
  return rounds;
}

int AesKeySetupDecrypt(AesKeySchedule& schedule, const uint8_t* key, int key_bits) {
  const int rounds = AesKeySetupEncrypt(schedule, key, key_bits);
  if (rounds) InvertSchedule(schedule, rounds);
  return rounds;
}

void AesEncryptBlock(const AesKeySchedule& schedule, int rounds, const uint8_t* input,
                     uint8_t* output) {
  RunRounds<1>(kEncryption, schedule.data(), rounds, input, output);
}

// Needs an inverted schedule. A kStep of 3 shifts the rows the other way: three columns on is one
// back, and row 2 is two away in both directions.
void AesDecryptBlock(const AesKeySchedule& schedule, int rounds, const uint8_t* input,
                     uint8_t* output) {
  RunRounds<3>(kDecryption, schedule.data(), rounds, input, output);
}

// Writes each word with its top byte first, the order in which the instructions read a round key
// from memory.
int AesKeyExpand128(const uint8_t* key, uint8_t* schedule) {
  AesKeySchedule words;
  const int rounds = AesKeySetupEncrypt(words, key, 128);
  for (size_t i = 0; i < kAes128ScheduleSize / 4; ++i) {
    StoreBig<uint32_t>(schedule + 4 * i, words[i]);
  }
  return rounds;
}

// AesCbcDecrypt128 and AesDecryptBlock128 invert the schedule themselves, so this result is not
// for them. Both pointers may be the same, since the words are copied first.
void AesInvertSchedule128(const uint8_t* schedule, uint8_t* inverted) {
  AesKeySchedule words = ReadSchedule(schedule);
  InvertSchedule(words, kRounds128);
  for (size_t i = 0; i < kAes128ScheduleSize / 4; ++i) {
    StoreBig<uint32_t>(inverted + 4 * i, words[i]);
  }
}

// A single CBC block with a feed of zeros, whose XOR changes nothing, is the bare cipher.
void AesEncryptBlock128(const uint8_t* schedule, const uint8_t* input, uint8_t* output) {
  uint8_t feed[kAesBlockSize] = {};
  AesCbcEncrypt128(schedule, input, 1, output, feed);
}

void AesDecryptBlock128(const uint8_t* schedule, const uint8_t* input, uint8_t* output) {
  uint8_t feed[kAesBlockSize] = {};
  AesCbcDecrypt128(schedule, input, 1, output, feed);
}

void AesCbcEncrypt128(const uint8_t* schedule, const uint8_t* input, size_t blocks, uint8_t* output,
                      uint8_t* feed) {
  if (HostProcessor().aes) {
    return CbcEncryptWithInstructions(schedule, input, blocks, output, feed);
  }
  const AesKeySchedule words = ReadSchedule(schedule);
  for (; blocks; --blocks, input += kAesBlockSize, output += kAesBlockSize) {
    // feed takes in the plaintext and is encrypted in place, which makes it both this block's
    // ciphertext and the next block's chain.
    Xor(feed, input);
    AesEncryptBlock(words, kRounds128, feed, feed);
    std::memcpy(output, feed, kAesBlockSize);
  }
}

void AesCbcDecrypt128(const uint8_t* schedule, const uint8_t* input, size_t blocks, uint8_t* output,
                      uint8_t* feed) {
  if (HostProcessor().aes) {
    return CbcDecryptWithInstructions(schedule, input, blocks, output, feed);
  }
  AesKeySchedule words = ReadSchedule(schedule);
  InvertSchedule(words, kRounds128);
  for (; blocks; --blocks, input += kAesBlockSize, output += kAesBlockSize) {
    // The ciphertext is the next block's chain, and decrypting in place would overwrite it.
    uint8_t ciphertext[kAesBlockSize];
    std::memcpy(ciphertext, input, kAesBlockSize);
    AesDecryptBlock(words, kRounds128, input, output);
    Xor(output, feed);
    std::memcpy(feed, ciphertext, kAesBlockSize);
  }
}

}  // namespace zub
