/*
 * Hands wrapped messages to the ticket of this process and records how each attempt went. All
 * three functions note the time and the kind, look up the ticket and pass the message on. A
 * missing ticket and a closed queue look the same to the caller. For a request, ask also attaches
 * the sending half of a oneshot channel and then waits on the other half.
 */
#include "bus/send.h"

#include "bus/bus_stats.h"
#include "bus/ticket.h"
#include "events/log.h"

namespace bus {

std::string RequestError::to_text() const {
  switch (kind) {
    case Kind::RequestTimedOut:
      return "The request-response operation to an actor timed out";
    case Kind::RecvChannelClosed:
      return "The receiving end of the channel has been closed";
    case Kind::Other:
      // Kind::Other requires `failure` to be set, as ask does below.
      return "Other: " + failure->message();
  }
  std::unreachable();
}

namespace detail {

async::Task<bool> send(Message message) {
  auto started = async::now();
  // Copied first, because the message has been moved away by the time the duration is recorded.
  auto kind = message.kind;
  auto ticket = BusTicket::try_get();
  bool sent = ticket && co_await ticket->send(std::move(message), started);
  record_send_duration(kind, started, sent ? Verdict::success : Verdict::receiver_closed);
  co_return sent;
}

async::TrySend try_send(Message message) {
  using async::TrySend;
  auto started = async::now();
  auto kind = message.kind;
  auto ticket = BusTicket::try_get();
  auto outcome = ticket ? ticket->try_send(std::move(message), started) : TrySend::closed;
  // Only refusals are recorded here; a message that was sent leaves no duration, unlike in send.
  if (outcome == TrySend::full) record_send_duration(kind, started, Verdict::channel_full);
  if (outcome == TrySend::closed) record_send_duration(kind, started, Verdict::receiver_closed);
  return outcome;
}

async::Task<std::expected<std::shared_ptr<void>, RequestError>> ask(Message message,
                                                                    async::Duration timeout) {
  using enum RequestError::Kind;
  auto started = async::now();
  auto kind = message.kind;
  auto [sender, receiver] = async::oneshot<AnyAnswer>();
  message.reply = std::move(sender);

  auto ticket = BusTicket::try_get();
  if (!ticket || !co_await ticket->send(std::move(message), started)) {
    LOG_DEBUG_TO("actor_framework::bus::builders::request",
                 "Failed to send message to request_sender")
        .with("err", "channel closed");
    record_send_duration(kind, started, Verdict::receiver_closed);
    co_return std::unexpected(RequestError{RecvChannelClosed});
  }

  // The timeout starts after the ticket took the request, but the round trip counts from
  // `started`. With a timeout of 1 s, a request that waited 3 s for room and was answered 0.5 s
  // later succeeds, with 3.5 s recorded.
  auto reply = co_await async::timeout(timeout, receiver.receive());
  // The outer level is empty after a timeout, the inner one when the reply was dropped unanswered.
  // Callers get RequestTimedOut for both; only the statistics tell them apart.
  if (!reply || !*reply) {
    record_rtt(kind, started, reply ? Verdict::sender_closed : Verdict::timeout);
    co_return std::unexpected(RequestError{RequestTimedOut});
  }
  // An answer that carries a failure also counts as a success here, since the actor did reply.
  record_rtt(kind, started, Verdict::success);
  AnyAnswer& answer = **reply;
  if (!answer) co_return std::unexpected(RequestError{Other, std::move(answer.error())});
  co_return std::move(*answer);
}

}  // namespace detail
}  // namespace bus
