// Digests, ciphers and keys for the guest.
//
// The guest keeps every running state in a record of its own, whose layout is binding, and may copy
// or store it between two calls.

#include <openssl/bn.h>
#include <openssl/rand.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <span>
#include <type_traits>
#include <utility>

#include "xboxkrnl/des.h"
#include "zub/core/aes.h"
#include "zub/core/digest.h"
#include "zub/core/endian.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/status.h"
#include "zub/core/swap_copy.h"
#include "zub/kernel/export_binding.h"

ZUB_FLAG_STRING(key_store_hmac_key, "qx4_mp key store", "Kernel",
                "Text that the console's own signing key is made from");
// Changing this text changes what XeKeysObscureKey yields, so keys that a guest stored obscured
// under the former text no longer come back.
ZUB_FLAG_STRING(key_obscuring_key, "qx4_mp obscured keys", "Kernel",
                "Text that the key is made from that obscures other keys");

namespace zub::kernel::xboxkrnl {
namespace {

using Bytes = MappedPtr<uint8_t>;
using Key = std::array<uint8_t, 16>;

// The block holds the bytes that do not yet fill 64, and count tells how many those are: count %
// 64.
struct GuestShaState {
  be_u32 count;  // of message bytes
  be_u32 state[5];
  uint8_t block[64];
};
static_assert(sizeof(GuestShaState) == 88);

struct GuestSha256State {
  be_u32 count;
  be_u32 state[8];
  uint8_t block[64];
};
static_assert(sizeof(GuestSha256State) == 100);

struct GuestRc4State {
  uint8_t permutation[256];
  uint8_t i;
  uint8_t j;
};
static_assert(sizeof(GuestRc4State) == 258);

struct GuestDes3State {
  std::array<DesKeySchedule, 3> keys;  // in host byte order
};
static_assert(sizeof(GuestDes3State) == 384);

struct GuestAesState {
  uint8_t schedule[kAes128ScheduleSize];  // serves both directions
  uint8_t inverted[kAes128ScheduleSize];
};
static_assert(sizeof(GuestAesState) == 352);

// Big numbers are 64-bit words, the least significant first.
struct GuestRsaPublicKey {
  be_u32 word_count;
  be_u32 exponent;
  uint8_t unused_08[8];
  be_u64 modulus[];
};
// The modulus follows these 16 bytes and takes 8 * word_count more; sizeof does not count it.
static_assert(sizeof(GuestRsaPublicKey) == 16);

// Digests.

template <class Hash, class Record>
Hash LoadHash(const Record& record) {
  Hash hash;
  // Copying word by word converts from big-endian on the way, which a memcpy would not.
  std::copy(std::begin(record.state), std::end(record.state), hash.state.begin());
  std::copy(std::begin(record.block), std::end(record.block), hash.block.begin());
  hash.total = record.count;
  return hash;
}

template <class Hash, class Record>
void StartHash(Record& record) {
  record = {};
  std::copy_n(Hash().state.begin(), std::size(record.state), record.state);
}

// SHA-1's record keeps the bytes that wait, SHA-256's the whole block.
template <class Hash, class Record>
void UpdateHash(Record& record, Bytes input, uint32_t size) {
  Hash hash = LoadHash<Hash>(record);
  // A null input adds nothing whatever its size, and the record is still written back.
  hash.Add(input.get(), input ? size : 0);
  std::copy(hash.state.begin(), hash.state.end(), record.state);
  // After 100 bytes in all, SHA-1 writes 100 % 64 = 36 bytes and leaves the other 28 of the
  // record's block as they were.
  const size_t kept = std::is_same_v<Hash, sha1::SHA1> ? hash.total % 64 : hash.block.size();
  std::copy_n(hash.block.begin(), kept, record.block);
  record.count = static_cast<uint32_t>(hash.total);
}

template <class Digest>
void CopyOut(const Digest& digest, Bytes output, uint32_t size) {
  // Copies the shorter of the two: a size of 10 cuts a SHA-1 digest short, a size of 32 writes its
  // 20 bytes and leaves the other 12 alone.
  std::copy_n(digest.begin(), std::min<size_t>(size, digest.size()), output.get());
}

struct Input {
  Bytes data;
  uint32_t size;
};

template <class Hash>
void AddInputs(Hash& hash, const std::array<Input, 3>& inputs) {
  for (const Input& input : inputs) {
    // A null pointer skips its input, even with a size given. The rest are hashed as one message
    // in the order given.
    if (input.data) hash.Add(input.data.get(), input.size);
  }
}

sha1::SHA1::Bytes HmacSha1(std::span<const uint8_t> key, const std::array<Input, 3>& inputs) {
  sha1::SHA1::Bytes short_key;
  // HMAC uses a key of up to 64 bytes as it is and a longer one by its digest. short_key stands
  // outside the branch because the span refers to it until the end.
  if (key.size() > 64) {
    sha1::SHA1 hash;
    hash.Add(key.data(), key.size());
    short_key = hash.Finish();
    key = short_key;
  }
  const auto start = [&](uint8_t pad) {
    std::array<uint8_t, 64> block;
    block.fill(pad);
    // The bytes after the key keep the bare pad, which is the same as a key filled up with zeros.
    for (size_t i = 0; i < key.size(); ++i) block[i] ^= key[i];
    sha1::SHA1 hash;
    hash.Add(block.data(), block.size());
    return hash;
  };
  // Nested hashing: the inner pass covers the message, the outer one only the inner digest, each
  // behind a block of key and pad.
  sha1::SHA1 inner = start(0x36);
  AddInputs(inner, inputs);
  const sha1::SHA1::Bytes digest = inner.Finish();
  sha1::SHA1 outer = start(0x5C);
  outer.Add(digest.data(), digest.size());
  return outer.Finish();
}

// Ciphers.

void ExpandAesKey(GuestAesState& state, const uint8_t* key) {
  AesKeyExpand128(key, state.schedule);
  AesInvertSchedule128(state.schedule, state.inverted);
}

// Bytes after the last whole block are left alone.
void RunAesCbc(const GuestAesState& state, Bytes input, uint32_t size, Bytes output, Bytes feed,
               bool encrypt) {
  // Both directions take the same schedule. A size of 40 runs 40 / 16 = 2 blocks.
  const auto run = encrypt ? AesCbcEncrypt128 : AesCbcDecrypt128;
  run(state.schedule, input.get(), size / kAesBlockSize, output.get(), feed.get());
}

void StartRc4(GuestRc4State& state, const uint8_t* key) {
  for (int n = 0; n < 256; ++n) state.permutation[n] = n;
  uint8_t j = 0;
  for (int n = 0; n < 256; ++n) {
    // j wraps at 256 by its type. The 16 key bytes are used over again, 16 times in all.
    j += state.permutation[n] + key[n % 16];
    std::swap(state.permutation[n], state.permutation[j]);
  }
  state.i = state.j = 0;
}

void RunRc4(GuestRc4State& state, uint8_t* data, uint32_t size) {
  // Works on local copies of both indexes and stores them at the end, so the next call goes on in
  // the same key stream. The data is XORed with that stream, so the same call encrypts and
  // decrypts. Both indexes wrap at 256 by their type.
  uint8_t i = state.i;
  uint8_t j = state.j;
  uint8_t* const s = state.permutation;
  for (; size; --size, ++data) {
    j += s[++i];
    std::swap(s[i], s[j]);
    *data ^= s[static_cast<uint8_t>(s[i] + s[j])];
  }
  state.i = i;
  state.j = j;
}

// Keys.

Key KeyFromSetting(const char* flag) {
  const std::string text = cvar::GetFlagString(flag);
  sha1::SHA1 hash;
  hash.Add(text.data(), text.size());
  const sha1::SHA1::Bytes digest = hash.Finish();
  Key key;
  std::copy_n(digest.begin(), key.size(), key.begin());
  return key;
}

GuestAesState ObscuringKey() {
  GuestAesState state;
  ExpandAesKey(state, KeyFromSetting("key_obscuring_key").data());
  return state;
}

// Undoes XeKeysObscureKey by decrypting one block under the same key.
Key RevealKey(Bytes obscured) {
  Key key;
  AesDecryptBlock128(ObscuringKey().schedule, obscured.get(), key.data());
  return key;
}

// Big numbers.

struct BigNumberDeleter {
  void operator()(BIGNUM* number) const { BN_free(number); }
  void operator()(BN_CTX* context) const { BN_CTX_free(context); }
};
using BigNumber = std::unique_ptr<BIGNUM, BigNumberDeleter>;

BigNumber ReadBigNumber(const void* bytes, size_t size) {
  // Gives null when OpenSSL cannot allocate; the callers test for that.
  return BigNumber(BN_bin2bn(static_cast<const uint8_t*>(bytes), static_cast<int>(size), nullptr));
}

// In place, from and to big-endian bytes. False for a value that is not below the modulus.
bool RaiseToPower(std::span<uint8_t> value, const BIGNUM* exponent, const BIGNUM* modulus) {
  const std::unique_ptr<BN_CTX, BigNumberDeleter> context(BN_CTX_new());
  const BigNumber number = ReadBigNumber(value.data(), value.size());
  // Each step runs only if those before it succeeded, and only the last writes to value. Padding
  // to the full size matters because a result may have leading zero bytes, which would otherwise
  // be dropped and shift the number.
  return context && number && BN_cmp(number.get(), modulus) < 0 &&
         BN_mod_exp(number.get(), number.get(), exponent, modulus, context.get()) &&
         BN_bn2binpad(number.get(), value.data(), static_cast<int>(value.size())) >= 0;
}

}  // namespace

void XeCryptShaInit_entry(MappedPtr<GuestShaState> state) { StartHash<sha1::SHA1>(*state); }
ZUB_EXPORT(XeCryptShaInit);

void XeCryptShaUpdate_entry(MappedPtr<GuestShaState> state, Bytes input, uint32_t size) {
  UpdateHash<sha1::SHA1>(*state, input, size);
}
ZUB_EXPORT(XeCryptShaUpdate);

void XeCryptShaFinal_entry(MappedPtr<GuestShaState> state, Bytes output, uint32_t output_size) {
  sha1::SHA1 hash = LoadHash<sha1::SHA1>(*state);
  CopyOut(hash.Finish(), output, output_size);
  // Only the state words go back, as Finish left them; the record's count and block are not
  // touched. A new message needs XeCryptShaInit first.
  std::copy(hash.state.begin(), hash.state.end(), state->state);
}
ZUB_EXPORT(XeCryptShaFinal);

void XeCryptSha_entry(Bytes input1, uint32_t size1, Bytes input2, uint32_t size2, Bytes input3,
                      uint32_t size3, Bytes output, uint32_t output_size) {
  sha1::SHA1 hash;
  AddInputs(hash, {{{input1, size1}, {input2, size2}, {input3, size3}}});
  CopyOut(hash.Finish(), output, output_size);
}
ZUB_EXPORT(XeCryptSha);

void XeCryptSha256Init_entry(MappedPtr<GuestSha256State> state) {
  StartHash<sha256::SHA256>(*state);
}
ZUB_EXPORT(XeCryptSha256Init);

void XeCryptSha256Update_entry(MappedPtr<GuestSha256State> state, Bytes input, uint32_t size) {
  UpdateHash<sha256::SHA256>(*state, input, size);
}
ZUB_EXPORT(XeCryptSha256Update);

// Unlike SHA-1's, this record holds the digest in its block afterwards.
void XeCryptSha256Final_entry(MappedPtr<GuestSha256State> state, Bytes output,
                              uint32_t output_size) {
  // Finishes a copy, so the record's count and state words stay; only the first 32 of its block's
  // 64 bytes are overwritten.
  const sha256::SHA256::Bytes digest = LoadHash<sha256::SHA256>(*state).Finish();
  CopyOut(digest, output, output_size);
  std::copy(digest.begin(), digest.end(), state->block);
}
ZUB_EXPORT(XeCryptSha256Final);

void XeCryptHmacSha_entry(Bytes key, uint32_t key_size, Bytes input1, uint32_t size1, Bytes input2,
                          uint32_t size2, Bytes input3, uint32_t size3, Bytes output,
                          uint32_t output_size) {
  // A null key counts as an empty one, whatever key_size says.
  const std::span key_bytes(key.get(), key ? key_size : 0);
  CopyOut(HmacSha1(key_bytes, {{{input1, size1}, {input2, size2}, {input3, size3}}}), output,
          output_size);
}
ZUB_EXPORT(XeCryptHmacSha);

// The parity is taken over all eight bits, the replaced one included.
void XeCryptDesParity_entry(Bytes input, int32_t size, Bytes output) {
  for (int32_t i = 0; i < size; ++i) {
    const uint8_t byte = input.get()[i];
    // 0x03 has two bits set, an even number, so its low bit becomes 1 and the byte stays 0x03;
    // 0x01 has one and becomes 0x00.
    output.get()[i] = (byte & 0xFE) | !__builtin_parity(byte);
  }
}
ZUB_EXPORT(XeCryptDesParity);

void XeCryptDes3Key_entry(MappedPtr<GuestDes3State> state, MappedPtr<be_u64> key) {
  for (int i = 0; i < 3; ++i) state->keys[i] = ExpandDesKey(key.get()[i]);
}
ZUB_EXPORT(XeCryptDes3Key);

void XeCryptDes3Ecb_entry(MappedPtr<GuestDes3State> state, MappedPtr<be_u64> input,
                          MappedPtr<be_u64> output, bool encrypt) {
  *output = RunTripleDes(state->keys, *input, encrypt);
}
ZUB_EXPORT(XeCryptDes3Ecb);

void XeCryptDes3Cbc_entry(MappedPtr<GuestDes3State> state, MappedPtr<be_u64> input, uint32_t size,
                          MappedPtr<be_u64> output, MappedPtr<be_u64> feed, bool encrypt) {
  // feed brings the first chaining value and takes back the last, so a long message can be split
  // over several calls at block boundaries. Bytes after the last whole block of 8 are ignored.
  uint64_t chain = *feed;
  for (uint32_t i = 0; i < size / 8; ++i) {
    const uint64_t block = input.get()[i];
    if (encrypt) {
      chain = RunTripleDes(state->keys, chain ^ block, true);
      output.get()[i] = chain;
    } else {
      output.get()[i] = RunTripleDes(state->keys, block, false) ^ chain;
      // block was copied before the output was written, so input and output may be the same
      // buffer.
      chain = block;
    }
  }
  *feed = chain;
}
ZUB_EXPORT(XeCryptDes3Cbc);

// RC4 keys have 16 bytes here, whatever the caller says.
void XeCryptRc4Key_entry(MappedPtr<GuestRc4State> state, Bytes key) { StartRc4(*state, key.get()); }
ZUB_EXPORT(XeCryptRc4Key);

void XeCryptRc4Ecb_entry(MappedPtr<GuestRc4State> state, Bytes data, uint32_t size) {
  RunRc4(*state, data.get(), size);
}
ZUB_EXPORT(XeCryptRc4Ecb);

void XeCryptRc4_entry(Bytes key, uint32_t, Bytes data, uint32_t size) {
  // The state lives for this call only, so each call starts the key stream anew, unlike
  // XeCryptRc4Ecb, which goes on from the guest's record.
  GuestRc4State state;
  StartRc4(state, key.get());
  RunRc4(state, data.get(), size);
}
ZUB_EXPORT(XeCryptRc4);

void XeCryptAesKey_entry(MappedPtr<GuestAesState> state, Bytes key) {
  ExpandAesKey(*state, key.get());
}
ZUB_EXPORT(XeCryptAesKey);

void XeCryptAesEcb_entry(MappedPtr<GuestAesState> state, Bytes input, Bytes output, bool encrypt) {
  const auto run = encrypt ? AesEncryptBlock128 : AesDecryptBlock128;
  run(state->schedule, input.get(), output.get());
}
ZUB_EXPORT(XeCryptAesEcb);

void XeCryptAesCbc_entry(MappedPtr<GuestAesState> state, Bytes input, uint32_t size, Bytes output,
                         Bytes feed, bool encrypt) {
  RunAesCbc(*state, input, size, output, feed, encrypt);
}
ZUB_EXPORT(XeCryptAesCbc);

void XeCryptBnQw_SwapDwQwLeBe_entry(MappedPtr<void> source, MappedPtr<void> destination,
                                    uint32_t count) {
  SwapCopy64Unaligned(destination.get(), source.get(), count);
}
ZUB_EXPORT(XeCryptBnQw_SwapDwQwLeBe);

uint32_t XeCryptBnQwNeRsaPubCrypt_entry(MappedPtr<be_u64> input, MappedPtr<be_u64> output,
                                        MappedPtr<GuestRsaPublicKey> key) {
  // Keys of other lengths are refused, and nothing is read by a length that is nonsense.
  constexpr uint32_t kFewestWords = 512 / 64;
  constexpr uint32_t kMostWords = 16384 / 64;
  // Taken from guest memory once, so the count that is checked is the one used below. The limits
  // allow 8 to 256 words, and the upper one also bounds modulus_words.
  const uint32_t count = key->word_count;
  if (count < kFewestWords || count > kMostWords) {
    ZUB_ERROR(Krnl, "XeCryptBnQwNeRsaPubCrypt: BCryptImportKeyPair failed with status {:#X}!",
              X_STATUS_INVALID_PARAMETER);
    return 0;
  }

  // With the words in reverse order the bytes are one big-endian number.
  std::array<be_u64, kMostWords> modulus_words;
  std::reverse_copy(key->modulus, key->modulus + count, modulus_words.begin());
  const BigNumber modulus = ReadBigNumber(modulus_words.data(), 8 * count);
  // A be_u32 is stored as big-endian bytes, so it can be read as it lies.
  const BigNumber exponent = ReadBigNumber(&key->exponent, sizeof(key->exponent));

  // memmove, because input and output may overlap or be the same. The work then goes on in output,
  // which a failure leaves changed.
  std::memmove(output.get(), input.get(), 8 * count);
  std::reverse(output.get(), output.get() + count);
  const std::span value(reinterpret_cast<uint8_t*>(output.get()), 8 * count);
  if (!modulus || !exponent || !RaiseToPower(value, exponent.get(), modulus.get())) {
    ZUB_ERROR(Krnl, "XeCryptBnQwNeRsaPubCrypt: BCryptEncrypt failed with status {:#X}!",
              X_STATUS_INVALID_PARAMETER);
    return 0;
  }
  std::reverse(output.get(), output.get() + count);
  return 1;
}
ZUB_EXPORT(XeCryptBnQwNeRsaPubCrypt);

void XeCryptRandom_entry(Bytes buffer, uint32_t size) {
  // RAND_bytes takes an int, which a size of 2 GiB or more would overflow. 3 GiB are filled in
  // three rounds.
  constexpr uint32_t kMostAtOnce = 1 << 30;
  for (uint8_t* place = buffer.get(); size;) {
    const uint32_t count = std::min(size, kMostAtOnce);
    if (RAND_bytes(place, static_cast<int>(count)) != 1) {
      // The guest gets no status from this call, so a failure could not be reported and must not
      // pass for random bytes.
      AbortWithFatalError("The system has no random numbers");
    }
    place += count;
    size -= count;
  }
}
ZUB_EXPORT(XeCryptRandom);

X_STATUS XeKeysHmacSha_entry(uint32_t key_index, Bytes input1, uint32_t size1, Bytes input2,
                             uint32_t size2, Bytes input3, uint32_t size3, Bytes output,
                             uint32_t output_size) {
  constexpr uint32_t kSigningKey = 0x19;
  // This index is the only one served; others are refused before anything is written.
  if (key_index != kSigningKey) return X_STATUS_UNSUCCESSFUL;
  CopyOut(HmacSha1(KeyFromSetting("key_store_hmac_key"),
                   {{{input1, size1}, {input2, size2}, {input3, size3}}}),
          output, output_size);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XeKeysHmacSha);

X_STATUS XeKeysObscureKey_entry(Bytes key, Bytes output) {
  // A single block without chaining, so equal keys give equal results and RevealKey needs nothing
  // but the setting.
  AesEncryptBlock128(ObscuringKey().schedule, key.get(), output.get());
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XeKeysObscureKey);

X_STATUS XeKeysAesCbcUsingKey_entry(Bytes obscured_key, Bytes input, uint32_t size, Bytes output,
                                    Bytes feed, bool encrypt) {
  GuestAesState state;
  ExpandAesKey(state, RevealKey(obscured_key).data());
  RunAesCbc(state, input, size, output, feed, encrypt);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XeKeysAesCbcUsingKey);

X_STATUS XeKeysHmacShaUsingKey_entry(Bytes obscured_key, Bytes input1, uint32_t size1, Bytes input2,
                                     uint32_t size2, Bytes input3, uint32_t size3, Bytes output,
                                     uint32_t output_size) {
  if (!obscured_key) return X_STATUS_INVALID_PARAMETER;
  // The plain key is a temporary that lives until the whole expression ends, so the span that
  // HmacSha1 takes of it stays valid.
  CopyOut(HmacSha1(RevealKey(obscured_key), {{{input1, size1}, {input2, size2}, {input3, size3}}}),
          output, output_size);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XeKeysHmacShaUsingKey);

X_STATUS XeKeysConsolePrivateKeySign_entry() {
  ZUB_DEBUG(Krnl, "XeKeysConsolePrivateKeySign - stub");
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XeKeysConsolePrivateKeySign);

X_STATUS XeKeysConsoleSignatureVerification_entry() {
  ZUB_DEBUG(Krnl, "XeKeysConsoleSignatureVerification - stub");
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XeKeysConsoleSignatureVerification);

}  // namespace zub::kernel::xboxkrnl
