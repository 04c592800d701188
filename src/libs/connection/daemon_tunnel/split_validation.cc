/*
 * Checks a split tunnel configuration against the network at hand. DNS servers that the rules
 * would make unreachable are only written to the log, while a conflict with the local network is
 * returned to the caller. What a matching rule means depends on the mode, so the same match can be
 * a fault in one and a need in the other.
 */
#include "daemon_tunnel/split_validation.h"

#include <algorithm>

#include "events/log.h"

namespace daemon_tunnel {

namespace {

using settings::SplitAddress;
using settings::SplitConfig;
using Addresses = std::vector<ip::Address>;

// Resolvers that answer only their provider's customers, so never a query out of the tunnel.
constexpr ip::Address comcast_dns_servers[] = {{75, 75, 75, 75},
                                               {75, 75, 76, 76},
                                               {0x2001, 0x558, 0xfeed, 0, 0, 0, 0, 1},
                                               {0x2001, 0x558, 0xfeed, 0, 0, 0, 0, 2}};
constexpr ip::Network private_networks[] = {
    {{10, 0, 0, 0}, 8}, {{172, 16, 0, 0}, 12}, {{192, 168, 0, 0}, 16}};

// The first match in list order wins. The pointer leads into `split.ips`, so it is valid only as
// long as that list; null means that no rule matches.
const SplitAddress* first_rule_with(const SplitConfig& split, const auto& what) {
  auto rule = std::ranges::find_if(
      split.ips, [&](const SplitAddress& each) { return each.address.contains(what); });
  return rule == split.ips.end() ? nullptr : &*rule;
}

bool is_tunnelled(const SplitConfig& split, const ip::Address& address) {
  return (first_rule_with(split, address) != nullptr) == (split.mode == SplitConfig::Include);
}

void log_if_comcast_dns_servers_included(const Addresses& servers, const SplitConfig& split) {
  std::string cut_off;
  for (const auto& server : servers) {
    if (std::ranges::count(comcast_dns_servers, server) && is_tunnelled(split, server))
      cut_off += (cut_off.empty() ? "" : ",") + server.to_text();
  }
  if (cut_off.empty()) return;
  LOG_ERROR(
      "Comcast DNS IPs {} are present but {}. DNS resolution using these servers will not work.",
      cut_off,
      split.mode == SplitConfig::Include ? "split tunnel rule includes one or more of these IPs"
                                         : "not excluded from the tunnel");
}

void log_for_invalid_tunnel_only_mode(Addresses servers, const SplitConfig& split) {
  std::erase_if(servers, [](const ip::Address& server) {
    return std::ranges::none_of(private_networks,
                                [&](auto& each) { return each.contains(server); });
  });
  if (split.mode == SplitConfig::Exclude) {
    // One private server left in the tunnel is enough for the warning, which then lists all of
    // them, excluded ones too.
    if (std::ranges::none_of(servers, [&](auto& each) { return is_tunnelled(split, each); }))
      return;
    LOG_WARN(
        "Failed to exclude private DNS server IPs in tunnel-only mode. This can cause failed DNS "
        "resolution for most configurations.")
        .with("dns_servers", servers);
    return;
  }
  for (const SplitAddress& rule : split.ips) {
    if (std::ranges::none_of(servers, [&](auto& each) { return rule.address.contains(each); }))
      continue;
    LOG_WARN(
        "Inclusion rule {} is including private DNS server IP in tunnel-only mode. This can cause "
        "failed DNS resolution for most configurations",
        rule.description ? "'" + *rule.description + "'" : "")
        .with("dns_servers", servers);
  }
}

}  // namespace

std::optional<daemon_status::InvalidSplitConfigIpRule> validate_split_tunnel_config(
    const network_info::NetworkInfo& network, const SplitConfig& split, bool proxies_dns) {
  Addresses servers = network.all_dns_servers();
  log_if_comcast_dns_servers_included(servers, split);
  if (!proxies_dns) log_for_invalid_tunnel_only_mode(servers, split);

  // Only the first IPv4 interface is judged, and without one there is no `front` to read.
  if (network.v4_ifaces.empty()) return std::nullopt;
  const ip::Network& lan = network.v4_ifaces.front().network;
  const SplitAddress* rule = first_rule_with(split, lan);
  if (rule && split.mode == SplitConfig::Include)
    return daemon_status::IncludedLan{lan, {rule->address, rule->description}};
  if (!rule && split.mode == SplitConfig::Exclude) return daemon_status::FailedToExcludeLan{lan};
  return std::nullopt;
}

}  // namespace daemon_tunnel
