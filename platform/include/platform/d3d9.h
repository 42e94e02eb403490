// Direct3D 9Ex, as far as the title's own renderer needs it.
//
// Vertices go through shaders of model 3, or are already transformed (D3DFVF_XYZRHW). There are two
// pools, no multisampling, no stencil or alpha test, and a device is never lost. Any thread may
// call. What is not offered fails with D3DERR_INVALIDCALL, and LastRefusal says why.
#pragma once

#include <string>

#include "platform/com.h"
#include "platform/presentation_surface.h"
#include "platform/types.h"

inline constexpr UINT D3D_SDK_VERSION = 32;
inline constexpr UINT D3DADAPTER_DEFAULT = 0;

inline constexpr HRESULT D3D_OK = S_OK;
inline constexpr HRESULT D3DOK_NOAUTOGEN = 0x0876086F;
inline constexpr HRESULT D3DERR_OUTOFVIDEOMEMORY = static_cast<HRESULT>(0x8876017C);
inline constexpr HRESULT D3DERR_NOTFOUND = static_cast<HRESULT>(0x88760866);
inline constexpr HRESULT D3DERR_NOTAVAILABLE = static_cast<HRESULT>(0x8876086A);
inline constexpr HRESULT D3DERR_INVALIDCALL = static_cast<HRESULT>(0x8876086C);
inline constexpr HRESULT D3DERR_DEVICEREMOVED = static_cast<HRESULT>(0x88760870);

constexpr DWORD MAKEFOURCC(char a, char b, char c, char d) {
  return DWORD(BYTE(a)) | DWORD(BYTE(b)) << 8 | DWORD(BYTE(c)) << 16 | DWORD(BYTE(d)) << 24;
}

using D3DCOLOR = DWORD;
constexpr D3DCOLOR D3DCOLOR_ARGB(DWORD a, DWORD r, DWORD g, DWORD b) {
  return (a & 0xFF) << 24 | (r & 0xFF) << 16 | (g & 0xFF) << 8 | (b & 0xFF);
}

// --- Resources ---

enum D3DFORMAT : DWORD {
  D3DFMT_UNKNOWN = 0,
  D3DFMT_A8R8G8B8 = 21,
  D3DFMT_X8R8G8B8 = 22,  // the display's
  D3DFMT_R5G6B5 = 23,
  D3DFMT_A1R5G5B5 = 25,
  D3DFMT_A4R4G4B4 = 26,
  D3DFMT_L8 = 50,
  D3DFMT_A8L8 = 51,
  D3DFMT_D24S8 = 75,
  D3DFMT_INDEX16 = 101,
  D3DFMT_INDEX32 = 102,
  D3DFMT_R16F = 111,
  D3DFMT_G16R16F = 112,
  D3DFMT_A16B16G16R16F = 113,
  D3DFMT_R32F = 114,
  D3DFMT_DXT1 = MAKEFOURCC('D', 'X', 'T', '1'),
  D3DFMT_DXT3 = MAKEFOURCC('D', 'X', 'T', '3'),
  D3DFMT_DXT5 = MAKEFOURCC('D', 'X', 'T', '5'),
  D3DFMT_INTZ = MAKEFOURCC('I', 'N', 'T', 'Z'),  // depth and stencil whose depth can be sampled
};

enum D3DRESOURCETYPE : DWORD {
  D3DRTYPE_SURFACE = 1,
  D3DRTYPE_TEXTURE = 3,
  D3DRTYPE_VOLUMETEXTURE = 4,
  D3DRTYPE_CUBETEXTURE = 5,
};

enum D3DPOOL : DWORD { D3DPOOL_DEFAULT = 0, D3DPOOL_SYSTEMMEM = 2 };
enum D3DMULTISAMPLE_TYPE : DWORD { D3DMULTISAMPLE_NONE = 0 };

enum D3DCUBEMAP_FACES : DWORD {
  D3DCUBEMAP_FACE_POSITIVE_X = 0,
  D3DCUBEMAP_FACE_NEGATIVE_X = 1,
  D3DCUBEMAP_FACE_POSITIVE_Y = 2,
  D3DCUBEMAP_FACE_NEGATIVE_Y = 3,
  D3DCUBEMAP_FACE_POSITIVE_Z = 4,
  D3DCUBEMAP_FACE_NEGATIVE_Z = 5,
};

inline constexpr DWORD D3DUSAGE_RENDERTARGET = 0x1;
inline constexpr DWORD D3DUSAGE_DEPTHSTENCIL = 0x2;
inline constexpr DWORD D3DUSAGE_WRITEONLY = 0x8;
inline constexpr DWORD D3DUSAGE_DYNAMIC = 0x200;  // of buffers
inline constexpr DWORD D3DUSAGE_AUTOGENMIPMAP = 0x400;

inline constexpr DWORD D3DLOCK_READONLY = 0x10;
inline constexpr DWORD D3DLOCK_NOOVERWRITE = 0x1000;
inline constexpr DWORD D3DLOCK_DISCARD = 0x2000;

struct D3DSURFACE_DESC {
  D3DFORMAT Format;
  D3DRESOURCETYPE Type;
  DWORD Usage;
  D3DPOOL Pool;
  D3DMULTISAMPLE_TYPE MultiSampleType;
  DWORD MultiSampleQuality;
  UINT Width;
  UINT Height;
};

// Pitches are in bytes; a row of a compressed format is one of blocks.
struct D3DLOCKED_RECT {
  INT Pitch;
  void* pBits;
};

struct D3DLOCKED_BOX {
  INT RowPitch;
  INT SlicePitch;
  void* pBits;
};

// --- Vertices ---

enum D3DPRIMITIVETYPE : DWORD {
  D3DPT_POINTLIST = 1,
  D3DPT_LINELIST = 2,
  D3DPT_LINESTRIP = 3,
  D3DPT_TRIANGLELIST = 4,
  D3DPT_TRIANGLESTRIP = 5,
  D3DPT_TRIANGLEFAN = 6,
};

enum D3DDECLTYPE : BYTE {
  D3DDECLTYPE_FLOAT1 = 0,
  D3DDECLTYPE_FLOAT2 = 1,
  D3DDECLTYPE_FLOAT3 = 2,
  D3DDECLTYPE_FLOAT4 = 3,
  D3DDECLTYPE_D3DCOLOR = 4,
  D3DDECLTYPE_UBYTE4 = 5,
  D3DDECLTYPE_SHORT2 = 6,
  D3DDECLTYPE_SHORT4 = 7,
  D3DDECLTYPE_UBYTE4N = 8,
  D3DDECLTYPE_SHORT2N = 9,
  D3DDECLTYPE_SHORT4N = 10,
  D3DDECLTYPE_USHORT2N = 11,
  D3DDECLTYPE_USHORT4N = 12,
  D3DDECLTYPE_FLOAT16_2 = 15,
  D3DDECLTYPE_FLOAT16_4 = 16,
  D3DDECLTYPE_UNUSED = 17,
};

enum D3DDECLMETHOD : BYTE { D3DDECLMETHOD_DEFAULT = 0 };

enum D3DDECLUSAGE : BYTE {
  D3DDECLUSAGE_POSITION = 0,
  D3DDECLUSAGE_BLENDWEIGHT = 1,
  D3DDECLUSAGE_BLENDINDICES = 2,
  D3DDECLUSAGE_NORMAL = 3,
  D3DDECLUSAGE_PSIZE = 4,
  D3DDECLUSAGE_TEXCOORD = 5,
  D3DDECLUSAGE_TANGENT = 6,
  D3DDECLUSAGE_BINORMAL = 7,
  D3DDECLUSAGE_TESSFACTOR = 8,
  D3DDECLUSAGE_POSITIONT = 9,
  D3DDECLUSAGE_COLOR = 10,
  D3DDECLUSAGE_FOG = 11,
  D3DDECLUSAGE_DEPTH = 12,
  D3DDECLUSAGE_SAMPLE = 13,
};

struct D3DVERTEXELEMENT9 {
  WORD Stream;  // 0 to 15
  WORD Offset;
  BYTE Type;
  BYTE Method;
  BYTE Usage;
  BYTE UsageIndex;
};
constexpr D3DVERTEXELEMENT9 D3DDECL_END() { return {0xFF, 0, D3DDECLTYPE_UNUSED, 0, 0, 0}; }

// Only the two together: vertices in pixels with one pair of texture coordinates.
inline constexpr DWORD D3DFVF_XYZRHW = 0x004;
inline constexpr DWORD D3DFVF_TEX1 = 0x100;

// --- States ---

enum D3DRENDERSTATETYPE : DWORD {
  D3DRS_ZENABLE = 7,
  D3DRS_FILLMODE = 8,
  D3DRS_ZWRITEENABLE = 14,
  D3DRS_ALPHATESTENABLE = 15,  // only FALSE
  D3DRS_SRCBLEND = 19,
  D3DRS_DESTBLEND = 20,
  D3DRS_CULLMODE = 22,
  D3DRS_ZFUNC = 23,
  D3DRS_ALPHABLENDENABLE = 27,
  D3DRS_STENCILENABLE = 52,      // only FALSE
  D3DRS_COLORWRITEENABLE = 168,  // of target 0; the others are written whole
  D3DRS_BLENDOP = 171,
  D3DRS_SCISSORTESTENABLE = 174,
  D3DRS_SRGBWRITEENABLE = 194,
  D3DRS_SEPARATEALPHABLENDENABLE = 206,
  D3DRS_SRCBLENDALPHA = 207,
  D3DRS_DESTBLENDALPHA = 208,
  D3DRS_BLENDOPALPHA = 209,
};

enum D3DZBUFFERTYPE : DWORD { D3DZB_FALSE = 0, D3DZB_TRUE = 1 };
enum D3DFILLMODE : DWORD { D3DFILL_WIREFRAME = 2, D3DFILL_SOLID = 3 };
enum D3DCULL : DWORD { D3DCULL_NONE = 1, D3DCULL_CW = 2, D3DCULL_CCW = 3 };

enum D3DCMPFUNC : DWORD {
  D3DCMP_NEVER = 1,
  D3DCMP_LESS = 2,
  D3DCMP_EQUAL = 3,
  D3DCMP_LESSEQUAL = 4,
  D3DCMP_GREATER = 5,
  D3DCMP_NOTEQUAL = 6,
  D3DCMP_GREATEREQUAL = 7,
  D3DCMP_ALWAYS = 8,
};

enum D3DBLEND : DWORD {
  D3DBLEND_ZERO = 1,
  D3DBLEND_ONE = 2,
  D3DBLEND_SRCCOLOR = 3,
  D3DBLEND_INVSRCCOLOR = 4,
  D3DBLEND_SRCALPHA = 5,
  D3DBLEND_INVSRCALPHA = 6,
  D3DBLEND_DESTALPHA = 7,
  D3DBLEND_INVDESTALPHA = 8,
  D3DBLEND_DESTCOLOR = 9,
  D3DBLEND_INVDESTCOLOR = 10,
  D3DBLEND_SRCALPHASAT = 11,
  D3DBLEND_BLENDFACTOR = 14,  // white
  D3DBLEND_INVBLENDFACTOR = 15,
};

enum D3DBLENDOP : DWORD {
  D3DBLENDOP_ADD = 1,
  D3DBLENDOP_SUBTRACT = 2,
  D3DBLENDOP_REVSUBTRACT = 3,
  D3DBLENDOP_MIN = 4,
  D3DBLENDOP_MAX = 5,
};

inline constexpr DWORD D3DCOLORWRITEENABLE_RED = 0x1;
inline constexpr DWORD D3DCOLORWRITEENABLE_GREEN = 0x2;
inline constexpr DWORD D3DCOLORWRITEENABLE_BLUE = 0x4;
inline constexpr DWORD D3DCOLORWRITEENABLE_ALPHA = 0x8;

// Pixel shaders have the samplers 0 to 15, vertex shaders this one and the next three.
inline constexpr DWORD D3DVERTEXTEXTURESAMPLER0 = 257;

enum D3DSAMPLERSTATETYPE : DWORD {
  D3DSAMP_ADDRESSU = 1,
  D3DSAMP_ADDRESSV = 2,
  D3DSAMP_ADDRESSW = 3,
  D3DSAMP_MAGFILTER = 5,
  D3DSAMP_MINFILTER = 6,
  D3DSAMP_MIPFILTER = 7,
  D3DSAMP_MAXMIPLEVEL = 9,  // the largest level that is read
  D3DSAMP_MAXANISOTROPY = 10,
  D3DSAMP_SRGBTEXTURE = 11,
};

enum D3DTEXTUREADDRESS : DWORD {
  D3DTADDRESS_WRAP = 1,
  D3DTADDRESS_MIRROR = 2,
  D3DTADDRESS_CLAMP = 3,
  D3DTADDRESS_BORDER = 4,  // transparent black
  D3DTADDRESS_MIRRORONCE = 5,
};

enum D3DTEXTUREFILTERTYPE : DWORD {
  D3DTEXF_NONE = 0,
  D3DTEXF_POINT = 1,
  D3DTEXF_LINEAR = 2,
  D3DTEXF_ANISOTROPIC = 3,
};

struct D3DVIEWPORT9 {
  DWORD X;
  DWORD Y;
  DWORD Width;
  DWORD Height;
  float MinZ;
  float MaxZ;
};

struct D3DRECT {
  LONG x1;
  LONG y1;
  LONG x2;
  LONG y2;
};

inline constexpr DWORD D3DCLEAR_TARGET = 0x1;
inline constexpr DWORD D3DCLEAR_ZBUFFER = 0x2;
inline constexpr DWORD D3DCLEAR_STENCIL = 0x4;

enum D3DQUERYTYPE : DWORD { D3DQUERYTYPE_OCCLUSION = 9 };
inline constexpr DWORD D3DISSUE_END = 0x1;
inline constexpr DWORD D3DISSUE_BEGIN = 0x2;
inline constexpr DWORD D3DGETDATA_FLUSH = 0x1;

// --- Devices ---

enum D3DDEVTYPE : DWORD { D3DDEVTYPE_HAL = 1 };
enum D3DSWAPEFFECT : DWORD { D3DSWAPEFFECT_DISCARD = 1 };
enum D3DBACKBUFFER_TYPE : DWORD { D3DBACKBUFFER_TYPE_MONO = 0 };

inline constexpr DWORD D3DCREATE_FPU_PRESERVE = 0x02;
inline constexpr DWORD D3DCREATE_MULTITHREADED = 0x04;
inline constexpr DWORD D3DCREATE_HARDWARE_VERTEXPROCESSING = 0x40;
inline constexpr UINT D3DPRESENT_INTERVAL_IMMEDIATE = 0x80000000;
inline constexpr DWORD D3DPTFILTERCAPS_MINFANISOTROPIC = 0x400;

struct D3DPRESENT_PARAMETERS {
  UINT BackBufferWidth;
  UINT BackBufferHeight;
  D3DFORMAT BackBufferFormat;
  UINT BackBufferCount;
  D3DMULTISAMPLE_TYPE MultiSampleType;
  DWORD MultiSampleQuality;
  D3DSWAPEFFECT SwapEffect;
  HWND hDeviceWindow;  // without this and a focus window, frames stay in the back buffer
  BOOL Windowed;
  BOOL EnableAutoDepthStencil;
  D3DFORMAT AutoDepthStencilFormat;
  DWORD Flags;
  UINT FullScreen_RefreshRateInHz;
  UINT PresentationInterval;
};

struct D3DDEVICE_CREATION_PARAMETERS {
  UINT AdapterOrdinal;
  D3DDEVTYPE DeviceType;
  HWND hFocusWindow;
  DWORD BehaviorFlags;
};

// These records have only the members that anybody reads.
struct D3DDISPLAYMODE {
  D3DFORMAT Format;
};

struct D3DCAPS9 {
  DWORD TextureFilterCaps;
  DWORD MaxAnisotropy;
};

// For parameters that have to be null.
struct D3DBOX;
struct D3DDISPLAYMODEEX;
struct D3D_SHADER_MACRO;
struct ID3DInclude;
struct RGNDATA;

// --- Interfaces ---
//
// Getters add a reference, and the device holds one of whatever is set on it. Locks take a whole
// level (a null rectangle or box), and only system memory and buffers can be locked.

struct IDirect3DSurface9 : IUnknown {
  virtual HRESULT GetDesc(D3DSURFACE_DESC* desc) = 0;
  virtual HRESULT LockRect(D3DLOCKED_RECT* locked, const RECT* rectangle, DWORD flags) = 0;
  virtual HRESULT UnlockRect() = 0;

 protected:
  ~IDirect3DSurface9() = default;
};

struct IDirect3DBaseTexture9 : IUnknown {
  virtual D3DRESOURCETYPE GetType() = 0;
  virtual HRESULT SetAutoGenFilterType(D3DTEXTUREFILTERTYPE filter) = 0;
  virtual void GenerateMipSubLevels() = 0;

 protected:
  ~IDirect3DBaseTexture9() = default;
};

struct IDirect3DTexture9 : IDirect3DBaseTexture9 {
  virtual HRESULT GetLevelDesc(UINT level, D3DSURFACE_DESC* desc) = 0;
  // Always the same object for a level. It shares its references with the texture.
  virtual HRESULT GetSurfaceLevel(UINT level, IDirect3DSurface9** surface) = 0;
  virtual HRESULT LockRect(UINT level, D3DLOCKED_RECT* locked, const RECT* rectangle,
                           DWORD flags) = 0;
  virtual HRESULT UnlockRect(UINT level) = 0;

 protected:
  ~IDirect3DTexture9() = default;
};

struct IDirect3DVolumeTexture9 : IDirect3DBaseTexture9 {
  virtual HRESULT LockBox(UINT level, D3DLOCKED_BOX* locked, const D3DBOX* box, DWORD flags) = 0;
  virtual HRESULT UnlockBox(UINT level) = 0;

 protected:
  ~IDirect3DVolumeTexture9() = default;
};

struct IDirect3DCubeTexture9 : IDirect3DBaseTexture9 {
  virtual HRESULT LockRect(D3DCUBEMAP_FACES face, UINT level, D3DLOCKED_RECT* locked,
                           const RECT* rectangle, DWORD flags) = 0;
  virtual HRESULT UnlockRect(D3DCUBEMAP_FACES face, UINT level) = 0;

 protected:
  ~IDirect3DCubeTexture9() = default;
};

// What is written to a buffer changes no draw that was issued before. A size of 0 locks the rest.
struct IDirect3DVertexBuffer9 : IUnknown {
  virtual HRESULT Lock(UINT offset, UINT size, void** data, DWORD flags) = 0;
  virtual HRESULT Unlock() = 0;

 protected:
  ~IDirect3DVertexBuffer9() = default;
};

struct IDirect3DIndexBuffer9 : IUnknown {
  virtual HRESULT Lock(UINT offset, UINT size, void** data, DWORD flags) = 0;
  virtual HRESULT Unlock() = 0;

 protected:
  ~IDirect3DIndexBuffer9() = default;
};

struct IDirect3DVertexDeclaration9 : IUnknown {
 protected:
  ~IDirect3DVertexDeclaration9() = default;
};

struct IDirect3DVertexShader9 : IUnknown {
 protected:
  ~IDirect3DVertexShader9() = default;
};

struct IDirect3DPixelShader9 : IUnknown {
 protected:
  ~IDirect3DPixelShader9() = default;
};

struct IDirect3DQuery9 : IUnknown {
  virtual HRESULT Issue(DWORD flags) = 0;
  // A DWORD: the pixels that passed the depth test. S_FALSE until they are counted.
  virtual HRESULT GetData(void* data, DWORD size, DWORD flags) = 0;

 protected:
  ~IDirect3DQuery9() = default;
};

struct IDirect3DDevice9Ex;

struct IDirect3D9 : IUnknown {
  virtual HRESULT GetAdapterDisplayMode(UINT adapter, D3DDISPLAYMODE* mode) = 0;
  virtual HRESULT CheckDeviceFormat(UINT adapter, D3DDEVTYPE device_type, D3DFORMAT adapter_format,
                                    DWORD usage, D3DRESOURCETYPE type, D3DFORMAT format) = 0;

 protected:
  ~IDirect3D9() = default;
};

struct IDirect3D9Ex : IDirect3D9 {
  // The window has to outlive the device, and no other swap chain may present to it. A device with
  // a window is made and ends on the window's thread.
  virtual HRESULT CreateDeviceEx(UINT adapter, D3DDEVTYPE device_type, HWND focus_window,
                                 DWORD behavior_flags, D3DPRESENT_PARAMETERS* parameters,
                                 D3DDISPLAYMODEEX* fullscreen_mode,
                                 IDirect3DDevice9Ex** device) = 0;

 protected:
  ~IDirect3D9Ex() = default;
};

struct IDirect3DDevice9Ex : IUnknown {
  virtual HRESULT GetDirect3D(IDirect3D9** direct3d) = 0;
  virtual HRESULT GetCreationParameters(D3DDEVICE_CREATION_PARAMETERS* parameters) = 0;
  virtual HRESULT GetDeviceCaps(D3DCAPS9* caps) = 0;
  virtual UINT GetAvailableTextureMem() = 0;
  virtual HRESULT GetBackBuffer(UINT swap_chain, UINT index, D3DBACKBUFFER_TYPE type,
                                IDirect3DSurface9** surface) = 0;

  // `levels`: 0 for all. `shared` has to be null.
  virtual HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
                                D3DPOOL pool, IDirect3DTexture9** texture, HANDLE* shared) = 0;
  virtual HRESULT CreateVolumeTexture(UINT width, UINT height, UINT depth, UINT levels, DWORD usage,
                                      D3DFORMAT format, D3DPOOL pool,
                                      IDirect3DVolumeTexture9** texture, HANDLE* shared) = 0;
  virtual HRESULT CreateCubeTexture(UINT edge, UINT levels, DWORD usage, D3DFORMAT format,
                                    D3DPOOL pool, IDirect3DCubeTexture9** texture,
                                    HANDLE* shared) = 0;
  virtual HRESULT CreateDepthStencilSurface(UINT width, UINT height, D3DFORMAT format,
                                            D3DMULTISAMPLE_TYPE samples, DWORD quality,
                                            BOOL discard, IDirect3DSurface9** surface,
                                            HANDLE* shared) = 0;
  virtual HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format,
                                              D3DPOOL pool, IDirect3DSurface9** surface,
                                              HANDLE* shared) = 0;
  virtual HRESULT CreateVertexBuffer(UINT size, DWORD usage, DWORD fvf, D3DPOOL pool,
                                     IDirect3DVertexBuffer9** buffer, HANDLE* shared) = 0;
  virtual HRESULT CreateIndexBuffer(UINT size, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                                    IDirect3DIndexBuffer9** buffer, HANDLE* shared) = 0;
  virtual HRESULT CreateVertexDeclaration(const D3DVERTEXELEMENT9* elements,
                                          IDirect3DVertexDeclaration9** declaration) = 0;
  // The tokens are read up to their end token: see shader_tokens.h for those of unknown origin.
  virtual HRESULT CreateVertexShader(const DWORD* tokens, IDirect3DVertexShader9** shader) = 0;
  virtual HRESULT CreatePixelShader(const DWORD* tokens, IDirect3DPixelShader9** shader) = 0;
  virtual HRESULT CreateQuery(D3DQUERYTYPE type, IDirect3DQuery9** query) = 0;

  // Setting target 0 sets the viewport and the scissor rectangle to all of it.
  virtual HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* surface) = 0;
  virtual HRESULT GetRenderTarget(DWORD index, IDirect3DSurface9** surface) = 0;
  virtual HRESULT SetDepthStencilSurface(IDirect3DSurface9* surface) = 0;
  virtual HRESULT GetDepthStencilSurface(IDirect3DSurface9** surface) = 0;
  virtual HRESULT SetViewport(const D3DVIEWPORT9* viewport) = 0;
  virtual HRESULT GetViewport(D3DVIEWPORT9* viewport) = 0;
  virtual HRESULT SetScissorRect(const RECT* rectangle) = 0;

  virtual HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) = 0;
  virtual HRESULT GetRenderState(D3DRENDERSTATETYPE state, DWORD* value) = 0;
  virtual HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) = 0;
  virtual HRESULT SetTexture(DWORD sampler, IDirect3DBaseTexture9* texture) = 0;
  virtual HRESULT SetVertexDeclaration(IDirect3DVertexDeclaration9* declaration) = 0;
  virtual HRESULT SetFVF(DWORD fvf) = 0;
  virtual HRESULT SetStreamSource(UINT stream, IDirect3DVertexBuffer9* buffer, UINT offset,
                                  UINT stride) = 0;
  virtual HRESULT SetIndices(IDirect3DIndexBuffer9* buffer) = 0;
  virtual HRESULT SetVertexShader(IDirect3DVertexShader9* shader) = 0;
  virtual HRESULT SetPixelShader(IDirect3DPixelShader9* shader) = 0;
  // Registers of four floats: 256 and 224.
  virtual HRESULT SetVertexShaderConstantF(UINT first, const float* values, UINT count) = 0;
  virtual HRESULT SetPixelShaderConstantF(UINT first, const float* values, UINT count) = 0;

  // Draws belong into a scene. Pixel centres lie at whole coordinates.
  virtual HRESULT BeginScene() = 0;
  virtual HRESULT EndScene() = 0;
  virtual HRESULT Clear(DWORD count, const D3DRECT* rectangles, DWORD flags, D3DCOLOR color,
                        float depth, DWORD stencil) = 0;
  virtual HRESULT DrawPrimitive(D3DPRIMITIVETYPE type, UINT first_vertex, UINT primitives) = 0;
  virtual HRESULT DrawIndexedPrimitive(D3DPRIMITIVETYPE type, INT base_vertex, UINT min_index,
                                       UINT vertex_count, UINT first_index, UINT primitives) = 0;
  // These two leave stream 0 unset, the second the indices too.
  virtual HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT primitives, const void* vertices,
                                  UINT stride) = 0;
  virtual HRESULT DrawIndexedPrimitiveUP(D3DPRIMITIVETYPE type, UINT min_index, UINT vertex_count,
                                         UINT primitives, const void* indices,
                                         D3DFORMAT index_format, const void* vertices,
                                         UINT stride) = 0;

  virtual HRESULT UpdateTexture(IDirect3DBaseTexture9* source, IDirect3DBaseTexture9* target) = 0;
  virtual HRESULT StretchRect(IDirect3DSurface9* source, const RECT* source_rectangle,
                              IDirect3DSurface9* target, const RECT* target_rectangle,
                              D3DTEXTUREFILTERTYPE filter) = 0;
  // Waits for all that was drawn.
  virtual HRESULT GetRenderTargetData(IDirect3DSurface9* source, IDirect3DSurface9* target) = 0;
  // Takes only nulls and 0. The frame is scaled to the window, and the back buffer keeps it.
  virtual HRESULT PresentEx(const RECT* source_rectangle, const RECT* target_rectangle,
                            HWND window_override, const RGNDATA* dirty_region, DWORD flags) = 0;

 protected:
  ~IDirect3DDevice9Ex() = default;
};

HRESULT Direct3DCreate9Ex(UINT sdk_version, IDirect3D9Ex** direct3d);

// This host has no compiler. It knows the tokens of one program, the ps_2_0 shader that copies the
// red of sampler 0 into all four channels, and fails with a message for every other source.
HRESULT D3DCompile(LPCVOID source, SIZE_T size, LPCSTR source_name, const D3D_SHADER_MACRO* macros,
                   ID3DInclude* include, LPCSTR entry_point, LPCSTR target, UINT flags,
                   UINT effect_flags, ID3DBlob** code, ID3DBlob** errors);

namespace platform {

// Why the last of this thread's calls that failed with D3DERR_INVALIDCALL did so.
const std::string& LastRefusal();

template <>
inline constexpr IID kInterfaceId<IDirect3D9> = MakeInterfaceId(300);
template <>
inline constexpr IID kInterfaceId<IDirect3D9Ex> = MakeInterfaceId(301);
template <>
inline constexpr IID kInterfaceId<IDirect3DDevice9Ex> = MakeInterfaceId(302);
template <>
inline constexpr IID kInterfaceId<IDirect3DSurface9> = MakeInterfaceId(303);
template <>
inline constexpr IID kInterfaceId<IDirect3DBaseTexture9> = MakeInterfaceId(304);
template <>
inline constexpr IID kInterfaceId<IDirect3DTexture9> = MakeInterfaceId(305);
template <>
inline constexpr IID kInterfaceId<IDirect3DVolumeTexture9> = MakeInterfaceId(306);
template <>
inline constexpr IID kInterfaceId<IDirect3DCubeTexture9> = MakeInterfaceId(307);
template <>
inline constexpr IID kInterfaceId<IDirect3DVertexBuffer9> = MakeInterfaceId(308);
template <>
inline constexpr IID kInterfaceId<IDirect3DIndexBuffer9> = MakeInterfaceId(309);
template <>
inline constexpr IID kInterfaceId<IDirect3DVertexDeclaration9> = MakeInterfaceId(310);
template <>
inline constexpr IID kInterfaceId<IDirect3DVertexShader9> = MakeInterfaceId(311);
template <>
inline constexpr IID kInterfaceId<IDirect3DPixelShader9> = MakeInterfaceId(312);
template <>
inline constexpr IID kInterfaceId<IDirect3DQuery9> = MakeInterfaceId(313);

}  // namespace platform
