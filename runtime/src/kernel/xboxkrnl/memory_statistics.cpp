// How much of the console's memory is in use, in the terms of its own kernel.

#include <algorithm>

#include "guest_memory.h"
#include "zub/core/bits.h"
#include "zub/image/guest_image.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xboxkrnl {
namespace {

// Laid out as the guest sees it, big-endian and 104 bytes long. The caller fills in size before
// the call; the rest is answer.
struct GuestMemoryStatistics {
  be_u32 size;
  be_u32 total_pages;
  be_u32 kernel_pages;
  be_u32 available_pages;
  be_u32 word_10;
  be_u32 used_bytes;  // of physical memory
  be_u32 word_18;
  be_u32 word_1c;
  be_u32 word_20;
  be_u32 title_pages;
  be_u32 words_28[4];
  be_u32 unused_38[11];
  be_u32 last_page;
};
static_assert(sizeof(GuestMemoryStatistics) == 104);

constexpr uint32_t kTotalPages = 0x20000;
constexpr uint32_t kKernelPages = 0x100;
constexpr uint32_t kSystemPages = 9435;  // what a running title leaves to the system at most

// The title's own account of its size lies in its data: a record that begins with the image's base
// and ends with the byte count. Without one that is plausible, the image's recorded size counts.
uint32_t TitleSize(const memory::Memory& memory, const runtime::GuestImage& image) {
  constexpr uint32_t kScannedSection = 0x80000000;
  constexpr uint32_t kRecordSize = 7200;
  constexpr uint32_t kMargin = 4 << 20;
  const uint32_t image_size = image.image_size();
  // An image smaller than 4 MiB would wrap below zero here, so its lower limit is 0 and any size
  // up to the image's own is plausible.
  const uint32_t lowest = image_size > kMargin ? image_size - kMargin : 0;
  const uint32_t mark = image.base_address() & 0xFF000000;

  uint32_t found = 0;
  for (const runtime::PeSection& section : image.pe_sections()) {
    // Skipping sections shorter than one record also keeps the unsigned subtraction in the loop's
    // bound from wrapping.
    if (!(section.flags & kScannedSection) || section.size < kRecordSize) continue;
    const uint8_t* const data = memory.TranslateVirtual(section.address);
    for (uint32_t i = 0; i <= section.size - kRecordSize; i += 4) {
      if (LoadBig<uint32_t>(data + i) != mark) continue;
      // The count is the record's last word, 7196 bytes after the mark. Of several plausible
      // records the largest size wins.
      const uint32_t size = LoadBig<uint32_t>(data + i + kRecordSize - 4);
      if (size >= lowest && size <= image_size) found = std::max(found, size);
    }
  }
  if (found) return found;
  return image.recorded_size() ? image.recorded_size() : image_size;
}

uint32_t CountTitlePages(const memory::Memory& memory) {
  const auto module = system::KernelState::Shared()->ExecutableModule();
  if (!module || !module->image()) return 0;
  constexpr uint32_t kPageSize = 4096;
  // A part of a page counts as a whole one: 5000 bytes make 2 pages. The minimum of 1 keeps 0 for
  // the case without a loaded title.
  return std::max<uint32_t>(RoundUp(TitleSize(memory, *module->image()), kPageSize) / kPageSize, 1);
}

}  // namespace

X_STATUS MmQueryStatistics_entry(MappedPtr<GuestMemoryStatistics> statistics) {
  if (!statistics) return X_STATUS_INVALID_PARAMETER;
  // Tested before the record is cleared below, so a record of another size is left untouched.
  if (statistics->size != sizeof(GuestMemoryStatistics)) return X_STATUS_BUFFER_TOO_SMALL;

  memory::Memory& memory = GuestMemory();
  memory::BaseHeap* const heaps[] = {memory.HeapForAllocation(true, 4 << 10),
                                     memory.HeapForAllocation(true, 64 << 10),
                                     memory.HeapForAllocation(true, 16 << 20)};
  uint32_t unreserved_pages = 0, used_pages = 0, used_4k_units = 0, used_bytes = 0;
  memory.SumHeapUsage(heaps, &unreserved_pages, &used_pages, &used_4k_units, &used_bytes);

  const uint32_t title_pages = CountTitlePages(memory);
  uint32_t used = title_pages + used_4k_units;
  // Keeps the system's share out of what is reported free. A title of 1000 pages makes used at
  // least 1000 + 9435 - 256 = 10179, so at most 120637 of the 131072 pages are available.
  if (title_pages && title_pages + kSystemPages > kKernelPages) {
    used = std::max(used, title_pages + kSystemPages - kKernelPages);
  }
  // The cap of 0x1FF00 pages keeps available_pages from wrapping below zero.
  used = std::min(used, kTotalPages - kKernelPages);

  *statistics = {};
  statistics->size = sizeof(GuestMemoryStatistics);
  statistics->total_pages = kTotalPages;
  statistics->kernel_pages = kKernelPages;
  statistics->available_pages = kTotalPages - kKernelPages - used;
  statistics->word_10 = 0x2FFE0000;
  statistics->used_bytes = used_bytes;
  statistics->word_18 = 0x1000;
  statistics->word_1c = 0x10;
  statistics->word_20 = 0x100;
  // Only the reported count has this floor; the sum above works with the true one.
  statistics->title_pages = std::max(title_pages, 256u);
  for (be_u32& word : statistics->words_28) word = 0x100;
  statistics->last_page = kTotalPages - 1;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(MmQueryStatistics);

}  // namespace zub::kernel::xboxkrnl
