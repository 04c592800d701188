#pragma once

#include "actor_network_extension/transport.h"
#include "async/time.h"
#include "backoff/backoff.h"

namespace actor_network_extension {

// A start that the extension's state has not settled yet. It is offered again and again, with
// pauses from half a second to five, for the extension may still be launching, or ending.
//
//   awaits                    on                       then
//   the next attempt          that time                asks whether the provider listens
//   the answer of the probe   a reply                  sends the start
//   the answer to the start   "started"                awaits nothing: the extension's state follows
//   either answer             any other end, or none   awaits the next attempt
//
// For the actor's task. The transport outlives it.
class PendingStart {
 public:
  static constexpr std::chrono::seconds provider_ready_deadline{10};

  // The owner's next step after an answer.
  enum class Verdict {
    nothing,
    session_stopped,  // the VPN configuration must be started again
    session_taken,    // and before that, the tunnel of an earlier cycle stopped
  };

  // Probes at once.
  PendingStart(XpcTransport& transport, ConnectCycleId cycle,
               extension_commands::StartPayload payload);

  // ---- What the owner waits for, and what it calls then. Instants may be `never`. ----

  std::optional<PendingReply::Receive> next_answer();
  Verdict handle_answer(std::optional<xpc::Dictionary> reply);

  async::Instant next_attempt() const { return next_attempt_; }
  void probe_provider();

  // Failed probes do not postpone this deadline: a service that is not there refuses them at once.
  async::Instant ready_deadline() const { return ready_deadline_; }
  // Returns whether the extension seems to hang: each launch is given two deadlines, since a slow
  // one looks the same.
  bool handle_provider_ready_overdue();

  // ---- What the extension's events tell ----

  void taken() {
    next_attempt_ = async::never;
    is_taken_ = true;
  }
  bool is_taken() const { return is_taken_; }
  // Forgets the answer that it awaits, and tries again later. Events overtake answers, so that
  // answer is outdated.
  void retry_later();

 private:
  enum class Awaiting { provider_ready, start };

  void schedule();
  void handle_provider_ready_answer(bool listening);
  Verdict handle_start_answer(std::optional<extension_channel::StartAttempt> attempt);

  XpcTransport& transport_;
  const ConnectCycleId cycle_;
  const extension_commands::StartPayload payload_;
  backoff::Delays delays_;
  async::Instant next_attempt_ = async::never;
  bool is_taken_ = false;  // the extension has begun to connect
  async::Instant ready_deadline_ = async::never;
  int missed_deadlines_ = 0;
  std::optional<PendingReply> answer_;
  Awaiting awaiting_ = Awaiting::provider_ready;  // while there is an answer_
};

}  // namespace actor_network_extension
