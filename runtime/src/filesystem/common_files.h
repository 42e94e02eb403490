// What the open files of several devices have in common.
#pragma once

#include "host_status.h"
#include "zub/core/host_files.h"
#include "zub/filesystem/entry.h"

namespace zub::filesystem {

// Whether an access mask asks for changing a file.
constexpr bool WantsToWrite(uint32_t access) {
  // One of these bits is enough, so a mask that mixes reading with appending counts as writing.
  return access & (FileAccess::kWriteData | FileAccess::kAppendData | FileAccess::kGenericWrite |
                   FileAccess::kGenericAll);
}

// A read that stops short still succeeds, and the caller learns the count from out_bytes_read.
// With 30 bytes left, asking for 100 gives 30 and success; asking again from the end gives 0 and
// X_STATUS_END_OF_FILE. A length of 0 is not taken for the end.
inline X_STATUS ReadHostFile(FileHandle& file, void* buffer, uint32_t length, uint64_t offset,
                             uint32_t* out_bytes_read) {
  uint64_t read = 0;
  const bool succeeded = file.Read(offset, buffer, length, &read);
  *out_bytes_read = static_cast<uint32_t>(read);
  if (!succeeded) return StatusFromLastError();
  return read || !length ? X_STATUS_SUCCESS : X_STATUS_END_OF_FILE;
}

// Leaves Read to the derived classes. What changes a file is final here, so no subclass can let a
// write through.
class ReadOnlyFile : public File {
 public:
  using File::File;

  X_STATUS Write(const void*, uint32_t, uint64_t, uint32_t* out_bytes_written) final {
    *out_bytes_written = 0;
    return X_STATUS_ACCESS_DENIED;
  }
  X_STATUS SetLength(uint64_t) final { return X_STATUS_ACCESS_DENIED; }
  // No written bytes can be waiting, so there is nothing to fail.
  X_STATUS Flush() final { return X_STATUS_SUCCESS; }
};

// An open folder, which can only be listed.
class FolderFile final : public File {
 public:
  using File::File;

  X_STATUS Read(void*, uint32_t, uint64_t, uint32_t* out_bytes_read) override {
    *out_bytes_read = 0;
    return X_STATUS_FILE_IS_A_DIRECTORY;
  }
  X_STATUS Write(const void*, uint32_t, uint64_t, uint32_t* out_bytes_written) override {
    *out_bytes_written = 0;
    return X_STATUS_FILE_IS_A_DIRECTORY;
  }
  X_STATUS SetLength(uint64_t) override { return X_STATUS_FILE_IS_A_DIRECTORY; }
  X_STATUS Flush() override { return X_STATUS_SUCCESS; }
};

}  // namespace zub::filesystem
