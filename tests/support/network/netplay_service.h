// The netplay web service, in memory. A malformed request fails the test. It misbehaves on demand.
#pragma once

#include <cstdint>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <vector>

namespace zub::test {

class NetplayService {
 public:
  enum class Transport { kPlain, kFalseCertificate };

  // Statuses for Script that are no answers.
  static constexpr int kHang = -1;
  static constexpr int kFlood = -2;    // a body without end
  static constexpr int kTrickle = -3;  // the same, byte by byte

  // At the address "::" the service is reached as "localhost", by IPv6 and by IPv4.
  explicit NetplayService(const std::string& address = "127.0.0.1",
                          Transport transport = Transport::kPlain);
  ~NetplayService();

  std::string url() const;

  // Answers requests whose "METHOD path" the regular expression matches. The newest script counts.
  void Script(const std::string& pattern, int status, const std::string& body = "");
  void ClearScripts();

  // Adds a session as another machine would. The record is that of a search, and may lack anything.
  void AddSession(const nlohmann::json& record, const std::vector<std::string>& properties = {});
  std::vector<std::string> SessionIds() const;
  // Loses all sessions and players, as a restart of the service does.
  void ForgetEverything();

  // The requests since the last call, as "METHOD path" and, behind a space, the body.
  std::vector<std::string> TakeRequests();
  size_t request_count() const;
  size_t connection_count() const;

 private:
  class Server;
  const std::unique_ptr<Server> server_;
};

}  // namespace zub::test
