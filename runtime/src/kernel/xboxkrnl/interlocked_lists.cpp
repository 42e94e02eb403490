// Interlocked lists in guest memory: stacks that threads change without a lock.
//
// The sequence number, which every push raises, makes a removal fail when the list has changed
// under it, even when the same entry is first again.

#include <bit>

#include "guest_memory.h"
#include "zub/core/bits.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xboxkrnl {
namespace {

uint64_t ReadHeader(const SLIST_HEADER* header) {
  return __atomic_load_n(reinterpret_cast<const uint64_t*>(header), __ATOMIC_SEQ_CST);
}

bool ExchangeHeader(SLIST_HEADER* header, uint64_t expected, const SLIST_HEADER& desired) {
  return AtomicCompareExchange64(expected, std::bit_cast<uint64_t>(desired),
                                 reinterpret_cast<uint64_t*>(header));
}

}  // namespace

// Answers the entry that was first before.
uint32_t InterlockedPushEntrySList_entry(MappedPtr<SLIST_HEADER> header, MappedPtr<be_u32> entry) {
  if (!header || !entry) return 0;
  for (;;) {
    const uint64_t seen = ReadHeader(header.get());
    SLIST_HEADER changed = std::bit_cast<SLIST_HEADER>(seen);
    const uint32_t first = changed.first;
    *entry = first;
    changed.first = entry.guest_address();
    changed.depth += 1;
    changed.sequence += 1;
    if (ExchangeHeader(header.get(), seen, changed)) return first;
  }
}
ZUB_EXPORT(InterlockedPushEntrySList);

uint32_t InterlockedPopEntrySList_entry(MappedPtr<SLIST_HEADER> header) {
  if (!header) return 0;
  for (;;) {
    const uint64_t seen = ReadHeader(header.get());
    SLIST_HEADER changed = std::bit_cast<SLIST_HEADER>(seen);
    const uint32_t first = changed.first;
    if (!first) return 0;
    changed.first = GuestMemory().TranslateVirtual<be_u32>(first)->value();
    changed.depth -= 1;
    if (ExchangeHeader(header.get(), seen, changed)) return first;
  }
}
ZUB_EXPORT(InterlockedPopEntrySList);

uint32_t InterlockedFlushSList_entry(MappedPtr<SLIST_HEADER> header) {
  if (!header) return 0;
  for (;;) {
    const uint64_t seen = ReadHeader(header.get());
    if (ExchangeHeader(header.get(), seen, {})) return std::bit_cast<SLIST_HEADER>(seen).first;
  }
}
ZUB_EXPORT(InterlockedFlushSList);

}  // namespace zub::kernel::xboxkrnl
