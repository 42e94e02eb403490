// What the host really lets the process do with a page, found out without a fault.
#pragma once

#include <sys/uio.h>
#include <unistd.h>

#include <cstdint>

#include "zub/core/host_memory.h"

inline zub::memory::PageAccess ProbeAccess(const void* address) {
  uint8_t byte;
  iovec local{&byte, 1};
  iovec remote{const_cast<void*>(address), 1};
  if (process_vm_readv(getpid(), &local, 1, &remote, 1, 0) != 1) {
    return zub::memory::PageAccess::kNone;
  }
  return process_vm_writev(getpid(), &local, 1, &remote, 1, 0) == 1
             ? zub::memory::PageAccess::kReadWrite
             : zub::memory::PageAccess::kRead;
}
