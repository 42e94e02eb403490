// The vocabulary of the console's GPU: the values that its registers, packets and fetch constants
// hold.
//
// All of them come from the guest, so a field may hold a value that has no name here.
#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>

#include "zub/core/endian.h"

namespace zub::graphics::xenos {

// Messages print these enumerations as their numbers.
template <class Enumeration>
requires std::is_enum_v<Enumeration>
constexpr uint32_t format_as(Enumeration value) { return static_cast<uint32_t>(value); }

// The GPU sees physical memory, and the low bits of any address.
inline constexpr uint32_t kPhysicalMemorySize = 0x20000000;
inline constexpr uint32_t kPhysicalAddressMask = kPhysicalMemorySize - 1;

constexpr bool IsInPhysicalMemory(uint32_t start, uint32_t length) {
  return uint64_t{start} + length <= kPhysicalMemorySize;
}

// Render targets lie in the GPU's own memory, in tiles of 80 x 16 samples of 32 bits. A sample of
// 64 bits takes two columns. Tile numbers wrap.
inline constexpr uint32_t kEdramTileWidthSamples = 80;
inline constexpr uint32_t kEdramTileHeightSamples = 16;
inline constexpr uint32_t kEdramTileCount = 2048;
inline constexpr uint32_t kEdramSizeBytes =
    kEdramTileCount * kEdramTileWidthSamples * kEdramTileHeightSamples * sizeof(uint32_t);

inline constexpr uint32_t kColorTargetCount = 4;
inline constexpr uint32_t kMaxCoordinate = 8192;  // of a pixel, exclusive
inline constexpr uint32_t kVertexIndexMask = 0xFFFFFF;

inline constexpr uint32_t kFloatConstantCount = 512;  // of both shader types together
inline constexpr uint32_t kBoolConstantCount = 256;
inline constexpr uint32_t kLoopConstantCount = 32;
// Both kinds lie in the same registers: three vertex fetch constants on one of a texture.
inline constexpr uint32_t kTextureFetchConstantCount = 32;
inline constexpr uint32_t kVertexFetchConstantCount = 96;
inline constexpr uint32_t kTextureFetchConstantWords = 6;
inline constexpr uint32_t kFetchRegisterCount =
    kTextureFetchConstantCount * kTextureFetchConstantWords;

enum class ShaderType : uint32_t { kVertex, kPixel };

// How the bytes of a word are exchanged between memory and the little-endian GPU.
enum class Endian : uint32_t { kNone, k8in16, k8in32, k16in32 };

// Resolves and memory exports also swap wider elements.
enum class Endian128 : uint32_t { kNone, k8in16, k8in32, k16in32, k8in64, k8in128 };

// Swaps the bytes of a word. Done twice, it changes nothing.
constexpr uint32_t SwapWord(uint32_t word, Endian endian) {
  switch (endian) {
    case Endian::k8in16:
      return (word >> 8 & 0x00FF00FF) | (word << 8 & 0xFF00FF00);
    case Endian::k8in32:
      return ByteSwap(word);
    case Endian::k16in32:
      return std::rotl(word, 16);
    default:
      return word;
  }
}

enum class PrimitiveType : uint32_t {
  kNone = 0,
  kPointList = 1,
  kLineList = 2,
  kLineStrip = 3,
  kTriangleList = 4,
  kTriangleFan = 5,
  kTriangleStrip = 6,
  kTriangleWithWFlags = 7,
  kRectangleList = 8,
  kLineLoop = 12,
  kQuadList = 13,
  kQuadStrip = 14,
  kPolygon = 15,
  // From here on the major mode is always explicit.
  kLinePatch = 16,
  kTrianglePatch = 17,
  kQuadPatch = 18,
  k2DLineStrip = 21,
};

enum class SourceSelect : uint32_t { kDMA, kImmediate, kAutoIndex };
enum class IndexFormat : uint32_t { kInt16, kInt32 };
enum class MajorMode : uint32_t { kImplicit, kExplicit };
enum class OutputPath : uint32_t { kVertexReuse, kTessellation };
enum class TessellationMode : uint32_t { kDiscrete, kContinuous, kAdaptive };

constexpr uint32_t IndexSize(IndexFormat format) { return format == IndexFormat::kInt32 ? 4 : 2; }

// What is left of a swap when the elements have 16 bits.
constexpr Endian EndianOf16BitIndices(Endian endian) {
  return endian == Endian::k8in16 || endian == Endian::k8in32 ? Endian::k8in16 : Endian::kNone;
}

enum class EdramMode : uint32_t { kNoOperation = 0, kColorDepth = 4, kDepthOnly = 5, kCopy = 6 };

// Each value is the binary logarithm of the number of samples.
enum class MsaaSamples : uint32_t { k1X, k2X, k4X };

// The samples of a pixel lie below each other, and with four also beside each other.
constexpr uint32_t SampleColumnsLog2(MsaaSamples msaa) { return msaa >= MsaaSamples::k4X; }
constexpr uint32_t SampleRowsLog2(MsaaSamples msaa) { return msaa >= MsaaSamples::k2X; }
constexpr uint32_t SampleCount(MsaaSamples msaa) { return 1u << static_cast<uint32_t>(msaa); }

enum class ColorTargetFormat : uint32_t {
  k_8_8_8_8 = 0,
  k_8_8_8_8_GAMMA = 1,
  k_2_10_10_10 = 2,
  k_2_10_10_10_FLOAT = 3,
  k_16_16 = 4,
  k_16_16_16_16 = 5,
  k_16_16_FLOAT = 6,
  k_16_16_16_16_FLOAT = 7,
  k_2_10_10_10_AS_10_10_10_10 = 10,
  k_2_10_10_10_FLOAT_AS_16_16_16_16 = 12,
  k_32_FLOAT = 14,
  k_32_32_FLOAT = 15,
};

constexpr bool Is64Bpp(ColorTargetFormat format) {
  return format == ColorTargetFormat::k_16_16_16_16 ||
         format == ColorTargetFormat::k_16_16_16_16_FLOAT ||
         format == ColorTargetFormat::k_32_32_FLOAT;
}

// By ColorTargetFormat; 0 for the values that name none.
inline constexpr uint8_t kColorTargetComponentCount[16] = {4, 4, 4, 4, 2, 4, 2, 4,
                                                           0, 0, 4, 0, 4, 0, 1, 2};

enum class DepthRenderTargetFormat : uint32_t { kD24S8, kD24FS8 };

// Three bits: passes when less, when equal, when greater.
enum class CompareFunction : uint32_t {
  kNever,
  kLess,
  kEqual,
  kLessEqual,
  kGreater,
  kNotEqual,
  kGreaterEqual,
  kAlways,
};

enum class StencilOp : uint32_t {
  kKeep,
  kZero,
  kReplace,
  kIncrementClamp,
  kDecrementClamp,
  kInvert,
  kIncrementWrap,
  kDecrementWrap,
};

enum class BlendFactor : uint32_t {
  kZero = 0,
  kOne = 1,
  kSourceColor = 4,
  kOneMinusSourceColor = 5,
  kSourceAlpha = 6,
  kOneMinusSourceAlpha = 7,
  kDestColor = 8,
  kOneMinusDestColor = 9,
  kDestAlpha = 10,
  kOneMinusDestAlpha = 11,
  kConstantColor = 12,
  kOneMinusConstantColor = 13,
  kConstantAlpha = 14,
  kOneMinusConstantAlpha = 15,
  kSourceAlphaSaturate = 16,
};

enum class BlendOp : uint32_t { kAdd, kSubtract, kMin, kMax, kReverseSubtract };

enum class PolygonMode : uint32_t { kFilled, kPerFace };
enum class PolygonFill : uint32_t { kPoints, kLines, kTriangles };

// Where a multisampled pixel's inputs are interpolated. The two last leave it to each interpolator.
enum class SampleControl : uint32_t { kCentroidsOnly, kCentersOnly, kCentroidsAndCenters };

// A vertex shader in the last mode exports no positions.
enum class VertexExportMode : uint32_t { kPosition = 0, kMultipass = 7 };

enum class CopyCommand : uint32_t { kRaw, kConvert };

// The sample that a resolve takes, or those that it averages.
enum class CopySampleSelect : uint32_t { k0, k1, k2, k3, k01, k23, k0123 };

// Of textures, vertex elements, resolves and memory exports alike.
enum class TextureFormat : uint32_t {
  k_1_REVERSE = 0,
  k_1 = 1,
  k_8 = 2,
  k_1_5_5_5 = 3,
  k_5_6_5 = 4,
  k_6_5_5 = 5,
  k_8_8_8_8 = 6,
  k_2_10_10_10 = 7,
  k_8_A = 8,
  k_8_B = 9,
  k_8_8 = 10,
  k_Cr_Y1_Cb_Y0_REP = 11,
  k_Y1_Cr_Y0_Cb_REP = 12,
  k_16_16_EDRAM = 13,
  k_8_8_8_8_A = 14,
  k_4_4_4_4 = 15,
  k_10_11_11 = 16,
  k_11_11_10 = 17,
  k_DXT1 = 18,
  k_DXT2_3 = 19,
  k_DXT4_5 = 20,
  k_16_16_16_16_EDRAM = 21,
  k_24_8 = 22,
  k_24_8_FLOAT = 23,
  k_16 = 24,
  k_16_16 = 25,
  k_16_16_16_16 = 26,
  k_16_EXPAND = 27,
  k_16_16_EXPAND = 28,
  k_16_16_16_16_EXPAND = 29,
  k_16_FLOAT = 30,
  k_16_16_FLOAT = 31,
  k_16_16_16_16_FLOAT = 32,
  k_32 = 33,
  k_32_32 = 34,
  k_32_32_32_32 = 35,
  k_32_FLOAT = 36,
  k_32_32_FLOAT = 37,
  k_32_32_32_32_FLOAT = 38,
  k_32_AS_8 = 39,
  k_32_AS_8_8 = 40,
  k_16_MPEG = 41,
  k_16_16_MPEG = 42,
  k_8_INTERLACED = 43,
  k_32_AS_8_INTERLACED = 44,
  k_32_AS_8_8_INTERLACED = 45,
  k_16_INTERLACED = 46,
  k_16_MPEG_INTERLACED = 47,
  k_16_16_MPEG_INTERLACED = 48,
  k_DXN = 49,
  k_8_8_8_8_AS_16_16_16_16 = 50,
  k_DXT1_AS_16_16_16_16 = 51,
  k_DXT2_3_AS_16_16_16_16 = 52,
  k_DXT4_5_AS_16_16_16_16 = 53,
  k_2_10_10_10_AS_16_16_16_16 = 54,
  k_10_11_11_AS_16_16_16_16 = 55,
  k_11_11_10_AS_16_16_16_16 = 56,
  k_32_32_32_FLOAT = 57,
  k_DXT3A = 58,
  k_DXT5A = 59,
  k_CTX1 = 60,
  k_DXT3A_AS_1_1_1_1 = 61,
  k_8_8_8_8_GAMMA_EDRAM = 62,
  k_2_10_10_10_FLOAT_EDRAM = 63,
};
inline constexpr uint32_t kTextureFormatCount = 64;

enum class FetchConstantType : uint32_t { kInvalidTexture, kInvalidVertex, kTexture, kVertex };

// A stacked texture is a 2D one with layers.
enum class DataDimension : uint32_t { k1D, k2D, k3D, kCube };

enum class TextureSign : uint32_t { kUnsigned, kSigned, kUnsignedBiased, kGamma };

enum class ClampMode : uint32_t {
  kRepeat,
  kMirroredRepeat,
  kClampToEdge,
  kMirrorClampToEdge,
  kClampToHalfway,
  kMirrorClampToHalfway,
  kClampToBorder,
  kMirrorClampToBorder,
};

// Only a fetch instruction can leave a filter to the constant.
enum class TextureFilter : uint32_t { kPoint, kLinear, kBaseMap, kUseFetchConstant };

enum class AnisoFilter : uint32_t {
  kDisabled,
  kMax1To1,
  kMax2To1,
  kMax4To1,
  kMax8To1,
  kMax16To1,
  kUseFetchConstant = 7,
};

enum class BorderColor : uint32_t { kTransparentBlack, kWhite, kBlackYCbCr, kBlackCbCrY };

}  // namespace zub::graphics::xenos
