/*
 * Decides which resolves are copied back to guest memory and does the copying. Grant runs first
 * and counts by destination; ResolveWriteback then reads the texture through the reader and stores
 * the resolved area in the guest's layout. The two run on different threads without a lock, which
 * works because granted_ belongs to Grant, and reader_ and count_ to ResolveWriteback.
 */
#include "d3d9/resources/targets/writeback.h"

#include <bit>
#include <cstring>

#include "d3d9/guest_memory.h"
#include "d3d9/resources/flags.h"
#include "d3d9/resources/textures/guest_level.h"
#include "d3d9/timing.h"
#include "override_support.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr size_t kMaxReportedRefusals = 16;

// Without a swap the guest's bytes are R, G, B, A, and with any they are A, B, G, R.
uint32_t ToGuestPixel(D3DCOLOR argb, xenos::Endian endian) {
  // 0xFF102030 becomes 0x102030FF, which lies in little-endian memory as FF 30 20 10. The byte
  // swap for kNone turns that into 10 20 30 FF.
  const uint32_t rgba = std::rotl(argb, 8);
  return endian == xenos::Endian::kNone ? zub::ByteSwap(rgba) : rgba;
}

// There is no bounds check: the area has to lie within both the level and the rows. Guest pixels
// outside it keep their values.
void StorePixels(uint8_t* memory, const GuestLevel& level, ConstRows pixels, const RECT& area) {
  for (LONG y = area.top; y < area.bottom; ++y) {
    const auto* const row = reinterpret_cast<const D3DCOLOR*>(pixels[y]);
    for (LONG x = area.left; x < area.right; ++x) {
      const uint32_t pixel = ToGuestPixel(row[x], level.endian);
      std::memcpy(memory + level.OffsetOf(x, y), &pixel, sizeof(pixel));
    }
  }
}

}  // namespace

bool Writeback::Grant(const TextureFetchDesc& destination) {
  const uint32_t address = destination.base_address;
  if (!FLAGS(qx4_d3d9_resolve_writeback) || !address) return false;
  if (!destination.width || !destination.height ||
      destination.dimension != xenos::DataDimension::k2D) {
    static OncePerKey once(kMaxReportedRefusals);
    if (once.Take(address)) {
      ZUB_WARN(Gpu,
               "qx4_d3d9: resolve writeback skipping {:08X} -- {}x{} dim={} (not a 2D image "
               "destination)",
               address, destination.width, destination.height, destination.dimension);
    }
    return false;
  }
  if (destination.format != xenos::TextureFormat::k_8_8_8_8) {
    static OncePerKey once(kMaxReportedRefusals);
    if (once.Take(static_cast<uint32_t>(destination.format))) {
      ZUB_WARN(Gpu,
               "qx4_d3d9: resolve writeback skipping unsupported dest format {} ({}x{} at {:08X}) "
               "-- add if its content is CPU-read",
               destination.format, destination.width, destination.height, address);
    }
    return false;
  }
  uint32_t& granted = granted_[address & kPhysicalAddressMask];
  // Refusals above don't use up a grant. With a maximum of 3, the fourth request for an address is
  // turned down, and so are all later ones unless the debug flag lifts the limit.
  if (granted >= FLAGS(qx4_d3d9_writeback_max) && !FLAGS(qx4_d3d9_dbg_writeback_all)) return false;
  ++granted;
  return true;
}

// The texture must not be null, which it is when CopyColor fails early. An empty range means that
// no writeback was completed.
GuestRange Writeback::ResolveWriteback(const ResolvedColor& resolved,
                                       const TextureFetchDesc& destination) {
  const uint64_t start_ns = NowNs();
  const GuestLevel level = MeasureBaseLevel(destination);
  // Rows that are wider than the pitch would run into each other in guest memory.
  if (level.pitch < level.width) return {};
  uint8_t* const memory = GuestPhysicalToHost(destination.base_address, level.size());
  if (!memory || !reader_.Read(*resolved.texture, [&](ConstRows pixels) {
        StorePixels(memory, level, pixels, resolved.area);
      })) {
    return {};
  }

  static Once once;
  if (destination.endian == xenos::Endian::k8in16 && once.Take()) {
    ZUB_WARN(Gpu,
             "qx4_d3d9: writeback dest {:08X} declares endian 1 (8in16) on 32bpp -- treating as "
             "8in32",
             destination.base_address);
  }
  ++count_;
  ZUB_INFO(
      Gpu, "qx4_d3d9: WRITEBACK {:08X} {}x{} tiled={} endian={} {} KiB in {:.0f} us (#{} total)",
      destination.base_address, destination.width, destination.height, uint32_t{destination.tiled},
      destination.endian, level.size() >> 10, (NowNs() - start_ns) / 1e3, count_);
  // The range covers the whole base level, even when the resolved area was smaller.
  return {destination.base_address & kPhysicalAddressMask, level.size()};
}

}  // namespace qx4::d3d9
