/*
 * Maps files into memory through Win32 in two ways. MappedMemory::Open maps one window of an
 * existing file, which Remap can move and Close can end with a new file length. The chunked writer
 * creates numbered files of equal size and hands out space from the last of them, piece after
 * piece, under one mutex. Views must start at multiples of the host's granularity, so the first
 * way rounds the window's start down and the second rounds the chunk size up.
 */
#include "zub/core/mapped_memory.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "platform/files.h"
#include "platform/memory.h"
#include "platform/names.h"
#include "zub/core/bits.h"
#include "zub/core/host_memory.h"
#include "zub/core/log.h"

namespace zub::memory {
namespace {

using Path = std::filesystem::path;

// Owns the file handle from construction on, so Open can simply drop the object when Map fails.
// view_ is what the host mapped and is the address to unmap; data_ is where the caller's window
// begins inside it.
class Win32MappedMemory final : public MappedMemory {
 public:
  Win32MappedMemory(HANDLE file, bool writable)
      : file_(file), view_access_(writable ? FILE_MAP_READ | FILE_MAP_WRITE : FILE_MAP_READ) {}
  ~Win32MappedMemory() override { Close(0); }

  // A window beyond the end makes a writable file grow; else it cannot be mapped.
  bool Map(uint64_t offset, uint64_t length) {
    // Length 0 asks for the whole file, which CreateFileMappingW takes as size 0. A sum that wraps
    // comes out smaller than length: offset 2^64 - 1 with length 2 gives 1 and is refused.
    const uint64_t mapped = length ? offset + length : 0;
    if (mapped < length) return false;
    const DWORD protection = view_access_ & FILE_MAP_WRITE ? PAGE_READWRITE : PAGE_READONLY;
    mapping_ =
        CreateFileMappingW(file_, nullptr, protection, HighHalf(mapped), LowHalf(mapped), nullptr);
    return mapping_ && Remap(offset, length);
  }

  // The view and the mapping go first, since Windows will not shorten a file that is still mapped.
  // A truncate_size of 0 keeps the length as it is. A second call finds nothing left to release.
  void Close(uint64_t truncate_size) override {
    Unmap();
    if (mapping_) CloseHandle(mapping_);
    mapping_ = nullptr;
    if (file_ == INVALID_HANDLE_VALUE) return;
    if (truncate_size) {
      LARGE_INTEGER end;
      end.QuadPart = static_cast<LONGLONG>(truncate_size);
      if (SetFilePointerEx(file_, end, nullptr, FILE_BEGIN)) SetEndOfFile(file_);
    }
    CloseHandle(file_);
    file_ = INVALID_HANDLE_VALUE;
  }

  // The flush starts at the view, so the lead before data_ is added to the length.
  bool Flush() override { return FlushViewOfFile(view_, data_ - view_ + size_); }

  // The old window is gone before the new one is tried, so after a failure data_ is null and size_
  // is 0. The mapping keeps the size that Map gave it, and a window beyond that fails.
  bool Remap(uint64_t offset, uint64_t length) override {
    Unmap();
    LARGE_INTEGER file_size;
    if (!GetFileSizeEx(file_, &file_size)) return false;
    // Length 0 means up to the end of the file. An offset at or past the end leaves nothing to
    // map, and past it the size computed below would wrap.
    if (!length && offset >= static_cast<uint64_t>(file_size.QuadPart)) return false;

    // With granules of 64 KiB, offset 0x12345 gives start 0x10000 and lead 0x2345; a length of
    // 0x100 then maps 0x2445 bytes.
    const uint64_t start = RoundDown(offset, HostAllocationGranularity());
    const uint64_t lead = offset - start;
    view_ =
        static_cast<uint8_t*>(MapViewOfFileEx(mapping_, view_access_, HighHalf(start),
                                              LowHalf(start), length ? lead + length : 0, nullptr));
    if (!view_) return false;
    data_ = view_ + lead;
    size_ = length ? length : file_size.QuadPart - offset;
    return true;
  }

 private:
  void Unmap() {
    if (view_) UnmapViewOfFile(view_);
    view_ = nullptr;
    data_ = nullptr;
    size_ = 0;
  }

  HANDLE file_;
  HANDLE mapping_ = nullptr;
  const DWORD view_access_;
  uint8_t* view_ = nullptr;  // where the host can map the window: up to a granule before data()
};

// Full chunks stay mapped, so space from Allocate stays valid until the writer is destroyed. Only
// the last chunk is tried, so what is left over in earlier ones stays unused.
class Win32ChunkedMappedMemoryWriter final : public ChunkedMappedMemoryWriter {
 public:
  Win32ChunkedMappedMemoryWriter(Path base_path, uint64_t chunk_size, bool low_address_space)
      : base_path_(std::move(base_path)),
        chunk_size_(chunk_size),
        low_address_space_(low_address_space) {}

  uint8_t* Allocate(uint64_t size) override {
    std::lock_guard lock(chunks_mutex_);
    // The offset never exceeds the capacity, so the subtraction cannot wrap, as offset + size
    // could.
    if (chunks_.empty() || size > chunks_.back()->capacity - chunks_.back()->offset) {
      auto chunk = std::make_unique<Chunk>();
      chunk->capacity = chunk_size_;
      Path path = base_path_;
      // The number replaces the extension: cache.bin becomes cache.0, then cache.1.
      path.replace_extension(fmt::format(".{}", chunks_.size()));
      if (!chunk->Open(path, low_address_space_)) return nullptr;
      chunks_.push_back(std::move(chunk));
    }
    Chunk& chunk = *chunks_.back();
    if (size > chunk.capacity) return nullptr;
    uint8_t* space = chunk.data + chunk.offset;
    chunk.offset += size;
    return space;
  }

  void Flush() override {
    std::lock_guard lock(chunks_mutex_);
    for (const auto& chunk : chunks_) chunk->Flush(0);
  }

  // Covers what was handed out since the last call. Later changes to older pieces need Flush.
  void FlushNew() override {
    std::lock_guard lock(chunks_mutex_);
    for (const auto& chunk : chunks_) {
      chunk->Flush(chunk->flushed_offset);
      chunk->flushed_offset = chunk->offset;
    }
  }

 private:
  struct Chunk {
    // Tests what Open got, so a chunk that failed half-way releases just that.
    ~Chunk() {
      if (data) UnmapViewOfFile(data);
      if (mapping) CloseHandle(mapping);
      if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
    }

    bool Open(const Path& path, bool low_address) {
      file = CreateFileW(platform::WideName(path.native()).c_str(), GENERIC_READ | GENERIC_WRITE,
                         FILE_SHARE_READ, nullptr, CREATE_ALWAYS, FILE_ATTRIBUTE_NORMAL, nullptr);
      if (file == INVALID_HANDLE_VALUE) return false;
      mapping = CreateFileMappingW(file, nullptr, PAGE_READWRITE, HighHalf(capacity),
                                   LowHalf(capacity), nullptr);
      if (!mapping) return false;
      if (!low_address) return MapAt(0);
      constexpr uint64_t kFirst = 0x10000000;
      constexpr uint64_t kEnd = uint64_t{1} << 32;
      // The steps are one capacity apart and stay below 4 GiB: a capacity of 0x10000000 gives 15
      // tries, the last at 0xF0000000.
      for (uint64_t address = kFirst; address + capacity <= kEnd; address += capacity) {
        if (MapAt(address)) return true;
      }
      ZUB_ERROR(Core, "Unable to find space for mapping");
      return false;
    }

    bool MapAt(uint64_t address) {
      data = static_cast<uint8_t*>(MapViewOfFileEx(mapping, FILE_MAP_READ | FILE_MAP_WRITE, 0, 0,
                                                   capacity, reinterpret_cast<void*>(address)));
      return data != nullptr;
    }

    void Flush(uint64_t start) const {
      // A length of 0 would make Windows flush to the end of the mapping, so an empty stretch is
      // skipped.
      if (offset > start) FlushViewOfFile(data + start, offset - start);
    }

    HANDLE file = INVALID_HANDLE_VALUE;
    HANDLE mapping = nullptr;
    uint8_t* data = nullptr;
    uint64_t offset = 0;  // bytes handed out
    uint64_t capacity = 0;
    uint64_t flushed_offset = 0;
  };

  const Path base_path_;
  const uint64_t chunk_size_;
  const bool low_address_space_;
  std::mutex chunks_mutex_;
  std::vector<std::unique_ptr<Chunk>> chunks_;
};

}  // namespace

std::unique_ptr<MappedMemory> MappedMemory::Open(const Path& path, Mode mode, uint64_t offset,
                                                 uint64_t length) {
  if (mode != Mode::kRead && mode != Mode::kReadWrite) return nullptr;
  const bool writable = mode == Mode::kReadWrite;
  const HANDLE file = CreateFileW(platform::WideName(path.native()).c_str(),
                                  writable ? GENERIC_READ | GENERIC_WRITE : GENERIC_READ,
                                  writable ? 0 : FILE_SHARE_READ, nullptr, OPEN_EXISTING,
                                  FILE_ATTRIBUTE_NORMAL, nullptr);
  if (file == INVALID_HANDLE_VALUE) return nullptr;
  auto memory = std::make_unique<Win32MappedMemory>(file, writable);
  if (!memory->Map(offset, length)) return nullptr;
  return memory;
}

std::unique_ptr<ChunkedMappedMemoryWriter> ChunkedMappedMemoryWriter::Open(const Path& base_path,
                                                                           uint64_t chunk_size,
                                                                           bool low_address_space) {
  // Size 0 becomes one granule. Whole granules also keep the address steps in Chunk::Open on
  // addresses that the host accepts.
  const uint64_t aligned = RoundUp(std::max(chunk_size, uint64_t{1}), HostAllocationGranularity());
  return std::make_unique<Win32ChunkedMappedMemoryWriter>(base_path, aligned, low_address_space);
}

}  // namespace zub::memory
