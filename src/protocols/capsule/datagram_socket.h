#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "async/byte_stream.h"
#include "async/spawn.h"
#include "capsule/capsule.h"

namespace capsule {

// Datagrams over a byte stream, each a DATAGRAM capsule (RFC 9297, section 3.5).
//
// Any number of tasks may send, and one at a time receives; the socket outlives what they await. A
// task of its own writes whatever has queued up in one piece. Dropping the socket ends that task
// and the stream, and with them what was not yet written.
class DatagramCapsuleSocket {
 public:
  static constexpr std::size_t queue_capacity = 16;
  static constexpr std::size_t largest_datagram = 65535;  // that is received

  explicit DatagramCapsuleSocket(std::unique_ptr<async::ByteStream> stream);

  // Copies the datagram into the queue, as soon as that has room. Fails once a write has failed.
  auto send(Bytes datagram) {
    return async::polled([this, datagram](async::Waiter& waiter, async::Context& context) {
      return poll_send(datagram, waiter, context);
    });
  }

  // The same in steps, for a sender that is alone: it may add while there is room.
  bool has_room();
  void add(Bytes datagram);
  auto room() {
    return async::polled([this](async::Waiter& waiter, async::Context& context) {
      std::lock_guard lock(mutex_);
      return poll_room_locked(waiter, context);
    });
  }

  // Completes with the size of the next datagram. Passes over other capsules, and datagrams that do
  // not fit. The end of the stream is the failure "eof". Loses nothing when it is dropped.
  async::Task<error::IoResult<std::size_t>> recv(std::span<std::uint8_t> buffer);
  // The same for one that has been read already, to empty a burst without waiting.
  std::optional<std::size_t> try_recv(std::span<std::uint8_t> buffer);

 private:
  std::optional<error::IoResult<>> poll_send(Bytes datagram, async::Waiter& waiter,
                                             async::Context& context);
  std::optional<error::IoResult<>> poll_room_locked(async::Waiter& waiter, async::Context& context);
  void add_locked(Bytes datagram);
  std::optional<bool> poll_queue(std::string& batch, async::Waiter& waiter,
                                 async::Context& context);
  async::Task<> write_queue();

  const std::unique_ptr<async::ByteStream> stream_;
  Reader reader_{largest_datagram};

  std::mutex mutex_;
  std::string queue_;  // capsules
  std::size_t queued_ = 0;
  std::error_code failure_;
  async::WaitList senders_{mutex_};
  async::WaitList writer_{mutex_};

  async::TaskHandle<> task_;
};

}  // namespace capsule
