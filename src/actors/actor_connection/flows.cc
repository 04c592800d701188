// Bringing a connection up and taking it down.

#include "actor_connection/exclusions.h"
#include "actor_connection/network_policy.h"
#include "actor_connection/run_loop.h"
#include "bus/send.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "network_info/same_network.h"
#include "product/service_addresses.h"
#include "settings/global_configuration.h"

namespace actor_connection {

using namespace std::chrono_literals;
using namespace daemon_status;

namespace {

// Dividing one duration by another gives a plain count, cut towards zero: 1.9 ms becomes 1.
std::int64_t in_milliseconds(async::Duration duration) { return duration / 1ms; }

// Whether a start that loses its network can fail in this way.
bool is_how_a_lost_network_shows(const ConnectionStartupFailure& failure) {
  // Other failures, such as a bound port, keep their own status even if the network has gone in
  // the meantime.
  return std::holds_alternative<HappyEyeballsFailed>(failure) ||
         std::holds_alternative<ConnectivityCheckFailed>(failure) ||
         std::holds_alternative<CaptivePortalTimedOut>(failure);
}

// Such a failure can make the retries wait until the port is free, as
// handle_connection_startup_failure decides.
bool is_about_a_port(const ConnectionStartupFailure& failure) {
  return std::holds_alternative<Port53Bound>(failure) ||
         std::holds_alternative<ProxyAddressBound>(failure);
}

// The firewall lets these through until the API's current addresses are known: the look-up needs
// them, and so does a request that is sent in the meantime.
std::vector<ip::Address> built_in_service_addresses() {
  std::vector<ip::Address> addresses(product::doh_addresses.begin(), product::doh_addresses.end());
  for (const auto& hosts : {product::consumer_api_addresses, product::organization_api_addresses,
                            product::fedramp_api_addresses})
    addresses.insert(addresses.end(), hosts.begin(), hosts.end());
  return addresses;
}

}  // namespace

// ---- Connecting ----

Task<> ConnectionRunLoop::connect_if_always_on() {
  if (!situation_.always_on()) co_return;
  // This attempt takes the place of whatever recheck is pending or running.
  recheck_.disarm();
  co_await recheck_.cancel();
  co_await connect_with_dns_restore_delay();
}

auto ConnectionRunLoop::connect_with_dns_restore_delay() -> Task<ConnectOutcome> {
  // The order matters: the DNS check may start the delay, which must not happen while
  // may_connect() refuses.
  if (!may_connect() || !dns_ready_for_connect_or_set_delay_timer())
    co_return ConnectOutcome::Skipped;
  co_return co_await connect_now_and_update_status();
}

bool ConnectionRunLoop::may_connect() const {
  if (shutting_down_) {
    LOG_DEBUG("connect requested while shutting down; ignoring");
    return false;
  }
  if (!host_->is_ready()) {
    LOG_DEBUG("connect requested before platform prerequisites are ready; skipping");
    return false;
  }
  return true;
}

// A connection that found the last one's DNS proxy among the network's resolvers would fall back to
// itself.
bool ConnectionRunLoop::dns_ready_for_connect_or_set_delay_timer() {
  // The deadline holds the state of the delay: `never` means that none is running, a future time
  // that one is, and a past time that it has run out. A repeated call does not prolong it: with a
  // delay of 5 s begun at 0 s, a call at 3 s is refused with 2 s remaining, and one at 5 s clears
  // the deadline and goes ahead, even if our own resolver is still listed.
  if (dns_restore_deadline_ == async::never) {
    if (!lists_own_resolver(situation_.network)) return true;
    LOG_INFO("Delaying connection initiation while system DNS settings restoration completes");
    dns_restore_deadline_ = async::after(dns_restore_delay);
    return false;
  }
  if (auto remaining = dns_restore_deadline_ - async::now(); remaining > 0s) {
    LOG_DEBUG("Continuing delay of connection initiation for DNS restoration, time remaining {} ms",
              in_milliseconds(remaining));
    return false;
  }
  LOG_DEBUG("DNS restoration delay has expired, will attempt to connect");
  dns_restore_deadline_ = async::never;
  return true;
}

auto ConnectionRunLoop::connect_now_and_update_status() -> Task<ConnectOutcome> {
  if (controller_.connected()) {
    LOG_DEBUG("connect requested while already connected; no-op");
    co_return ConnectOutcome::Skipped;
  }
  if (!may_connect()) co_return ConnectOutcome::Skipped;
  // A trusted network is no failure: the connection is taken down and the caller hears Skipped.
  // This goes before the emergency and registration checks, which would report Failed.
  if (trusted_network_reason(situation_)) {
    co_await disconnect(Derived{});
    co_return ConnectOutcome::Skipped;
  }
  const auto& emergency = situation_.settings->emergency_disconnect;
  switch (emergency_gate(situation_)) {
    case EmergencyGate::Open:
      break;
    case EmergencyGate::Overridden:
      LOG_WARN("Connecting despite an active emergency disconnect signal (admin override)")
          .with("emergency_disconnect", emergency);
      break;
    case EmergencyGate::Closed:
      LOG_WARN("Tried to connect despite an active emergency disconnect signal")
          .with("emergency_disconnect", emergency);
      co_return co_await fail_connect("NotAuthorized");
  }
  if (!situation_.registration.get_registration())
    co_return co_await fail_connect("MissingRegistration");

  co_await bus::send_update(ConnectionInProgress{});
  co_await stop_connection();
  // No connection is installed on rules that could not be loaded. The recheck is armed after
  // fail_connect, because the disconnect in there cancels rechecks.
  if (auto aligned = co_await align_firewall_after_stop(); !aligned) {
    co_await fail_connect("Firewall(" + aligned.error().to_text() + ")");
    if (situation_.always_on()) recheck_.arm(recheck_delay);
    co_return ConnectOutcome::Failed;
  }
  if (co_await install_connection()) co_return ConnectOutcome::Begun;
  // The old connection is gone by now, so the disconnect is here to publish a status that fits.
  LOG_ERROR("Controller rejected connection installation").with("error", "ControllerNotReady");
  co_await disconnect(Derived{});
  co_return ConnectOutcome::Failed;
}

// False when the controller still holds another.
Task<bool> ConnectionRunLoop::install_connection() {
  auto registration = situation_.registration.get_registration();
  // Reads what the last attempt has seen of a portal, so it must run before the context is
  // replaced below, and before the window is computed from portal_limit_.
  follow_portal();
  attempt_context_ = {};
  awaits_port_ = false;
  auto portal_window = portal_limit_.window(situation_);
  LOG_INFO("Installing connection").with("captive_portal_fw_until", portal_window);

  auto fixed_ips = calculate_fixed_fw_ips(situation_, co_await calculate_api_ip_exclusion());
  auto virtual_network = co_await virtual_network_.choose_for_attempt(registration);
  // A channel for each attempt keeps late reports of an earlier connection apart from those of
  // this one.
  auto statuses = async::unbounded_channel<ConnectionStatus>();
  ConnectionOrder order{
      .settings = situation_.settings,
      .registration = registration,
      .virtual_network = virtual_network,
      .network = network_info_channel_.subscribe(),
      .fixed_ips = fixed_ips,
      .split_config = calculate_active_split_config(situation_, fixed_ips),
      .split_tunnel_cache = split_tunnel_cache_,
      .connection_id_cache = uplink_memory_.connection_ids,
      .firewall = firewall_.commander(),
      .status = ConnectingStatusUpdater(std::move(statuses.sender)),
      .captive_portal_fw_until = portal_window,
      .captive_lock = firewall_.take_captive_lock(),
      .attempt_context = attempt_context_,
  };
  if (!controller_.set_connection(*host_, std::move(order))) co_return false;
  // Set only once the controller has accepted the order. After a refusal, both members keep their
  // earlier values.
  status_receiver_ = std::move(statuses.receiver);
  // Lets reconnect() tell whether the network is still the one on which this start began.
  network_at_start_ = situation_.network;
  co_return true;
}

// The text goes to the log alone. What is published follows from the situation, by way of Derived.
auto ConnectionRunLoop::fail_connect(std::string logged_error) -> Task<ConnectOutcome> {
  LOG_WARN("Connect failed; authoring disconnected status").with("error", logged_error);
  co_await disconnect(Derived{});
  co_return ConnectOutcome::Failed;
}

auto ConnectionRunLoop::reconnect(DisconnectReason reason) -> Task<ConnectOutcome> {
  // A change of connectivity keeps the count of failures and the pace of the rechecks. Any other
  // reason starts both afresh, so that the next attempt is logged in full and retried soon.
  if (reason.kind != DisconnectReason::ConnectivityChanged) {
    attempt_log_.begin_anew();
    recheck_.begin_anew();
  }
  recheck_.disarm();
  // Both this and the next value must be read before the disconnect, which ends the connection and
  // the state that they ask about.
  bool stays_down = !situation_.always_on() && !controller_.has_connection();
  const bool is_under_way =
      state() == State::DnsDelay && is_same_network(network_at_start_, situation_.network);
  // During the DNS delay on an unchanged network no connection has ended, so `reason` is not
  // published as the cause of an end.
  co_await disconnect(is_under_way ? status_while_waiting() : std::move(reason));
  if (stays_down) co_return ConnectOutcome::Skipped;
  co_return co_await connect_with_dns_restore_delay();
}

// Why the last connection has ended is published already, and stays true until the next begins: a
// user's access to the local network depends on it.
auto ConnectionRunLoop::status_while_waiting() const -> StatusAfterDisconnect {
  // Only a derived Manual gives way, and only to a Disconnected of whatever reason that is
  // published already. Other derived statuses are news and go out.
  DaemonStatus status = derived_daemon_status();
  bool is_told = status == DaemonStatus(Disconnected{Manual{}}) &&
                 std::holds_alternative<Disconnected>(current_status_);
  return is_told ? current_status_ : status;
}

void ConnectionRunLoop::follow_portal() {
  if (auto seen = attempt_context_.facts().captive_portal)
    portal_limit_.on_portal(*std::move(seen));
  portal_limit_.on_network(situation_.network);
}

void ConnectionRunLoop::forget_portal() {
  // Without this, the next follow_portal() would hand the old portal to portal_limit_ again.
  attempt_context_ = {};
  portal_limit_.begin_anew();
}

// ---- Disconnecting ----

Task<> ConnectionRunLoop::disconnect(StatusAfterDisconnect after) {
  // The order is fixed: first the recheck, which might act on the connection, then the connection,
  // then the rules, and the status last, so that whoever reads it finds the rest done. If the
  // firewall fails, that is logged and the status still goes out.
  co_await recheck_.cancel();
  co_await stop_connection();
  if (auto aligned = co_await align_firewall_after_stop(); !aligned)
    LOG_WARN("Unable to update firewall on disconnect").with("error", aligned.error());
  // A DaemonStatus is published as it stands, a DisconnectReason goes through the derivation
  // together with the situation, and Derived leaves the choice to the situation alone.
  if (auto* status = std::get_if<DaemonStatus>(&after)) {
    co_await publish_status(*status);
  } else if (auto* reason = std::get_if<DisconnectReason>(&after)) {
    co_await publish_status(derived_daemon_status(*reason));
  } else {
    co_await publish_status(derived_daemon_status());
  }
}

Task<> ConnectionRunLoop::stop_connection() {
  // Dropped before the stop, so that nothing the old connection still reports is taken for news.
  // Pending log flushes end here too, so they cannot hold up the stop.
  status_receiver_.reset();
  log_flushes_ = {};
  auto began = async::now();
  co_await controller_.stop();
  if (uplink_memory_.on_start_ended(situation_.network)) recheck_.begin_anew();
  LOG_INFO("Connection stopped").with("elapsed_ms", in_milliseconds(async::now() - began));
}

Task<> ConnectionRunLoop::handle_connection_startup_failure(ConnectionStartupFailure failure) {
  // The evidence is taken before the disconnect below changes the connection and the rules.
  if (std::holds_alternative<HappyEyeballsFailed>(failure))
    capture_path_evidence(snapshots::ConnectFailed{});
  async::Duration delay = retry_delay(failure);
  if (std::holds_alternative<VnetRejected>(failure))
    delay =
        co_await virtual_network_.handle_vnet_refusal(situation_.registration.get_registration());

  auto status = failure.status();
  attempt_log_.on_failure(status ? record::to_debug(*status) : "other");
  // Such a failure says little if the network has gone: the status is then dropped, and the
  // disconnect derives one, such as NoNetwork. If there is a network that does not work and the
  // time for its portal is over, the portal is named instead.
  if (is_how_a_lost_network_shows(failure)) {
    if (!situation_.has_network()) {
      status.reset();
    } else if (!recheck_.network_works() && portal_limit_.is_over(situation_)) {
      status = Unable{CaptivePortalTimedOut{}};  // as the next check would say
    }
  }
  // Must come before the disconnect, which aligns the firewall with situation_.settings, and
  // before can_listen(), which reads them too.
  if (lacks_extension(failure)) situation_.settings = stand_in_.begin_after_failure(failure);
  if (status) {
    co_await disconnect(*status);
  } else {
    // A start that will be repeated must not look as if somebody had switched it off.
    co_await disconnect(DisconnectReason{DisconnectReason::ConnectionRuntimeFailure,
                                         ConnectionRuntimeFailure::Tunnel});
  }
  if (!situation_.always_on()) co_return;
  // If the port is free again by now, the failure is retried like others. Otherwise the recheck
  // only looks at the port, and no attempt is made against a taken one.
  awaits_port_ = is_about_a_port(failure) && !host_->can_listen(*situation_.settings);
  if (awaits_port_) {
    recheck_.arm_check_only(recheck_delay);
  } else if (std::holds_alternative<VnetRejected>(failure)) {
    // The delay comes from the handling of the refusal and is used as it is, not as a failure that
    // lengthens the pauses.
    recheck_.arm(delay);
  } else {
    recheck_.arm_after_failure(delay);
  }
}

Task<> ConnectionRunLoop::handle_connection_runtime_failure(ConnectionRuntimeFailure failure) {
  LOG_DEBUG("Reconnecting on connection failure").with("failure", failure);
  capture_path_evidence(failure);
  async::Duration delay = 0s;
  // Only a refused virtual network can call for a pause. With any other failure the delay stays 0
  // s, and the next attempt begins at once below.
  if (failure == ConnectionRuntimeFailure::VnetRejected)
    delay =
        co_await virtual_network_.handle_vnet_refusal(situation_.registration.get_registration());

  recheck_.disarm();
  co_await disconnect(DisconnectReason{DisconnectReason::ConnectionRuntimeFailure, failure});
  if (!situation_.always_on()) co_return;
  if (delay > 0s) {
    recheck_.arm(delay);
  } else {
    co_await connect_with_dns_restore_delay();
  }
}

// The base rules stay until the firewall engine ends.
Task<> ConnectionRunLoop::begin_shutdown() {
  // Set before the first await, so that may_connect() refuses whatever asks for a connection while
  // the steps below are waiting.
  shutting_down_ = true;
  portal_search_.end();
  stand_in_.end();
  recheck_.disarm();
  dns_restore_deadline_ = async::never;
  co_await recheck_.cancel();
  co_await stop_connection();
  // Reset, not aligned, since no connection is to follow. A reconciliation that is owed counts as
  // done only if the reset has worked.
  if (auto reset = co_await firewall_.reset(); !reset) {
    LOG_WARN("Unable to reset firewall after stopping").with("error", reset.error());
  } else if (controller_.owes_firewall_reconciliation()) {
    controller_.complete_firewall_reconciliation();
  }
  co_await reconcile_packet_tunnel();
}

// ---- The firewall. Nothing leads here once the shutdown has begun. ----

Task<firewall::Result<>> ConnectionRunLoop::align_firewall(ConnectionRules rules) {
  SPAN_INFO_TO("actor_connection::firewall", span, "align_firewall")
      .with("connection_overrides", rules == ConnectionRules::Reset);
  LOG_INFO("Aligning firewall state");
  // Where no base firewall is wanted, switching it off is the whole alignment, and no address is
  // looked up.
  if (!wants_base_firewall(situation_)) co_return co_await firewall_.switch_off(rules);

  BaseFirewall::Wanted wanted{situation_, {}, std::nullopt};
  // A tunnel adds the split tunnel's exceptions with its routing plan. Without a tunnel, the base
  // rules need them: there is no connection, or one that has needed no firewall.
  if (!controller_.has_connection() || !firewall_.is_on())
    wanted.fallback_split = split_tunnel_cache_;
  // The look-up of the API's addresses takes seconds, in which nothing else may leave.
  if (!firewall_.is_on()) {
    wanted.api_ips = built_in_service_addresses();
    // Loaded twice when it was off: now with the built-in addresses, then with those found. If
    // this load fails, the look-up is not begun. `wanted` is not moved here, as the second load
    // needs it.
    CO_TRY(co_await firewall_.switch_on(wanted, rules));
  }
  // Consumers need these too. Their requests take the tunnel's routes, but must find a way when no
  // tunnel works, which may be because the service has another key by now.
  wanted.api_ips = co_await host_->routable_api_ips(situation_.settings);
  co_return co_await firewall_.switch_on(std::move(wanted), rules);
}

Task<firewall::Result<>> ConnectionRunLoop::align_firewall_after_stop() {
  if (!controller_.owes_firewall_reconciliation())
    co_return co_await align_firewall(ConnectionRules::Keep);
  co_await recheck_.cancel();
  // On an error this returns before the reconciliation is marked as done, so it stays owed and the
  // next stop tries again.
  CO_TRY(co_await align_firewall(ConnectionRules::Reset));
  controller_.complete_firewall_reconciliation();
  co_return {};
}

// Addresses of the device API that stay outside the tunnel. Consumers have none.
Task<std::vector<ip::Address>> ConnectionRunLoop::calculate_api_ip_exclusion() {
  if (!situation_.settings->organization) co_return {};
  co_return co_await host_->routable_api_ips(situation_.settings);
}

// ---- The status ----

DaemonStatus ConnectionRunLoop::derived_daemon_status(
    const std::optional<DisconnectReason>& reason) const {
  // While connected, the status came from the connection itself, so `reason` is ignored and
  // nothing is derived.
  if (controller_.connected()) return current_status_;
  if (controller_.has_connection()) return Connecting{InitializingSettings{}};
  return disconnected_reason(situation_, current_status_, reason);
}

Task<> ConnectionRunLoop::publish_status(DaemonStatus status) {
  if (status == current_status_) co_return;
  // Stored before the await, so that whoever reads the status during the sending sees the new one,
  // and an equal one is not sent twice.
  current_status_ = status;
  co_await bus::send_update(StatusChanged{std::move(status)});
}

}  // namespace actor_connection
