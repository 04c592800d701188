// What the updates and commands of other actors mean for the connection.

#include <algorithm>

#include "actor_connection/network_policy.h"
#include "actor_connection/run_loop.h"
#include "bus/send.h"
#include "events/log.h"
#include "network_info/same_network.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "text/enum_table.h"
#include "vayl_ipc/broadcast.h"

namespace actor_connection {

using namespace std::chrono_literals;
using namespace daemon_status;
using vayl_ipc::BroadcastTransientUpdate;

namespace {

constexpr auto longest_wake_check = 3s;
constexpr auto between_path_evidence = 720s;

}  // namespace

// ---- Settings ----

Task<> ConnectionRunLoop::on_settings_changed(settings_manager::SettingsChanged update) {
  const bool loses_daemon_tunnel = controller_.has_connection() &&
                                   !uses_network_extension(*situation_.settings) &&
                                   uses_network_extension(*update.configuration);
  auto previous = std::exchange(situation_.settings, stand_in_.follow(update.configuration));
  if (loses_daemon_tunnel) situation_.settings = stand_in_.begin_before_change();
  const auto& current = *update.configuration;
  if (settings::invalidates_dynamic_split_tunnel_cache(*previous, current))
    invalidate_dynamic_split_tunnel_cache(CacheInvalidationReason::SettingsChanged);
  co_await reapply_firewall_and_reconnect(SettingsReplaced{previous});

  if (previous->qlog_log_until != current.qlog_log_until)
    co_await qlog_.follow(current.qlog_log_until);
}

Task<> ConnectionRunLoop::reapply_firewall_and_reconnect(PolicyChange change) {
  const auto* replaced = std::get_if<SettingsReplaced>(&change);
  const bool always_on = situation_.always_on();
  const bool has_connection = controller_.has_connection();
  const bool is_outdated =
      replaced && settings::requires_restart(*replaced->previous, *situation_.settings);
  // A connection that is about to end keeps the firewall as it is. The new base rules without its
  // successor's split tunnel would open what both policies protect. One that did without a firewall
  // leaves nothing to keep.
  const bool keeps_firewall = is_outdated && has_connection && firewall_.is_on();
  const bool is_aligned = keeps_firewall || co_await align_firewall(ConnectionRules::Keep);
  const bool restart = is_outdated || !is_aligned;
  const bool connection_stays = !restart && has_connection && always_on;
  if (replaced && !connection_stays) review_session_affinity(*replaced->previous);
  if (!restart) LOG_DEBUG("reapply_firewall_and_reconnect: no restart required");

  if (always_on && restart) {
    LOG_DEBUG("Reconnecting on policy change");
    co_await reconnect({.kind = DisconnectReason::PolicyChanged,
                        .previous = replaced ? replaced->previous : nullptr,
                        .current = situation_.settings});
  } else if (always_on) {
    if (!has_connection) co_await reconnect({DisconnectReason::PolicyAlignment});
  } else {
    const bool was_always_on = replaced && settings::is_switched_on(*replaced->previous);
    co_await stay_down(restart         ? WhyDown::PolicyChanged
                       : was_always_on ? WhyDown::SwitchedOff
                                       : WhyDown::AsBefore);
  }
}

Task<> ConnectionRunLoop::stay_down(WhyDown why) {
  // Cancels a delayed connect, which would start without the base firewall.
  dns_restore_deadline_ = async::never;
  recheck_.disarm();
  co_await recheck_.cancel();
  forget_portal();
  if (why == WhyDown::AsBefore && !controller_.has_connection()) co_return;

  DaemonStatus status = disconnected_reason(situation_, current_status_, std::nullopt);
  if (why == WhyDown::PolicyChanged) {
    LOG_INFO("Disconnecting after policy change").with("disconnected_reason", status);
    co_await disconnect(status);
  } else if (controller_.has_connection()) {
    LOG_INFO("Disconnecting after always_on change").with("disconnected_reason", status);
    co_await disconnect(status);
  } else {
    LOG_INFO("Updating status after always_on change")
        .with("disconnected_reason", status)
        .with("always_on", false);
    co_await publish_status(status);
  }
}

void ConnectionRunLoop::review_session_affinity(const settings::GlobalConfiguration& previous) {
  const auto& current = *situation_.settings;
  if (previous.config_name != current.config_name) {
    discard_session_affinity(CacheInvalidationReason::ConfigurationSwitched);
  } else if (settings::select_vayl_endpoints(previous) !=
             settings::select_vayl_endpoints(current)) {
    discard_session_affinity(CacheInvalidationReason::TunnelEndpointsChanged);
  }
}

Task<> ConnectionRunLoop::on_admin_override_changed(settings_manager::AdminOverrideChanged update) {
  situation_.admin_override_until = update.until;
  if (emergency_gate(situation_) == EmergencyGate::Closed && controller_.has_connection()) {
    LOG_INFO("Disconnecting after admin override ended");
    co_await disconnect(Derived{});
  } else {
    co_await publish_status(derived_daemon_status());
  }
}

// ---- The registration ----

Task<> ConnectionRunLoop::on_registration_changed(registration::RegistrationChanged update) {
  auto before = std::exchange(situation_.registration, update.state).get_registration();
  auto now = update.state.get_registration();
  bool has_both = before && now;
  bool has_none = !before && !now;

  if (!has_none && (!has_both || before->config.registration_id != now->config.registration_id)) {
    virtual_network_.on_another_registration();
    invalidate_dynamic_split_tunnel_cache(CacheInvalidationReason::RegistrationChanged);
  }
  if (has_none && firewall_.is_on() == wants_base_firewall(situation_)) {
    co_await publish_status(derived_daemon_status());
  } else if (has_none) {
    co_await disconnect(Derived{});  // which also brings the base firewall in line
  } else if (!has_both || *before != *now) {
    co_await disconnect(Derived{});
    co_await reapply_firewall_and_reconnect(RegistrationReplaced{});
  }
  if (std::holds_alternative<registration::NewInProgress>(update.state) ||
      std::holds_alternative<registration::RefreshInProgress>(update.state))
    co_await bus::send(BroadcastTransientUpdate{vayl_ipc::update::RegistrationInProgress{}});
}

Task<> ConnectionRunLoop::on_vnet_changed(registration::VnetChanged update) {
  auto registration = situation_.registration.get_registration();
  if (virtual_network_.on_vnet_changed(update, registration.get(), controller_.has_connection())) {
    LOG_DEBUG("Reconnecting on virtual network change")
        .with("virtual_network", update.announcement.virtual_network)
        .with("user_selection", update.user_selection);
    invalidate_dynamic_split_tunnel_cache(CacheInvalidationReason::NetworkChanged);
    co_await reconnect({DisconnectReason::NetworkChanged});
  }
  if (update.user_selection) {
    co_await bus::send(BroadcastTransientUpdate{
        vayl_ipc::update::VirtualNetworkChanged{update.user_selection->to_text()}});
  }
}

// ---- The network ----
//
// Every change is noted at once. When the connection follows depends on the actor's state:
//
//   Connecting   when the start has ended: catch_up_with_network(). Before that,
//                respond_while_connecting() only gives up a start that is in vain.
//   any other    at once: respond_to()

Task<> ConnectionRunLoop::on_network_info_changed(network_info::NetworkInfoChanged update) {
  LOG_DEBUG("Handling network status change")
      .with("old_info", situation_.network.to_line())
      .with("new_info", update.info().to_line())
      .with("changes", update.changes);
  bool had_network = situation_.has_primary_interface();
  const bool is_elsewhere = is_another_uplink(update.changes);
  situation_.network = update.info();
  // A start follows the network too: it waits until the system shows the daemon's resolvers.
  network_info_channel_.send(update.info());
  if (outdates_split_tunnel_cache(update.changes, *situation_.settings))
    invalidate_dynamic_split_tunnel_cache(CacheInvalidationReason::NetworkChanged);
  // The firewall does not wait for the end of a start, which may take long: an interface that was
  // allowed may be the way out by now.
  if (update.changes.contains(
          network_info::NetworkChangeDisposition::NonPrimaryInterfacesChanged) &&
      situation_.settings->firewall_scope == settings::FirewallScope::DefaultRouteInterfaces)
    firewall_.allow_non_primary_interfaces(update.info());

  follow_portal();
  const bool has_found_network = !had_network && situation_.has_primary_interface();
  if (state() == State::Connecting) {
    if (has_found_network) firewall_.on_network_found();
    co_await respond_while_connecting(std::move(update.changes));
  } else {
    if (state() == State::Retry && is_elsewhere) {
      recheck_.begin_anew();
      recheck_.arm(recheck_delay);
    }
    co_await respond_to(std::move(update.changes));
  }
}

Task<> ConnectionRunLoop::respond_while_connecting(network_info::NetworkChanges changes) {
  LOG_DEBUG("VAYL is connecting, skipping respond_to_network_changes");
  if (is_another_uplink(changes)) uplink_memory_.forget_after_start();
  // If the firewall is open for the login to a portal, it must not stay open in another network.
  auto portal = attempt_context_.facts().captive_portal;
  const bool has_left_portal = portal && !is_same_network(portal->network, situation_.network);
  if (has_left_portal)
    invalidate_dynamic_split_tunnel_cache(CacheInvalidationReason::NetworkChanged);
  // A trusted network may bar the way to the edge, and the start would go on for ever behind the
  // firewall.
  if (has_left_portal || trusted_network_reason(situation_))
    co_await reconnect({DisconnectReason::NetworkChanged});
}

// A start goes on while the network changes, and has been made for the one in which it began.
Task<> ConnectionRunLoop::catch_up_with_network() {
  uplink_memory_.on_start_ended(situation_.network);
  auto missed = network_info::classify_changes(network_at_start_, situation_.network);
  if (missed.empty()) co_return;
  // Without a tunnel the connection is tied to no interface: it only has to learn the resolvers.
  VaylConnectionType* connection = controller_.connected();
  if (!connection->tunnel_name()) co_return connection->reapply_dns_and_fallbacks(missed);
  co_await respond_to(std::move(missed));
}

Task<> ConnectionRunLoop::respond_to(network_info::NetworkChanges changes) {
  VaylConnectionType* connection = controller_.connected();
  // A connection to the edge notices a portal by itself. A resolver that the portal bars only falls
  // silent.
  const auto mode = situation_.settings->operation_mode;
  const bool is_only_dns = proxies_dns(mode) && !has_tunnel(mode);
  Standing standing{.is_connected = connection && !is_only_dns,
                    .awaits_dns_restore = state() == State::DnsDelay};
  if (connection) {
    auto tunnel = connection->tunnel_name();
    if (tunnel && has_primary_named(changes.to, *tunnel)) co_return;  // the tunnel's own doing
    standing.tunnel_source = connection->tunnel_local_endpoint();
    standing.is_outdated = connection->is_outdated_by(changes.to);
  }
  if (is_another_uplink(changes)) uplink_memory_.forget(situation_.network);

  switch (respond_to_network_changes(changes, *situation_.settings, standing)) {
    case NetworkResponse::Nothing:
      break;
    case NetworkResponse::Reconnect:
      LOG_DEBUG("Reconnecting on network change");
      invalidate_dynamic_split_tunnel_cache(CacheInvalidationReason::NetworkChanged);
      co_await reconnect({DisconnectReason::NetworkChanged});
      break;
    case NetworkResponse::EndDnsRestoreDelay: {
      auto left = std::exchange(dns_restore_deadline_, async::never) - async::now();
      LOG_DEBUG("Reconnecting after DNS system settings delay {}ms",
                (dns_restore_delay - std::max<async::Duration>(left, 0s)) / 1ms);
      // Publishes no new reason. The status still says why the last connection ended, and the
      // user's access to the local network depends on that.
      co_await connect_if_always_on();
      break;
    }
    case NetworkResponse::ReapplyDns:
      if (connection) {
        connection->reapply_dns_and_fallbacks(changes);
      } else if (lists_own_resolver(changes.to)) {
        LOG_WARN("Disconnected but new network info contains VAYL DNS servers")
            .with("servers", changes.to.all_dns_servers());
      }
      break;
  }
}

Task<> ConnectionRunLoop::on_power_status_changed(network_info::PowerStatusChanged update) {
  LOG_DEBUG("Handling power status change").with("new_power_status", update.status);
  if (update.status == machine::PowerStatus::Wakeup) {
    LOG_INFO("Wake event received").with("always_on", situation_.always_on());
    const settings::EndTime& lan_access = situation_.settings->lan_access_time;
    if (!lan_access.is_none() && lan_access.expired()) {
      LOG_DEBUG("Access to the local network has expired; its end makes the connection anew");
    } else if (situation_.always_on()) {
      co_await reconnect_if_lost_in_sleep();
    } else {
      LOG_DEBUG("Skipping wake reconnect: always_on is disabled");
    }
  }
  situation_.power_status = update.status;
}

// A start from before the sleep counts as lost.
Task<> ConnectionRunLoop::reconnect_if_lost_in_sleep() {
  std::expected<bool, async::TimedOut> works = false;
  if (auto* connection = controller_.connected())
    works = co_await async::timeout(longest_wake_check, connection->validate_connectivity());
  if (works.value_or(false)) {
    LOG_DEBUG("Connectivity checks succeeded. Reconnect not required.");
    co_return;
  }
  LOG_DEBUG("Reconnecting on Wakeup. {}.",
            works ? "Connectivity checks failed" : "Connectivity checks timed out after 3s");
  recheck_.begin_anew();
  co_await reconnect({DisconnectReason::ConnectivityChanged});
}

Task<> ConnectionRunLoop::on_network_health_changed(NetworkHealthChanged update) {
  network_health_ = update.state;
  if (auto* degraded = std::get_if<NetworkDegraded>(&update.state))
    capture_path_evidence(*degraded);
  if (auto* connected = std::get_if<Connected>(&current_status_))
    co_await publish_status(Connected{network_health_, connected->edge_connection_source_ip});
}

// ---- Commands ----

Task<> ConnectionRunLoop::on_disconnect(Disconnect command) {
  co_await disconnect(std::visit([](auto status) { return DaemonStatus(status); }, command.status));
}

Task<> ConnectionRunLoop::on_reconnect(Reconnect) {
  co_await reconnect({DisconnectReason::ReconnectRequested});
}

Task<> ConnectionRunLoop::on_restart(Restart) {
  if (controller_.has_connection()) {
    co_await reconnect({DisconnectReason::ReconnectRequested});
  } else {
    co_await connect_if_always_on();
  }
}

Task<> ConnectionRunLoop::on_connect(Connect) {
  stand_in_.hasten();
  if (controller_.has_connection()) {
    // Somebody who asks for the connection does not wait for the end of a long pause.
    const bool pauses = state() == State::Connecting && attempt_context_.facts().is_pausing;
    if (pauses) co_await reconnect({DisconnectReason::ReconnectRequested});
    co_return;
  }
  attempt_log_.begin_anew();
  recheck_.begin_anew();
  forget_portal();
  co_await connect_if_always_on();
}

// ---- What outlasts a connection. One that runs keeps the caches that it was given. ----

std::string_view to_text(ConnectionRunLoop::CacheInvalidationReason reason) {
  constexpr text::EnumTable<ConnectionRunLoop::CacheInvalidationReason> names{
      {"SettingsChanged", "RegistrationChanged", "NetworkChanged", "FreshMetalReconnect",
       "ConfigurationSwitched", "TunnelEndpointsChanged"}};
  return names[reason];
}

void ConnectionRunLoop::invalidate_dynamic_split_tunnel_cache(CacheInvalidationReason reason) {
  split_tunnel_cache_ = split_tunnel::DynamicSplitTunnelCache();
  LOG_DEBUG("Invalidated dynamic split-tunnel cache").with("reason", reason);
}

void ConnectionRunLoop::discard_session_affinity(CacheInvalidationReason reason) {
  uplink_memory_.connection_ids = edge_dialer::ConnectionIdCache();
  LOG_DEBUG("Discarded session affinity").with("reason", reason);
}

void ConnectionRunLoop::capture_path_evidence(snapshots::PathEvidenceTrigger trigger) {
  const auto& settings = *situation_.settings;
  auto addresses = settings.anycast_split_ips.excludes(settings.organization);
  if (addresses.empty()) return;
  if (last_path_evidence_ && async::now() < *last_path_evidence_ + between_path_evidence) return;
  last_path_evidence_ = async::now();
  snapshots::enqueue(snapshots::PathEvidence{std::move(addresses), trigger});
}

}  // namespace actor_connection
