// The graphics device: resources, descriptors, pipelines and the command lists that use them.
//
// Calls, structures and constants are the documented ones, as far as they are used. This device
// offers what its driver was seen to do, and says so through CheckFeatureSupport; debug layers and
// other aids are not available, which their callers are told in the documented way.
//
// Any thread may call the device and its queues. A command list and its allocator belong to one
// thread at a time.
#pragma once

#include "platform/com.h"
#include "platform/dxgi.h"
#include "platform/types.h"

// Numbers

enum D3D_FEATURE_LEVEL : UINT {
  // The version sits in the upper two hex digits: 0xB1 for 11.1, 0xC0 for 12.0. Later levels have
  // greater values, so levels can be compared with < and >=.
  D3D_FEATURE_LEVEL_11_0 = 0xB000,
  D3D_FEATURE_LEVEL_11_1 = 0xB100,
  D3D_FEATURE_LEVEL_12_0 = 0xC000,
};

using D3D12_GPU_VIRTUAL_ADDRESS = UINT64;
using D3D12_RECT = RECT;

inline constexpr UINT D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION = 16384;
inline constexpr UINT D3D12_REQ_TEXTURE2D_ARRAY_AXIS_DIMENSION = 2048;
inline constexpr UINT D3D12_REQ_TEXTURE3D_U_V_OR_W_DIMENSION = 2048;
inline constexpr UINT D3D12_REQ_TEXTURECUBE_DIMENSION = 16384;
// Tile coordinates and counts of reserved buffers are in units of this size: a buffer of 1 MiB
// takes 16 tiles, and byte 196608 starts tile 3.
inline constexpr UINT D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES = 65536;
// Holds for the address and for the size of a constant buffer view, so 300 bytes of constants take
// up 512.
inline constexpr UINT D3D12_CONSTANT_BUFFER_DATA_PLACEMENT_ALIGNMENT = 256;
// Rows of a texture in a buffer start this far apart or a multiple of it: 100 texels of 4 bytes
// are 400 bytes, so their row pitch is 512.
inline constexpr UINT D3D12_TEXTURE_DATA_PITCH_ALIGNMENT = 256;
// The start of a subresource within a buffer needs this coarser alignment, beyond that of its
// rows.
inline constexpr UINT D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT = 512;
// The arrays in D3D12_BLEND_DESC and D3D12_GRAPHICS_PIPELINE_STATE_DESC spell this number out as 8
// and have to agree with it.
inline constexpr UINT D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT = 8;
// The range begins where the one before it in the table ends: after a range of 4 descriptors at
// offset 0, an appended one starts at 4.
inline constexpr UINT D3D12_DESCRIPTOR_RANGE_OFFSET_APPEND = 0xFFFFFFFF;
// The element follows the previous one of its input slot, aligned as its format needs: after three
// floats at offset 0 comes offset 12.
inline constexpr UINT D3D12_APPEND_ALIGNED_ELEMENT = 0xFFFFFFFF;
inline constexpr UINT D3D12_RESOURCE_BARRIER_ALL_SUBRESOURCES = 0xFFFFFFFF;
// The greatest finite float. As a sampler's MaxLOD it leaves the smallest mips within reach.
inline constexpr FLOAT D3D12_FLOAT32_MAX = 3.402823466e+38f;

// Half of the documented bound: most drivers take no wider or higher viewport.
inline constexpr UINT D3D12_VIEWPORT_BOUNDS_MAX = 16384;

// What the device can do

enum D3D12_FEATURE : UINT {
  // The value tells CheckFeatureSupport which D3D12_FEATURE_DATA structure `data` points to, so
  // feature and structure have to be changed together.
  D3D12_FEATURE_D3D12_OPTIONS = 0,
  D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS = 4,
  D3D12_FEATURE_GPU_VIRTUAL_ADDRESS_SUPPORT = 6,
  D3D12_FEATURE_D3D12_OPTIONS2 = 18,
  D3D12_FEATURE_D3D12_OPTIONS7 = 32,
  D3D12_FEATURE_D3D12_OPTIONS8 = 36,
};

// Tiers rise with what they offer, so a caller can test for at least a given tier with >=.
enum D3D12_TILED_RESOURCES_TIER : UINT {
  D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED = 0,
  D3D12_TILED_RESOURCES_TIER_1 = 1,  // of buffers alone
};
enum D3D12_RESOURCE_BINDING_TIER : UINT {
  D3D12_RESOURCE_BINDING_TIER_1 = 1,
  D3D12_RESOURCE_BINDING_TIER_2 = 2,
  D3D12_RESOURCE_BINDING_TIER_3 = 3,
};
enum D3D12_CONSERVATIVE_RASTERIZATION_TIER : UINT {
  D3D12_CONSERVATIVE_RASTERIZATION_TIER_NOT_SUPPORTED = 0,
};
// In tier 1 a heap takes one kind of resource alone: buffers, textures that are targets, or other
// textures. The DENY flags of a heap select which.
enum D3D12_RESOURCE_HEAP_TIER : UINT { D3D12_RESOURCE_HEAP_TIER_1 = 1 };
enum D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER : UINT {
  D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER_NOT_SUPPORTED = 0,
};

struct D3D12_FEATURE_DATA_D3D12_OPTIONS {
  BOOL DoublePrecisionFloatShaderOps;
  BOOL OutputMergerLogicOp;
  UINT MinPrecisionSupport;
  D3D12_TILED_RESOURCES_TIER TiledResourcesTier;
  D3D12_RESOURCE_BINDING_TIER ResourceBindingTier;
  BOOL PSSpecifiedStencilRefSupported;
  BOOL TypedUAVLoadAdditionalFormats;
  BOOL ROVsSupported;
  D3D12_CONSERVATIVE_RASTERIZATION_TIER ConservativeRasterizationTier;
  // A number of address bits, not of bytes: 40 would mean resources of up to 1 TiB.
  UINT MaxGPUVirtualAddressBitsPerResource;
  BOOL StandardSwizzle64KBSupported;
  UINT CrossNodeSharingTier;
  BOOL CrossAdapterRowMajorTextureSupported;
  BOOL VPAndRTArrayIndexFromAnyShaderFeedingRasterizerSupportedWithoutGSEmulation;
  D3D12_RESOURCE_HEAP_TIER ResourceHeapTier;
};

// Goes both ways: the caller fills in the first three fields, and the device answers in the last.
// Quality values for DXGI_SAMPLE_DESC then run from 0 to NumQualityLevels - 1.
struct D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS {
  DXGI_FORMAT Format;
  UINT SampleCount;
  UINT Flags;
  UINT NumQualityLevels;  // 0: not supported
};

struct D3D12_FEATURE_DATA_GPU_VIRTUAL_ADDRESS_SUPPORT {
  UINT MaxGPUVirtualAddressBitsPerResource;
  UINT MaxGPUVirtualAddressBitsPerProcess;
};

struct D3D12_FEATURE_DATA_D3D12_OPTIONS2 {
  BOOL DepthBoundsTestSupported;
  D3D12_PROGRAMMABLE_SAMPLE_POSITIONS_TIER ProgrammableSamplePositionsTier;
};

struct D3D12_FEATURE_DATA_D3D12_OPTIONS7 {
  UINT MeshShaderTier;
  UINT SamplerFeedbackTier;
};

struct D3D12_FEATURE_DATA_D3D12_OPTIONS8 {
  // Concerns block-compressed textures whose width or height is not a multiple of the 4 texel
  // block. Without it, callers have to keep to multiples of 4.
  BOOL UnalignedBlockTexturesSupported;
};

// Heaps and resources

enum D3D12_HEAP_TYPE : UINT {
  // Default memory is for the GPU and cannot be mapped. Upload memory is written by the CPU and
  // read by the GPU; readback memory goes the other way. Data for a default resource therefore
  // passes through an upload buffer and a copy.
  D3D12_HEAP_TYPE_DEFAULT = 1,
  D3D12_HEAP_TYPE_UPLOAD = 2,
  D3D12_HEAP_TYPE_READBACK = 3,
};
enum D3D12_CPU_PAGE_PROPERTY : UINT { D3D12_CPU_PAGE_PROPERTY_UNKNOWN = 0 };
enum D3D12_MEMORY_POOL : UINT { D3D12_MEMORY_POOL_UNKNOWN = 0 };

using D3D12_HEAP_FLAGS = UINT;
inline constexpr D3D12_HEAP_FLAGS D3D12_HEAP_FLAG_NONE = 0;
// The DENY flags exclude a kind of texture each. Both together, 0x40 | 0x80 = 0xC0, leave buffers
// alone, which is the value of ALLOW_ONLY_BUFFERS.
inline constexpr D3D12_HEAP_FLAGS D3D12_HEAP_FLAG_DENY_RT_DS_TEXTURES = 0x40;
inline constexpr D3D12_HEAP_FLAGS D3D12_HEAP_FLAG_DENY_NON_RT_DS_TEXTURES = 0x80;
inline constexpr D3D12_HEAP_FLAGS D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS = 0xC0;
// Contents are undefined until written, so this suits resources that are filled or cleared before
// their first read.
inline constexpr D3D12_HEAP_FLAGS D3D12_HEAP_FLAG_CREATE_NOT_ZEROED = 0x1000;

// The page property and the memory pool follow from the three heap types, which is why both have
// UNKNOWN as their sole value here. The node masks matter with several linked adapters; 0 and 1
// both mean the single one.
struct D3D12_HEAP_PROPERTIES {
  D3D12_HEAP_TYPE Type;
  D3D12_CPU_PAGE_PROPERTY CPUPageProperty;
  D3D12_MEMORY_POOL MemoryPoolPreference;
  UINT CreationNodeMask;
  UINT VisibleNodeMask;
};

struct D3D12_HEAP_DESC {
  UINT64 SizeInBytes;
  D3D12_HEAP_PROPERTIES Properties;
  // 0 asks for the default of 64 KiB.
  UINT64 Alignment;
  D3D12_HEAP_FLAGS Flags;
};

enum D3D12_RESOURCE_DIMENSION : UINT {
  D3D12_RESOURCE_DIMENSION_UNKNOWN = 0,
  D3D12_RESOURCE_DIMENSION_BUFFER = 1,
  D3D12_RESOURCE_DIMENSION_TEXTURE1D = 2,
  D3D12_RESOURCE_DIMENSION_TEXTURE2D = 3,
  D3D12_RESOURCE_DIMENSION_TEXTURE3D = 4,
};

// Buffers have to be ROW_MAJOR. Textures use UNKNOWN, which leaves the order of texels to the
// driver; this is why they are filled by copies from a buffer with a known footprint.
enum D3D12_TEXTURE_LAYOUT : UINT {
  D3D12_TEXTURE_LAYOUT_UNKNOWN = 0,
  D3D12_TEXTURE_LAYOUT_ROW_MAJOR = 1,
};

using D3D12_RESOURCE_FLAGS = UINT;
inline constexpr D3D12_RESOURCE_FLAGS D3D12_RESOURCE_FLAG_NONE = 0;
// These bits fix at creation which views the resource can have. Depth-stencil use excludes both
// render target and unordered access, and DENY_SHADER_RESOURCE goes with depth-stencil use alone.
inline constexpr D3D12_RESOURCE_FLAGS D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET = 1;
inline constexpr D3D12_RESOURCE_FLAGS D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL = 2;
inline constexpr D3D12_RESOURCE_FLAGS D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS = 4;
inline constexpr D3D12_RESOURCE_FLAGS D3D12_RESOURCE_FLAG_DENY_SHADER_RESOURCE = 8;

using D3D12_RESOURCE_STATES = UINT;
// COMMON and PRESENT are the same number, so a back buffer that returns to COMMON is ready to be
// presented. Zero also means that no bit test can find this state: compare for equality.
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_COMMON = 0;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_PRESENT = 0;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_VERTEX_AND_CONSTANT_BUFFER = 0x1;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_INDEX_BUFFER = 0x2;
// This state, UNORDERED_ACCESS, DEPTH_WRITE and COPY_DEST are for writing and stand alone. The
// read states are bits that may be combined, as 0x40 | 0x80 for a texture read in pixel and other
// shaders.
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_RENDER_TARGET = 0x4;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_UNORDERED_ACCESS = 0x8;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_DEPTH_WRITE = 0x10;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_DEPTH_READ = 0x20;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE = 0x40;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE = 0x80;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_COPY_DEST = 0x400;
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_COPY_SOURCE = 0x800;
// The union of read states: 0x1 | 0x2 | 0x40 | 0x80 | 0x800 from above, and 0x200 for indirect
// arguments. Resources in upload heaps start in it and stay there.
inline constexpr D3D12_RESOURCE_STATES D3D12_RESOURCE_STATE_GENERIC_READ = 0xAC3;

// Describes buffers and textures alike. For a buffer, Width is its size in bytes, Height,
// DepthOrArraySize, MipLevels and the sample count are 1, Format is unknown and Layout is
// ROW_MAJOR.
struct D3D12_RESOURCE_DESC {
  D3D12_RESOURCE_DIMENSION Dimension;
  UINT64 Alignment;
  UINT64 Width;
  UINT Height;
  // Depth for 3D textures, the number of slices for others. A cube map counts its faces: 6 for one
  // cube, 12 for two.
  UINT16 DepthOrArraySize;
  UINT16 MipLevels;  // 0: all
  DXGI_FORMAT Format;
  DXGI_SAMPLE_DESC SampleDesc;
  D3D12_TEXTURE_LAYOUT Layout;
  D3D12_RESOURCE_FLAGS Flags;
};

struct D3D12_RESOURCE_ALLOCATION_INFO {
  UINT64 SizeInBytes;  // all ones: the description is not valid
  UINT64 Alignment;
};

struct D3D12_DEPTH_STENCIL_VALUE {
  FLOAT Depth;
  UINT8 Stencil;
};

// Format decides which union member is read: DepthStencil for depth formats, Color for others.
// Clears with the same value can be faster than others. Buffers have none, so their creation takes
// a null pointer.
struct D3D12_CLEAR_VALUE {
  DXGI_FORMAT Format;
  union {
    FLOAT Color[4];
    D3D12_DEPTH_STENCIL_VALUE DepthStencil;
  };
};

// Bytes from Begin up to but not including End. Begin equal to End is the empty range, which says
// that nothing is read or written; a null pointer in its place means the whole subresource.
struct D3D12_RANGE {
  SIZE_T Begin;
  SIZE_T End;
};

// The right, bottom and back edges are exclusive, so a 2D region has front 0 and back 1. If an
// edge does not lie beyond its opposite, the box is empty and nothing is copied.
struct D3D12_BOX {
  UINT left;
  UINT top;
  UINT front;
  UINT right;
  UINT bottom;
  UINT back;
};

struct D3D12_SUBRESOURCE_FOOTPRINT {
  DXGI_FORMAT Format;
  UINT Width;
  UINT Height;
  UINT Depth;
  // Bytes from one row to the next, a multiple of 256. In block-compressed formats a row is one of
  // blocks: 64 texels in blocks of 8 bytes are 16 * 8 = 128, padded to 256.
  UINT RowPitch;
};

// Says how one subresource lies in a buffer. Offset is in bytes from the start of the buffer, a
// multiple of 512. Its 64 bits align the structure to 8, so the 28 bytes of fields take up 32.
struct D3D12_PLACED_SUBRESOURCE_FOOTPRINT {
  UINT64 Offset;
  D3D12_SUBRESOURCE_FOOTPRINT Footprint;
};

// Tiles of reserved buffers

struct D3D12_TILED_RESOURCE_COORDINATE {
  UINT X;
  UINT Y;
  UINT Z;
  UINT Subresource;
};

// NumTiles counts what the region covers. Without UseBox the tiles run on in order from the
// starting coordinate and the three sizes are not used, which is the form for buffers.
struct D3D12_TILE_REGION_SIZE {
  UINT NumTiles;
  BOOL UseBox;
  UINT Width;
  UINT16 Height;
  UINT16 Depth;
};

enum D3D12_TILE_RANGE_FLAGS : UINT {
  D3D12_TILE_RANGE_FLAG_NONE = 0,
  // Takes the mapping away from the tiles of the range. The heap offset that belongs to the range
  // then has no meaning.
  D3D12_TILE_RANGE_FLAG_NULL = 1,
};
enum D3D12_TILE_MAPPING_FLAGS : UINT { D3D12_TILE_MAPPING_FLAG_NONE = 0 };

// Descriptors

enum D3D12_DESCRIPTOR_HEAP_TYPE : UINT {
  D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV = 0,
  D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER = 1,
  D3D12_DESCRIPTOR_HEAP_TYPE_RTV = 2,
  D3D12_DESCRIPTOR_HEAP_TYPE_DSV = 3,
  // The number of types above, to size an array indexed by type. It is no type itself.
  D3D12_DESCRIPTOR_HEAP_TYPE_NUM_TYPES = 4,
};
enum D3D12_DESCRIPTOR_HEAP_FLAGS : UINT {
  D3D12_DESCRIPTOR_HEAP_FLAG_NONE = 0,
  // For CBV_SRV_UAV and SAMPLER heaps alone. Views of render targets and depth buffers are passed
  // to a command list by CPU handle and need no such heap.
  D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE = 1,
};

struct D3D12_DESCRIPTOR_HEAP_DESC {
  D3D12_DESCRIPTOR_HEAP_TYPE Type;
  UINT NumDescriptors;
  D3D12_DESCRIPTOR_HEAP_FLAGS Flags;
  UINT NodeMask;
};

// Descriptor `i` is at the heap's start plus i times GetDescriptorHandleIncrementSize of its type:
// with an increment of 32, the sixth is at start + 160. CPU and GPU handles are separate types, so
// one cannot be passed for the other.
struct D3D12_CPU_DESCRIPTOR_HANDLE {
  SIZE_T ptr;
};
struct D3D12_GPU_DESCRIPTOR_HANDLE {
  UINT64 ptr;
};

// Both fields have to be multiples of 256, so the buffer behind the view needs room for the
// rounded size.
struct D3D12_CONSTANT_BUFFER_VIEW_DESC {
  D3D12_GPU_VIRTUAL_ADDRESS BufferLocation;
  UINT SizeInBytes;
};

// Three bits for each component: the memory's component 0 to 3, or one of the constants 0 and 1.
inline constexpr UINT D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_0 = 4;
inline constexpr UINT D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_1 = 5;
// Bit 12 is set in every result, so a mapping of four zeros (red everywhere) differs from a zeroed
// field. Arguments are not masked: one above 7 would spill into the next component. Red in three
// components with alpha 1 is (0, 0, 0, 5), or 5 << 9 | 1 << 12 = 6656.
constexpr UINT D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(UINT x, UINT y, UINT z, UINT w) {
  return x | y << 3 | z << 6 | w << 9 | 1 << 12;
}
// The identity: 0 | 8 | 128 | 1536 | 4096 = 5768, or 0x1688.
inline constexpr UINT D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING =
    D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(0, 1, 2, 3);

enum D3D12_BUFFER_SRV_FLAGS : UINT {
  D3D12_BUFFER_SRV_FLAG_NONE = 0,
  // A view as raw bytes: Format is DXGI_FORMAT_R32_TYPELESS, the stride 0, and elements are 4
  // bytes long.
  D3D12_BUFFER_SRV_FLAG_RAW = 1,
};
enum D3D12_BUFFER_UAV_FLAGS : UINT {
  D3D12_BUFFER_UAV_FLAG_NONE = 0,
  D3D12_BUFFER_UAV_FLAG_RAW = 1,
};

// ViewDimension names the member of the view's union that is in use. A texture array needs an
// ARRAY value even for a view of one slice other than the first, as the plain 2D member has no
// field for the slice.
enum D3D12_SRV_DIMENSION : UINT {
  D3D12_SRV_DIMENSION_UNKNOWN = 0,
  D3D12_SRV_DIMENSION_BUFFER = 1,
  D3D12_SRV_DIMENSION_TEXTURE2D = 4,
  D3D12_SRV_DIMENSION_TEXTURE2DARRAY = 5,
  D3D12_SRV_DIMENSION_TEXTURE2DMS = 6,
  D3D12_SRV_DIMENSION_TEXTURE3D = 8,
  D3D12_SRV_DIMENSION_TEXTURECUBE = 9,
};

// Counts elements, not bytes: with a stride of 16, FirstElement 4 starts at byte 64. Structured
// views have a stride and no format; typed ones have a format and stride 0.
struct D3D12_BUFFER_SRV {
  UINT64 FirstElement;
  UINT NumElements;
  UINT StructureByteStride;
  D3D12_BUFFER_SRV_FLAGS Flags;
};
struct D3D12_TEX2D_SRV {
  UINT MostDetailedMip;
  UINT MipLevels;  // all ones: to the last
  // 0 for most formats. Depth-stencil formats keep depth in plane 0 and stencil in plane 1, so
  // reading both takes two views.
  UINT PlaneSlice;
  // The most detailed mip that may be read, as a fraction if need be; 0 sets no limit.
  FLOAT ResourceMinLODClamp;
};
struct D3D12_TEX2D_ARRAY_SRV {
  UINT MostDetailedMip;
  UINT MipLevels;
  UINT FirstArraySlice;
  UINT ArraySize;
  UINT PlaneSlice;
  FLOAT ResourceMinLODClamp;
};
struct D3D12_TEX2DMS_SRV {
  UINT UnusedField_NothingToDefine;
};
struct D3D12_TEX3D_SRV {
  UINT MostDetailedMip;
  UINT MipLevels;
  FLOAT ResourceMinLODClamp;
};
struct D3D12_TEXCUBE_SRV {
  UINT MostDetailedMip;
  UINT MipLevels;
  FLOAT ResourceMinLODClamp;
};

// The mapping belongs to the view and has to be filled in for buffers too: a zeroed one is not the
// identity, since that is D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING.
struct D3D12_SHADER_RESOURCE_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_SRV_DIMENSION ViewDimension;
  UINT Shader4ComponentMapping;
  union {
    D3D12_BUFFER_SRV Buffer;
    D3D12_TEX2D_SRV Texture2D;
    D3D12_TEX2D_ARRAY_SRV Texture2DArray;
    D3D12_TEX2DMS_SRV Texture2DMS;
    D3D12_TEX3D_SRV Texture3D;
    D3D12_TEXCUBE_SRV TextureCube;
  };
};

enum D3D12_UAV_DIMENSION : UINT {
  D3D12_UAV_DIMENSION_UNKNOWN = 0,
  D3D12_UAV_DIMENSION_BUFFER = 1,
  D3D12_UAV_DIMENSION_TEXTURE2D = 4,
};

struct D3D12_BUFFER_UAV {
  UINT64 FirstElement;
  UINT NumElements;
  UINT StructureByteStride;
  // Used when a counter resource is passed to CreateUnorderedAccessView, and 0 otherwise.
  UINT64 CounterOffsetInBytes;
  D3D12_BUFFER_UAV_FLAGS Flags;
};
// Reaches a single mip, so a shader that writes a chain of mips needs a view for each.
struct D3D12_TEX2D_UAV {
  UINT MipSlice;
  UINT PlaneSlice;
};

struct D3D12_UNORDERED_ACCESS_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_UAV_DIMENSION ViewDimension;
  union {
    D3D12_BUFFER_UAV Buffer;
    D3D12_TEX2D_UAV Texture2D;
  };
};

enum D3D12_RTV_DIMENSION : UINT {
  D3D12_RTV_DIMENSION_UNKNOWN = 0,
  D3D12_RTV_DIMENSION_TEXTURE2D = 4,
  D3D12_RTV_DIMENSION_TEXTURE2DARRAY = 5,
  D3D12_RTV_DIMENSION_TEXTURE2DMS = 6,
};

struct D3D12_TEX2D_RTV {
  UINT MipSlice;
  UINT PlaneSlice;
};
struct D3D12_TEX2D_ARRAY_RTV {
  UINT MipSlice;
  UINT FirstArraySlice;
  UINT ArraySize;
  UINT PlaneSlice;
};
struct D3D12_TEX2DMS_RTV {
  UINT UnusedField_NothingToDefine;
};

struct D3D12_RENDER_TARGET_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_RTV_DIMENSION ViewDimension;
  union {
    D3D12_TEX2D_RTV Texture2D;
    D3D12_TEX2D_ARRAY_RTV Texture2DArray;
    D3D12_TEX2DMS_RTV Texture2DMS;
  };
};

// Numbered unlike the shader resource and render target dimensions: a 2D texture is 3 here and 4
// there, and 4 here is an array. A value cannot be cast from one to the other.
enum D3D12_DSV_DIMENSION : UINT {
  D3D12_DSV_DIMENSION_UNKNOWN = 0,
  D3D12_DSV_DIMENSION_TEXTURE2D = 3,
  D3D12_DSV_DIMENSION_TEXTURE2DARRAY = 4,
  D3D12_DSV_DIMENSION_TEXTURE2DMS = 5,
};

using D3D12_DSV_FLAGS = UINT;
inline constexpr D3D12_DSV_FLAGS D3D12_DSV_FLAG_NONE = 0;

struct D3D12_TEX2D_DSV {
  UINT MipSlice;
};
struct D3D12_TEX2D_ARRAY_DSV {
  UINT MipSlice;
  UINT FirstArraySlice;
  UINT ArraySize;
};
struct D3D12_TEX2DMS_DSV {
  UINT UnusedField_NothingToDefine;
};

// The format is one of depth, also where the resource was created typeless to be read by shaders
// as well. There is no plane to choose: the view covers depth and stencil.
struct D3D12_DEPTH_STENCIL_VIEW_DESC {
  DXGI_FORMAT Format;
  D3D12_DSV_DIMENSION ViewDimension;
  D3D12_DSV_FLAGS Flags;
  union {
    D3D12_TEX2D_DSV Texture2D;
    D3D12_TEX2D_ARRAY_DSV Texture2DArray;
    D3D12_TEX2DMS_DSV Texture2DMS;
  };
};

// Less 1 the values are bits: 1 passes when less, 2 when equal, 4 when greater. GREATER_EQUAL is
// 7, and 7 - 1 = 4 | 2. The new value is on the left, the stored one on the right. As 0 is none of
// these, a zeroed description has no valid function.
enum D3D12_COMPARISON_FUNC : UINT {
  D3D12_COMPARISON_FUNC_NEVER = 1,
  D3D12_COMPARISON_FUNC_LESS = 2,
  D3D12_COMPARISON_FUNC_EQUAL = 3,
  D3D12_COMPARISON_FUNC_LESS_EQUAL = 4,
  D3D12_COMPARISON_FUNC_GREATER = 5,
  D3D12_COMPARISON_FUNC_NOT_EQUAL = 6,
  D3D12_COMPARISON_FUNC_GREATER_EQUAL = 7,
  D3D12_COMPARISON_FUNC_ALWAYS = 8,
};

// Linear filters: bit 0 between mips, bit 2 when magnified, bit 4 when minified; bit 6 anisotropic.
using D3D12_FILTER = UINT;
inline constexpr D3D12_FILTER D3D12_FILTER_MIN_MAG_MIP_POINT = 0;
// Bits 0, 2 and 4: 0x01 | 0x04 | 0x10. Anisotropic filtering keeps these and adds bit 6, 0x40, to
// make 0x55.
inline constexpr D3D12_FILTER D3D12_FILTER_MIN_MAG_MIP_LINEAR = 0x15;
inline constexpr D3D12_FILTER D3D12_FILTER_ANISOTROPIC = 0x55;

enum D3D12_TEXTURE_ADDRESS_MODE : UINT {
  D3D12_TEXTURE_ADDRESS_MODE_WRAP = 1,
  D3D12_TEXTURE_ADDRESS_MODE_MIRROR = 2,
  D3D12_TEXTURE_ADDRESS_MODE_CLAMP = 3,
  D3D12_TEXTURE_ADDRESS_MODE_BORDER = 4,
  D3D12_TEXTURE_ADDRESS_MODE_MIRROR_ONCE = 5,
};

// Some fields depend on others: MaxAnisotropy, from 1 to 16, counts for anisotropic filters, and
// BorderColor where an address mode is BORDER. A zeroed MaxLOD would hold sampling to the most
// detailed mip.
struct D3D12_SAMPLER_DESC {
  D3D12_FILTER Filter;
  D3D12_TEXTURE_ADDRESS_MODE AddressU;
  D3D12_TEXTURE_ADDRESS_MODE AddressV;
  D3D12_TEXTURE_ADDRESS_MODE AddressW;
  FLOAT MipLODBias;
  UINT MaxAnisotropy;
  D3D12_COMPARISON_FUNC ComparisonFunc;
  FLOAT BorderColor[4];
  FLOAT MinLOD;
  FLOAT MaxLOD;
};

// Root signatures

enum D3D_ROOT_SIGNATURE_VERSION : UINT { D3D_ROOT_SIGNATURE_VERSION_1 = 1 };

// Ordered otherwise than D3D12_ROOT_PARAMETER_TYPE, where CBV, SRV and UAV are 2, 3 and 4, so the
// two need a mapping between them. Samplers have a heap of their own and cannot share a table with
// the other types.
enum D3D12_DESCRIPTOR_RANGE_TYPE : UINT {
  D3D12_DESCRIPTOR_RANGE_TYPE_SRV = 0,
  D3D12_DESCRIPTOR_RANGE_TYPE_UAV = 1,
  D3D12_DESCRIPTOR_RANGE_TYPE_CBV = 2,
  D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER = 3,
};

// Ties consecutive registers to consecutive descriptors. Three SRVs from register 5 at offset 2
// put t5, t6 and t7 at descriptors 2, 3 and 4 of the table. Nothing can be appended after an
// unbounded range, as it has no end.
struct D3D12_DESCRIPTOR_RANGE {
  D3D12_DESCRIPTOR_RANGE_TYPE RangeType;
  UINT NumDescriptors;  // all ones: unbounded; of textures or samplers, with binding tier 2
  UINT BaseShaderRegister;
  UINT RegisterSpace;
  UINT OffsetInDescriptorsFromTableStart;
};

// The kinds differ in cost within the 64 values of 32 bits that a root signature may hold: a table
// takes 1, a CBV, SRV or UAV takes 2, and constants take 1 for each value.
enum D3D12_ROOT_PARAMETER_TYPE : UINT {
  D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE = 0,
  D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS = 1,
  D3D12_ROOT_PARAMETER_TYPE_CBV = 2,
  D3D12_ROOT_PARAMETER_TYPE_SRV = 3,
  D3D12_ROOT_PARAMETER_TYPE_UAV = 4,
};
enum D3D12_SHADER_VISIBILITY : UINT {
  // The one to use for compute, which has no value of its own.
  D3D12_SHADER_VISIBILITY_ALL = 0,
  D3D12_SHADER_VISIBILITY_VERTEX = 1,
  D3D12_SHADER_VISIBILITY_HULL = 2,
  D3D12_SHADER_VISIBILITY_DOMAIN = 3,
  D3D12_SHADER_VISIBILITY_GEOMETRY = 4,
  D3D12_SHADER_VISIBILITY_PIXEL = 5,
};

struct D3D12_ROOT_DESCRIPTOR_TABLE {
  UINT NumDescriptorRanges;
  const D3D12_DESCRIPTOR_RANGE* pDescriptorRanges;
};
struct D3D12_ROOT_CONSTANTS {
  UINT ShaderRegister;
  UINT RegisterSpace;
  // In units of 4 bytes: a matrix of 4 by 4 floats takes 16.
  UINT Num32BitValues;
};
struct D3D12_ROOT_DESCRIPTOR {
  UINT ShaderRegister;
  UINT RegisterSpace;
};

// ParameterType selects the union member. The CBV, SRV and UAV types share Descriptor, as they
// differ in nothing but the type.
struct D3D12_ROOT_PARAMETER {
  D3D12_ROOT_PARAMETER_TYPE ParameterType;
  union {
    D3D12_ROOT_DESCRIPTOR_TABLE DescriptorTable;
    D3D12_ROOT_CONSTANTS Constants;
    D3D12_ROOT_DESCRIPTOR Descriptor;
  };
  D3D12_SHADER_VISIBILITY ShaderVisibility;
};

enum D3D12_STATIC_BORDER_COLOR : UINT {
  D3D12_STATIC_BORDER_COLOR_TRANSPARENT_BLACK = 0,
  D3D12_STATIC_BORDER_COLOR_OPAQUE_BLACK = 1,
  D3D12_STATIC_BORDER_COLOR_OPAQUE_WHITE = 2,
};

// Part of the root signature, so it takes no descriptor and cannot change while drawing. The
// border is one of three fixed colours, where D3D12_SAMPLER_DESC has four floats.
struct D3D12_STATIC_SAMPLER_DESC {
  D3D12_FILTER Filter;
  D3D12_TEXTURE_ADDRESS_MODE AddressU;
  D3D12_TEXTURE_ADDRESS_MODE AddressV;
  D3D12_TEXTURE_ADDRESS_MODE AddressW;
  FLOAT MipLODBias;
  UINT MaxAnisotropy;
  D3D12_COMPARISON_FUNC ComparisonFunc;
  D3D12_STATIC_BORDER_COLOR BorderColor;
  FLOAT MinLOD;
  FLOAT MaxLOD;
  UINT ShaderRegister;
  UINT RegisterSpace;
  D3D12_SHADER_VISIBILITY ShaderVisibility;
};

using D3D12_ROOT_SIGNATURE_FLAGS = UINT;
inline constexpr D3D12_ROOT_SIGNATURE_FLAGS D3D12_ROOT_SIGNATURE_FLAG_NONE = 0;
// Needed by pipelines with an input layout. Those that fetch their vertices in the shader can do
// without.
inline constexpr D3D12_ROOT_SIGNATURE_FLAGS
    D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT = 1;

// The position of a parameter in pParameters is the `parameter` that the SetGraphicsRoot and
// SetComputeRoot calls take, so a change of order reaches all of those calls. The arrays are
// pointed to, and have to stay valid until the description is serialized.
struct D3D12_ROOT_SIGNATURE_DESC {
  UINT NumParameters;
  const D3D12_ROOT_PARAMETER* pParameters;
  UINT NumStaticSamplers;
  const D3D12_STATIC_SAMPLER_DESC* pStaticSamplers;
  D3D12_ROOT_SIGNATURE_FLAGS Flags;
};

// Pipelines

// A DXBC container, or a SPIR-V module built from HLSL.
struct D3D12_SHADER_BYTECODE {
  // Null with length 0 leaves the stage out. The bytes belong to the caller.
  const void* pShaderBytecode;
  SIZE_T BytecodeLength;
};

// Factors begin at 1, so a zeroed blend description holds none. The alpha fields of a target take
// no COLOR factors; their ALPHA counterparts serve instead.
enum D3D12_BLEND : UINT {
  D3D12_BLEND_ZERO = 1,
  D3D12_BLEND_ONE = 2,
  D3D12_BLEND_SRC_COLOR = 3,
  D3D12_BLEND_INV_SRC_COLOR = 4,
  D3D12_BLEND_SRC_ALPHA = 5,
  D3D12_BLEND_INV_SRC_ALPHA = 6,
  D3D12_BLEND_DEST_ALPHA = 7,
  D3D12_BLEND_INV_DEST_ALPHA = 8,
  D3D12_BLEND_DEST_COLOR = 9,
  D3D12_BLEND_INV_DEST_COLOR = 10,
  D3D12_BLEND_SRC_ALPHA_SAT = 11,
  D3D12_BLEND_BLEND_FACTOR = 14,
  D3D12_BLEND_INV_BLEND_FACTOR = 15,
};
enum D3D12_BLEND_OP : UINT {
  D3D12_BLEND_OP_ADD = 1,
  // Source minus destination; REV_SUBTRACT is destination minus source. With 0.75 and 0.25 they
  // give 0.5 and -0.5. MIN and MAX compare the values without their factors.
  D3D12_BLEND_OP_SUBTRACT = 2,
  D3D12_BLEND_OP_REV_SUBTRACT = 3,
  D3D12_BLEND_OP_MIN = 4,
  D3D12_BLEND_OP_MAX = 5,
};
enum D3D12_LOGIC_OP : UINT { D3D12_LOGIC_OP_CLEAR = 0, D3D12_LOGIC_OP_NOOP = 4 };
// One bit each for red, green, blue and alpha, from bit 0 up. A zeroed mask writes no colour at
// all.
inline constexpr UINT8 D3D12_COLOR_WRITE_ENABLE_ALL = 0xF;

// Result = source * SrcBlend op destination * DestBlend, with alpha computed apart. SRC_ALPHA and
// INV_SRC_ALPHA with ADD at alpha 0.25 give a quarter of the source and three quarters of the
// destination. Blending and logic operations exclude each other.
struct D3D12_RENDER_TARGET_BLEND_DESC {
  BOOL BlendEnable;
  BOOL LogicOpEnable;
  D3D12_BLEND SrcBlend;
  D3D12_BLEND DestBlend;
  D3D12_BLEND_OP BlendOp;
  D3D12_BLEND SrcBlendAlpha;
  D3D12_BLEND DestBlendAlpha;
  D3D12_BLEND_OP BlendOpAlpha;
  D3D12_LOGIC_OP LogicOp;
  UINT8 RenderTargetWriteMask;
};
struct D3D12_BLEND_DESC {
  BOOL AlphaToCoverageEnable;
  // When false, RenderTarget[0] holds for all targets and the other seven entries are not read.
  BOOL IndependentBlendEnable;
  D3D12_RENDER_TARGET_BLEND_DESC RenderTarget[8];
};

enum D3D12_FILL_MODE : UINT { D3D12_FILL_MODE_WIREFRAME = 2, D3D12_FILL_MODE_SOLID = 3 };
enum D3D12_CULL_MODE : UINT {
  D3D12_CULL_MODE_NONE = 1,
  D3D12_CULL_MODE_FRONT = 2,
  D3D12_CULL_MODE_BACK = 3,
};
enum D3D12_CONSERVATIVE_RASTERIZATION_MODE : UINT { D3D12_CONSERVATIVE_RASTERIZATION_MODE_OFF = 0 };

struct D3D12_RASTERIZER_DESC {
  D3D12_FILL_MODE FillMode;
  D3D12_CULL_MODE CullMode;
  // Decides which winding is the front, and with it what CullMode removes and which of FrontFace
  // and BackFace the stencil test uses.
  BOOL FrontCounterClockwise;
  // In steps of the depth format, not in depth units: 16 on a 24-bit depth buffer moves depth by
  // about 16 / 2^24. SlopeScaledDepthBias adds to it in proportion to the slope of the triangle.
  INT DepthBias;
  FLOAT DepthBiasClamp;
  FLOAT SlopeScaledDepthBias;
  BOOL DepthClipEnable;
  BOOL MultisampleEnable;
  BOOL AntialiasedLineEnable;
  UINT ForcedSampleCount;
  D3D12_CONSERVATIVE_RASTERIZATION_MODE ConservativeRaster;
};

enum D3D12_DEPTH_WRITE_MASK : UINT {
  D3D12_DEPTH_WRITE_MASK_ZERO = 0,
  D3D12_DEPTH_WRITE_MASK_ALL = 1,
};
enum D3D12_STENCIL_OP : UINT {
  D3D12_STENCIL_OP_KEEP = 1,
  D3D12_STENCIL_OP_ZERO = 2,
  D3D12_STENCIL_OP_REPLACE = 3,
  // The SAT forms stop at the ends of the 8-bit range: 255 stays 255 and 0 stays 0. INCR and DECR
  // wrap around, 255 to 0 and 0 to 255.
  D3D12_STENCIL_OP_INCR_SAT = 4,
  D3D12_STENCIL_OP_DECR_SAT = 5,
  D3D12_STENCIL_OP_INVERT = 6,
  D3D12_STENCIL_OP_INCR = 7,
  D3D12_STENCIL_OP_DECR = 8,
};

// One of the three operations runs for a sample: the first if the stencil test fails, the second
// if it passes but depth fails, the third if both pass.
struct D3D12_DEPTH_STENCILOP_DESC {
  D3D12_STENCIL_OP StencilFailOp;
  D3D12_STENCIL_OP StencilDepthFailOp;
  D3D12_STENCIL_OP StencilPassOp;
  D3D12_COMPARISON_FUNC StencilFunc;
};
// With DepthEnable off nothing is written to depth either, whatever DepthWriteMask says. To write
// depth without testing, keep it on with the function ALWAYS. The stencil masks are shared by both
// faces.
struct D3D12_DEPTH_STENCIL_DESC {
  BOOL DepthEnable;
  D3D12_DEPTH_WRITE_MASK DepthWriteMask;
  D3D12_COMPARISON_FUNC DepthFunc;
  BOOL StencilEnable;
  UINT8 StencilReadMask;
  UINT8 StencilWriteMask;
  D3D12_DEPTH_STENCILOP_DESC FrontFace;
  D3D12_DEPTH_STENCILOP_DESC BackFace;
};

enum D3D12_INPUT_CLASSIFICATION : UINT {
  D3D12_INPUT_CLASSIFICATION_PER_VERTEX_DATA = 0,
  D3D12_INPUT_CLASSIFICATION_PER_INSTANCE_DATA = 1,
};
struct D3D12_INPUT_ELEMENT_DESC {
  LPCSTR SemanticName;
  UINT SemanticIndex;
  DXGI_FORMAT Format;
  // Matches the slot numbers of IASetVertexBuffers. The stride is not given here but in the view
  // that is bound there.
  UINT InputSlot;
  UINT AlignedByteOffset;
  D3D12_INPUT_CLASSIFICATION InputSlotClass;
  // 0 for data per vertex. For data per instance, the number of instances that share an element:
  // with 2, instances 0 and 1 read the first and instances 2 and 3 the second.
  UINT InstanceDataStepRate;
};
struct D3D12_INPUT_LAYOUT_DESC {
  const D3D12_INPUT_ELEMENT_DESC* pInputElementDescs;
  UINT NumElements;
};

struct D3D12_STREAM_OUTPUT_DESC {  // has to be empty
  const void* pSODeclaration;
  UINT NumEntries;
  const UINT* pBufferStrides;
  UINT NumStrides;
  UINT RasterizedStream;
};

// The index that ends a strip and starts the next. It has to fit the index format bound at the
// draw: 0xFFFF for 16-bit indices, 0xFFFFFFFF for 32-bit ones.
enum D3D12_INDEX_BUFFER_STRIP_CUT_VALUE : UINT {
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED = 0,
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF = 1,
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFFFFFF = 2,
};
// The kind alone; the list says at the draw which form it takes. TRIANGLE goes with lists and
// strips of triangles, while PATCH goes with pipelines that have a hull shader.
enum D3D12_PRIMITIVE_TOPOLOGY_TYPE : UINT {
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_UNDEFINED = 0,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT = 1,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE = 2,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE = 3,
  D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH = 4,
};

struct D3D12_CACHED_PIPELINE_STATE {
  const void* pCachedBlob;
  SIZE_T CachedBlobSizeInBytes;
};
using D3D12_PIPELINE_STATE_FLAGS = UINT;
inline constexpr D3D12_PIPELINE_STATE_FLAGS D3D12_PIPELINE_STATE_FLAG_NONE = 0;

struct ID3D12RootSignature;

// Fixes all that has to agree with the state of the list at a draw: root signature, target
// formats, sample count and kind of primitive. Formats from NumRenderTargets on are unknown, as is
// DSVFormat without a depth buffer.
struct D3D12_GRAPHICS_PIPELINE_STATE_DESC {
  ID3D12RootSignature* pRootSignature;
  D3D12_SHADER_BYTECODE VS;
  D3D12_SHADER_BYTECODE PS;
  D3D12_SHADER_BYTECODE DS;
  D3D12_SHADER_BYTECODE HS;
  D3D12_SHADER_BYTECODE GS;
  D3D12_STREAM_OUTPUT_DESC StreamOutput;
  D3D12_BLEND_DESC BlendState;
  // One bit per sample, all ones to write every one. A zeroed mask discards everything drawn.
  UINT SampleMask;
  D3D12_RASTERIZER_DESC RasterizerState;
  D3D12_DEPTH_STENCIL_DESC DepthStencilState;
  D3D12_INPUT_LAYOUT_DESC InputLayout;
  D3D12_INDEX_BUFFER_STRIP_CUT_VALUE IBStripCutValue;
  D3D12_PRIMITIVE_TOPOLOGY_TYPE PrimitiveTopologyType;
  UINT NumRenderTargets;
  DXGI_FORMAT RTVFormats[8];
  DXGI_FORMAT DSVFormat;
  DXGI_SAMPLE_DESC SampleDesc;
  UINT NodeMask;
  D3D12_CACHED_PIPELINE_STATE CachedPSO;
  D3D12_PIPELINE_STATE_FLAGS Flags;
};

struct D3D12_COMPUTE_PIPELINE_STATE_DESC {
  ID3D12RootSignature* pRootSignature;
  D3D12_SHADER_BYTECODE CS;
  UINT NodeMask;
  D3D12_CACHED_PIPELINE_STATE CachedPSO;
  D3D12_PIPELINE_STATE_FLAGS Flags;
};

// What command lists record

enum D3D12_COMMAND_LIST_TYPE : UINT { D3D12_COMMAND_LIST_TYPE_DIRECT = 0 };

// Patch lists are 32 plus the number of control points: 35 for three, 36 for four.
enum D3D_PRIMITIVE_TOPOLOGY : UINT {
  D3D_PRIMITIVE_TOPOLOGY_UNDEFINED = 0,
  D3D_PRIMITIVE_TOPOLOGY_POINTLIST = 1,
  D3D_PRIMITIVE_TOPOLOGY_LINELIST = 2,
  D3D_PRIMITIVE_TOPOLOGY_LINESTRIP = 3,
  D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST = 4,
  D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP = 5,
  D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ = 10,
  D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST = 33,
  D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST = 35,
  D3D_PRIMITIVE_TOPOLOGY_4_CONTROL_POINT_PATCHLIST = 36,
};
using D3D12_PRIMITIVE_TOPOLOGY = D3D_PRIMITIVE_TOPOLOGY;

// In pixels from the top left of the target, with fractions allowed. MinDepth and MaxDepth lie
// from 0 to 1, and a MinDepth of 1 with MaxDepth 0 reverses depth.
struct D3D12_VIEWPORT {
  FLOAT TopLeftX;
  FLOAT TopLeftY;
  FLOAT Width;
  FLOAT Height;
  FLOAT MinDepth;
  FLOAT MaxDepth;
};

struct D3D12_VERTEX_BUFFER_VIEW {
  D3D12_GPU_VIRTUAL_ADDRESS BufferLocation;
  UINT SizeInBytes;
  // Bytes from one vertex to the next. With 0, all vertices read the same element.
  UINT StrideInBytes;
};
struct D3D12_INDEX_BUFFER_VIEW {
  D3D12_GPU_VIRTUAL_ADDRESS BufferLocation;
  UINT SizeInBytes;
  // DXGI_FORMAT_R16_UINT or DXGI_FORMAT_R32_UINT. It stands where the vertex view has its stride,
  // so the two views have the same size but cannot be exchanged.
  DXGI_FORMAT Format;
};

using D3D12_CLEAR_FLAGS = UINT;
inline constexpr D3D12_CLEAR_FLAGS D3D12_CLEAR_FLAG_DEPTH = 1;
inline constexpr D3D12_CLEAR_FLAGS D3D12_CLEAR_FLAG_STENCIL = 2;

struct ID3D12Resource;

enum D3D12_TEXTURE_COPY_TYPE : UINT {
  D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX = 0,
  D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT = 1,
};
// Textures are named by subresource, buffers by footprint, and Type says which member is set. The
// size is 8 for the pointer, 4 for Type, 4 of padding and 32 for the footprint: 48 bytes.
struct D3D12_TEXTURE_COPY_LOCATION {
  ID3D12Resource* pResource;
  D3D12_TEXTURE_COPY_TYPE Type;
  union {
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT PlacedFootprint;
    // Mips count first, then slices: mip + slice * mip levels. In an array with 3 mips, mip 1 of
    // slice 2 is 1 + 2 * 3 = 7.
    UINT SubresourceIndex;
  };
};

enum D3D12_RESOURCE_BARRIER_TYPE : UINT {
  D3D12_RESOURCE_BARRIER_TYPE_TRANSITION = 0,
  D3D12_RESOURCE_BARRIER_TYPE_ALIASING = 1,
  D3D12_RESOURCE_BARRIER_TYPE_UAV = 2,
};
enum D3D12_RESOURCE_BARRIER_FLAGS : UINT { D3D12_RESOURCE_BARRIER_FLAG_NONE = 0 };

// StateBefore has to be the state that the subresource is in when the barrier executes. The device
// is not asked for it, so callers have to track it across lists in their order of execution.
struct D3D12_RESOURCE_TRANSITION_BARRIER {
  ID3D12Resource* pResource;
  UINT Subresource;
  D3D12_RESOURCE_STATES StateBefore;
  D3D12_RESOURCE_STATES StateAfter;
};
struct D3D12_RESOURCE_ALIASING_BARRIER {
  ID3D12Resource* pResourceBefore;
  ID3D12Resource* pResourceAfter;
};
// Makes earlier unordered writes visible to later unordered accesses where the state does not
// change. A null resource stands for any that has such accesses.
struct D3D12_RESOURCE_UAV_BARRIER {
  ID3D12Resource* pResource;
};
struct D3D12_RESOURCE_BARRIER {
  D3D12_RESOURCE_BARRIER_TYPE Type;
  D3D12_RESOURCE_BARRIER_FLAGS Flags;
  union {
    D3D12_RESOURCE_TRANSITION_BARRIER Transition;
    D3D12_RESOURCE_ALIASING_BARRIER Aliasing;
    D3D12_RESOURCE_UAV_BARRIER UAV;
  };
};

// Callers keep recorded calls in a format of their own, which rests on these.
static_assert(sizeof(D3D12_TEXTURE_COPY_LOCATION) == 48);
// 4 for Type, 4 for Flags and 24 for the transition, whose 20 bytes are padded to the alignment of
// its pointer. With pointers of 32 bits the sum would be 24, so this also holds callers to 64
// bits.
static_assert(sizeof(D3D12_RESOURCE_BARRIER) == 32);
static_assert(sizeof(D3D12_VIEWPORT) == 24);
static_assert(sizeof(D3D12_BOX) == 24);
static_assert(sizeof(D3D12_VERTEX_BUFFER_VIEW) == 16);
static_assert(sizeof(D3D12_INDEX_BUFFER_VIEW) == 16);

// In sixteenths of a pixel from its centre: -8 is the left or top edge, 7 the last step before the
// opposite one.
struct D3D12_SAMPLE_POSITION {
  int8_t X;
  int8_t Y;
};

enum D3D12_QUERY_HEAP_TYPE : UINT { D3D12_QUERY_HEAP_TYPE_OCCLUSION = 0 };
enum D3D12_QUERY_TYPE : UINT { D3D12_QUERY_TYPE_OCCLUSION = 0 };

struct D3D12_QUERY_HEAP_DESC {
  D3D12_QUERY_HEAP_TYPE Type;
  UINT Count;
  UINT NodeMask;
};

// Queues

inline constexpr INT D3D12_COMMAND_QUEUE_PRIORITY_NORMAL = 0;
inline constexpr INT D3D12_COMMAND_QUEUE_PRIORITY_HIGH = 100;
inline constexpr INT D3D12_COMMAND_QUEUE_PRIORITY_GLOBAL_REALTIME = 10000;

enum D3D12_COMMAND_QUEUE_FLAGS : UINT { D3D12_COMMAND_QUEUE_FLAG_NONE = 0 };

// Lists run on a queue of their own Type, and DIRECT is the one type defined here: drawing,
// compute and copies go through the same kind of queue.
struct D3D12_COMMAND_QUEUE_DESC {
  D3D12_COMMAND_LIST_TYPE Type;
  INT Priority;
  D3D12_COMMAND_QUEUE_FLAGS Flags;
  UINT NodeMask;
};

enum D3D12_FENCE_FLAGS : UINT { D3D12_FENCE_FLAG_NONE = 0 };

// Interfaces

struct ID3D12Object : IUnknown {
  virtual HRESULT SetName(LPCWSTR name) = 0;

 protected:
  // Neither public nor virtual, so `delete` on an interface pointer does not compile. Objects go
  // away through their reference count alone; the other interfaces here repeat this.
  ~ID3D12Object() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12Object> = MakeInterfaceId(100);

// Has no entry in kInterfaceId, unlike its derived interfaces: it is a common base and cannot be
// asked for through that table.
struct ID3D12Pageable : ID3D12Object {
 protected:
  ~ID3D12Pageable() = default;
};

struct ID3D12Heap : ID3D12Pageable {
  virtual D3D12_HEAP_DESC GetDesc() = 0;

 protected:
  ~ID3D12Heap() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12Heap> = MakeInterfaceId(101);

struct ID3D12Resource : ID3D12Pageable {
  // Buffers of upload and readback heaps may stay mapped for life, also while they are in use.
  virtual HRESULT Map(UINT subresource, const D3D12_RANGE* read_range, void** data) = 0;
  // The range tells what the CPU wrote. Null means that anything may have changed; an empty range
  // says that nothing did, as after reading back.
  virtual void Unmap(UINT subresource, const D3D12_RANGE* written_range) = 0;
  virtual D3D12_RESOURCE_DESC GetDesc() = 0;
  // Offsets are added to it directly: a vertex buffer view of data at byte 1024 takes this address
  // + 1024.
  virtual D3D12_GPU_VIRTUAL_ADDRESS GetGPUVirtualAddress() = 0;  // 0 for textures

 protected:
  ~ID3D12Resource() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12Resource> = MakeInterfaceId(102);

struct ID3D12DescriptorHeap : ID3D12Pageable {
  virtual D3D12_DESCRIPTOR_HEAP_DESC GetDesc() = 0;
  virtual D3D12_CPU_DESCRIPTOR_HANDLE GetCPUDescriptorHandleForHeapStart() = 0;
  // Meaningful for shader-visible heaps alone, since root tables are the users of GPU handles.
  virtual D3D12_GPU_DESCRIPTOR_HANDLE GetGPUDescriptorHandleForHeapStart() = 0;

 protected:
  ~ID3D12DescriptorHeap() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12DescriptorHeap> = MakeInterfaceId(103);

struct ID3D12QueryHeap : ID3D12Pageable {
 protected:
  ~ID3D12QueryHeap() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12QueryHeap> = MakeInterfaceId(104);

struct ID3D12RootSignature : ID3D12Object {
 protected:
  ~ID3D12RootSignature() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12RootSignature> = MakeInterfaceId(105);

struct ID3D12PipelineState : ID3D12Pageable {
 protected:
  ~ID3D12PipelineState() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12PipelineState> = MakeInterfaceId(106);

struct ID3D12Fence : ID3D12Pageable {
  // Compare with >=, as several values may be reached between two calls. All ones passes every
  // such test, so a wait ends when the device is lost; GetDeviceRemovedReason tells the two cases
  // apart.
  virtual UINT64 GetCompletedValue() = 0;  // all ones once the device is removed
  // Without an event the call itself waits.
  virtual HRESULT SetEventOnCompletion(UINT64 value, HANDLE event) = 0;
  // Sets the value from the CPU at once. The queue's Signal does so in turn, after the work
  // submitted before it.
  virtual HRESULT Signal(UINT64 value) = 0;

 protected:
  ~ID3D12Fence() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12Fence> = MakeInterfaceId(107);

struct ID3D12CommandAllocator : ID3D12Pageable {
  // The order for reuse is: wait for the fence of the last submission, reset the allocator, then
  // reset a list with it. The allocator holds the memory of the recorded commands, which the GPU
  // reads until that fence.
  virtual HRESULT Reset() = 0;  // fails while its lists are recorded or executed

 protected:
  ~ID3D12CommandAllocator() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12CommandAllocator> = MakeInterfaceId(108);

struct ID3D12CommandList : ID3D12Object {
 protected:
  ~ID3D12CommandList() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12CommandList> = MakeInterfaceId(109);

struct ID3D12GraphicsCommandList : ID3D12CommandList {
  // Recording calls return nothing, so their errors show here. A list has to be closed before it
  // is executed or reset, and its result checked before it is submitted.
  virtual HRESULT Close() = 0;
  // For a closed list, which may still be executing if the allocator is another one. State does
  // not carry over: topology, root signature, heaps, viewports and targets have to be set again.
  // `initial_state` may be null if a pipeline is set before drawing.
  virtual HRESULT Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state) = 0;

  virtual void DrawInstanced(UINT vertex_count, UINT instance_count, UINT start_vertex,
                             UINT start_instance) = 0;
  // base_vertex is added to an index after it is read, so meshes can share a buffer without new
  // indices: index 7 with base 100 fetches vertex 107. It is signed, and start_index counts
  // indices, not bytes.
  virtual void DrawIndexedInstanced(UINT index_count, UINT instance_count, UINT start_index,
                                    INT base_vertex, UINT start_instance) = 0;
  // Counts groups, not threads. For 1920 by 1080 pixels in groups of 8 by 8, pass 240, 135 and 1;
  // sizes that do not divide evenly have to be rounded up.
  virtual void Dispatch(UINT groups_x, UINT groups_y, UINT groups_z) = 0;

  virtual void CopyBufferRegion(ID3D12Resource* destination, UINT64 destination_offset,
                                ID3D12Resource* source, UINT64 source_offset, UINT64 size) = 0;
  // x, y and z are the target position in the destination. A null box copies the whole source
  // subresource.
  virtual void CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y,
                                 UINT z, const D3D12_TEXTURE_COPY_LOCATION* source,
                                 const D3D12_BOX* source_box) = 0;
  // Copies all subresources, so both resources need the same kind, dimensions and mips and
  // compatible formats.
  virtual void CopyResource(ID3D12Resource* destination, ID3D12Resource* source) = 0;

  virtual void IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) = 0;
  virtual void IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) = 0;
  virtual void IASetVertexBuffers(UINT start_slot, UINT count,
                                  const D3D12_VERTEX_BUFFER_VIEW* views) = 0;
  // Replaces the whole set: viewports from `count` on are off, not left as they were.
  virtual void RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) = 0;
  // The scissor test cannot be switched off, so a list without rectangles draws nothing. Right and
  // bottom are exclusive.
  virtual void RSSetScissorRects(UINT count, const D3D12_RECT* rectangles) = 0;
  // Four floats, used by the BLEND_FACTOR and INV_BLEND_FACTOR factors. Null stands for 1 in all
  // four.
  virtual void OMSetBlendFactor(const FLOAT* blend_factor) = 0;
  virtual void OMSetStencilRef(UINT reference) = 0;
  // If `single_handle_to_range` is true, `render_targets` points to one handle and the rest follow
  // it in the heap by the RTV increment; otherwise it is an array of `count` handles. A null
  // `depth_stencil` binds no depth buffer.
  virtual void OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                                  BOOL single_handle_to_range,
                                  const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) = 0;

  virtual void SetPipelineState(ID3D12PipelineState* pipeline) = 0;
  virtual void ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) = 0;
  // Replaces both bound heaps, at most one of CBV_SRV_UAV and one of SAMPLER. Passing one unbinds
  // the other, so give both together, before the root tables that point into them.
  virtual void SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) = 0;
  // Compute and graphics keep separate root signatures and arguments. Setting a different one
  // makes the earlier arguments of its side stale, so it comes before the root calls that follow.
  virtual void SetComputeRootSignature(ID3D12RootSignature* root_signature) = 0;
  virtual void SetGraphicsRootSignature(ID3D12RootSignature* root_signature) = 0;
  virtual void SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) = 0;
  virtual void SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) = 0;
  // Counts and offsets are in values of 4 bytes: count 2 with first_value 4 changes values 4 and 5
  // and leaves the others.
  virtual void SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                            UINT first_value) = 0;
  virtual void SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                             UINT first_value) = 0;
  // An address without a size or a descriptor, so nothing bounds what the shader reads. It has to
  // be a multiple of 256.
  virtual void SetComputeRootConstantBufferView(UINT parameter,
                                                D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetGraphicsRootConstantBufferView(UINT parameter,
                                                 D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetComputeRootShaderResourceView(UINT parameter,
                                                D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetGraphicsRootShaderResourceView(UINT parameter,
                                                 D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetComputeRootUnorderedAccessView(UINT parameter,
                                                 D3D12_GPU_VIRTUAL_ADDRESS address) = 0;
  virtual void SetGraphicsRootUnorderedAccessView(UINT parameter,
                                                  D3D12_GPU_VIRTUAL_ADDRESS address) = 0;

  // `flags` picks depth, stencil or both. With no rectangles the whole view is cleared. The
  // resource has to be in the DEPTH_WRITE state.
  virtual void ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags,
                                     FLOAT depth, UINT8 stencil, UINT rectangle_count,
                                     const D3D12_RECT* rectangles) = 0;
  virtual void ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT* color,
                                     UINT rectangle_count, const D3D12_RECT* rectangles) = 0;
  // Not available: a list that records it fails to close.
  virtual void ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE view_in_current_heap,
                                            D3D12_CPU_DESCRIPTOR_HANDLE view,
                                            ID3D12Resource* resource, const UINT* values,
                                            UINT rectangle_count, const D3D12_RECT* rectangles) = 0;

  // Begin and end an index in the same list, with the index below the heap's Count.
  virtual void BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) = 0;
  virtual void EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) = 0;
  // Writes 8 bytes for an occlusion query, so query first + i goes to destination_offset + 8 * i.
  // The values can be read by the CPU once the list has finished, from a readback buffer.
  virtual void ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first,
                                UINT count, ID3D12Resource* destination,
                                UINT64 destination_offset) = 0;

  // `metadata` 1: the data is text of one-byte characters with its terminating zero.
  virtual void SetMarker(UINT metadata, const void* data, UINT size) = 0;
  // Opens a named region that lasts until the matching EndEvent. Regions nest, so begins and ends
  // have to balance.
  virtual void BeginEvent(UINT metadata, const void* data, UINT size) = 0;
  virtual void EndEvent() = 0;

 protected:
  ~ID3D12GraphicsCommandList() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12GraphicsCommandList> = MakeInterfaceId(110);

// Not available here, as the programmable sample positions that it is for.
struct ID3D12GraphicsCommandList1 : ID3D12GraphicsCommandList {
  virtual void SetSamplePositions(UINT samples_per_pixel, UINT pixel_count,
                                  D3D12_SAMPLE_POSITION* positions) = 0;

 protected:
  ~ID3D12GraphicsCommandList1() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12GraphicsCommandList1> = MakeInterfaceId(111);

struct ID3D12CommandQueue : ID3D12Pageable {
  // Takes its turn among the executed lists. A heap may be mapped into several buffers; an aliasing
  // barrier stands between their uses.
  virtual void UpdateTileMappings(ID3D12Resource* resource, UINT region_count,
                                  const D3D12_TILED_RESOURCE_COORDINATE* region_starts,
                                  const D3D12_TILE_REGION_SIZE* region_sizes, ID3D12Heap* heap,
                                  UINT range_count, const D3D12_TILE_RANGE_FLAGS* range_flags,
                                  const UINT* heap_range_starts, const UINT* range_tile_counts,
                                  D3D12_TILE_MAPPING_FLAGS flags) = 0;
  // Returns at once. Descriptors are read, and buffers of upload heaps, until a fence signalled
  // afterwards is reached.
  virtual void ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) = 0;
  // The fence reaches `value` when the lists submitted before this call have finished. It
  // therefore comes after ExecuteCommandLists, with a value greater than the last.
  virtual HRESULT Signal(ID3D12Fence* fence, UINT64 value) = 0;

 protected:
  ~ID3D12CommandQueue() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12CommandQueue> = MakeInterfaceId(112);

struct ID3D12Device : ID3D12Object {
  // As in the other creating calls, `id` names the interface wanted and the object comes back with
  // a reference that the caller has to release.
  virtual HRESULT CreateCommandQueue(const D3D12_COMMAND_QUEUE_DESC* desc, REFIID id,
                                     void** queue) = 0;
  virtual HRESULT CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE type, REFIID id,
                                         void** allocator) = 0;
  // Open for recording.
  virtual HRESULT CreateCommandList(UINT node_mask, D3D12_COMMAND_LIST_TYPE type,
                                    ID3D12CommandAllocator* allocator,
                                    ID3D12PipelineState* initial_state, REFIID id, void** list) = 0;
  virtual HRESULT CreateFence(UINT64 initial_value, D3D12_FENCE_FLAGS flags, REFIID id,
                              void** fence) = 0;

  // `size` is that of the structure that belongs to `feature`. The call may read the structure as
  // well as fill it, so its input fields have to be set beforehand.
  virtual HRESULT CheckFeatureSupport(D3D12_FEATURE feature, void* data, UINT size) = 0;
  virtual HRESULT GetDeviceRemovedReason() = 0;  // S_OK while it is there

  // Zeroed unless the heap flags say otherwise.
  virtual HRESULT CreateCommittedResource(const D3D12_HEAP_PROPERTIES* heap_properties,
                                          D3D12_HEAP_FLAGS heap_flags,
                                          const D3D12_RESOURCE_DESC* desc,
                                          D3D12_RESOURCE_STATES initial_state,
                                          const D3D12_CLEAR_VALUE* optimized_clear_value, REFIID id,
                                          void** resource) = 0;
  // Both need tiled resources. Only buffers can be reserved, and only default heaps hold their
  // tiles.
  virtual HRESULT CreateReservedResource(const D3D12_RESOURCE_DESC* desc,
                                         D3D12_RESOURCE_STATES initial_state,
                                         const D3D12_CLEAR_VALUE* optimized_clear_value, REFIID id,
                                         void** resource) = 0;
  virtual HRESULT CreateHeap(const D3D12_HEAP_DESC* desc, REFIID id, void** heap) = 0;
  // For several descriptions the answer is one size with all of them placed in order, each at its
  // alignment. The sum of the single sizes can differ from it.
  virtual D3D12_RESOURCE_ALLOCATION_INFO GetResourceAllocationInfo(
      UINT visible_mask, UINT count, const D3D12_RESOURCE_DESC* descs) = 0;
  // Computes a layout without touching a resource; outputs that are not wanted may be null. For
  // 100 by 50 texels of 4 bytes the row size is 400, the pitch 512 and the count 50, and the total
  // is 49 * 512 + 400 = 25488, since the last row is not padded.
  virtual void GetCopyableFootprints(const D3D12_RESOURCE_DESC* desc, UINT first_subresource,
                                     UINT count, UINT64 base_offset,
                                     D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts, UINT* row_counts,
                                     UINT64* row_sizes, UINT64* total_size) = 0;

  virtual HRESULT CreateDescriptorHeap(const D3D12_DESCRIPTOR_HEAP_DESC* desc, REFIID id,
                                       void** heap) = 0;
  // Depends on the type and the device, so ask for it rather than assume one step for all heaps.
  virtual UINT GetDescriptorHandleIncrementSize(D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;
  virtual void CreateConstantBufferView(const D3D12_CONSTANT_BUFFER_VIEW_DESC* desc,
                                        D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  // Views of no resource read 0, or what their component mapping says, and write nothing.
  virtual void CreateShaderResourceView(ID3D12Resource* resource,
                                        const D3D12_SHADER_RESOURCE_VIEW_DESC* desc,
                                        D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  virtual void CreateUnorderedAccessView(ID3D12Resource* resource, ID3D12Resource* counter_resource,
                                         const D3D12_UNORDERED_ACCESS_VIEW_DESC* desc,
                                         D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  // Without a description the view takes the format of the resource and its first mip. A typeless
  // resource gives no usable format, so it needs one.
  virtual void CreateRenderTargetView(ID3D12Resource* resource,
                                      const D3D12_RENDER_TARGET_VIEW_DESC* desc,
                                      D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  virtual void CreateDepthStencilView(ID3D12Resource* resource,
                                      const D3D12_DEPTH_STENCIL_VIEW_DESC* desc,
                                      D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  virtual void CreateSampler(const D3D12_SAMPLER_DESC* desc,
                             D3D12_CPU_DESCRIPTOR_HANDLE destination) = 0;
  // Copies a run of `count` descriptors from one place to another, both in heaps of `type`. The
  // source heap should not be shader-visible, so callers build views in a plain heap and copy them
  // to the visible one.
  virtual void CopyDescriptorsSimple(UINT count, D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                     D3D12_CPU_DESCRIPTOR_HANDLE source,
                                     D3D12_DESCRIPTOR_HEAP_TYPE type) = 0;

  // `blob` and `size` are the contents of the blob that D3D12SerializeRootSignature returns, not
  // the blob object.
  virtual HRESULT CreateRootSignature(UINT node_mask, const void* blob, SIZE_T size, REFIID id,
                                      void** root_signature) = 0;
  virtual HRESULT CreateGraphicsPipelineState(const D3D12_GRAPHICS_PIPELINE_STATE_DESC* desc,
                                              REFIID id, void** pipeline) = 0;
  virtual HRESULT CreateComputePipelineState(const D3D12_COMPUTE_PIPELINE_STATE_DESC* desc,
                                             REFIID id, void** pipeline) = 0;
  virtual HRESULT CreateQueryHeap(const D3D12_QUERY_HEAP_DESC* desc, REFIID id, void** heap) = 0;

 protected:
  ~ID3D12Device() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12Device> = MakeInterfaceId(113);

// A null adapter is the first one. Without `device` the call only tells whether it would succeed,
// by S_FALSE.
HRESULT D3D12CreateDevice(IUnknown* adapter, D3D_FEATURE_LEVEL minimum_feature_level, REFIID id,
                          void** device);
// Turns the description into bytes for CreateRootSignature, and needs no device. On failure
// `error` may hold a text, or stay null, so test it before use. Both blobs are the caller's to
// release.
HRESULT D3D12SerializeRootSignature(const D3D12_ROOT_SIGNATURE_DESC* desc,
                                    D3D_ROOT_SIGNATURE_VERSION version, ID3DBlob** blob,
                                    ID3DBlob** error);

// Debugging aids. None is available: D3D12GetDebugInterface and the device answer E_NOINTERFACE.

HRESULT D3D12GetDebugInterface(REFIID id, void** debug);

struct ID3D12Debug : IUnknown {
  virtual void EnableDebugLayer() = 0;

 protected:
  ~ID3D12Debug() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12Debug> = MakeInterfaceId(120);

// The lowest number is the most severe, so a test for errors and worse is <= 1.
enum D3D12_MESSAGE_SEVERITY : UINT {
  D3D12_MESSAGE_SEVERITY_CORRUPTION = 0,
  D3D12_MESSAGE_SEVERITY_ERROR = 1,
  D3D12_MESSAGE_SEVERITY_WARNING = 2,
  D3D12_MESSAGE_SEVERITY_INFO = 3,
};
using D3D12_MESSAGE_ID = UINT;

// Three pairs of count and array. A count of 0 leaves that property out of the filter.
struct D3D12_INFO_QUEUE_FILTER_DESC {
  UINT NumCategories;
  UINT* pCategoryList;
  UINT NumSeverities;
  D3D12_MESSAGE_SEVERITY* pSeverityList;
  UINT NumIDs;
  D3D12_MESSAGE_ID* pIDList;
};
struct D3D12_INFO_QUEUE_FILTER {
  D3D12_INFO_QUEUE_FILTER_DESC AllowList;
  D3D12_INFO_QUEUE_FILTER_DESC DenyList;
};

struct ID3D12InfoQueue : IUnknown {
  virtual HRESULT PushStorageFilter(D3D12_INFO_QUEUE_FILTER* filter) = 0;
  virtual HRESULT SetBreakOnSeverity(D3D12_MESSAGE_SEVERITY severity, BOOL enable) = 0;

 protected:
  ~ID3D12InfoQueue() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12InfoQueue> = MakeInterfaceId(121);

enum D3D12_DRED_ENABLEMENT : UINT { D3D12_DRED_ENABLEMENT_FORCED_ON = 2 };

struct ID3D12DeviceRemovedExtendedDataSettings : IUnknown {
  virtual void SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT enablement) = 0;
  virtual void SetPageFaultEnablement(D3D12_DRED_ENABLEMENT enablement) = 0;

 protected:
  ~ID3D12DeviceRemovedExtendedDataSettings() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12DeviceRemovedExtendedDataSettings> =
    MakeInterfaceId(122);

using D3D12_AUTO_BREADCRUMB_OP = UINT;
// A linked list that ends in null. `*pLastBreadcrumbValue` is the number of operations finished:
// with 6 of a BreadcrumbCount of 10, entries 0 to 5 of pCommandHistory were done and entry 6 is
// where to look.
struct D3D12_AUTO_BREADCRUMB_NODE {
  UINT BreadcrumbCount;
  const UINT* pLastBreadcrumbValue;
  const D3D12_AUTO_BREADCRUMB_OP* pCommandHistory;
  const D3D12_AUTO_BREADCRUMB_NODE* pNext;
};
struct D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT {
  const D3D12_AUTO_BREADCRUMB_NODE* pHeadAutoBreadcrumbNode;
};
struct D3D12_DRED_PAGE_FAULT_OUTPUT {
  D3D12_GPU_VIRTUAL_ADDRESS PageFaultVA;
};

// Meant to be asked for after a removal, so callers have to expect failure at each step: first in
// getting the interface, then from the HRESULT of either call, before they use the output.
struct ID3D12DeviceRemovedExtendedData : IUnknown {
  virtual HRESULT GetAutoBreadcrumbsOutput(D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT* output) = 0;
  virtual HRESULT GetPageFaultAllocationOutput(D3D12_DRED_PAGE_FAULT_OUTPUT* output) = 0;

 protected:
  ~ID3D12DeviceRemovedExtendedData() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<ID3D12DeviceRemovedExtendedData> = MakeInterfaceId(123);
