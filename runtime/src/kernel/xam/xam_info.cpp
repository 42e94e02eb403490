// Small questions about the console, and the loader. No other title is ever started.

#include <algorithm>

#include "guest_memory.h"
#include "platform/time.h"
#include "xam/xam_module.h"
#include "zub/core/bits.h"
#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/guest_text.h"

namespace zub::kernel::xam {
namespace {

using system::KernelState;

// Answers a title's questions about the console, formats dates and resource locators as guest
// text, and keeps what a title leaves behind for a launch. The launch record and the address of
// the online schema live in the XamModule that Library() returns, and the exports that touch them
// hold the global mutex. The text exports build a narrow string and end in WriteGuestText, which
// converts it and narrows the target to what the text needs. XamLoaderLaunchTitle records flags
// and path first and terminates the title afterwards.
constexpr uint32_t kDvdTrayClosed = 1;

constexpr uint8_t kOnlineSchema[44] = {
    0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x2C, 0x00, 0x00, 0x00, 0x2C, 0x00, 0x00, 0x00, 0x2C, 0x00, 0x00, 0x00, 0x04, 0x00, 0x00,
    0x00, 0x2C, 0x00, 0x00, 0x00, 0x00, 0x00, 0x2C, 0x00, 0x00, 0x00, 0x00, 0x00, 0x18};

struct OnlineSchemaBlock {
  be_u32 schema_address;
  be_u32 schema_size;
  uint8_t schema[sizeof(kOnlineSchema)];
};
// The title reads this block by fixed offsets, so there must be no padding: 4 + 4 + 44 bytes make
// 52.
static_assert(sizeof(OnlineSchemaBlock) == 52);

// The kernel state holds the library for as long as there are guest threads.
XamModule& Library() {
  return static_cast<XamModule&>(*KernelState::Shared()->FindKernelModule("xam.xex"));
}

// Titles name more room than they have: what the text needs is enough.
void WriteGuestText(uint32_t buffer, uint32_t length, std::string_view text) {
  const std::u16string units = ToWideUnits(text);
  // One unit is added for the terminator. A text of 10 units in a buffer named as 260 gets a span
  // of 11; a buffer named as 4 keeps its 4.
  WriteWideText(GuestArray<be_u16>(buffer, std::min<size_t>(length, units.size() + 1)), units);
}

// `format` takes month, day, year, hour and minute. A time that there is not gives the empty text.
void FormatLocalTime(std::string_view format, uint64_t time, uint32_t buffer, uint32_t length) {
  // The whole buffer is cleared here, since WriteGuestText touches no more than the text and its
  // terminator.
  std::ranges::fill(GuestArray<be_u16>(buffer, length), 0);
  const FILETIME file_time = {LowHalf(time), HighHalf(time)};
  SYSTEMTIME universal, local = {};
  // The second conversion runs only if the first worked, so `universal` is never read unset. The
  // null zone means the time zone that is set on this machine.
  const bool is_time = FileTimeToSystemTime(&file_time, &universal) &&
                       SystemTimeToTzSpecificLocalTime(nullptr, &universal, &local);
  // The pattern is chosen at run time, so it has to go through fmt::runtime. Patterns pick their
  // arguments by position: 0 month, 1 day, 2 year, 3 hour, 4 minute.
  WriteGuestText(buffer, length,
                 is_time ? fmt::format(fmt::runtime(format), local.wMonth, local.wDay, local.wYear,
                                       local.wHour, local.wMinute)
                         : "");
}

// A resource lies in a section of a module, or without one in a file beside the title.
X_RESULT keXamBuildResourceLocator(uint32_t module, std::string_view container,
                                   MappedPtr<be_u16> resource_name, uint32_t buffer,
                                   uint32_t length) {
  const std::string resource = ReadWideText(resource_name.get());
  if (!module) {
    ZUB_DEBUG(Krnl, "XamBuildResourceLocator({0}) returning locator to local file {0}.xzp",
              container);
  }
  const std::string locator = module
                                  ? fmt::format("section://{:X},{}#{}", module, container, resource)
                                  : fmt::format("file://media:/{}.xzp#{}", container, resource);
  WriteGuestText(buffer, length, locator);
  return X_ERROR_SUCCESS;
}

// Turns the path that a title names into one to keep for the launch. An empty path means the
// default executable, and a bare file name is taken to lie beside the running one.
std::string LaunchPathOf(std::string_view path) {
  if (path.empty()) return "game:\\default.xex";
  const auto executable = KernelState::Shared()->ExecutableModule();
  // A path with a folder in it is kept as it is, and so is a bare name when no executable is
  // loaded to take the folder from.
  if (!executable || FileNameOf(path) != path) return std::string(path);
  const std::string& beside = executable->ModulePath();
  // Cuts the file name off the running module's path and puts the new one in its place:
  // game:\sub\default.xex and b.xex give game:\sub\b.xex.
  return beside.substr(0, beside.size() - FileNameOf(beside).size()).append(path);
}

}  // namespace

// The console

uint32_t XGetAVPack_entry() {
  constexpr uint32_t kAvPack = 6;
  ZUB_NOISY(Krnl, "[XGetAVPack] -> {}", kAvPack);
  return kAvPack;
}
ZUB_EXPORT(XGetAVPack);

X_RESULT XamLoaderGetDvdTrayState_entry(MappedPtr<be_u32> state) {
  if (state) *state = kDvdTrayClosed;
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamLoaderGetDvdTrayState);

X_RESULT XamSwapDisc_entry(uint32_t disc) {
  ZUB_DEBUG(Krnl, "XamSwapDisc({}) - stub, returning success", disc);
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamSwapDisc);

uint32_t XamGetOnlineSchema_entry() {
  // Held over both the test and the allocation, so that two threads asking at once share one
  // block.
  const GlobalLock lock = AcquireGlobalMutex();
  // A reference into the library: the assignment below is what later calls find. After a failed
  // allocation it is 0 again, so the next call tries anew.
  uint32_t& address = Library().online_schema;
  if (address) return address;
  address = GuestMemory().AllocKernelMemory(sizeof(OnlineSchemaBlock));
  if (auto* const block = GuestPointer<OnlineSchemaBlock>(address)) {
    // The title follows this pointer, so it must be a guest address: the bytes start 8 past the
    // block, after the two words.
    block->schema_address = address + offsetof(OnlineSchemaBlock, schema);
    block->schema_size = sizeof(kOnlineSchema);
    std::ranges::copy(kOnlineSchema, block->schema);
  }
  return address;
}
ZUB_EXPORT(XamGetOnlineSchema);

// Always succeeds: without memory the address is 0, which is what the title looks at.
X_RESULT XamAlloc_entry(uint32_t, uint32_t size, MappedPtr<be_u32> out_address) {
  if (!out_address) return X_ERROR_INVALID_PARAMETER;
  *out_address = GuestMemory().AllocKernelMemory(size);
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamAlloc);

X_RESULT XamFree_entry(uint32_t address) {
  GuestMemory().FreeKernelMemory(address);
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamFree);

// Texts

void XamFormatDateString_entry(uint32_t, uint64_t time, uint32_t buffer, uint32_t length) {
  // Month first: 9 March 2008 becomes 03/09/2008.
  FormatLocalTime("{0:02d}/{1:02d}/{2}", time, buffer, length);
}
ZUB_EXPORT(XamFormatDateString);

void XamFormatTimeString_entry(uint32_t, uint64_t time, uint32_t buffer, uint32_t length) {
  // On the 24-hour clock: five past six in the evening becomes 18:05. The date arguments are
  // passed too and go unused.
  FormatLocalTime("{3:02d}:{4:02d}", time, buffer, length);
}
ZUB_EXPORT(XamFormatTimeString);

X_RESULT XamBuildResourceLocator_entry(uint32_t module, MappedPtr<be_u16> container,
                                       MappedPtr<be_u16> resource, uint32_t buffer,
                                       uint32_t length) {
  // The converted container name is a temporary. It lives until the call has returned, which is as
  // long as the view of it is used.
  return keXamBuildResourceLocator(module, ReadWideText(container.get()), resource, buffer, length);
}
ZUB_EXPORT(XamBuildResourceLocator);

X_RESULT XamBuildGamercardResourceLocator_entry(MappedPtr<be_u16> resource, uint32_t buffer,
                                                uint32_t length) {
  return keXamBuildResourceLocator(0, "gamercrd", resource, buffer, length);
}
ZUB_EXPORT(XamBuildGamercardResourceLocator);

X_RESULT XamBuildSharedSystemResourceLocator_entry(MappedPtr<be_u16> resource, uint32_t buffer,
                                                   uint32_t length) {
  return keXamBuildResourceLocator(0, "shrdres", resource, buffer, length);
}
ZUB_EXPORT(XamBuildSharedSystemResourceLocator);

// A second name for the same function, so that the export of this name has an `_entry` of its own
// to bind to.
constexpr auto& XamBuildLegacySystemResourceLocator_entry =
    XamBuildSharedSystemResourceLocator_entry;
ZUB_EXPORT(XamBuildLegacySystemResourceLocator);

X_RESULT XamBuildXamResourceLocator_entry(MappedPtr<be_u16> resource, uint32_t buffer,
                                          uint32_t length) {
  return keXamBuildResourceLocator(0, "xam", resource, buffer, length);
}
ZUB_EXPORT(XamBuildXamResourceLocator);

// The title and its loader

uint32_t XamGetCurrentTitleId_entry() { return KernelState::Shared()->GetTitleId(); }
ZUB_EXPORT(XamGetCurrentTitleId);

X_STATUS XamGetExecutionId_entry(MappedPtr<be_u32> out_address) {
  const auto executable = KernelState::Shared()->ExecutableModule();
  if (!executable) return X_STATUS_NOT_FOUND;
  uint32_t address;
  // The address is set by the lookup and is read only once the status has been checked.
  const X_STATUS status =
      executable->LookupGuestHeaderField(runtime::executable::kExecutionInformation, &address);
  if (XFailed(status)) return status;
  if (out_address) *out_address = address;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XamGetExecutionId);

X_RESULT XamLoaderSetLaunchData_entry(uint32_t address, uint32_t size) {
  const auto data = GuestArray<const uint8_t>(address, size);
  // A range that cannot be had in full is refused before the stored data changes. A size of 0 that
  // passes here empties the store, and the two getters then answer X_ERROR_NOT_FOUND.
  if (data.size() != size) return X_ERROR_INVALID_PARAMETER;
  const GlobalLock lock = AcquireGlobalMutex();
  // The bytes are copied, so the title may reuse its buffer at once. Earlier data is replaced, not
  // added to.
  Library().launch.data.assign(data.begin(), data.end());
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamLoaderSetLaunchData);

X_RESULT XamLoaderGetLaunchDataSize_entry(MappedPtr<be_u32> out_size) {
  if (!out_size) return X_ERROR_INVALID_PARAMETER;
  const GlobalLock lock = AcquireGlobalMutex();
  *out_size = static_cast<uint32_t>(Library().launch.data.size());
  // The size has been written by now even when it is 0 and the answer is X_ERROR_NOT_FOUND.
  return *out_size ? X_ERROR_SUCCESS : X_ERROR_NOT_FOUND;
}
ZUB_EXPORT(XamLoaderGetLaunchDataSize);

X_RESULT XamLoaderGetLaunchData_entry(MappedPtr<uint8_t> buffer, uint32_t size) {
  const GlobalLock lock = AcquireGlobalMutex();
  const std::vector<uint8_t>& data = Library().launch.data;
  // Missing data is reported ahead of a missing buffer, so a null buffer gets
  // X_ERROR_INVALID_PARAMETER only when there is something to copy.
  if (data.empty()) return X_ERROR_NOT_FOUND;
  if (!buffer) return X_ERROR_INVALID_PARAMETER;
  // The smaller of the two sizes is copied: of 100 stored bytes a buffer of 64 gets the first 64,
  // and the call still succeeds. The data stays, so it can be read again.
  std::copy_n(data.begin(), std::min<size_t>(data.size(), size), buffer.get());
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamLoaderGetLaunchData);

void XamLoaderTerminateTitle_entry() { KernelState::Shared()->TerminateTitle(); }
ZUB_EXPORT(XamLoaderTerminateTitle);

void XamLoaderLaunchTitle_entry(MappedPtr<char> path, uint32_t flags) {
  {
    // The inner block releases the mutex before TerminateTitle runs, so that ending the title does
    // not happen with the lock held.
    const GlobalLock lock = AcquireGlobalMutex();
    LaunchState& launch = Library().launch;
    launch.flags = flags;
    // A null path leaves the earlier one in place, while an empty string replaces it with the
    // default executable. The flags are replaced in both cases.
    if (path) launch.path = LaunchPathOf(path.get());
  }
  KernelState::Shared()->TerminateTitle();
}
ZUB_EXPORT(XamLoaderLaunchTitle);

}  // namespace zub::kernel::xam
