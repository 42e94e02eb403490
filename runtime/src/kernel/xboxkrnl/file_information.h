// What the guest is told by several of the file exports.
#pragma once

#include <string>

#include "guest_objects.h"
#include "zub/core/endian.h"
#include "zub/core/status.h"
#include "zub/filesystem/entry.h"
#include "zub/guest/guest_records.h"
#include "zub/kernel/mapped_ptr.h"
#include "zub/system/file_object.h"

namespace zub::kernel::xboxkrnl {

// Two separate bits speak of directories, so setting neither leaves the kind open.
enum FileCreateOption : uint32_t {
  kFileIsDirectory = 0x01,
  kFileSynchronousAlert = 0x10,
  kFileSynchronousNonAlert = 0x20,
  kFileIsNotDirectory = 0x40,
  kFileDeleteOnClose = 0x1000,
};

inline void WriteStatus(MappedPtr<IO_STATUS_BLOCK> status_block, X_STATUS status,
                        uint32_t information) {
  // The block is optional; without one the status is simply not recorded here.
  if (!status_block) return;
  status_block->information = information;
  status_block->status = status;
}

// A root that is no open folder is the kernel's own root.
inline std::string PathBelow(uint32_t root_directory, std::string path) {
  // The separator is added even if the path begins with one: `b.txt` below `x\a` becomes
  // `x\a\b.txt`.
  const auto root = ObjectOfHandle<system::XFile>(root_directory);
  return root ? root->Path() + '\\' + path : path;
}

// Lies in guest memory as it stands, hence the big-endian fields: six of 8 bytes and two of 4 make
// the 56 checked below.
struct FILE_NETWORK_OPEN_INFORMATION {
  be_u64 creation_time;
  be_u64 last_access_time;
  be_u64 last_write_time;
  be_u64 change_time;
  be_u64 allocation_size;
  be_u64 end_of_file;
  be_u32 attributes;
  be_u32 unused_34;
};
static_assert(sizeof(FILE_NETWORK_OPEN_INFORMATION) == 56);

// Times are passed on unscaled, so EntryInfo must hold them in the guest's unit. The last write
// also serves as the change time, and unused_34, left unnamed, is initialized from empty braces.
inline FILE_NETWORK_OPEN_INFORMATION NetworkOpenInformation(const filesystem::EntryInfo& info) {
  return {.creation_time = info.creation_time,
          .last_access_time = info.last_access_time,
          .last_write_time = info.last_write_time,
          .change_time = info.last_write_time,
          .allocation_size = info.allocation_size,
          .end_of_file = info.size,
          .attributes = info.attributes};
}

}  // namespace zub::kernel::xboxkrnl
