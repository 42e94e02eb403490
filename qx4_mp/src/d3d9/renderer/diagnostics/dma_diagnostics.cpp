/*
 * Compares the image cache's copies with their sources after a delay, and can do the same copies
 * on the CPU. Verification is in two steps: copies are queued with a time stamp, and a later call
 * takes out those that are old enough and compares them. Mirroring acts at once: it samples the
 * source, counts the destination's region, moves the bytes and then tells the renderer which
 * physical range has changed. The queue is guarded by a mutex and the statistics are atomic, as
 * calls may come from several threads.
 */
#include "diagnostics/dma_diagnostics.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bitset>
#include <cstring>
#include <deque>
#include <mutex>
#include <optional>
#include <string>

#include "d3d9/guest_memory.h"
#include "d3d9/renderer/renderer.h"
#include "d3d9/timing.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr uint32_t kPageSize = 0x1000;
constexpr uint32_t kLargestCopy = 0x1000000;

// Verification

constexpr uint32_t kSmallestVerifiedCopy = 256;
// Larger copies are judged by their first 64 KiB.
constexpr uint32_t kComparedBytes = 0x10000;
constexpr size_t kMaxPendingCopies = 512;
// A quarter of a second, counted from the moment of queueing.
constexpr uint64_t kRetirementNs = 250'000'000;

struct PendingDmaCopy {
  DmaCopy copy;
  uint64_t queued_ns;
};

std::mutex pending_mutex;
std::deque<PendingDmaCopy> pending_copies;
std::atomic<uint64_t> verified_copies, exact_copies, sum_of_identities;

// Entries are stamped under the same lock that adds them, so the front is the oldest, and if it is
// too young, so are the others. The lock is held only for the removal, and the comparison runs
// without it.
std::optional<DmaCopy> TakeCopyRetiredAt(uint64_t time_ns) {
  const std::lock_guard lock(pending_mutex);
  if (pending_copies.empty() || pending_copies.front().queued_ns + kRetirementNs > time_ns) {
    return std::nullopt;
  }
  const DmaCopy copy = pending_copies.front().copy;
  pending_copies.pop_front();
  return copy;
}

void Verify(const DmaCopy& copy) {
  const uint32_t size = std::min(copy.size, kComparedBytes);
  uint32_t compared = 0, equal = 0;
  int64_t first_difference = -1;
  while (compared < size) {
    // Goes page by page, since an address may have no host memory behind it. A gap ends the
    // comparison, but the bytes before it still count.
    const uint32_t length = std::min(size - compared, kPageSize);
    const uint8_t* const to = GuestVirtualToHost(copy.destination + compared, length);
    const uint8_t* const from = GuestVirtualToHost(copy.source + compared, length);
    if (!to || !from) break;
    for (uint32_t i = 0; i < length; ++i, ++compared) {
      equal += to[i] == from[i];
      if (to[i] != from[i] && first_difference < 0) first_difference = compared;
    }
  }
  if (!compared) return;

  // Rounded down, so 100 means that every compared byte is equal: 65535 of 65536 gives 99.
  const uint32_t identity = equal * 100 / compared;
  const uint64_t count = ++verified_copies;
  const uint64_t sum = sum_of_identities += identity;
  const uint64_t exact = exact_copies += identity == 100;
  if (count > 12 && count % 500 != 0) return;
  ZUB_WARN(Gpu,
           "qx4_d3d9: DMAVERIFY dst={:08X} src={:08X} {} bytes | {}% identical, first difference "
           "at {} | running: {} copies, {} byte-exact, {}% mean",
           copy.destination, copy.source, copy.size, identity, first_difference, count, exact,
           sum / count);
}

// Mirroring

constexpr uint32_t kSmallestMirroredCopy = 32;

std::atomic<uint64_t> classified_sources, empty_sources, low_variance_sources;
std::atomic<uint64_t> mirrored_copies;
// Indexed by the top address byte modulo 32, so addresses 512 MiB apart share a counter.
std::array<std::atomic<uint32_t>, 32> copies_by_region;  // regions of 16 MiB

// Needs a size above zero, as it divides by the number of samples; the caller's minimum of 32
// bytes sees to that.
void ClassifyDmaSource(const DmaCopy& copy) {
  const uint32_t length = std::min(copy.size, kPageSize);
  const uint8_t* const bytes = GuestVirtualToHost(copy.source, length);
  if (!bytes) return;
  uint32_t samples = 0, zeros = 0;
  std::bitset<256> values;
  // A step of 3 reaches every byte position of repeating units of 2, 4 or 8 bytes, where an even
  // step would miss some. A full page gives 1366 samples.
  for (uint32_t i = 0; i < length; i += 3, ++samples) {
    zeros += bytes[i] == 0;
    values.set(bytes[i]);
  }
  // Rounded down, so it takes at least 95%: for a full page, 1298 zeros of 1366 samples. Such a
  // source is not counted as low-variance as well.
  if (zeros * 100 / samples > 94) {
    ++empty_sources;
  } else if (values.count() < 32) {
    ++low_variance_sources;
  }

  const uint64_t count = ++classified_sources;
  if (count % 2000 != 0) return;
  ZUB_WARN(
      Gpu,
      "qx4_d3d9: DMASRC {} copies | {} from EMPTY source, {} from low-variance source -- a "
      "high share means the mirror is propagating garbage, i.e. the data never reaches CPU RAM "
      "at all",
      count, empty_sources.load(), low_variance_sources.load());
}

void CountDestination(uint32_t destination) {
  // For example, 0xA5000000 has the top byte 165, which goes to region 5.
  ++copies_by_region[(destination >> 24) % copies_by_region.size()];
  if (++mirrored_copies % 20'000 != 0) return;
  std::string regions;
  for (size_t region = 0; region < copies_by_region.size(); ++region) {
    if (const uint32_t count = copies_by_region[region]) {
      regions += fmt::format("{:02X}x:{} ", region, count);
    }
  }
  ZUB_WARN(Gpu, "qx4_d3d9: DMADST regions {}", regions);
}

}  // namespace

void QueueDmaVerification(const DmaCopy& copy) {
  if (!copy.destination || !copy.source || copy.size < kSmallestVerifiedCopy ||
      copy.size > kLargestCopy) {
    return;
  }
  const std::lock_guard lock(pending_mutex);
  // When the queue is full, the new copy is dropped and the waiting ones stay.
  if (pending_copies.size() < kMaxPendingCopies) pending_copies.push_back({copy, NowNs()});
}

void VerifyPendingDma() {
  // Read once for the whole loop, so copies queued meanwhile are too young to be taken and cannot
  // keep it going.
  const uint64_t now = NowNs();
  while (const std::optional<DmaCopy> copy = TakeCopyRetiredAt(now)) Verify(*copy);
}

void MirrorDmaCopy(const DmaCopy& copy) {
  if (!copy.destination || !copy.source || copy.size < kSmallestMirroredCopy ||
      copy.size > kLargestCopy) {
    return;
  }
  ClassifyDmaSource(copy);
  CountDestination(copy.destination);

  // The GPU writes to physical memory, whatever the pages' protection says.
  const uint32_t physical = zub::memory::Memory::Active()->PhysicalAddressOf(copy.destination);
  const uint8_t* const source = GuestVirtualToHost(copy.source, copy.size);
  uint8_t* const destination = GuestVirtualToHost(copy.destination, copy.size);
  // Nothing is written unless both ranges have host memory and the destination has a physical
  // address. The statistics above have counted the copy by then.
  if (!source || !destination || physical == UINT32_MAX) return;
  // The two ranges may overlap, which memcpy would not allow. The renderer is told only
  // afterwards, so that a reader it prompts finds the new bytes.
  std::memmove(destination, source, copy.size);
  Renderer::Get().InvalidateRange(physical, copy.size);
}

}  // namespace qx4::d3d9
