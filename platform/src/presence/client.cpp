/*
 * Holds one activity and brings it to the chat client over a Connection that may come and go.
 * Update only stores or sends; connecting, reading and noticing a break happen in Work, which must
 * therefore be called regularly. The activity outlives the connection, and READY sends it again.
 * Callbacks are never called here: Finish moves them to due_calls_, and Work gives them to its
 * caller.
 */
#include "client.h"

#include <unistd.h>

#include <utility>

namespace platform::presence {
namespace {

constexpr auto kTimeBetweenAttempts = std::chrono::seconds(1);
constexpr int kMostFramesAtATime = 64;

std::string TextOf(const Json& object, const char* name) {
  const auto field = object.find(name);
  return field != object.end() && field->is_string() ? field->get<std::string>() : "";
}

}  // namespace

void Client::Update(Json activity, Callback callback) {
  // Until the handshake is over, only the latest is kept.
  if (!is_ready_) FinishAll(std::nullopt);
  activity_ = std::move(activity);
  unanswered_[std::to_string(++update_count_)] = std::move(callback);
  if (is_ready_) SendActivity();
}

std::vector<std::function<void()>> Client::Work() {
  // Nothing connects before the first Update.
  if (!connection_ && update_count_) Connect();
  for (int i = 0; connection_ && i < kMostFramesAtATime; ++i) {
    // Handle may drop the connection when a close frame comes, so the loop tests it each time.
    const std::optional<Frame> frame = connection_->Receive();
    if (!frame) break;
    Handle(*frame);
  }
  if (!connection_ || connection_->is_broken()) {
    connection_.reset();
    is_ready_ = false;
    FinishAll(std::nullopt);
  }
  return std::exchange(due_calls_, {});
}

void Client::Connect() {
  const auto now = std::chrono::steady_clock::now();
  if (now < next_attempt_) return;
  // Set before opening, so that a failed attempt also waits its second.
  next_attempt_ = now + kTimeBetweenAttempts;
  connection_ = Connection::Open();
  if (!connection_) return;
  connection_->Send(
      {Frame::kHandshake, {{"v", 1}, {"client_id", std::to_string(application_id_)}}});
}

void Client::Handle(const Frame& frame) {
  const std::string event = TextOf(frame.body, "evt");
  if (frame.opcode == Frame::kPing) {
    connection_->Send({Frame::kPong, frame.body});
  } else if (frame.opcode == Frame::kClose) {
    FinishAll(TextOf(frame.body, "message"));
    connection_.reset();
  } else if (event == "READY") {
    is_ready_ = true;
    SendActivity();
  } else if (event == "ERROR") {
    // Without a message the text is empty, but it still counts as an error.
    Finish(TextOf(frame.body, "nonce"), TextOf(frame.body.value("data", Json()), "message"));
  } else {
    Finish(TextOf(frame.body, "nonce"), std::nullopt);
  }
}

void Client::SendActivity() {
  // After a reconnect this repeats a nonce whose callback is already gone; Finish then ignores the
  // answer.
  connection_->Send({Frame::kMessage,
                     {{"cmd", "SET_ACTIVITY"},
                      {"nonce", std::to_string(update_count_)},
                      {"args", {{"pid", getpid()}, {"activity", activity_}}}}});
}

void Client::Finish(const std::string& nonce, std::optional<std::string> error) {
  // Extracting makes sure that each callback is queued once, and it is what lets the loop in
  // FinishAll end.
  if (auto update = unanswered_.extract(nonce)) {
    due_calls_.push_back(std::bind_front(std::move(update.mapped()), std::move(error)));
  }
}

void Client::FinishAll(const std::optional<std::string>& error) {
  while (!unanswered_.empty()) Finish(unanswered_.begin()->first, error);
}

}  // namespace platform::presence
