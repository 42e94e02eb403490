// The AES block cipher.
//
// Executable images and guests use it with 128-bit keys, for which the schedule is kept as bytes
// and the processor's own instructions do the work where it has them. The functions over words take
// every key size and need no such processor.
//
// Input and output may be the same buffer everywhere.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace zub {

// The round keys as numbers, the first key byte in the highest place. A decryption schedule has
// them in reverse order, made for the equivalent inverse cipher.
using AesKeySchedule = std::array<uint32_t, 60>;

// Return the number of rounds, 0 for a key size that AES does not have.
int AesKeySetupEncrypt(AesKeySchedule& schedule, const uint8_t* key, int key_bits);
int AesKeySetupDecrypt(AesKeySchedule& schedule, const uint8_t* key, int key_bits);

void AesEncryptBlock(const AesKeySchedule& schedule, int rounds, const uint8_t* input,
                     uint8_t* output);
void AesDecryptBlock(const AesKeySchedule& schedule, int rounds, const uint8_t* input,
                     uint8_t* output);

inline constexpr size_t kAesBlockSize = 16;
inline constexpr size_t kAes128ScheduleSize = 176;

// Eleven round keys, the key itself first. Both directions work with this schedule.
int AesKeyExpand128(const uint8_t* key, uint8_t* schedule);
void AesEncryptBlock128(const uint8_t* schedule, const uint8_t* input, uint8_t* output);
void AesDecryptBlock128(const uint8_t* schedule, const uint8_t* input, uint8_t* output);

// Whole blocks, chained. `feed` is the initial vector and holds the last ciphertext block
// afterwards.
void AesCbcEncrypt128(const uint8_t* schedule, const uint8_t* input, size_t blocks, uint8_t* output,
                      uint8_t* feed);
void AesCbcDecrypt128(const uint8_t* schedule, const uint8_t* input, size_t blocks, uint8_t* output,
                      uint8_t* feed);

// The schedule of the equivalent inverse cipher, which guests find in their key records.
void AesInvertSchedule128(const uint8_t* schedule, uint8_t* inverted);

}  // namespace zub
