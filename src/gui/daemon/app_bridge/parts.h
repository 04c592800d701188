// Parts of records that the app gets in another form than the record has them.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "api_wire/handles.h"

namespace app_bridge {

// Takes one value of any type and ignores it.
inline constexpr auto nothing = [](const auto&) {};

inline api_wire::SharedText name_of(const managed_networks::AlternateNetwork& network) {
  return {network.name};
}
// Team is the one account type that counts; the others give false.
inline bool is_guild(const registration::VaylAccount& account) {
  return account.account_type() == registration::VaylAccountType::Team;
}

// A missing address stays missing instead of turning into empty text, so callers can tell the two
// apart.
inline std::optional<std::string> text_of(const std::optional<ip::Address>& address) {
  return address.transform([](const ip::Address& known) { return known.to_text(); });
}
inline std::string address_of(const network_info::Interface& interface) {
  return interface.addr.to_text();
}
inline std::optional<std::string> gateway_of(const network_info::Interface& interface) {
  return text_of(interface.gateway);
}

using Network = network_info::NetworkInfoReply;
inline bool captive_network_of(const Network& network) { return network.info.captive_network; }
// Keeps the order of the servers and takes just the address of each; no servers give an empty
// list.
inline std::vector<std::string> dns_servers_of(const Network& network) {
  std::vector<std::string> texts;
  for (const auto& server : network.info.dns_servers) texts.push_back(server.address.to_text());
  return texts;
}
inline std::optional<std::string> tunnel_interface_v4_of(const Network& network) {
  return text_of(network.tunnel_interface_v4);
}
inline std::optional<std::string> tunnel_interface_v6_of(const Network& network) {
  return text_of(network.tunnel_interface_v6);
}

using Interfaces = std::vector<network_info::Interface>;
// The order of the list decides: of two interfaces the app gets a copy of the first. The check for
// an empty list must come before front(), which is undefined there.
inline std::optional<network_info::Interface> first_of(const Interfaces& interfaces) {
  if (interfaces.empty()) return std::nullopt;
  return interfaces.front();
}
// The IPv4 and IPv6 lists are looked up separately, so one interface can be missing while the
// other is there.
inline std::optional<network_info::Interface> v4_interface_of(const Network& network) {
  return first_of(network.info.v4_ifaces);
}
inline std::optional<network_info::Interface> v6_interface_of(const Network& network) {
  return first_of(network.info.v6_ifaces);
}

}  // namespace app_bridge
