#pragma once

#include "corvel_async/h3_controller.h"
#include "error/io_error.h"

namespace http3 {

using corvel_async::DatagramBatch;

enum class DatagramStreamMode : std::uint8_t {
  Legacy,         // payloads travel as they are
  WithContextId,  // behind the context id 0 (RFC 9484 section 6)
};

// The datagrams of an extended CONNECT that was accepted, in batches: nothing is allocated for a
// datagram, and no task is woken for one. One task may receive while another sends. A wait that is
// dropped has taken and sent nothing. Dropping the socket ends the request.
//
//   CO_TRY(co_await socket.receive(in));
//   for (std::size_t i = 0; i < in.size(); ++i) device.write(in[i]);
//
//   while (auto size = device.try_read(out.room(mtu))) out.add(*size);
//   CO_TRY(co_await socket.send(out));
class DatagramSocket {
 public:
  explicit DatagramSocket(corvel_async::DatagramFlow flow) : flow_(std::move(flow)) {}

  // Before the first datagram is sent or received. Until then it is Legacy.
  void set_mode(DatagramStreamMode mode);

  // Replaces the batch with what has arrived, at least one. Fails with `broken_pipe` once the flow
  // has ended. A datagram with a wrong context id is dropped, and makes one call fail with `other`
  // when the good ones of its batch have been received; the socket stays usable.
  auto receive(DatagramBatch& batch) {
    return async::polled([this, &batch](auto& waiter, auto& context) {
      return poll_receive(batch, waiter, context);
    });
  }
  // Takes the whole batch and leaves it empty. Waits while the connection's task is behind. What is
  // too large for the path or finds the connection's queue full is dropped and counted there.
  auto send(DatagramBatch& batch) {
    return async::polled(
        [this, &batch](auto& waiter, auto& context) { return poll_send(batch, waiter, context); });
  }

  // For an owner that shares the connection's thread. It must not outlive the socket.
  corvel_async::DirectFlow direct() { return flow_.direct(); }

  std::optional<error::IoResult<>> poll_receive(DatagramBatch& batch, async::Waiter&,
                                                async::Context&);
  std::optional<error::IoResult<>> poll_send(DatagramBatch& batch, async::Waiter&, async::Context&);

 private:
  void remove_context_ids(DatagramBatch& batch);

  corvel_async::DatagramFlow flow_;
  DatagramStreamMode mode_ = DatagramStreamMode::Legacy;
  const char* complaint_ = nullptr;  // not yet told
};

}  // namespace http3
