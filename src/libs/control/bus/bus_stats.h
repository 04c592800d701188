// Statistics of the bus, under the component "message_bus", and of each actor, under the actor's
// name. Times are in seconds.

#pragma once

#include "bus/message.h"
#include "stats/recorder.h"

namespace bus::detail {

enum class Verdict { success, receiver_closed, sender_closed, channel_full, timeout };

// Each records the time since the sender began to send.
void record_send_duration(Kind kind, async::Instant started, Verdict verdict);
void record_duration_in_bus(Kind kind, async::Instant started);
void record_rtt(Kind kind, async::Instant started, Verdict verdict);

stats::Gauge current_actors();

// Counts one message in "queue_depth" for as long as it lives.
class QueueDepthGuard {
 public:
  explicit QueueDepthGuard(Kind kind);
  QueueDepthGuard(QueueDepthGuard&& other) noexcept
      : gauge_(std::exchange(other.gauge_, stats::Gauge())) {}
  ~QueueDepthGuard() { gauge_.decrement(); }

 private:
  stats::Gauge gauge_;
};

// The series of one actor. They exist, as zero, from when this is made.
struct ActorStats {
  explicit ActorStats(ActorName actor);

  void count(Category received) const;
  void record_lifetime(async::Duration duration) const;

  stats::Counter commands_recv, requests_recv, updates_recv, reinitializations;
  stats::Histogram lifetime;
};

}  // namespace bus::detail
