#include "platform/http.h"

#include <curl/curl.h>

#include <algorithm>
#include <cctype>
#include <optional>
#include <utility>

#include "platform/guest_code.h"
#include "platform/sockets.h"

namespace platform {
namespace {

constexpr int kMostAttempts = 2;
constexpr long kMostRedirections = 10;
constexpr int kPollMillis = 20;

template <class T, auto kFree>
using Owned = std::unique_ptr<T, decltype([](T* object) { kFree(object); })>;

struct Server {
  std::string scheme;
  std::string host;  // in lower case, without a closing dot

  bool is_secure() const { return scheme == "https"; }
  bool is_invalid() const { return host == "invalid" || host.ends_with(".invalid"); }
  bool is_loopback() const {
    return host == "localhost" || ParseInternetAddress(host.c_str()).value_or(0) >> 24 == 127;
  }
};

std::optional<Server> ServerOf(const std::string& text) {
  const Owned<CURLU, curl_url_cleanup> url(curl_url());
  if (curl_url_set(url.get(), CURLUPART_URL, text.c_str(), 0) != CURLUE_OK) return std::nullopt;
  const auto part = [&](CURLUPart which) {
    char* value = nullptr;
    curl_url_get(url.get(), which, &value, 0);
    std::string lowered = value ? value : "";
    curl_free(value);
    for (char& letter : lowered) letter = std::tolower(static_cast<unsigned char>(letter));
    return lowered;
  };
  Server server{part(CURLUPART_SCHEME), part(CURLUPART_HOST)};
  if (server.scheme != "http" && !server.is_secure()) return std::nullopt;
  if (server.host.ends_with('.')) server.host.pop_back();
  return server;
}

// One attempt at a request.
class Transfer {
 public:
  Transfer(const HttpRequest& request, const Server& server, const std::string& user_agent,
           std::chrono::milliseconds timeout) {
    // A header without a value keeps the library from adding its own.
    for (const char* unwanted : {"Expect:", "Content-Type:", "Accept:"}) AddHeader(unwanted);
    for (const std::string& header : request.headers) AddHeader(header.c_str());
    Set(CURLOPT_HTTPHEADER, headers_.get());
    Set(CURLOPT_URL, request.url.c_str());
    Set(CURLOPT_USERAGENT, user_agent.c_str());
    if (request.method == "POST" || !request.body.empty()) {
      Set(CURLOPT_POSTFIELDS, request.body.empty() ? "" : request.body.data());
      Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
    }
    if (request.method != "POST") Set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
    if (!request.address.empty() || server.is_loopback()) Set(CURLOPT_PROXY, "");
    if (!request.address.empty()) {
      // From every host and port to this host and the same port.
      connect_to_.reset(curl_slist_append(nullptr, ("::" + request.address + ":").c_str()));
      Set(CURLOPT_CONNECT_TO, connect_to_.get());
    }
    Set(CURLOPT_FOLLOWLOCATION, 1L);
    Set(CURLOPT_MAXREDIRS, kMostRedirections);
    // A server that has moved means this very request. Only 303 asks for another one.
    Set(CURLOPT_POSTREDIR, long{CURL_REDIR_POST_301 | CURL_REDIR_POST_302});
    Set(CURLOPT_REDIR_PROTOCOLS_STR, server.is_secure() ? "https" : "http,https");
    Set(CURLOPT_IPRESOLVE, CURL_IPRESOLVE_V4);  // sockets here know no other addresses
    Set(CURLOPT_TIMEOUT_MS, static_cast<long>(timeout.count()));
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_QUICK_EXIT, 1L);  // giving up does not wait for a name's look-up
    Set(CURLOPT_WRITEFUNCTION, &Transfer::OnBody);
    Set(CURLOPT_WRITEDATA, this);
    Set(CURLOPT_PREREQFUNCTION, &Transfer::OnConnected);
    Set(CURLOPT_PREREQDATA, this);
  }

  CURL* handle() const { return handle_.get(); }

  // Whether the server may have got the request.
  bool was_sent() const { return was_sent_; }

  // 0 until the answer has begun.
  uint32_t status() const {
    long status = 0;
    curl_easy_getinfo(handle(), CURLINFO_RESPONSE_CODE, &status);
    return static_cast<uint32_t>(status);
  }
  HttpResponse TakeResponse() { return {status(), std::move(body_)}; }
  // A redirection is not yet an answer.
  bool has_begun_to_answer() const { return status() != 0 && status() / 100 != 3; }

 private:
  template <class Value>
  void Set(CURLoption option, Value value) {
    curl_easy_setopt(handle(), option, value);
  }
  void AddHeader(const char* line) { headers_.reset(curl_slist_append(headers_.release(), line)); }

  // The library would repeat a request by itself when a connection that it has kept is dead. After
  // an answer it follows a redirection.
  static int OnConnected(void* self, char*, char*, int, int) {
    Transfer& transfer = *static_cast<Transfer*>(self);
    const bool is_repeated = std::exchange(transfer.was_sent_, true) && transfer.status() == 0;
    return is_repeated ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
  }
  static size_t OnBody(char* bytes, size_t, size_t count, void* self) {
    Transfer& transfer = *static_cast<Transfer*>(self);
    if (transfer.body_.size() + count > HttpClient::kLongestBody) return CURL_WRITEFUNC_ERROR;
    transfer.body_.append(bytes, count);
    return count;
  }

  Owned<curl_slist, curl_slist_free_all> headers_;
  Owned<curl_slist, curl_slist_free_all> connect_to_;
  const Owned<CURL, curl_easy_cleanup> handle_{curl_easy_init()};
  std::string body_;
  bool was_sent_ = false;
};

}  // namespace

// Keeps what its transfers have opened.
class HttpClient::Connection {
 public:
  Connection() {
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (started != CURLE_OK) return;
    multi_ = curl_multi_init();
    curl_multi_setopt(multi_, CURLMOPT_MAXCONNECTS, 1L);
  }
  ~Connection() { curl_multi_cleanup(multi_); }
  Connection(const Connection&) = delete;

  // CURLE_OK when the whole answer has come.
  CURLcode Run(Transfer& transfer) {
    if (curl_multi_add_handle(multi_, transfer.handle()) != CURLM_OK) return CURLE_FAILED_INIT;
    int count;
    while (curl_multi_perform(multi_, &count) == CURLM_OK && count != 0 && !IsEnding()) {
      curl_multi_poll(multi_, nullptr, 0, kPollMillis, nullptr);
    }
    const CURLMsg* const end = curl_multi_info_read(multi_, &count);
    const CURLcode result = end ? end->data.result : CURLE_ABORTED_BY_CALLBACK;
    curl_multi_remove_handle(multi_, transfer.handle());
    return result;
  }

 private:
  CURLM* multi_ = nullptr;
};

HttpClient::HttpClient(std::string user_agent) : user_agent_(std::move(user_agent)) {}
HttpClient::~HttpClient() = default;

HttpResponse HttpClient::Send(const HttpRequest& request) {
  const std::optional<Server> server = ServerOf(request.url);
  if (!server || server->is_invalid()) return {};
  const auto deadline = std::chrono::steady_clock::now() + request.timeout;
  for (int attempt = 0; attempt < kMostAttempts && !IsEnding(); ++attempt) {
    const auto left =
        std::chrono::floor<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    if (left.count() <= 0) break;
    if (!connection_) connection_ = std::make_unique<Connection>();
    Transfer transfer(request, *server, user_agent_, left);
    const CURLcode result = connection_->Run(transfer);
    if (result == CURLE_OK) return transfer.TakeResponse();
    connection_.reset();
    if (transfer.has_begun_to_answer()) return {.status = transfer.status(), .is_whole = false};
    // The library may find that the time is over a little before it is.
    if (result == CURLE_OPERATION_TIMEDOUT) break;
    if (transfer.status() != 0 || (transfer.was_sent() && request.method == "POST")) break;
  }
  return {};
}

}  // namespace platform
