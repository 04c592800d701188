/*
 * Passes reads, writes and the shutdown on to the client's TCP stream and notes on the way when
 * something last happened and whether the client has ended. The accept loop reads these notes from
 * outside the client's task, so they are atomic.
 */
#include "forward_proxy/client_connection.h"

#include <sys/socket.h>

namespace forward_proxy {

ClientConnection::~ClientConnection() {
  const linger reset{.l_onoff = 1, .l_linger = 0};
  // A linger time of zero makes the close send a reset.
  if (!is_shut_down_)
    ::setsockopt(stream_.descriptor().get(), SOL_SOCKET, SO_LINGER, &reset, sizeof(reset));
}

bool ClientConnection::has_failed() {
  int failure = 0;
  socklen_t size = sizeof(failure);
  // Reading SO_ERROR also clears it, so a failure may be reported only once.
  return ::getsockopt(stream_.descriptor().get(), SOL_SOCKET, SO_ERROR, &failure, &size) != 0 ||
         failure != 0;
}

auto ClientConnection::poll_source(std::span<std::uint8_t> buffer, async::Waiter& waiter,
                                   async::Context& context) noexcept -> std::optional<Size> {
  auto read = stream_.poll_read(buffer, waiter, context);
  // A failed read counts as the client's end too.
  if (read && read->value_or(0) == 0) {
    has_client_ended_.store(true, std::memory_order_relaxed);
  } else if (read) {
    last_move_.store(async::now(), std::memory_order_relaxed);
  }
  return read;
}

auto ClientConnection::poll_write(std::span<const std::uint8_t> bytes, async::Waiter& waiter,
                                  async::Context& context) noexcept -> std::optional<Size> {
  auto written = writer().poll_write(bytes, waiter, context);
  if (written) last_move_.store(async::now(), std::memory_order_relaxed);
  return written;
}

std::optional<platform::Result<>> ClientConnection::poll_shutdown(
    async::Waiter& waiter, async::Context& context) noexcept {
  // Set at the first poll, even if the shutdown is still pending or fails.
  is_shut_down_ = true;
  return writer().poll_shutdown(waiter, context);
}

}  // namespace forward_proxy
