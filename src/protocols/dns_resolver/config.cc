/*
 * Builds lists of name servers from bare addresses and writes the configuration out as text for
 * debugging. The three list builders differ only in the model server they hand to `servers_like`,
 * which stamps out one copy for each address. The text of a whole configuration is put together
 * from that of its servers.
 */
#include "dns_resolver/config.h"

#include <fmt/chrono.h>
#include <fmt/ranges.h>

#include "text/enum_table.h"
#include "text/format.h"

namespace dns_resolver {
namespace {

// `model` is taken by value because it is the scratch copy: each round overwrites its IP address
// alone, so port, protocol, name and path carry over to every server. No addresses give an empty
// list.
std::vector<NameServer> servers_like(std::span<const ip::Address> addresses, NameServer model) {
  std::vector<NameServer> servers;
  for (const ip::Address& address : addresses) {
    model.address.address = address;
    servers.push_back(model);
  }
  return servers;
}

}  // namespace

std::string_view to_text(Protocol protocol) {
  // The names stand in the order of the enumerators, so a new protocol needs its name at the same
  // position.
  constexpr text::EnumTable<Protocol> names{{"Udp", "Tcp", "Tls", "Https"}};
  return names[protocol];
}

std::vector<NameServer> clear_servers(std::span<const ip::Address> addresses, std::uint16_t port) {
  // The empty address is a placeholder that `servers_like` fills in; the protocol stays at its
  // default, UDP.
  return servers_like(addresses, {{{}, port}});
}

std::vector<NameServer> tls_servers(std::span<const ip::Address> addresses, std::string_view name) {
  return servers_like(addresses, {{{}, 853}, Protocol::tls, std::string(name)});
}

std::vector<NameServer> https_servers(std::span<const ip::Address> addresses,
                                      std::string_view host) {
  return servers_like(addresses, {{{}, 443}, Protocol::https, std::string(host), "/dns-query"});
}

std::string NameServer::to_debug() const {
  std::string text = fmt::format("{} {}", protocol, address);
  // The path follows the name without a space, so the host "dns.example" shows as
  // "dns.example/dns-query". For TLS the path is empty and adds nothing.
  if (!tls_name.empty()) text += " " + tls_name + path;
  if (bind_address) text += " from " + bind_address->to_text();
  return text;
}

std::string ResolverConfig::to_debug() const {
  std::vector<std::string> texts;
  for (const NameServer& server : servers) texts.push_back(server.to_debug());
  return fmt::format("ResolverConfig {{ servers: [{}], domain: {}, search: [{}] }}",
                     fmt::join(texts, ", "), domain ? domain->to_text() : "None",
                     fmt::join(search, ", "));
}

std::string ResolverOptions::to_debug() const {
  // The timeout is cut to whole milliseconds, so the default of five seconds reads 5000ms.
  return fmt::format(
      "ResolverOptions {{ timeout: {}, retries: {}, parallel_servers: {}, ndots: {}, edns: {}, "
      "cache_size: {}, negative_max_ttl: {} }}",
      std::chrono::duration_cast<std::chrono::milliseconds>(timeout), retries, parallel_servers,
      ndots, edns, cache_size, negative_max_ttl ? fmt::format("{}", *negative_max_ttl) : "None");
}

}  // namespace dns_resolver
