/*
 * Carries one start from the first probe to the point where the extension takes it. The owner
 * waits for the pending answer, the next attempt and the ready deadline, and calls the matching
 * method when one of them comes. A probe's answer leads to the start request, and the start's
 * answer to taken() or to a verdict for the owner. The backoff is never reset, so all retries of
 * one object share its growing pauses.
 */
#include "actor_network_extension/pending_start.h"

#include "events/log.h"

namespace actor_network_extension {

using namespace std::chrono_literals;
using packet_tunnel_types::StartAttemptOutcome;

PendingStart::PendingStart(XpcTransport& transport, ConnectCycleId cycle,
                           extension_commands::StartPayload payload)
    : transport_(transport),
      cycle_(cycle),
      payload_(std::move(payload)),
      delays_(backoff::Exponential{.min_delay = 500ms, .max_delay = 5s}) {
  probe_provider();
}

void PendingStart::schedule() { next_attempt_ = async::after(delays_.next().value()); }

void PendingStart::retry_later() {
  // A pending attempt keeps its time, so repeated events cannot push it back. While an answer is
  // awaited, the time set only bounds that wait, so a new pause is taken.
  const bool awaits_next_attempt = !answer_ && next_attempt_ != async::never;
  if (!awaits_next_attempt) schedule();
  answer_.reset();
  is_taken_ = false;
}

void PendingStart::probe_provider() {
  answer_.reset();
  auto sent = transport_.request_provider_ready(cycle_);
  if (!sent) {
    schedule();
    LOG_WARN("Failed to reach packet tunnel provider").with("err", sent.error());
    return;
  }
  answer_ = *std::move(sent);
  awaiting_ = Awaiting::provider_ready;
  next_attempt_ = async::never;
  // Set by the first probe only: with probes at 0 and 7.5 s the deadline stays at 10 s.
  if (ready_deadline_ == async::never) ready_deadline_ = async::after(provider_ready_deadline);
}

bool PendingStart::handle_provider_ready_overdue() {
  LOG_INFO("Packet tunnel provider has not answered whether it is listening")
      .with("connect_cycle_id", cycle_)
      .with("deadline", provider_ready_deadline);
  ready_deadline_ = async::after(provider_ready_deadline);
  // True for the second, fourth and later even misses, so a launch that is merely slow gets one
  // more period.
  return ++missed_deadlines_ % 2 == 0;
}

std::optional<PendingReply::Receive> PendingStart::next_answer() {
  if (!answer_) return std::nullopt;
  return answer_->receive();
}

PendingStart::Verdict PendingStart::handle_answer(std::optional<xpc::Dictionary> reply) {
  // Cleared first, because the handler of a probe's answer may store the start's answer here.
  answer_.reset();
  // A missing reply and one that cannot be decoded both arrive as an empty attempt, and both are
  // retried.
  if (awaiting_ == Awaiting::start)
    return handle_start_answer(reply.and_then(extension_channel::decode_start_attempt));
  handle_provider_ready_answer(reply.has_value());
  return Verdict::nothing;
}

// The next attempt also bounds the wait for the start's answer.
void PendingStart::handle_provider_ready_answer(bool listening) {
  schedule();
  if (!listening) {
    LOG_DEBUG("Packet tunnel provider never answered whether it is listening; will retry")
        .with("connect_cycle_id", cycle_);
    return;
  }
  // The provider has proved that it listens. A later probe sets a fresh deadline.
  ready_deadline_ = async::never;
  transport_.provider_is_listening();
  if (auto sent = transport_.start_packet_tunnel(cycle_, payload_)) {
    answer_ = *std::move(sent);
    awaiting_ = Awaiting::start;
  } else {
    LOG_WARN("Failed to start packet tunnel").with("err", sent.error());
  }
}

PendingStart::Verdict PendingStart::handle_start_answer(
    std::optional<extension_channel::StartAttempt> attempt) {
  // The branches that retry set no time, since the probe's answer has already scheduled the next
  // attempt. Only taken() cancels it.
  if (!attempt) {
    LOG_DEBUG("Packet tunnel start went unanswered; will retry").with("connect_cycle_id", cycle_);
  } else if (attempt->outcome == StartAttemptOutcome::Started) {
    LOG_INFO("Packet tunnel began a bring-up").with("connect_cycle_id", cycle_);
    taken();
  } else if (attempt->outcome == StartAttemptOutcome::SessionStopped) {
    LOG_INFO("Packet tunnel provider is stopped; will retry").with("connect_cycle_id", cycle_);
    return Verdict::session_stopped;
  } else if (attempt->active_cycle == cycle_) {
    LOG_INFO("Packet tunnel was already serving this connect cycle")
        .with("connect_cycle_id", cycle_);
    taken();
  } else {
    LOG_WARN("Packet tunnel cannot serve this connect cycle; will retry")
        .with("connect_cycle_id", cycle_)
        .with("active_connect_cycle_id", attempt->active_cycle);
    return Verdict::session_taken;
  }
  return Verdict::nothing;
}

}  // namespace actor_network_extension
