// Files, directories and links of the virtual file system, and completion ports.
//
// Every operation is finished when its export returns: the status block is written, then the
// completion routine is queued, then the event is set.

#include "guest_memory.h"
#include "guest_objects.h"
#include "xboxkrnl/ansi_string.h"
#include "xboxkrnl/file_information.h"
#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/file_object.h"
#include "zub/system/io_completion.h"
#include "zub/system/kernel_state.h"
#include "zub/system/symbolic_link.h"
#include "zub/system/sync_objects.h"

namespace zub::kernel::xboxkrnl {
namespace {

using filesystem::FileAction;
using filesystem::FileDisposition;
using system::KernelState;
using system::object_ref;
using system::XEvent;
using system::XFile;
using system::XIOCompletion;
using system::XSymbolicLink;
using system::XThread;

// The links "\??\game:" and "game:" are one.
constexpr std::string_view kLinkFolder = "\\??\\";

// Gives the bare name. The root directory in the attributes is left to the caller, which joins the
// two with PathBelow where it matters.
std::string NameOf(MappedPtr<OBJECT_ATTRIBUTES> attributes) {
  return ReadPath(&GuestMemory(), attributes.guest_address());
}

// Links are known by their canonical name, without the folder that all of them are in. Empty for a
// malformed one.
std::string LinkName(const std::string& path) {
  // Comes first, so that CanonicalizePath is not given malformed text.
  if (!IsValidText(path)) return {};
  std::string name = utf8::CanonicalizePath(path, U'\\');
  // Cut after the path is canonical, so the folder is matched in one spelling only. It has to
  // stand at the very start; a name without it stays as it is.
  if (name.starts_with(kLinkFolder)) name.erase(0, kLinkFolder.size());
  return name;
}

uint64_t ByteOffset(MappedPtr<be_u64> offset) {
  // A null pointer means the file's own position, which is not the same as a pointer to 0: that
  // one starts at the beginning of the file.
  return offset ? offset->value() : XFile::kCurrentPosition;
}

// What a read and a write have in common: who is told of the end, and how.
struct Transfer {
  uint32_t file;
  // Zero for none. Any other value has to be the handle of an event, or the transfer is refused.
  uint32_t event;
  // A guest address, or zero when no routine is to be called.
  uint32_t routine;
  uint32_t routine_context;
  MappedPtr<IO_STATUS_BLOCK> status_block;

  // `run` takes the file and a count to fill, and answers a status.
  template <class Run>
  X_STATUS Perform(Run run) const {
    // Both handles are checked before anything happens. With a bad one no data moves, the event
    // keeps its state and the status block is not written.
    const auto file_object = ObjectOfHandle<XFile>(file);
    if (!file_object) return X_STATUS_INVALID_HANDLE;
    const auto event_object = ObjectOfHandle<XEvent>(event);
    if (event && !event_object) return X_STATUS_INVALID_HANDLE;

    // Reset before the transfer, so that a signal left over from an earlier one is not taken for
    // the end of this one.
    if (event_object) event_object->Reset();
    // Starts at zero, so a `run` that fails before it counts anything reports no bytes.
    uint32_t bytes = 0;
    const X_STATUS status = run(*file_object, &bytes);
    // Has to come before the routine is queued and the event is set, since whoever is told by
    // either may read the block at once.
    WriteStatus(status_block, status, bytes);
    // The completion routine is for successes: of a failure the caller knows by the result.
    if (routine && XSucceeded(status)) {
      // Queued to the thread that made the call, with its own context and the address of the
      // status block as arguments.
      XThread::Current()->EnqueueApc(routine, routine_context, status_block.guest_address(), 0);
    }
    // Set after failures too. A thread that waits for this event would otherwise not learn that
    // the transfer is over.
    if (event_object) event_object->Set(0, false);
    return status;
  }
};

}  // namespace

// Opens or creates a file in three steps that can each fail: the file system opens it, an object
// with a handle is made around it, and deletion on close is requested. All failures run through
// one exit, which takes back the handle and reports a count of 0. The unnamed parameters are
// ignored.
X_STATUS NtCreateFile_entry(MappedPtr<be_u32> out_handle, uint32_t desired_access,
                            MappedPtr<OBJECT_ATTRIBUTES> attributes,
                            MappedPtr<IO_STATUS_BLOCK> status_block, uint32_t, uint32_t, uint32_t,
                            FileDisposition disposition, uint32_t options) {
  // Checked before the first write. After it the handle is zeroed, so a later failure leaves no
  // stale value with the guest.
  if (!out_handle || !attributes) return X_STATUS_INVALID_PARAMETER;
  *out_handle = 0;
  KernelState* kernel_state = KernelState::Shared();

  std::unique_ptr<filesystem::File> file;
  FileAction action = FileAction::kOpened;
  // `file` and `action` are filled by this call. The action later goes to the guest in the status
  // block and tells what the disposition led to.
  X_STATUS status = kernel_state->file_system()->OpenFile(
      nullptr, PathBelow(attributes->root_directory, NameOf(attributes)), disposition,
      desired_access, options & kFileIsDirectory, options & kFileIsNotDirectory, &file, &action);
  object_ref<XFile> object;
  if (XSucceeded(status)) {
    // Either of the two options makes the file synchronous; which of them it was is not kept.
    const bool synchronous = options & (kFileSynchronousAlert | kFileSynchronousNonAlert);
    object = system::MakeObject<XFile>(kernel_state, std::move(file), synchronous);
    // A zero handle means that the object got no place in the table. Turned into a status here, it
    // takes the same exit as the other failures.
    if (!object->handle()) status = X_STATUS_NO_MEMORY;
  }
  // Can fail when the file is already open and has its handle, so the exit below has to cope with
  // an object as well as with none.
  if (XSucceeded(status) && options & kFileDeleteOnClose) status = object->SetDeleteOnClose(true);
  if (XFailed(status)) {
    // Without this the table would keep an open file under a handle that the guest never learns.
    if (object) object->RemoveFromTable();
    WriteStatus(status_block, status, 0);
    return status;
  }
  *out_handle = object->handle();
  WriteStatus(status_block, status, static_cast<uint32_t>(action));
  return status;
}
ZUB_EXPORT(NtCreateFile);

X_STATUS NtOpenFile_entry(MappedPtr<be_u32> out_handle, uint32_t desired_access,
                          MappedPtr<OBJECT_ATTRIBUTES> attributes,
                          MappedPtr<IO_STATUS_BLOCK> status_block, uint32_t options) {
  // The zeros fill the parameters that NtCreateFile ignores. kOpen is the only disposition, so the
  // guest has no way to choose another here.
  return NtCreateFile_entry(out_handle, desired_access, attributes, status_block, 0, 0, 0,
                            FileDisposition::kOpen, options);
}
ZUB_EXPORT(NtOpenFile);

X_STATUS NtReadFile_entry(uint32_t file, uint32_t event, uint32_t routine, uint32_t context,
                          MappedPtr<IO_STATUS_BLOCK> status_block, uint32_t buffer, uint32_t length,
                          MappedPtr<be_u64> byte_offset) {
  const Transfer transfer{file, event, routine, context, status_block};
  return transfer.Perform([=](XFile& file, uint32_t* bytes) {
    // The byte offset is read from guest memory only here, after Perform has accepted the handles.
    // `context` serves twice: as the argument of the completion routine and as a value that the
    // file gets with the transfer.
    return file.Read(buffer, length, ByteOffset(byte_offset), bytes, context);
  });
}
ZUB_EXPORT(NtReadFile);

X_STATUS NtReadFileScatter_entry(uint32_t file, uint32_t event, uint32_t routine, uint32_t context,
                                 MappedPtr<IO_STATUS_BLOCK> status_block, uint32_t segments,
                                 uint32_t length, MappedPtr<be_u64> byte_offset) {
  const Transfer transfer{file, event, routine, context, status_block};
  return transfer.Perform([=](XFile& file, uint32_t* bytes) {
    // Differs from NtReadFile only in the file's method and in `segments`, which takes the place
    // of the single buffer address.
    return file.ReadScatter(segments, length, ByteOffset(byte_offset), bytes, context);
  });
}
ZUB_EXPORT(NtReadFileScatter);

X_STATUS NtWriteFile_entry(uint32_t file, uint32_t event, uint32_t routine, uint32_t context,
                           MappedPtr<IO_STATUS_BLOCK> status_block, uint32_t buffer,
                           uint32_t length, MappedPtr<be_u64> byte_offset) {
  const Transfer transfer{file, event, routine, context, status_block};
  return transfer.Perform([=](XFile& file, uint32_t* bytes) {
    // Shares the order of status block, routine and event with the reads through Perform.
    return file.Write(buffer, length, ByteOffset(byte_offset), bytes, context);
  });
}
ZUB_EXPORT(NtWriteFile);

X_STATUS NtFlushBuffersFile_entry(uint32_t handle, MappedPtr<IO_STATUS_BLOCK> status_block) {
  const auto file = ObjectOfHandle<XFile>(handle);
  // A handle that is no file answers success, unlike in the reads and writes, and the status block
  // is written in that case too.
  const X_STATUS status = file ? file->file()->Flush() : X_STATUS_SUCCESS;
  WriteStatus(status_block, status, 0);
  return status;
}
ZUB_EXPORT(NtFlushBuffersFile);

X_STATUS NtQueryFullAttributesFile_entry(MappedPtr<OBJECT_ATTRIBUTES> attributes,
                                         MappedPtr<FILE_NETWORK_OPEN_INFORMATION> information) {
  if (!attributes || !information) return X_STATUS_INVALID_PARAMETER;
  // Asks the file system for the entry itself, so no file is opened and no handle is made.
  const auto entry = KernelState::Shared()->file_system()->ResolvePath(
      PathBelow(attributes->root_directory, NameOf(attributes)));
  if (!entry) return X_STATUS_NO_SUCH_FILE;
  *information = NetworkOpenInformation(entry->GetInfo());
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtQueryFullAttributesFile);

// One entry a call. A name starts a new listing, which calls without one continue.
X_STATUS NtQueryDirectoryFile_entry(uint32_t handle, uint32_t, uint32_t, uint32_t,
                                    MappedPtr<IO_STATUS_BLOCK> status_block,
                                    MappedPtr<FILE_DIRECTORY_INFORMATION> information,
                                    uint32_t length, MappedPtr<ANSI_STRING> name,
                                    uint32_t restart) {
  const auto file = ObjectOfHandle<XFile>(handle);
  if (!file) return X_STATUS_INVALID_HANDLE;
  if (!information) return X_STATUS_INVALID_PARAMETER;
  // The name decides between a new listing and the next entry, so the file object has to remember
  // its place between calls.
  const X_STATUS status = file->ListDirectory(
      information.get(), length, ReadTrimmedAnsiString(&GuestMemory(), name.get()), restart != 0);
  // The size counts the fixed record and the name that ListDirectory has just put there. After a
  // failure the record need not have been filled, so its name length is not read.
  const uint32_t written =
      XSucceeded(status) ? sizeof(FILE_DIRECTORY_INFORMATION) + information->name_length : 0;
  WriteStatus(status_block, status, written);
  return status;
}
ZUB_EXPORT(NtQueryDirectoryFile);

// No control code is served: a title that needs one shows which in the log.
X_STATUS NtDeviceIoControlFile_entry(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t,
                                     uint32_t control_code) {
  ZUB_WARN(Krnl, "NtDeviceIoControlFile: unknown control code {:#x}", control_code);
  return X_STATUS_INVALID_PARAMETER;
}
ZUB_EXPORT(NtDeviceIoControlFile);

// Completion ports.

X_STATUS NtCreateIoCompletion_entry(MappedPtr<be_u32> out_handle, uint32_t,
                                    MappedPtr<OBJECT_ATTRIBUTES> attributes) {
  // The callback that would set up the new object has nothing to do for a port.
  return CreateObject<XIOCompletion>(out_handle, attributes,
                                     [](XIOCompletion&) { return X_STATUS_SUCCESS; });
}
ZUB_EXPORT(NtCreateIoCompletion);

X_STATUS NtSetIoCompletion_entry(uint32_t handle, uint32_t key, uint32_t apc_context,
                                 uint32_t status, uint32_t information) {
  const auto port = ObjectOfHandle<XIOCompletion>(handle);
  if (!port) return X_STATUS_INVALID_HANDLE;
  // Queues the same four values that NtRemoveIoCompletion hands out again, so a title can post
  // results of its own.
  port->QueueCompletion({key, apc_context, status, information});
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtSetIoCompletion);

X_STATUS NtRemoveIoCompletion_entry(uint32_t handle, MappedPtr<be_u32> out_key,
                                    MappedPtr<be_u32> out_apc_context,
                                    MappedPtr<IO_STATUS_BLOCK> status_block,
                                    MappedPtr<be_s64> timeout) {
  // Negative times are relative and count units of 100 ns: 10,000,000 of them make one second.
  constexpr int64_t kSlice = -10'000'000;  // a second
  const auto port = ObjectOfHandle<XIOCompletion>(handle);
  if (!port) return X_STATUS_INVALID_HANDLE;
  system::IOCompletionRecord record;
  // Without a timeout the guest waits until a record comes, but in slices of a second, so that a
  // process that is ending is noticed between two of them. With a timeout the first wait that
  // fails is the final answer.
  while (!port->WaitForCompletion(timeout ? timeout->value() : kSlice, &record)) {
    if (timeout) return X_STATUS_TIMEOUT;
    if (platform::IsEnding()) return X_STATUS_CANCELLED;
  }
  if (out_key) *out_key = record.key;
  if (out_apc_context) *out_apc_context = record.apc_context;
  // The status of the finished operation goes into the block. The return value only tells that a
  // record was removed, so it is a success even when the operation failed.
  WriteStatus(status_block, record.status, record.information);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtRemoveIoCompletion);

// Links.

X_STATUS ObCreateSymbolicLink_entry(MappedPtr<ANSI_STRING> path, MappedPtr<ANSI_STRING> target) {
  filesystem::VirtualFileSystem& file_system = *KernelState::Shared()->file_system();
  const std::string link = LinkName(ReadTrimmedAnsiString(&GuestMemory(), path.get()));
  const std::string device = ReadTrimmedAnsiString(&GuestMemory(), target.get());
  // LinkName has already checked the link and answers an empty name for malformed text. The target
  // is checked here, before it is made canonical below.
  if (link.empty() || !IsValidText(device)) return X_STATUS_UNSUCCESSFUL;
  const bool registered =
      file_system.RegisterSymbolicLink(link, utf8::CanonicalizePath(device, U'\\'));
  return registered ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
}
ZUB_EXPORT(ObCreateSymbolicLink);

X_STATUS ObDeleteSymbolicLink_entry(MappedPtr<ANSI_STRING> path) {
  filesystem::VirtualFileSystem& file_system = *KernelState::Shared()->file_system();
  const std::string link = LinkName(ReadTrimmedAnsiString(&GuestMemory(), path.get()));
  return file_system.UnregisterSymbolicLink(link) ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
}
ZUB_EXPORT(ObDeleteSymbolicLink);

X_STATUS NtOpenSymbolicLinkObject_entry(MappedPtr<be_u32> out_handle,
                                        MappedPtr<OBJECT_ATTRIBUTES> attributes) {
  if (!out_handle || !attributes) return X_STATUS_INVALID_PARAMETER;
  KernelState* kernel_state = KernelState::Shared();
  // Found by name alone: the root directory in the attributes is not consulted.
  const std::string path = LinkName(NameOf(attributes));
  std::string target;
  // Looked up before an object is made, so an unknown name leaves nothing to take back.
  if (!kernel_state->file_system()->LookupSymbolicLink(path, &target)) {
    return X_STATUS_OBJECT_NAME_NOT_FOUND;
  }
  const auto link = system::NewObject<XSymbolicLink>(kernel_state);
  if (!link->handle()) return X_STATUS_NO_MEMORY;
  link->SetupNew(path, target);
  // Follows SetupNew, so the handle is published only when the link has its path and target.
  link->PublishHandle();
  *out_handle = link->handle();
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtOpenSymbolicLinkObject);

X_STATUS NtQuerySymbolicLinkObject_entry(uint32_t handle, MappedPtr<ANSI_STRING> target) {
  const auto link = ObjectOfHandle<XSymbolicLink>(handle);
  if (!link) return X_STATUS_INVALID_HANDLE;
  if (!target || !target->buffer) return X_STATUS_INVALID_PARAMETER;
  // Answers from the opened object and does not look the link up again in the file system.
  const std::string& text = link->target();
  // No terminator is written, so the text may fill the buffer exactly: 24 characters fit into a
  // maximum length of 24, 25 do not. A refusal leaves buffer and length untouched.
  if (text.size() > target->maximum_length) return X_STATUS_BUFFER_TOO_SMALL;
  text.copy(GuestMemory().TranslateVirtual<char>(target->buffer), text.size());
  // The test above bounds the size by the maximum length, so the cast loses nothing.
  target->length = static_cast<uint16_t>(text.size());
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(NtQuerySymbolicLinkObject);

// Devices of the console that nothing stands behind.

struct DEVICE_OBJECT {
  uint8_t unused_00[0x18];
  be_u32 extension;  // the driver's own bytes
  uint8_t unused_1C[0x34];
};
// The extension begins right behind the record, so this size also decides where the driver finds
// its bytes: 0x18 + 4 + 0x34 = 0x50.
static_assert(sizeof(DEVICE_OBJECT) == 0x50);

// The guest's driver gets a record to keep its state in. No request is ever sent to it.
X_STATUS IoCreateDevice_entry(uint32_t, uint32_t extension_size, uint32_t, uint32_t, uint32_t,
                              MappedPtr<be_u32> out_device) {
  if (!out_device) return X_STATUS_INVALID_PARAMETER;
  // Keeps the sum below within 32 bits: the largest size allowed gives 0x7FFFFFFF + 0x50 =
  // 0x8000004F.
  if (extension_size > INT32_MAX) return X_STATUS_NO_MEMORY;
  // One block holds the record and, behind it, the extension, so the two live and go together.
  const uint32_t device = GuestMemory().AllocKernelMemory(sizeof(DEVICE_OBJECT) + extension_size);
  if (!device) return X_STATUS_NO_MEMORY;
  if (extension_size) {
    // A guest address, as the guest follows it itself: a device at 0x1000 has its extension at
    // 0x1050.
    GuestMemory().TranslateVirtual<DEVICE_OBJECT>(device)->extension =
        device + sizeof(DEVICE_OBJECT);
  }
  *out_device = device;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(IoCreateDevice);

// From here down the exports only log and answer success, so that a title that checks the result
// goes on. No volume is dismounted, and files that are open on it stay open.
X_STATUS IoDismountVolumeByFileHandle_entry(uint32_t handle) {
  ZUB_DEBUG(Krnl, "IoDismountVolumeByFileHandle({:#x}) - stub", handle);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(IoDismountVolumeByFileHandle);

X_STATUS IoDismountVolumeByName_entry() {
  ZUB_DEBUG(Krnl, "IoDismountVolumeByName - stub");
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(IoDismountVolumeByName);

// Takes nothing but the control code, so no output buffer of the title is filled in spite of the
// success.
X_STATUS IoSynchronousDeviceIoControlRequest_entry(uint32_t control_code) {
  ZUB_DEBUG(Krnl, "IoSynchronousDeviceIoControlRequest({:#x}) - stub", control_code);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(IoSynchronousDeviceIoControlRequest);

X_STATUS StfsCreateDevice_entry() {
  ZUB_DEBUG(Krnl, "StfsCreateDevice - stub");
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(StfsCreateDevice);

// Every control code gets the same answer. The log is the only place that shows which one was
// asked for.
X_STATUS StfsControlDevice_entry(uint32_t, uint32_t control_code) {
  ZUB_DEBUG(Krnl, "StfsControlDevice({:#x}) - stub", control_code);
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(StfsControlDevice);

}  // namespace zub::kernel::xboxkrnl
