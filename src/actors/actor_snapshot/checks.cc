#include "actor_snapshot/checks.h"

#include <algorithm>

#include "network_info/collect.h"
#include "network_traces/network_traces.h"
#include "privileged_collection/firewall_rules.h"
#include "text/indented.h"

namespace actor_snapshot {

namespace {

using namespace std::chrono_literals;
using Addresses = std::vector<ip::Address>;

constexpr async::Duration network_info_limit = 5s;

// The slowest of them is what a snapshot waits for.
dex_runner::TraceOptions trace_options(std::optional<std::uint64_t> silent_hop_skip,
                                       std::uint16_t probes_per_hop) {
  return {.silent_hop_skip = silent_hop_skip,
          .probe_time_limit = 48s,
          .lookup_time_limit = 5s,
          .probes_per_hop = probes_per_hop};
}

struct Network {
  std::string report;
  bool lacks_ipv6 = false;
};

async::Task<Network> collect_network_info() {
  auto info = co_await async::timeout(network_info_limit, network_info::collect_off_thread());
  if (!info) co_return {"Err(timed out after 5s)"};
  if (!*info) co_return {"Err(" + info->error().to_text() + ")"};
  co_return {text::indented("Ok(" + to_debug(**info) + ")"), (*info)->v6_ifaces.empty()};
}

void drop_ipv6(Addresses& addresses) {
  std::erase_if(addresses, [](const ip::Address& address) { return address.is_v6(); });
}

// All of them run at once.
struct Traces {
  Traces(const Addresses& addresses, const dex_runner::TraceOptions& options) {
    for (const ip::Address& address : addresses) {
      std::string name = address.to_text();
      routes.spawn("traceroute to " + name, network_traces::traceroute_text(name, options));
      pages.spawn("trace of " + name, network_traces::outside_tunnel_trace_text(address));
    }
  }

  async::TaskSet<std::string> routes;
  async::TaskSet<std::string> pages;  // what the edge says outside the tunnel
};

async::Task<std::string> firewall_rules() {
  privileged_collection::Collections collections;
  privileged_collection::collect_firewall_rules(collections, 1s);
  std::string all;
  while (!collections.pending().empty()) {
    auto [name, item] = co_await collections.next();
    if (!all.empty()) all += "\n\n";
    all += name + '\n' + (item ? std::get<std::string>(item->at(name)) : item.error().text);
  }
  co_return all;
}

std::string to_debug(const snapshots::PathEvidenceTrigger& trigger) {
  if (const auto* health = std::get_if<daemon_status::NetworkDegraded>(&trigger))
    return "Degraded(" + record::to_debug(*health) + ")";
  if (const auto* failure = std::get_if<daemon_status::ConnectionRuntimeFailure>(&trigger))
    return "RuntimeFailure(" + record::to_debug(*failure) + ")";
  return "ConnectFailed";
}

async::Task<Sections> trace_way_to_edge(Network network, Addresses addresses,
                                        dex_runner::TraceOptions options) {
  Traces traces(addresses, options);
  Sections sections{{"network_info", std::move(network.report)},
                    {"skip_ipv6_checks", network.lacks_ipv6 ? "true" : "false"}};
  sections["trace_result"] = co_await join_all_results(std::move(traces.routes));
  sections["connectivity_check"] = co_await join_all_results(std::move(traces.pages));
  co_return sections;
}

}  // namespace

Addresses get_ips(const std::vector<registration::VaylSocketAddrPair>& endpoints) {
  Addresses addresses;
  for (const auto& [v4, v6] : endpoints) {
    if (!v4.address.is_unspecified()) addresses.push_back(v4.address);
    if (!v6.address.is_unspecified()) addresses.push_back(v6.address);
  }
  std::ranges::sort(addresses);
  auto repeated = std::ranges::unique(addresses);
  addresses.erase(repeated.begin(), repeated.end());
  return addresses;
}

async::Task<Sections> check_happy_eyeballs(snapshots::HappyEyeballs command) {
  Network network = co_await collect_network_info();
  Addresses addresses = get_ips(command.endpoints);
  if (network.lacks_ipv6) drop_ipv6(addresses);
  co_return co_await trace_way_to_edge(std::move(network), std::move(addresses),
                                       trace_options(std::nullopt, 3));
}

async::Task<Sections> check_path_evidence(snapshots::PathEvidence command) {
  Network network = co_await collect_network_info();
  if (network.lacks_ipv6) drop_ipv6(command.addresses);
  Sections sections = co_await trace_way_to_edge(std::move(network), std::move(command.addresses),
                                                 trace_options(3, 24));
  sections["trigger"] = to_debug(command.trigger);
  co_return sections;
}

async::Task<Sections> check_failed_dns_tcp(snapshots::FailedDnsTcp command) {
  Network network = co_await collect_network_info();
  Traces traces(command.addresses, trace_options(std::nullopt, 3));
  Sections sections{{"network_info", std::move(network.report)}};
  sections["firewall_rules"] = co_await firewall_rules();
  sections["connectivity_trace"] = co_await join_all_results(std::move(traces.pages));
  sections["trace_result"] = co_await join_all_results(std::move(traces.routes));
  co_return sections;
}

}  // namespace actor_snapshot
