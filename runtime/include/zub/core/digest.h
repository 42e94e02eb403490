// SHA-1 and SHA-256.
//
// The running state is open, because guests keep it in records of their own between two calls.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace zub {

// Takes in whole 64-byte blocks.
using DigestCompressor = void (*)(uint32_t* state, const uint8_t* blocks, size_t count);

template <size_t kWords>
struct Digest {
  using Bytes = std::array<uint8_t, 4 * kWords>;

  std::array<uint32_t, kWords> state;
  std::array<uint8_t, 64> block{};  // the first total % 64 bytes wait to be taken in
  uint64_t total = 0;               // bytes of the message so far

  void Add(const void* data, size_t size);

  // The digest in its written order. `state` holds the same words afterwards.
  Bytes Finish();

 protected:
  Digest(const std::array<uint32_t, kWords>& initial, DigestCompressor compressor)
      : state(initial), compress_(compressor) {}

 private:
  DigestCompressor compress_;
};

extern template struct Digest<5>;
extern template struct Digest<8>;

namespace sha1 {
struct SHA1 : Digest<5> {
  SHA1();
};
}  // namespace sha1

namespace sha256 {
struct SHA256 : Digest<8> {
  SHA256();
};
}  // namespace sha256

}  // namespace zub
