// The bridge and the router's mappings, in a network of the test's own.

#include <arpa/inet.h>
#include <linux/capability.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "online_console.h"
#include "own_network.h"
#include "platform/error.h"
#include "platform/port_mapper.h"
#include "zub/net/socket.h"

namespace zub::test {
namespace {

using namespace system;
using platform::kFamilyIpv4;
using platform::kProtocolTcp;
using platform::kProtocolUdp;
using platform::kSocketDatagram;
using platform::kSocketStream;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The title's own ports, and one that is not.
constexpr uint16_t kBasePort = 1001;
constexpr uint16_t kPortBelow = kBasePort - 1;
constexpr uint16_t kPortAbove = kBasePort + 12;
// The offset moves port 1002 like the others, but it gets no widened bind, no rewriting towards a
// peer's port and no UPnP mapping.
constexpr uint16_t kOtherPort = kBasePort + 1;

constexpr int32_t kProtocolVoiceAndData = 254;  // the console's own
constexpr int32_t kFailed = -1;
constexpr uint32_t kPatienceMillis = 20'000;
constexpr auto kLease = std::chrono::seconds(60);

SocketAddress At(const char* address, uint16_t port) {
  return {.port = port, .address = ParseDottedIpv4(address).value()};
}

// Somebody else's socket.
class Peer {
 public:
  Peer(const char* address, uint16_t port) {
    EXPECT_TRUE(socket_->Bind(At(address, port)));
    socket_->SetOption(platform::kOptionReceiveTimeout, kPatienceMillis);
  }

  void Send(std::string_view text, const SocketAddress& to) { socket_->Send(Bytes(text), 0, &to); }
  std::string Receive() {
    uint8_t buffer[2048];
    // A timeout or an error becomes an empty string, so the comparison in the test fails instead
    // of the test hanging.
    return {buffer, buffer + std::max(socket_->Receive(buffer, 0), 0)};
  }

 private:
  const std::unique_ptr<platform::Socket> socket_ =
      platform::Socket::Create(kFamilyIpv4, kSocketDatagram, kProtocolUdp);
};

// Answers a search for a router, in somebody else's name, and then each connection as it is told.
class Device {
 public:
  explicit Device(std::function<void(platform::Socket& connection)> answer)
      : answer_(std::move(answer)) {
    const ip_mreqn group{.imr_multiaddr = {inet_addr("239.255.255.250")},
                         .imr_address = {inet_addr("10.77.0.1")}};
    const sockaddr_in port{.sin_family = AF_INET, .sin_port = htons(1900)};
    EXPECT_EQ(setsockopt(search_, IPPROTO_IP, IP_ADD_MEMBERSHIP, &group, sizeof(group)), 0);
    EXPECT_EQ(bind(search_, reinterpret_cast<const sockaddr*>(&port), sizeof(port)), 0);
    EXPECT_TRUE(listener_->Bind(At("10.77.0.1", 5000)));
    EXPECT_TRUE(listener_->Listen(1));
    thread_ = std::thread([this] { Answer(); });
  }
  ~Device() {
    // Closing the listener ends the Accept loop. Before that loop the thread waits for one search
    // without limit, so a test has to cause a search while its Device exists, or the join would
    // not return.
    listener_->Close();
    thread_.join();
    close(search_);
  }

 private:
  // Answers one search and then serves connections one after another. The Location it gives names
  // another address than the one it listens on, so connections arrive only if the mapper does not
  // follow that address.
  void Answer() {
    constexpr std::string_view kAnswer =
        "HTTP/1.1 200 OK\r\nLocation: http://198.51.100.2:5000/\r\n\r\n";
    sockaddr_in asker;
    socklen_t size = sizeof(asker);
    uint8_t question[1024];
    recvfrom(search_, question, sizeof(question), 0, reinterpret_cast<sockaddr*>(&asker), &size);
    sendto(search_, kAnswer.data(), kAnswer.size(), 0, reinterpret_cast<sockaddr*>(&asker), size);
    SocketAddress client;
    while (const auto connection = listener_->Accept(client)) answer_(*connection);
  }

  const std::function<void(platform::Socket& connection)> answer_;
  const int search_ = socket(AF_INET, SOCK_DGRAM, 0);
  const std::unique_ptr<platform::Socket> listener_ =
      platform::Socket::Create(kFamilyIpv4, kSocketStream, kProtocolTcp);
  std::thread thread_;
};

class SystemLinkTest : public OwnNetworkTest {
 protected:
  void SetUp() override {
    OwnNetworkTest::SetUp();
    // A test without its network gets no console. It is optional so that it can be made here,
    // after the base class has set the network up.
    if (IsSkipped() || HasFailure()) return;
    console.emplace();
    SetFlag("systemlink_upnp_enabled", "false");
    SetFlag("xlive_web_bridge_log_packets", "true");
  }

  object_ref<XSocket> Open(const char* address, uint16_t port, bool broadcasts = false) {
    auto socket =
        XSocket::Create(console->kernel_state, kFamilyIpv4, kSocketDatagram, kProtocolVoiceAndData);
    EXPECT_EQ(socket->Bind(At(address, port)), X_STATUS_SUCCESS);
    if (broadcasts) socket->SetOption(platform::kOptionBroadcast, 1);
    return socket;
  }
  static void Send(const object_ref<XSocket>& socket, std::string_view text,
                   const SocketAddress& to) {
    EXPECT_EQ(socket->SendTo(Bytes(text), 0, to), std::ssize(text));
  }
  // Gives the sender and the text as "address:port text". The source is only a local to be filled
  // in; no test passes one.
  static std::string Receive(const object_ref<XSocket>& socket, SocketAddress source = {}) {
    uint8_t buffer[2048];
    socket->SetOption(platform::kOptionReceiveTimeout, kPatienceMillis);
    const int32_t size = std::max(socket->RecvFrom(buffer, 0, source), 0);
    return fmt::format("{}:{} {}", FormatIpv4(source.address), source.port,
                       std::string(buffer, buffer + size));
  }
  void List(const char* address, int port) {
    console->service.AddSession(
        {{"id", fmt::format("{:016X}", ++sessions_)}, {"hostAddress", address}, {"port", port}});
  }

  std::optional<OnlineConsole> console;

 private:
  int sessions_ = 0;
};

TEST_F(SystemLinkTest, MovesAndWidensItsBinds) {
  SetFlag("systemlink_port_offset", "10");
  // Both move ten ports up. The title's port 1000 is also widened to every address, so "far"
  // reaches it at 1010 through the home address, while 1002 stays on loopback at 1012. As "lost"
  // is sent before "near", it would be read first if it got through.
  const auto widened = Open("127.0.0.1", kPortBelow), other = Open("127.0.0.1", kOtherPort);
  Peer peer("0.0.0.0", 0);
  peer.Send("lost", At("10.77.0.1", kOtherPort + 10));
  peer.Send("near", At("127.0.0.1", kOtherPort + 10));
  peer.Send("far", At("10.77.0.1", kPortBelow + 10));
  EXPECT_THAT(Receive(widened), testing::EndsWith(" far"));
  EXPECT_THAT(Receive(other), testing::EndsWith(" near"));
  EXPECT_EQ(console->log.Count("UDP socket bound to guest port 1000 on native port 1010"), 1u);

  // TCP ports do not move: with the offset still at 10, the peer connects to plain 1001.
  const auto stream =
      XSocket::Create(console->kernel_state, kFamilyIpv4, kSocketStream, kProtocolTcp);
  stream->Bind(At("127.0.0.1", kBasePort));
  stream->Listen(1);
  const auto peer_stream = platform::Socket::Create(kFamilyIpv4, kSocketStream, kProtocolTcp);
  EXPECT_TRUE(peer_stream->Connect(At("127.0.0.1", kBasePort)));
}

TEST_F(SystemLinkTest, RepeatsBroadcastsToTheListedHosts) {
  console->GoOnline();
  // This listing is the console's own and is filtered out. Of the four others, the subnet's
  // broadcast address is skipped, and the console's public address leads to loopback, where
  // neighbour stands for another console on this machine. That leaves three.
  console->client.CreateSession(*console->NewSession());
  List("127.0.0.2", kBasePort);
  List("127.0.0.3", kBasePort + 1000);
  List("203.0.113.7", kBasePort + 20);
  List("10.77.0.255", kBasePort);
  Peer second("127.0.0.2", kBasePort), third("127.0.0.3", kBasePort + 1000),
      neighbour("127.0.0.1", kBasePort + 20);
  const auto socket = Open("0.0.0.0", kPortAbove, true);
  Send(socket, "to all", At("255.255.255.255", kBasePort));
  for (Peer* peer : {&second, &third, &neighbour}) EXPECT_EQ(peer->Receive(), "to all");
  EXPECT_TRUE(console->log.Await("XLive web bridged System Link broadcast to 3 host(s)"));
  EXPECT_EQ(console->log.Count("XLive web bridge filtered 1 local-process"), 1u);

  // A datagram to one listed host is repeated to the other two, so third gets it as well.
  Send(socket, "to one", At("127.0.0.2", kBasePort));
  EXPECT_EQ(console->log.Count("XLive web bridged System Link broadcast to 2 host(s)"), 1u);
  // Without the option the host refuses it, and that is the title's answer.
  EXPECT_EQ(Open("0.0.0.0", 0)->SendTo(Bytes("refused"), 0, At("255.255.255.255", kBasePort)),
            kFailed);
  // Read straight after the failed send, before another call can change it. The copies for the
  // listed hosts went out all the same, as the last receive shows.
  EXPECT_EQ(GetLastError(), WSAEACCES);
  EXPECT_EQ(third.Receive(), "to one");
  EXPECT_EQ(third.Receive(), "refused");
}

TEST_F(SystemLinkTest, AnswersProbesForTheListedHosts) {
  List("127.0.0.2", kBasePort + 10);
  Peer host("127.0.0.2", kBasePort + 10);
  const auto socket = Open("0.0.0.0", kPortBelow, true);
  Send(socket, "\xFF\xFF\xFF\xFFgetinfo xxx", At("255.255.255.255", kBasePort));
  // The host has sent nothing: the bridge queues an answer in its name, and that has to wake a
  // wait on the host socket too. The probe itself is not passed on, since the first text the host
  // receives is the later one.
  platform::SocketWatch watch{&socket->host_socket(), platform::SocketEvent::kReadable};
  EXPECT_TRUE(platform::WaitForSockets({&watch, 1}, std::nullopt));
  EXPECT_THAT(Receive(socket),
              testing::StartsWith("127.0.0.2:1011 \xFF\xFF\xFF\xFFinfoResponse\n"));

  SetFlag("xlive_web_bridge_synthesize_lan_info", "false");
  Send(socket, "getinfo again", At("255.255.255.255", kBasePort));
  EXPECT_EQ(host.Receive(), "getinfo again");
  EXPECT_FALSE(socket->HasQueuedPackets());
}

TEST_F(SystemLinkTest, LeadsDatagramsToWhereAPeerListens) {
  console->GoOnline();
  // A noted port less 1001 is that peer's offset: 10, 0, 64529 and 100. All are noted under
  // session 1, which is unregistered at the end.
  for (const auto& [peer, port] : {std::pair("127.0.0.2", kBasePort + 10),
                                   {"127.0.0.3", kBasePort},
                                   {"127.0.0.4", 65530},
                                   {"127.0.0.1", kBasePort + 100}}) {
    NotePeerPort(ParseDottedIpv4(peer).value(), port, 1);
  }
  // The title's port plus the peer's offset gives the host port: 1000 + 10 = 1010, and 1000 +
  // 64529 = 65529. But 1013 + 64529 = 65542 is past 65535, so that port is left alone, with one
  // warning for both sends. The public address is taken for this machine and gets the loopback
  // offset, 100.
  const struct {
    const char* address;
    uint16_t port;
    const char* host_address;
    uint16_t host_port;
  } cases[] = {{"127.0.0.2", kPortBelow, "127.0.0.2", kPortBelow + 10},
               {"127.0.0.2", kPortAbove, "127.0.0.2", kPortAbove + 10},
               {"127.0.0.2", kOtherPort, "127.0.0.2", kOtherPort},
               {"127.0.0.3", kBasePort, "127.0.0.3", kBasePort},
               {"127.0.0.4", kPortBelow, "127.0.0.4", 65529},
               {"127.0.0.4", kPortAbove, "127.0.0.4", kPortAbove},
               {"203.0.113.7", kBasePort, "127.0.0.1", kBasePort + 100},
               {"127.0.0.1", kBasePort, "127.0.0.1", kBasePort + 100}};
  for (const auto& [address, port, host_address, host_port] : cases) {
    SCOPED_TRACE(fmt::format("{}:{}", address, port));
    Peer host(host_address, host_port);
    const auto connected = Open("0.0.0.0", 0);
    EXPECT_EQ(connected->Connect(At(address, port)), X_STATUS_SUCCESS);
    connected->Send(Bytes("connected"), 0);
    Send(Open("0.0.0.0", 0), "unicast", At(address, port));
    ASSERT_EQ(host.Receive(), "connected");
    ASSERT_EQ(host.Receive(), "unicast");
  }
  EXPECT_EQ(console->log.Count("cannot rewrite loopback System Link port 1013 with offset 64529"),
            1u);

  // The next match has a guest from the address of this one's host.
  console->guest.Run([&] {
    const auto session = console->guest.New<be_u64>();
    *session = 1;
    console->guest.Call("NetDll_XNetUnregisterKey", 1, session);
  });
  // Unregistering the key has dropped the ports noted under session 1, so 1001 is no longer turned
  // into 1011.
  Peer guest("127.0.0.2", kBasePort);
  Send(Open("0.0.0.0", 0), "welcome", At("127.0.0.2", kBasePort));
  EXPECT_EQ(guest.Receive(), "welcome");
}

TEST_F(SystemLinkTest, AdvertisesWhatTheTitleAnswers) {
  const auto session = console->NewSession();
  console->client.CreateSession(*session);
  AwaitBackground();
  // The bridge reads the title's outgoing answer: the hexadecimal id picks the session, and
  // mapname becomes its advertised map. Nobody has to listen at the destination.
  Send(Open("0.0.0.0", kBasePort),
       fmt::format(R"(infoResponse\mapname\mp_qx_beta\xnkid\{:x})", session->GetSessionId()),
       At("127.0.0.1", 5000));
  EXPECT_TRUE(Eventually([&] {
    return console->client.GetSession(session->GetSessionId()).value().map == "mp_qx_beta";
  }));
}

TEST_F(SystemLinkTest, KeepsItsListWhileItSearchesAndNeverWaitsForIt) {
  NetplayService& service = console->service;
  List("127.0.0.2", kBasePort);
  const auto socket = Open("0.0.0.0", kPortBelow, true);
  const auto broadcast = [&] {
    Send(socket, R"(infoResponse\xnkid\1)", At("10.77.0.255", kBasePort));
  };
  const auto repeated = [&] {
    AwaitBackground();
    return console->log.Count("broadcast to 1 host(s)");
  };
  broadcast();
  EXPECT_EQ(repeated(), 1u);
  // Joining puts the client in a match. The list then goes stale after 250 ms, but no second
  // search may start: the broadcast uses the old list, and the requests hold just one search.
  console->client.JoinSession(1, {OnlineConsole::kXuid}, {});
  console->client.NoteMapShutdown();
  SetFlag("xlive_web_bridge_broadcast_cache_ms", "250");
  std::this_thread::sleep_for(std::chrono::milliseconds(250));
  broadcast();
  EXPECT_EQ(repeated(), 2u) << "from the old list, in a match";
  EXPECT_THAT(service.TakeRequests(), testing::Contains(HasSubstr("search")).Times(1));

  console->client.LeaveSession(1, {OnlineConsole::kXuid});
  // With the service empty, only the old list could still name the host. That the count stays at 2
  // shows that leaving the match has dropped it.
  service.ForgetEverything();
  broadcast();
  EXPECT_EQ(repeated(), 2u) << "that match is over";
  List("127.0.0.2", kBasePort);
  std::this_thread::sleep_for(std::chrono::milliseconds(1250));
  broadcast();
  EXPECT_EQ(repeated(), 3u) << "after a pause, another has begun";

  std::this_thread::sleep_for(std::chrono::milliseconds(250));
  // From here on the service does not answer. The first broadcast finds its list stale and starts
  // a search; neither the 20 after it nor the shutdown may wait for that search.
  service.Script(".*", NetplayService::kHang);
  service.TakeRequests();
  EXPECT_LT(SecondsOf([&] {
              broadcast();
              EXPECT_TRUE(Eventually([&] { return service.request_count(); }));
              for (int i = 0; i < 20; ++i) broadcast();
              ShutdownBroadcastBridge();
            }),
            5);
}

TEST_F(SystemLinkTest, KeepsAPortMappedWhileASocketHasIt) {
  for (const char* host : {"10.77.0.2", "198.51.100.2"}) AddHost(host);
  const UpnpRouter router;
  SetFlag("systemlink_upnp_enabled", "true");
  // The angle brackets and the ampersand have to be escaped to survive in the XML request.
  SetFlag("systemlink_upnp_description", "<Ada & Co>");
  const auto send_from_afar = [](std::string_view text) {
    const OnHost world("198.51.100.2");
    Peer("0.0.0.0", 4000).Send(text, At("198.51.100.1", kBasePort));
  };
  // Nothing is mapped yet, so this has to get lost; otherwise second would read it before the
  // later text.
  send_from_afar("too early");
  object_ref<XSocket> first, second, unmapped, other;
  {
    const OnHost home("10.77.0.2");
    // Two sockets share port 1001, and closing first must leave the mapping alone, since second
    // still has the port. Port 1013 is opened last, so its log line is the one to wait for before
    // counting. The sockets stay with the host on which they were made, also after the scope ends.
    first = Open("0.0.0.0", kBasePort);
    second = Open("0.0.0.0", kBasePort);
    unmapped = Open("0.0.0.0", kOtherPort);
    first->Close();
    other = Open("0.0.0.0", kPortAbove);
  }
  ASSERT_TRUE(console->log.Await("System Link UPnP mapped UDP 1013 -> 10.77.0.2:1013"));
  EXPECT_EQ(console->log.Count("System Link UPnP mapped UDP 1001"), 1u);
  EXPECT_THAT(router.Mappings(),
              testing::UnorderedElementsAre("1001 10.77.0.2:1001", "1013 10.77.0.2:1013"));
  send_from_afar("from afar");
  EXPECT_EQ(Receive(second), "198.51.100.2:4000 from afar");

  second->Close();
  ASSERT_TRUE(console->log.Await("System Link UPnP removed UDP mapping for port 1001"));
  EXPECT_THAT(router.Mappings(), ElementsAre("1013 10.77.0.2:1013"));

  // A stopped router accepts no request and refuses none, so the removal has to give up by itself.
  router.Signal(SIGSTOP);
  EXPECT_LT(SecondsOf([&] {
              other->Close();
              ShutdownUpnpMappings();
            }),
            4.5);
}

TEST_F(SystemLinkTest, LeavesAnotherMachineItsMapping) {
  for (const char* host : {"10.77.0.2", "10.77.0.3"}) AddHost(host);
  const UpnpRouter router;
  {
    const OnHost other("10.77.0.3");
    ASSERT_TRUE(
        platform::PortMapper().Add(kBasePort, "10.77.0.3", "another player", kLease).succeeded);
  }
  SetFlag("systemlink_upnp_enabled", "true");
  object_ref<XSocket> socket;
  {
    const OnHost home("10.77.0.2");
    socket = Open("0.0.0.0", kBasePort);
  }
  EXPECT_TRUE(console->log.Await("UDP port 1001 to 10.77.0.3"));
  EXPECT_EQ(console->log.Count("--systemlink_port_offset=1000"), 1u);
  // Shutdown removes only what this console has mapped, so the other machine's entry is still
  // there.
  ShutdownUpnpMappings();
  EXPECT_THAT(router.Mappings(), ElementsAre("1001 10.77.0.3:1001"));
}

TEST_F(SystemLinkTest, ReadsOnlySoMuchOfWhatCallsItselfARouter) {
  std::atomic<size_t> sent = 0;
  const Device device([&](platform::Socket& connection) {
    const std::vector<uint8_t> spaces(1 << 16, ' ');
    uint8_t question[1024];
    connection.Receive(question, 0);
    // A body without a stated length may go on for ever. Blocks of 64 KiB are sent until the
    // mapper hangs up, which has to happen before 32 MiB.
    connection.Send(Bytes("HTTP/1.1 200 OK\r\n\r\n"), 0);
    while (connection.Send(spaces, 0) > 0) sent += spaces.size();
  });
  SetFlag("systemlink_upnp_enabled", "true");
  const auto socket = Open("0.0.0.0", kBasePort);
  EXPECT_TRUE(console->log.Await("System Link UPnP failed to map UDP port 1001"));
  EXPECT_GT(sent, 0u);
  EXPECT_LT(sent, 32u << 20);
}

// It renews no mapping, not even what an earlier run has left. At first it knows only endless ones.
TEST_F(SystemLinkTest, MapsAPortAtAStubbornRouter) {
  // Shared with the device's thread, hence atomic. The flag is_mapped starts as true for the
  // mapping of an earlier run, and the lookup names this machine as its client, so the console can
  // tell that it is its own.
  std::atomic<bool> is_mapped = true, takes_leases = false;
  std::atomic<int> removals = 0;
  const auto answer_to = [&](std::string_view request) -> std::string {
    const auto asks = [&](std::string_view text) { return request.find(text) != request.npos; };
    if (asks("GET /")) {
      return "200 OK\r\n\r\n<service><serviceType>urn:schemas-upnp-org:service:WANIPConnection:1"
             "</serviceType><controlURL>/control</controlURL></service>";
    }
    if (asks("#GetSpecific") && is_mapped) {
      return "200 OK\r\n\r\n<NewInternalClient>10.77.0.1</NewInternalClient>";
    }
    if (asks("#Delete")) {
      ++removals;
      is_mapped = false;
    }
    if (!asks("#Add")) return "200 OK\r\n\r\n";
    // While only endless mappings are known, an Add with a time limit gets 402. With 0 it gets
    // past this check but meets 718 if the port is mapped. The exchange marks the port as mapped
    // in the same step, so only a Delete makes room for another Add.
    if (!takes_leases && !asks("<NewLeaseDuration>0<")) {
      return "500 Error\r\n\r\n<errorCode>402</errorCode>";
    }
    if (is_mapped.exchange(true)) return "500 Error\r\n\r\n<errorCode>718</errorCode>";
    return "200 OK\r\n\r\n";
  };
  const Device router([&](platform::Socket& connection) {
    std::string request;
    uint8_t piece[1024];
    // A request may come in several pieces. A GET ends with a blank line, a SOAP call with its
    // closing envelope tag.
    do {
      const int32_t length = connection.Receive(piece, 0);
      if (length <= 0) return;
      request.append(piece, piece + length);
    } while (!request.ends_with(request.starts_with("GET") ? "\r\n\r\n" : "</s:Envelope>"));
    connection.Send(Bytes("HTTP/1.1 " + answer_to(request)), 0);
  });
  SetFlag("systemlink_upnp_enabled", "true");
  constexpr char kMapped[] = "System Link UPnP mapped UDP 1001 -> 10.77.0.1:1001";
  object_ref<XSocket> socket = Open("0.0.0.0", kBasePort);
  EXPECT_TRUE(console->log.Await(kMapped));
  EXPECT_EQ(removals, 0) << "what is endless may stay";
  socket->Close();
  EXPECT_TRUE(console->log.Await("System Link UPnP removed UDP mapping for port 1001"));

  // Now leases work and an old mapping is there again, so an Add is refused until that one is
  // deleted. The count has to reach 2 because the first round has logged the same line.
  is_mapped = takes_leases = true;
  socket = Open("0.0.0.0", kBasePort);
  EXPECT_TRUE(Eventually([&] { return console->log.Count(kMapped) == 2; }));
  ShutdownUpnpMappings();
  EXPECT_FALSE(is_mapped);
}

TEST_F(SystemLinkTest, DoesWithoutARouter) {
  SetFlag("systemlink_upnp_enabled", "true");
  const auto socket = Open("0.0.0.0", kBasePort);
  EXPECT_TRUE(
      console->log.Await("System Link UPnP failed to map UDP port 1001 to 10.77.0.1: 0x00000000"));
  // No socket is opened after this, so the message has to come from a new try for the port still
  // held.
  Shell("ip address flush dev home && ip address flush dev world");
  EXPECT_TRUE(console->log.Await("could not detect a local IPv4 address for UDP port 1001"));
}

TEST_F(SystemLinkTest, TellsAnOrdinaryUserHowToGetItsPorts) {
  __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3};
  __user_cap_data_struct no_rights[2] = {};
  const auto bind = [&](uint16_t port) {
    DWORD error = 0;
    // The raw capset call changes only the calling thread, so the test itself keeps its rights.
    // The bind and the reading of its last error have to happen in that same thread.
    std::thread([&] {
      ASSERT_EQ(syscall(SYS_capset, &header, no_rights), 0);
      const auto socket =
          XSocket::Create(console->kernel_state, kFamilyIpv4, kSocketDatagram, kProtocolUdp);
      if (XFailed(socket->Bind(At("0.0.0.0", port)))) error = GetLastError();
    }).join();
    return error;
  };
  // Linux by default keeps ports under 1024 for privileged users. Both binds fail, but the advice
  // is logged once. The offset turns 1000 into 2000, which anybody may bind; lowering the limit to
  // 1000 allows port 1000 itself.
  EXPECT_EQ(bind(kBasePort), WSAEACCES);
  EXPECT_EQ(bind(kPortBelow), WSAEACCES);
  EXPECT_EQ(
      console->log.Count("'sudo sysctl net.ipv4.ip_unprivileged_port_start=1000', or move the "
                         "game's ports with --systemlink_port_offset=1000"),
      1u);
  SetFlag("systemlink_port_offset", "1000");
  EXPECT_EQ(bind(kPortBelow), ERROR_SUCCESS);
  SetFlag("systemlink_port_offset", "0");
  Shell("echo 1000 >/proc/sys/net/ipv4/ip_unprivileged_port_start");
  EXPECT_EQ(bind(kPortBelow), ERROR_SUCCESS);
}

TEST_F(SystemLinkTest, BroadcastsOnANetworkWithoutAGateway) {
  // Without a default route Linux has no way of its own to the general broadcast address, yet the
  // datagram must still reach the home network. The peer is made inside the scope so that its
  // socket belongs to the other host.
  Shell("ip route del default && ip link delete world");
  AddHost("10.77.0.2");
  std::optional<Peer> peer;
  {
    const OnHost there("10.77.0.2");
    peer.emplace("0.0.0.0", kBasePort);
  }
  Send(Open("0.0.0.0", kBasePort, true), "anybody?", At("255.255.255.255", kBasePort));
  EXPECT_EQ(peer->Receive(), "anybody?");
}

}  // namespace
}  // namespace zub::test
