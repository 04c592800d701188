#include "actor_device_state/collector.h"

#include <algorithm>

#include "async/blocking.h"
#include "bus/send.h"
#include "connection_requests/requests.h"
#include "daemon_status/messages.h"
#include "device_info/protection.h"
#include "network_info/messages.h"
#include "platform/user_activity.h"
#include "power/battery.h"
#include "qz_ntp_client/clock.h"
#include "settings/global_configuration.h"

namespace actor_device_state {

using api_uploads::DeviceStateBuilder;
using api_uploads::InterfaceInfo;
using api_uploads::IpInfo;
using async::Task;
using network_info::Interface;
using network_info::NetworkInfo;

namespace {

std::optional<machine::BatteryInfo> read_battery() {
  return power::battery().transform([](const power::Battery& found) {
    return machine::BatteryInfo{.battery_pct = found.charge,
                                .battery_cycles = found.cycles,
                                .battery_charging = found.is_charging};
  });
}

api_uploads::ExperimentalExtra read_activity() {
  using enum api_uploads::LockState;
  api_uploads::ExperimentalExtra activity{.wake_state = machine::WakeState::Awake};
  if (auto is_locked = platform::is_screen_locked())
    activity.lock_state = *is_locked ? Locked : Unlocked;
  if (auto time = platform::idle_time())
    activity.idle_seconds = static_cast<std::uint64_t>(time->count());
  return activity;
}

std::optional<api_uploads::InterfaceType> type_of(const Interface& interface) {
  if (const auto* wifi = std::get_if<machine::WiFi>(&interface.kind))
    return api_uploads::WiFi{wifi->ssid, interface.get_signal_strength()};
  if (std::holds_alternative<machine::Ethernet>(interface.kind)) return api_uploads::Ethernet();
  if (std::holds_alternative<machine::Cellular>(interface.kind)) return api_uploads::Cellular();
  return std::nullopt;
}

// An interface with addresses of both families stands twice in the network's information, and once
// here. Blocks.
std::vector<InterfaceInfo> describe_interfaces(const NetworkInfo& network,
                                               const std::map<std::string, load::Traffic>& rates) {
  std::vector<InterfaceInfo> described;
  auto entry_of = [&](const Interface& interface) -> InterfaceInfo& {
    auto known = std::ranges::find(described, interface.name, &InterfaceInfo::name);
    if (known != described.end()) return *known;
    InterfaceInfo& entry =
        described.emplace_back(InterfaceInfo{.name = interface.name, .type = type_of(interface)});
    if (auto rate = rates.find(interface.name); rate != rates.end()) {
      entry.network_sent_bps = 8 * rate->second.out;
      entry.network_rcvd_bps = 8 * rate->second.in;
    }
    return entry;
  };
  auto address_of = [](const Interface& interface) {
    return IpInfo{interface.addr, static_cast<std::uint8_t>(interface.network.prefix())};
  };
  auto gateway_of = [](const Interface& interface) {
    return interface.gateway.transform(
        [](const ip::Address& address) { return IpInfo{.address = address}; });
  };
  for (const Interface& interface : network.v4_ifaces) {
    InterfaceInfo& entry = entry_of(interface);
    entry.device_ipv4 = address_of(interface);
    entry.gateway_ipv4 = gateway_of(interface);
  }
  for (const Interface& interface : network.v6_ifaces) {
    InterfaceInfo& entry = entry_of(interface);
    entry.device_ipv6 = address_of(interface);
    entry.gateway_ipv6 = gateway_of(interface);
  }
  return described;
}

// Of the primary interface, while that is Wi-Fi. Blocks.
std::optional<machine::WifiSignal> read_wifi_signal(const NetworkInfo& network) {
  const auto& interfaces = network.v4_ifaces.empty() ? network.v6_ifaces : network.v4_ifaces;
  if (interfaces.empty() || !std::holds_alternative<machine::WiFi>(interfaces.front().kind))
    return std::nullopt;
  return interfaces.front().get_signal_strength().transform(
      [](int strength) { return machine::WifiSignal{.strength_dbm = strength}; });
}

api_uploads::SystemInfo system_info(const load_meter::Usage& usage) {
  return {.cpu_pct = usage.system.cpu_pct,
          .cpu_pct_by_app = usage.system.cpu_pct_by_app,
          .ram_used_pct = usage.system.ram_used_pct,
          .ram_used_pct_by_app = usage.system.ram_used_pct_by_app,
          .ram_available_kb = usage.ram_available_kb,
          .disk_usage_pct = usage.system.disk_used_pct,
          .disk_read_bps = usage.disk_rate.in,
          .disk_write_bps = usage.disk_rate.out};
}

}  // namespace

Task<machine::SystemLoad> collect_system_load(load_meter::LoadMeter meter) {
  machine::SystemLoad load = (co_await meter.measure()).system;
  auto network = co_await bus::ask(network_info::GetNetworkInfo{});
  co_return co_await async::blocking([load, network = std::move(network)]() mutable {
    load.battery = read_battery();
    if (network) load.wifi_signal = read_wifi_signal(*network);
    return std::move(load);
  });
}

Task<DeviceStateBuilder> collect_device_state(KnownState known, load_meter::LoadMeter meter) {
  const load_meter::Usage usage = co_await meter.measure();
  DeviceStateBuilder state{.gf_session_ctx = std::move(known.session),
                           .timestamp = qz_ntp_client::utc_now(),
                           .settings = std::move(known.settings),
                           .vayl_metal = "none",
                           .vayl_colo = "none",
                           .tunnel_stats = std::move(known.tunnel_stats),
                           .system_info = system_info(usage)};
  state.system_info.profile_id = state.settings->profile_id;

  if (auto status = co_await bus::ask(daemon_status::GetDaemonStatus{}))
    state.status = *std::move(status);
  auto connection = co_await bus::ask(connection_requests::GetVaylConnectionInfo{});
  if (connection && *connection) {
    state.stats = std::move((*connection)->stats);
    if (state.stats) state.tunnel_type = state.stats->protocol;
    if (const auto& landing = (*connection)->metal_info) {
      state.vayl_metal = landing->metal;
      state.vayl_colo = landing->colo;
    }
  }
  state.firewalls = {.system = co_await device_info::is_packet_filter_enabled(),
                     .application = co_await device_info::is_application_firewall_enabled()};
  auto network = co_await bus::ask(network_info::GetNetworkInfo{});

  co_return co_await async::blocking(
      [state, network = std::move(network), rates = usage.network_rate]() mutable {
        if (network) state.interfaces = describe_interfaces(*network, rates);
        state.battery = read_battery();
        if (state.settings->collect_device_active_state)
          state.system_info.experimental_extra = read_activity();
        return std::move(state);
      });
}

}  // namespace actor_device_state
