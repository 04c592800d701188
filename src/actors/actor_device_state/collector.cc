/*
 * Puts together two reports on the device: a short one on its load and a full one on its state.
 * Both measure the load first, then ask other actors over the bus, and leave readings such as
 * battery and Wi-Fi to one blocking step at the end, because those can hold up their thread. The
 * full report also asks the edge for the public addresses, based on the same network information
 * that the interfaces are later described from. An answer that does not come leaves its fields as
 * they were.
 */
#include "actor_device_state/collector.h"

#include <algorithm>

#include "async/blocking.h"
#include "bus/send.h"
#include "connection_requests/requests.h"
#include "connectivity_check/trace.h"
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

// The connection actor may be busy with ending a connection. Without its answer the report would
// call the device disconnected.
constexpr auto connection_patience = std::chrono::seconds(15);

std::optional<machine::BatteryInfo> read_battery() {
  // Without a battery the optional stays empty, so no charge is made up.
  return power::battery().transform([](const power::Battery& found) {
    return machine::BatteryInfo{.battery_pct = found.charge,
                                .battery_cycles = found.cycles,
                                .battery_charging = found.is_charging};
  });
}

api_uploads::ExperimentalExtra read_activity() {
  using enum api_uploads::LockState;
  api_uploads::ExperimentalExtra activity{.wake_state = machine::WakeState::Awake};
  // An unknown lock state or idle time is not assigned, rather than reported as unlocked or zero.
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
  // An interface of another kind is still reported, only without a type.
  return std::nullopt;
}

// The Mac's addresses as the edge sees them beside the tunnel, if the family has a default route.
struct PublicAddresses {
  std::optional<ip::Address> v4;
  std::optional<ip::Address> v6;
};

Task<PublicAddresses> find_public_addresses(FindPublicAddress find, NetworkInfo network,
                                            settings::AnycastSplitIps anycast) {
  std::vector<ip::Address> edge = std::move(anycast.always_exclude);
  // Without configured addresses the built-in ones are asked.
  if (edge.empty()) edge = settings::AnycastSplitIps::gf_hardcoded_excludes();
  // Moves the IPv4 addresses to the front and returns the rest: {v4 a, v6 b, v4 c} becomes {a, c}
  // and {b}. The rest has to be copied before erase() cuts it off.
  const auto others = std::ranges::stable_partition(edge, &ip::Address::is_v4);
  const std::vector<ip::Address> edge_v6(others.begin(), others.end());
  edge.erase(others.begin(), others.end());

  PublicAddresses found;
  // An address is only looked for if its family has an interface. describe_interfaces() counts on
  // that when it takes front() of the family's list.
  if (!network.v4_ifaces.empty() && !edge.empty()) found.v4 = co_await find(edge);
  if (!network.v6_ifaces.empty() && !edge_v6.empty()) found.v6 = co_await find(edge_v6);
  co_return found;
}

// An interface with addresses of both families stands twice in the network's information, and once
// here. Blocks.
std::vector<InterfaceInfo> describe_interfaces(const NetworkInfo& network,
                                               const std::map<std::string, load::Traffic>& rates,
                                               const PublicAddresses& public_addresses) {
  std::vector<InterfaceInfo> described;
  // The reference points into the vector, and a later call may move the elements, so it must be
  // used before the next call.
  auto entry_of = [&](const Interface& interface) -> InterfaceInfo& {
    auto known = std::ranges::find(described, interface.name, &InterfaceInfo::name);
    if (known != described.end()) return *known;
    InterfaceInfo& entry =
        described.emplace_back(InterfaceInfo{.name = interface.name, .type = type_of(interface)});
    if (auto rate = rates.find(interface.name); rate != rates.end()) {
      // Turns bytes into bits: 1,000 bytes a second are reported as 8,000.
      entry.network_sent_bps = 8 * rate->second.out;
      entry.network_rcvd_bps = 8 * rate->second.in;
    }
    return entry;
  };
  auto address_of = [](const Interface& interface) {
    // A prefix is at most 128, so it fits into eight bits.
    return IpInfo{interface.addr, static_cast<std::uint8_t>(interface.network.prefix())};
  };
  auto gateway_of = [](const Interface& interface) {
    return interface.gateway.transform(
        [](const ip::Address& address) { return IpInfo{.address = address}; });
  };
  // An interface in both lists, say en0, gets its entry here; the IPv6 loop finds it by name and
  // adds to it. One with IPv6 alone is appended after these.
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
  // The first interface of a family is the one that its traffic takes.
  if (const auto& address = public_addresses.v4)
    entry_of(network.v4_ifaces.front()).isp_ipv4 = IpInfo{.address = *address};
  // The loops above have made the entry already, so this only finds it.
  if (const auto& address = public_addresses.v6)
    entry_of(network.v6_ifaces.front()).isp_ipv6 = IpInfo{.address = *address};
  return described;
}

// Returns the signal of the primary interface, if that is Wi-Fi. Blocks.
std::optional<machine::WifiSignal> read_wifi_signal(const NetworkInfo& network) {
  // IPv4 decides which interface is primary; the IPv6 list counts only when there is no IPv4
  // interface.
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
    // Without network information the battery is still reported.
    if (network) load.wifi_signal = read_wifi_signal(*network);
    // load is a capture and not a local variable, so a plain return would copy it.
    return std::move(load);
  });
}

Task<std::optional<ip::Address>> find_public_address(std::vector<ip::Address> edge) {
  auto trace = co_await connectivity_check::outside_tunnel_connectivity(std::move(edge));
  co_return trace ? std::optional(trace->ip) : std::nullopt;
}

Task<DeviceStateBuilder> collect_device_state(KnownState known, load_meter::LoadMeter meter,
                                              FindPublicAddress find_address) {
  const load_meter::Usage usage = co_await meter.measure();
  DeviceStateBuilder state{.gf_session_ctx = std::move(known.session),
                           .timestamp = qz_ntp_client::utc_now(),
                           .settings = std::move(known.settings),
                           .vayl_metal = "none",
                           .vayl_colo = "none",
                           .tunnel_stats = known.tunnel_stats,
                           .system_info = system_info(usage)};
  // Read through state, since known.settings has been moved from.
  state.system_info.profile_id = state.settings->profile_id;

  // The two questions are asked one after the other, so silence on both sides holds the report up
  // for 30 seconds.
  if (auto status = co_await bus::ask(daemon_status::GetDaemonStatus{}, connection_patience))
    state.status = *std::move(status);
  auto connection =
      co_await bus::ask(connection_requests::GetVaylConnectionInfo{}, connection_patience);
  if (connection && *connection) {
    state.stats = std::move((*connection)->stats);
    if (state.stats) state.tunnel_type = state.stats->protocol;
    // Both names stay "none" unless the connection tells where it has landed.
    if (const auto& landing = (*connection)->metal_info) {
      state.vayl_metal = landing->metal;
      state.vayl_colo = landing->colo;
    }
  }
  state.firewalls = {.system = co_await device_info::is_packet_filter_enabled(),
                     .application = co_await device_info::is_application_firewall_enabled()};
  auto network = co_await bus::ask(network_info::GetNetworkInfo{});
  PublicAddresses addresses;
  if (network) {
    // Gets a copy: the step below needs the same lists, so that an address found here has an
    // interface there.
    addresses = co_await find_public_addresses(std::move(find_address), *network,
                                               state.settings->anycast_split_ips);
  }

  co_return co_await async::blocking(
      [state, network = std::move(network), rates = usage.network_rate, addresses]() mutable {
        if (network) state.interfaces = describe_interfaces(*network, rates, addresses);
        state.battery = read_battery();
        // The lock state and the idle time are read only if the settings allow it.
        if (state.settings->collect_device_active_state)
          state.system_info.experimental_extra = read_activity();
        return std::move(state);
      });
}

}  // namespace actor_device_state
