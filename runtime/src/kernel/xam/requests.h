// How exports answer that may be given an XOVERLAPPED. Its address is 0 when they are not.
#pragma once

#include <cstdint>

#include "zub/core/status.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xam {

// The result itself, or "pending" for a request that is complete with it already.
inline X_RESULT AnswerNow(uint32_t overlapped, X_RESULT result) {
  if (!overlapped) return result;
  system::KernelState::Shared()->CompleteOverlappedNow(overlapped, result);
  return X_ERROR_IO_PENDING;
}

}  // namespace zub::kernel::xam
