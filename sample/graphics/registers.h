// The GPU's registers and packets, as far as the library uses them.
#pragma once

#include "guest/types.h"

namespace sample {

// The first registers of the runs that the library writes, and the few that it reaches directly.
enum class Register : uint32_t {
  // These values count 32-bit registers, not bytes; WindowAddress turns one into an address.
  kRingWritePointer = 0x01C5,
  kVerticalBlankStatus = 0x1951,
  kTargets = 0x2000,
  kWindow = 0x2080,
  kValues = 0x2100,
  kIndexOffset = 0x2102,
  kProgram = 0x2180,
  kControl = 0x2200,
  kModeControl = 0x2208,
  kVertexControl = 0x2302,
  kConstantRanges = 0x2307,
  kCopy = 0x2318,
  kSampleCountAddress = 0x2325,
  kFetchConstants = 0x4800,
};
// The registers lie in memory as consecutive words, hence the factor of 4: kRingWritePointer,
// 0x01C5, is at 0x7FC80000 + 0x714 = 0x7FC80714.
constexpr uint32_t WindowAddress(Register index) {
  return 0x7FC80000 + 4 * static_cast<uint32_t>(index);
}

enum class Opcode : uint32_t {
  kDraw = 0x22,
  kLoadShader = 0x27,
  kLoadShaderImmediate = 0x2B,
  kSetConstants = 0x2D,
  kLoadConstants = 0x2F,
  kIndirectBufferPrefetched = 0x37,
  kWriteMemory = 0x3D,
  kIndirectBuffer = 0x3F,
  kInterrupt = 0x54,
  kWriteWhenDone = 0x58,
  kWriteSampleCounts = 0x5B,
};

// Heads a run of values for consecutive registers; the top two bits stay 0 to mark this kind of
// packet. The count is stored less one, so it has to be at least 1. Nine registers from kControl
// give 8 << 16 | 0x2200 = 0x00082200.
constexpr uint32_t RegistersHeader(Register first, uint32_t count) {
  return (count - 1) << 16 | static_cast<uint32_t>(first);
}
// Here the top two bits are 3, and the count leaves out the header itself. A kDraw with two words
// gives 0xC0012200.
constexpr uint32_t PacketHeader(Opcode opcode, uint32_t count) {
  return 3u << 30 | (count - 1) << 16 | static_cast<uint32_t>(opcode) << 8;
}
// A whole packet in one word, so a gap of any length can be filled with copies of it.
inline constexpr uint32_t kFillerPacket = 2u << 30;

// The GPU is little-endian. It is told which bytes to swap, often in the low bits of an address.
enum Swap : uint32_t { kSwapInHalves = 1, kSwapInWords = 2 };

enum class Stage : uint32_t { kVertex, kPixel };
enum class Primitive : uint32_t { kTriangles = 4, kTriangleStrip = 6, kRectangles = 8 };
enum class Compare : uint32_t { kLessOrEqual = 3, kAlways = 7 };
enum class BlendFactor : uint32_t { kZero = 0, kOne = 1, kAlpha = 6, kInverseAlpha = 7 };
enum class Mode : uint32_t { kColorAndDepth = 4, kDepth = 5, kCopy = 6 };
enum class Addressing : uint32_t { kRepeat = 0, kClamp = 2 };
enum class Filtering : uint32_t { kPoint = 0, kLinear = 1, kBaseLevel = 2 };

enum class Format : uint32_t {
  k8888 = 6,
  k2_10_10_10 = 7,
  kDxt1 = 18,
  kDxt5 = 20,
  kDepth24 = 22,
  kFloat2 = 37,
  kFloat3 = 57,
};

// In this and the structs below, the last field takes whatever is left of the 32 bits, even if its
// value needs fewer.
struct SurfaceInfo {
  uint32_t pitch : 16;  // in pixels
  uint32_t sample_count_log2 : 16;
};

// Colour is always 8888, depth always 24 bits: both are format 0.
struct TargetInfo {
  uint32_t first_tile : 16;
  uint32_t format : 16;
};

struct Corner {
  uint32_t x : 16;
  uint32_t y : 16;
};

// The numbers in the names of unused fields are the bits at which they begin, which helps to check
// the widths.
struct DepthControl {
  uint32_t stencil : 1;
  uint32_t test : 1;
  uint32_t write : 1;
  uint32_t unused_3 : 1;
  Compare compare : 3;
  uint32_t unused_7 : 1;
  Compare stencil_compare : 3;
  uint32_t stencil_fail : 3;
  uint32_t stencil_pass : 3;
  uint32_t unused_17 : 15;
};
// A value for stencil_pass: the reference is written where the test passes, which is how a clear
// sets the stencil.
inline constexpr uint32_t kReplaceStencil = 2;

struct StencilValues {
  uint32_t reference : 8;
  uint32_t read_mask : 8;
  uint32_t write_mask : 16;
};

// The operation is always the sum.
struct BlendControl {
  // The factors need fewer than 8 bits. The bits above them stay 0, and those select the
  // operation.
  BlendFactor color_source : 8;
  BlendFactor color_target : 8;
  BlendFactor alpha_source : 8;
  BlendFactor alpha_target : 8;
};

struct ClipControl {
  uint32_t unused_0 : 16;
  uint32_t is_off : 1;
  uint32_t unused_17 : 2;
  uint32_t depth_from_zero : 13;
};

// Front faces turn counter-clockwise.
struct CullControl {
  uint32_t front : 1;
  // A flag, though 20 bits wide: it sets bit 1, and the width reaches up to ends_strips at bit 21.
  uint32_t back : 20;
  uint32_t ends_strips : 11;  // at the reset index
};

// D3DDevice_Create turns on all six for draws. A clear leaves them off, since its corners are
// already in pixels.
struct ViewportControl {
  uint32_t scales_and_offsets : 10;  // a bit for each of the six
  uint32_t w_is_not_reciprocal : 22;
};

struct ProgramControl {
  uint32_t last_vertex_register : 8;
  uint32_t last_pixel_register : 24;
};
inline constexpr uint32_t kInterpolateAtCentres = 1 << 2;

// The end is an offset from first, not an index: a range of 256 constants has 255 here wherever it
// begins.
struct ConstantRange {
  uint32_t first : 12;
  uint32_t last_offset : 20;
};

// Three counted corners of a rectangle make 8 | 2 << 6 | 3 << 16 = 0x00030088. With 16 bits for
// the count, one draw takes at most 65535 indices.
struct DrawInitiator {
  Primitive primitive : 6;
  uint32_t index_source : 5;
  uint32_t has_wide_indices : 5;
  uint32_t index_count : 16;
};
enum IndexSource : uint32_t { kIndicesInMemory = 0, kIndicesCounted = 2 };

struct IndexSize {
  uint32_t count : 30;
  uint32_t swap : 2;
};

// The runs of registers that the device keeps a copy of.
struct TargetRegisters {
  // A run is sent as it lies in memory, so a member's place decides its register and the unused
  // words must stay. Here screen_top_left is word 14, register 0x200E.
  endian_store<SurfaceInfo> surface;
  endian_store<TargetInfo> color;
  endian_store<TargetInfo> depth;
  endian_store<TargetInfo> more_colors[3];
  be_u32 unused[8];
  endian_store<Corner> screen_top_left;
  endian_store<Corner> screen_bottom_right;
};

struct WindowRegisters {
  endian_store<Corner> offset;
  endian_store<Corner> top_left;
  endian_store<Corner> bottom_right;
};

struct ValueRegisters {
  be_u32 max_index;
  be_u32 min_index;
  // Word 2 of the run, which is the register that kIndexOffset names for reaching it alone.
  be_s32 index_offset;
  be_u32 reset_index;
  be_u32 color_mask;
  be_f32 unused[7];
  endian_store<StencilValues> back_stencil;
  endian_store<StencilValues> stencil;
  be_f32 alpha_reference;
  be_f32 x_scale, x_offset, y_scale, y_offset, z_scale, z_offset;
};

struct ProgramRegisters {
  endian_store<ProgramControl> control;
  be_u32 interpolation;
  be_u32 unused[3];
};

struct ControlRegisters {
  endian_store<DepthControl> depth;
  endian_store<BlendControl> blend;
  be_u32 alpha_test;
  be_u32 unused_3;
  endian_store<ClipControl> clip;
  endian_store<CullControl> cull;
  endian_store<ViewportControl> viewport;
  be_u32 unused_7;
  // Word 8 of the run, the same register as kModeControl.
  endian_store<Mode> mode;
};

struct CopyControl {
  uint32_t source : 4;  // a colour target's index, or kDepthSource
  uint32_t samples : 4;
  uint32_t clears_color : 1;
  uint32_t clears_depth : 11;
  uint32_t converts : 12;
};
inline constexpr uint32_t kDepthSource = 4;
inline constexpr uint32_t kAverageTwoSamples = 4;

// An 8888 target with its words swapped and its channels in order gives 2 | 6 << 7 = 0x302.
struct CopyTargetInfo {
  uint32_t swap : 7;
  Format format : 17;
  uint32_t swaps_red_and_blue : 8;
};

struct CopyRegisters {
  endian_store<CopyControl> control;
  be_u32 address;
  endian_store<Corner> pitch_and_height;
  endian_store<CopyTargetInfo> info;
  be_u32 unused;
  be_u32 clear_depth;  // above the stencil's byte
  be_u32 clear_color;
};

struct VertexFetch {
  struct Size {
    uint32_t swap : 2;
    uint32_t words : 30;
  };
  static constexpr uint32_t kType = 3;

  // The type takes the two lowest bits, so the address has to be a multiple of 4.
  be_u32 address_and_type;
  endian_store<Size> size;
};

// Of a flat texture. Addresses are physical, in pages of 4 KiB.
struct TextureFetch {
  struct Layout {
    uint32_t type : 10;
    Addressing x : 3;
    Addressing y : 9;
    // The pitch has to be a multiple of 32 texels: 1280 is held as 40.
    uint32_t pitch_in_32s : 9;
    uint32_t is_tiled : 1;
  };
  struct Base {
    Format format : 6;
    uint32_t swap : 6;
    // Twenty bits of page number and twelve within a page cover a 32-bit address; a base therefore
    // begins on a page.
    uint32_t page : 20;
  };
  struct Size {
    uint32_t last_x : 13;
    uint32_t last_y : 19;
  };
  struct Sampling {
    uint32_t is_integer : 1;
    uint32_t swizzle : 18;
    Filtering magnify : 2;
    Filtering minify : 2;
    Filtering between_levels : 9;
  };
  struct Levels {
    uint32_t unused : 2;
    uint32_t first : 4;
    uint32_t last : 26;
  };
  struct Mips {
    uint32_t unused : 9;
    uint32_t dimension : 2;
    uint32_t are_packed : 1;
    uint32_t page : 20;
  };
  static constexpr uint32_t kType = 2;
  static constexpr uint32_t kFlat = 1;
  static constexpr uint32_t kPageSize = 0x1000;
  // Three bits for each result: the channel that it reads.
  static constexpr uint32_t kSwizzleXyzw = 03210;
  // In octal a digit is one result, the first being the lowest: the first reads channel 2, the
  // second 1, the third 0 and the fourth 3. Red and blue thus change places.
  static constexpr uint32_t kSwizzleZyxw = 03012;

  endian_store<Layout> layout;
  endian_store<Base> base;
  endian_store<Size> size;
  endian_store<Sampling> sampling;
  endian_store<Levels> levels;
  endian_store<Mips> mips;
};

}  // namespace sample
