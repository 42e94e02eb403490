// An open file or directory as the guest sees it.
//
// It adds to the file system's file a position, reads and writes of guest memory, the running
// directory listing and the completion ports. Its wait object is an event that every finished
// operation sets.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ranked_mutex.h"
#include "zub/system/io_completion.h"
#include "zub/system/object.h"

namespace zub::filesystem {
class File;
class WildcardPattern;
struct EntryInfo;
}  // namespace zub::filesystem

namespace zub::system {

class XFile : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kFile;

  // The guest has two byte offsets that stand for the current position.
  static constexpr uint64_t kCurrentPosition = ~0ull;
  static constexpr bool IsCurrentPosition(uint64_t byte_offset) { return byte_offset >= ~1ull; }

  XFile(KernelState* kernel_state, std::unique_ptr<filesystem::File> file, bool synchronous);

  filesystem::File* file() const { return file_.get(); }
  bool is_synchronous() const { return synchronous_; }

  // The file may be renamed at any time: ask here, not its entry.
  std::string Path();
  filesystem::EntryInfo GetInfo();

  uint64_t Position();
  void SetPosition(uint64_t position);

  // Buffers are guest addresses. The APC context goes into the completion record.
  X_STATUS Read(uint32_t buffer, uint32_t length, uint64_t byte_offset, uint32_t* out_bytes_read,
                uint32_t apc_context);
  // `segments` is an array of big-endian addresses, one for each 4,096 bytes.
  X_STATUS ReadScatter(uint32_t segments, uint32_t length, uint64_t byte_offset,
                       uint32_t* out_bytes_read, uint32_t apc_context);
  X_STATUS Write(uint32_t buffer, uint32_t length, uint64_t byte_offset,
                 uint32_t* out_bytes_written, uint32_t apc_context);

  // One entry a call. A pattern starts a new listing; without one the listing goes on.
  X_STATUS ListDirectory(FILE_DIRECTORY_INFORMATION* information, uint32_t length,
                         std::string_view pattern, bool restart);

  X_STATUS SetLength(uint64_t length);
  X_STATUS Rename(std::string_view new_path, bool replace);
  // The file itself goes with this object.
  X_STATUS SetDeleteOnClose(bool delete_on_close);

  void AttachCompletionPort(uint32_t key, object_ref<XIOCompletion> port);
  void DetachCompletionPort(uint32_t key);

  bool Save(stream::ByteStream* stream) override;
  thread::WaitHandle* HostWaitHandle() override { return completion_event_.get(); }

 protected:
  ~XFile() override;

 private:
  friend class XObject;  // restores it
  XFile();
  bool Restore(stream::ByteStream* stream);

  X_STATUS ReadLocked(uint32_t buffer, uint32_t length, uint64_t byte_offset,
                      uint32_t* out_bytes_read);
  void NotifyCompletionPorts(IOCompletionRecord record);

  struct CompletionPort {
    uint32_t key;
    object_ref<XIOCompletion> port;
  };

  std::unique_ptr<filesystem::File> file_;
  std::unique_ptr<thread::Event> completion_event_;
  // Position, operations and listing.
  platform::RankedMutex<std::mutex> file_mutex_{32, "a file object's"};
  platform::RankedMutex<std::mutex> completion_port_mutex_{33, "its completion ports'"};
  std::vector<CompletionPort> completion_ports_;
  uint64_t position_ = 0;
  std::unique_ptr<filesystem::WildcardPattern> pattern_;
  uint64_t directory_index_ = 0;
  bool synchronous_ = false;
  bool delete_on_close_ = false;
};

}  // namespace zub::system
