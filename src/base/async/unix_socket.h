// Unix-domain stream sockets: connections between processes of one machine.

#pragma once

#include <string>
#include <utility>

#include "async/socket.h"

namespace async {

class UnixStream final : public SocketStream {
 public:
  explicit UnixStream(Descriptor connected) : SocketStream(std::move(connected)) {}

  static Task<platform::Result<UnixStream>> connect(std::string path);
  static platform::Result<std::pair<UnixStream, UnixStream>> pair();
};

// Leaves its socket file behind when it goes, as the system does.
class UnixListener {
 public:
  explicit UnixListener(Descriptor listening) : descriptor_(std::move(listening)) {}

  // Fails when the file exists, whether anybody listens there or not.
  static platform::Result<UnixListener> bind(const std::string& path, int backlog = 1024);

  auto accept() {
    return descriptor_.io(Direction::read, [this] { return accept_now(); });
  }

  Descriptor& descriptor() { return descriptor_; }

 private:
  platform::Result<UnixStream> accept_now();

  Descriptor descriptor_;
};

}  // namespace async
