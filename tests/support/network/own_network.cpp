/*
 * Moves a test into fresh Linux namespaces and builds its networks there with shell commands.
 * SetUp runs twice: outside it replaces the process, and inside, which it knows by an environment
 * variable, it sets up two bridges. AddHost ties further network namespaces to these, OnHost moves
 * a thread into one, and a ChildProcess starts in the namespace of the thread that makes it.
 * UpnpRouter is such a child and needs the bridges to be there.
 */
#include "own_network.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sched.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <regex>

#include "eventually.h"
#include "text_files.h"

namespace zub::test {
namespace {

constexpr char kInsideMark[] = "ZUB_TEST_HAS_OWN_NETWORK";
constexpr char kUnshare[] = "unshare -Urnmpf --kill-child --mount-proc";

// The program runs in a shell, since signals mean something else to a namespace's first process,
// which the shell is then.
[[noreturn]] void RestartInNamespaces() {
  const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  const std::string filter =
      fmt::format("--gtest_filter={}.{}", test.test_suite_name(), test.name());
  // Program and filter travel as "$0" and "$1" through both shells, so neither needs quoting of
  // its own. The exit after the program keeps the inner shell from being replaced by it, and
  // passes on its code.
  const std::string command =
      fmt::format(R"(exec {} sh -c '"$0" "$1"; exit $?' "$0" "$1")", kUnshare);
  // The exec skips the cleanup in main, so the folder made for this process goes here, after
  // leaving it. remove would throw if it held files.
  const std::filesystem::path unused_folder = std::filesystem::current_path();
  std::filesystem::current_path("/");
  std::filesystem::remove(unused_folder);
  // Without the mark the new process would restart itself again, without end.
  setenv(kInsideMark, "1", 1);
  execl("/bin/sh", "sh", "-c", command.c_str(), program.c_str(), filter.c_str(), nullptr);
  // Reached only when execl has failed.
  std::abort();
}

// A router as houses have it: it lets nothing in that nobody has asked for, and a machine can
// change only its own mappings.
std::vector<std::string> PrepareRouter() {
  Shell(R"(nft 'table inet filter { chain miniupnpd {}; chain prerouting_miniupnpd {};
      chain input { type filter hook input priority 0; iif world ct state new drop; };
      chain forward { type filter hook forward priority 0; oif != home accept;
        ct state established,related accept; iif home accept; jump miniupnpd; drop; };
      chain pre { type nat hook prerouting priority -100; jump prerouting_miniupnpd; };
      chain post { type nat hook postrouting priority 100;
        ip saddr 10.77.0.0/24 oif world masquerade; }; }')");
  Shell("echo 1 >/proc/sys/net/ipv4/ip_forward");
  // The router's program refuses to work for an address that does not look public. It only
  // announces this one.
  std::ofstream("router.conf")
      << "ext_ifname=world\nlistening_ip=home\next_ip=11.0.0.1\nsecure_mode=yes\n";
  // Runs as an argument to the base class's constructor, so the rules and router.conf exist before
  // the program starts.
  return {ROUTER_PROGRAM, "-d", "-f", "router.conf", "-P", "router.pid"};
}

}  // namespace

void OwnNetworkTest::SetUp() {
  if (!std::getenv(kInsideMark)) {
    // The restart discards this process, and other tests of the same run would be lost with it.
    ASSERT_EQ(testing::UnitTest::GetInstance()->test_to_run_count(), 1) << "needs its own process";
    // Tried out first, because after the exec it is too late to skip.
    if (std::system(fmt::format("{} true", kUnshare).c_str()) != 0) {
      GTEST_SKIP() << "This machine allows no network namespaces";
    }
    RestartInNamespaces();
  }
  setenv("PATH", fmt::format("{}:/usr/sbin:/sbin", std::getenv("PATH")).c_str(), 1);
  for (const char* proxy : {"http_proxy", "all_proxy", "ALL_PROXY"}) unsetenv(proxy);
  // A new network namespace has no link that is up. This stops the test before it could alter the
  // machine's real network.
  ASSERT_EQ(std::system("test $(ip -o link show up | wc -l) = 0"), 0) << "This network is not new";
  // The tmpfs hides the machine's /run, so that the names of hosts under /run/netns stay in here.
  Shell(R"(mount -t tmpfs run /run && ip link set lo up &&
      ip link add home up type bridge mcast_snooping 0 && ip address add 10.77.0.1/24 brd + dev home &&
      ip link add world up type bridge mcast_snooping 0 && ip address add 198.51.100.1/24 brd + dev world &&
      ip route add default dev home)");
}

void Shell(const std::string& command) { EXPECT_EQ(std::system(command.c_str()), 0) << command; }

void AddHost(const std::string& address) {
  const size_t last_dot = address.rfind('.');
  Shell(fmt::format(
      "ip netns add {0} && ip link add {1}{2} up master {1} type veth peer name eth0 netns {0} && "
      "ip -n {0} address add {0}/24 brd + dev eth0 && ip -n {0} link set lo up && "
      "ip -n {0} link set eth0 up && ip -n {0} route add default via {3}.1",
      address, address.starts_with("10.") ? "home" : "world", address.substr(last_dot + 1),
      address.substr(0, last_dot)));
  // A bridge takes a moment to learn that a port has a carrier.
  EXPECT_TRUE(Eventually([] { return std::system("bridge link | grep -qv forwarding") != 0; }));
}

// Keeps the way back open before it leaves. The path is the thread's own, as setns moves only the
// calling thread.
OnHost::OnHost(const std::string& address)
    : home_(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC)) {
  const int host = open(("/run/netns/" + address).c_str(), O_RDONLY | O_CLOEXEC);
  EXPECT_EQ(setns(host, CLONE_NEWNET), 0) << address;
  close(host);
}

// Has to run on the thread that made the object, since it is the caller that is moved back.
OnHost::~OnHost() {
  setns(home_, CLONE_NEWNET);
  close(home_);
}

ChildProcess::ChildProcess(const std::vector<std::string>& arguments, std::string output_file)
    : output_file_(std::move(output_file)) {
  std::vector<char*> pointers;
  for (const std::string& each : arguments) pointers.push_back(const_cast<char*>(each.c_str()));
  // The list of arguments has to end with a null pointer.
  pointers.push_back(nullptr);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, output_file_.c_str(),
                                   O_WRONLY | O_CREAT | O_TRUNC | O_APPEND, 0600);
  // Comes after the open, so that errors go into the same file, in the order written.
  posix_spawn_file_actions_adddup2(&files, STDOUT_FILENO, STDERR_FILENO);
  EXPECT_EQ(posix_spawnp(&id_, pointers[0], &files, nullptr, pointers.data(), environ), 0)
      << arguments[0];
  posix_spawn_file_actions_destroy(&files);
}

ChildProcess::~ChildProcess() {
  // Killed and reaped before the output is read, so a failed test prints all that the program
  // itself wrote.
  Signal(SIGKILL);
  Wait();
  if (testing::Test::HasFailure()) fmt::print("{}:\n{}\n", output_file_, Output());
}

std::string ChildProcess::Output() const { return ReadText(output_file_); }

bool ChildProcess::AwaitOutput(const std::string& text) const {
  return Eventually([&] { return Output().find(text) != text.npos; });
}

void ChildProcess::Signal(int number) const {
  // An id of 0 would send the signal to the test's whole process group.
  if (id_) kill(id_, number);
}

bool ChildProcess::HasEnded() const {
  siginfo_t ended = {};
  // WNOWAIT leaves the exit code for Wait to collect. While the program runs, si_pid stays 0.
  return !id_ || waitid(P_PID, id_, &ended, WEXITED | WNOHANG | WNOWAIT) != 0 || ended.si_pid;
}

int ChildProcess::Wait() {
  int status;
  // Clears the id, so a second call returns -1 and later signals cannot hit a process that has
  // been given the same number.
  if (!id_ || waitpid(std::exchange(id_, 0), &status, 0) < 0) return -1;
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

UpnpRouter::UpnpRouter() : ChildProcess(PrepareRouter(), "router.log") {
  // Two signs of readiness: the log tells that it serves HTTP, the list of groups that it listens
  // for multicast searches.
  EXPECT_TRUE(AwaitOutput("HTTP listening"));
  EXPECT_TRUE(Eventually([] { return std::system("ip maddress | grep -q 239.255.255.250") == 0; }));
}

// Runs before the base class's destructor, which then kills the program.
UpnpRouter::~UpnpRouter() { Shell("nft delete table inet filter"); }

std::vector<std::string> UpnpRouter::Mappings() {
  Shell("nft list chain inet filter prerouting_miniupnpd >mappings");
  const std::string rules = ReadText("mappings");
  // Accepts both "dnat to" and "dnat ip to". A dot matches no line break, so a match stays within
  // one rule.
  const std::regex rule(R"(dport (\d+) .*dnat (?:ip )?to (\S+))");
  std::vector<std::string> mappings;
  for (std::sregex_iterator each(rules.begin(), rules.end(), rule), end; each != end; ++each) {
    mappings.push_back(each->format("$1 $2"));
  }
  return mappings;
}

}  // namespace zub::test
