// Networks that belong to one test and lead nowhere: the only place where a test may broadcast or
// search for a router.
//
// The test stands between two of them, 10.77.0.1 in the home network and 198.51.100.1 in the
// world. Hosts are further namespaces on either side.
#pragma once

#include <gtest/gtest.h>
#include <sys/types.h>

#include <string>
#include <vector>

namespace zub::test {

// Replaces the process by one that runs the same test in namespaces of its own; all that it starts
// there ends with it. Skips the test on a machine that allows none.
class OwnNetworkTest : public testing::Test {
 protected:
  void SetUp() override;
};

// Runs a command, which has to succeed.
void Shell(const std::string& command);

// Adds a host. Its address is its name, and tells on which side it is.
void AddHost(const std::string& address);

// Puts the calling thread on a host as long as the object lives. What the thread makes there stays
// there: sockets, threads and processes.
class OnHost {
 public:
  explicit OnHost(const std::string& address);
  ~OnHost();
  OnHost(const OnHost&) = delete;

 private:
  const int home_;
};

// A program whose output goes into a file.
class ChildProcess {
 public:
  ChildProcess(const std::vector<std::string>& arguments, std::string output_file);
  ~ChildProcess();
  ChildProcess(const ChildProcess&) = delete;

  std::string Output() const;
  bool AwaitOutput(const std::string& text) const;
  void Signal(int number) const;
  bool HasEnded() const;
  // The program's exit code, or -1 when a signal has ended it.
  int Wait();

 private:
  const std::string output_file_;
  pid_t id_ = 0;
};

// Hides the home network behind the address in the world, and forwards the ports that hosts ask
// for.
class UpnpRouter : public ChildProcess {
 public:
  UpnpRouter();
  ~UpnpRouter();

  // The forwarded ports as the packet filter has them: "1001 10.77.0.2:1001".
  static std::vector<std::string> Mappings();
};

}  // namespace zub::test
