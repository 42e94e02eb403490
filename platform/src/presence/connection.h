// The chat client's local socket: frames of an opcode, a length and JSON. Nothing here blocks.
#pragma once

#include <cstdint>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>

namespace platform::presence {

using Json = nlohmann::json;

struct Frame {
  enum Opcode : uint32_t { kHandshake, kMessage, kClose, kPing, kPong };

  Opcode opcode;
  Json body;
};

class Connection {
 public:
  // Null when no chat client listens.
  static std::unique_ptr<Connection> Open();
  explicit Connection(int socket) : socket_(socket) {}
  ~Connection();
  Connection(const Connection&) = delete;

  void Send(const Frame& frame);
  // The next whole frame, whose body is a JSON object.
  std::optional<Frame> Receive();
  bool is_broken() const { return is_broken_; }

 private:
  const int socket_;
  std::string received_;
  bool is_broken_ = false;
};

}  // namespace platform::presence
