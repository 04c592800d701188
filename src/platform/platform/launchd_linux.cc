/*
 * Puts one question per connection over a Unix socket. The words go out one to a line, and closing
 * the sending side marks their end. The answer is read until the other side closes; its first line
 * holds the status and the rest is the text.
 */
#include "platform/launchd.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/descriptor.h"
#include "platform/paths.h"
#include "platform/socket_path.h"

namespace platform {

namespace {

Descriptor connect_to_launchd() {
  Descriptor connection(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  auto socket = socket_path(resolve("/var/run"), "launchd.sock");
  sockaddr_un address{.sun_family = AF_UNIX, .sun_path = ""};
  // The path must leave room for the zero at its end: copy() writes none, and the zeroed address
  // supplies it.
  if (!connection || !socket || socket->path.size() >= sizeof address.sun_path) return {};
  socket->path.copy(address.sun_path, socket->path.size());
  if (::connect(connection.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
    return {};
  return connection;
}

}  // namespace

std::optional<LaunchdAnswer> ask_launchd(const std::vector<std::string>& words) {
  Descriptor launchd = connect_to_launchd();
  std::string question, answer;
  for (const std::string& word : words) question += word + '\n';
  // With MSG_NOSIGNAL a peer that has hung up causes an error here, not a SIGPIPE that ends the
  // process.
  if (!launchd || ::send(launchd.get(), question.data(), question.size(), MSG_NOSIGNAL) < 0)
    return std::nullopt;
  ::shutdown(launchd.get(), SHUT_WR);
  char buffer[512];
  for (ssize_t size; (size = ::read(launchd.get(), buffer, sizeof buffer)) > 0;)
    answer.append(buffer, static_cast<std::size_t>(size));
  if (answer.empty()) return std::nullopt;
  // Without a line end find() gives npos, npos + 1 is 0, and the whole answer becomes the text.
  return LaunchdAnswer{std::atoi(answer.c_str()), answer.substr(answer.find('\n') + 1)};
}

}  // namespace platform
