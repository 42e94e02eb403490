// Waiting for sockets. One with answers that the bridge has queued is readable at once, and alone.

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <span>

#include "guest_objects.h"
#include "platform/error.h"
#include "platform/sockets.h"
#include "xam_net.h"
#include "zub/core/clock.h"
#include "zub/core/endian.h"
#include "zub/kernel/export_binding.h"
#include "zub/net/socket.h"

namespace zub::kernel::xam {
namespace {

using platform::SocketEvent;
using system::object_ref;
using system::XSocket;

// Carries out a guest's select on host sockets. The constructor of Selection turns the three guest
// sets into one flat list of watches, ordered readable, writable, exception. Queued packets or
// else the host's wait mark the watches that are ready, and Report rewrites the guest's sets from
// those marks. Report empties the sets first, so it works from the sockets the constructor
// gathered. When the wait fails, Report is not run and the sets stay as the guest filled them.
struct GuestFdSet {
  static constexpr uint32_t kCapacity = 64;
  static constexpr uint32_t kEnd = 0xFFFFFFFF;

  std::span<const be_u32> handles() const {
    // The count comes from the guest, so it is capped at the slots that exist.
    return {sockets, std::min<uint32_t>(count, kCapacity)};
  }
  bool Contains(uint32_t handle) const {
    return std::ranges::count(handles(), handle, &be_u32::value);
  }

  be_u32 count;
  be_u32 sockets[kCapacity];
};
static_assert(sizeof(GuestFdSet) == 260);

struct GuestTimeval {
  be_s32 seconds;
  be_s32 microseconds;
};

// The sockets of one select, each held until it returns.
class Selection {
 public:
  // Handles that name no socket are left out.
  Selection(MappedPtr<GuestFdSet> readable, MappedPtr<GuestFdSet> writable,
            MappedPtr<GuestFdSet> failed)
      : sets_{readable.get(), writable.get(), failed.get()} {
    for (const auto event :
         {SocketEvent::kReadable, SocketEvent::kWritable, SocketEvent::kException}) {
      if (!SetOf(event)) continue;
      for (const uint32_t handle : SetOf(event)->handles()) {
        // The end mark closes a set even when its count says that more follow.
        if (handle == GuestFdSet::kEnd) break;
        sockets_[count_] = ObjectOfHandle<XSocket>(handle);
        // The slot is not counted, so the next handle takes it over.
        if (!sockets_[count_]) continue;
        watches_[count_] = {&sockets_[count_]->host_socket(), event, false};
        ++count_;
      }
    }
  }

  bool FindQueuedPackets() {
    bool found = false;
    // Stops at the first watch of another kind, which finds every readable one because the
    // constructor puts those first.
    for (size_t i = 0; i < count_ && watches_[i].event == SocketEvent::kReadable; ++i) {
      if (sockets_[i]->HasQueuedPackets()) found = watches_[i].has_happened = true;
    }
    return found;
  }

  bool Wait(std::optional<std::chrono::microseconds> timeout) {
    return platform::WaitForSockets(std::span(watches_).first(count_), timeout);
  }

  // Leaves the sockets that are ready in their sets. One that a set has twice counts once.
  int32_t Report() {
    // Emptied together before the first is refilled: if the guest passed one set twice, emptying
    // it later would drop handles just put in.
    for (GuestFdSet* set : sets_) {
      if (set) set->count = 0;
    }
    int32_t ready = 0;
    for (size_t i = 0; i < count_; ++i) {
      if (!watches_[i].has_happened) continue;
      GuestFdSet& set = *SetOf(watches_[i].event);
      const size_t listed = set.handles().size();
      if (listed == GuestFdSet::kCapacity) continue;  // the guest gave one set for two
      // Tested before the handle is stored. A ready socket listed twice goes back into the set
      // twice, with a count of 2, but adds 1 to the result.
      ready += !set.Contains(sockets_[i]->handle());
      set.sockets[listed] = sockets_[i]->handle();
      set.count = listed + 1;
    }
    return ready;
  }

 private:
  // The event's number is the index, so SocketEvent and the initializer of sets_ must keep the
  // same order.
  GuestFdSet* SetOf(SocketEvent event) const { return sets_[static_cast<size_t>(event)]; }

  const std::array<GuestFdSet*, 3> sets_;
  size_t count_ = 0;
  std::array<object_ref<XSocket>, platform::kMostSocketWatches> sockets_;
  std::array<platform::SocketWatch, platform::kMostSocketWatches> watches_;
};

std::optional<std::chrono::microseconds> HostTimeout(MappedPtr<GuestTimeval> timeout) {
  // No timeval means no timeout at all, which is not the same as a timeval of zero.
  if (!timeout) return std::nullopt;
  int32_t seconds = timeout->seconds;
  int32_t microseconds = timeout->microseconds;
  GuestClock::ScaleTimeval(&seconds, &microseconds);
  // If scaling changes nothing, 1 second and 500000 microseconds give 1500000 microseconds. Both
  // parts are taken as unsigned, so -1 would count as 4294967295.
  return std::chrono::seconds(static_cast<uint32_t>(seconds)) +
         std::chrono::microseconds(static_cast<uint32_t>(microseconds));
}

}  // namespace

int32_t NetDll_select_entry(uint32_t, int32_t, MappedPtr<GuestFdSet> readable,
                            MappedPtr<GuestFdSet> writable, MappedPtr<GuestFdSet> failed,
                            MappedPtr<GuestTimeval> timeout) {
  Selection selection(readable, writable, failed);
  if (selection.FindQueuedPackets()) return selection.Report();
  if (!selection.Wait(HostTimeout(timeout))) return SocketError(GetLastError());
  return selection.Report();
}
ZUB_EXPORT(NetDll_select);

int32_t NetDll___WSAFDIsSet_entry(uint32_t handle, MappedPtr<GuestFdSet> set) {
  return set && set->Contains(handle);
}
ZUB_EXPORT(NetDll___WSAFDIsSet);

}  // namespace zub::kernel::xam
