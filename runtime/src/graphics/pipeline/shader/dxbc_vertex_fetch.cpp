// Vertex fetches. The host's input assembler has no part in them: the shader reads the guest's
// memory itself, and only the words that its result needs.

#include <cmath>

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

// Of xenos::VertexFetchConstant.
constexpr uint32_t kConstantWords = 2;
constexpr uint32_t kAddressWord = 0;
constexpr uint32_t kAddressMask = ~3u;
constexpr uint32_t kEndianWord = 1;
constexpr uint32_t kEndianMask = 3;

// Factors that normalise components: `numerator` over the largest number of `bits` - `fewer_bits`
// bits.
std::array<float, 4> DivideByLargest(double numerator, const std::array<uint32_t, 4>& bits,
                                     uint32_t fewer_bits) {
  std::array<float, 4> factors{};
  for (uint32_t i = 0; i < 4; ++i) {
    if (bits[i]) factors[i] = numerator / (std::exp2(bits[i] - fewer_bits) - 1);
  }
  return factors;
}

}  // namespace

void DxbcShaderTranslator::OnVertexFetch(const UcodeVertexFetchInfo& fetch) {
  SetSourceMapText(fetch);
  UpdateInstructionPredicate(fetch.is_predicated, fetch.predicate_condition);

  // The address is always found, even when this fetch reads nothing: mini fetches that use it may
  // follow.
  if (!fetch.is_mini_fetch) EmitVertexAddress(fetch);
  const uint32_t used = fetch.result.GetUsedResultChannels();
  const uint32_t words = GetVertexFormatUsedWordMask(fetch.format, used);
  if (!words) return StoreGuestResult(fetch.result, 0.0f);

  const VertexFormatInfo& format = *FindVertexFormat(fetch.format);
  const Reg& data = system_.scratch;
  const Reg present = data.Mask(used & format.component_mask());
  const Reg absent = data.Mask(used & ~format.component_mask());
  EmitVertexLoad(fetch, words);
  EmitVertexUnpack(fetch, format, present.mask);
  if (fetch.exp_adjust) a_.EmitMul(present, data, std::ldexp(1.0f, fetch.exp_adjust));
  if (absent.mask) a_.EmitMov(absent, 0.0f);
  StoreGuestResult(fetch.result, data);
}

void DxbcShaderTranslator::EmitVertexAddress(const UcodeVertexFetchInfo& fetch) {
  const Reg& address = system_.vertex_address;
  const Reg stream =
      bindings_.FetchConstantWord(fetch.fetch_constant() * kConstantWords + kAddressWord);
  if (!fetch.stride_words) return a_.EmitAnd(address, stream, kAddressMask);

  const DxbcTempScope operand_scope(temps_);
  const Src index = LoadGuestOperand(fetch.operands[0], 0b0001);
  const Reg base = system_.scratch.w();
  if (fetch.is_index_rounded) a_.EmitAdd(address, index, 0.5f);
  a_.EmitRoundNi(address, fetch.is_index_rounded ? address : index);
  a_.EmitFtoI(address, address);
  a_.EmitAnd(base, stream, kAddressMask);
  a_.EmitIMad(address, address, fetch.stride_words * 4, base);
}

// Leaves each word in the component of its number, in the host's byte order.
void DxbcShaderTranslator::EmitVertexLoad(const UcodeVertexFetchInfo& fetch, uint32_t words) {
  const Reg& data = system_.scratch;
  Reg address = system_.vertex_address;
  if (const int32_t offset = fetch.offset_words + std::countr_zero(words)) {
    a_.EmitIAdd(data.w(), address, offset * 4);
    address = data.w();
  }

  // A draw that exports has the memory as a UAV, and then no view that only reads may be bound.
  EmitIfSystemFlag(kSysFlagSharedMemoryIsUav, data.x(), false);
  EmitVertexWordLoads(words, address, bindings_.SharedMemorySrv());
  a_.EmitElse();
  EmitVertexWordLoads(words, address, bindings_.SharedMemoryUav());
  a_.EmitEndIf();

  const DxbcScratch temp(temps_);
  const DxbcScratch endian(temps_);
  a_.EmitAnd(endian.x(),
             bindings_.FetchConstantWord(fetch.fetch_constant() * kConstantWords + kEndianWord),
             kEndianMask);
  EmitEndianSwap(std::array{data.Mask(words)}, endian.x(), temp.Mask(words));
}

// A load for each run of words. `address` is that of the first; w, which it may lie in, is loaded
// last.
void DxbcShaderTranslator::EmitVertexWordLoads(uint32_t words, Reg address, const Reg& memory) {
  const Reg& data = system_.scratch;
  uint32_t addressed = std::countr_zero(words);
  while (words) {
    const uint32_t first = std::countr_zero(words);
    const uint32_t count = std::countr_one(words >> first);
    const uint32_t run = dxbc::FirstComponents(count) << first;
    words &= ~run;
    if (first != addressed) {
      a_.EmitIAdd(data.w(), address, (first - addressed) * 4);
      address = data.w();
      addressed = first;
    }

    if (first == 0 || count == 1) {
      a_.EmitLdRaw(data.Mask(run), address, memory);
    } else {
      const DxbcScratch loaded(temps_);
      a_.EmitLdRaw(loaded.Mask(dxbc::FirstComponents(count)), address, memory);
      a_.EmitMov(data.Mask(run), loaded.Swizzle(dxbc::kIdentitySwizzle << 2 * first));
    }
  }
}

void DxbcShaderTranslator::EmitVertexUnpack(const UcodeVertexFetchInfo& fetch,
                                            const VertexFormatInfo& format, uint32_t components) {
  const Reg& data = system_.scratch;
  const Reg value = data.Mask(components);
  const bool is_float = format.numbers == VertexNumbers::kFloat;
  const bool is_packed = format.widths[0] < 32;

  if (is_packed) {
    std::array<uint32_t, 4> shifts{};
    uint32_t swizzle = 0;
    for (uint32_t i = 0; i < 4 && format.widths[i]; ++i) {
      shifts[i] = format.shift(i);
      swizzle |= format.word(i) << 2 * i;
    }
    const auto extract = fetch.is_signed && !is_float ? dxbc::Opcode::kIBfe : dxbc::Opcode::kUBfe;
    a_.EmitTernaryOp(extract, value, format.widths, shifts, data.Swizzle(swizzle));
  }
  if (is_float) {
    if (is_packed) a_.EmitF16toF32(value, data);
    return;
  }

  fetch.is_signed ? a_.EmitItoF(value, data) : a_.EmitUtoF(value, data);
  if (fetch.is_integer) return;
  if (!fetch.is_signed) {
    a_.EmitMul(value, data, DivideByLargest(1, format.widths, 0));
  } else if (fetch.signed_conversion_mode == SignedConversionMode::kFullRange) {
    a_.EmitMad(value, data, DivideByLargest(2, format.widths, 0),
               DivideByLargest(1, format.widths, 0));
  } else {
    a_.EmitMul(value, data, DivideByLargest(1, format.widths, 1));
    if (is_packed) a_.EmitMax(value, data, -1.0f);
  }
}

}  // namespace zub::graphics
