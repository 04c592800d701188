#pragma once

#include <optional>

#include "async/polled.h"
#include "octets/octets.h"

namespace corvel_async {

struct Exchange;

// Gets the datagrams of a flow from the connection's task, and calls nothing of the connection.
class FlowReceiver {
 public:
  // The payload lies where it was decrypted. It may be changed, and stays until the batch ends.
  virtual void on_datagram(octets::WritableBytes payload) = 0;
  virtual void on_batch_end() = 0;

 protected:
  ~FlowReceiver() = default;
};

// The datagrams of a request for an owner in a runtime of one thread, the connection's. A datagram
// costs no lock and no wake-up, is copied once on its way out and not at all on its way in.
class DirectFlow {
 public:
  explicit DirectFlow(Exchange& exchange) : exchange_(exchange) {}

  // Gives what arrives to `receiver`, until null replaces it. Datagrams that came before are still
  // with the flow. Those with a wrong context id are dropped and counted.
  void deliver_to(FlowReceiver* receiver);

  // False while the connection has a backlog, and when the flow has ended.
  bool has_room() const;
  // Call this only when there is room. A payload too large for the path is dropped and counted.
  void send(octets::Bytes payload);
  // Wakes the connection's task, and completes when there is room: with false if the flow has
  // ended.
  auto flush() {
    wake_connection();
    return async::polled(
        [this](auto& waiter, auto& context) { return poll_room(waiter, context); });
  }

 private:
  void wake_connection();
  std::optional<bool> poll_room(async::Waiter& waiter, async::Context& context);

  Exchange& exchange_;
};

}  // namespace corvel_async
