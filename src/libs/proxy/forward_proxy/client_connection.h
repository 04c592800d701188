// The connection of one client. The client's task alone reads and writes it; meanwhile the accept
// loop asks whose place can be given to somebody else.

#pragma once

#include <atomic>
#include <utility>

#include "async/tcp.h"
#include "async/time.h"

namespace forward_proxy {

// A connection that is dropped before its shutdown is reset: the client must not take the part of a
// download that has arrived for all of it.
class ClientConnection final : public async::ByteStream {
 public:
  explicit ClientConnection(async::TcpStream stream) : stream_(std::move(stream)) {}
  ~ClientConnection() override;

  // ---- For the accept loop ----

  async::Instant last_move() const { return last_move_.load(std::memory_order_relaxed); }
  // The client with the lowest rank is missed the least: one that has ended its side has probably
  // left, and among equals it is the one that has been quiet for longest.
  std::pair<bool, async::Instant> rank() const {
    return {!has_client_ended_.load(std::memory_order_relaxed), last_move()};
  }
  // Whether the connection has failed and the client's task has not noticed, because it waits for
  // the other end.
  bool has_failed();

 private:
  using Size = platform::Result<std::size_t>;

  std::optional<Size> poll_source(std::span<std::uint8_t> buffer, async::Waiter& waiter,
                                  async::Context& context) noexcept override;
  std::optional<Size> poll_write(std::span<const std::uint8_t> bytes, async::Waiter& waiter,
                                 async::Context& context) noexcept override;
  std::optional<platform::Result<>> poll_shutdown(async::Waiter& waiter,
                                                  async::Context& context) noexcept override;
  async::ByteWriter& writer() { return stream_; }

  async::TcpStream stream_;
  std::atomic<async::Instant> last_move_ = async::now();
  std::atomic<bool> has_client_ended_ = false;
  bool is_shut_down_ = false;
};

}  // namespace forward_proxy
