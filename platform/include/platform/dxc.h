// The interfaces of the shader compiler's libraries, which only debugging needs: they turn a shader
// into DXIL, and that into text. A host need not have the libraries, and this one has none.
#pragma once

#include <cstdint>
#include <cstdlib>

#include "platform/com.h"

inline constexpr GUID CLSID_DxbcConverter = platform::MakeInterfaceId(200);
inline constexpr GUID CLSID_DxcUtils = platform::MakeInterfaceId(201);
inline constexpr GUID CLSID_DxcCompiler = platform::MakeInterfaceId(202);

inline constexpr uint32_t DXC_CP_ACP = 0;

// For the memory that IDxbcConverter hands out.
inline void CoTaskMemFree(LPVOID memory) { std::free(memory); }

struct IDxcBlob : ID3DBlob {
 protected:
  ~IDxcBlob() = default;
};

struct IDxcBlobEncoding : IDxcBlob {
 protected:
  ~IDxcBlobEncoding() = default;
};

struct IDxcBlobUtf8 : IDxcBlobEncoding {
  virtual LPCSTR GetStringPointer() = 0;

 protected:
  ~IDxcBlobUtf8() = default;
};

struct IDxbcConverter : IUnknown {
  virtual HRESULT Convert(LPCVOID dxbc, uint32_t dxbc_size, LPCWSTR extra_options, LPVOID* dxil,
                          uint32_t* dxil_size, LPWSTR* diagnostics) = 0;

 protected:
  ~IDxbcConverter() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDxbcConverter> = MakeInterfaceId(203);

struct IDxcUtils : IUnknown {
  // The blob borrows the bytes.
  virtual HRESULT CreateBlobFromPinned(LPCVOID bytes, uint32_t size, uint32_t code_page,
                                       IDxcBlobEncoding** blob) = 0;
  virtual HRESULT GetBlobAsUtf8(IDxcBlob* blob, IDxcBlobUtf8** text) = 0;

 protected:
  ~IDxcUtils() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDxcUtils> = MakeInterfaceId(204);

struct IDxcCompiler : IUnknown {
  virtual HRESULT Disassemble(IDxcBlob* program, IDxcBlobEncoding** disassembly) = 0;

 protected:
  ~IDxcCompiler() = default;
};
template <>
inline constexpr IID platform::kInterfaceId<IDxcCompiler> = MakeInterfaceId(205);

// What D3DDisassemble can add to its text.
inline constexpr UINT D3D_DISASM_ENABLE_INSTRUCTION_NUMBERING = 0x04;
inline constexpr UINT D3D_DISASM_ENABLE_INSTRUCTION_OFFSET = 0x20;
