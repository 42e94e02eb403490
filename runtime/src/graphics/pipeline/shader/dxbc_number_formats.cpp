// Conversions between floats and the number formats that only the guest has. They give the same
// bits as those of zub/graphics/number_formats.h.

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using Reg = DxbcRegister;

// Emits shader code that converts small unsigned floats, piecewise linear gamma and packed
// normalized integers to and from float32. EmitDecode and EmitEncode do the 7e3 and 20e4 work on
// raw float bits, steered by a SmallFloat; the methods below them choose the format and the
// clamping. The gamma methods compare the source to pick a slope and an offset, then evaluate one
// line. All results are built in registers that the caller passes in, so the order of reads and
// writes decides which of them may coincide.
constexpr uint32_t kFloatMantissaBits = 23;
constexpr uint32_t kFloatExponentOne = 1u << kFloatMantissaBits;

// A float without a sign. It has denormals, but no infinity and no NaN.
struct SmallFloat {
  uint32_t mantissa_bits;
  uint32_t exponent_bits;
  int32_t rebias;  // from its exponent to that of a float32

  uint32_t dropped_bits() const { return kFloatMantissaBits - mantissa_bits; }
};

constexpr SmallFloat k7e3{7, 3, 124};
// The highest code has exponent 7 and mantissa 127: 2^(7 + 124 - 127) * (1 + 127/128) = 31.875.
constexpr float kMax7e3 = 31.875f;

// A rebias lower by one halves what is decoded, and makes the encoder take halved input: 0.5 then
// gives the code that 1.0 gives otherwise.
constexpr SmallFloat Float20e4(bool halved) { return {20, 4, halved ? 111 : 112}; }

bool IsSameComponent(const Reg& a, const Reg& b) {
  return a.address.type == b.address.type &&
         a.address.indices[0].index == b.address.indices[0].index && a.swizzle == b.swizzle;
}

// Only the last instruction writes the target, so it may be the source or either temporary. One
// temporary may also be the source: the field that would overwrite it is extracted last.
void EmitDecode(DxbcCodeWriter& a, SmallFloat format, const Reg& target, const Reg& source,
                uint32_t shift, const Reg& exponent, const Reg& mantissa) {
  const bool overwrites_source = IsSameComponent(exponent, source);
  if (overwrites_source) a.EmitUBfe(mantissa, format.mantissa_bits, shift, source);
  a.EmitUBfe(exponent, format.exponent_bits, shift + format.mantissa_bits, source);
  if (!overwrites_source) a.EmitUBfe(mantissa, format.mantissa_bits, shift, source);

  // A denormal is shifted until its top bit is the implicit one; zero gets a float32's exponent 0.
  a.EmitIfZ(exponent);
  a.EmitIfNz(mantissa);
  // The count starts at bit 31. For the 7e3 mantissa 1 it is 31, so the shift is 31 + 7 - 31 = 7
  // and the exponent 1 - 7 = -6, which the rebias makes 118, or 2^-9.
  a.EmitFirstBitHi(exponent, mantissa);
  a.EmitIAdd(exponent, exponent, format.mantissa_bits - 31);
  a.EmitIShl(mantissa, mantissa, exponent);
  a.EmitIAdd(exponent, 1, -exponent);
  a.EmitElse();
  // Cancels the rebias added below, so that zero comes out with all bits clear.
  a.EmitMov(exponent, -format.rebias);
  a.EmitEndIf();
  a.EmitEndIf();

  a.EmitIMad(exponent, exponent, kFloatExponentOne, format.rebias * kFloatExponentOne);
  // Takes just the low mantissa bits, which drops the implicit one of a shifted denormal.
  a.EmitBfi(target, format.mantissa_bits, format.dropped_bits(), mantissa, exponent);
}

// The target may be the source, but temp must differ from both. Without rounding, the dropped bits
// are cut off, which goes toward zero.
void EmitEncode(DxbcCodeWriter& a, SmallFloat format, const Reg& target, const Reg& source,
                const Reg& temp, bool round) {
  const int32_t least_normal_exponent = format.rebias + 1;
  // Signed, so that the -0 which a clamp may let through is shifted away like the least denormals.
  a.EmitILt(temp, source, least_normal_exponent * kFloatExponentOne);
  a.EmitIfNz(temp);
  a.EmitUShr(temp, source, kFloatMantissaBits);
  a.EmitIAdd(temp, least_normal_exponent, -temp);
  // A shift uses only the low five bits of its count, so 32 would not shift at all, while 24
  // clears the mantissa and its implicit one. For a negative source the difference wraps to a huge
  // number, so it becomes 0 as well.
  a.EmitUMin(temp, temp, kFloatMantissaBits + 1);
  a.EmitBfi(target, 32 - kFloatMantissaBits, kFloatMantissaBits, 1, source);
  a.EmitUShr(target, target, temp);
  a.EmitElse();
  // For 7e3, the exponent 127 of 1.0 becomes 3, and the extraction at the end gives 3 << 7 =
  // 0x180.
  a.EmitIAdd(target, source, -format.rebias * kFloatExponentOne);
  a.EmitEndIf();

  // To the nearest, ties to even.
  if (round) {
    a.EmitUBfe(temp, 1, format.dropped_bits(), target);
    // For 7e3 this adds 0x7FFF, then the lowest kept bit. A remainder of exactly 0x8000 so carries
    // only if that bit is 1. A carry out of the mantissa correctly raises the exponent.
    a.EmitIAdd(target, target, (1u << (format.dropped_bits() - 1)) - 1);
    a.EmitIAdd(target, target, temp);
  }
  a.EmitUBfe(target, format.mantissa_bits + format.exponent_bits, format.dropped_bits(), target);
}

}  // namespace

// The curve has four straight pieces between 8-bit codes and 10-bit linear ones.
void DxbcShaderTranslator::EmitPwlGammaToLinear(DxbcCodeWriter& a, const Reg& target,
                                                const Reg& source, bool source_pre_saturated,
                                                const Reg& temp1, const Reg& temp2) {
  const Reg& slope = temp1;
  const Reg& offset = temp2;
  a.EmitGe(offset, source, 96.0f / 255);
  a.EmitIfNz(offset);
  a.EmitGe(offset, source, 192.0f / 255);
  // The condition is in offset, so slope has to be chosen before offset is overwritten.
  a.EmitMovc(slope, offset, 8.0f / 1024, 4.0f / 1024);
  a.EmitMovc(offset, offset, -1024.0f, -256.0f);
  a.EmitElse();
  a.EmitGe(offset, source, 64.0f / 255);
  a.EmitMovc(slope, offset, 2.0f / 1024, 1.0f / 1024);
  a.EmitMovc(offset, offset, -64.0f, 0.0f);
  a.EmitEndIf();

  if (!source_pre_saturated) a.EmitMov(Saturate(target), source);
  // The slopes contain 1/1024 for the repeated bits below, which the 1024 here makes up for. Code
  // 200 gives 200 * 8 - 1024 = 576, then 576 * 8 / 1024 = 4.5 is cut to 4, for 580/1023.
  a.EmitMul(target, source_pre_saturated ? source : target, 255.0f * 1024);
  a.EmitMad(target, target, slope, offset);
  // That ends at 1016: the top bits are repeated at the bottom, so that 1 stays 1.
  a.EmitMul(slope, target, slope);
  a.EmitRoundZ(slope, slope);
  a.EmitAdd(target, target, slope);
  a.EmitMul(target, target, 1.0f / 1023);
}

// Nothing is clamped here, so the source must be within 0 to 1. For 580/1023, 580 / 8 = 72.5 is
// cut to 72, and the offset of 128 makes it code 200. The target may be the source, which is not
// read again once the target is written.
void DxbcShaderTranslator::EmitLinearToPwlGamma(DxbcCodeWriter& a, const Reg& target,
                                                const Reg& source, const Reg& temp1,
                                                const Reg& temp2) {
  const Reg& slope = temp1;
  const Reg& offset = temp2;
  a.EmitGe(offset, source, 128.0f / 1023);
  a.EmitIfNz(offset);
  a.EmitGe(offset, source, 512.0f / 1023);
  a.EmitMovc(slope, offset, 1023.0f / 8, 1023.0f / 4);
  a.EmitMovc(offset, offset, 128.0f / 255, 64.0f / 255);
  a.EmitElse();
  a.EmitGe(offset, source, 64.0f / 1023);
  a.EmitMovc(slope, offset, 1023.0f / 2, 1023.0f);
  a.EmitMovc(offset, offset, 32.0f / 255, 0.0f);
  a.EmitEndIf();

  a.EmitMul(target, source, slope);
  a.EmitRoundZ(target, target);
  a.EmitMad(target, target, 1.0f / 255, offset);
}

void DxbcShaderTranslator::EmitDecode7e3(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                                         uint32_t source_shift, const Reg& temp1,
                                         const Reg& temp2) {
  EmitDecode(a, k7e3, target, source, source_shift, temp1, temp2);
}

void DxbcShaderTranslator::EmitEncode7e3(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                                         const Reg& temp) {
  // The maximum comes first because it returns 0 for NaN.
  a.EmitMax(target, source, 0.0f);
  a.EmitMin(target, target, kMax7e3);
  EmitEncode7e3Unclamped(a, target, target, temp);
}

// The source must not exceed 31.875: 32.0 would need exponent 8, whose top bit is cut off, and
// would become 0. Negative sources also give 0.
void DxbcShaderTranslator::EmitEncode7e3Unclamped(DxbcCodeWriter& a, const Reg& target,
                                                  const Reg& source, const Reg& temp) {
  EmitEncode(a, k7e3, target, source, temp, true);
}

void DxbcShaderTranslator::EmitDecode20e4(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                                          uint32_t source_shift, const Reg& temp1, const Reg& temp2,
                                          bool remap_to_0_to_0_5) {
  EmitDecode(a, Float20e4(remap_to_0_to_0_5), target, source, source_shift, temp1, temp2);
}

void DxbcShaderTranslator::EmitEncode20e4(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                                          const Reg& temp, bool round, bool remap_from_0_to_0_5) {
  EmitEncode(a, Float20e4(remap_from_0_to_0_5), target, source, temp, round);
}

void DxbcShaderTranslator::EmitDecodeUnorm(DxbcCodeWriter& a, const Reg& color,
                                           const DxbcSrcOperand& word, uint32_t color_bits) {
  // Alpha gets what the three colors leave: 8 bits if they have 8 each, 2 if they have 10. Above
  // 10, none would be left.
  const uint32_t alpha_bits = 32 - 3 * color_bits;
  const float color_unit = 1.0f / ((1u << color_bits) - 1);
  const float alpha_unit = 1.0f / ((1u << alpha_bits) - 1);
  a.EmitUBfe(color, {color_bits, color_bits, color_bits, alpha_bits},
             {0, color_bits, 2 * color_bits, 3 * color_bits}, word);
  a.EmitUtoF(color, color);
  a.EmitMul(color, color, {color_unit, color_unit, color_unit, alpha_unit});
}

// Packs in place from the lowest component up, until a width is 0. With four widths of 16, y goes
// into the top of x, z moves to y, and w goes into the top of y. No component may straddle two
// words.
void DxbcShaderTranslator::EmitPackComponents(DxbcCodeWriter& a, const Reg& element,
                                              const std::array<uint32_t, 4>& widths) {
  uint32_t bit = widths[0];
  for (uint32_t i = 1; i < 4 && widths[i]; bit += widths[i++]) {
    const Reg word = element[bit / 32];
    if (bit % 32) {
      a.EmitBfi(word, widths[i], bit % 32, element[i], word);
    } else if (bit / 32 != i) {
      a.EmitMov(word, element[i]);
    }
  }
}

}  // namespace zub::graphics
