#pragma once

#include "actor_network_extension/channel.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "extension_commands/messages.h"

namespace actor_network_extension {

using packet_tunnel_types::ConnectCycleId;

struct StatsReported {
  vayl_stats::VaylStats stats;
};
struct ConnectionInterrupted {};

struct ProviderEvent {
  using Kind =
      std::variant<extension_channel::StateChanged, StatsReported,
                   extension_channel::SourceAddressChanged, extension_channel::ConnectionIdChanged,
                   extension_channel::ConnectionStatusChanged, ConnectionInterrupted>;
  ConnectCycleId connect_cycle_id;
  Kind kind;

  std::string_view name() const;
};

// The daemon's end of the conversation with the extension. For the actor's task; it sets no limit
// of time.
//
//   state     on                              becomes
//   idle      request_provider_ready          pending, with a new connection
//   pending   provider_is_listening           ready: only now may anything else be sent
//   ready     an interruption                 pending
//   any       an invalidation, or the stop    idle
class XpcTransport {
 public:
  template <class T>
  using Sent = std::expected<T, PacketTunnelLifecycleError>;

  explicit XpcTransport(OpenChannel open) : open_(std::move(open)) {}

  // Delivers only events of this cycle from now on.
  Sent<PendingReply> request_provider_ready(const ConnectCycleId& cycle);
  // The request has been answered, and the connection was not interrupted since it was sent.
  void provider_is_listening() { ready_ = channel_ != nullptr; }

  Sent<PendingReply> start_packet_tunnel(const ConnectCycleId& cycle,
                                         const extension_commands::StartPayload& payload);
  // The task owns the connection, so the stop message is sent even after this object is gone.
  Sent<async::Task<extension_commands::ProviderTeardown>> stop_packet_tunnel();
  Sent<PendingReply> send_request(const extension_channel::Request& request);

  // Sends a message if the transport is ready, else drops it.
  void set_stats_cadence(packet_tunnel_types::StatsCadence cadence);
  void set_qlog_enabled(bool enabled);
  void set_dynamic_timeouts(const dynamic_timeouts::TimeoutState& timeouts);

  // The next event, or nothing if it is invalid or of another cycle. Can be dropped.
  std::optional<async::Task<std::optional<ProviderEvent>>> next_event();

 private:
  async::Task<std::optional<ProviderEvent>> receive();
  std::optional<ProviderEvent> on_message(const xpc::Dictionary& message) const;
  bool send_message(const extension_channel::Request& message);

  OpenChannel open_;
  std::unique_ptr<Channel> channel_;  // null while it is idle
  bool ready_ = false;
  ConnectCycleId cycle_;  // while there is a channel
};

}  // namespace actor_network_extension
