// Keeps the chat client showing the latest activity, whenever that runs: it connects again and
// again, and repeats the activity after each handshake. That none runs is no error.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "connection.h"

namespace platform::presence {

class Client {
 public:
  // Is told what the chat client has found wrong with an update; nothing when all is well.
  using Callback = std::function<void(const std::optional<std::string>& error)>;

  void SetApplicationId(uint64_t id) { application_id_ = id; }
  void Update(Json activity, Callback callback);

  // Does what is due, and gives the calls of the callbacks whose updates are over.
  std::vector<std::function<void()>> Work();

 private:
  void Connect();
  void Handle(const Frame& frame);
  void SendActivity();
  void Finish(const std::string& nonce, std::optional<std::string> error);
  void FinishAll(const std::optional<std::string>& error);

  uint64_t application_id_ = 0;
  Json activity_;
  uint64_t update_count_ = 0;  // the latest update's number is its nonce

  std::unique_ptr<Connection> connection_;
  bool is_ready_ = false;
  std::chrono::steady_clock::time_point next_attempt_;

  std::map<std::string, Callback> unanswered_;  // by nonce
  std::vector<std::function<void()>> due_calls_;
};

}  // namespace platform::presence
