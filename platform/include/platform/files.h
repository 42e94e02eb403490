// Host files and folders, and the buffered streams of the run-time library.
//
// Paths are separated by slashes and converted as platform/names.h tells. Looking a file up ignores
// the case of ASCII letters; where names differ in nothing else, the exact one wins.
#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "platform/handle.h"
#include "platform/types.h"

inline constexpr DWORD GENERIC_ALL = 0x10000000;
inline constexpr DWORD GENERIC_EXECUTE = 0x20000000;
inline constexpr DWORD GENERIC_WRITE = 0x40000000;
inline constexpr DWORD GENERIC_READ = 0x80000000;
inline constexpr DWORD FILE_READ_DATA = 0x0001;
inline constexpr DWORD FILE_WRITE_DATA = 0x0002;
inline constexpr DWORD FILE_APPEND_DATA =
    0x0004;  // like FILE_WRITE_DATA: every write names its place

inline constexpr DWORD FILE_SHARE_READ = 1;
inline constexpr DWORD FILE_SHARE_WRITE = 2;

inline constexpr DWORD CREATE_NEW = 1;
inline constexpr DWORD CREATE_ALWAYS = 2;
inline constexpr DWORD OPEN_EXISTING = 3;

inline constexpr DWORD FILE_ATTRIBUTE_DIRECTORY = 0x10;
inline constexpr DWORD FILE_ATTRIBUTE_NORMAL = 0x80;
inline constexpr DWORD FILE_FLAG_BACKUP_SEMANTICS = 0x02000000;  // opens folders too

inline constexpr DWORD FILE_BEGIN = 0;
inline constexpr DWORD FILE_CURRENT = 1;
inline constexpr DWORD FILE_END = 2;

inline constexpr size_t MAX_PATH = 260;

struct OVERLAPPED {
  ULONG_PTR Internal;
  ULONG_PTR InternalHigh;
  DWORD Offset;
  DWORD OffsetHigh;
  HANDLE hEvent;
};

// Sharing is not enforced: whoever may open a file may do so at any time.
HANDLE CreateFileW(LPCWSTR path, DWORD access, DWORD share, LPVOID security, DWORD disposition,
                   DWORD flags_and_attributes, HANDLE template_file);

// With an OVERLAPPED at its offset, else at the file's position. At the end of the file a read
// succeeds with 0 bytes. A buffer that cannot be written is ERROR_NOACCESS, never a short read.
BOOL ReadFile(HANDLE file, LPVOID buffer, DWORD size, DWORD* read, OVERLAPPED* overlapped);
BOOL WriteFile(HANDLE file, LPCVOID buffer, DWORD size, DWORD* written, OVERLAPPED* overlapped);
BOOL SetFilePointerEx(HANDLE file, LARGE_INTEGER distance, LARGE_INTEGER* position, DWORD origin);
BOOL SetEndOfFile(HANDLE file);
BOOL GetFileSizeEx(HANDLE file, LARGE_INTEGER* size);
BOOL FlushFileBuffers(HANDLE file);  // folders too: their names are safe then
// Always the whole file, against others who lock it. On a disk without locks it succeeds.
BOOL LockFile(HANDLE file, DWORD offset_low, DWORD offset_high, DWORD size_low, DWORD size_high);

enum GET_FILEEX_INFO_LEVELS { GetFileExInfoStandard };

struct WIN32_FILE_ATTRIBUTE_DATA {
  DWORD dwFileAttributes;
  FILETIME ftCreationTime;
  FILETIME ftLastAccessTime;
  FILETIME ftLastWriteTime;
  DWORD nFileSizeHigh;
  DWORD nFileSizeLow;
};

struct WIN32_FIND_DATAW : WIN32_FILE_ATTRIBUTE_DATA {
  WCHAR cFileName[MAX_PATH];
};

struct BY_HANDLE_FILE_INFORMATION : WIN32_FILE_ATTRIBUTE_DATA {};

BOOL GetFileAttributesExW(LPCWSTR path, GET_FILEEX_INFO_LEVELS level, LPVOID data);
BOOL GetFileInformationByHandle(HANDLE file, BY_HANDLE_FILE_INFORMATION* information);

// The pattern's last component has to be "*".
HANDLE FindFirstFileW(LPCWSTR pattern, WIN32_FIND_DATAW* data);
BOOL FindNextFileW(HANDLE search, WIN32_FIND_DATAW* data);
BOOL FindClose(HANDLE search);

// The run-time library's streams, with wide names and 64-bit offsets.
FILE* _wfopen(LPCWSTR path, LPCWSTR mode);
int _fseeki64(FILE* file, LONGLONG offset, int origin);
LONGLONG _ftelli64(FILE* file);
int _fileno(FILE* file);
int _chsize_s(int descriptor, LONGLONG size);  // 0 on success

inline constexpr int _LK_UNLCK = 0;
inline constexpr int _LK_LOCK = 1;  // waits for others to unlock it
// That many bytes from the file's position on. 0 on success.
int _locking(int descriptor, int mode, long size);

namespace platform {

// Where the user's documents lie, then where they may have been before the desktop had this folder.
// Empty when the host knows no home.
std::vector<std::u16string> DocumentsFolders();

}  // namespace platform
