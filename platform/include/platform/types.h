// The host interface's base types, in their documented widths.
#pragma once

#include <cstddef>
#include <cstdint>

using BYTE = uint8_t;
using WORD = uint16_t;
using DWORD = uint32_t;
using WCHAR = char16_t;
using INT = int32_t;
using UINT = uint32_t;
using UINT8 = uint8_t;
using UINT16 = uint16_t;
using LONG = int32_t;
using ULONG = uint32_t;
using LONGLONG = int64_t;
using ULONGLONG = uint64_t;
using UINT64 = uint64_t;
using FLOAT = float;
using BOOL = int32_t;
using SIZE_T = size_t;
using ULONG_PTR = uintptr_t;
using DWORD_PTR = uintptr_t;
using HRESULT = int32_t;

using LPVOID = void*;
using LPCVOID = const void*;
using LPCSTR = const char*;
using LPCWSTR = const char16_t*;
using LPWSTR = char16_t*;
using LPDWORD = DWORD*;

// One family for everything that CloseHandle takes.
using HANDLE = void*;
using HMODULE = void*;

// A BOOL is an int32_t, so a value other than 0 and 1 still counts as true in a condition but is
// not equal to TRUE.
inline constexpr BOOL TRUE = 1;
inline constexpr BOOL FALSE = 0;
inline constexpr DWORD INFINITE = 0xFFFFFFFF;
inline constexpr DWORD MAXDWORD = 0xFFFFFFFF;
// Not constexpr like its neighbours, because a reinterpret_cast cannot be part of a constant
// expression. It is not null, so a test for null does not catch it.
inline const HANDLE INVALID_HANDLE_VALUE = reinterpret_cast<HANDLE>(intptr_t{-1});

// Both views share the same 8 bytes, which makes LowPart the low half on little-endian hosts only.
// There, a QuadPart of -2 reads as LowPart 0xFFFFFFFE and HighPart -1.
union LARGE_INTEGER {
  struct {
    DWORD LowPart;
    LONG HighPart;
  };
  LONGLONG QuadPart;
};

struct FILETIME {
  DWORD dwLowDateTime;
  DWORD dwHighDateTime;
};

struct GUID {
  DWORD Data1;
  WORD Data2;
  WORD Data3;
  BYTE Data4[8];

  friend bool operator==(const GUID&, const GUID&) = default;
};

struct LUID {
  DWORD LowPart;
  LONG HighPart;
};

struct POINT {
  LONG x;
  LONG y;
};

struct SIZE {
  LONG cx;
  LONG cy;
};

struct RECT {
  LONG left;
  LONG top;
  LONG right;
  LONG bottom;

  friend bool operator==(const RECT&, const RECT&) = default;
};
