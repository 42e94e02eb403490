// A guest's datagram there and back on the loopback address, and its select, beside the host's own
// calls. One thread does both ends, so that no waking hides what the way through the runtime costs.

#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <poll.h>
#include <unistd.h>

#include <nlohmann/json.hpp>
#include <optional>
#include <random>

#include "guest_kernel.h"
#include "netplay_service.h"
#include "platform/sockets.h"
#include "zub/core/flags.h"
#include "zub/net/system_link.h"

namespace {

using zub::be_u32;
using zub::test::NetplayService;

// Sends datagrams between two sockets on the loopback address and asks 64 idle sockets for data,
// once through the host's calls and once through the guest's exports. All benchmarks run on a
// guest thread of the one Console, which holds the kernel and the service that the bridge talks
// to. Each closes its sockets at the end, because the library may call it again and the ports have
// to be free for the next bind.
constexpr uint32_t kDatagramSize = 600;
constexpr uint16_t kBasePort = 21001;
constexpr uint16_t kPorts[2] = {kBasePort, kBasePort - 1};
constexpr int kListedHosts = 32;
constexpr int kSelected = 64;

// The generator has its default seed, so each buffer gets the same bytes. The buffer must have
// room for kDatagramSize of them.
void FillRandomly(uint8_t* bytes) { std::generate_n(bytes, kDatagramSize, std::mt19937()); }

struct Console {
  Console() {
    zub::cvar::SetFlagByName("systemlink_upnp_enabled", "false");
    zub::cvar::SetFlagByName("xlive_web_api_address", service.url());
    zub::cvar::SetFlagByName("xlive_web_bridge_broadcast_cache_ms", "250");
    FLAGS(systemlink_base_port) = kBasePort;
    for (int i = 1; i <= kListedHosts; ++i) {
      service.AddSession(
          {{"id", fmt::format("{:016X}", i)}, {"hostAddress", fmt::format("127.0.1.{}", i)}});
    }
  }

  // Runs before the members are destroyed, so the bridge is shut down while the service and the
  // kernel still exist.
  ~Console() { zub::system::ShutdownBroadcastBridge(); }

  // After the leading 1 come the family 2 (IPv4), the type 2 (datagram) and the protocol 17 (UDP).
  uint32_t NewSocket() { return kernel.Call("NetDll_socket", 1, 2, 2, 17); }

  NetplayService service;
  zub::test::GuestKernel kernel;
};

// Made and destroyed in `main`, because the bridge's thread has to end before the libraries that it
// calls do.
std::optional<Console> console;

// The yardsticks run on a guest thread too: a process with one thread has cheaper system calls.
void BareDatagram(benchmark::State& state) {
  int sockets[2];
  sockaddr_in addresses[2];
  for (const int i : {0, 1}) {
    sockets[i] = socket(AF_INET, SOCK_DGRAM, 0);
    addresses[i] = {AF_INET, htons(kPorts[i]), {htonl(INADDR_ANY)}};
    zub::test::Require(!bind(sockets[i], reinterpret_cast<sockaddr*>(&addresses[i]), 16), "bind");
    // The socket is bound to any address; from here on the same record serves as the destination
    // for the other socket, which needs a concrete one.
    addresses[i].sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  }
  uint8_t buffer[kDatagramSize];
  FillRandomly(buffer);
  console->kernel.Run([&] {
    for (auto _ : state) {
      // One iteration is a round trip: socket 0 sends to 1, then 1 to 0. Each datagram is received
      // before the next is sent, so none pile up.
      for (const int i : {0, 1}) {
        sockaddr source;
        socklen_t size = sizeof(source);
        sendto(sockets[i], buffer, sizeof(buffer), 0,
               reinterpret_cast<sockaddr*>(&addresses[1 - i]), 16);
        recvfrom(sockets[1 - i], buffer, sizeof(buffer), 0, &source, &size);
      }
    }
  });
  for (const int each : sockets) close(each);
}
BENCHMARK(BareDatagram)->UseRealTime();

// Calls an export as guest code does: nothing but registers are set.
template <class... Arguments>
void CallExport(RecompiledFunction handler, PPCContext& context, uint8_t* base,
                Arguments... arguments) {
  // The fold over the comma operator runs from left to right, so the first argument goes to the
  // first register, the second to the next, and so on. There must be no more arguments than
  // kArgumentRegisters has entries.
  size_t i = 0;
  (((context.*kArgumentRegisters[i++]).u64 = arguments), ...);
  handler(context, base);
}

void GuestDatagram(benchmark::State& state, bool has_bridge, bool service_hangs) {
  zub::test::GuestKernel& kernel = console->kernel;
  // Set in both cases, because a flag keeps its value from the benchmark before.
  zub::cvar::SetFlagByName("xlive_web_bridge_systemlink_broadcast", has_bridge ? "true" : "false");
  if (service_hangs) console->service.Script(".*", NetplayService::kHang);
  const RecompiledFunction send = kernel.FindExport("NetDll_sendto");
  const RecompiledFunction receive = kernel.FindExport("NetDll_recvfrom");
  kernel.Run([&] {
    uint32_t sockets[2], names[2];
    for (const int i : {0, 1}) {
      const auto name = kernel.New<be_u32>(16);
      // The shift binds tighter than the |, so the family fills the upper half and the port the
      // lower. Stored big-endian, port 21001 (0x5209) becomes the bytes 52 09, the network order
      // that a socket address needs.
      name.get()[0] = platform::kFamilyIpv4 << 16 | kPorts[i];
      name.get()[1] = platform::kLoopbackAddress;
      names[i] = name.guest_address();
      sockets[i] = console->NewSocket();
      zub::test::Require(kernel.Call("NetDll_bind", 1, sockets[i], name, 16) == 0, "bind");
    }
    const auto buffer = kernel.New<uint8_t>(kDatagramSize);
    FillRandomly(buffer.get());
    const uint32_t source = kernel.New<be_u32>(16).guest_address();
    PPCContext& context = *zub::system::GuestThreadState::Current()->context();
    uint8_t* const base = kernel.memory.virtual_membase();
    for (auto _ : state) {
      for (const int i : {0, 1}) {
        CallExport(send, context, base, 1, sockets[i], buffer.guest_address(), kDatagramSize, 0,
                   names[1 - i], 16);
        CallExport(receive, context, base, 1, sockets[1 - i], buffer.guest_address(), kDatagramSize,
                   0, source, 0);
      }
    }
    for (const uint32_t each : sockets) kernel.Call("NetDll_closesocket", 1, each);
  });
}
BENCHMARK_CAPTURE(GuestDatagram, WithoutBridge, false, false)->UseRealTime();
BENCHMARK_CAPTURE(GuestDatagram, WithBridge, true, false)->UseRealTime();
BENCHMARK_CAPTURE(GuestDatagram, WhileTheServiceHangs, true, true)->UseRealTime();

void BarePoll(benchmark::State& state) {
  pollfd polled[kSelected];
  // Nobody sends to these sockets, so each poll looks at all 64, finds nothing and returns at once
  // because of the timeout 0.
  for (pollfd& each : polled) each = {socket(AF_INET, SOCK_DGRAM, 0), POLLIN};
  console->kernel.Run([&] {
    for (auto _ : state) poll(polled, kSelected, 0);
  });
  for (const pollfd& each : polled) close(each.fd);
}
BENCHMARK(BarePoll)->UseRealTime();

void GuestSelect(benchmark::State& state) {
  zub::test::GuestKernel& kernel = console->kernel;
  const RecompiledFunction select = kernel.FindExport("NetDll_select");
  kernel.Run([&] {
    // The guest's set is a count followed by the handles: 4 + 4 * 64 = 260 bytes.
    const auto set = kernel.New<be_u32>(4 + 4 * kSelected);
    const std::span sockets(set.get() + 1, kSelected);
    for (be_u32& each : sockets) each = console->NewSocket();
    const uint32_t no_time = kernel.New<be_u32>(8).guest_address();
    PPCContext& context = *zub::system::GuestThreadState::Current()->context();
    // A select returns its result in the set that it was given, and none of these sockets has
    // data, so the count is restored before each call.
    for (auto _ : state) {
      *set = kSelected;
      CallExport(select, context, kernel.memory.virtual_membase(), 1, 0, set.guest_address(), 0, 0,
                 no_time);
    }
    for (const uint32_t each : sockets) kernel.Call("NetDll_closesocket", 1, each);
  });
}
BENCHMARK(GuestSelect)->UseRealTime();

}  // namespace

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  // The benchmarks dereference console, so it has to exist before they run and outlast them.
  console.emplace();
  benchmark::RunSpecifiedBenchmarks();
  console.reset();
}
