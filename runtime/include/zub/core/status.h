// Results at the guest boundary.
#pragma once

#include <cstdint>

// Status codes of the kernel. From 0x40000000 up they are failures.
using X_STATUS = uint32_t;

// Results of the system library.
using X_RESULT = uint32_t;

// The form that its message apps and a few of its exports answer in. Failures have the top bit.
using X_HRESULT = uint32_t;

// Zero stays zero, so success survives the conversion. Of all else the low 16 bits go under
// 0x80070000: 1168 is 0x490 and becomes 0x80070490. Higher bits are lost, so a value that is an
// X_HRESULT already must not come through here: 0x80004005 would turn into 0x80074005.
constexpr X_HRESULT HResultOf(X_RESULT result) {
  return result ? 0x80070000 | (result & 0xFFFF) : 0;
}

// Meant for X_STATUS alone. The three result types are the same uint32_t, so the compiler accepts
// an X_RESULT too, and X_ERROR_ACCESS_DENIED, being 5, would pass as a success. Compare an
// X_RESULT with X_ERROR_SUCCESS instead.
constexpr bool XSucceeded(X_STATUS status) { return status < 0x40000000; }
constexpr bool XFailed(X_STATUS status) { return !XSucceeded(status); }

inline constexpr X_STATUS X_STATUS_SUCCESS = 0x00000000;
// This and the next three lie below 0x40000000, so XSucceeded is true for them. A caller for whom
// a timeout or a pending operation differs from completion has to compare with the code itself.
inline constexpr X_STATUS X_STATUS_ABANDONED_WAIT_0 = 0x00000080;
inline constexpr X_STATUS X_STATUS_USER_APC = 0x000000C0;
inline constexpr X_STATUS X_STATUS_TIMEOUT = 0x00000102;
inline constexpr X_STATUS X_STATUS_PENDING = 0x00000103;
// The lowest value that XFailed accepts: the comparison is with exactly this number.
inline constexpr X_STATUS X_STATUS_OBJECT_NAME_EXISTS = 0x40000000;
// The codes that begin with 0x8 are warnings in the NT scheme, yet XFailed treats them like the
// 0xC errors below.
inline constexpr X_STATUS X_STATUS_BUFFER_OVERFLOW = 0x80000005;
inline constexpr X_STATUS X_STATUS_NO_MORE_FILES = 0x80000006;
inline constexpr X_STATUS X_STATUS_UNSUCCESSFUL = 0xC0000001;
inline constexpr X_STATUS X_STATUS_NOT_IMPLEMENTED = 0xC0000002;
inline constexpr X_STATUS X_STATUS_INVALID_INFO_CLASS = 0xC0000003;
inline constexpr X_STATUS X_STATUS_INFO_LENGTH_MISMATCH = 0xC0000004;
inline constexpr X_STATUS X_STATUS_ACCESS_VIOLATION = 0xC0000005;
inline constexpr X_STATUS X_STATUS_INVALID_HANDLE = 0xC0000008;
inline constexpr X_STATUS X_STATUS_INVALID_PARAMETER = 0xC000000D;
inline constexpr X_STATUS X_STATUS_NO_SUCH_FILE = 0xC000000F;
inline constexpr X_STATUS X_STATUS_END_OF_FILE = 0xC0000011;
inline constexpr X_STATUS X_STATUS_NO_MEMORY = 0xC0000017;
inline constexpr X_STATUS X_STATUS_ALREADY_COMMITTED = 0xC0000021;
inline constexpr X_STATUS X_STATUS_ACCESS_DENIED = 0xC0000022;
inline constexpr X_STATUS X_STATUS_BUFFER_TOO_SMALL = 0xC0000023;
inline constexpr X_STATUS X_STATUS_OBJECT_TYPE_MISMATCH = 0xC0000024;
inline constexpr X_STATUS X_STATUS_OBJECT_NAME_NOT_FOUND = 0xC0000034;
inline constexpr X_STATUS X_STATUS_OBJECT_NAME_COLLISION = 0xC0000035;
inline constexpr X_STATUS X_STATUS_OBJECT_PATH_NOT_FOUND = 0xC000003A;
inline constexpr X_STATUS X_STATUS_INVALID_PAGE_PROTECTION = 0xC0000045;
inline constexpr X_STATUS X_STATUS_MUTANT_NOT_OWNED = 0xC0000046;
inline constexpr X_STATUS X_STATUS_THREAD_IS_TERMINATING = 0xC000004B;
inline constexpr X_STATUS X_STATUS_PROCEDURE_NOT_FOUND = 0xC000007A;
inline constexpr X_STATUS X_STATUS_INVALID_IMAGE_FORMAT = 0xC000007B;
inline constexpr X_STATUS X_STATUS_DISK_FULL = 0xC000007F;
inline constexpr X_STATUS X_STATUS_MEMORY_NOT_ALLOCATED = 0xC00000A0;
inline constexpr X_STATUS X_STATUS_FILE_IS_A_DIRECTORY = 0xC00000BA;
inline constexpr X_STATUS X_STATUS_INVALID_PARAMETER_1 = 0xC00000EF;
inline constexpr X_STATUS X_STATUS_INVALID_PARAMETER_2 = 0xC00000F0;
inline constexpr X_STATUS X_STATUS_INVALID_PARAMETER_3 = 0xC00000F1;
inline constexpr X_STATUS X_STATUS_DIRECTORY_NOT_EMPTY = 0xC0000101;
inline constexpr X_STATUS X_STATUS_NOT_A_DIRECTORY = 0xC0000103;
inline constexpr X_STATUS X_STATUS_CANCELLED = 0xC0000120;
inline constexpr X_STATUS X_STATUS_SEMAPHORE_LIMIT_EXCEEDED = 0xC000012B;
inline constexpr X_STATUS X_STATUS_DLL_NOT_FOUND = 0xC0000135;
inline constexpr X_STATUS X_STATUS_NOT_FOUND = 0xC0000225;

// Plain numbers in which zero alone is success. Their range overlaps that of the successful
// X_STATUS codes, so a bare number does not tell which kind it is.
inline constexpr X_RESULT X_ERROR_SUCCESS = 0;
inline constexpr X_RESULT X_ERROR_FILE_NOT_FOUND = 2;
inline constexpr X_RESULT X_ERROR_PATH_NOT_FOUND = 3;
inline constexpr X_RESULT X_ERROR_ACCESS_DENIED = 5;
inline constexpr X_RESULT X_ERROR_INVALID_HANDLE = 6;
inline constexpr X_RESULT X_ERROR_NO_MORE_FILES = 18;
inline constexpr X_RESULT X_ERROR_INVALID_PARAMETER = 87;
inline constexpr X_RESULT X_ERROR_DISK_FULL = 112;
inline constexpr X_RESULT X_ERROR_INSUFFICIENT_BUFFER = 122;
inline constexpr X_RESULT X_ERROR_BAD_ARGUMENTS = 160;
inline constexpr X_RESULT X_ERROR_ALREADY_EXISTS = 183;
inline constexpr X_RESULT X_ERROR_IO_INCOMPLETE = 996;
// Not zero, so HResultOf makes a failure of it, 0x800703E5, whereas X_STATUS_PENDING counts as a
// success for XSucceeded.
inline constexpr X_RESULT X_ERROR_IO_PENDING = 997;
inline constexpr X_RESULT X_ERROR_DEVICE_NOT_CONNECTED = 1167;
inline constexpr X_RESULT X_ERROR_NOT_FOUND = 1168;
inline constexpr X_RESULT X_ERROR_CANCELLED = 1223;
inline constexpr X_RESULT X_ERROR_NO_SUCH_USER = 1317;
inline constexpr X_RESULT X_ERROR_FUNCTION_FAILED = 1627;
inline constexpr X_RESULT X_ERROR_EMPTY = 4306;

inline constexpr X_HRESULT X_S_OK = 0;
// Written out because no X_RESULT leads to it: HResultOf puts 0x8007 into the upper half, and this
// has 0x8000 there.
inline constexpr X_HRESULT X_E_FAIL = 0x80004005;
// From here on the values are derived at compile time, which needs HResultOf to stay constexpr.
// This one is 18, or 0x12, and gives 0x80070012.
inline constexpr X_HRESULT X_E_NO_MORE_FILES = HResultOf(X_ERROR_NO_MORE_FILES);
inline constexpr X_HRESULT X_E_INVALID_ARGUMENT = HResultOf(X_ERROR_INVALID_PARAMETER);
inline constexpr X_HRESULT X_E_INSUFFICIENT_BUFFER = HResultOf(X_ERROR_INSUFFICIENT_BUFFER);
inline constexpr X_HRESULT X_E_NOT_FOUND = HResultOf(X_ERROR_NOT_FOUND);
inline constexpr X_HRESULT X_E_NO_SUCH_USER = HResultOf(X_ERROR_NO_SUCH_USER);
