// The messages between the daemon and the packet-tunnel extension, for both ends. The documents in
// them are JSON, and pass through here unread.

#pragma once

#include <expected>
#include <optional>
#include <string>
#include <variant>

#include "packet_tunnel_types/provider_state.h"
#include "secret/secret.h"
#include "xpc/dictionary.h"

namespace extension_channel {

using packet_tunnel_types::ConnectCycleId;

// ---- From the daemon ----

struct ProviderReady {};  // any reply means that the provider accepts starts
struct StartPacketTunnel {
  ConnectCycleId cycle;
  secret::Text registration;
};
struct StartDnsOnlySession {
  ConnectCycleId cycle;
  std::string network_settings;
};
struct StopPacketTunnel {};
struct UpdateNetworkSettings {
  secret::Text registration;  // read as empty when it is missing: that too gets a reply
};
struct FlushQlog {};
// These three messages have no reply.
struct SetStatsCadence {
  packet_tunnel_types::StatsCadence cadence;
};
struct SetQlogEnabled {
  bool enabled;
};
struct SetDynamicTimeouts {
  std::string timeouts;
};

using Request = std::variant<ProviderReady, StartPacketTunnel, StartDnsOnlySession,
                             StopPacketTunnel, UpdateNetworkSettings, FlushQlog, SetStatsCadence,
                             SetQlogEnabled, SetDynamicTimeouts>;

xpc::Dictionary encode_request(const Request& request);
// The error is the line for the log.
std::expected<Request, std::string> decode_request(const xpc::Dictionary& message);

// ---- Replies; what is not valid is read as nothing ----

// The reply to both kinds of start.
struct StartAttempt {
  packet_tunnel_types::StartAttemptOutcome outcome;
  ConnectCycleId active_cycle = {};  // of AttemptActive

  bool operator==(const StartAttempt&) const = default;
};
xpc::Dictionary encode_reply(const StartAttempt& attempt);
std::optional<StartAttempt> decode_start_attempt(const xpc::Dictionary& reply);

xpc::Dictionary encode_reply(const packet_tunnel_types::TeardownReport& report);
std::optional<packet_tunnel_types::TeardownReport> decode_teardown(const xpc::Dictionary& reply);

// The reply to UpdateNetworkSettings and FlushQlog.
enum class Verdict { applied, flushed };
xpc::Dictionary encode_reply(Verdict verdict, bool value);
std::optional<bool> decode_verdict(Verdict verdict, const xpc::Dictionary& reply);

// ---- From the extension ----

struct StateChanged {
  packet_tunnel_types::ProviderState state;
};
struct StatsReported {
  std::string stats;
};
struct SourceAddressChanged {
  ip::Address source_ip;
};
struct ConnectionIdChanged {
  std::string connection_id;
};
struct ConnectionStatusChanged {
  std::string connection_status;
};

struct Report {
  using Kind = std::variant<StateChanged, StatsReported, SourceAddressChanged, ConnectionIdChanged,
                            ConnectionStatusChanged>;
  ConnectCycleId cycle;
  Kind kind;
};

xpc::Dictionary encode_report(const Report& report);
std::optional<Report> decode_report(const xpc::Dictionary& message);

// The message's number on the wire.
packet_tunnel_types::PacketTunnelState state_of(const packet_tunnel_types::ProviderState& state);

}  // namespace extension_channel
