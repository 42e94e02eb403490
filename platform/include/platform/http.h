// HTTP and HTTPS requests over IPv4, one after the other, on a connection that stays open between
// them.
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
  std::chrono::milliseconds timeout;  // for all of it
  // Dotted: the only machine to ask, past any proxy, whoever the URL or a redirection names.
  std::string address;
};

struct HttpResponse {
  uint32_t status = 0;  // 0: no answer came
  std::string body;
  bool is_whole = true;  // without a body, when that was too long or did not end in time

  bool succeeded() const { return is_whole && status >= 200 && status <= 299; }
};

// For one thread at a time.
class HttpClient {
 public:
  // Thousands of the service's records fit. Strangers write them, and some readers take seventy
  // times that to parse one.
  static constexpr size_t kLongestBody = 1 << 20;

  explicit HttpClient(std::string user_agent);
  ~HttpClient();

  // When the connection breaks before an answer, the request is sent once more on a new one; a POST
  // is not, if it may have arrived. Gives up when the calling thread has to end.
  HttpResponse Send(const HttpRequest& request);

 private:
  class Connection;

  const std::string user_agent_;
  std::unique_ptr<Connection> connection_;
};

}  // namespace platform
