#pragma once

#include <variant>

#include "actor_connection/connection.h"
#include "async/spawn.h"

namespace actor_connection {

struct StartupCompleted {};
using DriveResult = std::variant<StartupCompleted, connection_errors::VaylStartupError,
                                 connection_errors::VaylRuntimeError>;

// Whether IPv6 has no room for a tunnel here. The next attempt prefers IPv4 then.
bool is_low_ipv6_path_mtu(const connection_errors::VaylError& failure);

// What failed attempts have shown about this network, for use by the next attempt.
struct LearntPreferences {
  edge::ProtocolRacePreference race = edge::ProtocolRacePreference::AsConfigured;
  edge::AddressFamilyPreference address_family =
      edge::AddressFamilyPreference::RejectLowIpv6PathMtu;
  std::uint64_t consecutive_connectivity_failures = 0;

  void record_success();
  void record_vayl_failure(const connection_errors::VaylError& failure,
                           const connect_attempt::AttemptFacts& attempt);
};

// Holds the one connection, and takes no other until the firewall is rid of this one's rules.
//
//   in            on                                it goes to
//   Disconnected  set_connection                    Connecting
//   Connecting    the start succeeds                Connected
//   Connecting    the start fails; stop             Pending (FirewallReconciliationPending)
//   Connected     a component fails                 Connected, until it is stopped
//   Connected     stop                              Pending
//   Pending       complete_firewall_reconciliation  Disconnected
//
// For the run loop only. The start is a task of its own: one that stood still while the loop
// handles something else could hold a lock that the handler waits for.
class VaylConnectionController {
 public:
  enum class State : std::uint8_t {
    Disconnected,
    FirewallReconciliationPending,
    Connecting,
    Connected,
  };

  // `learnt` outlives the controller. Nobody else changes it while a start runs.
  VaylConnectionController(firewall::FirewallCommander firewall, LearntPreferences& learnt)
      : firewall_(std::move(firewall)), learnt_(learnt) {}
  // Ends the connection forcefully, and has the firewall reset.
  ~VaylConnectionController();

  // False, and nothing is built, in any state but Disconnected.
  [[nodiscard]] bool set_connection(ConnectionHost& host, ConnectionOrder order);
  // Starts the connection with all changes that have arrived since set_connection. Completes when
  // the start has ended or a component has failed. Can be dropped by a select.
  async::Task<DriveResult> drive();
  async::Task<> stop();
  void complete_firewall_reconciliation();

  State state() const { return state_; }
  bool owes_firewall_reconciliation() const {
    return state_ == State::FirewallReconciliationPending;
  }
  bool has_connection() const { return state_ == State::Connecting || state_ == State::Connected; }
  // Null in any state but Connected.
  VaylConnectionType* connected() const {
    return state_ == State::Connected ? connection_.get() : nullptr;
  }

 private:
  struct Attempt {
    connect_attempt::ConnectionAttemptContext context;
    daemon_status::ConnectingStatusUpdater status;
    async::CancellationToken cancellation = {};
    async::TaskHandle<VaylConnectionType::Start> start = {};  // none before drive()
  };

  DriveResult on_start_ended(std::expected<VaylConnectionType::Start, async::TaskFailure> outcome);
  std::string_view summary() const;

  firewall::FirewallCommander firewall_;
  State state_ = State::Disconnected;
  LearntPreferences& learnt_;
  std::unique_ptr<VaylConnectionType> connection_;  // while Connecting or Connected
  std::optional<Attempt> attempt_;                  // while Connecting
};

std::string_view to_text(VaylConnectionController::State state);

}  // namespace actor_connection
