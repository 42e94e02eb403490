// HTTP and HTTPS requests, one after the other, over a connection that stays open between them.
//
// Certificates are verified and redirections followed, but never from HTTPS to HTTP. Names that end
// in ".invalid" fail without being looked up.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

struct HttpRequest {
  std::string method;
  std::string url;
  std::vector<std::string> headers;  // "Name: value"; only user agent, host and length are added
  std::string_view body;
  // For each of connecting, sending and receiving to make progress. An attempt gets four of them.
  std::chrono::milliseconds timeout;
  std::chrono::steady_clock::time_point deadline = std::chrono::steady_clock::time_point::max();
};

struct HttpResponse {
  uint32_t status = 0;  // 0: no whole answer came
  std::string body;

  bool succeeded() const { return status >= 200 && status <= 299; }
};

// For one thread at a time.
class HttpClient {
 public:
  static constexpr size_t kLongestBody = 16 << 20;

  explicit HttpClient(std::string user_agent);
  ~HttpClient();

  // A request that nothing answers is sent once more, on a new connection. Gives up when the
  // calling thread has to end.
  HttpResponse Send(const HttpRequest& request);

 private:
  class Connection;

  const std::string user_agent_;
  std::unique_ptr<Connection> connection_;
};

}  // namespace platform
