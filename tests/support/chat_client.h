// The chat client's end of its local socket, in the test's own folder.
#pragma once

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <nlohmann/json.hpp>
#include <string>

namespace zub::test {

// The calls block until the program has done its part.
class ChatClient {
 public:
  // Called before the program looks for a chat client. The program extracts the client's library
  // there too.
  static void ExpectInCurrentFolder() {
    setenv("XDG_RUNTIME_DIR", std::filesystem::current_path().c_str(), 1);
    setenv("TMPDIR", std::filesystem::current_path().c_str(), 1);
  }

  ChatClient() {
    const sockaddr_un address = {AF_UNIX, "discord-ipc-1"};
    unlink(address.sun_path);
    bind(listener_, reinterpret_cast<const sockaddr*>(&address), sizeof(address));
    listen(listener_, 1);
  }
  ~ChatClient() {
    close(peer_);
    close(listener_);
  }

  // Returns the program's handshake.
  nlohmann::json Accept() {
    peer_ = accept(listener_, nullptr, nullptr);
    nlohmann::json handshake = Receive();
    Send(1, {{"cmd", "DISPATCH"}, {"evt", "READY"}, {"nonce", nullptr}});
    return handshake;
  }

  // Null when the program has ended the connection.
  nlohmann::json Receive() {
    uint32_t header[2];
    if (recv(peer_, header, sizeof(header), MSG_WAITALL) != sizeof(header)) return nullptr;
    std::string body(header[1], 0);
    recv(peer_, body.data(), body.size(), MSG_WAITALL);
    return nlohmann::json::parse(body);
  }

  // "details / state" of the next activity; empty at the end.
  std::string ReceiveLines() {
    nlohmann::json activity = Receive()["args"]["activity"];
    if (activity.is_null()) return {};
    return std::string(activity["details"]) + " / " + std::string(activity["state"]);
  }

  void Send(uint32_t opcode, const nlohmann::json& body) {
    const std::string text = body.dump();
    const uint32_t header[] = {opcode, static_cast<uint32_t>(text.size())};
    send(peer_, header, sizeof(header), MSG_NOSIGNAL);
    send(peer_, text.data(), text.size(), MSG_NOSIGNAL);
  }

 private:
  const int listener_ = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  int peer_ = -1;
};

}  // namespace zub::test
