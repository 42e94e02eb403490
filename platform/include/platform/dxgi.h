// Adapters, outputs and swap chains.
#pragma once

#include "platform/com.h"
#include "platform/presentation_surface.h"
#include "platform/types.h"

// A success code: its top bit is clear, so the value is positive and a test for failure lets it
// through. Whoever wants to notice a hidden window has to compare with it by name.
inline constexpr HRESULT DXGI_STATUS_OCCLUDED = 0x087A0001;
// From here on the top bit is set. The cast turns 0x887A0001 into the negative number -2005270527,
// and a negative HRESULT is what tests for failure look for.
inline constexpr HRESULT DXGI_ERROR_INVALID_CALL = static_cast<HRESULT>(0x887A0001);
// Also the regular end of an enumeration: a loop over adapters or outputs counts up from 0 until
// it gets this.
inline constexpr HRESULT DXGI_ERROR_NOT_FOUND = static_cast<HRESULT>(0x887A0002);
inline constexpr HRESULT DXGI_ERROR_UNSUPPORTED = static_cast<HRESULT>(0x887A0004);
// This and the codes after it mean that the device is lost. Repeating the call does not help; the
// device and what was made from it have to be created anew.
inline constexpr HRESULT DXGI_ERROR_DEVICE_REMOVED = static_cast<HRESULT>(0x887A0005);
inline constexpr HRESULT DXGI_ERROR_DEVICE_HUNG = static_cast<HRESULT>(0x887A0006);
inline constexpr HRESULT DXGI_ERROR_DEVICE_RESET = static_cast<HRESULT>(0x887A0007);
inline constexpr HRESULT DXGI_ERROR_DRIVER_INTERNAL_ERROR = static_cast<HRESULT>(0x887A0020);

// The numbers are those of DXGI and have gaps: 65 is followed by 68, 87 by 90 and 91 by 115. A
// table indexed by format needs 116 entries and an answer for the holes.
enum DXGI_FORMAT : UINT {
  DXGI_FORMAT_UNKNOWN = 0,
  DXGI_FORMAT_R32G32B32A32_TYPELESS = 1,
  DXGI_FORMAT_R32G32B32A32_FLOAT = 2,
  DXGI_FORMAT_R32G32B32A32_UINT = 3,
  DXGI_FORMAT_R32G32B32A32_SINT = 4,
  DXGI_FORMAT_R32G32B32_TYPELESS = 5,
  DXGI_FORMAT_R32G32B32_FLOAT = 6,
  DXGI_FORMAT_R32G32B32_UINT = 7,
  DXGI_FORMAT_R32G32B32_SINT = 8,
  DXGI_FORMAT_R16G16B16A16_TYPELESS = 9,
  DXGI_FORMAT_R16G16B16A16_FLOAT = 10,
  DXGI_FORMAT_R16G16B16A16_UNORM = 11,
  DXGI_FORMAT_R16G16B16A16_UINT = 12,
  DXGI_FORMAT_R16G16B16A16_SNORM = 13,
  DXGI_FORMAT_R16G16B16A16_SINT = 14,
  DXGI_FORMAT_R32G32_TYPELESS = 15,
  DXGI_FORMAT_R32G32_FLOAT = 16,
  DXGI_FORMAT_R32G32_UINT = 17,
  DXGI_FORMAT_R32G32_SINT = 18,
  // Four names for one layout of 64 bits: the typeless one is for the resource, the D32 one for
  // the depth view, and the other two let a shader read depth or stencil alone. The 32-bit formats
  // 44 to 47 are divided in the same way.
  DXGI_FORMAT_R32G8X24_TYPELESS = 19,
  DXGI_FORMAT_D32_FLOAT_S8X24_UINT = 20,
  DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS = 21,
  DXGI_FORMAT_X32_TYPELESS_G8X24_UINT = 22,
  DXGI_FORMAT_R10G10B10A2_TYPELESS = 23,
  DXGI_FORMAT_R10G10B10A2_UNORM = 24,
  DXGI_FORMAT_R10G10B10A2_UINT = 25,
  DXGI_FORMAT_R11G11B10_FLOAT = 26,
  DXGI_FORMAT_R8G8B8A8_TYPELESS = 27,
  DXGI_FORMAT_R8G8B8A8_UNORM = 28,
  // The same bits as the format before it, but colours are converted from and to sRGB on access.
  // The distance to the plain format is not constant: 28 and 29 differ by 1, 87 and 91 by 4, so
  // adding 1 does not work for all.
  DXGI_FORMAT_R8G8B8A8_UNORM_SRGB = 29,
  DXGI_FORMAT_R8G8B8A8_UINT = 30,
  DXGI_FORMAT_R8G8B8A8_SNORM = 31,
  DXGI_FORMAT_R8G8B8A8_SINT = 32,
  DXGI_FORMAT_R16G16_TYPELESS = 33,
  DXGI_FORMAT_R16G16_FLOAT = 34,
  DXGI_FORMAT_R16G16_UNORM = 35,
  DXGI_FORMAT_R16G16_UINT = 36,
  DXGI_FORMAT_R16G16_SNORM = 37,
  DXGI_FORMAT_R16G16_SINT = 38,
  DXGI_FORMAT_R32_TYPELESS = 39,
  DXGI_FORMAT_D32_FLOAT = 40,
  DXGI_FORMAT_R32_FLOAT = 41,
  DXGI_FORMAT_R32_UINT = 42,
  DXGI_FORMAT_R32_SINT = 43,
  DXGI_FORMAT_R24G8_TYPELESS = 44,
  DXGI_FORMAT_D24_UNORM_S8_UINT = 45,
  DXGI_FORMAT_R24_UNORM_X8_TYPELESS = 46,
  DXGI_FORMAT_X24_TYPELESS_G8_UINT = 47,
  DXGI_FORMAT_R8G8_TYPELESS = 48,
  DXGI_FORMAT_R8G8_UNORM = 49,
  DXGI_FORMAT_R8G8_UINT = 50,
  DXGI_FORMAT_R8G8_SNORM = 51,
  DXGI_FORMAT_R8G8_SINT = 52,
  DXGI_FORMAT_R16_TYPELESS = 53,
  DXGI_FORMAT_R16_FLOAT = 54,
  DXGI_FORMAT_D16_UNORM = 55,
  DXGI_FORMAT_R16_UNORM = 56,
  DXGI_FORMAT_R16_UINT = 57,
  DXGI_FORMAT_R16_SNORM = 58,
  DXGI_FORMAT_R16_SINT = 59,
  DXGI_FORMAT_R8_TYPELESS = 60,
  DXGI_FORMAT_R8_UNORM = 61,
  DXGI_FORMAT_R8_UINT = 62,
  DXGI_FORMAT_R8_SNORM = 63,
  DXGI_FORMAT_R8_SINT = 64,
  DXGI_FORMAT_A8_UNORM = 65,
  DXGI_FORMAT_R8G8_B8G8_UNORM = 68,
  DXGI_FORMAT_G8R8_G8B8_UNORM = 69,
  // The BC formats store blocks of 4 by 4 pixels, so pitches and sizes count blocks. BC1 and BC4
  // take 8 bytes a block, BC2, BC3 and BC5 take 16: a BC1 image of 256 by 256 has 64 * 64 blocks
  // and 32768 bytes.
  DXGI_FORMAT_BC1_TYPELESS = 70,
  DXGI_FORMAT_BC1_UNORM = 71,
  DXGI_FORMAT_BC1_UNORM_SRGB = 72,
  DXGI_FORMAT_BC2_TYPELESS = 73,
  DXGI_FORMAT_BC2_UNORM = 74,
  DXGI_FORMAT_BC2_UNORM_SRGB = 75,
  DXGI_FORMAT_BC3_TYPELESS = 76,
  DXGI_FORMAT_BC3_UNORM = 77,
  DXGI_FORMAT_BC3_UNORM_SRGB = 78,
  DXGI_FORMAT_BC4_TYPELESS = 79,
  DXGI_FORMAT_BC4_UNORM = 80,
  DXGI_FORMAT_BC4_SNORM = 81,
  DXGI_FORMAT_BC5_TYPELESS = 82,
  DXGI_FORMAT_BC5_UNORM = 83,
  DXGI_FORMAT_BC5_SNORM = 84,
  DXGI_FORMAT_B5G6R5_UNORM = 85,
  DXGI_FORMAT_B5G5R5A1_UNORM = 86,
  DXGI_FORMAT_B8G8R8A8_UNORM = 87,
  DXGI_FORMAT_B8G8R8A8_TYPELESS = 90,
  DXGI_FORMAT_B8G8R8A8_UNORM_SRGB = 91,
  DXGI_FORMAT_B4G4R4A4_UNORM = 115,
};

// Without multisampling this is a Count of 1 and a Quality of 0. A struct that is merely zeroed
// has a Count of 0, which is not valid.
struct DXGI_SAMPLE_DESC {
  UINT Count;
  UINT Quality;
};

// Adapters and outputs

inline constexpr UINT DXGI_ADAPTER_FLAG_NONE = 0;
inline constexpr UINT DXGI_ADAPTER_FLAG_SOFTWARE = 2;

struct DXGI_ADAPTER_DESC {
  WCHAR Description[128];
  UINT VendorId;
  UINT DeviceId;
  UINT SubSysId;
  UINT Revision;
  SIZE_T DedicatedVideoMemory;
  SIZE_T DedicatedSystemMemory;
  SIZE_T SharedSystemMemory;
  LUID AdapterLuid;
};

// The additional field follows the inherited ones, so code that reads a DXGI_ADAPTER_DESC can be
// given this as well.
struct DXGI_ADAPTER_DESC1 : DXGI_ADAPTER_DESC {
  // Bits, to be tested with &. GetDesc has no place for them, so telling a software adapter from a
  // real one takes GetDesc1.
  UINT Flags;
};

// One display; never null for a window.
using HMONITOR = const struct HMONITOR__*;

inline constexpr DWORD MONITOR_DEFAULTTONULL = 0;
HMONITOR MonitorFromWindow(HWND window, DWORD flags);

struct DXGI_OUTPUT_DESC {
  WCHAR DeviceName[32];
  // A place on the whole desktop, so it need not start at 0. Right and bottom lie just outside: a
  // display from 1920 to 3840 is 1920 pixels wide.
  RECT DesktopCoordinates;
  BOOL AttachedToDesktop;
  HMONITOR Monitor;
};

struct IDXGIOutput : IUnknown {
  virtual HRESULT GetDesc(DXGI_OUTPUT_DESC* desc) = 0;
  // Returns at the display's next vertical blank.
  virtual HRESULT WaitForVBlank() = 0;

 protected:
  // Protected and not virtual, here and in the other interfaces: deleting through an interface
  // pointer does not compile, which leaves Release as the way to let go.
  ~IDXGIOutput() = default;
};
// Ties the type to its id, so that code can get the id from the type alone. A number used for two
// interfaces would make them indistinguishable to whoever asks by id.
template <>
inline constexpr IID platform::kInterfaceId<IDXGIOutput> = MakeInterfaceId(20);

struct IDXGIAdapter : IUnknown {
  // The output comes with a reference that the caller has to release.
  virtual HRESULT EnumOutputs(UINT index, IDXGIOutput** output) = 0;
  virtual HRESULT GetDesc(DXGI_ADAPTER_DESC* desc) = 0;

 protected:
  ~IDXGIAdapter() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGIAdapter> = MakeInterfaceId(21);

struct IDXGIAdapter1 : IDXGIAdapter {
  virtual HRESULT GetDesc1(DXGI_ADAPTER_DESC1* desc) = 0;

 protected:
  ~IDXGIAdapter1() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGIAdapter1> = MakeInterfaceId(22);

// Swap chains

using DXGI_USAGE = UINT;
inline constexpr DXGI_USAGE DXGI_USAGE_RENDER_TARGET_OUTPUT = 0x20;

enum DXGI_SCALING : UINT { DXGI_SCALING_STRETCH = 0, DXGI_SCALING_NONE = 1 };
// After Present the contents of a back buffer are undefined with this effect, so each frame has to
// be drawn in full.
enum DXGI_SWAP_EFFECT : UINT { DXGI_SWAP_EFFECT_FLIP_DISCARD = 4 };
enum DXGI_ALPHA_MODE : UINT { DXGI_ALPHA_MODE_UNSPECIFIED = 0, DXGI_ALPHA_MODE_IGNORE = 3 };

// Tearing takes several steps that belong together: CheckFeatureSupport reports it, the swap chain
// is created with this flag, ResizeBuffers gets the flag again, and Present gets
// DXGI_PRESENT_ALLOW_TEARING with a sync interval of 0.
inline constexpr UINT DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING = 0x800;
inline constexpr UINT DXGI_PRESENT_RESTART = 0x4;
inline constexpr UINT DXGI_PRESENT_ALLOW_TEARING = 0x200;
inline constexpr UINT DXGI_MWA_NO_ALT_ENTER = 0x2;

struct DXGI_SWAP_CHAIN_DESC1 {
  UINT Width;
  UINT Height;
  DXGI_FORMAT Format;
  BOOL Stereo;
  DXGI_SAMPLE_DESC SampleDesc;
  DXGI_USAGE BufferUsage;
  UINT BufferCount;
  DXGI_SCALING Scaling;
  DXGI_SWAP_EFFECT SwapEffect;
  DXGI_ALPHA_MODE AlphaMode;
  UINT Flags;
};
// Declared but not defined, so with this header alone a caller can pass a null pointer but cannot
// fill one in.
struct DXGI_SWAP_CHAIN_FULLSCREEN_DESC;

struct IDXGISwapChain1 : IUnknown {
  // An interval of 0 does not wait for the vertical blank. The result needs more than a test for
  // failure, as DXGI_STATUS_OCCLUDED counts as success.
  virtual HRESULT Present(UINT sync_interval, UINT flags) = 0;
  // Adds a reference to the buffer. It has to be released before ResizeBuffers, along with those
  // that others took. `id` must be that of the type `surface` points to, since void** hides a
  // mismatch from the compiler.
  virtual HRESULT GetBuffer(UINT index, REFIID id, void** surface) = 0;
  // Every reference to the buffers has to be given back first. A count of 0 and an unknown format
  // keep what is there.
  virtual HRESULT ResizeBuffers(UINT buffer_count, UINT width, UINT height, DXGI_FORMAT format,
                                UINT flags) = 0;

 protected:
  ~IDXGISwapChain1() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGISwapChain1> = MakeInterfaceId(23);

struct IDXGISwapChain3 : IDXGISwapChain1 {
  // To be asked again after each Present and ResizeBuffers; a counter kept by the caller can drift
  // from it.
  virtual UINT GetCurrentBackBufferIndex() = 0;

 protected:
  ~IDXGISwapChain3() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGISwapChain3> = MakeInterfaceId(24);

// Factories

inline constexpr UINT DXGI_CREATE_FACTORY_DEBUG = 1;

enum DXGI_FEATURE : UINT { DXGI_FEATURE_PRESENT_ALLOW_TEARING = 0 };

struct IDXGIFactory1 : IUnknown {
  virtual HRESULT EnumAdapters(UINT index, IDXGIAdapter** adapter) = 0;
  virtual HRESULT EnumAdapters1(UINT index, IDXGIAdapter1** adapter) = 0;
  // False once the adapters have changed since the factory was made. It goes on listing the old
  // ones, so a new factory is needed to see the new.
  virtual BOOL IsCurrent() = 0;
  virtual HRESULT MakeWindowAssociation(HWND window, UINT flags) = 0;

 protected:
  ~IDXGIFactory1() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGIFactory1> = MakeInterfaceId(25);

struct IDXGIFactory2 : IDXGIFactory1 {
  // `device` is the command queue that draws the frames.
  virtual HRESULT CreateSwapChainForHwnd(IUnknown* device, HWND window,
                                         const DXGI_SWAP_CHAIN_DESC1* desc,
                                         const DXGI_SWAP_CHAIN_FULLSCREEN_DESC* fullscreen_desc,
                                         IDXGIOutput* restrict_to_output,
                                         IDXGISwapChain1** swap_chain) = 0;

 protected:
  ~IDXGIFactory2() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGIFactory2> = MakeInterfaceId(26);

struct IDXGIFactory5 : IDXGIFactory2 {
  // `data` has to fit the feature: for DXGI_FEATURE_PRESENT_ALLOW_TEARING it is a BOOL, and `size`
  // is sizeof(BOOL).
  virtual HRESULT CheckFeatureSupport(DXGI_FEATURE feature, void* data, UINT size) = 0;

 protected:
  ~IDXGIFactory5() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGIFactory5> = MakeInterfaceId(27);

HRESULT CreateDXGIFactory1(REFIID id, void** factory);
HRESULT CreateDXGIFactory2(UINT flags, REFIID id, void** factory);

// Debugging aids. None is available here: DXGIGetDebugInterface1 answers E_NOINTERFACE.

inline constexpr GUID DXGI_DEBUG_ALL = platform::MakeInterfaceId(0x1000);

// Bits that can be combined. DXGI_DEBUG_RLO_ALL is 1 + 2 + 4, so it includes the flag that leaves
// internal objects out of the report.
enum DXGI_DEBUG_RLO_FLAGS : UINT {
  DXGI_DEBUG_RLO_SUMMARY = 1,
  DXGI_DEBUG_RLO_DETAIL = 2,
  DXGI_DEBUG_RLO_IGNORE_INTERNAL = 4,
  DXGI_DEBUG_RLO_ALL = 7,
};

// Ordinals and not bits, with the worst as 0. SetBreakOnSeverity takes one at a time, so stopping
// on all three needs three calls.
enum DXGI_INFO_QUEUE_MESSAGE_SEVERITY : UINT {
  DXGI_INFO_QUEUE_MESSAGE_SEVERITY_CORRUPTION = 0,
  DXGI_INFO_QUEUE_MESSAGE_SEVERITY_ERROR = 1,
  DXGI_INFO_QUEUE_MESSAGE_SEVERITY_WARNING = 2,
};

struct IDXGIDebug : IUnknown {
  virtual HRESULT ReportLiveObjects(GUID producer, DXGI_DEBUG_RLO_FLAGS flags) = 0;

 protected:
  ~IDXGIDebug() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGIDebug> = MakeInterfaceId(30);

struct IDXGIInfoQueue : IUnknown {
  virtual HRESULT SetBreakOnSeverity(GUID producer, DXGI_INFO_QUEUE_MESSAGE_SEVERITY severity,
                                     BOOL enable) = 0;

 protected:
  ~IDXGIInfoQueue() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGIInfoQueue> = MakeInterfaceId(31);

// A graphics debugger that captures frames on request.
struct IDXGraphicsAnalysis : IUnknown {
  // Neither this nor EndCapture reports failure, and each call needs its counterpart.
  virtual void BeginCapture() = 0;
  virtual void EndCapture() = 0;

 protected:
  ~IDXGraphicsAnalysis() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDXGraphicsAnalysis> = MakeInterfaceId(32);

HRESULT DXGIGetDebugInterface1(UINT flags, REFIID id, void** debug);
