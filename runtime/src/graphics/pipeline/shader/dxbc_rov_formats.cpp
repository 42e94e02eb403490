// Colours as the EDRAM holds them. A target's format is state of the draw, so both directions are a
// switch over all formats. Red lies in the lowest bits.

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using enum xenos::ColorTargetFormat;
using Reg = DxbcRegister;

// The 16-bit fixed-point formats reach from -32 to 32.
constexpr float kFixed16Scale = 32767.0f / 32;

// The switches compare a target's whole flag word, so a label needs the format's flags and not its
// bare number.
void EmitCases(DxbcCodeWriter& a, std::initializer_list<xenos::ColorTargetFormat> formats) {
  for (const xenos::ColorTargetFormat format : formats) a.EmitCase(GetEdramFormatFlags(format));
}

// Puts fields one above the other into a pair of words.
class Packer {
 public:
  Packer(DxbcCodeWriter& a, const Reg& packed, const Reg& temp)
      : a_(a), packed_(packed), temp_(temp) {}

  // `make` writes the field into the register that it is given.
  void Add(uint32_t width, auto make) {
    // The position is counted while the code is emitted, so each shift is a constant in the
    // shader. The fourth 16-bit field starts at bit 48: word 1, shift 16. No field may cross the
    // end of a word; 10 + 10 + 10 + 2 fills one exactly.
    const Reg word = packed_[bit_ / 32];
    const uint32_t shift = bit_ % 32;
    // The first field of a word sets all 32 bits. What it leaves above its width, such as the sign
    // bits of a negative number, is replaced by the fields that follow.
    make(shift ? temp_ : word);
    if (shift) a_.EmitBfi(word, width, shift, temp_, word);
    bit_ += width;
  }

  // Halves round up.
  void AddUnorm(uint32_t width, const DxbcSrcOperand& value) {
    Add(width, [&](const Reg& field) {
      // The conversion truncates, hence the added half: 0.5 in 8 bits gives 127.5 + 0.5 = 128. A
      // value well above 1 would outgrow the field and lose its top bits.
      a_.EmitMad(temp_, value, static_cast<float>((1u << width) - 1), 0.5f);
      a_.EmitFtoU(field, temp_);
    });
  }

 private:
  DxbcCodeWriter& a_;
  const Reg packed_;
  const Reg temp_;
  uint32_t bit_ = 0;
};

}  // namespace

// A fixed-point colour has to lie in the format's range. A float may not: nothing clamps the source
// of a minimum or a maximum.
void DxbcShaderTranslator::EmitEdramColorEncode(uint32_t target, const Reg& color,
                                                const Reg& packed) {
  const DxbcScratch t(temps_);
  const auto encode_as = [&](std::initializer_list<xenos::ColorTargetFormat> formats, auto fill) {
    Packer packer(a_, packed, t.x());
    EmitCases(a_, formats);
    fill(packer);
    a_.EmitBreak();
  };
  const auto add_fixed16 = [&](Packer& packer, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
      packer.Add(16, [&](const Reg& field) {
        // Truncation goes towards zero, so the half takes the value's sign: 1 gives 1023.97 + 0.5,
        // stored as 1024, and -1 gives -1024.
        a_.EmitGe(t.y(), color[i], 0.0f);
        a_.EmitMovc(t.y(), t.y(), 0.5f, -0.5f);
        a_.EmitMad(t.x(), color[i], kFixed16Scale, t.y());
        a_.EmitFtoI(field, t.x());
      });
    }
  };
  const auto add_halves = [&](Packer& packer, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) {
      packer.Add(16, [&](const Reg& field) { a_.EmitF32toF16(field, color[i]); });
    }
  };

  // The packers of 32-bit formats fill only x, but EmitRovColorSample masks both words.
  a_.EmitMov(packed.y(), 0);
  a_.EmitSwitch(RovFormatFlags(target));
  encode_as({k_8_8_8_8}, [&](Packer& packer) {
    for (uint32_t i = 0; i < 4; ++i) packer.AddUnorm(8, color[i]);
  });
  encode_as({k_8_8_8_8_GAMMA}, [&](Packer& packer) {
    for (uint32_t i = 0; i < 3; ++i) {
      EmitLinearToPwlGamma(a_, t.x(), color[i], t.x(), t.y());
      packer.AddUnorm(8, t.x());
    }
    packer.AddUnorm(8, color.w());
  });
  encode_as({k_2_10_10_10, k_2_10_10_10_AS_10_10_10_10}, [&](Packer& packer) {
    for (uint32_t i = 0; i < 3; ++i) packer.AddUnorm(10, color[i]);
    packer.AddUnorm(2, color.w());
  });
  encode_as({k_2_10_10_10_FLOAT, k_2_10_10_10_FLOAT_AS_16_16_16_16}, [&](Packer& packer) {
    for (uint32_t i = 0; i < 3; ++i) {
      // The field may be t.x itself, so the scratch register is t.y.
      packer.Add(10, [&](const Reg& field) { EmitEncode7e3(a_, field, color[i], t.y()); });
    }
    packer.AddUnorm(2, color.w());
  });
  encode_as({k_16_16}, [&](Packer& packer) { add_fixed16(packer, 2); });
  encode_as({k_16_16_16_16}, [&](Packer& packer) { add_fixed16(packer, 4); });
  encode_as({k_16_16_FLOAT}, [&](Packer& packer) { add_halves(packer, 2); });
  encode_as({k_16_16_16_16_FLOAT}, [&](Packer& packer) { add_halves(packer, 4); });
  a_.EmitDefault();
  // The remaining formats keep the bits of the components unchanged. Green lands in y even if the
  // format has one word, but y is stored only with 64 bits.
  a_.EmitMov(packed["xy"], color);
  a_.EmitBreak();
  a_.EmitEndSwitch();
}

// Undoes EmitEdramColorEncode for a sample that is blended. A format needs its case in both, or
// one side would take its bits as they are. `color` must not overlap `packed`, which is still read
// after parts of `color` are written.
void DxbcShaderTranslator::EmitEdramColorDecode(uint32_t target, const Reg& packed,
                                                const Reg& color) {
  const DxbcScratch t(temps_);
  const Src half_shifts{0, 16, 0, 16};
  const auto decode_fixed16 = [&](xenos::ColorTargetFormat format, const Reg& components) {
    EmitCases(a_, {format});
    // Red and green come from the first word, blue and alpha from the second, each with its sign
    // extended.
    a_.EmitIBfe(components, 16, half_shifts, packed["xxyy"]);
    a_.EmitItoF(components, color);
    a_.EmitMul(components, color, 1 / kFixed16Scale);
    a_.EmitBreak();
  };
  const auto decode_halves = [&](xenos::ColorTargetFormat format, const Reg& components) {
    EmitCases(a_, {format});
    a_.EmitUBfe(components, 16, half_shifts, packed["xxyy"]);
    a_.EmitF16toF32(components, color);
    a_.EmitBreak();
  };

  // For formats without blue and alpha: a blend factor then sees a destination alpha of 1. The
  // cases with four components overwrite this, so it has to precede the switch.
  a_.EmitMov(color["zw"], {0.0f, 0.0f, 0.0f, 1.0f});
  a_.EmitSwitch(RovFormatFlags(target));
  EmitCases(a_, {k_8_8_8_8});
  EmitDecodeUnorm(a_, color, packed.x(), 8);
  a_.EmitBreak();

  EmitCases(a_, {k_8_8_8_8_GAMMA});
  EmitDecodeUnorm(a_, color, packed.x(), 8);
  for (uint32_t i = 0; i < 3; ++i) EmitPwlGammaToLinear(a_, color[i], color[i], true, t.x(), t.y());
  a_.EmitBreak();

  EmitCases(a_, {k_2_10_10_10, k_2_10_10_10_AS_10_10_10_10});
  EmitDecodeUnorm(a_, color, packed.x(), 10);
  a_.EmitBreak();

  EmitCases(a_, {k_2_10_10_10_FLOAT, k_2_10_10_10_FLOAT_AS_16_16_16_16});
  // Only alpha is fixed-point here; the three floats start at bits 0, 10 and 20.
  EmitDecodeUnorm(a_, color.w(), packed.x(), 10);
  for (uint32_t i = 0; i < 3; ++i) EmitDecode7e3(a_, color[i], packed.x(), 10 * i, t.x(), t.y());
  a_.EmitBreak();

  decode_fixed16(k_16_16, color["xy"]);
  decode_fixed16(k_16_16_16_16, color);
  decode_halves(k_16_16_FLOAT, color["xy"]);
  decode_halves(k_16_16_16_16_FLOAT, color);
  a_.EmitDefault();
  // With a single word green becomes 0, because EmitRovColorSample clears y instead of loading it.
  a_.EmitMov(color["xy"], packed);
  a_.EmitBreak();
  a_.EmitEndSwitch();
}

}  // namespace zub::graphics
