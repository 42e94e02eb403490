// The digests and AES against the vectors of their standards.

#include <gtest/gtest.h>

#include "hex.h"
#include "zub/core/aes.h"
#include "zub/core/digest.h"
#include "zub/core/processor.h"

namespace {

using zub::test::FromHex;
using zub::test::ToHex;

// Feeds the message in pieces of the given length, the last one shorter if need be. An empty
// message never reaches Add, so Finish alone must give its digest.
template <class Hash>
std::string HashInPieces(const std::string& message, size_t piece) {
  Hash hash;
  for (size_t start = 0; start < message.size(); start += piece) {
    hash.Add(&message[start], std::min(piece, message.size() - start));
  }
  return ToHex(hash.Finish());
}

// The parameter says whether the processor's own instructions may be used.
class Crypto : public testing::TestWithParam<bool> {
 protected:
  // HostProcessor returns a reference to shared state, which is set here before the test body
  // hashes or encrypts. It is not put back afterwards; the next Crypto test sets it anew.
  Crypto() {
    zub::HostProcessor() =
        GetParam() ? zub::ProcessorFeatures{} : zub::ProcessorFeatures{false, false};
  }
};
INSTANTIATE_TEST_SUITE_P(, Crypto, testing::Bool());

TEST_P(Crypto, DigestsMatchTheStandard) {
  // 56 bytes leave no room in a 64-byte block for the padding byte and the 8-byte length, so a
  // second block is needed.
  const std::string two_blocks = "abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq";
  const struct {
    std::string message;
    const char* sha1;
    const char* sha256;
  } cases[] = {
      {"", "da39a3ee5e6b4b0d3255bfef95601890afd80709",
       "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
      {"abc", "a9993e364706816aba3e25717850c26c9cd0d89d",
       "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
      {two_blocks, "84983e441c3bd26ebaae4aa1f95129e5e54670f1",
       "248d6a61d20638b8e5c026930c3e6039a33ce45964ff2167f6ecedd419db06c1"},
      {std::string(1000000, 'a'), "34aa973cd4c4daa4f61eeb2bdbad27316534016f",
       "cdc76e5c9914fb9281a1c7e284d73e67f1809a48a497200e046d39ccc7112cd0"},
  };
  for (const auto& c : cases) {
    // 63 leaves a rest that later pieces must complete, 64 is exactly a block, 1000 is 15 blocks
    // and 40 bytes, and 1 << 20 takes even the longest message at once.
    for (const size_t piece : {size_t(1), size_t(63), size_t(64), size_t(1000), size_t(1) << 20}) {
      EXPECT_EQ(HashInPieces<zub::sha1::SHA1>(c.message, piece), c.sha1) << piece;
      EXPECT_EQ(HashInPieces<zub::sha256::SHA256>(c.message, piece), c.sha256) << piece;
    }
  }
}

TEST_P(Crypto, AesMatchesTheStandardForEveryKeySize) {
  const auto plain = FromHex("00112233445566778899aabbccddeeff");
  // All 32 bytes serve the 256-bit key; the shorter keys are the first 16 or 24 of them.
  const auto key = FromHex("000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f");
  const struct {
    int bits;
    int rounds;
    const char* cipher;
  } cases[] = {
      {128, 10, "69c4e0d86a7b0430d8cdb78070b4c55a"},
      {192, 12, "dda97ca4864cdfe06eaf70a0ec0d7191"},
      {256, 14, "8ea2b7ca516745bfeafc49904b496089"},
  };
  for (const auto& c : cases) {
    zub::AesKeySchedule schedule;
    std::vector<uint8_t> block = plain;
    // The number of rounds is handed on to the block functions, so the test cannot go on with a
    // wrong one.
    ASSERT_EQ(zub::AesKeySetupEncrypt(schedule, key.data(), c.bits), c.rounds);
    // Input and output are the same block here and in the calls below, so working in place has to
    // be allowed.
    zub::AesEncryptBlock(schedule, c.rounds, block.data(), block.data());
    EXPECT_EQ(ToHex(block), c.cipher);
    // Decryption needs a schedule of its own, which replaces the one for encryption.
    ASSERT_EQ(zub::AesKeySetupDecrypt(schedule, key.data(), c.bits), c.rounds);
    zub::AesDecryptBlock(schedule, c.rounds, block.data(), block.data());
    EXPECT_EQ(block, plain);
  }
  zub::AesKeySchedule schedule;
  // A key size that AES does not have is reported as 0 rounds.
  EXPECT_EQ(zub::AesKeySetupEncrypt(schedule, key.data(), 64), 0);
  EXPECT_EQ(zub::AesKeySetupDecrypt(schedule, key.data(), 64), 0);

  uint8_t bytes[zub::kAes128ScheduleSize];
  std::vector<uint8_t> block = plain;
  // This form keeps the schedule as bytes, and the same one serves both directions. It must agree
  // with the 128-bit case above.
  EXPECT_EQ(zub::AesKeyExpand128(key.data(), bytes), 10);
  zub::AesEncryptBlock128(bytes, block.data(), block.data());
  EXPECT_EQ(ToHex(block), cases[0].cipher);
  zub::AesDecryptBlock128(bytes, block.data(), block.data());
  EXPECT_EQ(block, plain);
}

TEST_P(Crypto, AesChainsBlocks) {
  const auto key = FromHex("2b7e151628aed2a6abf7158809cf4f3c");
  const auto vector = FromHex("000102030405060708090a0b0c0d0e0f");
  const auto plain = FromHex(
      "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"
      "30c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710");
  uint8_t schedule[zub::kAes128ScheduleSize];
  zub::AesKeyExpand128(key.data(), schedule);

  auto data = plain;
  auto feed = vector;
  // The length is counted in blocks: 4 * 16 are the 64 bytes of the text.
  zub::AesCbcEncrypt128(schedule, data.data(), 4, data.data(), feed.data());
  EXPECT_EQ(ToHex(data),
            "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"
            "73bed6b8e3c1743b7116e69e222295163ff1caa1681fac09120eca307586e1a7");
  // The feed comes back as the last cipher block, so that another call can carry on the chain.
  EXPECT_EQ(ToHex(feed), "3ff1caa1681fac09120eca307586e1a7");

  // Long enough for the blocks that are decrypted together, and some more.
  std::vector<uint8_t> text(16 * 27);
  // The bytes repeat only after 256, so neighbouring blocks differ and one in the wrong place
  // shows.
  for (size_t i = 0; i < text.size(); ++i) text[i] = i * 7;
  data = text;
  feed = vector;
  zub::AesCbcEncrypt128(schedule, data.data(), 27, data.data(), feed.data());
  const auto last = feed;
  // The encryption has changed the feed; decryption must begin with the same vector again.
  feed = vector;
  zub::AesCbcDecrypt128(schedule, data.data(), 27, data.data(), feed.data());
  EXPECT_EQ(data, text);
  // Decrypting in place overwrites the cipher blocks, so the last one has to be kept for the feed
  // before that.
  EXPECT_EQ(feed, last);
}

}  // namespace
