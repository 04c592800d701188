/*
 * Turns what a request handler returns into the client's answer: a refusal is sent at once, while
 * an accepted request's outcome takes over the responder and decides when to use it.
 */
#include "actor_configuration/state_request.h"

#include "async/spawn.h"
#include "events/log.h"
#include "events/span.h"

namespace actor_configuration {

namespace {

Task<> respond_with(Task<IpcResponse> task, Responder respond) {
  respond(co_await std::move(task));
}

}  // namespace

StateRequestOutcome StateRequestOutcome::deferred(Task<IpcResponse> task) {
  return StateRequestOutcome([task = std::move(task)](Responder respond) mutable {
    // Delivery moves the task out, so an outcome works once. The detached task answers later,
    // without keeping answer() waiting.
    async::spawn("deferred answer", respond_with(std::move(task), std::move(respond))).detach();
  });
}

Task<> detail::answer(vayl_ipc::RequestKind kind, Served served, Responder respond) {
  SPAN_DEBUG(span, "handle_state_request").with("state_request", kind);
  if (auto outcome = co_await std::move(served)) {
    std::move(*outcome).deliver(std::move(respond));
  } else {
    respond(outcome.error());
  }
}

void detail::log_undelivered(const IpcResponse& response) {
  LOG_WARN("Failed to send response: {}", response);
}

}  // namespace actor_configuration
