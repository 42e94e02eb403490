// How often a request is sent when its connection breaks.

#include "platform/http.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "platform/process.h"
#include "platform/sockets.h"
#include "zub/net/addresses.h"

namespace zub::test {
namespace {

using platform::HttpClient;
using platform::Socket;

// Answers some requests, and breaks the connections of all others once it has read them.
class BreakingServer {
 public:
  explicit BreakingServer(int answers) : answers_left_(answers) {
    listener_->SetOption(platform::kOptionReuseAddress, 1);
    EXPECT_TRUE(listener_->Bind({.port = kPort, .address = address_}));
    EXPECT_TRUE(listener_->Listen(4));
    thread_ = std::thread([this] { Serve(); });
  }
  ~BreakingServer() {
    listener_->Close();
    thread_.join();
  }

  std::string url() const {
    return fmt::format("http://{}:{}/", system::FormatIpv4(address_), kPort);
  }

  std::atomic<int> requests{0};

 private:
  void Serve() {
    platform::SocketAddress client;
    while (const std::unique_ptr<Socket> connection = listener_->Accept(client)) {
      uint8_t buffer[1024];
      while (connection->Receive(buffer, 0) > 0) {
        ++requests;
        if (answers_left_-- <= 0) break;
        constexpr std::string_view kAnswer = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
        connection->Send({reinterpret_cast<const uint8_t*>(kAnswer.data()), kAnswer.size()}, 0);
      }
    }
  }

  static constexpr uint16_t kPort = 21999;

  // The whole network 127 is this machine: each process has an address of its own.
  const uint32_t address_ = 0x7F000000 | (GetCurrentProcessId() << 1 & 0xFFFFFF) | 1;
  const std::unique_ptr<Socket> listener_ =
      Socket::Create(platform::kFamilyIpv4, platform::kSocketStream, platform::kProtocolTcp);
  int answers_left_;
  std::thread thread_;
};

TEST(HttpClient, RepeatsOnlyWhatMayBeRepeated) {
  const struct {
    const char* method;
    int answers;
    int requests;
  } cases[] = {{"GET", 0, 2}, {"GET", 1, 3}, {"POST", 0, 1}, {"POST", 1, 2}, {"DELETE", 1, 3}};
  for (const auto& [method, answers, requests] : cases) {
    SCOPED_TRACE(testing::Message() << method << " after " << answers);
    BreakingServer server(answers);
    HttpClient client("test");
    const platform::HttpRequest request{
        .method = method, .url = server.url(), .timeout = std::chrono::seconds(20)};
    for (int i = 0; i < answers; ++i) EXPECT_EQ(client.Send(request).status, 200u);
    EXPECT_EQ(client.Send(request).status, 0u);
    EXPECT_EQ(server.requests, requests);
  }
}

}  // namespace
}  // namespace zub::test
