// What the guest asks of open files and their volumes, and what it changes of them.
//
// Each question is a class with a record of its own.

#include <algorithm>
#include <cstring>

#include "guest_memory.h"
#include "guest_objects.h"
#include "xboxkrnl/ansi_string.h"
#include "xboxkrnl/file_information.h"
#include "zub/core/log.h"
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

enum class FileInformationClass : uint32_t {
  kBasic = 4,
  kStandard = 5,
  kRename = 10,
  kDisposition = 13,
  kPosition = 14,
  kAllocation = 19,
  kEndOfFile = 20,
  kCompletion = 30,
  kNetworkOpen = 34,
};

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

struct FILE_RENAME_INFORMATION {
  uint8_t replace_if_exists;
  uint8_t unused_01[3];
  be_u32 root_directory;
  ANSI_STRING name;
};
static_assert(sizeof(FILE_RENAME_INFORMATION) == 16);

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

constexpr uint32_t kBytesPerSector = 512;
constexpr uint32_t kSectorsPerUnit = 8;
constexpr uint32_t kLongestName = 255;

// The lengths that a caller has to offer, whatever the class's record needs.
uint32_t MinimumLength(uint32_t information_class) {
  switch (information_class) {
    case 4:
      return 40;
    case 6:
    case 9:
    case 14:
    case 19:
      return 8;
    case 16:
    case 17:
    case 26:
    case 27:
    case 32:
      return 4;
    case 34:
      return 56;
    default:
      return 0;
  }
}

// The guest's buffer as the record that a class needs, and how much of it was used.
class InformationBuffer {
 public:
  InformationBuffer(MappedPtr<void> buffer, uint32_t length) : buffer_(buffer), length_(length) {}

  // Null when the guest offers less.
  template <class T>
  T* As() {
    if (!buffer_ || length_ < sizeof(T)) return nullptr;
    used_ = sizeof(T);
    return buffer_.as<T>().get();
  }
  uint32_t used() const { return used_; }

 private:
  const MappedPtr<void> buffer_;
  const uint32_t length_;
  uint32_t used_ = 0;
};

X_STATUS QueryFile(XFile& file, FileInformationClass information_class, InformationBuffer& buffer) {
  const EntryInfo info = file.GetInfo();
  switch (information_class) {
    case FileInformationClass::kBasic: {
      auto* basic = buffer.As<FILE_BASIC_INFORMATION>();
      if (!basic) return X_STATUS_INFO_LENGTH_MISMATCH;
      basic->creation_time = info.creation_time;
      basic->last_access_time = info.last_access_time;
      basic->last_write_time = info.last_write_time;
      basic->change_time = info.last_write_time;
      basic->attributes = info.attributes;
      basic->unused_24 = 0;
      return X_STATUS_SUCCESS;
    }
    case FileInformationClass::kStandard: {
      auto* standard = buffer.As<FILE_STANDARD_INFORMATION>();
      if (!standard) return X_STATUS_INFO_LENGTH_MISMATCH;
      *standard = {};
      standard->allocation_size = info.allocation_size;
      standard->end_of_file = info.size;
      standard->link_count = 1;
      standard->is_directory = (info.attributes & filesystem::kFileAttributeDirectory) != 0;
      return X_STATUS_SUCCESS;
    }
    case FileInformationClass::kPosition: {
      auto* position = buffer.As<be_u64>();
      if (!position) return X_STATUS_INFO_LENGTH_MISMATCH;
      *position = file.Position();
      return X_STATUS_SUCCESS;
    }
    case FileInformationClass::kNetworkOpen: {
      auto* open = buffer.As<FILE_NETWORK_OPEN_INFORMATION>();
      if (!open) return X_STATUS_INFO_LENGTH_MISMATCH;
      FillFileInformation(info, open);
      return X_STATUS_SUCCESS;
    }
    default:
      ZUB_WARN(Krnl, "NtQueryInformationFile: unknown class {}",
               static_cast<uint32_t>(information_class));
      return X_STATUS_INVALID_INFO_CLASS;
  }
}

X_STATUS ChangeFile(XFile& file, FileInformationClass information_class,
                    InformationBuffer& buffer) {
  switch (information_class) {
    case FileInformationClass::kRename: {
      const auto* rename = buffer.As<FILE_RENAME_INFORMATION>();
      if (!rename) return X_STATUS_INFO_LENGTH_MISMATCH;
      const std::string path =
          PathBelow(rename->root_directory, ReadTrimmedAnsiString(&GuestMemory(), &rename->name));
      return file.Rename(KernelState::Shared()->file_system()->DevicePathOf(path),
                         rename->replace_if_exists != 0);
    }
    case FileInformationClass::kDisposition: {
      const auto* delete_file = buffer.As<uint8_t>();
      if (!delete_file) return X_STATUS_INFO_LENGTH_MISMATCH;
      return file.SetDeleteOnClose(*delete_file != 0);
    }
    case FileInformationClass::kPosition: {
      const auto* position = buffer.As<be_u64>();
      if (!position) return X_STATUS_INFO_LENGTH_MISMATCH;
      file.SetPosition(*position);
      return X_STATUS_SUCCESS;
    }
    case FileInformationClass::kAllocation:
      // The host allocates as the file grows.
      return buffer.As<be_u64>() ? X_STATUS_SUCCESS : X_STATUS_INFO_LENGTH_MISMATCH;
    case FileInformationClass::kEndOfFile: {
      const auto* length = buffer.As<be_u64>();
      if (!length) return X_STATUS_INFO_LENGTH_MISMATCH;
      return file.SetLength(*length);
    }
    case FileInformationClass::kCompletion: {
      const auto* completion = buffer.As<FILE_COMPLETION_INFORMATION>();
      if (!completion) return X_STATUS_INFO_LENGTH_MISMATCH;
      auto port = ObjectOfHandle<XIOCompletion>(completion->port);
      if (!port) return X_STATUS_INVALID_HANDLE;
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
    case VolumeInformationClass::kVolume: {
      auto* volume = buffer.As<FILE_FS_VOLUME_INFORMATION>();
      if (!volume) return X_STATUS_INFO_LENGTH_MISMATCH;
      *volume = {};
      return X_STATUS_SUCCESS;
    }
    case VolumeInformationClass::kSize: {
      auto* size = buffer.As<FILE_FS_SIZE_INFORMATION>();
      if (!size) return X_STATUS_INFO_LENGTH_MISMATCH;
      constexpr uint32_t kUnit = kSectorsPerUnit * kBytesPerSector;
      const filesystem::VolumeSpace space = file.file()->entry()->GetVolumeSpace();
      size->total_units = space.total_bytes / kUnit;
      size->available_units = space.free_bytes / kUnit;
      size->sectors_per_unit = kSectorsPerUnit;
      size->bytes_per_sector = kBytesPerSector;
      return X_STATUS_SUCCESS;
    }
    case VolumeInformationClass::kAttribute: {
      auto* attribute = buffer.As<FILE_FS_ATTRIBUTE_INFORMATION>();
      if (!attribute) return X_STATUS_INFO_LENGTH_MISMATCH;
      *attribute = {};
      attribute->longest_name = kLongestName;
      return X_STATUS_SUCCESS;
    }
    default:
      ZUB_WARN(Krnl, "NtQueryVolumeInformationFile: unknown class {}",
               static_cast<uint32_t>(information_class));
      return X_STATUS_INVALID_INFO_CLASS;
  }
}

}  // namespace

X_STATUS NtQueryInformationFile_entry(uint32_t handle, MappedPtr<IO_STATUS_BLOCK> status_block,
                                      MappedPtr<void> information, uint32_t length,
                                      uint32_t information_class) {
  if (length < MinimumLength(information_class)) return X_STATUS_INFO_LENGTH_MISMATCH;
  const auto file = ObjectOfHandle<XFile>(handle);
  if (!file) return X_STATUS_INVALID_HANDLE;
  InformationBuffer buffer(information, length);
  const X_STATUS status =
      QueryFile(*file, static_cast<FileInformationClass>(information_class), buffer);
  WriteStatus(status_block, status, XSucceeded(status) ? buffer.used() : 0);
  return status;
}
ZUB_EXPORT(NtQueryInformationFile);

X_STATUS NtSetInformationFile_entry(uint32_t handle, MappedPtr<IO_STATUS_BLOCK> status_block,
                                    MappedPtr<void> information, uint32_t length,
                                    uint32_t information_class) {
  const auto file = ObjectOfHandle<XFile>(handle);
  if (!file) return X_STATUS_INVALID_HANDLE;
  InformationBuffer buffer(information, length);
  const X_STATUS status =
      ChangeFile(*file, static_cast<FileInformationClass>(information_class), buffer);
  WriteStatus(status_block, status, 0);
  return status;
}
ZUB_EXPORT(NtSetInformationFile);

X_STATUS NtQueryVolumeInformationFile_entry(uint32_t handle,
                                            MappedPtr<IO_STATUS_BLOCK> status_block,
                                            MappedPtr<void> information, uint32_t length,
                                            uint32_t information_class) {
  const auto file = ObjectOfHandle<XFile>(handle);
  if (!file) return X_STATUS_INVALID_HANDLE;
  InformationBuffer buffer(information, length);
  const X_STATUS status =
      QueryVolume(*file, static_cast<VolumeInformationClass>(information_class), buffer);
  WriteStatus(status_block, status, XSucceeded(status) ? buffer.used() : 0);
  return status;
}
ZUB_EXPORT(NtQueryVolumeInformationFile);

}  // namespace zub::kernel::xboxkrnl
