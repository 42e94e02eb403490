// The console's secure network layer, XNet: its start, its keys and its addresses.
//
// Nothing is secured or translated here. A peer is reached at its real address, or at 127.0.0.1
// when it runs on this machine or shares its public address.

#include "xam_net.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <unordered_map>

#include "guest_memory.h"
#include "guest_objects.h"
#include "platform/sockets.h"
#include "zub/core/endian.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/core/text.h"
#include "zub/kernel/export_binding.h"
#include "zub/net/addresses.h"
#include "zub/net/socket.h"
#include "zub/net/system_link.h"
#include "zub/net/web_client.h"
#include "zub/system/sync_objects.h"

namespace zub::kernel::xam {
namespace {

using platform::kBroadcastAddress;
using platform::kLoopbackAddress;
using system::KernelState;
using system::XLiveWebClient;
using system::XnAddr;
using system::XnKey;
using system::XnKid;

using XnStartupParams = std::array<uint8_t, 13>;

// Hands out addresses, session ids and keys, and maps between XnAddr records and plain IPv4
// addresses. XNetXnAddrToInAddr picks an address for a record and stores the pair in
// xn_addr_cache. XNetInAddrToXnAddr goes the other way through PeerAt, which tries the cache, then
// this console itself, and finally makes up a record while StrangerLookups asks the web service in
// the background. What that finds lands in the same cache. The current system link session, set
// and cleared by registering and unregistering keys, serves for peers whose own session is not
// known.
struct XnDns {
  be_u32 status;
  be_u32 address_count;
  be_u32 addresses[8];
};
// The title reads this by fixed offsets: two words and eight addresses of 4 bytes each make 40.
static_assert(sizeof(XnDns) == 40);

// The beginning of a title server's address.
struct TsAddr {
  be_u32 ip;
  be_u32 online_ip;
};

// A record together with its session. The id is 0 when the title named none, or when no session
// was current as the peer was made up.
struct Peer {
  XnAddr address;
  uint64_t session_id;
};

// The peers whose addresses the title has been given, for the way back.
class XnAddrCache {
 public:
  void Store(uint32_t address, const Peer& peer) {
    const std::lock_guard lock(mutex_);
    peers_[address] = peer;
  }
  // Gives a copy, so the caller can use the peer after the lock is gone and while another thread
  // stores a new one.
  std::optional<Peer> Find(uint32_t address) {
    const std::lock_guard lock(mutex_);
    const auto found = peers_.find(address);
    return found != peers_.end() ? std::optional(found->second) : std::nullopt;
  }

 private:
  std::mutex mutex_;
  std::unordered_map<uint32_t, Peer> peers_;
};

XnAddrCache xn_addr_cache;
std::atomic<uint64_t> current_system_link_session_id{0};
XnStartupParams startup_params_copy{};
// Where the console's network stack keeps its buffers.
std::atomic<uint32_t> scratch_block{0};

system::MacAddress LocalEnetAddress() {
  return system::EnetAddressOf(system::LocalXuid(KernelState::Shared()));
}

XnAddr TitleXnAddr() {
  return XnAddr::At(system::LocalIPv4Address(), system::EffectiveSystemLinkPort(),
                    LocalEnetAddress());
}

// Asks the service who plays at an address. A player who hosts a session is described by that
// session's host record, any other by the player's own entry. It queries the web client, so PeerAt
// leaves it to a background task.
std::optional<Peer> ResolveXnAddrThroughWebPlayer(uint32_t address) {
  XLiveWebClient& client = XLiveWebClient::Get();
  const auto player = client.FindPlayerByAddress(address);
  if (!player) return std::nullopt;
  if (player->session_id) {
    const auto session = client.GetSession(player->session_id);
    // A session tells the address of its host alone, not those of its other players.
    if (session && session->xuid == player->xuid) {
      const XnAddr& host = session->session_info.host;
      return Peer{XnAddr::At(host.effective_address(), host.port, host.mac), player->session_id};
    }
  }
  // The service has found this console's own user, which tells nothing about a stranger. PeerAt
  // then goes on answering with the record it makes up.
  if (player->xuid == system::LocalXuid(KernelState::Shared())) return std::nullopt;
  // The player's entry supplies address and hardware address but no port, so the usual system link
  // port is assumed. Without a session of its own the peer is put into the current one.
  return Peer{XnAddr::At(player->host_address, system::GuestSystemLinkPort(), player->mac_address),
              player->session_id ? player->session_id : CurrentSystemLinkSessionId()};
}

// Who is behind an address that the title has not got from here, the web service may know. It is
// asked in the background, for the next time that the title wants to know: a stranger's datagrams
// must not hold a frame up. So of many strangers only a few are looked up at a time, and each of
// them once in some seconds.
class StrangerLookups {
 public:
  // The title knows the peer under `address`, and the service under `public_address`.
  void Begin(uint32_t address, uint32_t public_address) {
    // Entries leave by age and not when a lookup ends, so these two limits together allow 16
    // lookups in 10 seconds.
    constexpr size_t kMostAtATime = 16;
    constexpr auto kPause = std::chrono::seconds(10);
    const Clock::time_point now = Clock::now();
    {
      const std::lock_guard lock(mutex_);
      // Old entries go first, which makes room and lets an address be asked for again: begun at
      // second 0, it is refused at second 9 and goes through at second 10.
      std::erase_if(begun_, [&](const auto& each) { return now - each.second >= kPause; });
      // When the table is full, nothing is entered. An address that is still in it makes emplace
      // fail, which means that it was asked for a moment ago.
      if (begun_.size() == kMostAtATime || !begun_.emplace(address, now).second) return;
    }
    // Started outside the lock. Both addresses are captured by value, because the task runs after
    // this call has returned.
    XLiveWebClient::Get().RunInBackground([address, public_address] {
      const std::optional<Peer> peer = ResolveXnAddrThroughWebPlayer(public_address);
      if (!peer) return;
      // Stored under the address that the title uses, which for loopback is not the one that the
      // service was asked about. The next PeerAt finds it there.
      xn_addr_cache.Store(address, *peer);
      if (address == kLoopbackAddress) {
        ZUB_INFO(Krnl, "XNetInAddrToXnAddr resolved loopback through XLive web player");
      } else {
        ZUB_INFO(Krnl, "XNetInAddrToXnAddr resolved remote {:08X} through XLive web player",
                 address);
      }
    });
  }

 private:
  using Clock = std::chrono::steady_clock;

  std::mutex mutex_;
  std::unordered_map<uint32_t, Clock::time_point> begun_;
};

StrangerLookups stranger_lookups;

// Finds a record for an address without waiting for the service. The cache has to come first: it
// may hold a peer for loopback, which would otherwise be taken for this console.
Peer PeerAt(uint32_t address) {
  if (const std::optional<Peer> peer = xn_addr_cache.Find(address)) {
    ZUB_INFO(Krnl, "XNetInAddrToXnAddr resolved {:08X} from cache", address);
    return *peer;
  }
  const Peer self{TitleXnAddr(), CurrentSystemLinkSessionId()};
  if (address == kLoopbackAddress) {
    // Loopback may stand for another player behind the same public address, so the service is
    // asked about that one. Until it answers, or if no public address is known, the title gets
    // this console's own record.
    const uint32_t public_address = XLiveWebClient::Get().KnownPublicAddress();
    if (public_address) stranger_lookups.Begin(address, public_address);
    return self;
  }
  if (address == kBroadcastAddress || address == self.address.ip) return self;
  // Title and service know a remote peer by the same address. The record made up below carries
  // this console's hardware address, a mark that AddressOf has to allow for.
  stranger_lookups.Begin(address, address);
  // As long as nobody knows the stranger, his ports count as unmoved.
  return {XnAddr::At(address, system::GuestSystemLinkPort(), LocalEnetAddress()), self.session_id};
}

// Picks the address at which a record's peer can be reached. A record without an address counts as
// being on this machine's network address.
uint32_t AddressOf(const XnAddr& peer) {
  const uint32_t address =
      peer.effective_address() ? peer.effective_address() : system::LocalIPv4Address();
  // A stranger's record has this console's hardware address too, until the service knows better.
  if (peer.mac == LocalEnetAddress() && address == system::LocalIPv4Address()) {
    ZUB_INFO(Krnl, "XNetXnAddrToInAddr resolved local MAC to loopback port={}", peer.port.value());
    return kLoopbackAddress;
  }
  // A peer with this machine's public address is taken to be on this side of it and is reached
  // through loopback.
  if (address == XLiveWebClient::Get().KnownPublicAddress()) {
    ZUB_INFO(Krnl, "XNetXnAddrToInAddr resolved same-public peer to loopback port={} mac={}",
             peer.port.value(), system::FormatMacAddress(peer.mac));
    return kLoopbackAddress;
  }
  return address;
}

}  // namespace

uint64_t CurrentSystemLinkSessionId() { return current_system_link_session_id; }

void SignalEventByHandle(uint32_t handle) {
  // A handle that names no event is passed over, so callers need not test for one.
  if (const auto event = ObjectOfHandle<system::XEvent>(handle)) event->Set(0, false);
}

uint32_t NetDll_XNetStartup_entry(uint32_t, MappedPtr<XnStartupParams> params) {
  constexpr uint32_t kScratchSize = 0x10000;
  constexpr uint32_t kScratchAlignment = 0x1000;
  // Kept even when the network was started before, so XNetGetOpt gives the parameters of the
  // latest start that had any.
  if (params) startup_params_copy = *params;
  if (scratch_block) return 0;
  const uint32_t block = GuestMemory().AllocKernelMemory(kScratchSize, kScratchAlignment,
                                                         memory::kKernelMemoryPhysical);
  // Two threads may both get past the test above. The exchange returns the block that was there
  // before, normally 0, and that one is freed, so a single block remains.
  GuestMemory().FreeKernelMemory(scratch_block.exchange(block));
  return 0;
}
ZUB_EXPORT(NetDll_XNetStartup);

uint32_t NetDll_XNetCleanup_entry() {
  // Taking the block out and leaving 0 is one step, so two cleanups cannot free it twice. A later
  // start allocates a new one.
  GuestMemory().FreeKernelMemory(scratch_block.exchange(0));
  return 0;
}
ZUB_EXPORT(NetDll_XNetCleanup);

uint32_t NetDll_XNetGetOpt_entry(uint32_t, uint32_t option, MappedPtr<XnStartupParams> value,
                                 MappedPtr<be_u32> size) {
  constexpr uint32_t kStartupParams = 1;
  if (option != kStartupParams) {
    ZUB_ERROR(Krnl, "NetDll_XNetGetOpt: option {} unimplemented", option);
    return WSAEINVAL;
  }
  if (!value || !size) return WSAEINVAL;
  // The size goes both ways: a title that offers 8 bytes is told 13 and can ask again with enough
  // room. On success it is left as it was.
  if (*size < sizeof(XnStartupParams)) {
    *size = sizeof(XnStartupParams);
    return WSAEMSGSIZE;
  }
  *value = startup_params_copy;
  return 0;
}
ZUB_EXPORT(NetDll_XNetGetOpt);

// Not random: titles get the same bytes on every machine.
uint32_t NetDll_XNetRandom_entry(uint32_t, MappedPtr<uint8_t> buffer, uint32_t length) {
  if (buffer) std::fill_n(buffer.get(), length, 0xBB);
  return 0;
}
ZUB_EXPORT(NetDll_XNetRandom);

uint32_t NetDll_XNetGetTitleXnAddr_entry(uint32_t, MappedPtr<XnAddr> address) {
  constexpr uint32_t kConfiguredAndOnline = 0xE6;
  if (address) *address = TitleXnAddr();
  return kConfiguredAndOnline;
}
ZUB_EXPORT(NetDll_XNetGetTitleXnAddr);

uint32_t NetDll_XNetGetDebugXnAddr_entry(uint32_t, MappedPtr<XnAddr> address) {
  constexpr uint32_t kNoAddress = 1;
  if (address) *address = {};
  return kNoAddress;
}
ZUB_EXPORT(NetDll_XNetGetDebugXnAddr);

uint32_t NetDll_XNetGetSystemLinkPort_entry() { return system::GuestSystemLinkPort(); }
ZUB_EXPORT(NetDll_XNetGetSystemLinkPort);

uint32_t NetDll_XNetXnAddrToMachineId_entry(uint32_t, MappedPtr<XnAddr> address,
                                            MappedPtr<be_u64> machine_id) {
  if (!address || !machine_id) return WSAEINVAL;
  // A record without a hardware address gives 0, and this console's own is used in its place.
  const uint64_t id = system::MacAddressValue(address->mac);
  *machine_id = id ? id : system::MacAddressValue(LocalEnetAddress());
  return 0;
}
ZUB_EXPORT(NetDll_XNetXnAddrToMachineId);

void NetDll_XNetInAddrToString_entry(uint32_t, uint32_t address, MappedPtr<char> buffer,
                                     uint32_t size) {
  if (buffer) CopyStringBounded(buffer.get(), size, system::FormatIpv4(address).c_str(), 0);
}
ZUB_EXPORT(NetDll_XNetInAddrToString);

uint32_t NetDll_inet_addr_entry(MappedPtr<const char> text) {
  if (!text) return kBroadcastAddress;
  // An empty text gives 0, and one that is no address gives the broadcast address. As with
  // inet_addr elsewhere, a title cannot tell that failure from 255.255.255.255.
  return *text ? platform::ParseInternetAddress(text.get()).value_or(kBroadcastAddress) : 0;
}
ZUB_EXPORT(NetDll_inet_addr);

// Each session gets a new id but the same key. The session becomes the current one only when the
// title registers it.
uint32_t NetDll_XNetCreateKey_entry(uint32_t, MappedPtr<XnKid> id, MappedPtr<XnKey> key) {
  if (!id || !key) return WSAEINVAL;
  *id = system::NewSystemLinkSessionId();
  *key = system::kSessionKey;
  ZUB_INFO(Krnl, "XNetCreateKey generated systemlink session {:016X}", id->value());
  return 0;
}
ZUB_EXPORT(NetDll_XNetCreateKey);

uint32_t NetDll_XNetRegisterKey_entry(uint32_t, MappedPtr<XnKid> id, MappedPtr<XnKey> key) {
  if (!id || !key) return WSAEINVAL;
  const bool is_system_link = system::IsSystemLinkXnKid(id->value());
  // Other kinds of session are logged and accepted, but they leave the current system link session
  // alone.
  if (is_system_link) current_system_link_session_id = id->value();
  ZUB_INFO(Krnl, "XNetRegisterKey registered {}systemlink session {:016X}",
           is_system_link ? "" : "non-", id->value());
  return 0;
}
ZUB_EXPORT(NetDll_XNetRegisterKey);

uint32_t NetDll_XNetUnregisterKey_entry(uint32_t, MappedPtr<XnKid> id) {
  if (!id) return WSAEINVAL;
  // An id of 0 stands for the current session. It is read once, so the steps below all mean the
  // same one.
  const uint64_t session_id = id->value() ? id->value() : CurrentSystemLinkSessionId();
  uint64_t held = session_id;
  // Clears the current session only if it is still this one, so unregistering an old key leaves a
  // newer session in place. On a mismatch `held` is overwritten, which is why it is a copy.
  current_system_link_session_id.compare_exchange_strong(held, 0);
  system::ForgetPeerPorts(session_id);
  return 0;
}
ZUB_EXPORT(NetDll_XNetUnregisterKey);

uint32_t NetDll_XNetXnAddrToInAddr_entry(uint32_t, MappedPtr<XnAddr> record, MappedPtr<XnKid> id,
                                         MappedPtr<be_u32> out_address) {
  if (!record || !out_address) return WSAEINVAL;
  const Peer peer{*record, id ? id->value() : 0};
  ZUB_INFO(Krnl, "XNetXnAddrToInAddr input ip={:08X} online={:08X} port={} mac={} xid={:016X}",
           record->ip.value(), record->online_ip.value(), record->port.value(),
           system::FormatMacAddress(record->mac), peer.session_id);
  const uint32_t address = AddressOf(peer.address);
  // Stored under the address that the title is about to get, so XNetInAddrToXnAddr gives the same
  // record back, even where that address is loopback.
  xn_addr_cache.Store(address, peer);
  // Noted with the session id, by which XNetUnregisterKey later has the ports forgotten.
  system::NotePeerPort(address, record->port, peer.session_id);
  *out_address = address;
  return 0;
}
ZUB_EXPORT(NetDll_XNetXnAddrToInAddr);

uint32_t NetDll_XNetInAddrToXnAddr_entry(uint32_t, uint32_t address, MappedPtr<XnAddr> out_record,
                                         MappedPtr<XnKid> out_id) {
  if (!out_record) return WSAEINVAL;
  // There is an answer for every address: a stranger gets a made-up record, and a later call may
  // give a better one.
  const Peer peer = PeerAt(address);
  *out_record = peer.address;
  if (out_id) *out_id = peer.session_id;
  return 0;
}
ZUB_EXPORT(NetDll_XNetInAddrToXnAddr);

uint32_t NetDll_XNetServerToInAddr_entry(uint32_t, uint32_t address, uint32_t service_id,
                                         MappedPtr<be_u32> translated) {
  // The service number must not be 0 but has no other effect: the address comes back unchanged.
  if (!address || !service_id || !translated) return WSAEINVAL;
  *translated = address;
  return 0;
}
ZUB_EXPORT(NetDll_XNetServerToInAddr);

uint32_t NetDll_XNetInAddrToServer_entry(uint32_t, uint32_t address, MappedPtr<be_u32> translated) {
  if (!address || !translated) return WSAEINVAL;
  *translated = address;
  return 0;
}
ZUB_EXPORT(NetDll_XNetInAddrToServer);

uint32_t NetDll_XNetTsAddrToInAddr_entry(uint32_t, MappedPtr<TsAddr> server, uint32_t service_id,
                                         MappedPtr<XnKid> id, MappedPtr<be_u32> translated) {
  // The id is required, though the address does not depend on it. The online address is preferred,
  // and the plain one serves when that is 0.
  if (!server || !service_id || !id || !translated) return WSAEINVAL;
  *translated = server->online_ip ? server->online_ip : server->ip;
  return 0;
}
ZUB_EXPORT(NetDll_XNetTsAddrToInAddr);

uint32_t NetDll_XNetConnect_entry(uint32_t caller, uint32_t address) {
  if (static LogCounter<64, 256> calls; calls.Next()) {
    ZUB_INFO(Krnl, "XNetConnect caller={} in_addr={:08X}", caller, address);
  }
  // There is no connection to set up, so the title may send at once, and XNetGetConnectStatus
  // reports every address as connected.
  return 0;
}
ZUB_EXPORT(NetDll_XNetConnect);

uint32_t NetDll_XNetGetConnectStatus_entry(uint32_t caller, uint32_t address) {
  constexpr uint32_t kConnected = 2;
  if (static LogCounter<64, 256> calls; calls.Next()) {
    ZUB_INFO(Krnl, "XNetGetConnectStatus caller={} in_addr={:08X} status={}", caller, address,
             kConnected);
  }
  return kConnected;
}
ZUB_EXPORT(NetDll_XNetGetConnectStatus);

// No name is ever found.
uint32_t NetDll_XNetDnsLookup_entry(uint32_t, uint32_t, uint32_t event, MappedPtr<be_u32> out_dns) {
  constexpr uint32_t kFailed = 1;
  if (out_dns) {
    const uint32_t block = GuestMemory().AllocKernelMemory(sizeof(XnDns));
    *out_dns = block;
    // The title's pointer is already 0 by now. This way out does not signal the event, since the
    // lookup never began.
    if (!block) return WSAENOBUFS;
    GuestMemory().TranslateVirtual<XnDns>(block)->status = kFailed;
  }
  // Signalled last, so a thread that waits for it finds the status written. It is signalled
  // without an `out_dns` too.
  SignalEventByHandle(event);
  return 0;
}
ZUB_EXPORT(NetDll_XNetDnsLookup);

uint32_t NetDll_XNetDnsRelease_entry(uint32_t, uint32_t block) {
  if (!block) return X_STATUS_INVALID_PARAMETER;
  // The block from XNetDnsLookup belongs to the title until it is given back here.
  GuestMemory().FreeKernelMemory(block);
  return 0;
}
ZUB_EXPORT(NetDll_XNetDnsRelease);

}  // namespace zub::kernel::xam
