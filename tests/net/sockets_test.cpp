// The socket exports, as guest code calls them, on the loopback address.

#include <netinet/in.h>
#include <unistd.h>

#include "online_console.h"
#include "zub/net/socket.h"

namespace zub::test {
namespace {

using platform::kLoopbackAddress;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kFailed = 0xFFFFFFFF;

// A guest socket address of 2 + 2 + 4 + 8 = 16 bytes, the length passed along with it. The
// big-endian fields take plain host numbers.
struct Name {
  be_u16 family, port;
  be_u32 address;
  uint64_t zero;
};

// Binds to port 0, which lets the host choose, reads the choice back and closes the descriptor so
// that a guest socket can take the port. Types 1 and 2 mean stream and datagram to guest and host
// alike.
uint16_t FreePort(int type) {
  const int descriptor = socket(AF_INET, type, 0);
  sockaddr_in address{AF_INET, 0, {htonl(kLoopbackAddress)}};
  socklen_t size = sizeof(address);
  EXPECT_EQ(bind(descriptor, reinterpret_cast<sockaddr*>(&address), size), 0);
  getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &size);
  close(descriptor);
  return ntohs(address.sin_port);
}

class SocketsTest : public testing::Test, public OnlineConsole {
 protected:
  struct Bound {
    uint32_t socket;
    MappedPtr<Name> name;
  };

  template <class... Arguments>
  uint32_t Net(const std::string& name, Arguments... arguments) {
    return guest.Call("NetDll_" + name, 1, arguments...);
  }
  // 0 for a call that succeeds.
  template <class... Arguments>
  uint32_t ErrorOf(const std::string& name, Arguments... arguments) {
    // Puts 1 in the last error first. A call that fails without setting a reason then shows 1,
    // which no test expects, instead of the reason of an earlier failure.
    guest.Call("NetDll_WSASetLastError", 1);
    return Net(name, arguments...) == kFailed ? guest.Call("NetDll_WSAGetLastError") : 0;
  }

  MappedPtr<be_u32> Words(const std::vector<uint32_t>& values) {
    const auto words = guest.New<be_u32>(400);
    std::ranges::copy(values, words.get());
    return words;
  }
  MappedPtr<char> Text(std::string_view text) {
    // Copies no terminator, so reading such a place as a C string depends on fresh guest memory
    // being zero. The 64 spare bytes let an empty text serve as a receive buffer.
    const auto place = guest.New<char>(text.size() + 64);
    text.copy(place.get(), text.size());
    return place;
  }
  // Lays out a guest select set: a count, then that many handles. The select call rewrites it in
  // place, and Members reads back what it kept.
  MappedPtr<be_u32> Set(std::vector<uint32_t> sockets) {
    sockets.insert(sockets.begin(), sockets.size());
    return Words(sockets);
  }
  static std::vector<uint32_t> Members(MappedPtr<be_u32> set) {
    return {set.get() + 1, set.get() + 1 + *set};
  }

  MappedPtr<Name> FreeName(int type) {
    const auto name = guest.New<Name>();
    *name = {2, FreePort(type), kLoopbackAddress};
    return name;
  }
  Bound Open(int type, int protocol) {
    const Bound bound{Net("socket", 2, type, protocol), FreeName(type)};
    EXPECT_EQ(ErrorOf("bind", bound.socket, bound.name, 16), 0u);
    return bound;
  }
  Bound Udp() { return Open(2, 254); }
  Bound Listener() {
    const Bound listener = Open(1, 6);
    EXPECT_EQ(ErrorOf("listen", listener.socket, 1), 0u);
    return listener;
  }
  void StopBlocking(uint32_t socket) {
    EXPECT_EQ(Net("ioctlsocket", socket, 0x8004667E, Words({1})), 0u);
  }
  void Send(const Bound& from, const Bound& to, std::string_view text) {
    EXPECT_EQ(Net("sendto", from.socket, Text(text), text.size(), 0, to.name, 16), text.size());
  }
};

TEST_F(SocketsTest, CarryDatagrams) {
  guest.Run([&] {
    const Bound a = Udp(), b = Udp();
    const auto buffer = Text(""), source = Text("0123456789abcdefX");
    const auto length = Words({99});
    Send(a, b, "hello");
    EXPECT_EQ(Net("recv", b.socket, buffer, 64, 2), 5u);
    const auto waiting = Words({0});
    Net("ioctlsocket", b.socket, 0x4004667F, waiting);
    EXPECT_EQ(*waiting, 5u);
    // The peek above has left the datagram waiting. The length claims 99, but an address has 16
    // bytes: only those are written, the X behind them stays, and the length is corrected.
    EXPECT_EQ(Net("recvfrom", b.socket, buffer, 64, 0, source, length), 5u);
    EXPECT_STREQ(buffer.get(), "hello");
    EXPECT_EQ(std::memcmp(source.get(), a.name.get(), 16), 0);
    EXPECT_EQ(source.get()[16], 'X');
    EXPECT_EQ(*length, 16u);

    Send(a, b, "too long");
    // Eight bytes for a room of three: the call fails, yet "too" is written over "hello", which
    // makes "toolo". The rest is dropped, so the next recv runs into its 20 ms timeout, and
    // without blocking it answers 10035 at once.
    EXPECT_EQ(ErrorOf("recvfrom", b.socket, buffer, 3, 0, kNull, kNull), 10040u);
    EXPECT_STREQ(buffer.get(), "toolo");
    EXPECT_EQ(Net("setsockopt", b.socket, 0xFFFF, 0x1006, Words({20}), 4), 0u);
    EXPECT_EQ(ErrorOf("recv", b.socket, buffer, 64, 0), 10060u);
    StopBlocking(b.socket);
    EXPECT_EQ(ErrorOf("recv", b.socket, buffer, 64, 0), 10035u);
  });
}

TEST_F(SocketsTest, ScatterAndGather) {
  guest.Run([&] {
    const Bound a = Udp(), b = Udp();
    const uint32_t event = guest.Call("NetDll_WSACreateEvent");
    // The fifth word of the overlapped record is its event. The send completes at once: its first
    // word gets the byte count, as size does, and the event is already set when the wait with
    // timeout 0 looks.
    const auto overlapped = Words({0, 0, 0, 0, event}), size = Words({0});
    const auto pieces =
        Words({7, Text("0123456").guest_address(), 0, 0, 3, Text("789").guest_address()});
    EXPECT_EQ(Net("WSASendTo", a.socket, pieces, 3, size, 0, b.name, 16, overlapped), 0u);
    EXPECT_EQ(*size, 10u);
    EXPECT_EQ(*overlapped, 10u);
    EXPECT_EQ(guest.Call("NetDll_WSAWaitForMultipleEvents", 1, Words({event}), 0, 0, 0), 0u);

    const auto first = Text(""), second = Text("");
    const auto source = guest.New<Name>();
    const auto buffers = Words({4, first.guest_address(), 8, second.guest_address()});
    *size = 0;
    EXPECT_EQ(Net("WSARecvFrom", b.socket, buffers, 2, size, kNull, source, kNull, overlapped, 0),
              0u);
    EXPECT_THAT(std::tuple(std::string(first.get()), std::string(second.get()), size->value()),
                testing::FieldsAre("0123", "456789", 10u));
    EXPECT_EQ(source->port, a.name->port);
    EXPECT_EQ(log.Count("WSARecvFrom overlapped completion is not implemented yet"), 1u);

    // 8 + 0xFFFFFFFC is 0x100000004, which 32 bits would cut to 4. The sum has to be refused as
    // too long, not taken for a short datagram.
    const auto wrapping = Words({8, first.guest_address(), 0xFFFFFFFC, first.guest_address()});
    EXPECT_EQ(ErrorOf("WSASendTo", a.socket, wrapping, 2, size, 0, b.name, 16, kNull), 10040u);
  });
}

TEST_F(SocketsTest, CarryStreams) {
  guest.Run([&] {
    const Bound listener = Listener(), caller = Open(1, 0);
    EXPECT_EQ(ErrorOf("connect", caller.socket, listener.name, 16), 0u);
    StopBlocking(listener.socket);
    const auto peer = guest.New<Name>();
    // Room for 4 bytes holds the family and the port only, so the address stays 0. The length
    // comes back as the full 16.
    const auto length = Words({4});
    const uint32_t accepted = Net("accept", listener.socket, peer, length);
    EXPECT_EQ(peer->port, caller.name->port);
    EXPECT_EQ(peer->address, 0u) << "there was no room for it";
    EXPECT_EQ(*length, 16u);
    EXPECT_EQ(ErrorOf("accept", listener.socket, peer, length), 10035u);

    const auto buffer = Text("");
    // Only the listener was told not to block. The accepted socket takes that over, which Linux by
    // itself would not do.
    EXPECT_EQ(ErrorOf("recv", accepted, buffer, 8, 0), 10035u);
    EXPECT_EQ(Net("send", accepted, Text("stream"), 6, 0), 6u);
    // Ends sending only. The six bytes still arrive, as 4 and then 2, and after them 0 marks the
    // end of the stream. Another send from this side fails.
    EXPECT_EQ(Net("shutdown", accepted, 1), 0u);
    EXPECT_EQ(Net("recv", caller.socket, buffer, 4, 8), 4u);
    EXPECT_EQ(Net("recv", caller.socket, buffer, 8, 0), 2u);
    EXPECT_EQ(Net("recv", caller.socket, buffer, 8, 0), 0u);
    EXPECT_EQ(ErrorOf("send", accepted, buffer, 1, 0), 10058u);
  });
}

TEST_F(SocketsTest, TellWhyTheyFail) {
  guest.Run([&] {
    const Bound udp = Udp(), listener = Listener();
    const uint32_t tcp = Net("socket", 2, 1, 6), event = guest.Call("NetDll_WSACreateEvent");
    const auto one = Words({1});
    EXPECT_EQ(ErrorOf("socket", 23, 2, 17), 10047u);
    EXPECT_EQ(ErrorOf("bind", tcp, listener.name, 16), 10048u);
    EXPECT_EQ(log.Count("Socket bind failed for guest port"), 1u);
    EXPECT_EQ(ErrorOf("bind", tcp, kNull, 16), 10014u);
    EXPECT_EQ(ErrorOf("connect", tcp, listener.name, 15), 10014u);
    EXPECT_EQ(ErrorOf("connect", tcp, FreeName(1), 16), 10061u);
    EXPECT_EQ(ErrorOf("listen", udp.socket, 1), 10045u);
    // Nobody has called and the listener blocks, so the null address has to be noticed before the
    // wait, or this would not return.
    EXPECT_EQ(ErrorOf("accept", listener.socket, kNull, one), 10014u);
    EXPECT_EQ(ErrorOf("setsockopt", udp.socket, 0xFFFF, 0x5801, one, 4), 0u);
    EXPECT_EQ(ErrorOf("setsockopt", udp.socket, 0xFFFF, 0x7777, one, 4), 10042u);
    EXPECT_EQ(ErrorOf("sendto", udp.socket, guest.New<char>(70000), 70000, 0, udp.name, 16),
              10040u);
    EXPECT_EQ(ErrorOf("recv", udp.socket, kNull, 1, 0), 10014u);
    EXPECT_EQ(ErrorOf("recv", event, one, 1, 0), 10038u);
    // There is no socket to watch and no time limit, so a wait could not end.
    EXPECT_EQ(ErrorOf("select", 0, Set({}), kNull, kNull, kNull), 10022u);
    EXPECT_EQ(ErrorOf("closesocket", udp.socket), 0u);
    EXPECT_EQ(ErrorOf("closesocket", udp.socket), 10038u);
  });
}

TEST_F(SocketsTest, NeverHearThatNobodyListened) {
  guest.Run([&] {
    const Bound udp = Udp();
    const auto buffer = Text("");
    StopBlocking(udp.socket);
    // On Linux a connected UDP socket learns that the port is closed and reports it on a later
    // call. The guest is not to see that: its sends succeed, a read finds nothing yet, and select
    // runs out after 1000 microseconds.
    EXPECT_EQ(ErrorOf("connect", udp.socket, FreeName(2), 16), 0u);
    const auto send = [&] { EXPECT_EQ(ErrorOf("send", udp.socket, buffer, 1, 0), 0u); };
    send();
    send();
    EXPECT_EQ(ErrorOf("recvfrom", udp.socket, buffer, 1, 0, kNull, kNull), 10035u);
    send();
    EXPECT_EQ(Net("select", 0, Set({udp.socket}), kNull, Set({udp.socket}), Words({0, 1000})), 0u);
  });
}

TEST_F(SocketsTest, SelectKeepsThoseThatAreReady) {
  guest.Run([&] {
    const Bound a = Udp(), b = Udp(), c = Udp();
    Send(a, b, "x");
    Send(a, c, "x");
    // The unknown handle 0x1234 is skipped, while kFailed ends the list, so c is not reported
    // although it has a datagram. The repeated b stays twice in the set, but it is not counted
    // twice: three entries are kept and the result is 2.
    auto readable = Set({a.socket, b.socket, 0x1234, b.socket, kFailed, c.socket});
    auto writable = Set({b.socket});
    EXPECT_EQ(Net("select", 0, readable, writable, kNull, kNull), 2u);
    EXPECT_THAT(Members(readable), ElementsAre(b.socket, b.socket));
    EXPECT_THAT(Members(writable), ElementsAre(b.socket));

    const uint32_t refused = Net("socket", 2, 1, 6), idle = Net("socket", 2, 1, 6);
    StopBlocking(refused);
    // The refusal arrives later, in the failed set. The idle socket was never connected and counts
    // as neither writable nor failed; below, it lets select wait out its full 30000 microseconds.
    EXPECT_EQ(ErrorOf("connect", refused, FreeName(1), 16), 10035u);
    const auto failed = Set({refused, idle});
    writable = Set({refused, idle});
    EXPECT_EQ(Net("select", 0, kNull, writable, failed, kNull), 1u);
    EXPECT_THAT(Members(failed), ElementsAre(refused));
    EXPECT_GE(
        SecondsOf([&] {
          EXPECT_EQ(Net("select", 0, Set({a.socket}), Set({idle}), kNull, Words({0, 30000})), 0u);
        }),
        0.03);

    // Puts a packet in the socket's own queue, past the host. The select call then reports only a,
    // although b has an unread datagram and could send. Reading 4 of the 6 queued bytes is no
    // error, unlike the short read in CarryDatagrams.
    kernel_state->object_table()
        ->ObjectRefForHandle<system::XSocket>(a.socket)
        ->QueueReceivedPacket({.port = 7, .address = 9}, Bytes("queued"));
    readable = Set({b.socket, a.socket});
    writable = Set({b.socket});
    EXPECT_EQ(Net("select", 0, readable, writable, kNull, kNull), 1u);
    EXPECT_THAT(Members(readable), ElementsAre(a.socket));
    EXPECT_THAT(Members(writable), IsEmpty());
    const auto source = guest.New<Name>();
    EXPECT_EQ(Net("recvfrom", a.socket, Text(""), 4, 0, source, kNull), 4u);
    EXPECT_THAT(*source, testing::FieldsAre(2, 7, 9u, 0u));
  });
}

TEST_F(SocketsTest, BlockedCallsGiveWayToACloseAndToTheEnd) {
  const auto buffer = Words({16});
  const auto receive = [&](uint32_t socket) {
    return ErrorOf("recvfrom", socket, buffer, 1, 0, kNull, kNull);
  };
  const auto select = [&](uint32_t socket) {
    return ErrorOf("select", 0, Set({socket}), kNull, kNull, kNull);
  };
  const auto accept = [&](uint32_t socket) { return ErrorOf("accept", socket, buffer, buffer); };
  const auto udp = [&] { return Udp().socket; };
  const auto never_connected = [&] { return Net("socket", 2, 1, 6); };
  const struct {
    std::function<uint32_t()> open;
    std::function<uint32_t(uint32_t)> call;
  } cases[] = {{udp, receive},
               {udp, select},
               {never_connected, select},
               {[&] { return Listener().socket; }, accept}};
  for (const auto& [open, call] : cases) {
    for (const bool closes : {true, false}) {
      std::atomic<uint32_t> socket = 0;
      uint32_t error = 0;
      // Publishes the handle and then blocks. The handle is atomic because the test polls it,
      // while error is read only after Join. The 20 ms give the thread time to get into the call.
      const auto thread = guest.Start([&] {
        socket = open();
        error = call(socket);
      });
      ASSERT_TRUE(Eventually([&] { return socket.load(); }));
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      if (closes) {
        guest.Run([&] { Net("closesocket", socket.load()); });
      } else {
        thread->ForceTerminate(0);
      }
      guest.Join(thread);
      // Join returns only if the blocked call has given way. Either reason will do, but 0, the
      // initial value, would mean that the call succeeded or left no answer.
      EXPECT_THAT(error, testing::AnyOf(10004u, 10038u));
    }
  }
}

TEST_F(SocketsTest, ReceiveIntoWatchedMemory) {
  static int writes = 0;
  guest.memory.AddPhysicalWriteCallback(
      [](void*, uint32_t start, uint32_t length, bool) {
        ++writes;
        return std::pair(start, length);
      },
      nullptr);
  const uint32_t buffer =
      guest.memory.AllocKernelMemory(0x1000, 0x1000, memory::kKernelMemoryPhysical);
  // Has to come before the receive: the bytes must arrive in the watched page, and the watcher
  // must hear of that exactly once.
  guest.memory.WatchPhysicalRange(guest.memory.PhysicalAddressOf(buffer), 0x1000);
  guest.Run([&] {
    const Bound udp = Udp();
    Send(udp, udp, "picture");
    EXPECT_EQ(Net("recv", udp.socket, buffer, 64, 0), 7u);
  });
  EXPECT_STREQ(guest.At<char>(buffer).get(), "picture");
  EXPECT_EQ(writes, 1);
}

TEST_F(SocketsTest, StartAndWaitAsWinsockDoes) {
  guest.Run([&] {
    const auto data = guest.New<be_u16>(400);
    // The low byte is the major version: 0x0003 asks for 3.0 and gets 2.2, while 0x0301 asks for
    // 1.3 and is granted, with 2.2 named as the highest. Version 0 is refused.
    EXPECT_EQ(Net("WSAStartup", 0x0003, data), 0u);
    EXPECT_EQ(*data, 0x0202);
    EXPECT_EQ(Net("WSAStartup", 0x0301, data), 0u);
    EXPECT_THAT(std::vector<uint16_t>(data.get(), data.get() + 2), ElementsAre(0x0301, 0x0202));
    EXPECT_EQ(Net("WSAStartup", 0, kNull), 10092u);

    const uint32_t first = guest.Call("NetDll_WSACreateEvent"),
                   second = guest.Call("NetDll_WSACreateEvent");
    const auto wait = [&](uint32_t count, bool all) {
      return guest.Call("NetDll_WSAWaitForMultipleEvents", count, Words({first, second}), all, 5,
                        0);
    };
    EXPECT_EQ(guest.Call("NetDll_WSASetEvent", second), 1u);
    // The result is the index of the event that is set. Waiting for both runs out after 5 ms with
    // 258, as first was never set.
    EXPECT_EQ(wait(2, false), 1u);
    EXPECT_EQ(wait(2, true), 258u);
    EXPECT_EQ(guest.Call("NetDll_WSAResetEvent", second), 1u);
    EXPECT_EQ(wait(2, false), 258u);
    EXPECT_EQ(wait(65, false), kFailed);
    EXPECT_EQ(guest.Call("NetDll_WSAGetLastError"), 87u);
    EXPECT_EQ(guest.Call("NetDll_WSACloseEvent", first), 1u);
    EXPECT_EQ(guest.Call("NetDll_WSASetEvent", first), 0u);
    EXPECT_EQ(guest.Call("NetDll_WSAGetLastError"), 6u);
  });
}

}  // namespace
}  // namespace zub::test
