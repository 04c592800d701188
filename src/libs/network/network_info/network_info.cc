/*
 * Turns a snapshot of the Mac's network into JSON and back, prints it, and answers questions about
 * its Wi-Fi names, its local network and its DNS servers. The answers come from the snapshot's own
 * fields; only the signal strength is asked for at the time of the call. Order carries meaning
 * here: the front of each family's interface list is the primary one, and the JSON, the Wi-Fi
 * names and the local network are all taken from it. The local network is found in two steps,
 * first the plain subnet with its gateway, then the part of it that lies in a private range.
 */
#include "network_info/network_info.h"

#include <algorithm>

#include "config_store/store.h"
#include "events/log.h"
#include "record/describe.h"

namespace network_info {

namespace {

struct DnsServer {
  ip::Address address;
  RECORD(DnsServer);
};
DESCRIBE_RECORD(DnsServer) { record.field("address", address); }

// The port is lost here, and with_ports puts 53 in its place, so a server on another port does not
// survive a round trip through JSON.
std::vector<DnsServer> without_ports(const std::vector<ip::SocketAddress>& servers) {
  std::vector<DnsServer> written;
  for (const ip::SocketAddress& server : servers) written.push_back({server.address});
  return written;
}

std::vector<ip::SocketAddress> with_ports(std::vector<DnsServer> written) {
  std::vector<ip::SocketAddress> servers;
  for (const DnsServer& server : written) servers.push_back({server.address, 53});
  return servers;
}

// Written as the first interface or null; read from a list as well.
struct FirstOrNone {
  std::optional<Interface> first;
  std::optional<Interface> to_form() const { return first; }
  static FirstOrNone from_form(std::optional<Interface> first) { return {std::move(first)}; }
  bool operator==(const FirstOrNone&) const = default;
};

// An empty list gives an unset `first`, which is written as null; list_of turns that back into an
// empty list.
FirstOrNone first_of(const std::vector<Interface>& interfaces) {
  if (interfaces.empty()) return {};
  return {interfaces.front()};
}

std::vector<Interface> list_of(FirstOrNone written) {
  if (!written.first) return {};
  return {std::move(*written.first)};
}

std::vector<Interface> as_listed(std::vector<Interface> interfaces) { return interfaces; }

// The result points into the given list and must not outlive it. It is null when the list is empty
// or its first interface is not Wi-Fi; later Wi-Fi interfaces do not count.
const std::string* primary_ssid(const std::vector<Interface>& interfaces) {
  const auto* wifi = interfaces.empty() ? nullptr : std::get_if<machine::WiFi>(&interfaces[0].kind);
  return wifi ? &wifi->ssid : nullptr;
}

// The separator depends on whether any text has been gathered yet, so {"awdl0", "en1"} becomes
// "awdl0, en1".
std::string joined(const auto& values, auto text_of) {
  std::string text;
  for (const auto& value : values) text += (text.empty() ? "" : ", ") + text_of(value);
  return text;
}

std::string interfaces_line(const std::string& label, const std::vector<Interface>& interfaces) {
  if (interfaces.empty()) return "";
  return label + ": [" + joined(interfaces, [](auto& each) { return each.to_text(); }) + "]\n";
}

}  // namespace

bool is_advertised_dns_target(const ip::Address& address) {
  return std::ranges::count(advertised_dns_targets, address) != 0;
}

DESCRIBE_RECORD(Interface) {
  record.field("name", name);
  record.field("id", id);
  record.field("addr", addr);
  record.field("kind", kind);
  record.field("gateway", gateway);
  // Neither this member nor the next is in the JSON, so an interface that was read from there
  // lacks both.
  record.field("network", network).without_key();
  record.field("mac_address", mac_address).without_key();
}

std::string Interface::to_text() const {
  return name + "; " + addr.to_text() + "; " + kind.to_text() +
         "; Gateway: " + (gateway ? "Some(" + gateway->to_text() + ")" : "None");
}

// Looks the strength up by interface name, so the value belongs to the moment of the call and not
// to that of the snapshot.
std::optional<int> Interface::get_signal_strength() const {
  if (!std::holds_alternative<machine::WiFi>(kind)) return std::nullopt;
  return config_store::wifi_signal_strength(name);
}

DESCRIBE_RECORD(LocalAreaNetwork) {
  record.field("subnet", subnet);
  record.field("gateway", gateway);
  record.field("narrowed", narrowed).without_key();
}

std::string LocalAreaNetworkReason::to_text() const {
  if (kind == LanAddressNotPrivate) return "LanAddressNotPrivate(" + address.to_text() + ")";
  return kind == NoGateway ? "NoGateway" : "NoIpv4Interface";
}

DESCRIBE_RECORD(NetworkInfo) {
  // A single interface, null or a list can be read, and a list keeps all its entries. The key
  // itself must be there: null means no interface, while a missing key is an error.
  record.field("v4_iface", v4_ifaces).as(first_of, list_of).or_from(as_listed).required();
  record.field("v6_iface", v6_ifaces).as(first_of, list_of).or_from(as_listed).required();
  record.field("dns_servers", dns_servers).as(without_ports, with_ports);
  record.field("captive_network", captive_network);
  record.field("setup_dns", setup_dns);
  record.field("non_primary_interfaces", non_primary_interfaces);
}

DESCRIBE_RECORD(NetworkInfoReply) {
  // The snapshot's fields stand beside the tunnel addresses in one object, which is what lets a
  // client read the reply as a plain NetworkInfo.
  record.field("info", info).flattened();
  record.field("tunnel_interface_v4", tunnel_interface_v4).omit_unset();
  record.field("tunnel_interface_v6", tunnel_interface_v6).omit_unset();
}

std::optional<std::string> NetworkInfo::ssid() const {
  // IPv4 goes first; the IPv6 name is used only when the primary IPv4 interface is missing or not
  // Wi-Fi.
  for (const std::string* name : {primary_ssid(v4_ifaces), primary_ssid(v6_ifaces)}) {
    if (name) return *name;
  }
  return std::nullopt;
}

bool NetworkInfo::is_trusted(const std::set<std::string>& trusted_ssids) const {
  // One matching family is enough, so this can hold for a name that ssid() does not return. Names
  // are compared exactly, including case.
  return std::ranges::any_of(std::array{primary_ssid(v4_ifaces), primary_ssid(v6_ifaces)},
                             [&](auto* name) { return name && trusted_ssids.contains(*name); });
}

LocalAreaNetworkResult NetworkInfo::local_area_network_unrestricted() const {
  using Reason = LocalAreaNetworkReason;
  // A primary interface whose network is not IPv4 counts as no IPv4 interface at all.
  if (v4_ifaces.empty() || !v4_ifaces.front().network.address().is_v4()) {
    return std::unexpected(Reason{.kind = Reason::NoIpv4Interface});
  }
  const Interface& primary = v4_ifaces.front();
  if (!primary.gateway || !primary.gateway->is_v4()) {
    return std::unexpected(Reason{.kind = Reason::NoGateway});
  }
  return LocalAreaNetwork{.subnet = primary.network, .gateway = *primary.gateway};
}

LocalAreaNetworkResult NetworkInfo::local_area_network() const {
  constexpr ip::Network private_ranges[] = {
      {{10, 0, 0, 0}, 8}, {{172, 16, 0, 0}, 12}, {{192, 168, 0, 0}, 16}};
  auto lan = local_area_network_unrestricted();
  if (!lan) return lan;
  auto not_private = [](const ip::Address& address) {
    return std::unexpected(
        LocalAreaNetworkReason{LocalAreaNetworkReason::LanAddressNotPrivate, address});
  };
  // The ranges do not overlap, so at most one holds the subnet's address and the loop decides at
  // the first match.
  for (const ip::Network& range : private_ranges) {
    if (!range.contains(lan->subnet.address())) continue;
    if (lan->subnet.prefix() >= range.prefix()) return lan;
    // In a network that is wider than the range, the Mac itself may have a public address.
    const ip::Address& own = v4_ifaces.front().addr;
    if (!range.contains(own)) return not_private(own);
    return LocalAreaNetwork{range, lan->gateway, true};
  }
  return not_private(lan->subnet.address());
}

std::vector<ip::Address> NetworkInfo::all_dns_servers() const {
  std::vector<ip::Address> servers;
  for (const ip::SocketAddress& server : dns_servers) servers.push_back(server.address);
  servers.insert(servers.end(), setup_dns.begin(), setup_dns.end());
  return servers;
}

std::vector<ip::Address> NetworkInfo::non_vayl_dns_servers() const {
  auto servers = all_dns_servers();
  // Works on the copy that all_dns_servers returns, so the snapshot keeps its servers.
  std::erase_if(servers, is_advertised_dns_target);
  return servers;
}

bool NetworkInfo::vayl_dns_servers_configured() const {
  return std::ranges::any_of(all_dns_servers(), is_advertised_dns_target);
}

bool NetworkInfo::should_reapply(std::span<const ip::Address> expected) const {
  if (setup_dns.empty()) {
    LOG_WARN("Setup DNS is empty but it should contain {}", expected);
    return true;
  }
  // Only foreign servers count. An expected one that is absent is no reason to reapply, as long as
  // at least one server is set.
  for (const ip::Address& server : setup_dns) {
    if (std::ranges::count(expected, server) != 0) continue;
    LOG_WARN("Setup DNS can only contain {} but {} was found as well", expected, server);
    return true;
  }
  return false;
}

std::string NetworkInfo::to_text() const {
  std::string text = interfaces_line("IPv4", v4_ifaces) + interfaces_line("IPv6", v6_ifaces);
  if (!dns_servers.empty()) text += "DNS servers:\n";
  for (const ip::SocketAddress& server : dns_servers) text += " " + server.to_text() + "\n";
  if (!setup_dns.empty()) text += "Setup DNS:\n";
  for (const ip::Address& server : setup_dns) text += "  " + server.to_text() + "\n";
  // This line is written in every case, so the text is never empty and ends in a line break;
  // to_line relies on both.
  text += captive_network ? "Captive Network?: true\n" : "Captive Network?: false\n";
  if (!non_primary_interfaces.empty()) {
    text += "Non-Primary Interfaces: " + joined(non_primary_interfaces, std::identity()) + "\n";
  }
  return text;
}

std::string NetworkInfo::to_line() const {
  std::string text = to_text();
  // Without this, the last line break would become a trailing comma.
  text.pop_back();
  // The search resumes where the replacement was made, which is enough because the inserted ", "
  // holds no line break.
  for (auto at = text.find('\n'); at != text.npos; at = text.find('\n', at)) {
    text.replace(at, 1, ", ");
  }
  return text;
}

}  // namespace network_info
