/*
 * Finds the chat client's socket in the file system and exchanges frames with it without waiting.
 * Received bytes gather in received_ until a whole frame can be cut off its front. Any failure but
 * a lack of data sets is_broken_ for good, since the place of the next frame would be unknown; the
 * owner must then open a new connection.
 */
#include "connection.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace platform::presence {
namespace {

// Goes over the socket as it lies in memory, 8 bytes in the machine's own byte order, so the
// fields and their order are part of the protocol.
struct FrameHeader {
  Frame::Opcode opcode;
  uint32_t length;
};

constexpr uint32_t kLongestFrame = 0x10000;

std::string SocketFolder() {
  for (const char* variable : {"XDG_RUNTIME_DIR", "TMPDIR", "TMP", "TEMP"}) {
    if (const char* folder = std::getenv(variable); folder && *folder) return folder;
  }
  return "/tmp";
}

std::unique_ptr<Connection> Connect(const std::string& path) {
  sockaddr_un address = {.sun_family = AF_UNIX};
  // A path as long as sun_path would leave no room for the final zero, which comes from the
  // initialised structure.
  if (path.size() >= sizeof(address.sun_path) || access(path.c_str(), F_OK) != 0) return nullptr;
  path.copy(address.sun_path, path.size());
  const int descriptor = socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (descriptor < 0) return nullptr;
  // Owns the descriptor before connecting, so a failed connect closes it too.
  auto connection = std::make_unique<Connection>(descriptor);
  if (connect(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof(address))) return nullptr;
  return connection;
}

}  // namespace

std::unique_ptr<Connection> Connection::Open() {
  // Clients in a sandbox have folders of their own.
  constexpr const char* kPlaces[] = {"/", "/app/com.discordapp.Discord/",
                                     "/.flatpak/com.discordapp.Discord/xdg-run/", "/snap.discord/"};
  // Up to 40 paths are tried, ten in each place, and the first that accepts is taken.
  const std::string folder = SocketFolder();
  for (const char* place : kPlaces) {
    for (char digit = '0'; digit <= '9'; ++digit) {
      if (auto connection = Connect(folder + place + "discord-ipc-" + digit)) return connection;
    }
  }
  return nullptr;
}

Connection::~Connection() { close(socket_); }

// Sent in one piece, which some clients insist on. One whose socket is full has stopped reading.
void Connection::Send(const Frame& frame) {
  // Text that isn't valid UTF-8 gets replacement characters; by default dump would throw.
  const std::string body = frame.body.dump(-1, ' ', false, Json::error_handler_t::replace);
  const FrameHeader header = {frame.opcode, static_cast<uint32_t>(body.size())};
  const std::string bytes =
      std::string(reinterpret_cast<const char*>(&header), sizeof(header)) + body;
  is_broken_ |= send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL) != std::ssize(bytes);
}

std::optional<Frame> Connection::Receive() {
  while (!is_broken_) {
    FrameHeader header = {};
    // With fewer than 8 bytes received, the rest of the header stays zero. The size below is at
    // least 8, so no frame is taken too early.
    received_.copy(reinterpret_cast<char*>(&header), sizeof(header));
    if (header.length > kLongestFrame) break;
    // Buffered frames go first: the socket is read only when received_ holds no whole one.
    if (const size_t size = sizeof(header) + header.length; received_.size() >= size) {
      Json body = Json::parse(received_.substr(sizeof(header), header.length), nullptr, false);
      received_.erase(0, size);
      if (!body.is_object()) break;
      return Frame{header.opcode, std::move(body)};
    }
    char bytes[4096];
    const ssize_t count = recv(socket_, bytes, sizeof(bytes), 0);
    if (count < 0 && (errno == EAGAIN || errno == EINTR)) return std::nullopt;
    if (count <= 0) break;
    received_.append(bytes, count);
  }
  is_broken_ = true;
  return std::nullopt;
}

}  // namespace platform::presence
