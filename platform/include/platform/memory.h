// Host pages: reservation, commitment and protection, and views of shared mappings.
//
// Pages of a mapping are committed once for all its views; protection belongs to each view. So a
// page that one view commits becomes usable in the others too, with the access of their mapping.
// Ranges are rounded outwards to whole pages.
#pragma once

#include "platform/types.h"

inline constexpr DWORD PAGE_NOACCESS = 0x01;
inline constexpr DWORD PAGE_READONLY = 0x02;
inline constexpr DWORD PAGE_READWRITE = 0x04;
inline constexpr DWORD PAGE_EXECUTE_READ = 0x20;
inline constexpr DWORD PAGE_EXECUTE_READWRITE = 0x40;

inline constexpr DWORD MEM_COMMIT = 0x1000;
inline constexpr DWORD MEM_RESERVE = 0x2000;
inline constexpr DWORD MEM_DECOMMIT = 0x4000;
inline constexpr DWORD MEM_RELEASE = 0x8000;
inline constexpr DWORD MEM_FREE = 0x10000;

// How the pages of a new mapping begin.
inline constexpr DWORD SEC_RESERVE = 0x04000000;
inline constexpr DWORD SEC_COMMIT = 0x08000000;

inline constexpr DWORD FILE_MAP_WRITE = 0x0002;
inline constexpr DWORD FILE_MAP_READ = 0x0004;
inline constexpr DWORD FILE_MAP_EXECUTE = 0x0020;
inline constexpr DWORD FILE_MAP_ALL_ACCESS = 0x000F001F;

struct SYSTEM_INFO {
  DWORD dwPageSize;
  DWORD dwAllocationGranularity;  // views and reservations begin at its multiples
};

struct MEMORY_BASIC_INFORMATION {
  LPVOID BaseAddress;
  SIZE_T RegionSize;  // of the pages from BaseAddress on that are in the same state
  DWORD State;        // MEM_COMMIT, MEM_RESERVE or MEM_FREE
  DWORD Protect;      // of committed pages, else 0
};

void GetSystemInfo(SYSTEM_INFO* info);

// A committed page may be committed again: it keeps its bytes and takes the new protection.
LPVOID VirtualAlloc(LPVOID address, SIZE_T size, DWORD type, DWORD protect);
// Only private memory can be freed; views are unmapped.
BOOL VirtualFree(LPVOID address, SIZE_T size, DWORD type);
BOOL VirtualProtect(LPVOID address, SIZE_T size, DWORD protect, DWORD* old_protect);
// Knows the memory that these calls made; everything else is free. Takes no lock, so that fault
// handlers can ask it.
SIZE_T VirtualQuery(LPCVOID address, MEMORY_BASIC_INFORMATION* info, SIZE_T info_size);

// Backed by memory when `file` is INVALID_HANDLE_VALUE: the name then labels it. Else by the file,
// which grows to the size when it may be written; a size of 0 is the file's own.
HANDLE CreateFileMappingW(HANDLE file, LPVOID attributes, DWORD protect, DWORD size_high,
                          DWORD size_low, LPCWSTR name);
// Maps exactly at `base`, or anywhere when it is null. A size of 0 reaches to the mapping's end.
LPVOID MapViewOfFileEx(HANDLE mapping, DWORD access, DWORD offset_high, DWORD offset_low,
                       SIZE_T size, LPVOID base);
BOOL UnmapViewOfFile(LPCVOID base);
// Writes the view's changed pages back to their file. A size of 0 reaches to the view's end.
BOOL FlushViewOfFile(LPCVOID base, SIZE_T size);
