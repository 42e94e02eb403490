// What the guest asks of open files and their volumes, and what it changes of them.
//
// Each question is a class with a record of its own.

#include <algorithm>
#include <functional>
#include <string>

#include "guest_memory.h"
#include "guest_objects.h"
#include "xboxkrnl/ansi_string.h"
#include "xboxkrnl/file_information.h"
#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/file_object.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xboxkrnl {
namespace {

using filesystem::EntryInfo;
using system::KernelState;
using system::XFile;
using system::XIOCompletion;

// The numbers come from the guest. QueryFile and ChangeFile share them but serve different ones:
// kPosition works both ways, while kRename, kDisposition, kAllocation, kEndOfFile and kCompletion
// can only be set and the others only asked for.
enum class FileInformationClass : uint32_t {
  kBasic = 4,
  kStandard = 5,
  kInternal = 6,
  kRename = 10,
  kDisposition = 13,
  kPosition = 14,
  kMode = 16,
  kAlignment = 17,
  kAllocation = 19,
  kEndOfFile = 20,
  kCompletion = 30,
  kNetworkOpen = 34,
};

// Counted apart from the file classes, so the same number means something else here.
enum class VolumeInformationClass : uint32_t {
  kVolume = 1,
  kSize = 3,
  kAttribute = 5,
};

struct FILE_BASIC_INFORMATION {
  be_u64 creation_time;
  be_u64 last_access_time;
  be_u64 last_write_time;
  be_u64 change_time;
  be_u32 attributes;
  be_u32 unused_24;
};
// The records are copied to the guest whole, so their sizes are part of the interface. Here four
// times of 8 bytes and two words of 4 make 40.
static_assert(sizeof(FILE_BASIC_INFORMATION) == 40);

struct FILE_STANDARD_INFORMATION {
  be_u64 allocation_size;
  be_u64 end_of_file;
  be_u32 link_count;
  uint8_t delete_pending;
  uint8_t is_directory;
  uint8_t unused_16[2];
};
static_assert(sizeof(FILE_STANDARD_INFORMATION) == 24);

// Holds no text itself: `name` describes a string that lies elsewhere in guest memory.
struct FILE_RENAME_INFORMATION {
  uint8_t replace_if_exists;
  uint8_t unused_01[3];
  be_u32 root_directory;
  ANSI_STRING name;
};
static_assert(sizeof(FILE_RENAME_INFORMATION) == 16);

// `port` is the handle of a completion port, and `key` is the value by which its reader tells the
// files apart.
struct FILE_COMPLETION_INFORMATION {
  be_u32 port;
  be_u32 key;
};

struct FILE_FS_VOLUME_INFORMATION {
  be_u64 creation_time;
  be_u32 serial_number;
  be_u32 label_length;
  uint8_t supports_objects;
  uint8_t unused_11[7];
};
static_assert(sizeof(FILE_FS_VOLUME_INFORMATION) == 24);

struct FILE_FS_SIZE_INFORMATION {
  be_u64 total_units;
  be_u64 available_units;
  be_u32 sectors_per_unit;
  be_u32 bytes_per_sector;
};
static_assert(sizeof(FILE_FS_SIZE_INFORMATION) == 24);

struct FILE_FS_ATTRIBUTE_INFORMATION {
  be_u32 attributes;
  be_u32 longest_name;
  be_u32 name_length;
  uint8_t unused_0c[4];
};
static_assert(sizeof(FILE_FS_ATTRIBUTE_INFORMATION) == 16);

// Together with the sectors of a unit this makes the 4096 bytes in which QueryVolume counts space.
constexpr uint32_t kBytesPerSector = 512;
constexpr uint32_t kSectorsPerUnit = 8;
constexpr uint32_t kLongestName = 255;

// The lengths that a caller has to offer, also for classes that get no answer.
constexpr struct {
  // A plain number, because 9, 26, 27 and 32 have no name in FileInformationClass.
  uint32_t information_class;
  uint32_t length;
} kMinimumLengths[] = {{4, 40}, {6, 8},  {9, 8},  {14, 8}, {16, 4}, {17, 4},
                       {19, 8}, {26, 4}, {27, 4}, {32, 4}, {34, 56}};

// The guest's buffer as the record that a class needs, and how much of it was filled.
class InformationBuffer {
 public:
  // Only keeps what the guest offers. Nothing is tested until a handler asks for a record through
  // As or Fill.
  InformationBuffer(MappedPtr<void> buffer, uint32_t length) : buffer_(buffer), length_(length) {}

  // Null when the guest offers less.
  template <class T>
  T* As() const {
    // A null buffer counts as too short whatever length comes with it. A buffer longer than the
    // record is accepted.
    return buffer_ && length_ >= sizeof(T) ? buffer_.as<T>().get() : nullptr;
  }
  template <class T>
  X_STATUS Fill(const T& record) {
    T* const place = As<T>();
    if (!place) return X_STATUS_INFO_LENGTH_MISMATCH;
    *place = record;
    // Set only once the record is in place, so a refused request reports 0 bytes.
    filled_ = sizeof(T);
    return X_STATUS_SUCCESS;
  }
  uint32_t filled() const { return filled_; }

 private:
  const MappedPtr<void> buffer_;
  const uint32_t length_;
  uint32_t filled_ = 0;
};

// Every handle of one file has the same id.
uint64_t FileId(XFile& file) {
  // The id is computed from the path and stored nowhere. Lowering the letters first makes handles
  // agree that were opened as "game:\Data" and "game:\data".
  std::string path = file.Path();
  std::ranges::transform(path, path.begin(), LowerAscii);
  return std::hash<std::string>()(path);
}

X_STATUS QueryFile(XFile& file, FileInformationClass information_class, InformationBuffer& buffer) {
  // Taken once for all classes, so the fields of one answer come from the same moment.
  const EntryInfo info = file.GetInfo();
  switch (information_class) {
    case FileInformationClass::kBasic:
      // Members that an initializer leaves out become zero, the fillers included, so no stray host
      // bytes reach the guest. The change time repeats the time of the last write.
      return buffer.Fill(FILE_BASIC_INFORMATION{.creation_time = info.creation_time,
                                                .last_access_time = info.last_access_time,
                                                .last_write_time = info.last_write_time,
                                                .change_time = info.last_write_time,
                                                .attributes = info.attributes});
    case FileInformationClass::kStandard:
      // Every file reports a single link. Both sizes come from the entry, and the directory flag
      // is derived from its attributes.
      return buffer.Fill(FILE_STANDARD_INFORMATION{
          .allocation_size = info.allocation_size,
          .end_of_file = info.size,
          .link_count = 1,
          .is_directory = (info.attributes & filesystem::kFileAttributeDirectory) != 0});
    case FileInformationClass::kInternal:
      return buffer.Fill<be_u64>(FileId(file));
    case FileInformationClass::kPosition:
      return buffer.Fill<be_u64>(file.Position());
    case FileInformationClass::kMode:
      // The file only knows whether it is synchronous, so one opened with the alertable option
      // also reports the other.
      return buffer.Fill<be_u32>(file.is_synchronous() ? uint32_t{kFileSynchronousNonAlert} : 0);
    case FileInformationClass::kAlignment:
      return buffer.Fill<be_u32>(0);  // buffers may lie anywhere
    case FileInformationClass::kNetworkOpen:
      return buffer.Fill(NetworkOpenInformation(info));
    default:
      ZUB_WARN(Krnl, "NtQueryInformationFile: unknown class {}",
               static_cast<uint32_t>(information_class));
      return X_STATUS_INVALID_INFO_CLASS;
  }
}

// Each class takes its record from the buffer through As, which gives null when the guest offers
// too little; the file is then left alone. Nothing is written back, so the status block reports 0
// bytes.
X_STATUS ChangeFile(XFile& file, FileInformationClass information_class,
                    InformationBuffer& buffer) {
  switch (information_class) {
    case FileInformationClass::kRename: {
      const auto* rename = buffer.As<FILE_RENAME_INFORMATION>();
      if (!rename) return X_STATUS_INFO_LENGTH_MISMATCH;
      // Built like the path of a file to open, from a root directory and a name. DevicePathOf then
      // turns it into a device path, since the guest may name the target through a link.
      const std::string path =
          PathBelow(rename->root_directory, ReadTrimmedAnsiString(&GuestMemory(), &rename->name));
      return file.Rename(KernelState::Shared()->file_system()->DevicePathOf(path),
                         rename->replace_if_exists != 0);
    }
    case FileInformationClass::kDisposition: {
      // A single byte, so any buffer that is not empty is long enough.
      const auto* delete_file = buffer.As<uint8_t>();
      if (!delete_file) return X_STATUS_INFO_LENGTH_MISMATCH;
      // Zero withdraws the request, so this also reaches a deletion that was asked for when the
      // file was opened.
      return file.SetDeleteOnClose(*delete_file != 0);
    }
    case FileInformationClass::kPosition: {
      const auto* position = buffer.As<be_u64>();
      if (!position) return X_STATUS_INFO_LENGTH_MISMATCH;
      // The position moves without a test against the length of the file.
      file.SetPosition(*position);
      return X_STATUS_SUCCESS;
    }
    case FileInformationClass::kAllocation:
      // The host allocates as the file grows.
      return buffer.As<be_u64>() ? X_STATUS_SUCCESS : X_STATUS_INFO_LENGTH_MISMATCH;
    case FileInformationClass::kEndOfFile: {
      const auto* length = buffer.As<be_u64>();
      if (!length) return X_STATUS_INFO_LENGTH_MISMATCH;
      // Unlike the allocation size this changes the file, so the guest gets the status of that
      // change.
      return file.SetLength(*length);
    }
    case FileInformationClass::kCompletion: {
      const auto* completion = buffer.As<FILE_COMPLETION_INFORMATION>();
      if (!completion) return X_STATUS_INFO_LENGTH_MISMATCH;
      auto port = ObjectOfHandle<XIOCompletion>(completion->port);
      if (!port) return X_STATUS_INVALID_HANDLE;
      // The reference to the port moves over to the file, which needs it beyond this call.
      file.AttachCompletionPort(completion->key, std::move(port));
      return X_STATUS_SUCCESS;
    }
    default:
      ZUB_WARN(Krnl, "NtSetInformationFile: unknown class {}",
               static_cast<uint32_t>(information_class));
      return X_STATUS_INVALID_INFO_CLASS;
  }
}

X_STATUS QueryVolume(XFile& file, VolumeInformationClass information_class,
                     InformationBuffer& buffer) {
  switch (information_class) {
    case VolumeInformationClass::kVolume:
      // All zero: no serial number, and a label of length 0, so no text follows the record.
      return buffer.Fill(FILE_FS_VOLUME_INFORMATION{});
    case VolumeInformationClass::kSize: {
      constexpr uint32_t kUnit = kSectorsPerUnit * kBytesPerSector;
      const filesystem::VolumeSpace space = file.file()->entry()->GetVolumeSpace();
      // The divisions round down, so the guest is not promised more than there is: 10,000 free
      // bytes are 2 units of 4096.
      return buffer.Fill(FILE_FS_SIZE_INFORMATION{.total_units = space.total_bytes / kUnit,
                                                  .available_units = space.free_bytes / kUnit,
                                                  .sectors_per_unit = kSectorsPerUnit,
                                                  .bytes_per_sector = kBytesPerSector});
    }
    case VolumeInformationClass::kAttribute:
      // The name of the file system has length 0 and is not sent, so the fixed record is the whole
      // answer.
      return buffer.Fill(FILE_FS_ATTRIBUTE_INFORMATION{.longest_name = kLongestName});
    default:
      ZUB_WARN(Krnl, "NtQueryVolumeInformationFile: unknown class {}",
               static_cast<uint32_t>(information_class));
      return X_STATUS_INVALID_INFO_CLASS;
  }
}

// The common course of the three exports: find the file, let the handler act, report. The handler
// gets the buffer by reference, so what Fill notes in it is visible here afterwards. With a bad
// handle the status block is not written.
template <class Class>
X_STATUS Serve(X_STATUS (*serve)(XFile&, Class, InformationBuffer&), uint32_t handle,
               Class information_class, InformationBuffer buffer,
               MappedPtr<IO_STATUS_BLOCK> status_block) {
  const auto file = ObjectOfHandle<XFile>(handle);
  if (!file) return X_STATUS_INVALID_HANDLE;
  const X_STATUS status = serve(*file, information_class, buffer);
  WriteStatus(status_block, status, buffer.filled());
  return status;
}

}  // namespace

X_STATUS NtQueryInformationFile_entry(uint32_t handle, MappedPtr<IO_STATUS_BLOCK> status_block,
                                      MappedPtr<void> information, uint32_t length,
                                      FileInformationClass information_class) {
  // Comes before the handle is looked at, so a short buffer is reported even for a bad handle, and
  // the status block stays untouched. For an open file, class 32 with 3 bytes gives a length
  // mismatch; with 4 it passes and QueryFile answers that the class is invalid.
  for (const auto& minimum : kMinimumLengths) {
    if (FileInformationClass{minimum.information_class} == information_class &&
        length < minimum.length) {
      return X_STATUS_INFO_LENGTH_MISMATCH;
    }
  }
  return Serve(QueryFile, handle, information_class, {information, length}, status_block);
}
ZUB_EXPORT(NtQueryInformationFile);

X_STATUS NtSetInformationFile_entry(uint32_t handle, MappedPtr<IO_STATUS_BLOCK> status_block,
                                    MappedPtr<void> information, uint32_t length,
                                    FileInformationClass information_class) {
  // Has no table of lengths in front: ChangeFile tests the length in each class it serves, so an
  // unknown class is reported as such even with a short buffer.
  return Serve(ChangeFile, handle, information_class, {information, length}, status_block);
}
ZUB_EXPORT(NtSetInformationFile);

X_STATUS NtQueryVolumeInformationFile_entry(uint32_t handle,
                                            MappedPtr<IO_STATUS_BLOCK> status_block,
                                            MappedPtr<void> information, uint32_t length,
                                            VolumeInformationClass information_class) {
  // Works on any open file of the volume, since the space is asked of the file's own entry. Fill
  // is the only test of the length.
  return Serve(QueryVolume, handle, information_class, {information, length}, status_block);
}
ZUB_EXPORT(NtQueryVolumeInformationFile);

}  // namespace zub::kernel::xboxkrnl
