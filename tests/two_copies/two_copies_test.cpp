// Copies of the sample game play with each other, in networks of the test's own.

#include <gmock/gmock.h>
#include <signal.h>

#include <filesystem>

#include "eventually.h"
#include "netplay_service.h"
#include "own_network.h"
#include "player_places.h"

namespace zub::test {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr char kHome[] = "10.77.0.2";
constexpr char kNextRoom[] = "10.77.0.3";
constexpr char kAbroad[] = "198.51.100.2";
constexpr char kServer[] = "198.51.100.3";

// Who has set no gamertag.
constexpr char kAnybody[] = "User";

// With a folder of its own. The environment does not say what the machine is called, as that of a
// desktop does not.
class Copy {
 public:
  Copy(const char* host, const std::string& player, const std::string& commands,
       std::vector<std::string> flags = {}) {
    const std::string folder = player + "@" + host;
    std::filesystem::create_directory(folder);
    if (player != kAnybody) flags.push_back("--user_gamertag=" + player);
    // Goes in front of the caller's flags because the vector is the whole command line: env and
    // its options first, then the game, then the game's flags.
    flags.insert(flags.begin(), {"env", "-u", "HOSTNAME", "-u", "COMPUTERNAME", "-C", folder,
                                 HEADLESS_GAME, "--cl=+set net_showPlayers 1 " + commands});
    // Has to live until the process is started, so that the copy runs on that host and not on the
    // test's own.
    const OnHost there(host);
    process_.emplace(flags, folder + ".log");
  }

  bool Says(const std::string& text) const { return process_->AwaitOutput(text); }

  bool SeesMove(const std::string& player) const {
    // Looks through the whole output again at each try, as the moves may be logged long after the
    // copy has started.
    return Eventually([&] { return HasMoved(player, process_->Output()); });
  }

  // Answers the exit code.
  int Close() {
    // SIGTERM can be handled, so the copy gets the chance to withdraw its port mapping and its
    // session before it exits. The router test below depends on that.
    process_->Signal(SIGTERM);
    return process_->Wait();
  }

 private:
  // Optional because the command line must be put together before the process can be made.
  std::optional<ChildProcess> process_;
};

// The service belongs to the fixture and the copies to the test's body, so the copies are gone
// before the service is.
class TwoCopiesTest : public OwnNetworkTest {
 protected:
  // Answers the flag that names it.
  std::string StartService() {
    // The host must exist before the service can be started on it.
    AddHost(kServer);
    const OnHost there(kServer);
    service.emplace(kServer);
    return "--xlive_web_api_address=" + service->url();
  }

  std::optional<NetplayService> service;
};

TEST_F(TwoCopiesTest, PlayOnOneNetwork) {
  for (const char* host : {kHome, kNextRoom}) AddHost(host);
  Copy guest(kNextRoom, "Bob", "+join +stroll");
  // The guest is already up before there is any host, so it has to find a game that begins later.
  ASSERT_TRUE(guest.Says("the best score is"));
  // The tour goes from the match back to the menus, which is how the guest comes to see its host
  // leave.
  Copy host(kHome, "Ada", "+host +tour");
  EXPECT_TRUE(guest.Says("a game of Ada is found"));
  EXPECT_TRUE(guest.SeesMove("Ada"));
  EXPECT_TRUE(host.SeesMove("Bob"));
  EXPECT_TRUE(guest.Says("The host has left."));
  EXPECT_EQ(guest.Close(), 0);
}

// No gamertag flag is passed, so both players are expected under the same name; only the hosts
// keep their folders apart.
TEST_F(TwoCopiesTest, PlayWhenNobodyHasSetAnything) {
  for (const char* host : {kHome, kNextRoom}) AddHost(host);
  Copy host(kHome, kAnybody, "+host +stroll");
  Copy guest(kNextRoom, kAnybody, "+join +stroll");
  EXPECT_TRUE(guest.SeesMove(kAnybody));
  EXPECT_TRUE(host.SeesMove(kAnybody));
}

TEST_F(TwoCopiesTest, PlayOnANetworkWithoutAGateway) {
  for (const char* host : {kHome, kNextRoom}) {
    AddHost(host);
    const OnHost there(host);
    // Leaves each machine with the route to its own network and none beyond it, before either copy
    // starts.
    Shell("ip route delete default");
  }
  Copy host(kHome, "Ada", "+host +stroll");
  Copy guest(kNextRoom, "Bob", "+join +stroll");
  EXPECT_TRUE(guest.SeesMove("Ada"));
  EXPECT_TRUE(host.SeesMove("Bob"));
}

TEST_F(TwoCopiesTest, PlayWhenAQuarterOfThePacketsIsLost) {
  for (const char* host : {kHome, kNextRoom}) {
    AddHost(host);
    const OnHost there(host);
    // The counter runs 0, 1, 2, 3 and starts over, and a packet is dropped at 0. So each machine
    // loses one in four of its incoming UDP packets, evenly and not at random.
    Shell(
        "nft 'table ip loss { chain in { type filter hook input priority 0; "
        "meta l4proto udp numgen inc mod 4 0 drop; }; }'");
  }
  Copy host(kHome, "Ada", "+host +stroll");
  Copy guest(kNextRoom, "Bob", "+join +stroll");
  Copy third(kNextRoom, "Cy", "+join +stroll");
  EXPECT_TRUE(guest.SeesMove("Ada"));
  EXPECT_TRUE(host.SeesMove("Bob"));
  EXPECT_TRUE(guest.SeesMove("Cy"));
}

TEST_F(TwoCopiesTest, PlayThroughARouterAndLeaveNothingBehind) {
  const std::string named_service = StartService();
  for (const char* host : {kHome, kAbroad}) AddHost(host);
  const UpnpRouter router;
  Copy host(kHome, "Ada", "+host +stroll", {named_service});
  // The guest abroad can reach the house only through the router, so the mapping must stand before
  // it is started.
  ASSERT_TRUE(host.Says("System Link UPnP mapped"));
  EXPECT_THAT(router.Mappings(), ElementsAre("21001 10.77.0.2:21001"));

  Copy guest(kAbroad, "Bob", "+join +stroll", {named_service});
  EXPECT_TRUE(guest.Says("a game of Ada is found"));
  EXPECT_TRUE(guest.Says("XLive web joined 2 member(s)"));
  EXPECT_TRUE(guest.SeesMove("Ada"));
  EXPECT_TRUE(host.SeesMove("Bob"));
  EXPECT_THAT(service->TakeRequests(),
              Contains(testing::AllOf(HasSubstr("/sessions {"),
                                      HasSubstr(R"("hostAddress":"198.51.100.1")"))));

  // Close waits for the exit, so whatever the copy withdraws on its way out is gone before the
  // router and the service are asked.
  EXPECT_EQ(host.Close(), 0);
  EXPECT_THAT(router.Mappings(), IsEmpty());
  EXPECT_THAT(service->SessionIds(), IsEmpty());
}

TEST_F(TwoCopiesTest, PlayOnOneMachineWithAPortOffset) {
  const std::string named_service = StartService();
  AddHost(kAbroad);
  // Both copies run on one address, where they cannot share a port. The offset moves the host's
  // native port to 21001 + 100 = 21101, and the guest is to reach it there at 7F000001, which is
  // 127.0.0.1.
  Copy host(kAbroad, "Ada", "+host +stroll", {named_service, "--systemlink_port_offset=100"});
  Copy guest(kAbroad, "Bob", "+join +stroll", {named_service});
  EXPECT_TRUE(host.Says("UDP socket bound to guest port 21001 on native port 21101"));
  EXPECT_TRUE(guest.Says("online=7F000001 port=21101"));
  EXPECT_TRUE(guest.SeesMove("Ada"));
  EXPECT_TRUE(host.SeesMove("Bob"));
}

// The service knows both players in the house by the router's address.
TEST_F(TwoCopiesTest, PlayWithANeighbourAndAFriendAbroad) {
  const std::string named_service = StartService();
  for (const char* host : {kHome, kNextRoom, kAbroad}) AddHost(host);
  const UpnpRouter router;
  // With the offset the native port is 21001 + 1000 = 22001, so the guests have to learn the port
  // as well as the address. Bob must get to Ada from inside the house, Cy through the router.
  Copy host(kHome, "Ada", "+host +stroll", {named_service, "--systemlink_port_offset=1000"});
  ASSERT_TRUE(host.Says("System Link UPnP mapped"));
  Copy neighbour(kNextRoom, "Bob", "+join +stroll", {named_service});
  Copy guest(kAbroad, "Cy", "+join +stroll", {named_service});
  EXPECT_TRUE(neighbour.SeesMove("Ada"));
  EXPECT_TRUE(guest.SeesMove("Ada"));
  EXPECT_TRUE(host.SeesMove("Bob"));
  EXPECT_TRUE(host.SeesMove("Cy"));
}

TEST_F(TwoCopiesTest, PlayWithAHostWhoseAddressHasChanged) {
  const std::string named_service = StartService();
  for (const char* host : {kHome, kNextRoom, kAbroad}) AddHost(host);
  // Optional, so that the router can be replaced in the middle of the test.
  std::optional<UpnpRouter> router(std::in_place);
  Copy host(kHome, "Ada", "+host +stroll", {named_service});
  ASSERT_TRUE(host.Says("System Link UPnP mapped"));
  {
    const OnHost there(kHome);
    // Flushing the address takes the routes that hang on it along, so the default route is added
    // again with the new address.
    Shell(
        "ip address flush dev eth0 && ip address add 10.77.0.9/24 brd + dev eth0 && "
        "ip route add default via 10.77.0.1");
  }
  ASSERT_TRUE(host.Says("forwards UDP port 21001 to 10.77.0.2, which was this machine's address"));
  router.reset();
  router.emplace();
  ASSERT_TRUE(host.Says("System Link UPnP mapped UDP 21001 -> 10.77.0.9:21001"));
  Copy neighbour(kNextRoom, "Bob", "+join +stroll", {named_service});
  Copy guest(kAbroad, "Cy", "+join +stroll", {named_service});
  EXPECT_TRUE(neighbour.SeesMove("Ada"));
  EXPECT_TRUE(guest.SeesMove("Ada"));
}

TEST_F(TwoCopiesTest, FindAMatchThatTheServiceHasMissedAndForgotten) {
  const std::string named_service = StartService();
  for (const char* host : {kHome, kAbroad}) AddHost(host);
  const UpnpRouter router;
  // Every request is answered with 503 while the host starts, so its match begins without the
  // service knowing of it. Bob can find it later only if the host announces it again.
  service->Script(".*", 503);
  Copy host(kHome, "Ada", "+host +stroll", {named_service});
  ASSERT_TRUE(host.Says("the match begins"));
  service->ClearScripts();
  Copy guest(kAbroad, "Bob", "+join +stroll", {named_service});
  EXPECT_TRUE(guest.SeesMove("Ada"));
  // Drops the session that Bob has found, so the host must announce itself once more for Cy.
  service->ForgetEverything();
  Copy late_guest(kAbroad, "Cy", "+join +stroll", {named_service});
  EXPECT_TRUE(late_guest.SeesMove("Ada"));
}

TEST_F(TwoCopiesTest, PlayWhileTheServiceHangs) {
  // The short timeout bounds how long a copy waits for an answer that does not come.
  const std::vector<std::string> flags = {StartService(), "--xlive_web_timeout_ms=300"};
  service->Script(".*", NetplayService::kHang);
  // Both machines are on the same network, so the copies can still meet without the service.
  for (const char* host : {kAbroad, "198.51.100.4"}) AddHost(host);
  Copy host(kAbroad, "Ada", "+host +stroll", flags);
  Copy guest("198.51.100.4", "Bob", "+join +stroll", flags);
  EXPECT_TRUE(host.Says("XLive web client unavailable during whoami"));
  EXPECT_TRUE(guest.SeesMove("Ada"));
  EXPECT_TRUE(host.SeesMove("Bob"));
  EXPECT_EQ(guest.Close(), 0);
}

}  // namespace
}  // namespace zub::test
