/*
 * Converts single values between floats and packed render target codes, and names the target
 * formats. The gamma pair shares one table of linear pieces: each function clamps its input, finds
 * the piece that holds it and applies that piece's slope and bias. The small float decoders are
 * one routine with different field widths, while Encode20e4 works directly on the bits of a float.
 */
#include "zub/graphics/number_formats.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "clamp.h"

namespace zub::graphics::xenos {
namespace {

struct GammaPiece {
  float gamma_start;
  float linear_start;
  float slope;       // linear codes for one of gamma
  float gamma_bias;  // the gamma code at which the piece would meet linear 0
};

constexpr GammaPiece kGammaPieces[] = {
    {0, 0, 1, 0},
    {64.0f / 255, 64.0f / 1023, 2, 32},
    {96.0f / 255, 128.0f / 1023, 4, 64},
    {192.0f / 255, 512.0f / 1023, 8, 128},
};

// Walks back from the last piece. The first one starts at 0, so the walk stays inside the table
// only if the value is not negative, which is why callers saturate first.
const GammaPiece& PieceOf(float value, float GammaPiece::*start) {
  const GammaPiece* piece = std::end(kGammaPieces) - 1;
  while (value < piece->*start) --piece;
  return *piece;
}

float DecodeUnsignedFloat(uint32_t word, uint32_t mantissa_bits, uint32_t exponent_bits,
                          int32_t bias) {
  const uint32_t one = 1u << mantissa_bits;
  const uint32_t mantissa = word % one;
  const int32_t exponent = (word >> mantissa_bits) % (1u << exponent_bits);
  // Exponent 0 marks a denormal: it has no implicit one and scales like exponent 1. In 7e3, 0x180
  // has exponent 3 and mantissa 0, giving 128 * 2^(3 - 3 - 7) = 1.
  return std::ldexp(static_cast<float>(exponent ? one + mantissa : mantissa),
                    std::max(exponent, 1) - bias - static_cast<int32_t>(mantissa_bits));
}

}  // namespace

float DecodePwlGamma(float gamma) {
  gamma = Saturate(gamma);
  const GammaPiece& piece = PieceOf(gamma, &GammaPiece::gamma_start);
  // For gamma 1 this is 255 * 8 - 128 * 8 = 1016, and the next step adds trunc(7.94) = 7 to reach
  // 1023.
  const float code = gamma * (255 * piece.slope) - piece.gamma_bias * piece.slope;
  // The code's high bits fill the low ones that the slope leaves empty: 255 becomes 1023.
  return (code + std::trunc(code * (piece.slope / 1024))) * (1.0f / 1023);
}

float EncodePwlGamma(float linear) {
  linear = Saturate(linear);
  const GammaPiece& piece = PieceOf(linear, &GammaPiece::linear_start);
  // Truncation drops the low bits that decoding fills in: linear 1 gives 127.875, cut to 127, and
  // the bias of 128 makes it 255.
  return std::trunc(linear * (1023 / piece.slope)) * (1.0f / 255) + piece.gamma_bias / 255;
}

float Decode7e3(uint32_t word) { return DecodeUnsignedFloat(word, 7, 3, 3); }

float Decode20e4(uint32_t word) { return DecodeUnsignedFloat(word, 20, 4, 15); }

uint32_t Encode20e4(float value, bool round) {
  constexpr uint32_t kLargest = 0x3FFFFFF7;  // the largest that is not rounded past the last code
  constexpr uint32_t kFirstNormalExponent = 113;
  constexpr uint32_t kOne = 1 << 23;

  // Written as a negation so that NaN gives 0 too, like zero and negative values.
  if (!(value > 0)) return 0;
  const auto bits = std::bit_cast<uint32_t>(value);
  if (bits > kLargest) return 0xFFFFFF;

  // The code, with three more bits of mantissa.
  const uint32_t exponent = bits / kOne;
  // A normal value only has its exponent rebased: 1.0 is 0x3F800000, becomes 0x07800000 and ends
  // as 0xF00000. A smaller one gets its implicit one made explicit and is shifted down. The limit
  // of 24 already clears all 24 bits and keeps the shift below the word's width.
  uint32_t code = exponent >= kFirstNormalExponent
                      ? bits - (kFirstNormalExponent - 1) * kOne
                      : (kOne + bits % kOne) >> std::min(kFirstNormalExponent - exponent, 24u);
  // Rounds to nearest, ties to even: extra bits of 4 carry only if the code's lowest bit is set, 5
  // and more always do.
  if (round) code += 3 + (code >> 3 & 1);
  return code >> 3;
}

const char* ColorTargetFormatToString(ColorTargetFormat format) {
  static constexpr const char* kNames[] = {
      "k_8_8_8_8",
      "k_8_8_8_8_GAMMA",
      "k_2_10_10_10",
      "k_2_10_10_10_FLOAT",
      "k_16_16",
      "k_16_16_16_16",
      "k_16_16_FLOAT",
      "k_16_16_16_16_FLOAT",
      "kUnknown",
      "kUnknown",
      "k_2_10_10_10_AS_10_10_10_10",
      "kUnknown",
      "k_2_10_10_10_FLOAT_AS_16_16_16_16",
      "kUnknown",
      "k_32_FLOAT",
      "k_32_32_FLOAT",
  };
  // The table is indexed by the enum's value, so its order and its gaps must match the enum.
  const auto index = static_cast<uint32_t>(format);
  return index < std::size(kNames) ? kNames[index] : "kUnknown";
}

const char* DepthRenderTargetFormatToString(DepthRenderTargetFormat format) {
  switch (format) {
    case DepthRenderTargetFormat::kD24S8:
      return "kD24S8";
    case DepthRenderTargetFormat::kD24FS8:
      return "kD24FS8";
  }
  return "kUnknown";
}

}  // namespace zub::graphics::xenos
