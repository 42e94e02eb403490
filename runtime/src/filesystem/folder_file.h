// An open folder, which can only be listed.
#pragma once

#include "zub/filesystem/entry.h"

namespace zub::filesystem {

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

// Whether an access mask asks for changing a file.
constexpr bool WantsToWrite(uint32_t access) {
  return access & (FileAccess::kWriteData | FileAccess::kAppendData | FileAccess::kGenericWrite |
                   FileAccess::kGenericAll);
}

}  // namespace zub::filesystem
