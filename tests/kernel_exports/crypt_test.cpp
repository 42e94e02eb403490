// The guest's digests, ciphers and keys, through their handlers: published vectors, and the records
// that the guest keeps.

#include <gtest/gtest.h>

#include "flat_guest.h"
#include "hex.h"

using Handler = void(PPCContext&, uint8_t*);
// One function type for all handlers lets their addresses go into tables and through guest.Call. C
// linkage keeps the names as they are written here.
extern "C" Handler __imp__XeCryptShaInit, __imp__XeCryptShaUpdate, __imp__XeCryptShaFinal,
    __imp__XeCryptSha, __imp__XeCryptSha256Init, __imp__XeCryptSha256Update,
    __imp__XeCryptSha256Final, __imp__XeCryptHmacSha, __imp__XeCryptDesParity,
    __imp__XeCryptDes3Key, __imp__XeCryptDes3Ecb, __imp__XeCryptDes3Cbc, __imp__XeCryptRc4Key,
    __imp__XeCryptRc4Ecb, __imp__XeCryptRc4, __imp__XeCryptAesKey, __imp__XeCryptAesEcb,
    __imp__XeCryptAesCbc, __imp__XeCryptBnQw_SwapDwQwLeBe, __imp__XeCryptBnQwNeRsaPubCrypt,
    __imp__XeCryptRandom, __imp__XeKeysHmacSha, __imp__XeKeysObscureKey,
    __imp__XeKeysAesCbcUsingKey, __imp__XeKeysHmacShaUsingKey;

namespace {

using zub::test::FromHex;
using zub::test::ToHex;

// guest has to be declared before output, because members are initialised in that order and output
// is reserved from guest. Bytes of output that nobody has written read as cc, which the tests use
// to spot a handler that writes too much.
struct Crypt : testing::Test {
  zub::test::FlatGuest guest;
  const uint32_t output = guest.Reserve(0x200);

  uint32_t PlaceHex(std::string_view hex) { return guest.Place(FromHex(hex)); }
  std::string Hex(uint32_t address, size_t size) { return ToHex(guest.Read(address, size)); }
};

// A record is a 4-byte length, the state (20 or 32 bytes) and a 64-byte block buffer. One record
// gets the message at once and the other in pieces, and both must end up equal.
TEST_F(Crypt, DigestRecords) {
  const uint32_t message = guest.Place(std::string(100, 'm'));
  const struct {
    Handler* init;
    Handler* update;
    Handler* final;
    uint32_t state_size;
    const char* initial;
    const char* empty_digest;
  } cases[] = {
      {__imp__XeCryptShaInit, __imp__XeCryptShaUpdate, __imp__XeCryptShaFinal, 20,
       "67452301efcdab8998badcfe10325476c3d2e1f0", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
      {__imp__XeCryptSha256Init, __imp__XeCryptSha256Update, __imp__XeCryptSha256Final, 32,
       "6a09e667bb67ae853c6ef372a54ff53a510e527f9b05688c1f83d9ab5be0cd19",
       "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},
  };
  for (const auto& c : cases) {
    const uint32_t size = 4 + c.state_size + 64;
    const uint32_t whole = guest.Reserve(size);
    const uint32_t pieces = guest.Reserve(size);
    guest.Call(c.init, {whole});
    guest.Call(c.init, {pieces});
    // Init has to clear the block buffer too: 64 zero bytes are the 128 digits at the end.
    EXPECT_EQ(Hex(whole, size), "00000000" + std::string(c.initial) + std::string(128, '0'));

    guest.Call(c.update, {whole, message, 100});
    guest.Call(c.update, {pieces, message, 1});
    // 1 + 63 bytes fill a block exactly, which must be hashed at this point. The last 36 bytes
    // stay in the buffer, and the length is 100, or 0x64.
    guest.Call(c.update, {pieces, message, 63});
    guest.Call(c.update, {pieces, message, 36});
    EXPECT_EQ(Hex(whole, 4), "00000064");
    // Compares only the 36 pending bytes of the buffer, as those behind them are leftovers that
    // carry no meaning.
    EXPECT_EQ(Hex(whole, 4 + c.state_size + 36), Hex(pieces, 4 + c.state_size + 36));

    // Starts the record again, so that the digest is that of an empty message.
    guest.Call(c.init, {whole});
    const std::string before = Hex(whole, 4 + c.state_size);
    // Asks for 8 bytes of the digest; the ninth byte of output must still be cc.
    guest.Call(c.final, {whole, output, 8});
    EXPECT_EQ(Hex(output, 9), std::string(c.empty_digest, 16) + "cc");
    const bool in_state = c.state_size == 20;
    // The full digest also stays in the record. The 20-byte kind leaves it in the state, at offset
    // 4. The 32-byte kind leaves it in the block buffer, at 4 + 32 = 36, and keeps its length and
    // state as they were.
    EXPECT_EQ(Hex(whole + 4 + (in_state ? 0 : 32), c.state_size), c.empty_digest);
    if (!in_state) {
      EXPECT_EQ(Hex(whole, 4 + c.state_size), before);
    }
  }
  // Takes up to three pieces, and a null piece is skipped even with a size of 5, so this is the
  // digest of "abc". An output size of 99 is cut to the digest's 20 bytes.
  guest.Call(__imp__XeCryptSha, {guest.Place("ab"), 2, 0, 5, guest.Place("c"), 1, output, 99});
  EXPECT_EQ(Hex(output, 21), "a9993e364706816aba3e25717850c26c9cd0d89dcc");
}

TEST_F(Crypt, MessageCodes) {
  const uint32_t long_key = guest.Place(std::vector<uint8_t>(80, 0xAA));
  const uint32_t text = guest.Place("Test Using Larger Than Block-Size Key - Hash Key First");
  // The key of 80 bytes is longer than the 64-byte block and is therefore hashed first. The text
  // of 54 bytes is split into 20 and 34, which must not change the code.
  guest.Call(__imp__XeCryptHmacSha, {long_key, 80, text, 20, text + 20, 34, 0, 0, output, 20});
  EXPECT_EQ(Hex(output, 20), "aa4ae5e15272d00e95705637ce8a3b55ed402112");
  // The second piece is null with a size of 9 and adds nothing.
  guest.Call(__imp__XeCryptHmacSha,
             {guest.Place("Jefe"), 4, guest.Place("what do ya want for nothing?"), 28, 0, 9, 0, 0,
              output, 20});
  EXPECT_EQ(Hex(output, 20), "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79");

  // The first argument selects a stored key by number: 0x18 is refused and 0x19 accepted. Only the
  // status is checked here.
  EXPECT_EQ(guest.Call(__imp__XeKeysHmacSha, {0x18, text, 4, 0, 0, 0, 0, output, 20}), 0xC0000001);
  EXPECT_EQ(guest.Call(__imp__XeKeysHmacSha, {0x19, text, 4, 0, 0, 0, 0, output, 20}), 0u);
}

TEST_F(Crypt, TripleDes) {
  // SP 800-67's example for three keys, and single DES with three equal ones.
  const uint32_t state = guest.Reserve(384);
  const uint32_t plain = PlaceHex("5468652071756663");
  guest.Call(__imp__XeCryptDes3Key,
             {state, PlaceHex("0123456789abcdef23456789abcdef01456789abcdef0123")});
  // The last argument is 1 to encrypt and 0 to decrypt. The call after it also shows that input
  // and output may be the same memory.
  guest.Call(__imp__XeCryptDes3Ecb, {state, plain, output, 1});
  EXPECT_EQ(Hex(output, 8), "a826fd8ce53b855f");
  guest.Call(__imp__XeCryptDes3Ecb, {state, output, output, 0});
  EXPECT_EQ(Hex(output, 8), Hex(plain, 8));

  guest.Call(__imp__XeCryptDes3Key,
             {state, PlaceHex("133457799bbcdff1133457799bbcdff1133457799bbcdff1")});
  guest.Call(__imp__XeCryptDes3Ecb, {state, PlaceHex("0123456789abcdef"), output, 1});
  EXPECT_EQ(Hex(output, 8), "85e813540f0ab405");
  // The first round key, as a number in the host's order.
  EXPECT_EQ(Hex(state, 8), "7270fcef021b0000");

  const uint32_t data = guest.Place("sixteen bytes of text");
  const uint32_t feed = PlaceHex("0102030405060708");
  std::memset(guest.At(output), '#', 24);
  // Of the 20 bytes only two whole blocks are encrypted, so the marks from byte 16 on survive. The
  // feed then holds the last cipher block, ready for a following call.
  guest.Call(__imp__XeCryptDes3Cbc, {state, data, 20, output, feed, 1});
  EXPECT_EQ(Hex(feed, 8), Hex(output + 8, 8));
  EXPECT_EQ(Hex(output + 16, 4), "23232323");
  // Decryption needs the first feed again, and the record in feed has been overwritten, so a new
  // one is placed.
  guest.Call(__imp__XeCryptDes3Cbc, {state, output, 16, output, PlaceHex("0102030405060708"), 0});
  EXPECT_EQ(Hex(output, 16), Hex(data, 16));

  guest.Call(__imp__XeCryptDesParity, {PlaceHex("0001feff"), 4, output});
  EXPECT_EQ(Hex(output, 4), "0100feff");
}

TEST_F(Crypt, Rc4) {
  const uint32_t key = PlaceHex("0102030405060708090a0b0c0d0e0f10");
  // The data is all zeros, so the XOR leaves the key stream itself.
  const uint32_t data = guest.Place(std::vector<uint8_t>(32));
  guest.Call(__imp__XeCryptRc4, {key, 5, data, 32});
  const std::string stream = "9ac7cc9a609d1ef7b2932899cde41b975248c4959014126a6e8a84f11d1a9e1c";
  EXPECT_EQ(Hex(data, 32), stream);
  // 256 bytes of permutation and two indices.
  const uint32_t state = guest.Reserve(258);
  guest.Call(__imp__XeCryptRc4Key, {state, key, 16});
  guest.Call(__imp__XeCryptRc4Ecb, {state, data, 10});
  // The record keeps its place in the stream, so this call goes on at byte 10, as if all 32 bytes
  // had been done at once.
  guest.Call(__imp__XeCryptRc4Ecb, {state, data + 10, 22});
  EXPECT_EQ(Hex(data, 32), std::string(64, '0'));
}

TEST_F(Crypt, AesRecordsAndChains) {
  const uint32_t key = PlaceHex("2b7e151628aed2a6abf7158809cf4f3c");
  // Two schedules of 11 round keys with 16 bytes each: 2 * 176 = 352. Encryption comes first.
  const uint32_t state = guest.Reserve(352);
  guest.Call(__imp__XeCryptAesKey, {state, key});
  EXPECT_EQ(Hex(state, 16), Hex(key, 16));
  EXPECT_EQ(Hex(state + 160, 16), "d014f9a8c9ee2589e13f0cc8b6630ca6");
  // The decryption schedule runs backwards: it starts at 176 with the last encryption key and ends
  // at 336 with the original key. Those between are transformed for the inverse rounds, as the one
  // at 192 shows.
  EXPECT_EQ(Hex(state + 176, 16), Hex(state + 160, 16));
  EXPECT_EQ(Hex(state + 336, 16), Hex(key, 16));
  EXPECT_EQ(Hex(state + 192, 16), "0c7b5a631319eafeb0398890664cfbb4");

  const uint32_t plain =
      PlaceHex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51");
  guest.Call(__imp__XeCryptAesEcb, {state, plain, output, 1});
  EXPECT_EQ(Hex(output, 16), "3ad77bb40d7a3660a89ecaf32466ef97");
  guest.Call(__imp__XeCryptAesEcb, {state, output, output, 0});
  EXPECT_EQ(Hex(output, 16), Hex(plain, 16));

  const std::string_view vector = "000102030405060708090a0b0c0d0e0f";
  const std::string cipher = "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2";
  const uint32_t feed = PlaceHex(vector);
  // 40 bytes hold two whole blocks, and the remaining 8 are left out. The feed ends as the second
  // cipher block.
  guest.Call(__imp__XeCryptAesCbc, {state, plain, 40, output, feed, 1});
  EXPECT_EQ(Hex(output, 32), cipher);
  EXPECT_EQ(Hex(feed, 16), cipher.substr(32));

  // The obscured key differs from the plain one but must work like it in the handlers that take
  // such a key. So it decrypts what the plain key encrypted, and gives the same message code.
  const uint32_t obscured = guest.Reserve(16);
  EXPECT_EQ(guest.Call(__imp__XeKeysObscureKey, {key, obscured}), 0u);
  EXPECT_NE(Hex(obscured, 16), Hex(key, 16));
  guest.Call(__imp__XeKeysAesCbcUsingKey, {obscured, output, 32, output, PlaceHex(vector), 0});
  EXPECT_EQ(Hex(output, 32), Hex(plain, 32));

  guest.Call(__imp__XeCryptHmacSha, {key, 16, plain, 32, 0, 0, 0, 0, output, 20});
  guest.Call(__imp__XeKeysHmacShaUsingKey, {obscured, plain, 32, 0, 0, 0, 0, output + 32, 20});
  EXPECT_EQ(Hex(output, 20), Hex(output + 32, 20));
  // A null key is refused with a status.
  EXPECT_EQ(guest.Call(__imp__XeKeysHmacShaUsingKey, {0, plain, 32, 0, 0, 0, 0, output, 20}),
            0xC000000D);
}

TEST_F(Crypt, RsaPublicKeys) {
  // Modulus 2^512 - 1, exponent 65537: 2 to that power is 2^(65537 mod 512), which is 2.
  const uint32_t key = PlaceHex(
      "00000008"
      "00010001"
      "0000000000000000" +
      std::string(128, 'f'));
  // Numbers have their lowest 64-bit word first, while the bytes within a word are big-endian. In
  // the same way, the 1 in the fifth word of middle stands for 2^256.
  const uint32_t two = PlaceHex("0000000000000002" + std::string(112, '0'));
  EXPECT_EQ(guest.Call(__imp__XeCryptBnQwNeRsaPubCrypt, {two, output, key}), 1u);
  EXPECT_EQ(Hex(output, 64), Hex(two, 64));
  // With the exponent 3 it is 8, and 2^256 gives 2^768 = 2^256.
  std::memcpy(guest.At(key + 4), "\0\0\0\3", 4);
  EXPECT_EQ(guest.Call(__imp__XeCryptBnQwNeRsaPubCrypt, {two, output, key}), 1u);
  EXPECT_EQ(Hex(output, 64), "0000000000000008" + std::string(112, '0'));
  const uint32_t middle =
      PlaceHex(std::string(64, '0') + "0000000000000001" + std::string(48, '0'));
  EXPECT_EQ(guest.Call(__imp__XeCryptBnQwNeRsaPubCrypt, {middle, output, key}), 1u);
  EXPECT_EQ(Hex(output, 64), Hex(middle, 64));

  // Not below the modulus; a key of nonsense length.
  EXPECT_EQ(guest.Call(__imp__XeCryptBnQwNeRsaPubCrypt, {key + 16, output, key}), 0u);
  // Overwrites the word count with 0xFFFFFFFF. It has to be refused before it is used as a length.
  std::memset(guest.At(key), 0xFF, 4);
  EXPECT_EQ(guest.Call(__imp__XeCryptBnQwNeRsaPubCrypt, {two, output, key}), 0u);
}

TEST_F(Crypt, SwapsAndRandomBytes) {
  // Reverses the bytes within each 64-bit word but keeps the words in order. The last argument
  // counts words, not bytes.
  guest.Call(__imp__XeCryptBnQw_SwapDwQwLeBe, {PlaceHex("0102030405060708"
                                                        "1112131415161718"),
                                               output, 2});
  EXPECT_EQ(Hex(output, 16), "08070605040302011817161514131211");
  guest.Call(__imp__XeCryptRandom, {output, 16});
  guest.Call(__imp__XeCryptRandom, {output + 16, 16});
  // Two draws of 128 random bits are practically never equal. The byte behind them must still be
  // cc.
  EXPECT_NE(Hex(output, 16), Hex(output + 16, 16));
  EXPECT_EQ(Hex(output + 32, 1), "cc");
}

}  // namespace
