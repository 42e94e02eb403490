// Quality of service: before it joins, a title measures the hosts and gets a block of data from
// each.
//
// No probe is sent. The figures come from flags, and the data from the web service, or from this
// process when it is the host.

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "guest_memory.h"
#include "platform/sockets.h"
#include "xam_net.h"
#include "zub/core/endian.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/net/addresses.h"
#include "zub/net/web_client.h"

// Lets a title publish a block of data for its session and look up the sessions of others, with
// the answer complete before the call returns. Listen files the data by session id and posts it to
// the web service. Lookup builds one guest block with a record for each host and takes the data
// from that table first, then from the web service. The data lies in guest allocations of its own,
// noted under the block's address so that Release can free them with the block. One mutex guards
// both tables and is not held during web requests.
ZUB_FLAG_UINT32(xlive_web_qos_rtt_min_ms, 35, "XLive",
                "Minimum RTT reported by XNetQosLookup for XLive web System Link peers")
    .range(1, 1000);
ZUB_FLAG_UINT32(xlive_web_qos_rtt_median_ms, 70, "XLive",
                "Median RTT reported by XNetQosLookup for XLive web System Link peers")
    .range(1, 1000);
ZUB_FLAG_UINT32(xlive_web_qos_up_bits_per_second, 8388608, "XLive",
                "Upload bandwidth reported by XNetQosLookup when the title provides no value")
    .range(64000, 1000000000);
ZUB_FLAG_UINT32(xlive_web_qos_down_bits_per_second, 8388608, "XLive",
                "Download bandwidth reported by XNetQosLookup when the title provides no value")
    .range(64000, 1000000000);

namespace zub::kernel::xam {
namespace {

using system::XLiveWebClient;
using system::XnAddr;
using system::XnKid;

enum QosInfoFlags : uint8_t {
  kQosComplete = 0x01,
  kQosTargetContacted = 0x02,
  kQosDataReceived = 0x08,
};

// Copied as it stands into guest memory, so the order and width of the fields must not change. The
// data field is a guest address at offset 8, and the length beside it has sixteen bits.
struct XnQosInfo {
  uint8_t flags;
  uint8_t reserved;
  be_u16 probes_sent;
  be_u16 probes_answered;
  be_u16 data_length;
  be_u32 data;
  be_u16 minimum_rtt_millis;
  be_u16 median_rtt_millis;
  be_u32 up_bits_per_second;
  be_u32 down_bits_per_second;
};
static_assert(sizeof(XnQosInfo) == 24);

// One XnQosInfo for each host follows.
struct XnQos {
  be_u32 count;
  be_u32 pending_count;
};

struct XnQosListenStats {
  be_u32 size;
  be_u32 counters[6];
};
static_assert(sizeof(XnQosListenStats) == 28);

// Whether a session listens, and at what rate, changes no answer.
enum QosListenFlags : uint32_t {
  kQosListenSetData = 0x04,
  kQosListenRelease = 0x10,
};

std::mutex qos_mutex;
// An entry with an empty vector still marks the session as this process's own, and the web service
// is then not asked.
std::unordered_map<uint64_t, std::vector<uint8_t>> listen_data;   // by session id
// A block whose hosts gave no data has no entry.
std::unordered_map<uint32_t, std::vector<uint32_t>> data_blocks;  // by their XnQos

// Hands out a copy, because another thread may replace or erase the vector once the lock is
// released.
std::optional<std::vector<uint8_t>> OwnQosData(uint64_t session_id) {
  const std::lock_guard lock(qos_mutex);
  const auto own = listen_data.find(session_id);
  return own != listen_data.end() ? std::optional(own->second) : std::nullopt;
}

std::vector<uint8_t> QosDataOf(uint64_t session_id) {
  const auto own = OwnQosData(session_id);
  return own ? *own : XLiveWebClient::Get().GetQos(session_id);
}

// Without guest memory for it, the data is left out.
XnQosInfo FillQosInfo(std::span<const uint8_t> data, uint32_t bits_per_second) {
  constexpr uint16_t kProbes = 4;
  const uint32_t minimum = std::clamp<uint32_t>(FLAGS(xlive_web_qos_rtt_min_ms), 1, UINT16_MAX);
  XnQosInfo info{.flags = kQosComplete | kQosTargetContacted,
                 .probes_sent = kProbes,
                 .probes_answered = kProbes};
  info.minimum_rtt_millis = minimum;
  // The median is not let below the minimum: with flags of 100 for the minimum and 70 for the
  // median, both are reported as 100.
  info.median_rtt_millis =
      std::clamp<uint32_t>(FLAGS(xlive_web_qos_rtt_median_ms), minimum, UINT16_MAX);
  // A rate of 0 means the title gave none. Any other value serves for both directions.
  info.up_bits_per_second =
      bits_per_second ? bits_per_second : FLAGS(xlive_web_qos_up_bits_per_second);
  info.down_bits_per_second =
      bits_per_second ? bits_per_second : FLAGS(xlive_web_qos_down_bits_per_second);
  if (!data.empty()) info.data = GuestMemory().AllocKernelMemory(data.size());
  // Reached with 0 both for empty data and for a failed allocation. The flags then stay at 0x03;
  // with data they become 0x0B.
  if (!info.data) return info;
  std::ranges::copy(data, GuestMemory().TranslateVirtual(info.data));
  // The field has sixteen bits. For 70000 bytes the whole block is copied, but the length says
  // 65535.
  info.data_length = std::min<size_t>(data.size(), UINT16_MAX);
  info.flags |= kQosDataReceived;
  return info;
}

// Zeros for an array or an element that is null.
template <class T>
T ElementOf(MappedPtr<be_u32> pointers, uint32_t index) {
  const uint32_t address = pointers ? pointers.get()[index].value() : 0;
  return address ? *GuestMemory().TranslateVirtual<T>(address) : T{};
}

// 0 when guest memory is exhausted.
uint32_t AllocateQos(uint32_t count) {
  // There is room for at least one record, so a count of 0 takes 8 + 24 = 32 bytes and a count of
  // 2 takes 56. The sum has 64 bits, so a huge count is refused below instead of wrapping to a
  // small block.
  const uint64_t size = sizeof(XnQos) + sizeof(XnQosInfo) * std::max(count, 1u);
  const uint32_t block = size <= INT32_MAX ? GuestMemory().AllocKernelMemory(size) : 0;
  if (block) GuestMemory().TranslateVirtual<XnQos>(block)->count = count;
  return block;
}

}  // namespace

uint32_t NetDll_XNetQosListen_entry(uint32_t, MappedPtr<XnKid> id, MappedPtr<uint8_t> guest_data,
                                    uint32_t size, uint32_t bits_per_second, uint32_t flags) {
  const uint64_t session_id = id ? id->value() : CurrentSystemLinkSessionId();
  ZUB_INFO(Krnl, "XNetQosListen session={:016X} data={} bps={} flags={:08X}", session_id, size,
           bits_per_second, flags);
  // Without a session there is nothing to file the data under, yet the title is told of success.
  // Id 0 therefore never gets an entry in the table.
  if (!session_id) return 0;
  std::vector<uint8_t> data;
  if (flags & kQosListenSetData && guest_data) {
    data.assign(guest_data.get(), guest_data.get() + size);
  }
  {
    const std::lock_guard lock(qos_mutex);
    // The lookup creates the entry, so a call without the set-data flag registers the session too,
    // with empty data if it is new.
    std::vector<uint8_t>& entry = listen_data[session_id];
    if (flags & kQosListenSetData) entry = data;
    // Comes last, so that a call with both flags leaves no entry. The reference above must not be
    // used after this.
    if (flags & kQosListenRelease) listen_data.erase(session_id);
  }
  // Posted once the lock is released, so that lookups on other threads do not wait for the web
  // request.
  if (!data.empty()) XLiveWebClient::Get().PostQos(session_id, data);
  return 0;
}
ZUB_EXPORT(NetDll_XNetQosListen);

uint32_t NetDll_XNetQosGetListenStats_entry(uint32_t, MappedPtr<XnKid> id,
                                            MappedPtr<XnQosListenStats> statistics) {
  // One request, answered; none dropped.
  constexpr uint32_t kCounters[] = {1, 1, 0, 1, 1, 1};
  ZUB_INFO(Krnl, "XNetQosGetListenStats session={:016X}", id ? id->value() : 0);
  // Fills the six counters and leaves the size field as it was.
  if (statistics) std::ranges::copy(kCounters, statistics->counters);
  return 0;
}
ZUB_EXPORT(NetDll_XNetQosGetListenStats);

uint32_t NetDll_XNetQosLookup_entry(uint32_t, uint32_t count, MappedPtr<be_u32> addresses,
                                    MappedPtr<be_u32> ids, uint32_t, uint32_t gateway_count,
                                    uint32_t, uint32_t, uint32_t probe_count,
                                    uint32_t bits_per_second, uint32_t flags, uint32_t event,
                                    MappedPtr<be_u32> out_qos) {
  if (!out_qos) return WSAEINVAL;
  const uint32_t block = AllocateQos(count);
  *out_qos = block;
  // The title's pointer already holds 0 here. The error code is itself the return value, not
  // kSocketError with a last error.
  if (!block) return WSAENOBUFS;
  ZUB_INFO(Krnl, "XNetQosLookup remotes={} gateways={} probes={} bps={} flags={:08X}", count,
           gateway_count, probe_count, bits_per_second, flags);

  auto* const infos = GuestMemory().TranslateVirtual<XnQosInfo>(block + sizeof(XnQos));
  for (uint32_t i = 0; i < count; ++i) {
    const uint64_t session_id = ElementOf<XnKid>(ids, i).value();
    // Call this without holding qos_mutex: OwnQosData locks it, and one thread must not lock a
    // std::mutex twice.
    const std::vector<uint8_t> data = QosDataOf(session_id);
    const XnQosInfo info = infos[i] = FillQosInfo(data, bits_per_second);
    if (info.data) {
      const std::lock_guard lock(qos_mutex);
      // Kept on the host side, so that Release need not read addresses back from records the title
      // can overwrite.
      data_blocks[block].push_back(info.data);
    }
    // The address serves the log line alone; the session id picks the data.
    const auto host = ElementOf<XnAddr>(addresses, i);
    ZUB_INFO(Krnl,
             "XNetQosLookup result[{}] session={:016X} host={:08X}:{} qos_bytes={} flags={:02X}", i,
             session_id, host.effective_address(), host.port.value(), data.size(), info.flags);
  }
  // Signalled after the last record is filled, since a thread woken by it may read them at once.
  SignalEventByHandle(event);
  return 0;
}
ZUB_EXPORT(NetDll_XNetQosLookup);

uint32_t NetDll_XNetQosServiceLookup_entry(uint32_t, uint32_t, uint32_t event,
                                           MappedPtr<be_u32> out_qos) {
  // A title that passes no pointer still gets its event and a success.
  if (out_qos) {
    *out_qos = AllocateQos(0);
    if (!*out_qos) return WSAENOBUFS;
  }
  SignalEventByHandle(event);
  return 0;
}
ZUB_EXPORT(NetDll_XNetQosServiceLookup);

uint32_t NetDll_XNetQosRelease_entry(uint32_t, uint32_t block) {
  if (!block) return X_STATUS_INVALID_PARAMETER;
  std::unique_lock lock(qos_mutex);
  // The list is taken out before the block is freed. Afterwards the allocator may give the same
  // address to another lookup, whose data would be filed under the same key. A block from the
  // service lookup has no list, and the node is then empty.
  const auto attached = data_blocks.extract(block);
  lock.unlock();
  if (attached) {
    for (const uint32_t data : attached.mapped()) GuestMemory().FreeKernelMemory(data);
  }
  GuestMemory().FreeKernelMemory(block);
  return 0;
}
ZUB_EXPORT(NetDll_XNetQosRelease);

}  // namespace zub::kernel::xam
