/*
 * Waits on a socket for one datagram by polling until a fixed deadline and then reading without
 * blocking. Interruptions and empty wakeups go round the loop again with the time that is left.
 */
#include "speedtracer/receive.h"

#include <poll.h>

#include "ip/sockaddr.h"

namespace speedtracer {

platform::Result<Datagram> receive_until(int socket, std::chrono::steady_clock::time_point deadline,
                                         std::span<std::uint8_t> buffer) {
  while (true) {
    // Rounded up, so that a rest of 0.3 ms polls for 1 ms and does not count as over.
    auto left =
        std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    if (left.count() <= 0) return std::unexpected(make_error_code(std::errc::timed_out));
    pollfd state = {.fd = socket, .events = POLLIN};
    if (::poll(&state, 1, static_cast<int>(left.count())) < 0 && errno != EINTR) {
      return platform::last_error();
    }
    ip::Sockaddr sender;
    // Must not block: after poll() has run out or been interrupted there may be nothing to read,
    // and EAGAIN then leads back to the deadline check.
    ssize_t size =
        ::recvfrom(socket, buffer.data(), buffer.size(), MSG_DONTWAIT, sender.get(), &sender.size);
    if (size >= 0) {
      return Datagram{.bytes = buffer.first(static_cast<std::size_t>(size)),
                      .sender = sender.address().value_or(ip::SocketAddress())};
    }
    if (errno != EAGAIN && errno != EINTR) return platform::last_error();
  }
}

}  // namespace speedtracer
