// Waits until the extension serves a connect cycle, and later until it stops doing so.

#pragma once

#include "async/time.h"
#include "connect_attempt/attempt.h"
#include "connection_errors/errors.h"
#include "daemon_status/connecting_status_updater.h"
#include "edge_dialer/connection_id_cache.h"
#include "extension_commands/provider_cycle.h"
#include "start_document/start_document.h"

namespace ne_tunnel {

namespace provider = packet_tunnel_types;
using connection_errors::NetworkExtensionConnectError;
using extension_commands::Latest;
using extension_commands::PacketTunnelStartStatus;
template <class T>
using ConnectResult = std::expected<T, NetworkExtensionConnectError>;

// Gives the start document to the actor, passes on the stages that the extension reports, and waits
// for the result. Every run belongs to the same cycle. An extension that has not begun to connect
// in two runs in a row hangs: that failure is unrecoverable, so that the cycle ends.
class NeConnectAttempt final : public connect_attempt::ConnectAttempt {
 public:
  NeConnectAttempt(extension_commands::ProviderCycle cycle,
                   start_document::PacketTunnelRegistrationData document,
                   daemon_status::ConnectingStatusUpdater status,
                   edge_dialer::ConnectionIdCache connection_ids);

  async::Task<std::expected<void, connect_attempt::AttemptFailure>> run(
      connect_attempt::ConnectAttemptStage stage) override;
  const ConnectResult<provider::Connected>& outcome() const { return outcome_; }  // of the last run

 private:
  async::Task<ConnectResult<provider::Connected>> attempt();
  secret::Text checkout_registration();

  const extension_commands::ProviderCycle cycle_;
  start_document::PacketTunnelRegistrationData document_;
  const daemon_status::ConnectingStatusUpdater status_;
  const edge_dialer::ConnectionIdCache connection_ids_;
  ConnectResult<provider::Connected> outcome_ = std::unexpected(NetworkExtensionConnectError{});
};

// Completes when waiting for the extension is in vain: its VPN configuration cannot start, or has
// been started for 30 seconds, which is DeadlineElapsed. No time counts while the app is at work.
async::Task<NetworkExtensionConnectError> start_given_up(Latest<PacketTunnelStartStatus> status);

// Completes when the extension has stopped serving the cycle; never when nobody reports any more.
async::Task<connection_errors::VaylRuntimeError> provider_loss(
    Latest<packet_tunnel_types::ProviderState> state, Latest<std::string> connection_status);

}  // namespace ne_tunnel
