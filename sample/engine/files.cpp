/*
 * Reads or writes a whole file in one go through the kernel's file functions. Both ways build a
 * Request from the path, open the file, move the bytes, wait for the end and close the handle.
 * They return true only if the full size was moved.
 */
#include "engine/files.h"

#include "guest/functions.h"
#include "zub/guest/guest_records.h"

namespace sample {
namespace {

constexpr uint32_t kToRead = 0x80100000;
constexpr uint32_t kToWrite = 0x40100000;
constexpr uint32_t kIgnoreCase = 0x40;
constexpr uint32_t kOrdinaryFile = 0x80;
constexpr uint32_t kEmptyOrCreate = 5;
constexpr uint32_t kNoFolderAndSynchronous = 0x60;

struct Request {
  bool Moved(uint32_t status, uint32_t size) const {
    // A short transfer counts as a failure, even if the kernel reports success.
    return status == 0 && status_block.information == size;
  }

  be_u32 handle;
  zub::IO_STATUS_BLOCK status_block;
  zub::OBJECT_ATTRIBUTES attributes;
  zub::ANSI_STRING name;
  char path[128];
};

Request* RequestFor(const char* path) {
  Request* const request = Local<Request>();
  CopyText(request->path, path);
  request->name.length = std::strlen(request->path);
  request->name.maximum_length = sizeof(request->path);
  // The record holds addresses of its own members, so it must stay where it is until the file is
  // closed.
  request->name.buffer = AddressOf(request->path);
  request->attributes.name = AddressOf(&request->name);
  request->attributes.attributes = kIgnoreCase;
  return request;
}

}  // namespace

bool FS_Read(const char* path, void* buffer, uint32_t size) {
  Request* const file = RequestFor(path);
  if (NtOpenFile(&file->handle, kToRead, &file->attributes, &file->status_block,
                 kNoFolderAndSynchronous) != 0) {
    return false;
  }
  // The call is an argument, so it has filled in the status block before Moved looks at it.
  const bool is_whole = file->Moved(
      NtReadFile(file->handle, 0, 0, nullptr, &file->status_block, buffer, size, nullptr), size);
  NtClose(file->handle);
  return is_whole;
}

bool FS_Write(const char* path, const void* bytes, uint32_t size) {
  Request* const file = RequestFor(path);
  // An existing file is emptied first, so no old bytes remain behind shorter new contents.
  if (NtCreateFile(&file->handle, kToWrite, &file->attributes, &file->status_block, nullptr,
                   kOrdinaryFile, 0, kEmptyOrCreate, kNoFolderAndSynchronous) != 0) {
    return false;
  }
  const bool is_whole = file->Moved(
      NtWriteFile(file->handle, 0, 0, nullptr, &file->status_block, bytes, size, nullptr), size);
  // Closing stands first, so it happens even after a failed write.
  return NtClose(file->handle) == 0 && is_whole;
}

}  // namespace sample
