#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>

#include "async/rate_limit.h"
#include "async/semaphore.h"

namespace actor_ipc {

// The limits that all clients of one user share, so that no user takes the daemon's descriptors,
// memory, time and log from the others. Root has none but for the log's. Any thread may use it.
class User {
 public:
  static constexpr std::size_t most_clients = 256;
  // Requests until they are answered, replies and broadcasts until they are read.
  static constexpr std::size_t most_bytes = 16 << 20;

  using Permit = async::Semaphore::Permit;

  explicit User(bool is_root) : is_root_(is_root) {}

  bool is_root() const { return is_root_; }

  // Empty when the user has too many already.
  std::optional<Permit> admit_client() { return clients_.try_acquire(is_root_ ? 0 : 1); }
  std::optional<Permit> room_for(std::size_t bytes) {
    return bytes_.try_acquire(is_root_ ? 0 : bytes);
  }

  // When the next request of this size may be served, or a connection. A request costs one more
  // turn for each 4 KiB, at most four more, because the log may quote up to 16 KiB of it.
  async::Instant next_turn(std::size_t size = 0) {
    return is_root_
               ? async::Instant()
               : turns_.take(1 + static_cast<int>(std::min(size, std::size_t{16 << 10}) >> 12));
  }
  // For requests that interrupt the connection of everybody.
  bool may_interrupt() { return is_root_ || interruptions_.take_if_now(); }
  // For requests to the service in the name of the device.
  bool may_ask_service() { return is_root_ || service_requests_.take_if_now(); }
  // For enrolments, each of which makes a device at the service. A script that uses up the requests
  // above keeps nobody from signing in.
  bool may_enrol() { return is_root_ || enrolments_.take_if_now(); }
  // For whatever else a client can cause to be logged.
  bool may_log() { return (is_root_ ? roots_lines_ : turns_).take_if_now(); }

  // Requests are short but for rare ones. Those share a few buffers of the full size.
  async::Semaphore large_buffers{16};

 private:
  const bool is_root_;
  async::Semaphore clients_{most_clients};
  async::Semaphore bytes_{most_bytes};
  async::RateLimit turns_{300, std::chrono::milliseconds(40)};
  async::RateLimit interruptions_{10, std::chrono::seconds(20)};
  async::RateLimit service_requests_{20, std::chrono::seconds(10)};
  async::RateLimit enrolments_{20, std::chrono::seconds(10)};
  async::RateLimit roots_lines_{10, std::chrono::seconds(10)};
};

}  // namespace actor_ipc
