#include "actor_connection/controller.h"

#include "events/log.h"
#include "text/enum_table.h"

namespace actor_connection {

using async::Task;
using connect_attempt::AttemptFacts;
using connection_errors::VaylError;
using connection_errors::VaylRuntimeError;
using connection_errors::VaylStartupError;
using edge::ProtocolRacePreference;

namespace {

constexpr std::uint64_t failures_until_swap = 2;

}  // namespace

bool is_low_ipv6_path_mtu(const VaylError& failure) {
  auto* startup = std::get_if<VaylStartupError>(&failure);
  if (startup && startup->kind != VaylStartupError::TunnelInitializationError) return false;
  auto* error = failure.tunnel_error();
  return error && error->kind == tunnel_protocol::TunnelConnectionError::Ipv6PathMtuTooLow;
}

void LearntPreferences::record_success() {
  if (race == ProtocolRacePreference::AsConfigured) consecutive_connectivity_failures = 0;
}

// Some networks let the handshake of QUIC pass and then drop its packets. HTTP/3 wins every race
// there, and carries nothing.
void LearntPreferences::record_vayl_failure(const VaylError& failure, const AttemptFacts& attempt) {
  if (is_low_ipv6_path_mtu(failure)) {
    LOG_INFO("Preferring IPv4 until the network changes");
    address_family = edge::AddressFamilyPreference::PreferIpv4;
    return;
  }
  auto* startup = std::get_if<VaylStartupError>(&failure);
  if (!startup) return;
  bool counts = startup->kind == VaylStartupError::FailedConnectivityCheck &&
                attempt.last_tunnel_protocol == vayl_stats::TunnelConnectionProtocol::Http3 &&
                attempt.protocol_race_preference == ProtocolRacePreference::AsConfigured;
  consecutive_connectivity_failures = counts ? consecutive_connectivity_failures + 1 : 0;
  race = consecutive_connectivity_failures >= failures_until_swap
             ? ProtocolRacePreference::SwapPrimaryAndSecondary
             : ProtocolRacePreference::AsConfigured;
}

VaylConnectionController::~VaylConnectionController() {
  LOG_DEBUG("Forcefully stopping VaylConnection")
      .with("state", summary())
      .with("connection", state_);
  if (state_ == State::Disconnected) return;
  if (state_ == State::Connected) LOG_INFO("Aborting connection on bail");
  if (state_ == State::Connecting) LOG_INFO("Aborting connection in progress on bail");
  attempt_.reset();
  connection_.reset();
  firewall::FirewallTransactionBuilder().reset().fire_and_forget(firewall_);
}

bool VaylConnectionController::set_connection(ConnectionHost& host, ConnectionOrder order) {
  LOG_DEBUG("Setting VaylConnection").with("current_state", summary());
  if (state_ != State::Disconnected) {
    LOG_ERROR("Refusing to install a connection before cleanup completes")
        .with("connection", state_);
    return false;
  }
  order.attempt_context.set(&AttemptFacts::protocol_race_preference, learnt_.race);
  order.attempt_context.set(&AttemptFacts::address_family_preference, learnt_.address_family);
  attempt_ = Attempt{order.attempt_context, order.status};
  connection_ = host.build(std::move(order));
  state_ = State::Connecting;
  return true;
}

Task<DriveResult> VaylConnectionController::drive() {
  if (!has_connection()) co_await async::sleep_until(async::never);
  if (state_ == State::Connecting) {
    auto& start = attempt_->start;
    if (!start)
      start = async::spawn("connection start", connection_->start(attempt_->cancellation));
    co_return on_start_ended(co_await start.wait());
  }

  VaylRuntimeError error = co_await connection_->get_next_task_map_error();
  LOG_WARN("Connection experienced error").with("error", error);
  learnt_.record_vayl_failure(error, {});
  co_return error;
}

DriveResult VaylConnectionController::on_start_ended(
    std::expected<VaylConnectionType::Start, async::TaskFailure> outcome) {
  Attempt attempt = *std::exchange(attempt_, std::nullopt);
  // Only stop() cancels, and takes the outcome itself.
  auto started = outcome ? std::move(*outcome).value()
                         : std::unexpected(VaylStartupError::io(
                               error::IoError(error::IoKind::other, outcome.error().to_text()),
                               "starting the connection"));
  if (!started) {
    LOG_WARN("Connection failed to start").with("error", started.error());
    learnt_.record_vayl_failure(started.error(), attempt.context.facts());
    connection_.reset();
    state_ = State::FirewallReconciliationPending;
    return std::move(started.error());
  }
  LOG_DEBUG("self.vayl future resolved");
  learnt_.record_success();
  auto source = connection_->tunnel_local_endpoint();
  attempt.status.connected(source ? source : connection_->proxy_local_endpoint());
  state_ = State::Connected;
  return StartupCompleted{};
}

Task<> VaylConnectionController::stop() {
  LOG_DEBUG("Stopping VaylConnection").with("state", summary()).with("connection", state_);
  if (state_ == State::Disconnected) {
    LOG_DEBUG("Already disconnected, aborting stop");
    co_return;
  }
  bool is_running = std::exchange(state_, State::FirewallReconciliationPending) == State::Connected;
  if (attempt_ && attempt_->start) {
    attempt_->cancellation.cancel();
    auto outcome = co_await attempt_->start.wait();
    is_running = outcome && *outcome && **outcome;  // it had just got through
  }
  attempt_.reset();
  if (is_running) co_await connection_->stop();
  connection_.reset();
}

void VaylConnectionController::complete_firewall_reconciliation() {
  if (state_ == State::FirewallReconciliationPending) {
    state_ = State::Disconnected;
  } else {
    LOG_ERROR("Tried to complete a firewall reset from an invalid controller state")
        .with("connection", state_);
  }
}

std::string_view VaylConnectionController::summary() const {
  return to_text(has_connection() ? state_ : State::Disconnected);
}

std::string_view to_text(VaylConnectionController::State state) {
  constexpr text::EnumTable<VaylConnectionController::State> names{
      {"Disconnected", "FirewallReconciliationPending", "Connecting", "Connected"}};
  return names[state];
}

}  // namespace actor_connection
