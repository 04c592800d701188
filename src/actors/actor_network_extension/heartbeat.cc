#include "actor_network_extension/heartbeat.h"

namespace actor_network_extension {

std::optional<PendingReply::Receive> Heartbeat::next_answer() {
  if (!answer_) return std::nullopt;
  return answer_->receive();
}

// A connection that breaks ends the wait too, and is reported as an event of its own.
void Heartbeat::handle_answer() {
  answer_.reset();
  due_ = async::after(interval);
}

bool Heartbeat::beat() {
  if (answer_) return false;
  if (auto sent = transport_.request_provider_ready(cycle_)) answer_ = *std::move(sent);
  due_ = async::after(answer_ ? patience : interval);
  return true;
}

}  // namespace actor_network_extension
