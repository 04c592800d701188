/*
 * Gives the daemon's status its JSON form and its texts. The descriptions tie each alternative to
 * its name on the wire, and the visitors turn the same alternatives into words, leaving the
 * details to the to_text() of the reason, stage or health inside. reason() takes that inner part
 * out of a status for callers that show it alone.
 */
#include "daemon_status/daemon_status.h"

#include <limits>

#include "record/describe.h"

namespace daemon_status {
namespace {

// A loss that was measured over no bytes may be infinite, which JSON can only write as null.
float loss_from_null(std::optional<float> loss) {
  // NaN is still a float and is written as null again, so the value survives a round trip. A zero
  // would claim that nothing was lost.
  return loss.value_or(std::numeric_limits<float>::quiet_NaN());
}

}  // namespace

DESCRIBE_RECORD(NetworkDegraded) {
  record.field("loss_percent", loss_percent).or_from(loss_from_null);
  record.field("rtt_ms", rtt_ms);
}

DESCRIBE_UNION(NetworkHealthState) {
  choice.variant<NetworkHealthy>("NetworkHealthy");
  choice.variant<NetworkDegraded>("NetworkDegraded");
}

std::string NetworkHealthState::to_text() const {
  // The measured loss and round-trip time stay out of the text.
  return std::holds_alternative<NetworkHealthy>(*this) ? "healthy" : "unstable";
}

// Untagged means that the inner value is written without the name of its type. Names must
// therefore stay distinct across the four unions, or a reason read back would be ambiguous.
DESCRIBE_UNION(StatusReason) {
  choice.untagged<DisconnectedReason>();
  choice.untagged<UnableReason>();
  choice.untagged<ConnectionStage>();
  choice.untagged<NetworkHealthState>();
}

std::string StatusReason::to_text() const {
  // std::visit needs one return type, so the to_text() of every alternative must return the same
  // type.
  return std::visit([](const auto& reason) { return reason.to_text(); }, *this);
}

DESCRIBE_RECORD(Connected) {
  record.field("network_health", network_health);
  record.field("edge_connection_source_ip", edge_connection_source_ip);
}

// With a member pointer the member's value stands directly under the name, as in
// {"Disconnected":"Paused"}, with no "reason" key. Connected has two fields, so it is written as a
// record.
DESCRIBE_UNION(DaemonStatus) {
  choice.variant<Disconnected>("Disconnected", &Disconnected::reason);
  choice.variant<Connecting>("Connecting", &Connecting::stage);
  choice.variant<Connected>("Connected");
  choice.variant<Unable>("Unable", &Unable::reason);
}

StatusReason DaemonStatus::reason() const {
  // Each overload converts its part to StatusReason, because std::visit needs them to agree. The
  // source address of Connected is left out.
  struct Reason {
    StatusReason operator()(const Disconnected& status) const { return status.reason; }
    StatusReason operator()(const Connecting& status) const { return status.stage; }
    StatusReason operator()(const Connected& status) const { return status.network_health; }
    StatusReason operator()(const Unable& status) const { return status.reason; }
  };
  return std::visit(Reason(), *this);
}

std::string DaemonStatus::reportable_str() const {
  // Stage and health are dropped here. Paused is the one disconnect reason with a word of its own,
  // and Unable is replaced by the debug form of its reason, such as
  // ConnectivityCheckFailed(DNSLookupFailed).
  struct Word {
    std::string operator()(const Disconnected& status) const {
      return std::holds_alternative<Paused>(status.reason) ? "Paused" : "Disconnected";
    }
    std::string operator()(const Connecting&) const { return "Connecting"; }
    std::string operator()(const Connected&) const { return "Connected"; }
    std::string operator()(const Unable& status) const { return to_debug(status.reason); }
  };
  return std::visit(Word(), *this);
}

std::string DaemonStatus::to_text() const {
  struct Text {
    std::string operator()(const Disconnected& status) const {
      return "Disconnected. Reason: " + status.reason.to_text();
    }
    std::string operator()(const Connecting& status) const {
      return "Connecting... Stage: " + status.stage.to_text();
    }
    std::string operator()(const Connected& status) const {
      return "Connected (Network Health: " + status.network_health.to_text() + ")";
    }
    std::string operator()(const Unable& status) const {
      return "Unable to connect. Reason: " + status.reason.to_text();
    }
  };
  return std::visit(Text(), *this);
}

}  // namespace daemon_status
