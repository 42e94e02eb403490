/*
 * Gives the guest a file object over a host file, for transfers, directory listings, renaming and
 * saved state. One mutex guards the file with its position and listing cursor, another guards the
 * list of completion ports. A transfer settles its offset, copies straight between the file and
 * guest memory, moves the position, then posts a record to the attached ports and sets the
 * completion event. Reads report the memory they changed after the file mutex is free.
 */
#include <algorithm>

#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/filesystem/wildcard_pattern.h"
#include "zub/system/file_object.h"
#include "zub/system/kernel_state.h"

namespace zub::system {
namespace {

// ReadScatter takes one guest address for every 4096 bytes.
constexpr uint32_t kSegmentSize = 4096;

}  // namespace

XFile::XFile(KernelState* kernel_state, std::unique_ptr<filesystem::File> file, bool synchronous)
    : XObject(kernel_state, kKind),
      file_(std::move(file)),
      completion_event_(thread::Event::CreateAutoResetEvent(false)),
      pattern_(std::make_unique<filesystem::WildcardPattern>()),
      synchronous_(synchronous) {}

XFile::XFile()
    : XObject(kKind),
      completion_event_(thread::Event::CreateAutoResetEvent(false)),
      pattern_(std::make_unique<filesystem::WildcardPattern>()) {}

XFile::~XFile() {
  completion_event_->Set();
  if (!delete_on_close_) return;
  // This runs before the members are destroyed, so the host file is still held when its entry is
  // deleted.
  if (const X_STATUS status = file_->entry()->Delete(); XFailed(status)) {
    ZUB_WARN(Sys, "Could not delete '{}': {:08X}", file_->entry()->absolute_path(), status);
  }
}

std::string XFile::Path() {
  const std::lock_guard lock(file_mutex_);
  file_->entry()->FollowRenaming();
  return file_->entry()->absolute_path();
}

filesystem::EntryInfo XFile::GetInfo() {
  const std::lock_guard lock(file_mutex_);
  return file_->entry()->GetInfo();
}

uint64_t XFile::Position() {
  const std::lock_guard lock(file_mutex_);
  return position_;
}

void XFile::SetPosition(uint64_t position) {
  const std::lock_guard lock(file_mutex_);
  position_ = position;
}

X_STATUS XFile::Read(uint32_t buffer, uint32_t length, uint64_t byte_offset,
                     uint32_t* out_bytes_read, uint32_t apc_context) {
  X_STATUS status;
  uint32_t bytes_read;
  {
    const std::lock_guard lock(file_mutex_);
    // The position is read under the same lock as the transfer that moves it, so two reads from
    // the current position cannot both start at the same place.
    if (IsCurrentPosition(byte_offset)) byte_offset = position_;
    status = ReadLocked(buffer, length, byte_offset, &bytes_read);
  }
  // ReadLocked sets the count to zero first, so a read that was refused reports an empty range.
  GuestMemory()->ReportWrite(GuestMemory()->PhysicalAddressOf(buffer), bytes_read);
  if (out_bytes_read) *out_bytes_read = bytes_read;
  // The key is left at zero here, and NotifyCompletionPorts fills it in for each port.
  NotifyCompletionPorts({0, apc_context, status, bytes_read});
  return status;
}

// Whoever calls it reports what it has written, once the file is free: that takes the global lock,
// which a guest may hold while it asks for the file.
X_STATUS XFile::ReadLocked(uint32_t buffer, uint32_t length, uint64_t byte_offset,
                           uint32_t* out_bytes_read) {
  *out_bytes_read = 0;
  // An empty read succeeds before the address is looked at, so the buffer may then be null.
  if (!length) return X_STATUS_SUCCESS;
  uint8_t* const destination =
      GuestMemory()->HostRange(buffer, length, memory::PageAccess::kReadWrite);
  // A range that the guest may not write to fails as a whole, before the file is touched or the
  // position moves.
  if (!destination) return X_STATUS_ACCESS_VIOLATION;
  const X_STATUS status = file_->Read(destination, length, byte_offset, out_bytes_read);
  // The position follows a read at an explicit offset too: 100 bytes read at offset 500 leave it
  // at 600. A failed read leaves it alone.
  if (XSucceeded(status)) position_ = byte_offset + *out_bytes_read;
  return status;
}

// Fills a guest array of segments from one stretch of the file. A length of 10000 uses three
// addresses, for 4096, 4096 and 1808 bytes. The lock is held across all of them, so no other
// transfer on this object comes between two segments.
X_STATUS XFile::ReadScatter(uint32_t segments, uint32_t length, uint64_t byte_offset,
                            uint32_t* out_bytes_read, uint32_t apc_context) {
  const auto* const segment = GuestMemory()->TranslateVirtual<be_u32>(segments);
  X_STATUS status = X_STATUS_SUCCESS;
  uint32_t total = 0;
  {
    const std::lock_guard lock(file_mutex_);
    if (IsCurrentPosition(byte_offset)) byte_offset = position_;
    while (total < length) {
      const uint32_t wanted = std::min(length - total, kSegmentSize);
      uint32_t bytes_read;
      // A short segment ends the loop, so total is a multiple of 4096 here and the division gives
      // the next segment. The offset is counted from the fixed start, not from position_, which
      // ReadLocked moves on each turn.
      status = ReadLocked(segment[total / kSegmentSize], wanted, byte_offset + total, &bytes_read);
      // Bytes from earlier segments stay in total, so they are still reported and counted when a
      // later segment fails.
      if (XFailed(status)) break;
      total += bytes_read;
      if (bytes_read < wanted) break;  // the end of the file
    }
    // Like a plain read, it fails at the end of the file only when there was nothing before it.
    if (total && status == X_STATUS_END_OF_FILE) status = X_STATUS_SUCCESS;
  }
  // Segments need not lie next to each other in memory, so each is reported by itself: a total of
  // 5000 gives ranges of 4096 and 904 bytes.
  for (uint32_t done = 0; done < total; done += kSegmentSize) {
    GuestMemory()->ReportWrite(GuestMemory()->PhysicalAddressOf(segment[done / kSegmentSize]),
                               std::min(total - done, kSegmentSize));
  }
  if (out_bytes_read) *out_bytes_read = total;
  NotifyCompletionPorts({0, apc_context, status, total});
  return status;
}

// Unlike the reads, it changes no guest memory that would have to be reported, so it holds
// file_mutex_ to the end. NotifyCompletionPorts then takes the port mutex inside it, and code that
// holds the port mutex must therefore not ask for file_mutex_.
X_STATUS XFile::Write(uint32_t buffer, uint32_t length, uint64_t byte_offset,
                      uint32_t* out_bytes_written, uint32_t apc_context) {
  const std::lock_guard lock(file_mutex_);
  if (IsCurrentPosition(byte_offset)) byte_offset = position_;
  X_STATUS status = X_STATUS_SUCCESS;
  uint32_t bytes_written = 0;
  // An empty write touches neither the buffer nor the position, but its completion is still
  // posted.
  if (length) {
    const uint8_t* const source =
        GuestMemory()->HostRange(buffer, length, memory::PageAccess::kRead);
    status = source ? file_->Write(source, length, byte_offset, &bytes_written)
                    : X_STATUS_ACCESS_VIOLATION;
    if (XSucceeded(status)) position_ = byte_offset + bytes_written;
  }
  if (out_bytes_written) *out_bytes_written = bytes_written;
  NotifyCompletionPorts({0, apc_context, status, bytes_written});
  return status;
}

// Returns one entry a call. The pattern is remembered, so later calls pass an empty one to go on
// with the same listing, while a new pattern or a restart begins again at the first child.
X_STATUS XFile::ListDirectory(FILE_DIRECTORY_INFORMATION* information, uint32_t length,
                              std::string_view pattern, bool restart) {
  const std::lock_guard lock(file_mutex_);
  if (!pattern.empty()) pattern_->SetPattern(pattern);
  if (!pattern.empty() || restart) directory_index_ = 0;
  // The search advances this copy, and the member takes it over only once the entry is known to
  // fit.
  uint64_t index = directory_index_;
  const std::shared_ptr<filesystem::Entry> child =
      file_->entry()->NextMatchingChild(*pattern_, &index);
  // The two codes tell a search that found nothing from a listing that has come to its end.
  if (!child) return pattern.empty() ? X_STATUS_NO_MORE_FILES : X_STATUS_NO_SUCH_FILE;
  const std::string_view name = child->name();
  // The entry stays the next one, for a caller that comes back with more room.
  if (length < sizeof(FILE_DIRECTORY_INFORMATION) + name.size()) return X_STATUS_NO_SUCH_FILE;
  directory_index_ = index;

  const filesystem::EntryInfo info = child->GetInfo();
  information->next_entry_offset = 0;
  information->file_index = static_cast<uint32_t>(index);
  information->creation_time = info.creation_time;
  information->last_access_time = info.last_access_time;
  information->last_write_time = info.last_write_time;
  // The entry gives no change time of its own, so the last write time stands in for it.
  information->change_time = info.last_write_time;
  information->end_of_file = info.size;
  information->allocation_size = info.allocation_size;
  information->attributes = info.attributes;
  information->name_length = static_cast<uint32_t>(name.size());
  // No terminating zero is written, so a reader has to go by name_length.
  name.copy(information->name, name.size());
  return X_STATUS_SUCCESS;
}

X_STATUS XFile::SetLength(uint64_t length) {
  const std::lock_guard lock(file_mutex_);
  return file_->SetLength(length);
}

X_STATUS XFile::Rename(std::string_view new_path, bool replace) {
  const std::lock_guard lock(file_mutex_);
  return file_->entry()->RenameTo(new_path, replace);
}

X_STATUS XFile::SetDeleteOnClose(bool delete_on_close) {
  const std::lock_guard lock(file_mutex_);
  // The guest learns it now or never: nobody hears of a deletion that fails later.
  const X_STATUS status = delete_on_close ? file_->entry()->PrepareDeletion() : X_STATUS_SUCCESS;
  // When the entry refuses, the earlier setting stays. The deletion itself waits for the
  // destructor, and until then the mark can be taken back.
  if (XSucceeded(status)) delete_on_close_ = delete_on_close;
  return status;
}

// Keys are not checked for duplicates. A key attached twice gets two records for each transfer,
// and each detach takes away the first match only.
void XFile::AttachCompletionPort(uint32_t key, object_ref<XIOCompletion> port) {
  const std::lock_guard lock(completion_port_mutex_);
  completion_ports_.push_back({key, std::move(port)});
}

void XFile::DetachCompletionPort(uint32_t key) {
  // Locals go in reverse order, so this must be declared before the lock for the port's last
  // reference to be dropped outside it.
  object_ref<XIOCompletion> detached;  // let go after the lock
  const std::lock_guard lock(completion_port_mutex_);
  const auto entry = std::ranges::find(completion_ports_, key, &CompletionPort::key);
  if (entry == completion_ports_.end()) return;
  detached = std::move(entry->port);
  completion_ports_.erase(entry);
}

// The record is passed by value because its key is rewritten for each port. Failed transfers are
// posted as well, with their status, and the event is set even if no port is attached.
void XFile::NotifyCompletionPorts(IOCompletionRecord record) {
  {
    const std::lock_guard lock(completion_port_mutex_);
    for (const CompletionPort& port : completion_ports_) {
      record.key = port.key;
      port.port->QueueCompletion(record);
    }
  }
  completion_event_->Set();
}

bool XFile::Save(stream::ByteStream* stream) {
  // Path takes file_mutex_ itself, so it is called before this function takes it.
  const std::string path = Path();
  ZUB_DEBUG(Sys, "XFile {:08X} ({})", handle(), path);
  SaveCommonState(stream);
  const std::lock_guard lock(file_mutex_);
  // Restore reads these fields back in the same order and with the same widths.
  stream->WriteLengthPrefixedString(path);
  stream->Write(position_);
  stream->Write(file_->access());
  stream->Write(static_cast<uint8_t>(file_->entry()->IsDirectory()));
  stream->Write(static_cast<uint8_t>(synchronous_));
  return stream->ok();
}

bool XFile::Restore(stream::ByteStream* stream) {
  const std::string path = stream->ReadLengthPrefixedString();
  position_ = stream->Read<uint64_t>();
  const uint32_t access = stream->Read<uint32_t>();
  const bool is_directory = stream->Read<uint8_t>();
  synchronous_ = stream->Read<uint8_t>();
  // A stream that has run out yields no usable path or access, so nothing is opened from it.
  if (!stream->ok()) return false;
  ZUB_DEBUG(Sys, "XFile {:08X} ({})", handle(), path);
  const X_STATUS status =
      OwnerKernelState()->file_system()->OpenFile(nullptr, path, filesystem::FileDisposition::kOpen,
                                                  access, is_directory, false, &file_, nullptr);
  if (XFailed(status)) ZUB_ERROR(Sys, "Failed to open XFile: error {:08X}", status);
  return XSucceeded(status);
}

}  // namespace zub::system
