// Memory export: the registers eM0 to eM4 go to consecutive elements of a stream in guest memory.
//
// The stream is described by eA, a xenos::MemExportStreamConstant to which the shader has added the
// index. So format, byte order and bounds are known only when the code runs. Whatever is wrong with
// them, nothing is written.

#include <numeric>

#include "zub/graphics/fetch_constants.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

using enum xenos::TextureFormat;
using Stream = xenos::MemExportStreamConstant;

// The fields of eA.z, and the width of the index in y and the count in w.
constexpr uint32_t kEndianWidth = 3;
constexpr uint32_t kFormatShift = 8;
constexpr uint32_t kFormatWidth = 6;
constexpr uint32_t kSignedShift = 16;
constexpr uint32_t kIntegerShift = 17;
constexpr uint32_t kSwapRedBlueShift = 19;
constexpr uint32_t kIndexWidth = 23;

constexpr uint32_t kNoElementSize = UINT32_MAX;

enum class Numbers { kFixedPoint, kHalf, kFloat };

struct ExportFormat {
  std::vector<xenos::TextureFormat> names;
  Numbers numbers;
  std::array<uint32_t, 4> widths;
};

const ExportFormat kExportFormats[] = {
    {{k_8, k_8_A, k_8_B}, Numbers::kFixedPoint, {8}},
    {{k_1_5_5_5}, Numbers::kFixedPoint, {5, 5, 5, 1}},
    {{k_5_6_5}, Numbers::kFixedPoint, {5, 6, 5}},
    {{k_6_5_5}, Numbers::kFixedPoint, {5, 5, 6}},
    {{k_8_8_8_8, k_8_8_8_8_A, k_8_8_8_8_AS_16_16_16_16}, Numbers::kFixedPoint, {8, 8, 8, 8}},
    {{k_2_10_10_10, k_2_10_10_10_AS_16_16_16_16}, Numbers::kFixedPoint, {10, 10, 10, 2}},
    {{k_8_8}, Numbers::kFixedPoint, {8, 8}},
    {{k_4_4_4_4}, Numbers::kFixedPoint, {4, 4, 4, 4}},
    {{k_10_11_11, k_10_11_11_AS_16_16_16_16}, Numbers::kFixedPoint, {11, 11, 10}},
    {{k_11_11_10, k_11_11_10_AS_16_16_16_16}, Numbers::kFixedPoint, {10, 11, 11}},
    {{k_16}, Numbers::kFixedPoint, {16}},
    {{k_16_16}, Numbers::kFixedPoint, {16, 16}},
    {{k_16_16_16_16}, Numbers::kFixedPoint, {16, 16, 16, 16}},
    {{k_16_FLOAT}, Numbers::kHalf, {16}},
    {{k_16_16_FLOAT}, Numbers::kHalf, {16, 16}},
    {{k_16_16_16_16_FLOAT}, Numbers::kHalf, {16, 16, 16, 16}},
    {{k_32_FLOAT}, Numbers::kFloat, {32}},
    {{k_32_32_FLOAT}, Numbers::kFloat, {32, 32}},
    {{k_32_32_32_32_FLOAT}, Numbers::kFloat, {32, 32, 32, 32}},
};

uint32_t ComponentsWiderThan(const std::array<uint32_t, 4>& widths, uint32_t bits) {
  uint32_t mask = 0;
  for (uint32_t i = 0; i < 4; ++i) mask |= (widths[i] > bits) << i;
  return mask;
}

// 2 to the power of (width - `fewer_bits`), plus `offset`.
std::array<float, 4> Limits(const std::array<uint32_t, 4>& widths, uint32_t fewer_bits,
                            float offset) {
  std::array<float, 4> limits{};
  for (uint32_t i = 0; i < 4; ++i) {
    if (widths[i]) limits[i] = (1u << (widths[i] - fewer_bits)) + offset;
  }
  return limits;
}

}  // namespace

// Converts the registers in place: whoever goes on has to clear them.
void DxbcShaderTranslator::EmitMemoryExport(uint8_t eM_mask) {
  if (!eM_mask) return;
  std::vector<Reg> data;
  for (uint32_t i = 0; i < kUcodeMemExportDataCount; ++i) {
    if (eM_mask >> i & 1) data.push_back(system_.export_data[i]);
  }
  const Reg description = system_.export_address.z();

  a_.EmitIfNz(system_.export_state.x());
  EmitIfExportAddressIsValid();
  const DxbcScratch format(temps_);

  a_.EmitIBfe(format.x(), 1, kSwapRedBlueShift, description);
  a_.EmitIfNz(format.x());
  for (const Reg& element : data) a_.EmitMov(element["xz"], element["zyxw"]);
  a_.EmitEndIf();

  a_.EmitUBfe(format["xyz"], {kFormatWidth, 1, 1}, {kFormatShift, kSignedShift, kIntegerShift},
              description);
  EmitExportPacking(data, format);
  const Reg size_log2 = format.x();
  const Reg flip = format.y();
  EmitExportByteOrder(data, size_log2, flip);
  for (uint32_t i = 0; i < kUcodeMemExportDataCount; ++i) {
    if (eM_mask >> i & 1) EmitExportStore(i, size_log2, flip);
  }
  a_.EmitEndIf();
  a_.EmitEndIf();
}

// An index that is negative, too large or no number has spoilt the marks.
void DxbcShaderTranslator::EmitIfExportAddressIsValid() {
  const DxbcScratch marks(temps_);
  a_.EmitUShr(marks, system_.export_address, {30, kIndexWidth, kIndexWidth, kIndexWidth});
  a_.EmitIEq(
      marks, marks,
      {Stream::kAddressMark, Stream::kIntegerMark, Stream::kIntegerMark, Stream::kIntegerMark});
  a_.EmitAnd(marks["xy"], marks, marks["zw"]);
  a_.EmitAnd(marks.x(), marks.x(), marks.y());
  a_.EmitIfNz(marks.x());
}

// `format` has the format, whether it is signed and whether it is integer. Its x becomes the
// logarithm of an element's size.
void DxbcShaderTranslator::EmitExportPacking(std::span<const Reg> data, const Reg& format) {
  a_.EmitSwitch(format.x());
  for (const auto& [names, numbers, widths] : kExportFormats) {
    for (const xenos::TextureFormat name : names) a_.EmitCase(name);
    if (numbers == Numbers::kFixedPoint) EmitExportFixedPoint(data, widths, format.y(), format.z());
    for (const Reg& element : data) {
      if (numbers == Numbers::kHalf)
        a_.EmitF32toF16(element.Mask(ComponentsWiderThan(widths, 0)), element);
      EmitPackComponents(a_, element, widths);
    }
    a_.EmitMov(format.x(), std::countr_zero(std::reduce(widths.begin(), widths.end()) / 8));
    a_.EmitBreak();
  }
  a_.EmitDefault();
  a_.EmitMov(format.x(), kNoElementSize);
  a_.EmitBreak();
  a_.EmitEndSwitch();
}

void DxbcShaderTranslator::FlushNanToZero(std::span<const Reg> data, uint32_t components) {
  const DxbcScratch is_nan(temps_);
  for (const Reg& element : data) {
    a_.EmitNe(is_nan.Mask(components), element, element);
    a_.EmitMovc(element.Mask(components), is_nan, 0.0f, element);
  }
}

// Clamps, scales, and rounds halves away from zero.
void DxbcShaderTranslator::EmitExportFixedPoint(std::span<const Reg> data,
                                                const std::array<uint32_t, 4>& widths,
                                                const Src& is_signed, const Src& is_integer) {
  const uint32_t present = ComponentsWiderThan(widths, 0);
  const auto clamp = [&](const Src& least, const Src& greatest) {
    for (const Reg& element : data) {
      a_.EmitMax(element.Mask(present), least, element);
      a_.EmitMin(element.Mask(present), greatest, element);
    }
  };
  // Where the largest number is 1 there is nothing to scale.
  const auto scale = [&](uint32_t sign_bits) {
    const uint32_t wide = ComponentsWiderThan(widths, sign_bits + 1);
    for (const Reg& element : data)
      a_.EmitMul(element.Mask(wide), element, Limits(widths, sign_bits, -1));
  };
  FlushNanToZero(data, present);

  a_.EmitIfNz(is_signed);
  a_.EmitIfNz(is_integer);
  clamp(-Src(Limits(widths, 1, 0)), Limits(widths, 1, -1));
  a_.EmitElse();
  clamp(-1.0f, 1.0f);
  scale(1);
  a_.EmitEndIf();
  for (const Reg& element : data) {
    const DxbcScratch half(temps_);
    a_.EmitBfi(half.Mask(present), 31, 0, 0.5f, element);
    a_.EmitAdd(element.Mask(present), element, half);
    a_.EmitFtoI(element.Mask(present), element);
  }
  a_.EmitElse();

  a_.EmitIfNz(is_integer);
  clamp(0.0f, Limits(widths, 0, -1));
  a_.EmitElse();
  for (const Reg& element : data) a_.EmitMov(Saturate(element.Mask(present)), element);
  scale(0);
  a_.EmitEndIf();
  for (const Reg& element : data) {
    a_.EmitAdd(element.Mask(present), element, 0.5f);
    a_.EmitFtoU(element.Mask(present), element);
  }
  a_.EmitEndIf();
}

// Every byte order flips some low bits of each byte's offset in the stream. Those below an
// element's size exchange its bytes, which is done here. The others exchange elements, and go to
// `flip`. With 8-in-64, for example, all three lowest bits are flipped: an element of four bytes
// reverses them (3) and changes places with its neighbour (4).
void DxbcShaderTranslator::EmitExportByteOrder(std::span<const Reg> data, const Src& size_log2,
                                               const Reg& flip) {
  constexpr uint32_t kFlipByEndian = 0xF72310;  // a hexadecimal digit for each xenos::Endian128
  const DxbcScratch t(temps_);
  const Reg inside = t.x();
  a_.EmitBfi(flip, kEndianWidth, 2, system_.export_address.z(), 0);
  a_.EmitUBfe(flip, 4, flip, kFlipByEndian);
  a_.EmitUBfe(inside, size_log2, 0, flip);
  a_.EmitXor(flip, flip, inside);

  a_.EmitAnd(t["yz"], inside, {0, 4, 8});
  for (const Reg& element : data) {
    a_.EmitMovc(element, t.y(), element["yxwz"], element);
    a_.EmitMovc(element, t.z(), element["zwxy"], element);
  }

  // The two lowest bits are the Gray code of a xenos::Endian.
  const DxbcScratch swapped(temps_);
  a_.EmitUBfe(t["xy"], {2, 1}, {0, 1}, inside);
  a_.EmitXor(t.x(), t.x(), t.y());
  EmitEndianSwap(data, t.x(), swapped);
}

void DxbcShaderTranslator::EmitExportStore(uint32_t eM, const Src& size_log2, const Src& flip) {
  const Reg& stream = system_.export_address;
  const Reg& element = system_.export_data[eM];
  const Reg memory = bindings_.SharedMemoryUav();
  const DxbcScratch t(temps_);
  const Reg address = t.x();

  // An element is stored only if it lies in the stream, and was written on the path that was taken.
  a_.EmitUBfe(t["xy"], kIndexWidth, 0, stream["yw"]);
  if (eM) a_.EmitIAdd(t.x(), t.x(), eM);
  a_.EmitILt(t.y(), t.x(), t.y());
  a_.EmitIBfe(t.z(), 1, eM, system_.export_state.y());
  a_.EmitAnd(t.y(), t.y(), t.z());
  a_.EmitIfNz(t.y());

  a_.EmitIShl(address, t.x(), size_log2);
  a_.EmitXor(address, address, flip);
  a_.EmitIShl(t.y(), stream.x(), 2);
  a_.EmitIAdd(address, t.y(), address);

  a_.EmitSwitch(size_log2);
  // Other invocations write the rest of a small element's word.
  for (const uint32_t size : {1, 2}) {
    const Reg shift = t.y();
    a_.EmitCase(std::countr_zero(size));
    a_.EmitBfi(shift, 2, 3, address, 0);
    a_.EmitAnd(address, address, ~3u);
    a_.EmitBfi(t.z(), size * 8, shift, 0, UINT32_MAX);
    a_.EmitAtomicAnd(memory, address, t.z());
    a_.EmitBfi(t.z(), size * 8, shift, element.x(), 0);
    a_.EmitAtomicOr(memory, address, t.z());
    a_.EmitBreak();
  }
  for (const uint32_t size : {4, 8, 16}) {
    a_.EmitCase(std::countr_zero(size));
    a_.EmitStoreRaw(memory.Mask(dxbc::FirstComponents(size / 4)), address, element);
    a_.EmitBreak();
  }
  a_.EmitEndSwitch();
  a_.EmitEndIf();
}

}  // namespace zub::graphics
