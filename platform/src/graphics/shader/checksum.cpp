// The checksum is MD5's compression of the container with a padding of its own: the length in bits
// stands before the last bytes, and once more, divided by four and made odd, at the very end.

#include <bit>
#include <cmath>
#include <cstring>

#include "platform/shader_container.h"

namespace platform {
namespace {

constexpr size_t kBlockSize = 64;
// The magic and the checksum field take up the first 20 bytes and stay out of the hash, so storing
// the checksum does not change it.
constexpr size_t kHashedFrom = 20;

struct Md5 {
  std::array<uint32_t, 4> state{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476};

  void Compress(const uint8_t* block) {
    static const std::array<uint32_t, 64> kSines = [] {
      std::array<uint32_t, 64> sines;
      for (int i = 0; i < 64; ++i) {
        // MD5's additive constants: for i = 0, sin(1) is about 0.84147, and times 2^32 that gives
        // 0xD76AA478.
        sines[i] = static_cast<uint32_t>(std::floor(std::abs(std::sin(i + 1.0)) * 4294967296.0));
      }
      return sines;
    }();
    static constexpr int kRotations[4][4] = {
        {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

    uint32_t words[16];
    // Copied because a block may start at any address. MD5 takes its words as little-endian.
    std::memcpy(words, block, sizeof words);
    auto [a, b, c, d] = state;
    for (int i = 0; i < 64; ++i) {
      uint32_t mixed;
      int word;
      switch (i / 16) {
        case 0:
          mixed = (b & c) | (~b & d), word = i;
          break;
        case 1:
          mixed = (d & b) | (~d & c), word = (5 * i + 1) % 16;
          break;
        case 2:
          mixed = b ^ c ^ d, word = (3 * i + 5) % 16;
          break;
        default:
          mixed = c ^ (b | ~d), word = 7 * i % 16;
          break;
      }
      const uint32_t sum = a + mixed + kSines[i] + words[word];
      a = d;
      d = c;
      c = b;
      b += std::rotl(sum, kRotations[i / 16][i % 4]);
    }
    state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d};
  }
};

}  // namespace

std::array<uint32_t, 4> ShaderContainerChecksum(std::span<const uint8_t> container) {
  // Needs at least 20 bytes; ReadContainer has read a whole header before it asks for the
  // checksum.
  std::span<const uint8_t> rest = container.subspan(kHashedFrom);
  const uint32_t bits = static_cast<uint32_t>(rest.size() * 8);
  // With 100 bytes hashed, bits is 800 and this is 200 | 1 = 201.
  const uint32_t last_word = bits >> 2 | 1;

  Md5 md5;
  for (; rest.size() >= kBlockSize; rest = rest.subspan(kBlockSize)) md5.Compress(rest.data());

  uint8_t block[kBlockSize] = {};
  // Up to 55 bytes fit behind the length: the 0x80 then lands at byte 59 at most, just before the
  // last word. A tail of 56 to 63 bytes gets a block of its own, and the two length words go into
  // another that is otherwise zero.
  if (rest.size() < kBlockSize - 2 * sizeof(uint32_t)) {
    std::memcpy(block + sizeof bits, rest.data(), rest.size());
    block[sizeof bits + rest.size()] = 0x80;
  } else {
    std::memcpy(block, rest.data(), rest.size());
    block[rest.size()] = 0x80;
    md5.Compress(block);
    std::memset(block, 0, sizeof block);
  }
  std::memcpy(block, &bits, sizeof bits);
  std::memcpy(block + kBlockSize - sizeof last_word, &last_word, sizeof last_word);
  md5.Compress(block);
  return md5.state;
}

}  // namespace platform
