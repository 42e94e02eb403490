// The title's content packages. Whichever user it names, they are the signed-in one's.

#include <algorithm>
#include <cstring>

#include "guest_memory.h"
#include "xam/apps/app_ids.h"
#include "xam/content_devices.h"
#include "xam/enumerators.h"
#include "xam/requests.h"
#include "xam/users.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/content_packages.h"

namespace zub::kernel::xam {
namespace {

using system::KernelState;
using system::xam::ContentRecordFromData;
using system::xam::XCONTENT_DATA;
using system::xam::XCONTENT_RECORD;

// How a package is opened: the low bits of the call's flags.
enum class Creation : uint32_t {
  // These values come straight from the guest's flags by a cast, so they must not be renumbered.
  kCreateNew = 1,
  kCreateAlways = 2,
  kOpenExisting = 3,
  kOpenAlways = 4,
  kTruncateExisting = 5,
};
// Higher bits of the flags are dropped: 0x13 becomes 3, kOpenExisting.
constexpr uint32_t kCreationMask = 0xF;

// The title sees these numbers, both in its disposition and in the length of a request.
enum Disposition : uint32_t { kNeither, kCreated, kOpened };

system::xam::ContentPackageStore& Store() { return *KernelState::Shared()->content_packages(); }

// The view points into guest memory. Whoever keeps the name beyond the call must copy it, as
// yvXamContentCreate does.
std::string_view TextOf(MappedPtr<char> text) { return text ? text.get() : ""; }

// The record is copied, since the guest's may be aligned to four bytes only.
XCONTENT_RECORD CopyOfRecord(MappedPtr<void> guest_record) {
  // Does not test the pointer; the callers refuse null before they come here.
  XCONTENT_RECORD record;
  std::memcpy(&record, guest_record.get(), sizeof(record));
  return record;
}

// Holds copies: when it runs later, the title may have used its buffers for something else.
struct CreateRequest {
  std::string root_name;
  XCONTENT_RECORD record;
  Creation creation;

  // The disposition tells what was attempted, and stays kCreated or kOpened even when the store
  // fails, so it counts only together with X_ERROR_SUCCESS. The user is looked up when this runs,
  // not when the title made the call.
  std::pair<X_RESULT, Disposition> Run() const {
    const uint64_t xuid = Profile().xuid();
    const bool exists = Store().PackageExists(xuid, record);
    switch (creation) {
      case Creation::kCreateNew:
        if (exists) return {X_ERROR_ALREADY_EXISTS, kNeither};
        return {Store().CreatePackage(root_name, xuid, record), kCreated};
      case Creation::kOpenExisting:
        if (!exists) return {X_ERROR_PATH_NOT_FOUND, kNeither};
        return {Store().OpenPackage(root_name, xuid, record), kOpened};
      case Creation::kOpenAlways: {
        // Opens first and creates only if the package is not found. Any other failure is returned
        // as it is, so a package that exists but cannot be opened is not created anew.
        const X_RESULT opened = Store().OpenPackage(root_name, xuid, record);
        if (opened != X_ERROR_FILE_NOT_FOUND) return {opened, kOpened};
        return {Store().CreatePackage(root_name, xuid, record), kCreated};
      }
      case Creation::kTruncateExisting:
        // The only difference from kCreateAlways: there must be something to replace.
        if (!exists) return {X_ERROR_PATH_NOT_FOUND, kNeither};
        [[fallthrough]];
      case Creation::kCreateAlways:
        // Frees the root name before the package is replaced. The result is ignored, so having
        // nothing open under that name does not stop the call.
        Store().ClosePackage(root_name);
        return {Store().ReplacePackage(root_name, xuid, record), kCreated};
    }
    // The cast accepts any number, so flags whose low bits are 0 or 6 to 15 match no case and end
    // here.
    return {X_ERROR_INVALID_PARAMETER, kNeither};
  }
};

// The common end of the three create calls. Both ways run the same lambda, so a direct call and a
// request differ only in who receives the result.
X_RESULT yvXamContentCreate(MappedPtr<char> root_name, const XCONTENT_RECORD& record,
                            uint32_t flags, MappedPtr<be_u32> out_disposition,
                            uint32_t overlapped) {
  const CreateRequest request = {std::string(TextOf(root_name)), record,
                                 static_cast<Creation>(flags & kCreationMask)};
  const auto run = [=](uint32_t& extended_error, uint32_t& length) {
    const auto [result, disposition] = request.Run();
    // A request gets the plain code as its result and the HRESULT form as its extended error.
    extended_error = HResultOf(result);
    // Only a success reports a disposition. Opening an existing package gives 2 in both the length
    // and `out_disposition`; a failure gives 0 in both, whatever Run attempted.
    length = result == X_ERROR_SUCCESS ? disposition : kNeither;
    if (out_disposition) *out_disposition = length;
    return result;
  };
  if (!overlapped) {
    // Both are dropped here. A direct caller learns the disposition from `out_disposition` alone.
    uint32_t extended_error, length;
    return run(extended_error, length);
  }
  // Must come before the request is queued. Afterwards `run` may already have written the real
  // disposition from another thread, and this would overwrite it.
  if (out_disposition) *out_disposition = kNeither;
  KernelState::Shared()->CompleteOverlappedDeferredEx(run, overlapped);
  return X_ERROR_IO_PENDING;
}

}  // namespace

X_RESULT XamContentResolve_entry() {
  ZUB_WARN(Krnl, "XamContentResolve unimplemented!");
  return X_ERROR_NOT_FOUND;
}
ZUB_EXPORT(XamContentResolve);

// The user's own packages, then those of nobody. Device 0 is any.
X_HRESULT XamContentCreateEnumerator_entry(uint32_t, uint32_t device_id, uint32_t content_type,
                                           uint32_t, uint32_t items_per_call,
                                           MappedPtr<be_u32> out_buffer_size,
                                           MappedPtr<be_u32> out_handle) {
  // A refused call still sets the size to 0, so that the title is not left with an old one.
  if ((device_id && !FindContentDevice(device_id)) || !out_handle) {
    if (out_buffer_size) *out_buffer_size = 0;
    return X_E_INVALID_ARGUMENT;
  }
  const auto enumerator = system::NewObject<system::XStaticEnumerator<XCONTENT_DATA>>(
      KernelState::Shared(), items_per_call);
  // A known device other than the hard disk is no error; its list just stays empty.
  if (!device_id || device_id == system::xam::kHardDiskDeviceId) {
    for (const uint64_t xuid : {Profile().xuid(), uint64_t{0}}) {
      for (const XCONTENT_RECORD& record :
           Store().ListPackages(xuid, content_type, system::xam::kRunningTitle)) {
        *enumerator->AddItem() = record.data;
      }
    }
  }
  ZUB_DEBUG(Krnl, "XamContentCreateEnumerator: added {} items to enumerator",
            enumerator->item_count());
  return HandOutEnumerator(*enumerator, {kAnyUser, apps::kXamAppId, 0x20005, 0x20007},
                           out_buffer_size, out_handle);
}
ZUB_EXPORT(XamContentCreateEnumerator);

X_RESULT XamContentCreate_entry(uint32_t, MappedPtr<char> root_name, MappedPtr<XCONTENT_DATA> data,
                                uint32_t flags, MappedPtr<be_u32> out_disposition, uint32_t,
                                uint32_t overlapped) {
  // `data` is turned into a record at once, on the calling thread, so a request does not touch the
  // title's structure later.
  if (!data) return X_ERROR_INVALID_PARAMETER;
  return yvXamContentCreate(root_name, ContentRecordFromData(*data), flags, out_disposition,
                            overlapped);
}
ZUB_EXPORT(XamContentCreate);

X_RESULT XamContentCreateEx_entry(uint32_t user_index, MappedPtr<char> root_name,
                                  MappedPtr<XCONTENT_DATA> data, uint32_t flags,
                                  MappedPtr<be_u32> out_disposition, uint32_t, uint32_t, uint64_t,
                                  uint32_t overlapped) {
  // The other arguments are not used, so this acts just like XamContentCreate.
  return XamContentCreate_entry(user_index, root_name, data, flags, out_disposition, 0, overlapped);
}
ZUB_EXPORT(XamContentCreateEx);

// Takes a whole record instead of XCONTENT_DATA, so it is copied as it stands and not converted.
X_RESULT XamContentCreateInternal_entry(MappedPtr<char> root_name, MappedPtr<void> record,
                                        uint32_t flags, MappedPtr<be_u32> out_disposition, uint32_t,
                                        uint32_t, uint64_t, uint32_t overlapped) {
  if (!record) return X_ERROR_INVALID_PARAMETER;
  return yvXamContentCreate(root_name, CopyOfRecord(record), flags, out_disposition, overlapped);
}
ZUB_EXPORT(XamContentCreateInternal);

X_RESULT XamContentFlush_entry(MappedPtr<char> root_name, uint32_t overlapped) {
  // The store does its work before AnswerNow is called, so even with a request the calling thread
  // flushes the package. The calls below that end in AnswerNow work the same way.
  return AnswerNow(overlapped, Store().FlushPackage(TextOf(root_name)));
}
ZUB_EXPORT(XamContentFlush);

X_RESULT XamContentClose_entry(MappedPtr<char> root_name, uint32_t overlapped) {
  return AnswerNow(overlapped, Store().ClosePackage(TextOf(root_name)));
}
ZUB_EXPORT(XamContentClose);

// The user has made the saved games, and nothing else.
X_RESULT XamContentGetCreator_entry(uint32_t, MappedPtr<XCONTENT_DATA> data,
                                    MappedPtr<be_u32> out_is_creator, MappedPtr<void> out_xuid,
                                    uint32_t overlapped) {
  // `out_xuid` may be missing, but not the other two.
  if (!data || !out_is_creator) return X_ERROR_INVALID_PARAMETER;
  // For a missing package neither output is written.
  if (!Store().PackageExists(Profile().xuid(), ContentRecordFromData(*data))) {
    return AnswerNow(overlapped, X_ERROR_PATH_NOT_FOUND);
  }
  const bool is_creator = data->content_type == system::xam::kSavedGameContent;
  *out_is_creator = is_creator;
  // A saved game gives 1 and the user's xuid, other content 0 and 0. Both are written before
  // AnswerNow, since a title waiting for the request may read them as soon as it completes.
  if (out_xuid) StoreBig<uint64_t>(out_xuid.get(), is_creator ? Profile().xuid() : 0);
  return AnswerNow(overlapped, X_ERROR_SUCCESS);
}
ZUB_EXPORT(XamContentGetCreator);

// Without a buffer it tells the size.
X_RESULT XamContentGetThumbnail_entry(uint32_t, MappedPtr<XCONTENT_DATA> data,
                                      MappedPtr<char> buffer, MappedPtr<be_u32> size,
                                      uint32_t overlapped) {
  if (!data || !size) return X_ERROR_INVALID_PARAMETER;
  // Must be read before `*size` is overwritten, or the room would be compared with the thumbnail's
  // own size and always seem enough.
  const uint32_t room = *size;
  const auto thumbnail = Store().GetThumbnail(Profile().xuid(), ContentRecordFromData(*data));
  *size = thumbnail ? static_cast<uint32_t>(thumbnail->size()) : 0;
  if (!thumbnail) return AnswerNow(overlapped, X_ERROR_FILE_NOT_FOUND);
  // The needed size has been stored by now, so the title can try again. With 4096 bytes of room
  // and a thumbnail of 5000, it gets 5000 and this error, and nothing is copied.
  if (buffer && room < thumbnail->size()) return AnswerNow(overlapped, X_ERROR_INSUFFICIENT_BUFFER);
  if (buffer) std::ranges::copy(*thumbnail, buffer.get());
  return AnswerNow(overlapped, X_ERROR_SUCCESS);
}
ZUB_EXPORT(XamContentGetThumbnail);

X_RESULT XamContentSetThumbnail_entry(uint32_t, MappedPtr<XCONTENT_DATA> data, uint32_t buffer,
                                      uint32_t size, uint32_t overlapped) {
  const auto bytes = GuestArray<const char>(buffer, size);
  // Also refuses a buffer that GuestArray does not return at its full size, so the store never
  // gets part of an image.
  if (!data || bytes.size() != size) return X_ERROR_INVALID_PARAMETER;
  return AnswerNow(overlapped, Store().SetThumbnail(Profile().xuid(), ContentRecordFromData(*data),
                                                    {bytes.data(), bytes.size()}));
}
ZUB_EXPORT(XamContentSetThumbnail);

X_RESULT XamContentDelete_entry(uint32_t, MappedPtr<XCONTENT_DATA> data, uint32_t overlapped) {
  if (!data) return X_ERROR_INVALID_PARAMETER;
  return AnswerNow(overlapped,
                   Store().DeletePackage(Profile().xuid(), ContentRecordFromData(*data)));
}
ZUB_EXPORT(XamContentDelete);

X_RESULT XamContentDeleteInternal_entry(MappedPtr<void> record, uint32_t overlapped) {
  if (!record) return X_ERROR_INVALID_PARAMETER;
  // The counterpart of XamContentDelete for callers that hold a whole record; it still deletes
  // under the signed-in user.
  return AnswerNow(overlapped, Store().DeletePackage(Profile().xuid(), CopyOfRecord(record)));
}
ZUB_EXPORT(XamContentDeleteInternal);

}  // namespace zub::kernel::xam
