/*
 * Converts the engine's settings to the system's form and puts the writes of them in order. A
 * write either starts the apply_from() coroutine or waits in queued_ for the running one to pick
 * it up, and its outcome comes back through a oneshot channel.
 */
#include "tunnel_provider/network_settings.h"

#include <algorithm>
#include <bit>

#include "tunnel_provider/log.h"

namespace tunnel_provider {

namespace {

using routing::Prefix;

constexpr Log log{"NetworkSettings"};

std::vector<Prefix> prefixes_of(const packet_tunnel_types::RouteAddrs& routes) {
  std::vector<Prefix> prefixes;
  for (const auto& [address, netmask] : routes.v4) {
    unsigned length = 0;
    for (std::uint8_t byte : netmask.bytes()) length += static_cast<unsigned>(std::popcount(byte));
    prefixes.push_back(Prefix::of(address.bytes(), length));
  }
  for (const auto& [address, length] : routes.v6)
    prefixes.push_back(Prefix::of(address.bytes(), length));
  return prefixes;
}

// A sender destroyed unused leaves the receiver empty, and that is what reads as superseded.
async::Task<WriteOutcome> outcome_of(async::OneshotReceiver<WriteOutcome> write) {
  co_return (co_await write.receive()).value_or(WriteOutcome{WriteOutcome::superseded});
}

}  // namespace

network_extension::TunnelNetworkSettings to_system_settings(const NetworkSettings& settings) {
  network_extension::TunnelNetworkSettings converted{
      .addresses = {Prefix::host(settings.local_ipv4.bytes()),
                    Prefix::host(settings.local_ipv6.bytes())},
      .included_routes = prefixes_of(settings.split_routes.routes),
      .mtu = settings.mtu};
  if (settings.split_routes.mode == packet_tunnel_types::SplitRoutes::exclude) {
    converted.excluded_routes =
        std::exchange(converted.included_routes,
                      {{false, {0}, 1}, {false, {128}, 1}, {true, {0}, 1}, {true, {128}, 1}});
  }
  auto count = [](const std::vector<Prefix>& routes, bool v6) {
    return std::ranges::count(routes, v6, &Prefix::is_v6);
  };
  log.notice("Routing {} v4 / {} v6 included and {} v4 / {} v6 excluded routes",
             count(converted.included_routes, false), count(converted.included_routes, true),
             count(converted.excluded_routes, false), count(converted.excluded_routes, true));

  for (const ip::Address& server : settings.dns_servers)
    converted.dns_servers.push_back(server.to_text());
  if (!settings.dns_servers.empty()) converted.search_domains = settings.dns_search_domains;
  return converted;
}

async::Task<WriteOutcome> NetworkSettingsWriter::write(SystemSettings settings) {
  auto [sender, receiver] = async::oneshot<WriteOutcome>();
  Write write{std::move(settings), std::move(sender)};
  if (std::exchange(is_writing_, true)) {
    // Overwriting a write that already waits destroys its sender, which ends it as superseded.
    queued_ = std::move(write);
  } else {
    writing_ = async::spawn_local("network settings", apply_from(std::move(write)));
  }
  return outcome_of(std::move(receiver));
}

// A write is superseded by being dropped.
async::Task<> NetworkSettingsWriter::apply_from(Write write) {
  auto applied = co_await system_.set_network_settings(std::move(write.settings));
  while (queued_) {
    // Assigning over write drops the sender of the one just applied, so even a write that the
    // system took ends as superseded when a newer one waited.
    write = *std::exchange(queued_, std::nullopt);
    applied = co_await system_.set_network_settings(std::move(write.settings));
  }
  // Nothing suspends between the last look at queued_ and this line, so no write can slip in and
  // be left waiting. Clearing the flag before the send lets whoever is told start a new write.
  is_writing_ = false;
  write.outcome.send(applied ? WriteOutcome{WriteOutcome::applied}
                             : WriteOutcome{WriteOutcome::failed, applied.error().message()});
}

}  // namespace tunnel_provider
