// Connecting to the edge with the protocol that is configured, or with the faster of two.
//
//   EdgeConnector connector(protocols_for(choice, preference), inputs);
//   co_await retry(&connector);                  // or one co_await connector.run(stage)
//   auto connection = connector.take_outcome();  // for tunnel_loop()
//
// All of it happens on the tunnel's thread (tunnel_task.h), and none of it knows the bus.

#pragma once

#include "connect_attempt/attempt.h"
#include "connect_attempt/context.h"
#include "vayl_edge/tunnel_connection.h"

namespace vayl_edge {

struct Protocols {
  const edge_dialer::Dialer* primary;
  const edge_dialer::Dialer* secondary = nullptr;  // joins the race after a delay
};

struct ConnectorInputs {
  edge_dialer::Endpoints endpoints;
  ConnectionParameters parameters;
  connect_attempt::ConnectionAttemptContext context;  // has the preference of address families
  std::optional<daemon_status::ConnectingStatusUpdater> status;
  std::function<void(const edge_dialer::Endpoints&)> on_failed_run;  // may be empty
};

// Each run connects with post-quantum key agreement, without it, or first with and then without, as
// the settings allow. If that fails, it is repeated with each of the registration's spare keys, as
// the service may know the device by one of those.
class EdgeConnector final : public connect_attempt::ConnectAttempt {
 public:
  EdgeConnector(Protocols protocols, ConnectorInputs inputs);

  async::Task<std::expected<void, connect_attempt::AttemptFailure>> run(
      connect_attempt::ConnectAttemptStage stage) override;
  // Takes the result of the last run that has ended. Call it once for each run.
  TunnelConnection::Made take_outcome() { return std::move(outcome_); }

 private:
  using Made = TunnelConnection::Made;
  using Stage = connect_attempt::ConnectAttemptStage;

  async::Task<Made> connect_with_any_keys(Stage stage);
  async::Task<Made> connect_as_allowed(Stage stage);
  async::Task<Made> connect(Stage stage, bool use_post_quantum);
  async::Task<Made> connect_single(Stage stage, ConnectionParameters parameters);
  async::Task<Made> race_protocols(Stage stage, ConnectionParameters parameters);
  tunnel_protocol::Result<Search> search_for(const edge_dialer::Dialer* dialer, Stage stage,
                                             const ConnectionParameters& parameters) const;
  void record_protocol(const edge_dialer::Dialer& dialer) const;

  Protocols protocols_;
  ConnectorInputs inputs_;
  async::Duration secondary_delay_;
  Made outcome_;
};

}  // namespace vayl_edge
