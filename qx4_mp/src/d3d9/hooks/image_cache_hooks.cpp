// Watching the game's image cache, which streams texels into the textures' memory.

#include <atomic>

#include "d3d9/hooks/forwarding.h"
#include "d3d9/renderer/diagnostics/dma_diagnostics.h"
#include "d3d9/renderer/flags.h"
#include "d3d9/resources/resource_tracker.h"
#include "d3d9/timing.h"
#include "game_layout.h"
#include "override_support.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"

using namespace qx4;
using namespace qx4::d3d9;
using zub::guest::CallGuest;

namespace {

// The values of qx4_d3d9_dmacopy_mirror. All others mirror the copies, too.
enum DmaMode : uint32_t { kOff, kLogOnly };

// Each kind of copy gets its first 32 calls logged in full. After that, immediate copies show up
// only as totals, on every hundredth call, and delayed ones no more.
constexpr uint32_t kLoggedCopies = 32;
constexpr uint32_t kCopiesPerReport = 100;
constexpr uint64_t kFencesPerReport = 200;

std::atomic<uint64_t> fences, armed_fences, fence_ns;
std::atomic<uint64_t> copies, copied_bytes, delayed_copies;

// Called once the guest's function has run. Verification has its own flag and works with the
// mirror off, too. The log callback also does the counting, so in mode 0 the counters stand still.
// Mode 1 counts and logs, and any other value goes on to the mirror, if this renderer draws the
// game.
template <class Log>
void ObserveCopy(const DmaCopy& copy, Log log) {
  if (FLAGS(qx4_d3d9_dbg_dmaverify)) QueueDmaVerification(copy);
  const uint32_t mode = FLAGS(qx4_d3d9_dmacopy_mirror);
  if (mode == kOff) return;
  log();
  if (mode != kLogOnly && IsForwarding()) MirrorDmaCopy(copy);
}

}  // namespace

ZUB_GUEST_OVERRIDE(zub_ImageCache_GetDefaultPixels_YAPBEXZ) {
  if (!CallGuest(__imp__zub_ImageCache_GetDefaultPixels_YAPBEXZ, ctx, base)) return;
  const uint32_t address = ctx.r3.u32;
  if (!address || !ResourceTracker::Get().SetDefaultPixelsAddress(address)) return;
  ZUB_WARN(Gpu,
           "qx4_d3d9: DEFAULTPIXELS buffer at {:08X} -- textures bound at this address are the "
           "engine's own not-resident placeholder",
           address);
}

ZUB_GUEST_OVERRIDE(zub_ImageCache_WaitFence_YAHXZ) {
  // Taken by value before the wait, which can change it. The fence below is a reference instead:
  // its copy keeps the old value, and the report reads the new one through the reference.
  const uint32_t pending = *game::At<be_u32>(base, game::kImageCachePendingCopies);
  const be_u32& fence = *game::At<be_u32>(base, game::kImageCacheFence);
  const uint32_t fence_before = fence;
  armed_fences += pending != 0;
  const uint64_t start_ns = NowNs();
  if (!CallGuest(__imp__zub_ImageCache_WaitFence_YAHXZ, ctx, base)) return;
  if (FLAGS(qx4_d3d9_dbg_dmaverify)) VerifyPendingDma();

  // The sum as it was before this call, so the report leaves out the time of the call that
  // triggers it.
  const uint64_t earlier_ns = fence_ns.fetch_add(NowNs() - start_ns);
  const uint64_t count = ++fences;
  if (count % kFencesPerReport != 0) return;
  ZUB_WARN(Gpu,
           "qx4_d3d9: IMGFENCE {} calls, {} armed, {} ms total | last ret={} pending={} "
           "fence={:08X} -> {:08X}",
           count, armed_fences.load(), earlier_ns / 1'000'000, ctx.r3.u32, pending, fence_before,
           fence.value());
}

ZUB_GUEST_OVERRIDE(zub_ImageCache_DmaCopy) {
  // The body is free to overwrite the argument registers, so all four words are taken before it
  // runs.
  const DmaCopy copy = {ctx.r3.u32, ctx.r4.u32, ctx.r5.u32};
  const uint32_t last_argument = ctx.r6.u32;
  if (!CallGuest(__imp__zub_ImageCache_DmaCopy, ctx, base)) return;
  ObserveCopy(copy, [&] {
    const uint64_t count = ++copies;
    const uint64_t bytes = copied_bytes += copy.size;
    if (count <= kLoggedCopies) {
      ZUB_WARN(Gpu, "qx4_d3d9: DMACOPY dst={:08X} src={:08X} a5={:08X} a6={:08X}", copy.destination,
               copy.source, copy.size, last_argument);
    }
    if (count % kCopiesPerReport == 0) {
      ZUB_WARN(Gpu, "qx4_d3d9: DMACOPY volume {} calls, {} MiB total", count, bytes >> 20);
    }
  });
}

QX4_HOOK(DelayedDmaCopyHook, zub_ImageCache_DmaCopyDelayed_YAXPAEPBEUImageAllocInfo_Z) {
  // The third argument is a structure of eight bytes that comes by value in one register. Its low
  // half is the size, and the high half is only logged: 0x0000001200004000 gives a size of 0x4000
  // and hi=00000012.
  const uint64_t allocation = ctx.r5.u64;
  const DmaCopy copy = {ctx.r3.u32, ctx.r4.u32, zub::LowHalf(allocation)};
  if (!CallGuest(body, ctx, base)) return;
  ObserveCopy(copy, [&] {
    if (++delayed_copies > kLoggedCopies) return;
    ZUB_WARN(Gpu, "qx4_d3d9: DMACOPY-DELAYED dst={:08X} src={:08X} hi={:08X} lo={:08X}",
             copy.destination, copy.source, zub::HighHalf(allocation), copy.size);
  });
}
