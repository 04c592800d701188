#pragma once

#include "actor_connection/run_loop.h"
#include "bus/actor.h"

namespace actor_connection {

// The front of the run loop (run_loop.h). It only sorts the messages into two queues, so that a
// shutdown does not wait behind all that came before it.
class ConnectionActor : public bus::Actor {
 public:
  static constexpr bool can_reinitialize = false;

  explicit ConnectionActor(ConnectionActorArgs arguments);

 private:
  using Queue = async::UnboundedChannel<Task<>>;

  Task<> run() override;

  template <class Message>
  void forward(Task<> (ConnectionRunLoop::*handler)(Message));
  // `undelivered` is logged when the requester has given up.
  template <class Request>
  void forward_request(Queue& queue, const char* undelivered);

  ConnectionRunLoop loop_;
  Queue shutdown_ = async::unbounded_channel<Task<>>();
  Queue messages_ = async::unbounded_channel<Task<>>();
};

}  // namespace actor_connection
