// Host files in memory.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>

namespace zub::memory {

class MappedMemory {
 public:
  enum class Mode { kRead, kReadWrite };

  // Maps a window of an existing file; a length of 0 means the rest of it.
  static std::unique_ptr<MappedMemory> Open(const std::filesystem::path& path, Mode mode,
                                            uint64_t offset = 0, uint64_t length = 0);

  virtual ~MappedMemory() = default;

  virtual void Close(uint64_t truncate_size = 0) = 0;
  virtual bool Flush() = 0;
  virtual bool Remap(uint64_t offset, uint64_t length) = 0;

  uint8_t* data() const { return data_; }
  uint64_t size() const { return size_; }

 protected:
  uint8_t* data_ = nullptr;
  uint64_t size_ = 0;
};

// Write space from a growing series of files of one size, for output whose length nobody knows.
class ChunkedMappedMemoryWriter {
 public:
  static std::unique_ptr<ChunkedMappedMemoryWriter> Open(const std::filesystem::path& base_path,
                                                         uint64_t chunk_size,
                                                         bool low_address_space);

  virtual ~ChunkedMappedMemoryWriter() = default;

  virtual uint8_t* Allocate(uint64_t size) = 0;
  virtual void Flush() = 0;
  virtual void FlushNew() = 0;
};

}  // namespace zub::memory
