#pragma once

#include "actor_network_extension/transport.h"
#include "async/time.h"

namespace actor_network_extension {

// Asks the extension that serves a connect cycle again and again whether it still listens. One
// whose process stands still reports nothing, and its routes and resolvers hold up the whole Mac.
//
//   state     on                    becomes
//   resting   15 seconds            asked
//   asked     an answer             resting
//             10 seconds            silent, which is final
//
// For the actor's task. The transport outlives it.
class Heartbeat {
 public:
  Heartbeat(XpcTransport& transport, ConnectCycleId cycle) : transport_(transport), cycle_(cycle) {}

  // ---- What the owner waits for, and what it calls then ----

  std::optional<PendingReply::Receive> next_answer();
  void handle_answer();

  async::Instant due() const { return due_; }
  // Returns false when the extension is silent.
  [[nodiscard]] bool beat();

 private:
  static constexpr std::chrono::seconds interval{15}, patience{10};

  XpcTransport& transport_;
  const ConnectCycleId cycle_;
  async::Instant due_ = async::after(interval);
  std::optional<PendingReply> answer_;
};

}  // namespace actor_network_extension
