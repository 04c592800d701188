/*
 * Turns a name into one address to connect to, and keeps out addresses that a DNS64 network has
 * made up. resolve_on_device asks for the name's addresses and for the result of the shared
 * Dns64Probe at the same time, filters the first with the second, and asks for A records if
 * nothing is left. The probe runs as a task of its own and hands its answer to all who wait
 * through a watch channel. Its mutex guards the latest question, and is not held while anybody
 * waits.
 */
#include "forward_proxy/device_resolver.h"

#include <algorithm>

#include "async/join.h"
#include "async/spawn.h"
#include "dns_resolver/resolver.h"
#include "dns_resolver/system_files.h"
#include "events/log.h"
#include "product/service_addresses.h"
#include "tls_utilities/tls.h"

namespace forward_proxy {
namespace {

using Addresses = std::vector<ip::Address>;
using dns_resolver::IpStrategy;
using dns_resolver::Resolver;

// Of sixteen bytes. The prefix is stored as a whole answer, whose last four bytes are the embedded
// IPv4 address and must stay out of the comparison.
constexpr std::size_t compared_prefix_size = 11;
constexpr std::chrono::seconds probe_time(2);
constexpr std::chrono::seconds between_probes(30);

async::Task<Resolver> build_resolver() {
  auto system = co_await dns_resolver::read_system_config();
  // A configuration without name servers is as useless as none, and falls back likewise.
  if (system && !system->config.servers.empty()) {
    // Overrides the system's choice, so that both families are asked for.
    system->options.ip_strategy = IpStrategy::ipv4_and_ipv6;
    co_return Resolver(std::move(system->config), system->options);
  }
  LOG_WARN("Failed to initialize system resolver, falling back to DoH")
      .with("err", system ? error::Error("no name servers are configured") : system.error());
  co_return Resolver(
      {.servers = dns_resolver::https_servers(product::doh_addresses, product::doh_host)},
      {.ip_strategy = IpStrategy::ipv4_and_ipv6},
      dns_resolver::standard_provider({.tls = tls_utilities::owned_fips_client_config()}));
}

async::Task<> ask_for_dns64(async::HostLookup lookup, async::WatchSender<Dns64> answer) {
  const auto addresses = co_await lookup("ipv4only.arpa", 0);
  // A failed lookup counts as no answers, which gives a Dns64 without a prefix.
  const Dns64 dns64(addresses.value_or(std::vector<ip::SocketAddress>()));
  LOG_TRACE("dns64_prefix: {}",
            dns64.prefix().value_or(ip::Address(0, 0, 0, 0, 0, 0, 0, 0)).bytes());
  answer.send(dns64);
}

async::Task<Addresses> lookup_a_record(Resolver resolver, dns::Name domain) {
  Addresses addresses;
  auto found = co_await resolver.lookup(std::move(domain), dns::RecordType::A);
  if (!found) co_return addresses;
  for (const dns::Record& record : found->answers) {
    if (auto address = record.address()) addresses.push_back(*address);
  }
  co_return addresses;
}

std::unexpected<error::IoError> unreachable(std::string why) {
  return std::unexpected(error::IoError(error::IoKind::host_unreachable, std::move(why)));
}

}  // namespace

async::Task<error::IoResult<Authority>> resolve_on_device(Authority target,
                                                          std::shared_ptr<Dns64Probe> probe) {
  auto domain = dns::Name::from_text(target.host);
  if (!domain) co_return unreachable("Not a resolvable domain: " + target.host);
  Resolver resolver = co_await build_resolver();
  // A failed lookup does not return here: it becomes an empty list, so that the A records can
  // still be tried below.
  auto [dns64, found] = co_await async::join(probe->result(), resolver.lookup_ip(target.host));

  auto addresses = dns64.usable(found.value_or(Addresses()));
  // Such a network may give only made-up addresses for an IPv4 host. If 64:ff9b::c000:201 was all
  // there was, the A record still yields 192.0.2.1.
  if (addresses.empty() && dns64.prefix()) {
    LOG_INFO("IPv4 unavailable for DNS64 network, retrying A records.");
    addresses = co_await lookup_a_record(resolver, *domain);
  }
  LOG_TRACE_TO("dns_log", "Resolved proxy destination on device")
      .with("addrs", addresses)
      .with("domain", *domain);
  if (addresses.empty()) co_return unreachable("Could not resolve domain: " + target.host);
  co_return socket_authority({addresses.front(), target.port});
}

async::Task<Dns64> Dns64Probe::result() {
  auto [asked, answer] = latest();
  // Whether an answer came in time does not matter: until then value() is the one without a prefix
  // that latest() put there.
  std::ignore = co_await async::timeout_at(asked + probe_time, answer.changed());
  co_return answer.value();
}

auto Dns64Probe::latest() -> Question {
  // Without the lock, two callers could both find the question too old and each start a lookup.
  std::lock_guard lock(mutex_);
  const async::Instant now = async::now();
  if (!latest_ || now >= latest_->asked + between_probes) {
    auto [sender, answer] = async::watch(Dns64(std::vector<ip::SocketAddress>()));
    // Detached, because the lookup may outlast every caller. It gets its own copy of lookup_, so
    // it does not need the probe either.
    async::spawn("DNS64 probe", ask_for_dns64(lookup_, std::move(sender))).detach();
    latest_.emplace(now, std::move(answer));
  }
  // A copy, with which the caller can wait after the lock is released, even if a newer question
  // replaces this one.
  return *latest_;
}

Dns64::Dns64(std::span<const ip::SocketAddress> probe_answers) {
  for (const ip::SocketAddress& answer : probe_answers) {
    ip::Address embedded(answer.address.bytes().last<4>());
    bool is_well_known =
        embedded == ip::Address(192, 0, 0, 170) || embedded == ip::Address(192, 0, 0, 171);
    // The first matching answer wins. 64:ff9b::c000:ab qualifies, as its last four bytes are
    // 192.0.0.171.
    if (!prefix_ && answer.address.is_v6() && is_well_known) prefix_ = answer.address;
  }
}

Addresses Dns64::usable(Addresses addresses) const {
  std::erase_if(addresses, [this](const ip::Address& address) {
    return prefix_ && address.is_v6() &&
           std::ranges::equal(address.bytes().first(compared_prefix_size),
                              prefix_->bytes().first(compared_prefix_size));
  });
  // Stable, so each family keeps the resolver's order, and front() is the first IPv6 address if
  // there is one.
  std::ranges::stable_partition(addresses, &ip::Address::is_v6);
  return addresses;
}

}  // namespace forward_proxy
