#include "dns_proxy/serve.h"

#include "async/task_set.h"
#include "dns_server/server.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "events/log.h"
#include "text/enum_table.h"

namespace dns_proxy {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns_resolver::NetError;
using dns_resolver::Resolver;
using settings::DnsMode;
using enum DnsServeError::Kind;

constexpr auto longest_degraded_period = 600s;
constexpr auto health_interval = 60s;

dns_resolver::Result<Resolver> new_primary(const DnsConfiguration& configuration,
                                           const SharedDnsProxyConfig& shared,
                                           const DohHealthTracker& health_tracker,
                                           HostsSnapshot hosts) {
  const auto& addresses = configuration.upstream_addresses;
  if (configuration.mode == DnsMode::DnsOverVayl) {
    LOG_DEBUG("Starting DnsOverVayl task").with("tun_address", *shared.tun_address);
    return new_primary_tunneled(addresses, *shared.tun_address, std::move(hosts));
  }
  if (!configuration.upstream_name)
    return std::unexpected(NetError(NetError::Kind::fixed_message, "The upstream has no name"));
  if (configuration.mode == DnsMode::DnsOverTls) {
    LOG_DEBUG("Starting DoT task");
    return new_primary_tls(addresses, *configuration.upstream_name, std::move(hosts));
  }

  DohUpstream upstream{*configuration.upstream_name, addresses, shared.jwt_cache, health_tracker};
  if (configuration.tunnel_doh && shared.tun_address) {
    LOG_DEBUG("Starting DoH-over-tunnel task").with("tun_address", *shared.tun_address);
    upstream.bind_address = shared.tun_address;
  } else {
    LOG_DEBUG("Starting DoH task");
  }
  return new_primary_doh(upstream, std::move(hosts));
}

// Ends when the last socket has failed; the others serve on until then.
Task<DnsServeError> serve_sockets(const DnsProxy* proxy, DnsSockets sockets) {
  auto handler = [proxy](dns::Message query) { return proxy->handle_request(std::move(query)); };
  async::TaskSet<std::error_code> servers;
  for (auto& socket : sockets.udp)
    servers.spawn("DNS over UDP", dns_server::serve_udp(std::move(socket), handler));
  for (auto& listener : sockets.tcp) {
    auto time_limit = dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::proxy_dns);
    servers.spawn("DNS over TCP", dns_server::serve_tcp(std::move(listener), time_limit, handler));
  }

  std::optional<NetError> failure;
  while (!servers.empty()) {
    auto outcome = (co_await servers.next()).outcome;
    failure = outcome ? NetError(*outcome)
                      : NetError(NetError::Kind::message,
                                 "internal error in spawn: " + outcome.error().to_text());
  }
  if (!failure) co_return DnsServeError{ChannelClosed};
  LOG_ERROR("DNS proxy quit unexpectedly").with("e", *failure);
  co_return DnsServeError{DnsStubDied, failure};
}

std::optional<dns::Message> packet_to_request(std::string_view payload) {
  auto request = dns::Message::decode(payload);
  if (request) return *std::move(request);
  LOG_ERROR("Error decoding packet into message request: {}", request.error());
  return std::nullopt;
}

Task<DnsServeError> serve_channel(const DnsProxy* proxy, DnsChannel channel) {
  while (auto query = co_await channel.queries.receive()) {
    auto request = packet_to_request(query->payload);
    if (!request) {
      LOG_WARN("Failed to decode DNS payload. Skipping");
      continue;
    }
    std::size_t limit = request->max_payload();
    auto payload = (co_await proxy->handle_request(*std::move(request))).encode(limit);
    if (!payload) {
      LOG_WARN("Failed to encode DNS response: {}", payload.error());
      continue;
    }
    DnsChannelResponse response{*std::move(payload), query->destination, query->source};
    if (!co_await channel.responses.send(std::move(response))) break;
  }
  co_return DnsServeError{ChannelClosed};
}

}  // namespace

Task<DnsServeError> serve_dns(DnsConfiguration configuration, SharedDnsProxyConfig shared,
                              DnsServeMethod given_method,
                              std::shared_ptr<DefaultClientSlot> default_client) {
  // In this order, so that the sockets are closed before the permit goes, however this ends.
  const auto permit = std::move(shared.bind_permit);
  DnsServeMethod method = std::move(given_method);

  const DnsMode mode = configuration.mode;
  if (mode == DnsMode::DnsOverVayl && !shared.tun_address) co_return DnsServeError{NoTunnelForDNS};

  const HostsSnapshot hosts = co_await load_system_hosts();
  const DohHealthTracker health_tracker(shared.tls_failure);
  auto primary = new_primary(configuration, shared, health_tracker, hosts);
  if (!primary) co_return DnsServeError{ResolveError, primary.error()};
  const DnsProxy proxy(
      {.mode = mode,
       .primary = *std::move(primary),
       .fallback = {build_fallback_rules(shared.fallback_domains, shared.tunnel_addresses, hosts),
                    default_client},
       .answer_hook = std::move(shared.answer_hook),
       .log_sender = std::move(configuration.log_sender)});

  // Before the first query, which would be refused while the slot is empty.
  auto& updates = shared.fallback_updates;
  auto client = build_default_handler(updates ? std::optional(updates->latest()) : std::nullopt,
                                      shared.system, hosts, shared.protect_fallback);
  *co_await default_client->write() = std::move(client);

  async::TaskSet<> helpers;
  if (updates) {
    helpers.spawn("DNS fallback updater",
                  update_default_client(default_client, *updates, shared.system, hosts,
                                        shared.protect_fallback));
  }
  if (auto* channel = std::get_if<DnsChannel>(&method))
    co_return co_await serve_channel(&proxy, std::move(*channel));

  helpers.spawn("DNS proxy health",
                monitor_proxy_health(longest_degraded_period, health_interval, health_tracker, mode,
                                     shared.health_probe));
  co_return co_await serve_sockets(&proxy, std::get<DnsSockets>(std::move(method)));
}

std::string DnsServeError::to_text() const {
  switch (kind) {
    case DnsStubDied:
      return "The DNS stub resolver quit unexpectedly: " + error->to_text();
    case ResolveError:
      return "Resolve error from creating new DNS provider: " + error->to_text();
    case NoTunnelForDNS:
      return "Cannot DNS over Vayl if there's no tunnel";
    case ChannelClosed:
      break;
  }
  return "The DNS proxy's response channel was closed on the receiving side";
}

std::string DnsServeError::to_debug() const {
  constexpr text::EnumTable<Kind> names{
      {"DnsStubDied", "ResolveError", "NoTunnelForDNS", "ChannelClosed"}};
  std::string name = names[kind];
  return error ? name + "(" + error->to_debug() + ")" : name;
}

}  // namespace dns_proxy
