// Digests and AES beside the system's crypto library.

#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <vector>

#include "zub/core/aes.h"
#include "zub/core/digest.h"

namespace {

constexpr size_t kSize = 64 << 10;
// The seven bytes that aren't listed are zero. OpenSslAesCbc uses the same key.
const uint8_t kKey[16] = {1, 2, 3, 4, 5, 6, 7, 8, 9};

// Each iteration makes a new hash and finishes it, so the time covers a whole digest of 64 KiB, as
// it does in OpenSslDigest.
template <class Hash>
void Digest(benchmark::State& state) {
  const std::vector<uint8_t> data(kSize, 7);
  for (auto _ : state) {
    Hash hash;
    hash.Add(data.data(), data.size());
    benchmark::DoNotOptimize(hash.Finish());
  }
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(Digest<zub::sha1::SHA1>)->Name("Sha1");
BENCHMARK(Digest<zub::sha256::SHA256>)->Name("Sha256");

// EVP_Digest does the set-up, the hashing and the finish in one call. The buffer has the size of
// the longest digest, so it fits either type.
void OpenSslDigest(benchmark::State& state, const EVP_MD* (*type)()) {
  const std::vector<uint8_t> data(kSize, 7);
  uint8_t digest[EVP_MAX_MD_SIZE];
  for (auto _ : state) {
    EVP_Digest(data.data(), data.size(), digest, nullptr, type(), nullptr);
    benchmark::DoNotOptimize(digest);
  }
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK_CAPTURE(OpenSslDigest, Sha1, EVP_sha1);
BENCHMARK_CAPTURE(OpenSslDigest, Sha256, EVP_sha256);

// Works in place, so each iteration takes the last one's output as its input. The length is passed
// in blocks: 64 KiB are 4096 of 16 bytes.
void AesCbc(benchmark::State& state, decltype(zub::AesCbcEncrypt128)* function) {
  std::vector<uint8_t> data(kSize, 7);
  uint8_t schedule[zub::kAes128ScheduleSize];
  uint8_t feed[zub::kAesBlockSize] = {};
  // The key is expanded once, outside the loop, so the time is that of the blocks alone.
  zub::AesKeyExpand128(kKey, schedule);
  for (auto _ : state) {
    function(schedule, data.data(), kSize / zub::kAesBlockSize, data.data(), feed);
  }
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK_CAPTURE(AesCbc, Encrypt, zub::AesCbcEncrypt128);
BENCHMARK_CAPTURE(AesCbc, Decrypt, zub::AesCbcDecrypt128);

void OpenSslAesCbc(benchmark::State& state, int encrypt) {
  std::vector<uint8_t> data(kSize, 7);
  const uint8_t feed[16] = {};
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  EVP_CipherInit_ex(context, EVP_aes_128_cbc(), nullptr, kKey, feed, encrypt);
  // The size is a multiple of the block size. With padding, a decrypting context would hold back
  // the last block of each update.
  EVP_CIPHER_CTX_set_padding(context, 0);
  int size;
  // No call finishes the message, so the context carries the chain from one iteration into the
  // next.
  for (auto _ : state) EVP_CipherUpdate(context, data.data(), &size, data.data(), kSize);
  EVP_CIPHER_CTX_free(context);
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK_CAPTURE(OpenSslAesCbc, Encrypt, 1);
BENCHMARK_CAPTURE(OpenSslAesCbc, Decrypt, 0);

}  // namespace
