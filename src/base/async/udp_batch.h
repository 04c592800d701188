// Many datagrams in one system call. A batch owns its memory and is used again and again: nothing
// is allocated or copied for a datagram.
//
//   while (!out.room(1350).empty() && more()) out.add(write_packet(out.room(1350)));
//   co_await send_batch(socket, out);
//
//   co_await receive_batch(socket, in);
//   for (auto& datagram : in.datagrams()) handle(datagram.bytes, datagram.sender);

#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "async/udp.h"
#include "platform/datagrams.h"

namespace async {

// Datagrams for one receiver. Those of equal size that follow each other pass the network stack as
// one, which is several times faster; a shorter one may end such a run.
class SendBatch {
 public:
  explicit SendBatch(std::size_t capacity = 256 * 1024);  // in bytes

  // Where the next datagram is to be written: `size` bytes, or none when the batch is full.
  std::span<std::uint8_t> room(std::size_t size) {
    if (capacity_ - used_ < size || runs_.size() == most_runs) return {};
    return {memory_.get() + used_, size};
  }
  void add(std::size_t size);  // this much of the room was written
  bool empty() const { return runs_.empty(); }
  void clear();

  // Sends all and clears the batch; `to` is absent for a connected socket. After a failure the
  // batch holds what is still to be sent: all that was not when the socket would block or the
  // system has no buffers, else what follows the datagrams that were refused.
  platform::Result<> try_send(UdpSocket& socket, const std::optional<ip::SocketAddress>& to = {});

 private:
  static constexpr std::size_t most_runs = 256;

  void skip(std::size_t runs);

  std::size_t capacity_;
  std::unique_ptr<std::uint8_t[]> memory_;
  std::size_t used_ = 0;
  std::vector<platform::DatagramRun> runs_;
  std::size_t next_ = 0;  // the runs before it have been sent
};

class ReceiveBatch {
 public:
  struct Datagram {
    std::span<std::uint8_t> bytes;  // may be changed in place
    ip::SocketAddress sender;
  };

  // One call fills up to `places` buffers, each with a datagram or, after coalesce(), with a run of
  // them. Coalescing needs buffers of the full size; memory that is never written costs nothing.
  // Where nothing is coalesced, what many datagrams cause is sent at once only if they come at
  // once.
  explicit ReceiveBatch(std::size_t places = platform::most_runs_in_a_call,
                        std::size_t buffer_size = 65'535);

  // Lets the system join datagrams that arrive together, where it can. From then on the socket is
  // read through batches only.
  static void coalesce(UdpSocket& socket);

  // Replaces the datagrams with those that have arrived, at least one, and answers their number.
  platform::Result<std::size_t> try_receive(UdpSocket& socket);
  std::span<Datagram> datagrams() { return datagrams_; }

 private:
  std::unique_ptr<std::uint8_t[]> memory_;
  std::vector<platform::ReceivedRun> places_;
  std::vector<Datagram> datagrams_;
};

// The same, waiting until the socket is ready. When a send is dropped, the batch has the rest.
inline auto send_batch(UdpSocket& socket, SendBatch& batch,
                       std::optional<ip::SocketAddress> to = {}) {
  return socket.descriptor().io(Direction::write, [&, to] { return batch.try_send(socket, to); });
}
inline auto receive_batch(UdpSocket& socket, ReceiveBatch& batch) {
  return socket.descriptor().io(Direction::read, [&] { return batch.try_receive(socket); });
}

}  // namespace async
