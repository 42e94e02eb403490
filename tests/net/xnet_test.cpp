// Addresses, keys and quality of service, as guest code asks for them.

#include "online_console.h"

namespace zub::test {
namespace {

using namespace system;
using testing::ElementsAre;
using testing::FieldsAre;

constexpr uint32_t kLoopback = 0x7F000001;
constexpr uint32_t kPublic = 0xCB007107;

// Calls the network functions by their exported names, as a title does. Arguments that are passed
// by pointer lie in guest memory, and results are read back from there in big-endian order.
class XNetTest : public testing::Test, public OnlineConsole {
 protected:
  template <class... Arguments>
  uint32_t XNet(const std::string& name, Arguments... arguments) {
    // XNet("Startup", params) calls NetDll_XNetStartup. The leading 1 is the caller, which appears
    // in the log as caller=1.
    return guest.Call("NetDll_XNet" + name, 1, arguments...);
  }
  template <class T>
  MappedPtr<T> Place(const T& value) {
    const auto place = guest.New<T>();
    *place = value;
    return place;
  }
  MappedPtr<be_u64> Id(uint64_t id) { return Place<be_u64>(id); }

  uint32_t AddressOf(const XnAddr& peer, uint64_t session_id) {
    const auto address = guest.New<be_u32>();
    EXPECT_EQ(XNet("XnAddrToInAddr", Place(peer), Id(session_id), address), 0u);
    return *address;
  }
  // "address:port hardware address session"
  std::string PeerAt(uint32_t address) {
    const auto peer = guest.New<XnAddr>();
    // Starts from 99 so that a call which leaves the id unwritten is noticed: the text would end
    // in 63, which is 99 in hexadecimal.
    const auto id = Id(99);
    EXPECT_EQ(XNet("InAddrToXnAddr", address, peer, id), 0u);
    return fmt::format("{}:{} {} {:X}", FormatIpv4(peer->online_ip), peer->port.value(),
                       FormatMacAddress(peer->mac), id->value());
  }

  // The block with an entry for each session.
  MappedPtr<uint8_t> Lookup(const std::vector<uint64_t>& sessions, uint32_t bits_per_second = 0) {
    const auto ids = guest.New<be_u32>(64), block = guest.New<be_u32>();
    // The lookup takes an array of guest pointers to ids, not the ids themselves. The array has
    // room for 64.
    for (size_t i = 0; i < sessions.size(); ++i) ids.get()[i] = Id(sessions[i]).guest_address();
    const uint32_t event = guest.Call("NetDll_WSACreateEvent");
    EXPECT_EQ(XNet("QosLookup", sessions.size(), kNull, ids, 0, 0, 0, 0, 8, bits_per_second, 0,
                   event, block),
              0u);
    // The timeout is 0, so the event has to be set by the time QosLookup returns.
    EXPECT_EQ(guest.Call("NetDll_WSAWaitForMultipleEvents", 1, Place<be_u32>(event), 0, 0, 0), 0u);
    return guest.At<uint8_t>(*block);
  }
  // Flags, data, round-trip times and upstream rate.
  auto Entry(MappedPtr<uint8_t> block, size_t index) {
    // Entries of 24 bytes follow a header of 8, so entry 1 begins at byte 32.
    const uint8_t* const entry = block.get() + 8 + 24 * index;
    const char* const data = guest.At<char>(LoadBig<uint32_t>(entry + 8)).get();
    // Built from pointer and length, because the data may contain zero bytes at which a C string
    // would end.
    return std::tuple(entry[0], std::string(data, data + LoadBig<uint16_t>(entry + 6)),
                      LoadBig<uint16_t>(entry + 12), LoadBig<uint16_t>(entry + 14),
                      LoadBig<uint32_t>(entry + 16));
  }
};

TEST_F(XNetTest, NamesThisConsole) {
  // Shifts the port in this console's own address to 1001 + 5 = 1006, while GetSystemLinkPort goes
  // on answering 1001.
  FLAGS(systemlink_port_offset) = 5;
  guest.Run([&] {
    const auto own = guest.New<XnAddr>();
    const auto machine = Id(0);
    EXPECT_EQ(XNet("GetTitleXnAddr", own), 0xE6u);
    EXPECT_EQ(own->port, 1006);
    EXPECT_EQ(XNet("GetSystemLinkPort"), 1001u);
    // An empty record gives this machine's id just as its own does. The id is reset in each pass,
    // so the second can't succeed with the result of the first.
    for (const auto& record : {own, guest.New<XnAddr>()}) {
      *machine = 0;
      EXPECT_EQ(XNet("XnAddrToMachineId", record, machine), 0u);
      EXPECT_EQ(*machine, 0x021122334455u);
    }

    // One byte short: the text takes 13 bytes with its final zero. The first GetOpt fails with
    // 10040, WSAEMSGSIZE, and leaves the needed size here, so that the same call succeeds the
    // second time.
    const auto size = Place<be_u32>(12);
    const auto params = Place(std::to_array("twelve bytes"));
    const auto text = guest.New<char>(32);
    EXPECT_EQ(XNet("Startup", params), 0u);
    EXPECT_EQ(XNet("GetOpt", 1, text, size), 10040u);
    EXPECT_EQ(XNet("GetOpt", 1, text, size), 0u);
    EXPECT_STREQ(text.get(), "twelve bytes");
    EXPECT_EQ(XNet("GetOpt", 2, text, size), 10022u);
    EXPECT_EQ(XNet("Cleanup"), 0u);

    XNet("InAddrToString", 0x0A010203, text, 32);
    EXPECT_EQ(guest.Call("NetDll_inet_addr", text), 0x0A010203u);
    // Four bytes hold three characters and the final zero, so the text is cut to "10.", which
    // inet_addr then rejects with 0xFFFFFFFF.
    XNet("InAddrToString", 0x0A010203, text, 4);
    EXPECT_STREQ(text.get(), "10.");
    EXPECT_EQ(guest.Call("NetDll_inet_addr", text), 0xFFFFFFFFu);
    EXPECT_EQ(guest.Call("NetDll_inet_addr", guest.New<char>()), 0u);

    for (int i = 0; i < 512; ++i) EXPECT_EQ(XNet("GetConnectStatus", 7), 2u);
    // Repeated calls are thinned out in the log: 512 of them leave 66 lines.
    EXPECT_EQ(log.Count("XNetGetConnectStatus caller=1 in_addr=00000007 status=2"), 66u);
  });
}

TEST_F(XNetTest, RemembersTheSystemLinkKey) {
  guest.Run([&] {
    const auto id = Id(0);
    const auto key = guest.New<XnKey>();
    // Reads the registered id by way of an address lookup, which reports it as the session.
    const auto registered = [&] {
      const auto current = Id(99);
      XNet("InAddrToXnAddr", 0xFFFFFFFF, guest.New<XnAddr>(), current);
      return current->value();
    };
    EXPECT_EQ(XNet("CreateKey", id, key), 0u);
    // Creating a key doesn't register it.
    EXPECT_EQ(registered(), 0u);
    EXPECT_EQ(XNet("RegisterKey", id, key), 0u);
    // An id of this form does not replace the registered key, and unregistering a different id
    // does not remove it.
    XNet("RegisterKey", Id(0x0100000000000000), key);
    XNet("UnregisterKey", Id(5));
    EXPECT_EQ(registered(), *id);
    XNet("UnregisterKey", Id(0));
    EXPECT_EQ(registered(), 0u);
  });
}

TEST_F(XNetTest, TurnsPeersIntoAddressesAndBack) {
  GoOnline();
  guest.Run([&] {
    // Without an online address the peer is reached at its local one, and the record is kept with
    // its session for the way back.
    EXPECT_EQ(AddressOf({0x0A000009, 0, 1001, {2, 9}}, 9), 0x0A000009u);
    EXPECT_EQ(PeerAt(0x0A000009), "0.0.0.0:1001 020900000000 9");
    const MacAddress own = EnetAddressOf(kXuid);
    EXPECT_EQ(AddressOf(XnAddr::At(LocalIPv4Address(), 1, own), 1), kLoopback);
    // The same hardware address at another local address is a different machine: both have to
    // match for loopback.
    EXPECT_EQ(AddressOf(XnAddr::At(0x0A000001, 1, own), 1), 0x0A000001u);
    // A peer behind this console's own public address runs on this machine, so it is reached by
    // loopback and not through the router.
    EXPECT_EQ(AddressOf({0x0A000002, kPublic, 1011, {2, 2}}, 2), kLoopback);
    // Two peers were mapped to loopback; the later one, of session 2, is what it stands for now.
    EXPECT_EQ(PeerAt(kLoopback), "203.0.113.7:1011 020200000000 2");
    EXPECT_EQ(service.request_count(), 0u);
  });
}

TEST_F(XNetTest, AsksTheServiceAboutStrangers) {
  GoOnline();
  service.AddSession({{"id", "00000000000000AB"},
                      {"hostAddress", "1.1.1.1"},
                      {"xuid", "77"},
                      {"port", 1021},
                      {"macAddress", "0A0A0A0A0A0A"}});
  guest.Run([&] {
    XNet("RegisterKey", Id(0xC), guest.New<XnKey>());
    // The first answer is a makeshift: nobody waits for the service.
    const auto ask_twice = [&](uint32_t address) {
      PeerAt(address);
      AwaitBackground();
      return PeerAt(address);
    };
    // A stranger gets the address that was asked about, the usual port, this console's hardware
    // address and the registered key's session C. Asking twice sends a single request.
    EXPECT_EQ(ask_twice(0x01020304), "1.2.3.4:1001 021122334455 C");
    AwaitBackground();
    EXPECT_THAT(service.TakeRequests(),
                ElementsAre(R"(POST players/find {"hostAddress":"1.2.3.4"})"));

    service.Script("POST players/find", 200, R"({"xuid":"77","hostAddress":"1.2.3.5","port":9})");
    // The hardware address is made from the xuid, 0x77 giving 020000000077. The port 9 of the
    // answer is not taken over, and without a session id the registered key C is used.
    EXPECT_EQ(ask_twice(0x01020305), "1.2.3.5:1001 020000000077 C");
    service.Script("POST players/find", 200,
                   R"({"xuid":"77","hostAddress":"1.2.3.5","sessionId":"AB"})");
    // The first answer for this address is remembered, so the session that the service would name
    // now does not appear.
    EXPECT_EQ(ask_twice(0x01020305), "1.2.3.5:1001 020000000077 C");
    service.Script("POST players/find", 200,
                   R"({"xuid":"88","hostAddress":"1.2.3.6","sessionId":"AB"})");
    // Player 88 is not the host of AB, so the session is taken over but not the host's address,
    // port and hardware address.
    EXPECT_EQ(ask_twice(0x01020306), "1.2.3.6:1001 020000000088 AB") << "a guest in that session";
    service.Script("POST players/find", 200,
                   R"({"xuid":"77","hostAddress":"1.2.3.5","sessionId":"AB"})");
    service.TakeRequests();
    // Player 77 is the host of AB, so the session's own record is used. Loopback means nothing to
    // the service, which is asked about the public address instead.
    EXPECT_EQ(ask_twice(kLoopback), "1.1.1.1:1021 0A0A0A0A0A0A AB");
    EXPECT_THAT(service.TakeRequests().at(0), testing::HasSubstr("203.0.113.7"));

    service.Script("POST players/find", 404);
    // A hundred unknown addresses in a row may cause at most 16 requests, so that a title that
    // scans addresses doesn't flood the service.
    for (uint32_t stranger = 0; stranger < 100; ++stranger) PeerAt(0x05000000 + stranger);
    AwaitBackground();
    EXPECT_LE(service.request_count(), 16u);
  });
}

TEST_F(XNetTest, HandsAHostsDataToThoseWhoMeasure) {
  GoOnline();
  for (const char* id : {"00000000000000AB", "00000000000000CD"}) service.AddSession({{"id", id}});
  guest.Run([&] {
    // The array has 4 bytes with its final zero, and 3 are handed over; the zero in the middle
    // shows that the length counts and not the first zero.
    const auto data = Place(std::to_array("a\0b"));
    const std::string expected("a\0b", 3);
    XNet("QosListen", Id(0xAB), data, 3, 0, 0x05);
    AwaitBackground();
    EXPECT_THAT(service.TakeRequests(),
                ElementsAre("POST title/00000000/sessions/00000000000000ab/qos " + expected));
    EXPECT_THAT(Entry(Lookup({0xAB}), 0), FieldsAre(0x0B, expected, 35, 70, 8388608u));
    // The data this console offers itself is answered from its own copy, without a request.
    EXPECT_EQ(service.request_count(), 0u);

    XNet("QosListen", Id(0xAB), kNull, 0, 0, 0x12);
    // The median can't fall below the minimum round trip of 35 ms, so 20 is reported as 35.
    SetFlag("xlive_web_qos_rtt_median_ms", "20");
    const auto block = Lookup({0xCD, 0xAB, 0xEF, 0}, 1000000);
    EXPECT_EQ(LoadBig<uint32_t>(block.get()), 4u);
    // Four entries but three requests, since the id 0 is not asked about. The console no longer
    // listens for AB, so its data now comes from the service.
    EXPECT_EQ(service.request_count(), 3u);
    EXPECT_THAT(Entry(block, 1), FieldsAre(0x0B, expected, 35, 35, 1000000u));
    for (const int i : {0, 2, 3}) {
      EXPECT_THAT(Entry(block, i), FieldsAre(0x03, "", 35, 35, 1000000u));
    }

    // Skips the header of 8 bytes and entry 0 of 24, then takes the data pointer at byte 8 of
    // entry 1. It has to be read before the release, which must free the data along with the
    // block.
    const auto attached = LoadBig<uint32_t>(block.get() + 8 + 24 + 8);
    EXPECT_EQ(XNet("QosRelease", block), 0u);
    EXPECT_EQ(guest.memory.AccessOfRange(attached, 1), memory::PageAccess::kNone);

    // Three MiB is more than is accepted: the entry is still answered, but without data.
    service.Script("GET .*/qos", 200, std::string(3 << 20, 'x'));
    EXPECT_THAT(Entry(Lookup({0xCD}), 0), FieldsAre(0x03, "", 35, 35, 8388608u));
    // 0x0AAAAAAB entries of 24 bytes make 2^32 + 8. In 32 bits, with the header, that would wrap
    // round to 16 bytes, so the call has to fail with 10055, WSAENOBUFS, before it reads the null
    // arrays.
    EXPECT_EQ(
        XNet("QosLookup", 0x0AAAAAAB, kNull, kNull, 0, 0, 0, 0, 0, 0, 0, 0, guest.New<be_u32>()),
        10055u);
  });
}

TEST_F(XNetTest, EndsLookupsOfNamesAndServicesAtOnce) {
  guest.Run([&] {
    // The first word of a name's block is its failure, that of the services' their number.
    for (const auto& [lookup, release, first_word] :
         {std::tuple("DnsLookup", "DnsRelease", 1u), {"QosServiceLookup", "QosRelease", 0u}}) {
      const uint32_t event = guest.Call("NetDll_WSACreateEvent");
      const auto block = guest.New<be_u32>();
      EXPECT_EQ(XNet(lookup, 0, event, block), 0u);
      // The result 0 means that the event was signaled, even though the lookup found nothing; a
      // title may wait for it before it reads the block.
      EXPECT_EQ(guest.Call("NtWaitForSingleObjectEx", event, 1, 0, guest.New<be_u64>()), 0u);
      EXPECT_EQ(*guest.At<be_u32>(*block), first_word);
      EXPECT_EQ(XNet(release, *block), 0u);
    }
  });
}

}  // namespace
}  // namespace zub::test
