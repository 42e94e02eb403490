/*
 * Computes SHA-1 and SHA-256 digests over data that arrives in pieces of any size. The constructor
 * picks a compression function to suit the processor, and all of them take the same state, blocks
 * and count, so the rest does not depend on the choice. Add passes whole 64-byte blocks straight
 * on and keeps the remainder in block, where total % 64 tells how many bytes wait. Finish pads
 * through Add and so changes the state, which makes it the last call for a message.
 */
#include "zub/core/digest.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "zub/core/endian.h"
#include "zub/core/processor.h"

namespace zub {
namespace {

constexpr size_t kBlockSize = 64;

constexpr std::array<uint32_t, 5> kSha1Initial = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476,
                                                  0xC3D2E1F0};

constexpr std::array<uint32_t, 8> kSha256Initial = {
    0x6A09E667, 0xBB67AE85, 0x3C6EF372, 0xA54FF53A, 0x510E527F, 0x9B05688C, 0x1F83D9AB, 0x5BE0CD19,
};

// Aligned, because the loop with the SHA-256 instructions reads four at a time with an aligned
// load.
alignas(16) constexpr uint32_t kSha256Constants[64] = {
    0x428A2F98, 0x71374491, 0xB5C0FBCF, 0xE9B5DBA5, 0x3956C25B, 0x59F111F1, 0x923F82A4, 0xAB1C5ED5,
    0xD807AA98, 0x12835B01, 0x243185BE, 0x550C7DC3, 0x72BE5D74, 0x80DEB1FE, 0x9BDC06A7, 0xC19BF174,
    0xE49B69C1, 0xEFBE4786, 0x0FC19DC6, 0x240CA1CC, 0x2DE92C6F, 0x4A7484AA, 0x5CB0A9DC, 0x76F988DA,
    0x983E5152, 0xA831C66D, 0xB00327C8, 0xBF597FC7, 0xC6E00BF3, 0xD5A79147, 0x06CA6351, 0x14292967,
    0x27B70A85, 0x2E1B2138, 0x4D2C6DFC, 0x53380D13, 0x650A7354, 0x766A0ABB, 0x81C2C92E, 0x92722C85,
    0xA2BFE8A1, 0xA81A664B, 0xC24B8B70, 0xC76C51A3, 0xD192E819, 0xD6990624, 0xF40E3585, 0x106AA070,
    0x19A4C116, 0x1E376C08, 0x2748774C, 0x34B0BCB5, 0x391C0CB3, 0x4ED8AA4A, 0x5B9CCA4F, 0x682E6FF3,
    0x748F82EE, 0x78A5636F, 0x84C87814, 0x8CC70208, 0x90BEFFFA, 0xA4506CEB, 0xBEF9A3F7, 0xC67178F2,
};

void CompressSha1(uint32_t* state, const uint8_t* blocks, size_t count) {
  for (; count; --count, blocks += kBlockSize) {
    uint32_t w[80];
    for (int t = 0; t < 16; ++t) w[t] = LoadBig<uint32_t>(blocks + 4 * t);
    for (int t = 16; t < 80; ++t) {
      w[t] = std::rotl(w[t - 3] ^ w[t - 8] ^ w[t - 14] ^ w[t - 16], 1);
    }

    // Copies, so that state still holds the old values to be added at the end.
    auto [a, b, c, d, e] = std::to_array({state[0], state[1], state[2], state[3], state[4]});
    const auto rounds = [&](int first, uint32_t constant, auto function) {
      for (int t = first; t < first + 20; ++t) {
        const uint32_t next = std::rotl(a, 5) + function(b, c, d) + e + constant + w[t];
        e = d;
        d = c;
        c = std::rotl(b, 30);
        b = a;
        a = next;
      }
    };
    const auto parity = [](uint32_t x, uint32_t y, uint32_t z) { return x ^ y ^ z; };
    // Takes y's bit where x has a 1 and z's where it has a 0.
    rounds(0, 0x5A827999, [](uint32_t x, uint32_t y, uint32_t z) { return z ^ (x & (y ^ z)); });
    rounds(20, 0x6ED9EBA1, parity);
    rounds(40, 0x8F1BBCDC,
           [](uint32_t x, uint32_t y, uint32_t z) { return (x & y) | (z & (x | y)); });
    rounds(60, 0xCA62C1D6, parity);

    state[0] += a;
    state[1] += b;
    state[2] += c;
    state[3] += d;
    state[4] += e;
  }
}

void CompressSha256(uint32_t* state, const uint8_t* blocks, size_t count) {
  for (; count; --count, blocks += kBlockSize) {
    uint32_t w[64];
    for (int t = 0; t < 16; ++t) w[t] = LoadBig<uint32_t>(blocks + 4 * t);
    for (int t = 16; t < 64; ++t) {
      const uint32_t s0 = std::rotr(w[t - 15], 7) ^ std::rotr(w[t - 15], 18) ^ (w[t - 15] >> 3);
      const uint32_t s1 = std::rotr(w[t - 2], 17) ^ std::rotr(w[t - 2], 19) ^ (w[t - 2] >> 10);
      w[t] = s1 + w[t - 7] + s0 + w[t - 16];
    }

    uint32_t v[8];  // a to h
    std::copy_n(state, 8, v);
    for (int t = 0; t < 64; ++t) {
      const uint32_t s0 = std::rotr(v[0], 2) ^ std::rotr(v[0], 13) ^ std::rotr(v[0], 22);
      const uint32_t s1 = std::rotr(v[4], 6) ^ std::rotr(v[4], 11) ^ std::rotr(v[4], 25);
      const uint32_t choice = v[6] ^ (v[4] & (v[5] ^ v[6]));
      const uint32_t majority = (v[0] & v[1]) | (v[2] & (v[0] | v[1]));
      const uint32_t next = v[7] + s1 + choice + kSha256Constants[t] + w[t];
      // Moves a to g one place on and drops h, whose part is already in next. The ranges overlap,
      // hence from the back. v[4] then holds the old d, to which next is still to be added.
      std::copy_backward(v, v + 7, v + 8);
      v[4] += next;
      v[0] = next + s0 + majority;
    }
    for (int i = 0; i < 8; ++i) state[i] += v[i];
  }
}

// The same on the processor's own instructions, four rounds at a time. SHA-1's take the first word
// in the highest lane, SHA-256's the state as two halves, words a, b, e and f in one.

#define ZUB_SHA_TARGET [[gnu::target("sha,sse4.1,ssse3")]]

ZUB_SHA_TARGET inline __m128i LoadShuffled(const uint8_t* block, int group, __m128i order) {
  const __m128i raw = _mm_loadu_si128(reinterpret_cast<const __m128i*>(block) + group);
  return _mm_shuffle_epi8(raw, order);
}

ZUB_SHA_TARGET void CompressSha1WithInstructions(uint32_t* state, const uint8_t* blocks,
                                                 size_t count) {
  // Reverses all 16 bytes, which turns each big-endian word round and also puts the first one in
  // the highest lane.
  const __m128i all_reversed = _mm_set_epi64x(0x0001020304050607, 0x08090A0B0C0D0E0F);
  auto* const low_words = reinterpret_cast<__m128i*>(state);
  __m128i abcd = _mm_shuffle_epi32(_mm_loadu_si128(low_words), 0x1B);
  __m128i e = _mm_set_epi32(state[4], 0, 0, 0);
  for (; count; --count, blocks += kBlockSize) {
    const __m128i start_abcd = abcd;
    const __m128i start_e = e;
    __m128i before = abcd;  // the state four rounds ago gives the next e
    __m128i w[4];
#pragma GCC unroll 20
    for (int group = 0; group < 20; ++group) {
      // w is a ring of the last sixteen words: this place holds the oldest four, which the new
      // ones replace. Group 4 makes words 16 to 19 out of words 0 to 15.
      __m128i& message = w[group % 4];
      if (group < 4) {
        message = LoadShuffled(blocks, group, all_reversed);
      } else {
        message = _mm_sha1msg1_epu32(message, w[(group + 1) % 4]);
        message = _mm_xor_si128(message, w[(group + 2) % 4]);
        message = _mm_sha1msg2_epu32(message, w[(group + 3) % 4]);
      }
      // An a becomes the e of four rounds later, rotated by 30. The instruction takes it from
      // before and adds the message. The first group has no earlier state and adds to e itself.
      e = group ? _mm_sha1nexte_epu32(before, message) : _mm_add_epi32(e, message);
      before = abcd;
      // The instruction needs its round function as a constant, hence the switch; five groups make
      // the 20 rounds of each.
      switch (group / 5) {
        case 0:
          abcd = _mm_sha1rnds4_epu32(abcd, e, 0);
          break;
        case 1:
          abcd = _mm_sha1rnds4_epu32(abcd, e, 1);
          break;
        case 2:
          abcd = _mm_sha1rnds4_epu32(abcd, e, 2);
          break;
        default:
          abcd = _mm_sha1rnds4_epu32(abcd, e, 3);
      }
    }
    // before is the state ahead of the last four rounds, so this yields the final e and adds the
    // block's starting one.
    e = _mm_sha1nexte_epu32(before, start_e);
    abcd = _mm_add_epi32(abcd, start_abcd);
  }
  _mm_storeu_si128(low_words, _mm_shuffle_epi32(abcd, 0x1B));
  state[4] = _mm_extract_epi32(e, 3);
}

ZUB_SHA_TARGET void CompressSha256WithInstructions(uint32_t* state, const uint8_t* blocks,
                                                   size_t count) {
  const __m128i words_reversed = _mm_set_epi64x(0x0C0D0E0F08090A0B, 0x0405060700010203);
  auto* const halves = reinterpret_cast<__m128i*>(state);
  const __m128i badc = _mm_shuffle_epi32(_mm_loadu_si128(halves), 0xB1);
  const __m128i hgfe = _mm_shuffle_epi32(_mm_loadu_si128(halves + 1), 0x1B);
  // The rounds want a, b, e and f in one register with a highest. badc and hgfe are named from the
  // lowest lane, so the shift by 8 bytes joins f, e of one to b, a of the other.
  __m128i abef = _mm_alignr_epi8(badc, hgfe, 8);
  __m128i cdgh = _mm_blend_epi16(hgfe, badc, 0xF0);
  for (; count; --count, blocks += kBlockSize) {
    const __m128i start_abef = abef;
    const __m128i start_cdgh = cdgh;
    __m128i w[4];
#pragma GCC unroll 16
    for (int group = 0; group < 16; ++group) {
      __m128i& message = w[group % 4];
      if (group < 4) {
        message = LoadShuffled(blocks, group, words_reversed);
      } else {
        const __m128i latest = w[(group + 3) % 4];
        message = _mm_sha256msg1_epu32(message, w[(group + 1) % 4]);
        // Adds the words seven back, which straddle two registers: for group 4, words 9 to 11 come
        // from one and 12 from latest.
        message = _mm_add_epi32(message, _mm_alignr_epi8(latest, w[(group + 2) % 4], 4));
        message = _mm_sha256msg2_epu32(message, latest);
      }
      const auto* const constants = reinterpret_cast<const __m128i*>(kSha256Constants);
      const __m128i sum = _mm_add_epi32(message, _mm_load_si128(constants + group));
      // Two rounds turn the old a, b, e, f into c, d, g, h, so only the other half is computed and
      // the two variables swap parts. The second call swaps them back and takes the upper two
      // sums, moved down by the shuffle.
      cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
      abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0E));
    }
    abef = _mm_add_epi32(abef, start_abef);
    cdgh = _mm_add_epi32(cdgh, start_cdgh);
  }
  const __m128i feba = _mm_shuffle_epi32(abef, 0x1B);
  const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xB1);
  _mm_storeu_si128(halves, _mm_blend_epi16(feba, dchg, 0xF0));
  _mm_storeu_si128(halves + 1, _mm_alignr_epi8(dchg, feba, 8));
}

}  // namespace

template <size_t kWords>
void Digest<kWords>::Add(const void* data, size_t size) {
  if (!size) return;
  const uint8_t* bytes = static_cast<const uint8_t*>(data);
  const size_t waiting = total % kBlockSize;
  total += size;
  if (waiting) {
    // With 60 bytes waiting, 100 more fill the block with 4, one whole block follows and 32 bytes
    // are kept.
    const size_t taken = std::min(size, kBlockSize - waiting);
    std::memcpy(&block[waiting], bytes, taken);
    if (waiting + taken < kBlockSize) return;
    compress_(state.data(), block.data(), 1);
    bytes += taken;
    size -= taken;
  }
  compress_(state.data(), bytes, size / kBlockSize);
  std::memcpy(block.data(), bytes + size / kBlockSize * kBlockSize, size % kBlockSize);
}

template <size_t kWords>
typename Digest<kWords>::Bytes Digest<kWords>::Finish() {
  static constexpr uint8_t kPadding[kBlockSize] = {0x80};
  // The length is that of the message alone, so it is taken before the padding raises total.
  const uint64_t bits = ByteSwap(total * 8);
  // Leaves exactly 8 bytes of a block for the length. After 3 bytes the padding is 53 long, after
  // 55 the 0x80 alone is enough, and after 56 it is 64 long and runs into a second block.
  Add(kPadding, 1 + (2 * kBlockSize - 9 - total % kBlockSize) % kBlockSize);
  Add(&bits, sizeof(bits));

  Bytes digest;
  for (size_t i = 0; i < kWords; ++i) StoreBig<uint32_t>(&digest[4 * i], state[i]);
  return digest;
}

// The members are defined above and not in the header, so each size in use needs its line here.
template struct Digest<5>;
template struct Digest<8>;

sha1::SHA1::SHA1()
    : Digest(kSha1Initial, HostProcessor().sha ? CompressSha1WithInstructions : CompressSha1) {}

sha256::SHA256::SHA256()
    : Digest(kSha256Initial,
             HostProcessor().sha ? CompressSha256WithInstructions : CompressSha256) {}

}  // namespace zub
