/*
 * Gives out address space in reservations and opens their pages by committing them, on top of the
 * host's mmap and mprotect. A reservation starts as host pages without access, recorded in
 * `reservations` and in the page table. Committing and protecting then go through SetPageState,
 * which changes the host first and the table after. Views of a FileMapping work the same way, but
 * whether a page is committed belongs to the mapping, so a commit through one view reaches the
 * others. The helpers that use `reservations` or change the page table expect their caller to hold
 * memory_mutex.
 */
#include "platform/memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <map>
#include <mutex>
#include <vector>

#include "file.h"
#include "object.h"
#include "page_table.h"
#include "platform/error.h"
#include "platform/names.h"
#include "platform/rounding.h"

namespace platform {
namespace {

// Reservations and views begin at multiples of this, while their lengths are counted in pages.
constexpr size_t kGranularity = 0x10000;

struct Protection {
  DWORD protect;
  PageState state;
  int host;
};

// A state that is missing here, such as kReserved, makes FindProtection answer null, which callers
// take as not committed.
constexpr Protection kProtections[] = {
    {PAGE_NOACCESS, PageState::kNoAccess, PROT_NONE},
    {PAGE_READONLY, PageState::kReadOnly, PROT_READ},
    {PAGE_READWRITE, PageState::kReadWrite, PROT_READ | PROT_WRITE},
    {PAGE_EXECUTE_READ, PageState::kExecuteRead, PROT_READ | PROT_EXEC},
    {PAGE_EXECUTE_READWRITE, PageState::kExecuteReadWrite, PROT_READ | PROT_WRITE | PROT_EXEC},
};

const Protection* FindProtection(DWORD protect) {
  const auto* found = std::ranges::find(kProtections, protect, &Protection::protect);
  return found == std::end(kProtections) ? nullptr : found;
}

const Protection* FindProtection(PageState state) {
  const auto* found = std::ranges::find(kProtections, state, &Protection::state);
  return found == std::end(kProtections) ? nullptr : found;
}

struct PageRange {
  size_t first;
  size_t count;

  size_t end() const { return first + count; }
  void* address() const { return reinterpret_cast<void*>(first << kPageShift); }
  size_t size() const { return count << kPageShift; }
};

// The pages that hold [address, address + size). Empty when that is no range of user addresses.
PageRange PagesOf(const void* address, size_t size) {
  // The size is compared with what is left below the limit, because start + size could overflow.
  // With 4 KiB pages, two bytes at 0x1FFF touch pages 1 and 2, so the answer is {1, 2}.
  const uintptr_t start = reinterpret_cast<uintptr_t>(address);
  const uintptr_t limit = PageTable::kPageCount << kPageShift;
  if (size == 0 || start >= limit || size > limit - start) return {0, 0};
  const size_t first = start >> kPageShift;
  return {first, ((start + size - 1) >> kPageShift) - first + 1};
}

// Shared memory that views show.
class FileMapping : public KernelObject {
 public:
  // Takes over the descriptor and closes it in the end. A last page that is only partly used
  // counts as a whole one.
  FileMapping(int file, uint64_t size, bool committed)
      : file_(file), committed_((size + kPageSize - 1) >> kPageShift, committed) {}
  ~FileMapping() override { close(file_); }

  int file() const { return file_; }
  size_t page_count() const { return committed_.size(); }

  bool IsCommitted(size_t page) const { return committed_[page]; }
  // Counts the pages from `page` on, up to `end`, that are committed or not as it is.
  size_t CountAlike(size_t page, size_t end) const {
    // Searches for the first byte of the opposite value, which works because the bytes are only
    // ever 0 or 1. For 1 1 0 0 from page 0 up to 4 it finds the 0 at index 2 and answers 2. `page`
    // has to be below `end`.
    const void* other = std::memchr(&committed_[page], !committed_[page], end - page);
    return other ? static_cast<const uint8_t*>(other) - &committed_[page] : end - page;
  }
  void Commit(size_t first, size_t count) { std::memset(&committed_[first], true, count); }

 private:
  const int file_;
  std::vector<uint8_t> committed_;  // a bool for each page
};

// What one call reserved: a view of a mapping, or private memory.
struct Reservation {
  PageRange pages;
  ObjectRef<FileMapping> mapping;  // null for private memory
  size_t mapping_page;             // that the view begins with
  PageState access;                // of the view's pages, once they are committed
};

// A leaf lock. Fault handlers take it, so nothing under it touches memory that can fault.
std::mutex memory_mutex;
// Reservations never overlap, since each one lies on addresses that the host had free.
// FindReservation relies on that.
std::map<size_t, Reservation> reservations;  // by first page
constinit PageTable page_table;

// The reservation that holds all of the pages.
Reservation* FindReservation(PageRange pages) {
  // Only the last reservation that starts at or before the first page can hold it, so checking the
  // end is enough. With one reservation of pages 16 to 31, {20, 4} ends at 24 and is found, while
  // {20, 20} ends at 40 and is not. A range in a gap fails the same check.
  auto next = reservations.upper_bound(pages.first);
  if (pages.count == 0 || next == reservations.begin()) return nullptr;
  Reservation& found = std::prev(next)->second;
  return pages.end() <= found.pages.end() ? &found : nullptr;
}

bool ProtectHostPages(PageRange pages, PageState state) {
  const Protection* protection = FindProtection(state);
  // States without a protection, like kReserved, become PROT_NONE. SetPageState needs this when it
  // puts reserved pages back.
  return mprotect(pages.address(), pages.size(), protection ? protection->host : PROT_NONE) == 0;
}

bool SetPageState(PageRange pages, PageState state) {
  // Memory that is used again mostly has the right access already.
  if (page_table.StateOf(pages.first) == state) {
    // Skips the leading run that has the state already, and with it the host call if nothing is
    // left. Only the front is trimmed: later pages that match are simply set again.
    const size_t alike = page_table.CountAlike(pages.first, pages.end());
    pages = {pages.first + alike, pages.count - alike};
    if (pages.count == 0) return true;
  }
  // The table changes only after the host did. Until then it holds the old states, which the loop
  // below needs to restore each run.
  if (ProtectHostPages(pages, state)) {
    page_table.SetState(pages.first, pages.count, state);
    return true;
  }
  // The host ran out of mappings half way. Taking back what it did needs none.
  while (pages.count) {
    const size_t alike = page_table.CountAlike(pages.first, pages.end());
    ProtectHostPages({pages.first, alike}, page_table.StateOf(pages.first));
    pages = {pages.first + alike, pages.count - alike};
  }
  return false;
}

// Gives the view's own access to those of the mapping's pages that it shows as not committed.
bool ShowMappingPages(const Reservation& view, size_t first, size_t count) {
  // Cuts the mapping's pages down to those in the view, then turns them into address pages. If a
  // view at page 1000 begins with mapping page 16 and has 16 pages, committing mapping pages 10 to
  // 19 leaves 16 to 19, which are pages 1000 to 1003.
  const size_t start = std::max(first, view.mapping_page);
  const size_t end = std::min(first + count, view.mapping_page + view.pages.count);
  if (start >= end) return true;
  PageRange rest{view.pages.first + start - view.mapping_page, end - start};
  while (rest.count) {
    const size_t alike = page_table.CountAlike(rest.first, rest.end());
    // Pages in another state are left alone, so an access that VirtualProtect gave them survives a
    // later commit.
    if (page_table.StateOf(rest.first) == PageState::kReserved &&
        !SetPageState({rest.first, alike}, view.access)) {
      return false;
    }
    rest = {rest.first + alike, rest.count - alike};
  }
  return true;
}

bool CommitMappingPages(FileMapping& mapping, size_t first, size_t count) {
  // Nothing to do if one committed run covers the whole range. A single page that is not committed
  // sends the whole range through the views.
  if (mapping.IsCommitted(first) && mapping.CountAlike(first, first + count) == count) return true;
  // Each view of this mapping has to open the pages, including views other than the one the commit
  // came through. The mapping records them last, once all views show them.
  for (const auto& [page, view] : reservations) {
    if (view.mapping.get() == &mapping && !ShowMappingPages(view, first, count)) return false;
  }
  mapping.Commit(first, count);
  return true;
}

bool CommitPages(PageRange pages, PageState state) {
  Reservation* reservation = FindReservation(pages);
  if (!reservation) {
    SetLastError(ERROR_INVALID_ADDRESS);
    return false;
  }
  if (reservation->mapping) {
    // Counts from the view's start: in a view at page 1000 that begins with mapping page 16, page
    // 1005 is mapping page 21.
    const size_t page = reservation->mapping_page + pages.first - reservation->pages.first;
    if (!CommitMappingPages(*reservation->mapping, page, pages.count)) {
      SetLastError(ERROR_NOT_ENOUGH_MEMORY);
      return false;
    }
  }
  // Comes after the mapping's commit, which gives new pages the view's own access. This puts the
  // requested one on the pages of this call, and also changes pages that were committed before.
  if (!SetPageState(pages, state)) {
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return false;
  }
  return true;
}

// Maps `size` bytes at `base`, which has to be free, or at any multiple of the granularity.
void* MapPages(void* base, size_t size, int flags, int file, off_t offset) {
  if (base) {
    // MAP_FIXED_NOREPLACE makes the host refuse a range that is in use, where MAP_FIXED would
    // silently replace what is there.
    void* mapped = mmap(base, size, PROT_NONE, flags | MAP_FIXED_NOREPLACE, file, offset);
    return mapped == MAP_FAILED ? nullptr : mapped;
  }
  // Takes more than needed, to find room for an aligned start.
  void* room = mmap(nullptr, size + kGranularity, PROT_NONE,
                    MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (room == MAP_FAILED) return nullptr;
  const uintptr_t start = reinterpret_cast<uintptr_t>(room);
  const uintptr_t aligned = RoundUp(start, kGranularity);
  void* mapped =
      mmap(reinterpret_cast<void*>(aligned), size, PROT_NONE, flags | MAP_FIXED, file, offset);
  if (mapped == MAP_FAILED) {
    munmap(room, size + kGranularity);
    return nullptr;
  }
  // Gives back the unused ends. If the room starts at 0x13000, the aligned start is 0x20000:
  // 0xD000 bytes go in front and 0x3000 behind. The host's start is a multiple of the page size,
  // so the front is always shorter than the granularity and the tail is never empty, which is why
  // only the front needs a check.
  if (aligned > start) munmap(room, aligned - start);
  munmap(reinterpret_cast<void*>(aligned + size), start + kGranularity - aligned);
  return mapped;
}

bool AddReservation(Reservation reservation) {
  const PageRange pages = reservation.pages;
  // Prepare is the step that can fail, so it comes before the table and the map change. On false
  // the host pages still belong to the caller, who has to unmap them.
  if (!page_table.Prepare(pages.first, pages.count)) return false;
  page_table.SetReservation(pages.first, pages.count, PageState::kReserved);
  reservations.emplace(pages.first, std::move(reservation));
  return true;
}

void RemoveReservation(const Reservation& reservation) {
  // A copy, because erasing destroys the reservation that the argument refers to, and its
  // reference to the mapping with it.
  const PageRange pages = reservation.pages;
  page_table.Clear(pages.first, pages.count);
  munmap(pages.address(), pages.size());
  reservations.erase(pages.first);
}

// Answers the start of the reserved pages, or null.
void* ReservePrivatePages(void* address, size_t size) {
  const uintptr_t start = reinterpret_cast<uintptr_t>(address);
  // Moves the start down to the granularity and lengthens the size by as much, so that the
  // requested bytes stay covered. For 0x1000 bytes at 0x12345000 it reserves 0x6000 bytes at
  // 0x12340000.
  const PageRange wanted = PagesOf(reinterpret_cast<void*>(start & ~(kGranularity - 1)),
                                   size + (start & (kGranularity - 1)));
  if (wanted.count == 0) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  void* base = MapPages(address ? wanted.address() : nullptr, wanted.size(),
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (!base) {
    SetLastError(address ? ERROR_INVALID_ADDRESS : ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
  }
  const PageRange pages = PagesOf(base, wanted.size());
  if (!AddReservation({pages, {}, 0, PageState::kNoAccess})) {
    munmap(base, pages.size());
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
  }
  return base;
}

int CreateSharedMemory(uint64_t size, LPCWSTR name) {
  // There is no file to take a length from, so zero cannot mean the whole of it here.
  if (!size) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return -1;
  }
  // The name is only a label for the host's memory; the descriptor is what the mapping uses.
  const std::string label = name ? HostName(name) : "mapping";
  const int memory = memfd_create(label.c_str(), MFD_CLOEXEC);
  if (memory >= 0 && ftruncate(memory, RoundUp(size, kPageSize)) == 0) {
    return memory;
  }
  if (memory >= 0) close(memory);
  SetLastError(ERROR_NOT_ENOUGH_MEMORY);
  return -1;
}

// The file that a mapping shows. It has to be as long as the mapping, or touching it would fault.
int OpenFileMemory(HANDLE handle, bool writable, uint64_t* size) {
  const FileObject* file = ObjectFromHandle<FileObject>(handle);
  struct stat status;
  if (!file || fstat(file->descriptor(), &status) != 0) return -1;
  const uint64_t length = status.st_size;
  // Zero asks for the whole file. The length goes back through `size`, as the caller needs it for
  // the FileMapping.
  if (!*size) *size = length;
  if (!*size) {
    SetLastError(ERROR_FILE_INVALID);
    return -1;
  }
  if (*size > length) {
    // Only a writable mapping may make the file longer. posix_fallocate returns its error and
    // leaves errno alone, so errno is set by hand before it is translated.
    const int error = writable ? posix_fallocate(file->descriptor(), 0, *size) : ENOMEM;
    if (error) {
      errno = error;
      SetLastErrorFromErrno();
      return -1;
    }
  }
  // A descriptor of its own, since FileMapping closes the one it gets and the file object keeps
  // using the other.
  return fcntl(file->descriptor(), F_DUPFD_CLOEXEC, 0);
}

}  // namespace
}  // namespace platform

using namespace platform;

void GetSystemInfo(SYSTEM_INFO* info) { *info = {kPageSize, kGranularity}; }

LPVOID VirtualAlloc(LPVOID address, SIZE_T size, DWORD type, DWORD protect) {
  const Protection* protection = FindProtection(protect);
  if (!protection || !type || (type & ~(MEM_COMMIT | MEM_RESERVE)) || !size) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  std::lock_guard lock(memory_mutex);
  void* reserved = nullptr;
  // Without an address there is nothing to commit into, so MEM_COMMIT alone reserves as well.
  if ((type & MEM_RESERVE) || !address) {
    reserved = ReservePrivatePages(address, size);
    if (!reserved) return nullptr;
    if (!address) address = reserved;
  }
  const PageRange pages = PagesOf(address, size);
  if ((type & MEM_COMMIT) && !CommitPages(pages, protection->state)) {
    // Undoes only a reservation made by this call. One that existed before stays when the commit
    // fails.
    if (reserved) RemoveReservation(*FindReservation(pages));
    return nullptr;
  }
  // A new reservation answers its start, which may lie below the requested address; a commit alone
  // answers the start of the first page.
  return reserved ? reserved : pages.address();
}

BOOL VirtualFree(LPVOID address, SIZE_T size, DWORD type) {
  std::lock_guard lock(memory_mutex);
  const bool whole = size == 0;
  // One byte is enough to find the reservation when size 0 asks for all of it.
  const PageRange pages = PagesOf(address, whole ? 1 : size);
  Reservation* reservation = FindReservation(pages);
  if (!reservation) {
    SetLastError(ERROR_INVALID_ADDRESS);
    return FALSE;
  }
  const bool at_start = address == reservation->pages.address();
  // Views are left to UnmapViewOfFile. Size 0 needs the exact start of the reservation, and
  // MEM_RELEASE needs size 0, so a reservation is never released in part.
  if (reservation->mapping || (whole && !at_start) || (type == MEM_RELEASE && !whole)) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  if (type == MEM_RELEASE) {
    RemoveReservation(*reservation);
    return TRUE;
  }
  if (type != MEM_DECOMMIT) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  const PageRange range = whole ? reservation->pages : pages;
  // Fresh pages in their place: committed again, they are zero.
  if (mmap(range.address(), range.size(), PROT_NONE,
           MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED, -1, 0) == MAP_FAILED) {
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return FALSE;
  }
  // From here VirtualProtect refuses the pages until they are committed again.
  page_table.SetState(range.first, range.count, PageState::kReserved);
  return TRUE;
}

BOOL VirtualProtect(LPVOID address, SIZE_T size, DWORD protect, DWORD* old_protect) {
  const Protection* protection = FindProtection(protect);
  if (!protection || !old_protect) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  std::lock_guard lock(memory_mutex);
  const PageRange pages = PagesOf(address, size);
  if (!FindReservation(pages)) {
    SetLastError(ERROR_INVALID_ADDRESS);
    return FALSE;
  }
  // Checks the whole range, run by run, before anything changes, so one reserved page fails the
  // call with all protections as they were.
  for (size_t page = pages.first; page < pages.end();) {
    if (page_table.StateOf(page) == PageState::kReserved) {
      SetLastError(ERROR_INVALID_ADDRESS);
      return FALSE;
    }
    page += page_table.CountAlike(page, pages.end());
  }
  // Read before SetPageState overwrites it, and from the first page alone: read-only pages
  // followed by writable ones answer PAGE_READONLY. The lookup cannot be null, as the loop has
  // ruled out reserved pages.
  const DWORD old = FindProtection(page_table.StateOf(pages.first))->protect;
  if (!SetPageState(pages, protection->state)) {
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return FALSE;
  }
  *old_protect = old;
  return TRUE;
}

SIZE_T VirtualQuery(LPCVOID address, MEMORY_BASIC_INFORMATION* info, SIZE_T info_size) {
  const PageRange page = PagesOf(address, 1);
  if (page.count == 0 || info_size < sizeof(*info)) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return 0;
  }
  const PageState state = page_table.StateOf(page.first);
  const Protection* protection = FindProtection(state);
  info->BaseAddress = page.address();
  // Counted from the page asked about, so a query in the middle of a run gives only the rest of
  // it.
  info->RegionSize = page_table.CountAlike(page.first) << kPageShift;
  info->State = protection ? MEM_COMMIT : state == PageState::kReserved ? MEM_RESERVE : MEM_FREE;
  info->Protect = protection ? protection->protect : 0;
  return sizeof(*info);
}

HANDLE CreateFileMappingW(HANDLE file, LPVOID, DWORD protect, DWORD size_high, DWORD size_low,
                          LPCWSTR name) {
  uint64_t size = (uint64_t{size_high} << 32) | size_low;
  // The protection is in the low byte; flags such as SEC_RESERVE lie above it.
  if (!FindProtection(protect & 0xFF)) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  const int memory = file == INVALID_HANDLE_VALUE
                         ? CreateSharedMemory(size, name)
                         : OpenFileMemory(file, (protect & 0xFF) == PAGE_READWRITE, &size);
  if (memory < 0) return nullptr;
  // With SEC_RESERVE the pages start uncommitted, and VirtualAlloc commits them through a view.
  return HandleOf(new FileMapping(memory, size, !(protect & SEC_RESERVE)));
}

LPVOID MapViewOfFileEx(HANDLE handle, DWORD access, DWORD offset_high, DWORD offset_low,
                       SIZE_T size, LPVOID base) {
  FileMapping* mapping = ObjectFromHandle<FileMapping>(handle);
  if (!mapping) return nullptr;
  const uint64_t offset = (uint64_t{offset_high} << 32) | offset_low;
  const size_t first = offset >> kPageShift;
  // One test for both values, as a low bit set in either survives the OR: offset 0x10000 with base
  // 0x20008000 leaves 0x8000 and is refused. A null base passes and lets MapPages choose.
  const bool aligned = (offset | reinterpret_cast<uintptr_t>(base)) % kGranularity == 0;
  if (!aligned || first >= mapping->page_count()) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  const size_t available = mapping->page_count() - first;
  // Size 0 shows everything from the offset on; other sizes are rounded up to whole pages.
  const size_t count = size ? (size + kPageSize - 1) >> kPageShift : available;
  if (count > available) {
    SetLastError(ERROR_ACCESS_DENIED);
    return nullptr;
  }

  // Held until the committed pages are shown. A commit through another view comes either before,
  // and is seen in the mapping's flags, or after, and finds this view in `reservations`.
  std::lock_guard lock(memory_mutex);
  void* view = MapPages(base, count << kPageShift, MAP_SHARED | MAP_NORESERVE, mapping->file(),
                        static_cast<off_t>(offset));
  if (!view) {
    SetLastError(ERROR_INVALID_ADDRESS);
    return nullptr;
  }
  const bool writable = access & FILE_MAP_WRITE;
  const bool executable = access & FILE_MAP_EXECUTE;
  const PageState state = executable
                              ? writable ? PageState::kExecuteReadWrite : PageState::kExecuteRead
                          : writable ? PageState::kReadWrite
                                     : PageState::kReadOnly;
  const PageRange pages = PagesOf(view, count << kPageShift);
  if (!AddReservation({pages, ObjectRef(mapping), first, state})) {
    munmap(view, pages.size());
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
  }
  const Reservation& reservation = reservations.at(pages.first);
  // Opens only the committed runs. The others stay reserved until CommitMappingPages reaches them.
  for (size_t page = first; page < first + count;) {
    const size_t alike = mapping->CountAlike(page, first + count);
    if (mapping->IsCommitted(page) && !ShowMappingPages(reservation, page, alike)) {
      RemoveReservation(reservation);
      SetLastError(ERROR_NOT_ENOUGH_MEMORY);
      return nullptr;
    }
    page += alike;
  }
  return view;
}

BOOL UnmapViewOfFile(LPCVOID base) {
  std::lock_guard lock(memory_mutex);
  Reservation* view = FindReservation(PagesOf(base, 1));
  // PagesOf rounds down to a page, so the comparison is what rejects an address inside the view's
  // first page.
  if (!view || !view->mapping || view->pages.address() != base) {
    SetLastError(ERROR_INVALID_ADDRESS);
    return FALSE;
  }
  RemoveReservation(*view);
  return TRUE;
}

BOOL FlushViewOfFile(LPCVOID base, SIZE_T size) {
  PageRange pages;
  {
    // The lock covers only the lookup. msync waits for the storage, and fault handlers would have
    // to wait with it.
    std::lock_guard lock(memory_mutex);
    const PageRange start = PagesOf(base, size ? size : 1);
    const Reservation* view = FindReservation(start);
    if (!view || !view->mapping) {
      SetLastError(ERROR_INVALID_ADDRESS);
      return FALSE;
    }
    // Size 0 flushes from the page of `base` to the end of the view.
    pages = size ? start : PageRange{start.first, view->pages.end() - start.first};
  }
  return CheckHostCall(msync(pages.address(), pages.size(), MS_SYNC) == 0);
}
