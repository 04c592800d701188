#pragma once

#include <array>
#include <expected>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "ip/network.h"
#include "ip/socket_address.h"
#include "machine/network_interface.h"
#include "record/record.h"

// The Mac's network: what it looks like (collect.h), how it changes (changes.h, notifiers.h), and
// the entries that the daemon makes in its configuration (dns_setup.h, own_service.h).
namespace network_info {

using InterfaceName = std::string;  // en0, utun4
using ServiceId = std::string;      // of a network service in the configuration store

// Where the system's resolver finds the daemon's DNS proxy.
inline constexpr std::array advertised_dns_targets = {
    ip::Address(127, 0, 2, 2),
    ip::Address(127, 0, 2, 3),
    ip::Address(0, 0, 0, 0, 0, 0xffff, 0x7f00, 0x202),
    ip::Address(0, 0, 0, 0, 0, 0xffff, 0x7f00, 0x203),
};
bool is_advertised_dns_target(const ip::Address& address);

// An interface as one network service has it, with one address.
struct Interface {
  InterfaceName name;
  ServiceId id;
  ip::Address addr;
  machine::IfaceKind kind;
  std::optional<ip::Address> gateway;
  // These two members are not sent to clients.
  ip::Network network;      // without host bits
  std::string mac_address;  // empty when there is none
  RECORD(Interface);

  std::string to_text() const;  // en0; 10.0.0.2; Ethernet; Gateway: Some(10.0.0.1)
  std::optional<int> get_signal_strength() const;  // of Wi-Fi, in dBm; blocks
};

struct LocalAreaNetwork {
  ip::Network subnet;
  ip::Address gateway;
  bool narrowed = false;  // the interface's own network reaches beyond its private range
  RECORD(LocalAreaNetwork);
};

// Why no local network was found.
struct LocalAreaNetworkReason {
  enum Kind { NoIpv4Interface, LanAddressNotPrivate, NoGateway };
  Kind kind = NoIpv4Interface;
  ip::Address address;  // of LanAddressNotPrivate: the network's

  std::string to_text() const;  // LanAddressNotPrivate(172.32.0.0)
  bool operator==(const LocalAreaNetworkReason&) const = default;
};

using LocalAreaNetworkResult = std::expected<LocalAreaNetwork, LocalAreaNetworkReason>;

// The network at one moment. Its JSON form has only the first interface of each family.
struct NetworkInfo {
  // Interfaces with a default route; the first is the primary one.
  std::vector<Interface> v4_ifaces;
  std::vector<Interface> v6_ifaces;
  std::vector<ip::SocketAddress> dns_servers;  // what the network has given
  bool captive_network = false;
  std::vector<ip::Address> setup_dns;  // what a person or a program has configured
  std::set<InterfaceName> non_primary_interfaces;
  RECORD(NetworkInfo);

  // The Wi-Fi name of the primary interface; empty when the system does not tell it.
  std::optional<std::string> ssid() const;
  bool is_trusted(const std::set<std::string>& trusted_ssids) const;

  // The primary IPv4 interface's network, as far as it lies in a private range, or as it is.
  LocalAreaNetworkResult local_area_network() const;
  LocalAreaNetworkResult local_area_network_unrestricted() const;

  // The given servers, then the configured ones; one that is both stands twice.
  std::vector<ip::Address> all_dns_servers() const;
  std::vector<ip::Address> non_vayl_dns_servers() const;
  bool vayl_dns_servers_configured() const;
  // Whether the configured servers are none, or not only expected ones. Logs why.
  bool should_reapply(std::span<const ip::Address> expected) const;

  std::string to_text() const;  // several lines
  std::string to_line() const;  // the same for a field of a log line
};

// The daemon's answer to clients that ask for the network. It can also be read as a NetworkInfo.
struct NetworkInfoReply {
  NetworkInfo info;
  std::optional<ip::Address> tunnel_interface_v4;
  std::optional<ip::Address> tunnel_interface_v6;
  RECORD(NetworkInfoReply);
};

}  // namespace network_info
