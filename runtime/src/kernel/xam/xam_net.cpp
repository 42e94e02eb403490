// The system library's network exports that need no network.

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <span>

#include "zub/core/endian.h"
#include "zub/core/flags.h"
#include "zub/kernel/export_binding.h"
#include "zub/system/thread.h"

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

constexpr uint32_t kWsaInvalidArgument = 10022;

struct XNADDR {
  uint8_t bytes[36];
};

struct SocketSet {
  static constexpr uint32_t kCapacity = 64;

  be_u32 count;
  be_u32 sockets[kCapacity];
};
static_assert(sizeof(SocketSet) == 260);

// The key that the title's session uses; 0 while none is registered.
std::atomic<uint64_t> registered_key_id{0};

}  // namespace

uint32_t NetDll_XNetGetDebugXnAddr_entry(uint32_t, MappedPtr<XNADDR> address) {
  constexpr uint32_t kNoAddress = 1;
  if (address) *address = {};
  return kNoAddress;
}
ZUB_EXPORT(NetDll_XNetGetDebugXnAddr);

// Peers and servers are reached at their real addresses: there is nothing to translate.
uint32_t NetDll_XNetServerToInAddr_entry(uint32_t, uint32_t address, uint32_t service_id,
                                         MappedPtr<be_u32> translated) {
  if (!address || !service_id || !translated) return kWsaInvalidArgument;
  *translated = address;
  return 0;
}
ZUB_EXPORT(NetDll_XNetServerToInAddr);

uint32_t NetDll_XNetInAddrToServer_entry(uint32_t, uint32_t address, MappedPtr<be_u32> translated) {
  if (!address || !translated) return kWsaInvalidArgument;
  *translated = address;
  return 0;
}
ZUB_EXPORT(NetDll_XNetInAddrToServer);

int32_t NetDll___WSAFDIsSet_entry(uint32_t socket, MappedPtr<SocketSet> set) {
  if (!set) return 0;
  const size_t count = std::min<uint32_t>(set->count, SocketSet::kCapacity);
  return std::count(set->sockets, set->sockets + count, socket) != 0;
}
ZUB_EXPORT(NetDll___WSAFDIsSet);

uint32_t NetDll_XNetUnregisterKey_entry(uint32_t, MappedPtr<be_u64> key_id) {
  if (!key_id) return kWsaInvalidArgument;
  uint64_t held = *key_id;
  if (held == 0) {
    registered_key_id = 0;
  } else {
    registered_key_id.compare_exchange_strong(held, 0);
  }
  return 0;
}
ZUB_EXPORT(NetDll_XNetUnregisterKey);

void NetDll_WSASetLastError_entry(uint32_t error) { system::XThread::SetCurrentLastError(error); }
ZUB_EXPORT(NetDll_WSASetLastError);

}  // namespace zub::kernel::xam
