#pragma once

#include "actor_configuration/state.h"
#include "bus/inbox.h"

namespace actor_configuration {

// Gives a client its answer. May be empty: nobody has asked then.
using Responder = std::move_only_function<void(IpcResponse)>;

// How a request that was not refused is answered: now, or by something that is given the responder.
class StateRequestOutcome {
 public:
  StateRequestOutcome(IpcStatus::Code status)
      : deliver_([status](Responder respond) { respond(status); }) {}
  explicit StateRequestOutcome(std::move_only_function<void(Responder)> deliver)
      : deliver_(std::move(deliver)) {}

  // The answer comes from a task of its own, which must own all that it uses.
  static StateRequestOutcome deferred(Task<IpcResponse> task);

  void deliver(Responder respond) && { deliver_(std::move(respond)); }

 private:
  std::move_only_function<void(Responder)> deliver_;
};

// The return type of the handlers of clients' requests. They refuse a request by CO_TRY.
using Served = Task<Outcome<StateRequestOutcome>>;

namespace detail {
Task<> answer(vayl_ipc::RequestKind kind, Served served, Responder respond);
void log_undelivered(const IpcResponse& response);
}  // namespace detail

// Adds such a handler to the inbox.
template <class Subject, class Message>
void serve(bus::Inbox& inbox, Subject* subject, Served (Subject::*handler)(Message)) {
  inbox.handle([=](Message message, bus::Reply<Message> reply) {
    return detail::answer(decltype(Message::request)::request_kind,
                          (subject->*handler)(std::move(message)),
                          [reply = std::move(reply)](IpcResponse response) mutable {
                            if (!reply.send(response)) detail::log_undelivered(response);
                          });
  });
}

}  // namespace actor_configuration
